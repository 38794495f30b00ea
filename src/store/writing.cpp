#include "store/writing.h"

#include "drives/drives.h"
#include "os/clock.h"
#include "os/log.h"
#include "os/timerfn.h"
#include "store/openpartition.h"
#include "store/rebuild.h"
#include "store/rotation.h"
#include "store/writecontrol.h"
#include "unit/steadytime.h"
#include "unit/unitclock.h"

#include <algorithm>

namespace {

using namespace std::chrono_literals;

std::mutex controls_lock;
std::condition_variable control_closed;
std::array<std::string, RECORD_DOMAINS> camera_xml;
std::array<std::shared_ptr<write_control>, RECORD_DOMAINS> controls;

std::atomic<int32_t> last_pic_time = 0;

std::shared_ptr<write_control> control_of(domain_number domain) {
    std::lock_guard guard(controls_lock);
    return controls[size_t(index_of(domain))];
}

std::vector<std::shared_ptr<write_control>> all_controls() {
    std::lock_guard guard(controls_lock);
    std::vector<std::shared_ptr<write_control>> open;
    std::ranges::copy_if(controls, std::back_inserter(open),
                         [](const auto& control) { return control != nullptr; });
    return open;
}

std::string why_no_realm() {
    if (realm_build.active) {
        return "The disk is being prepared";
    }
    std::unique_lock guard(store_lock);
    for (const realm_pointer& of : realms) {
        switch (of ? of->reason : STORE_OK) {
        case STORE_NO_CONTROL_FILE:
        case STORE_CORRUPT_CONTROL:
            return "The disk can't be read";
        case STORE_WRITES_FAIL:
            return "The disk can't be written";
        default:
            break;
        }
    }
    guard.unlock();
    const disk_presence disks = find_hard_disks();
    return disks == disk_presence::none     ? "There is no disk"
           : disks == disk_presence::unused ? "The disk is unformatted, damaged or unmounted"
                                            : "No disk is used for recordings";
}

} // namespace

write_control* fs_open_write(domain_number domain, bool look_ahead) {
    std::lock_guard guard(controls_lock);
    std::shared_ptr<write_control>& control = controls[size_t(index_of(domain))];
    if (control) {
        return nullptr;
    }
    control = std::make_shared<write_control>(domain, look_ahead);
    control->set_xml(camera_xml[size_t(index_of(domain))]);
    control->start();
    return control.get();
}

void fs_close_write(write_control* control) {
    control->close();
    std::lock_guard guard(controls_lock);
    controls[size_t(index_of(control->domain))] = nullptr;
    control_closed.notify_all();
}

void fs_await_closed_writes() {
    std::unique_lock guard(controls_lock);
    os_wait_for(control_closed, guard, 30s, [] {
        return std::ranges::none_of(controls, [](const auto& control) { return control != nullptr; });
    });
}

int fs_write_pic(write_control* control, const pic_struct& header, std::span<const uint8_t> content) {
    const bool good = (header.version == PIC_VERSION || header.version == PIC_VERSION_BARE) &&
                      header.size >= 0 && content.size() >= size_t(header.start_offset) + size_t(header.size);
    if (!good) {
        log_printf(LOG_DEBUG,
                   "FSIMAGEP: fs_write_pic Corrupt image header (write), version = %08X, size = %d\n",
                   header.version, header.size);
        return WRITE_FAILED;
    }
    const int result = control->store(bytes_of(header), content, header.session_time);
    if (result == WRITE_STORED) {
        last_pic_time = header.session_time;
    }
    return result;
}

int fs_write_audio(write_control* control, const audio_block_header& header,
                   std::span<const uint8_t> samples) {
    if (header.version != AUDIO_VERSION || samples.size() < size_t(header.data_offset) + header.size) {
        log_printf(LOG_DEBUG,
                   "FSIMAGEP: fs_write_audio Corrupt audio header ptr %p, version = %08X, size = %d\n",
                   static_cast<const void*>(&header), header.version, int(header.size));
        return WRITE_FAILED;
    }
    return control->store(bytes_of(header), samples, header.time);
}

int fs_write_layout(write_control* control, const layout_header& header, std::span<const uint8_t> content) {
    if (header.version != LAYOUT_VERSION || content.size() < header.size ||
        header.size > uint32_t(get_max_pic_size())) {
        log_printf(LOG_DEBUG, "FSIMAGEP: Corrupt layout header, version = %08lX, size = %d\n",
                   (unsigned long)header.version, int(header.size));
        return WRITE_FAILED;
    }
    return control->store_layout(header, content);
}

void fs_close_old_writes() {
    for (const auto& control : all_controls()) {
        control->close_old(time_current_secs());
    }
}

int fs_flush_write(write_control* control) {
    return control->flush();
}

int fs_write_text(write_control* control) {
    return control->store_text();
}

int fs_move_to_next_write_partition(write_control* control) {
    return control->move_on() ? 0 : -1;
}

bool fs_is_written(domain_number domain) {
    return control_of(domain) != nullptr;
}

int64_t fs_write_space_of_domain(domain_number domain) {
    const auto control = control_of(domain);
    return control ? control->space() : 0;
}

bool fs_get_write_position(partition_place& place) {
    const auto control = control_of(domain_number::primary);
    place = control ? control->writing_in(true) : partition_place();
    return place.realm >= 0;
}

bool fs_is_write_partition(partition_place place) {
    return std::ranges::any_of(all_controls(),
                               [&](const auto& control) { return control->writing_in(false) == place; });
}

int fs_get_write_partition_size() {
    const auto control = control_of(domain_number::primary);
    const partition_place place = control ? control->writing_in(false) : partition_place();
    std::lock_guard guard(store_lock);
    return place.realm >= 0 && realms[size_t(place.realm)] ? realms[size_t(place.realm)]->config.filesize
                                                           : -1;
}

int32_t fs_get_last_pic_time() {
    return last_pic_time;
}

write_losses fs_get_write_losses(domain_number domain) {
    const auto control = control_of(domain);
    return control ? control->get_losses() : write_losses();
}

std::string fs_get_write_trouble(domain_number domain) {
    const auto control = control_of(domain);
    return control && control->is_stuck() ? fs_get_realm_trouble(domain) : "";
}

std::string fs_get_realm_trouble(domain_number domain) {
    const int64_t now = int64_t(timerfn_now64());
    const int32_t time = steady_time();
    bool has_disk = false;
    bool may_write = false;
    bool host_is_full = false;
    std::unique_lock guard(store_lock);
    for_each_partition(domain_selector(index_of(domain)), [&](const realm& of, int file) {
        has_disk = true;
        may_write |= !of.config.read_only && !of.partitions[size_t(file)].is_protected(time);
        host_is_full |= of.avoid_new_until > now;
    });
    guard.unlock();
    if (!has_disk) {
        return why_no_realm();
    }
    return host_is_full ? "The disk of this machine is full"
           : may_write  ? "The disk can't be written"
                        : "All recordings are protected";
}

bool fs_lacks_room() {
    std::lock_guard guard(store_lock);
    return std::ranges::any_of(realms, [](const realm_pointer& of) { return of && of->lacks_room; });
}

void fs_set_camera_xml(domain_selector domains, const std::string& xml) {
    {
        std::lock_guard guard(controls_lock);
        for (int domain = 0; domain < RECORD_DOMAINS; ++domain) {
            if (selects(domains, domain_index(domain))) {
                camera_xml[size_t(domain)] = xml;
            }
        }
    }
    for (const auto& control : all_controls()) {
        if (selects(domains, index_of(control->domain))) {
            control->set_xml(xml);
        }
    }
}

void fs_leave_realm(const realm_pointer& of) {
    {
        std::lock_guard guard(store_lock);
        of->leaving = true;
    }
    for (const auto& control : all_controls()) {
        control->leave(of);
    }
    drop_waiting_partitions(of);
}
