#include "services/smscommands.h"

#include "logs/eventpipe.h"
#include "unit/eeprom.h"

#include <gtest/gtest.h>
#include <vector>

namespace {

TEST(text_messages, become_lines_of_the_event_database) {
    struct report {
        const char* word;
        const char* arguments;
        const char* line;
    };
    const report reports[] = {
        {"TIMED", "Van 7&1711197319&48.1&11.5&22.4&84.4&Harbour",
         R"("TIMED","Van 7",1711197319,48.099998,11.500000,22.400000,84.400002,"Harbour","")"},
        {"VMD", "Van 7&1711197319&&&&&&1&2",
         R"("VMD","Van 7",1711197319,0.000000,0.000000,0.000000,0.000000,"NA","")"},
        {"STARTUP", "Van 7&5&10.0.0.1&48.5&11.5&Harbour",
         R"("STARTUP","Van 7",5,48.500000,11.500000,0.0,0.0,"Harbour","10.0.0.1")"},
        {"SHUTDOWN", "Van 7&5&48.5", R"("SHUTDOWN","Van 7",5,48.500000,0.000000,0.0,0.0,"","")"},
        {"ALARM", "Van 7&5&1&2&3&4&Harbour&9&Panic \"button\"",
         R"("Panic button","Van 7",5,1.000000,2.000000,3.000000,4.000000,"Harbour","")"},
        {"ALARM", "", R"("ALARM","",0,0.000000,0.000000,0.000000,0.000000,"","")"},
    };
    for (const auto& [word, arguments, line] : reports) {
        EXPECT_EQ(sms_db_report(word, arguments), std::string(line) + "\n");
        event_entry entry;
        EXPECT_TRUE(event_from_report(line, entry)) << line;
    }
    EXPECT_FALSE(sms_db_report("POSITION", "x&+49171"));

    event_entry entry;
    ASSERT_TRUE(event_from_report(reports[4].line, entry));
    EXPECT_EQ(field_text(entry.text), "Panic button Van 7");
    EXPECT_EQ(field_text(entry.text2), "Harbour");
    EXPECT_EQ(entry.time, 5);
    for (const char* broken :
         {"", R"("TIMED","Van 7")", R"("TIMED","Van 7",5,1,2,3,4)", R"("TIMED","Van 7",x,1,2,3,4,"","")"}) {
        EXPECT_FALSE(event_from_report(broken, entry)) << broken;
    }
}

TEST(text_messages, command_only_what_is_safe) {
    std::vector<std::string> done;
    const sms_actions actions = {
        [&](const callback_request& call) {
            done.push_back(call.host + "|" + call.profile + "|" + call.message);
        },
        [&](const std::string& receiver) { done.push_back(receiver); },
        [&](const std::string& host) { done.push_back(host); },
        {},
    };
    const sms_rules rules = {"open", {"van7", ""}, "home", false};
    const std::pair<const char*, const char*> messages[] = {
        {"CALLBACK?open&10.0.0.1&ETHER&Look", "10.0.0.1|ETHER|Look"},
        {"CALLBACK?open&10.0.0.1&0", "10.0.0.1|van7|"},
        {"CALLBACK?open&10.0.0.1&1", ""}, // not set
        {"CALLBACK?open&10.0.0.1&2", ""},
        {"CALLBACK?open&..&ETHER", ""},
        {"CALLBACK?open&a/b&ETHER", ""},
        {"CALLBACK?open&a&b\\c", ""},
        {"CALLBACK?shut&10.0.0.1&ETHER", ""},
        {"POSITION?open&\"+49171\" please", "\"+49171\""},
        {"POSITION?open&+49171;H", ""},
        {"POSITION?open", ""},
        {"OPENLINK?open", "home"},
        {"OPENLINK?open&10.0.0.2 now", "10.0.0.2"},
        {"OPENLINK", ""},
        {"", ""},
    };
    for (const auto& [text, expected] : messages) {
        done.clear();
        sms_handle_message(text, rules, actions);
        EXPECT_EQ(done, *expected ? std::vector<std::string>{expected} : std::vector<std::string>()) << text;
    }
    done.clear();
    sms_handle_message("POSITION?&+49171", {},
                       actions); // else everybody would find a van that has no password
    EXPECT_TRUE(done.empty());
}

} // namespace
