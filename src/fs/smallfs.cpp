#include "fs/smallfs.h"

#include "disks/device.h"
#include "fs/mounts.h"
#include "os/log.h"

#include <atomic>

namespace {

// The root: one folder that holds the other mounts.

class mount_list : public open_folder {
  public:
    mount_list() { rewind(); }
    int next(folder_entry& entry) override {
        if (index >= mounts.size()) {
            return sys::eeof;
        }
        entry.name = mounts[index++].path.substr(1);
        entry.status = {};
        entry.status.mode = sys::mode_directory | sys::mode_all_permissions;
        return 0;
    }
    int rewind() override {
        mounts = fs_get_mounts();
        std::erase_if(mounts, [](const fs_mount_info& mount) { return mount.path == "/"; });
        index = 0;
        return 0;
    }

  private:
    std::vector<fs_mount_info> mounts;
    size_t index = 0;
};

class root_volume : public file_system {
  public:
    int stat(std::string_view path, sys::file_status& status) override {
        if (!path.empty()) {
            return sys::enoent;
        }
        status = {};
        status.mode = sys::mode_directory | sys::mode_all_permissions;
        return 0;
    }
    int opendir(std::string_view path, std::unique_ptr<open_folder>& folder) override {
        if (!path.empty()) {
            return sys::enoent;
        }
        folder = std::make_unique<mount_list>();
        return 0;
    }
};

// Devices as files. A file's position counts from the start of the device.

class device_file : public open_file {
  public:
    device_file(open_device&& opened, int timeout) : device(std::move(opened)), timeout_ms(timeout) {}
    int64_t read(int64_t position, void* buffer, size_t size) override {
        constexpr int A_MOMENT = 100; // drivers don't hear of end_waits()
        const bool waits = timeout_ms < 0 && is_stream();
        int64_t done;
        do {
            done = device.read(position, buffer, size, waits ? A_MOMENT : timeout_ms);
        } while (waits && done == -sys::eagain && !waits_ended);
        return done;
    }
    int64_t write(int64_t position, const void* data, size_t size) override {
        return device.write(position, data, size, timeout_ms);
    }
    int64_t control(uint32_t command, void* argument) override {
        return command < 0x10000 ? -sys::enotsup : device.ioctl(command, argument);
    }
    int status(sys::file_status&) override { return sys::einval; }
    int close() override { return device.close(); }
    bool is_stream() const override { return (device.type() & DEVICE_BLOCK) == 0; }
    void end_waits() override { waits_ended = true; }

  private:
    open_device device;
    int timeout_ms;
    std::atomic<bool> waits_ended = false;
};

class device_volume : public file_system {
  public:
    int open(std::string_view path, uint32_t flags, uint32_t mode,
             std::unique_ptr<open_file>& file) override {
        std::string name(path.substr(path.empty() ? 0 : 1));
        log_printf(LOG_DEBUG, "DEVICE_FS: dev_open, name %s, oflag 0x%X, omode 0x%X\n", name.c_str(), flags,
                   mode);
        if (name.empty()) {
            return sys::einval;
        }
        open_device device;
        if (int error = device.open(name)) {
            return error;
        }
        file = std::make_unique<device_file>(std::move(device), flags & sys::open_timeout ? int(mode) : -1);
        return 0;
    }
    int opendir(std::string_view, std::unique_ptr<open_folder>&) override { return sys::einval; }
    int stat(std::string_view, sys::file_status&) override { return sys::einval; }
    int unlink(std::string_view) override { return sys::einval; }
    int mkdir(std::string_view, uint32_t) override { return sys::einval; }
    int rmdir(std::string_view) override { return sys::einval; }
    int rename(std::string_view, std::string_view) override { return sys::einval; }
};

int mount_devices(const std::string&, std::shared_ptr<file_system>& volume) {
    volume = std::make_shared<device_volume>();
    return 0;
}

} // namespace

std::shared_ptr<file_system> root_file_system() {
    return std::make_shared<root_volume>();
}

file_system_type device_file_system() {
    return {"DEV_FS", mount_devices};
}
