#pragma once

// The unit's files, and programs of the host that look at its disks.

#include "fs/wholefile.h"

#include <cstdio>
#include <string>
#include <sys/wait.h>

inline std::string contents(const std::string& path) {
    std::string text;
    read_whole_file(path.c_str(), text);
    return text;
}

// What the command prints, with its status behind it when it fails.
inline std::string run(const std::string& command) {
    std::string output;
    FILE* pipe = popen((command + " 2>&1").c_str(), "r");
    char buffer[4096];
    while (const size_t count = fread(buffer, 1, sizeof buffer, pipe)) {
        output.append(buffer, count);
    }
    const int status = pclose(pipe);
    return status == 0 ? output : output + "status " + std::to_string(WEXITSTATUS(status));
}

// What the checker finds wrong with the first volume of a disk's image; empty when it is sound.
inline std::string volume_faults(const std::string& folder) {
    const std::string volume = folder + "/volume.img";
    const std::string report = run("dd if=" + folder + "/disk0.img of=" + volume +
                                   " bs=512 skip=2048 conv=sparse status=none && fsck.fat -n " + volume);
    return report.find("status ") == report.npos ? "" : report;
}
