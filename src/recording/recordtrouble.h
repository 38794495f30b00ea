#pragma once

// The one truth about recording: why pictures that ought to be stored are not. Whoever shows or tells whether
// the unit records follows it.

#include "base/mask64.h"
#include "os/notice.h"
#include "store/store.h"

#include <cstdint>
#include <string>

// The variable "record_trouble": a short sentence for people, such as "There is no disk"; empty while all is
// well. Pictures must have come for some seconds, so a unit that records only at alarms, or whose cameras are
// dark, has none.
// "record_shortage" is another one: why recordings reach less far back than they should.
std::string record_trouble();

// The variable "record_loss": how many of the pictures are lost meanwhile
enum class record_loss : int32_t { none, some, all };
record_loss record_trouble_loss();

extern notice<std::string> record_trouble_changed; // the sentence that tells it

// Since this machine is too slow; since the other unit or its line is; and since that unit sends too much
void record_trouble_note_lost(uint32_t pictures);
void record_trouble_note_left_out(double seconds, const std::string& unit);
void record_trouble_note_excess(double seconds, const std::string& unit);

// The cameras of a domain that give pictures, none of which gets into the store
void record_trouble_note_unrecorded(domain_number domain, mask64 cameras);

void record_trouble_init();
void record_trouble_start(); // once the recorder has; not in safe mode, which is the reason there
