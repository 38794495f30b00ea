#pragma once

// Devices under "/tool": whoever owns one registers its prefix ("pipe/", "com", "nil"), and every open of a
// path that begins with it asks for a new object. The longest prefix wins; letter case does not matter.

#include <cstddef>
#include <cstdint>
#include <memory>
#include <sys/types.h>

// Calls that fail return -1 with sys::set_error(). One thread may read while another writes.
class tool_device {
  public:
    virtual ~tool_device() = default; // closed, and no call runs any more
    virtual void closing() {}         // from now on no call waits: one that does already returns
    virtual ssize_t read(void* buffer, size_t size) = 0;
    virtual ssize_t write(const void* data, size_t size) = 0;
    virtual int ioctl(uint32_t command, void* argument);
};

// name is the path behind "/tool/". Null, with sys::set_error(), when it can't be opened.
using tool_open = std::unique_ptr<tool_device> (*)(const char* name, uint32_t flags);

void tool_register(const char* prefix, tool_open open); // not copied; one that is taken ends the start
std::unique_ptr<tool_device> tool_open_device(const char* name, uint32_t flags);
