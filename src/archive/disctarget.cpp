#include "archive/job.h"

std::unique_ptr<archive_target> disc_target(const archive_job&, archive_progress&) {
    return nullptr;
}
int blank_disc() {
    return 0;
}
#include "archive/room.h"
medium_room disc_room() {
    return {};
}
