// The link to the codec processor. The test itself plays the processor.

#include "video/ipc.h"
#include "board/media/codec.h"
#include "board/media/codec_work.h"
#include "board/memory.h"
#include "os/timerfn.h"

#include <chrono>
#include <gtest/gtest.h>
#include <optional>
#include <thread>
#include <utility>

namespace {

constexpr uint32_t RINGS = 0x17F00000;

class Link : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        memory_map_fixed();
        timerfn_init();
        EXPECT_EQ(-1, ipc_init()); // no rings yet
        EXPECT_EQ(-1, ipc_set_ring(0, 100, RINGS));
        for (int ring = 0; ring < 4; ++ring) {
            ASSERT_EQ(0, ipc_set_ring(ring, 8, RINGS + ring * 4096));
        }
        ASSERT_EQ(0, ipc_init());
        codec_take(RING_TO_DSP); // the pings
        ipc_message ping = codec_take(RING_TO_SAP);
        ping.type = MESSAGE_PING_REPLY;
        codec_answer(RING_FROM_SAP, ping);
    }

    static rpc_call_block& block_of(const ipc_message& request) {
        return *static_cast<rpc_call_block*>(memory_pointer(request.block));
    }

    static void reply(ipc_message request) {
        request.type = MESSAGE_REPLY;
        request.replied = request.block;
        codec_answer(RING_FROM_DSP, request);
    }

    static rpc_call_block make_call(uint32_t argument) {
        rpc_call_block call;
        call.module = MODULE_TOOLS;
        call.length = 36;
        call.words[0] = argument;
        call.words[1] = 666;
        return call;
    }
};

} // namespace

TEST_F(Link, APingAnswerSpeaksForItsOwnCore) {
    EXPECT_EQ(2, ipc_get_core_status(CORE_SAP).state);
    EXPECT_EQ(1, ipc_get_core_status(CORE_DSP).state);
}

TEST_F(Link, AnswersFindTheirCallsInAnyOrder) {
    std::thread processor([] { // answers two at a time, the later one first
        std::optional<ipc_message> earlier;
        for (ipc_message request; (request = codec_take(RING_TO_DSP)).type != MESSAGE_PING;) {
            EXPECT_EQ(3, block_of(request).function);
            EXPECT_EQ(CALL_POSTED, block_of(request).state);
            block_of(request).words[1] = block_of(request).words[0] * 2;
            if (earlier) {
                reply(request);
                reply(*std::exchange(earlier, {}));
            } else {
                earlier = request;
            }
        }
    });
    std::vector<std::thread> callers;
    for (uint32_t number = 0; number < 20; ++number) { // more than the ring holds
        callers.emplace_back([number] {
            rpc_call_block call;
            do { // again when a busy machine took longer than a call waits
                call = make_call(number);
                EXPECT_EQ(0, rpc_call(3, call));
            } while (call.words[1] == 666);
            EXPECT_EQ(number * 2, call.words[1]);
        });
    }
    for (std::thread& caller : callers) {
        caller.join();
    }
    ipc_send(MESSAGE_PING, CORE_DSP, {});
    processor.join();
}

TEST_F(Link, ALateAnswerStillFindsWhatItsCallNamed) {
    auto buffer = std::make_shared<int>(0);
    const std::weak_ptr<int> kept = buffer;
    rpc_call_block call = make_call(1);
    EXPECT_EQ(0, rpc_call(3, call, std::move(buffer))); // a second without an answer
    EXPECT_EQ(666u, call.words[1]);
    EXPECT_FALSE(kept.expired());

    const ipc_message request = codec_take(RING_TO_DSP);
    block_of(request).words[1] = 5;
    reply(request);
    EXPECT_TRUE(kept.expired());
    EXPECT_EQ(666u, call.words[1]);
    reply(request); // and once more, for nobody
}
