#pragma once

// The distribution of pictures. A requester stands for one wish (cameras, stream); each attachment to it is a
// reader's buffer queue, into which a reference to every picture goes.

#include "base/mask64.h"
#include "pictures/picture.h"
#include "pictures/streamrequest.h"

#include <cstdint>

inline constexpr int MAX_REQUESTERS = 800;

// Says what a camera's stream (a stream_number) is to be like.
using stream_describer = stream_request_record (*)(int camera, int stream);

// Called after each delivery, on the distributing thread: it must not wait.
using attachment_notify = void (*)(uintptr_t argument, int status);

enum attachment_flag : uint32_t {
    ATTACH_RESTART = 1, // a full queue loses pictures, but doesn't end them
    ATTACH_DISABLED = 2,
    ATTACH_PENDING = 4, // restart pending
    ATTACH_WRITTEN = 0x10,
};

struct attachment;

void imgrequest_init();

// Each attachment opens the stream of the lowest camera, described by the function; without a function the
// requester takes what others have asked for. A handle, or -1.
int imgrequest_create_requester(const char* name, mask64 cameras, int stream, stream_describer describe);
int imgrequest_destroy_requester(int handle);
int imgrequest_set_cameras(int handle, mask64 cameras);
attachment* imgrequest_attach_to_requester(int handle, int queue, attachment_notify notify,
                                           uintptr_t argument, uint32_t flags);
int imgrequest_detach_from_requester(int handle, attachment* reader);
int imgrequest_restart_attachment(int handle, attachment* reader); // asks for a key picture
void imgrequest_disable_attachment(attachment* reader);

// Hands a picture to everybody who wants it, never waiting, and frees it when nobody did.
void imgrequest_distribute_img_struct(int camera, int stream, IMG_STRUCT* img);

int imgrequest_default_codec_for_camera(int camera);
