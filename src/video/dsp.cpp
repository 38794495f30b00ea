#include "video/dsp.h"

#include "board/media/codec.h"
#include "board/memory.h"
#include "os/log.h"
#include "os/os.h"
#include "os/thread.h"
#include "video/ipc.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <string_view>

namespace {

constexpr uint32_t RINGS = 0x17F00000; // in the shared memory behind the processor's own
constexpr uint32_t RING_SLOTS = 128;
constexpr uint32_t RING_SIZE = 4096;
constexpr uint32_t LOG_BUFFER = RINGS + 4 * RING_SIZE;
constexpr uint32_t LOG_BUFFER_SIZE = 32768;
constexpr size_t LOG_LINE = 126;

constexpr uint32_t NO_RESULT = 666; // what a call without an answer leaves

struct call : rpc_call_block {
    call(codec_module called, std::initializer_list<uint32_t> arguments, int results = 1) {
        module = called;
        length = uint32_t(28 + 4 * (arguments.size() + results));
        std::copy(arguments.begin(), arguments.end(), words);
        result = int(arguments.size());
        words[result] = NO_RESULT;
    }
    int result; // index of the word
};

int run(int function, call block, std::shared_ptr<const void> owner = {}) {
    return rpc_call(function, block, std::move(owner)) == 0 ? int(block.words[block.result]) : -1;
}

void log_text(std::string_view text) {
    while (!text.empty()) {
        const size_t end = text.substr(0, LOG_LINE).find('\n');
        const size_t size = end == text.npos ? std::min(text.size(), LOG_LINE) : end + 1;
        const bool cut = end == text.npos && size == LOG_LINE;
        log_printf(LOG_DEBUG, "%.*s%s", int(size), text.data(), cut ? "\n" : "");
        text.remove_prefix(size);
    }
}

OS_SEM log_waiting;

[[noreturn]] void log_thread() {
    log_printf(LOG_DEBUG, "CWRPC_LOG: Starting DSP logger thread\n");
    for (;;) {
        OS_SEM_WAIT(&log_waiting);
        if (run(0, call(MODULE_LOG, {LOG_BUFFER, LOG_BUFFER_SIZE}, 2)) == 0) {
            log_text(static_cast<const char*>(memory_pointer(LOG_BUFFER)));
        }
    }
}

} // namespace

int cw5631_dsp_start() {
    OS_SEM_CREATE(&log_waiting, "dsplog", 0);
    for (int ring = 0; ring < 4; ++ring) {
        ipc_set_ring(ring, RING_SLOTS, RINGS + ring * RING_SIZE);
    }
    ipc_set_callback([] { OS_SEM_POST(&log_waiting); });
    codec_start();
    ipc_init();
    if (!ipc_wait_core(CORE_DSP) || !ipc_wait_core(CORE_SAP)) {
        return -1;
    }
    log_printf(LOG_DEBUG, "CW5631_DSP: DSP and SAP started!\n");
    const uint32_t version = dsp_get_version();
    if (version != CODEC_INTERFACE_VERSION) {
        log_printf(LOG_DEBUG, "CW5631_DSP: Error! Bad DSP API version (0x%X)\n", version);
        return -1;
    }
    log_printf(LOG_DEBUG, "CW5631_DSP: API version 0x%X\n", version);
    return zqthread_create("dsplog", log_thread) ? 0 : -1;
}

uint32_t dsp_get_version() {
    const int version = run(1, call(MODULE_TOOLS, {}));
    return version == int(NO_RESULT) ? 0 : uint32_t(version);
}

uint32_t visualGetContext() {
    return uint32_t(run(0, call(MODULE_VISUAL, {})));
}

int visualEncoderOpen(uint32_t context, codec_encoder_settings* settings, std::shared_ptr<const void> owner) {
    return run(6, call(MODULE_VISUAL, {context, memory_address(settings), 0}), std::move(owner));
}

int visualEncoderEncode(uint32_t session, const codec_image* image, codec_picture* picture,
                        std::shared_ptr<const void> owner) {
    return run(7, call(MODULE_VISUAL, {session, memory_address(image), memory_address(picture)}),
               std::move(owner));
}

int visualEncoderClose(uint32_t session, uint32_t context) {
    return run(8, call(MODULE_VISUAL, {session, context}));
}

int visualDecoderOpen(uint32_t context, codec_decoder_settings* settings, std::shared_ptr<const void> owner) {
    return run(2, call(MODULE_VISUAL, {context, memory_address(settings), 0, 0, 0, 0}), std::move(owner));
}

int visualDecoderDecode(uint32_t session, const void* data, uint32_t size, codec_image* image,
                        uint32_t capacity, std::shared_ptr<const void> owner) {
    return run(3, call(MODULE_VISUAL, {session, memory_address(data), size, memory_address(image), capacity}),
               std::move(owner));
}

int visualDecoderClose(uint32_t session, uint32_t context) {
    return run(4, call(MODULE_VISUAL, {session, context}));
}

int visualDecoderSelect(uint32_t session, uint32_t context) {
    return run(5, call(MODULE_VISUAL, {session, context}));
}

int scaleImage(const codec_image* to, const codec_image* from, uint32_t context, uint32_t flags,
               std::shared_ptr<const void> owner) {
    return run(1, call(MODULE_SCALE, {memory_address(to), memory_address(from), context, flags}),
               std::move(owner));
}
