#include "peers/udpstatus.h"

#include <gtest/gtest.h>

namespace {

TEST(UdpStatus, PacketsHaveLengthAndSum) {
    EXPECT_EQ(
        ibus_compile({"20101216091104", 3, "DEV_TYPE=DVR\tDEV_ID=1\tDEV_STATUS=NOFAULT\tDEV_STATUS_TEXT=\t"}),
        "0120101216091104030063\tDEV_TYPE=DVR\tDEV_ID=1\tDEV_STATUS=NOFAULT\tDEV_STATUS_TEXT=\t\t035");
    EXPECT_EQ(ibus_compile({"20101216091104", 1, "DEV_TYPE=DVR\tDEV_ID=1\t"}).substr(18, 4), "0027");
}

TEST(UdpStatus, UnderstandsQueriesThatAreWhole) {
    const auto query = [](const char* content) {
        return ibus_read_query(ibus_compile({"20240101000000", 1, content}));
    };
    EXPECT_EQ(ibus_read_query("0120240101000000010013\tQUERY=99\t120"), 99);
    EXPECT_EQ(query("QUERY=all"), 4);
    EXPECT_EQ(query("QUERY=02"), 2);
    EXPECT_EQ(query("QUERY=05"), 0);
    EXPECT_EQ(query("query=ALL"), std::nullopt);
    EXPECT_EQ(query(("QUERY=" + std::string(200, '0')).c_str()), std::nullopt);
    for (const char* damaged :
         {"0120240101000000010013\tQUERY=99\t121", "0120240101000000010014\tQUERY=99\t120",
          "012024010100000001013\tQUERY=99\t120", "0120240101000000010013\tQUERY=99", "", "\t\t\t",
          "0120240101000000010013\tQUERY=99\t120x"}) {
        EXPECT_EQ(ibus_read_query(damaged), std::nullopt) << damaged;
    }
}

} // namespace
