#pragma once

// Copies the recordings of a job, and tells the events' lists what is archived: only what its target has for
// good.

#include "archive/job.h"

int copy_recordings(archive_target& target, const archive_job& job, archive_progress& progress);
