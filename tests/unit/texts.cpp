// Texts of tills and other devices: what pictures show of them, which raise an alarm, and how they are stored
// until a partition takes them.

#include "../patience.h"
#include "base/bytes.h"
#include "board/chips/clock.h"
#include "board/kernel.h"
#include "hub/config.h"
#include "hub/namedpipe.h"
#include "hub/sysvar.h"
#include "pictures/addtext.h"
#include "pictures/picture.h"
#include "pictures/textalarms.h"
#include "pictures/textframes.h"
#include "pictures/textlines.h"
#include "pictures/textmatch.h"
#include "recording/textsearch.h"
#include "recording/textstore.h"
#include "store/pendingtext.h"
#include "store/rebuild.h"
#include "store/textblock.h"
#include "store/writing.h"
#include "storetest.h"

#include <gtest/gtest.h>

#include <random>
#include <thread>

using namespace std::chrono_literals;

namespace {

TEST(text_match, finds_pieces_in_order) {
    const struct {
        const char* text;
        const char* pattern;
        size_t place;
    } cases[] = {
        {"REFUND 12.50", "", 0},
        {"REFUND 12.50", "*", 0},
        {"REFUND 12.50", "FUND", 2},
        {"REFUND 12.50", "fund", 99},
        {"REFUND 12.50", "RE*12", 0},
        {"REFUND 12.50", "12*RE", 99},
        {"REFUND 12.50", "F?ND*5?", 2},
        {"REFUND 12.50", "50?", 99},
        {"REFUND 12.50", "*UND*.", 3},
        {"aab", "a?b", 0},
        {"aaxb", "a?b", 1},
        {"AB", "B*B", 99},
        {"1\u20AC2", "1?2", 0},
        {"1\u20AC2", "1??2", 99},
        {"\xFFx", "?x", 0},
    };
    for (const auto& [text, pattern, place] : cases) {
        EXPECT_EQ(std::min<size_t>(text_wildcard_match(text, pattern), 99), place) << text << " " << pattern;
    }
    EXPECT_EQ(text_wildcard_match("Refund", "fUND", true), 2u);
}

TEST(text_match, compares_the_first_number) {
    const struct {
        const char* text;
        const char* value;
        const char* holds; // these operands
    } cases[] = {
        {"Temp 21.456", "21.45", "145"}, {"TOTAL 9", "10.00", "24"}, {"-5 of 7", "4.99", "35"},
        {"no number", "0", ""},          {"3.1.4", "3.1", "145"},    {"0", "-1", "35"},
    };
    for (const auto& [text, value, expected] : cases) {
        std::string holds;
        for (int operand = 0; operand <= 6; ++operand) {
            holds += text_compare_value(text, value, operand) ? std::to_string(operand) : "";
        }
        EXPECT_EQ(holds, expected) << text << " " << value;
    }
}

TEST(text_match, joins_conditions_from_the_first_one_on) {
    const text_term refund = {.pattern = "REFUND"}, high = {.operand = 3, .value = "10"},
                    cash = {.pattern = "CASH"};
    const auto or_next = [](text_term term) {
        term.or_next = true;
        return term;
    };
    const struct {
        std::array<text_term, 3> terms;
        const char* holds; // for these texts
    } cases[] = {
        {{}, "0123"},
        {{refund, high}, "1"},
        {{or_next(refund), high}, "012"},
        {{or_next(refund), high, cash}, "02"},
        {{refund, or_next(high), cash}, "012"},
    };
    constexpr const char* texts[] = {"REFUND 5.00 CASH", "REFUND 12", "SALE 12 CASH", "SALE 5"};
    for (const auto& [terms, expected] : cases) {
        std::string holds;
        for (size_t i = 0; i < std::size(texts); ++i) {
            holds += text_search_terms(texts[i], terms) ? std::to_string(i) : "";
        }
        EXPECT_EQ(holds, expected);
    }
}

TEST(text_lines, keeps_the_last_ones) {
    text_lines lines;
    lines.set_shape(4, 10);
    const auto shown = [&lines](bool with_hint = false) {
        bool is_new;
        return lines.text(with_hint, is_new);
    };
    lines.add("\r\nabc\n");
    lines.add("0123456789ABC\n");
    lines.add("open");
    EXPECT_EQ(shown(true), "Texthint: 0 2\nText: 2 : open\nText: 0 : abc\nText: 1 : 0123456789\n");
    EXPECT_EQ(shown(true), "Text: 2 : open\nText: 0 : abc\nText: 1 : 0123456789\n");
    lines.add(" and closed\n");
    lines.add("\u20AC\u20AC\u20AC\u20AC\n");
    EXPECT_EQ(shown(true),
              "Texthint: 2 2\nText: 1 : 0123456789\nText: 2 : open and c\nText: 3 : \u20AC\u20AC\u20AC\n");
    lines.set_shape(1, 10);
    lines.add("one\n");
    EXPECT_EQ(shown(), "Text: 4 : one\n");
}

TEST(text_frames, takes_only_sound_ones) {
    const std::string hi("\xFF\x14\x40\x04\0\0\0HI\xAE", 10);
    const auto frame_of = [](std::string text) {
        const size_t length = text.size() + 2;
        std::string frame =
            std::string("\xFF\x14\x40") + char(length) + char(length >> 8) + "\x01\x01" + text;
        uint8_t sum = 0;
        for (const char c : frame) {
            sum ^= uint8_t(c);
        }
        return frame + char(sum);
    };
    const struct {
        std::string stream;
        std::string expected;
    } cases[] = {
        {hi, "0:HI\n"},
        {hi.substr(0, 9) + "\xAF", ""},
        {"\xFF\x14" + hi + "\xFF" + hi, "0:HI\n0:HI\n"},
        {frame_of(std::string("a\0b", 3)), "1!a\nb\n"},
        {frame_of("a\tb") + hi, "0:HI\n"},
        {frame_of(""), ""},
        {frame_of(std::string(500, 'x')), "1!" + std::string(500, 'x') + "\n"},
        {frame_of(std::string(501, 'x')) + hi, "0:HI\n"},
    };
    for (const auto& [stream, expected] : cases) {
        text_frames frames;
        text_frame frame;
        std::string taken;
        for (const char byte : stream) {
            if (frames.take(uint8_t(byte), frame)) {
                taken += std::to_string(frame.channel) + (frame.alarm ? "!" : ":") + frame.text;
            }
        }
        EXPECT_EQ(taken, expected);
    }
}

text_block five_lines() {
    text_block block;
    for (int i = 0; i < 5; ++i) {
        block.add({.time = 100 + i, .channel = uint16_t(i)}, "line " + std::to_string(i) + "\n");
    }
    return block;
}

TEST(text_search, looks_in_both_directions_and_within_the_time) {
    const std::string block = five_lines().bytes();
    const struct {
        text_search wanted;
        int record;
        std::string expected;
    } cases[] = {
        {{}, 0, "01234 1"},
        {{.from = 101, .to = 103}, 0, "123 255"},
        {{.from = 101, .to = 103, .step = -1}, LAST_TEXT, "321 255"},
        {{.step = -2}, LAST_TEXT, "420 1"},
        {{.pattern = "3\n"}, 0, "3 1"},
        {{.step = 0}, 2, " 1"},
        {{}, 5, " 0"},
        {{}, -1, " 0"},
    };
    for (auto [wanted, record, expected] : cases) {
        std::string lines;
        found_text found;
        int result;
        while ((result = text_searchblock(block, wanted, record, found)) == TEXT_FOUND) {
            lines += std::to_string(found.channel);
            record += wanted.step;
            if (record < 0 || record > 4) {
                result = TEXT_NOT_FOUND;
                break;
            }
        }
        EXPECT_EQ(lines + " " + std::to_string(result), expected);
    }
}

TEST(text_search, survives_any_damage) {
    const std::string sound = five_lines().bytes();
    const auto search = [](const std::string& block) {
        found_text found;
        int record = 0;
        int lines = 0;
        for (; text_searchblock(block, {}, record, found) == TEXT_FOUND; ++record) {
            ++lines;
        }
        text_block restored;
        restored.restore(block.substr(0, 104), block.substr(std::min<size_t>(block.size(), 104)));
        text_block_has_channel(block, mask64(0, 1));
        return lines;
    };
    for (const auto& [version, lines] : {std::pair(0xABCDEF77, 5), std::pair(0xABCDEE01, 0)}) {
        std::string block = sound;
        store(reinterpret_cast<uint8_t*>(block.data()) + 20, version);
        EXPECT_EQ(search(block), lines);
    }
    for (size_t size = 0; size < sound.size(); ++size) {
        EXPECT_EQ(search(sound.substr(0, size)), 0);
    }
    std::minstd_rand random(1);
    for (int round = 0; round < 20000; ++round) {
        std::string block = sound;
        for (int i = 0; i < 3; ++i) {
            block[random() % 104] = char(random() % 3 ? random() : 0xFF);
        }
        search(block);
    }
}

// What comes through the pipes, in a unit that stores no text
TEST(addtext, shows_text_and_clears_it_when_it_is_old) {
    kernel::make_time_movable();
    config.text_frames = true;
    named_pipes_init();
    addtext_register_sysvars();
    addtext_init();
    const auto shown = [](int channel) {
        uint32_t flags;
        return text_for_picture(channel, flags, false);
    };
    const int pipe = sys::open("/tool/spipe/text00", sys::open_write);
    const std::string frame("\xFF\x14\x40\x04\0\0\0HI\xAE", 10);
    EXPECT_EQ(sys::write(pipe, frame.data(), frame.size()), 10);
    sys::close(pipe);
    EXPECT_TRUE(becomes_true([&] { return shown(0) == "Text: 0:0 : HI\n"; }));

    for (const auto& [name, value, kept] :
         {std::tuple("text_nlines", "30", "25"), std::tuple("text_line_length", "500", "200")}) {
        std::string now;
        set_sysvar(name, value);
        find_sysvar_value(name, now);
        EXPECT_EQ(now, kept);
    }
    EXPECT_EQ(shown(0), "");
    for (int i = 0; i < 1000; ++i) { // more than any pool holds: nobody waits
        EXPECT_TRUE(aux_text(TEXT_CHANNEL_GPS, "52N 1E\n"));
    }
    EXPECT_FALSE(aux_text(TEXT_CHANNELS, "nowhere\n"));
    uint32_t flags;
    EXPECT_TRUE(
        text_for_picture(TEXT_CHANNEL_GPS, flags, true).starts_with("Texthint: 0 1000\nText: 976:32 : 52N"));
    EXPECT_EQ(flags, uint32_t(PIC_NEW_TEXT));

    set_sysvar("text_timeout", "60");
    set_sysvar("ti_alarm_trigger[1]", "2");
    set_sysvar("ti_alarm_trigger[2]", "1");
    set_sysvar("ti_keywords[4]", "VOID*?0");
    set_sysvar("ti_status[8]", "4");
    set_sysvar("ti_pulse_ext[2]", "30");
    for (const auto& [channel, line, inputs] :
         {std::tuple(0, "VOID 10", 0), std::tuple(1, " \t", 0), std::tuple(2, "10 VOID0", 0),
          std::tuple(2, "VOID 10", 4), std::tuple(1, "x", 6)}) {
        text_keyword_alarm(channel, line);
        EXPECT_EQ(text_zone_inputs(), mask64(uint32_t(inputs), 0)) << line;
    }
    text_add_line(2, "late\n");
    ASSERT_TRUE(time_pass(20s));
    EXPECT_TRUE(becomes_true([] { return text_zone_inputs() == mask64::only(3); }));
    EXPECT_NE(shown(TEXT_CHANNEL_GPS), "");
    ASSERT_TRUE(time_pass(50s));
    EXPECT_TRUE(becomes_true([&] { return shown(TEXT_CHANNEL_GPS).empty() && text_zone_inputs().empty(); }));
    config.text_frames = false;
}

class text_store : public store_test {
  public:
    static void SetUpTestSuite() {
        store_test::SetUpTestSuite();
        kernel::make_time_movable();
        fs_set_logname("/datadrive", "/mdd0");
        text_store_init();
    }

    static std::string found(int seconds) {
        std::string all;
        const int32_t start = int32_t(START / 1000);
        text_visit({.from = start, .to = start + seconds}, mask64::only(2),
                   [&](const found_text& text, text_place) {
                       all += text.line;
                       return true;
                   });
        return all;
    }
};

TEST_F(text_store, finds_texts_whatever_the_clock_did) {
    record_on(std::make_shared<memory_disk>(16 * MIB));
    open();
    ASSERT_EQ(write_picture(control, 1, START), WRITE_STORED);
    ASSERT_EQ(fs_flush_write(control), 0);
    const auto say = [](int seconds, const char* text) {
        timerfn_set_clock(START + seconds * 1000);
        aux_text(1, text);
    };
    const auto check = [&] {
        EXPECT_EQ(found(10), "a c ");
        EXPECT_EQ(found(1000), "a b c d ");
    };
    say(1, "a ");
    say(900, "b ");
    say(2, "c ");
    say(950, "d ");
    check();
    EXPECT_EQ(fs_write_text(control), WRITE_STORED);
    EXPECT_TRUE(becomes_true([] { return text_read_current_block(domain_number::primary).block.empty(); }));
    check();
    say(1960, "e ");
    check();
    close();
}

// No partition takes the text for long: who writes waits once, and a bounded time.
TEST_F(text_store, loses_nothing_but_what_finds_no_room) {
    const auto lines = [] {
        text_block block;
        const std::string bytes = text_read_current_block(domain_number::primary).block;
        return bytes.empty() ? 0 : load<uint32_t>(reinterpret_cast<const uint8_t*>(bytes.data()));
    };
    const uint32_t before = lines();
    const std::string line = std::string(999, 'x') + "\n";
    std::atomic<int> written = 0;
    std::thread writer([&] {
        for (; written < 2000; ++written) {
            aux_text(0, line);
        }
    });
    EXPECT_TRUE(becomes_true([&] { return written == 825; }));
    EXPECT_TRUE(becomes_true([&] { return time_pass(1s) && written == 2000; }));
    writer.join();
    EXPECT_EQ(lines(), before + 825);
    aux_text(1, "what others say still has room\n");
    EXPECT_EQ(lines(), before + 826);

    record_on(std::make_shared<memory_disk>(64 * MIB), 8 * MIB);
    open();
    EXPECT_EQ(fs_write_text(control), WRITE_STORED);
    EXPECT_TRUE(becomes_true([&] { return lines() == 0; }));
    aux_text(0, line);
    EXPECT_EQ(lines(), 1u);
    close();
}

TEST_F(text_store, offers_a_text_to_one_partition_at_a_time) {
    constexpr domain_number domain = domain_number::primary;
    const store_text_hook hook = get_text_hook();
    aux_text(1, "once ");
    const std::string taken = hook.block(domain);
    EXPECT_FALSE(taken.empty());
    EXPECT_EQ(hook.pending(domain), 0u);
    hook.done(domain, false);
    EXPECT_EQ(hook.pending(domain), taken.size());
    hook.block(domain);
    hook.done(domain, true);
    EXPECT_EQ(hook.pending(domain), 0u);
}

store_text_hook keeper;
std::atomic<bool> given_back = false;

TEST_F(text_store, keeps_what_a_failing_disk_did_not_take) {
    keeper = get_text_hook();
    store_text_hook_set({keeper.pending, keeper.block, [](domain_number domain, bool stored) {
                             given_back = !stored;
                             keeper.done(domain, stored);
                         }});
    const auto disk = std::make_shared<memory_disk>(16 * MIB);
    record_on(disk);
    record_on(std::make_shared<memory_disk>(16 * MIB));
    open();
    ASSERT_EQ(write_picture(control, 1, START), WRITE_STORED);
    ASSERT_EQ(fs_flush_write(control), 0);
    timerfn_set_clock(START + 1000);
    aux_text(1, "kept ");
    disk->broken = sys::eio;
    EXPECT_EQ(fs_write_text(control), WRITE_STORED);
    EXPECT_TRUE(becomes_true([] { return given_back.load(); }));
    disk->broken = 0;
    ASSERT_EQ(write_picture(control, 1, START + 2000), WRITE_STORED);
    EXPECT_EQ(fs_write_text(control), WRITE_STORED);
    EXPECT_TRUE(becomes_true([] { return text_read_current_block(domain_number::primary).block.empty(); }));
    close_waiting_partitions(); // also the one that failed
    EXPECT_EQ(found(10), "kept ");
    store_text_hook_set(keeper);
    close();
}

} // namespace
