#pragma once

// Writing recordings: one write control for each record domain, used by one thread, its recorder.
//
// A write copies the block into memory; from there it goes to the disk twice a second. A write waits only
// when the disks can't follow or no partition can be had, and at most five seconds. One that fails has lost
// its block and nothing else: the next one tries again, and works as soon as there is a partition.

#include "pictures/audioblock.h"
#include "pictures/picture.h"
#include "store/records.h"
#include "store/store.h"

#include <cstdint>
#include <memory>
#include <span>
#include <string>

struct realm;
struct write_control;

// With look-ahead the next partitions are opened in time and taken by themselves; without it the caller
// chooses each one with fs_select_write_partition. Null when the domain has a writer already.
write_control* fs_open_write(domain_number domain, bool look_ahead);
void fs_close_write(write_control* control); // what was written is durable when it returns
void fs_await_closed_writes();               // by everybody, once recording ends; half a minute at most

// A header, which may be a changed copy, and what follows it in the caller's memory: all that the header
// announces, with a picture's trailing text.
int fs_write_pic(write_control* control, const pic_struct& header, std::span<const uint8_t> content);
int fs_write_audio(write_control* control, const audio_block_header& header,
                   std::span<const uint8_t> samples);
int fs_write_layout(write_control* control, const layout_header& header, std::span<const uint8_t> content);

void fs_close_old_writes(); // before recordings are forgotten that are too old

int fs_flush_write(write_control* control); // for those who read the partition's file elsewhere: 0 or -1
int fs_write_text(write_control* control);  // stores the domain's pending text: a new partition begins
int fs_move_to_next_write_partition(write_control* control); // 0 or -1

bool fs_is_written(domain_number domain);               // it has a writer
int64_t fs_write_space_of_domain(domain_number domain); // free bytes of the open partition, less pending text

// Where the primary domain writes, or wrote before the open partition when there is one.
bool fs_get_write_position(partition_place& place);
bool fs_is_write_partition(partition_place place);
int fs_get_write_partition_size();
int32_t fs_get_last_pic_time();

write_losses fs_get_write_losses(domain_number domain);

// Why a domain's disks have taken nothing of what came for some seconds, as a short sentence for people;
// empty when they have, or nothing came.
std::string fs_get_write_trouble(domain_number domain);
std::string fs_get_realm_trouble(domain_number domain); // why it has no disk to write to, or can't use it
bool fs_lacks_room(); // the host has none for all that the disks should hold: recordings reach less far back

// What the cameras say of themselves, as XML. The open partition and all later ones carry it.
void fs_set_camera_xml(domain_selector domains, const std::string& xml);

// Writers go on in other realms and close what they have open here, so that the drive can be taken away.
void fs_leave_realm(const std::shared_ptr<realm>& of);
