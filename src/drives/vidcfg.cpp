#include "drives/vidcfg.h"

#include "base/number.h"
#include "base/text.h"
#include "drives/drives.h"
#include "fs/fileapi.h"
#include "fs/paths.h"
#include "fs/wholefile.h"
#include "os/log.h"

#include <algorithm>
#include <vector>

namespace {

constexpr int MAX_CONFIGS = 255;

sv_text<32> video_disk_config;
sv_text<32, MAX_CONFIGS + 1> vidcfg_name;
sv_text<132, MAX_CONFIGS + 1> vidcfg_desc;
std::atomic<int32_t> vidcfg_files = 0;
std::atomic<int32_t> video_record_tasks = 0;
std::atomic<uint32_t> record_domains = 0;

struct config {
    std::string name;
    std::string description;
    int tasks = 0;
    uint32_t domains = 0;
};

void read_partition(const text_section& section, config& result) {
    for (const section_line& line : section.lines) {
        const int domain = leading_number(line.value).value_or(0);
        if (equal_without_case(line.key, "record_domain") && domain >= 0 && domain < 32) {
            result.domains |= 1u << domain;
            ++result.tasks;
        }
    }
}

config read_config(const std::string& path) {
    config result;
    std::vector<text_section> sections;
    read_section_file(path.c_str(), sections);
    for (const text_section& section : sections) {
        if (str_nicmp(section.name, "desc", 4) == 0 && result.description.empty() && !section.lines.empty()) {
            result.description = section.lines[0].text;
        } else if (str_nicmp(section.name, "partition", 9) == 0) {
            read_partition(section, result);
        }
    }
    return result;
}

std::vector<config> find_configs() {
    const std::string folder = "/" + app_drive.get() + "/etc/vidcfg/";
    std::vector<config> configs;
    FS_DSTAT search;
    for (int found = fs_findfirst(search, (folder + "*.ini").c_str()); found == 0;
         found = fs_findnext(search)) {
        if (equal_without_case(search.name, "domain_mask.ini")) {
            continue;
        }
        if (configs.size() == MAX_CONFIGS) {
            log_printf(LOG_DEBUG, "DRIVES exceeded max files count (255)\n");
            break;
        }
        config found_config = read_config(folder + search.name);
        found_config.name = search.name.substr(0, search.name.size() - 4);
        if (found_config.description.empty()) {
            found_config.description = "[" + found_config.name + ".ini] video drive description";
        }
        configs.push_back(std::move(found_config));
    }
    std::sort(configs.begin(), configs.end(),
              [](const config& a, const config& b) { return less_without_case()(a.name, b.name); });
    configs.insert(configs.begin(), {"default", "Default Video Disk Configuration"});
    return configs;
}

} // namespace

void vidcfg_sysvars_init() {
    create_sysvars<SV_DISK>({
        {"video_disk_config", video_disk_config},
        {"video_record_tasks", video_record_tasks, SV_NO_STORE | SV_READ_ONLY},
        {"vidcfg_name", vidcfg_name, SV_NO_STORE | SV_READ_ONLY},
        {"vidcfg_desc", vidcfg_desc, SV_NO_STORE | SV_READ_ONLY},
        {"vidcfg_files", vidcfg_files, SV_NO_STORE | SV_READ_ONLY},
    });
}

void vidcfg_load() {
    const std::vector<config> configs = find_configs();
    for (size_t i = 0; i < configs.size(); ++i) {
        vidcfg_name.set(configs[i].name, int(i));
        vidcfg_desc.set(configs[i].description, int(i));
    }
    vidcfg_files = int32_t(configs.size());
    const config active = read_config(vidcfg_path());
    record_domains = active.domains;
    video_record_tasks = active.tasks;
    log_printf(LOG_DEBUG, "DRIVES: video configuration specifies %d record tasks\n", active.tasks);
}

std::string vidcfg_path() {
    const std::string folder = "/" + app_drive.get() + "/etc/";
    const std::string name = video_disk_config.get();
    const std::string path = folder + "vidcfg/" + name + ".ini";
    sys::file_status status;
    if (!name.empty() && sys::stat(path.c_str(), &status) == 0) {
        return path;
    }
    if (!name.empty()) {
        log_printf(LOG_DEBUG, "RECORD: config file %s not found, using default\n", path.c_str());
    }
    return folder + "vidcfg.ini";
}

int get_record_domains(uint32_t& domains) {
    domains = record_domains;
    return video_record_tasks;
}
