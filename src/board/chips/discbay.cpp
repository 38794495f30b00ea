#include "board/chips/discbay.h"

#include "base/number.h"
#include "base/text.h"
#include "board/control.h"
#include "board/options.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <fcntl.h>
#include <mutex>
#include <scsi/sg.h>
#include <sys/ioctl.h>
#include <unistd.h>
#include <vector>

namespace {

// A real one, through the kernel, which fetches the sense data itself.
class host_writer : public disc_station {
  public:
    explicit host_writer(int opened) : device(opened) {}
    ~host_writer() override { close(device); }

    result command(std::span<const uint8_t> block, std::span<uint8_t> data, bool to_drive, int timeout_ms,
                   size_t& moved) override {
        if (block[0] == 0x03 && has_sense) {
            has_sense = false;
            moved = std::min(data.size(), sizeof sense);
            std::memcpy(data.data(), sense, moved);
            return good;
        }
        sg_io_hdr_t request = {};
        request.interface_id = 'S';
        request.dxfer_direction = data.empty() ? SG_DXFER_NONE
                                  : to_drive   ? SG_DXFER_TO_DEV
                                               : SG_DXFER_FROM_DEV;
        request.cmd_len = uint8_t(block.size());
        request.cmdp = const_cast<uint8_t*>(block.data());
        request.dxfer_len = unsigned(data.size());
        request.dxferp = data.data();
        request.mx_sb_len = sizeof sense;
        request.sbp = sense;
        request.timeout = unsigned(timeout_ms);
        if (ioctl(device, SG_IO, &request) != 0 || request.host_status != 0) {
            return gone;
        }
        moved = data.size() - size_t(std::clamp(request.resid, 0, int(data.size())));
        has_sense = request.sb_len_wr > 0;
        return request.status == good ? good : request.status == busy ? busy : check_condition;
    }

  private:
    const int device;
    uint8_t sense[18] = {};
    bool has_sense = false;
};

// The file "tray" tells what is in the emulated one: a kind, and the disc's file.

constexpr struct {
    const char* name;
    disc_kind kind;
} kinds[] = {
    {"none", disc_kind::none}, {"cd", disc_kind::cd}, {"cd-rw", disc_kind::cd_rw}, {"dvd", disc_kind::dvd}};

std::shared_ptr<disc_writer> writer;

std::mutex tray_lock;
std::string in_tray; // the disc's file

std::string folder() {
    return options.data + "/discs";
}

std::string blank() {
    return folder() + "/new.img";
}

bool fill(const std::string& kind, const std::string& file) {
    const auto row =
        std::ranges::find(kinds, kind, [](const auto& known) { return std::string_view(known.name); });
    in_tray = file;
    return row != std::end(kinds) && writer->put_in(row->kind, file) &&
           host_replace(folder() + "/tray", kind + " " + file);
}

// A written disc gets the name of its volume.
void keep_written() {
    if (!writer->is_written() || in_tray != blank()) {
        return;
    }
    std::string name = writer->volume();
    std::ranges::replace_if(
        name, [](char c) { return !std::isalnum(uint8_t(c)) && !std::strchr("-_.()", c); }, '_');
    name = folder() + "/" + (name.empty() || name[0] == '.' ? "disc" : name);
    std::string free = name;
    for (int number = 2; host_exists(free + ".iso"); ++number) {
        free = name + "-" + std::to_string(number);
    }
    host_rename(blank(), free + ".iso");
}

std::string kind_in_tray() {
    std::string tray;
    host_read(folder() + "/tray", tray);
    return tray.substr(0, tray.find(' '));
}

bool insert_blank(const std::string& kind) {
    if (std::ranges::none_of(kinds, [&](const auto& known) { return kind == known.name; })) {
        return false;
    }
    keep_written();
    host_remove(blank());
    return fill(kind, blank());
}

std::string disc_command(const std::vector<std::string>& words) {
    std::lock_guard guard(tray_lock);
    const std::string argument = words.size() > 2 ? words[2] : "";
    if (words.size() < 2) {
        const std::string kind = kind_in_tray();
        return kind == "none" ? "no disc" : kind + (writer->is_written() ? ", written" : ", blank");
    }
    if (words[1] == "remove") {
        return insert_blank("none") ? "ok" : "error: " + host_problem();
    }
    if (words[1] == "blank" && argument != "none" && insert_blank(argument)) {
        return "ok";
    }
    if (words[1] == "insert" && !argument.empty()) {
        keep_written();
        return host_exists(argument) && fill("dvd", argument) ? "ok"
                                                              : "error: " + argument + " can't be read";
    }
    if (const auto block = whole_number(argument); words[1] == "scratch" && block) {
        writer->scratch(uint32_t(*block));
        return "ok";
    }
    return "";
}

} // namespace

std::string disc_bay_folder() {
    return options.writer.empty() ? folder() : "";
}

std::shared_ptr<disc_station> disc_bay_start(std::string& problem) {
    if (!options.writer.empty()) {
        const int device = open(options.writer.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
        if (device < 0) {
            problem = options.writer + ": " + std::strerror(errno);
            return nullptr;
        }
        return std::make_shared<host_writer>(device);
    }
    host_make_folder(folder());
    writer = std::make_shared<disc_writer>();
    writer->eject = [] {
        std::lock_guard guard(tray_lock);
        insert_blank(kind_in_tray());
    };
    std::string tray;
    const bool known = host_read(folder() + "/tray", tray);
    const size_t end = std::min(tray.find(' '), tray.size());
    if (!known || !fill(tray.substr(0, end), tray.substr(std::min(end + 1, tray.size())))) {
        insert_blank("dvd");
    }
    control_add("disc [blank cd|cd-rw|dvd] [insert FILE] [remove] [scratch BLOCK]", disc_command);
    return writer;
}

bool disc_bay_put_in(const std::string& kind) {
    std::lock_guard guard(tray_lock);
    return insert_blank(kind);
}

void disc_bay_scratch(uint32_t block) {
    writer->scratch(block);
}
