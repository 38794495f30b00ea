#pragma once

// The distribution of pictures. Each reader of a camera's stream gets a reference to every picture; the first
// one opens the stream, the last one closes it, and all of them share its pictures.

#include "pictures/picture.h"
#include "pictures/streamrequest.h"

// Its functions are called on the distributing thread, so they must not wait.
class picture_reader {
  public:
    virtual ~picture_reader() = default;

    // True: the reader releases the picture once. False: there is no room for it. The reader then goes on
    // with a picture that a decoder can begin with, which is asked for as soon as there is room again.
    virtual bool take(IMG_STRUCT* img) = 0;
    virtual bool has_room() = 0;
    virtual void missed() {} // for each picture that it didn't get, though it came to this unit
};

struct attachment;

void imgrequest_init();

// The request tells camera, stream and how its pictures are to be. The reader stays until it is detached;
// afterwards nobody calls it.
attachment* imgrequest_attach(const stream_request_record& request, picture_reader& reader);
void imgrequest_detach(attachment* reader);
void imgrequest_restart_attachment(attachment* reader); // asks for a key picture

// Hands a picture to everybody who wants it, never waiting, and frees it when nobody did.
void imgrequest_distribute_img_struct(camera_number camera, int stream, IMG_STRUCT* img);
void imgrequest_picture_lost(camera_number camera, int stream);    // none of its readers got it
void imgrequest_picture_missing(camera_number camera, int stream); // it never came here

int imgrequest_return_image_structures(int queue); // releases all that is left in a buffer queue
