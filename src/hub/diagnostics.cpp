#include "hub/diagnostics.h"

#include "base/format.h"
#include "board/memory.h"
#include "hub/command.h"
#include "os/heap.h"
#include "os/notice.h"
#include "os/os_private.h"
#include "os/regionheap.h"

#include <algorithm>
#include <map>
#include <strings.h>

namespace {

bool profiling = false;
std::map<int, uint64_t> cpu_at_start; // by thread number

std::string start_run() {
    cpu_at_start.clear();
    for (const kernel::thread_usage& thread : kernel::threads()) {
        cpu_at_start[thread.id] = thread.cpu_us;
    }
    profiling = true;
    return "Initialising counters for profile run\r\n";
}

std::string report(const std::string& wanted, bool all) {
    std::string text;
    std::vector<kernel::thread_usage> threads = kernel::threads();
    uint64_t total = 0;
    for (kernel::thread_usage& thread : threads) {
        thread.cpu_us -= cpu_at_start[thread.id];
        total += thread.cpu_us;
    }
    for (const kernel::thread_usage& thread : threads) {
        const int share = total ? int(thread.cpu_us * 10000 / total) : 0;
        const std::string name = os_thread_details(thread).name;
        if (all || (wanted.empty() ? share != 0 : name.starts_with(wanted))) {
            text += strprintf("%2.2d.%2.2d%%  %s\r\n", share / 100, share % 100, name.c_str());
        }
    }
    if (!all) {
        text += strprintf("%d tasks, use PROFILE ALL to list all tasks\r\n", int(threads.size()));
    }
    return text;
}

std::string profile(const char* word) {
    static std::mutex lock;
    std::lock_guard guard(lock);
    if (strncasecmp(word, "off", 3) == 0) {
        profiling = false;
        return "Disabling profile\r\n";
    }
    const std::string text = profiling ? report(word, strncasecmp(word, "all", 3) == 0) : "";
    return text + start_run();
}

void notices_command(tn_session&) {
    for (const notice_base* notice : notice_base::all()) {
        std::string listeners;
        for (const std::string& module : notice->listener_names()) {
            listeners += (listeners.empty() ? "" : ", ") + module;
        }
        console_printf("%s: %s\r\n", notice->name, listeners.empty() ? "nobody" : listeners.c_str());
    }
}

void profile_command(tn_session& session) {
    char word[11] = "";
    sscanf(tn_cmd_arguments(session), "%10s", word);
    console_printf("%s", profile(word).c_str());
}

unsigned shown(const void* pointer) {
    return pointer ? memory_address(pointer) : 0;
}

void print_blocks(xsub_heap& heap) {
    const region_heap::statistics usage = xsub_heap_space(heap).usage();
    const region_heap::listing listing = xsub_heap_space(heap).blocks();
    console_printf("%s: heap_report =>\r\n", xsub_heap_name(heap).c_str());
    console_printf("heap size 0x%X, available 0x%X\r\n", unsigned(usage.total), unsigned(usage.free));
    console_printf("heap start 0x%X, first block 0x%X, free list head 0x%X\r\n", shown(listing.start),
                   shown(listing.start), shown(listing.free_head));
    console_printf("in use blocks =>\r\n");
    int number = 0;
    for (const region_heap::block_row& block : listing.blocks) {
        if (block.in_use) {
            console_printf("in-use block %d, start 0x%X, next 0x%X\r\n", number++, shown(block.start),
                           shown(block.next));
        } else {
            console_printf("free block   %d, start 0x%X, next 0x%X, next free 0x%X\r\n", number++,
                           shown(block.start), shown(block.next), shown(block.next_free));
        }
    }
}

void sub_heap_command(tn_session& session) {
    const std::string name = tn_cmd_arguments(session);
    const std::vector<xsub_heap*> heaps = all_sub_heaps();
    const auto found = std::find_if(heaps.begin(), heaps.end(),
                                    [&](const xsub_heap* heap) { return xsub_heap_name(*heap) == name; });
    if (found != heaps.end()) {
        print_blocks(**found);
        return;
    }
    if (name.empty()) {
        console_printf("Usage: SUB_HEAP <name>\r\n");
    } else {
        console_printf("Heap %s not found\r\n", name.c_str());
    }
    console_printf("Available heaps:-\r\n");
    for (const xsub_heap* heap : heaps) {
        console_printf("\t%s\r\n", xsub_heap_name(*heap).c_str());
    }
}

} // namespace

void diagnostics_register() {
    tn_cmd_add_exact("NOTICES", notices_command, "Show what modules tell each other, and who hears it");
    tn_cmd_add_exact(
        "PROFEN", [](tn_session&) { console_printf("%s", profile("").c_str()); }, "Turn profiling on");
    tn_cmd_add(
        "PROFILE", profile_command,
        "Thread profile.  Use \"profile off\" to stop, \r\n\t\t   \"profile all\" to list all threads or\r\n"
        "\t\t   \"profile <name>\" for a single thread or\r\n\t\t   \"profile\" for only active thread\r\n");
    tn_cmd_add("SUB_HEAP", sub_heap_command, "Report on sub heap status\r\n");
}
