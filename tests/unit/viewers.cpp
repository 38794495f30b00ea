#include "websrv/viewers.h"

#include <gtest/gtest.h>

#include <array>
#include <memory>
#include <sys/socket.h>
#include <unistd.h>
#include <vector>

namespace {

bool ended(int socket) {
    char byte;
    return recv(socket, &byte, 1, MSG_DONTWAIT) == 0;
}

TEST(Viewers, WhoHasMostMakesRoomForOthers) {
    std::vector<std::array<int, 2>> connections(MOST_VIEWERS + 3);
    for (auto& ends : connections) {
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends.data()), 0);
    }
    std::vector<std::unique_ptr<viewer_place>> places;
    const auto enter = [&](uint32_t address, const char* user = "") {
        const web_client client = {.address = address, .realm = "Web", .user = user};
        places.push_back(std::make_unique<viewer_place>(web_answer(connections[places.size()][0], client)));
        return bool(*places.back());
    };
    EXPECT_TRUE(enter(7)); // somebody who has one viewer keeps it
    while (places.size() < MOST_VIEWERS) {
        EXPECT_TRUE(enter(1));
    }
    EXPECT_FALSE(enter(1));
    EXPECT_FALSE(ended(connections[MOST_VIEWERS - 1][1]));
    EXPECT_TRUE(enter(1, "owner")); // behind the same address
    EXPECT_TRUE(ended(connections[MOST_VIEWERS - 1][1]));
    EXPECT_FALSE(ended(connections[0][1]));
    places[5].reset();
    EXPECT_TRUE(enter(1));
    places.clear();
    for (const auto& ends : connections) {
        close(ends[0]);
        close(ends[1]);
    }
}

TEST(Viewers, LargeOnesCountForMore) {
    viewer_room room(10);
    const auto place = [&](int socket, uint32_t address, size_t size) {
        const web_client client = {.address = address};
        return std::make_unique<viewer_place>(web_answer(socket, client), room, size);
    };
    const auto one = place(-1, 1, 1), large = place(-2, 2, 5), larger = place(-3, 2, 4);
    EXPECT_FALSE(*place(-4, 3, 9));
    EXPECT_TRUE(*place(-5, 3, 4));
    EXPECT_FALSE(*place(-6, 4, 5)); // as much as the large one, which has stayed
}

TEST(Viewers, NobodyGoesForWhoGetsNoPlace) {
    viewer_room room(10);
    const auto place = [&](int socket, uint32_t address, size_t size) {
        const web_client client = {.address = address};
        return std::make_unique<viewer_place>(web_answer(socket, client), room, size);
    };
    const auto large = place(-1, 1, 4), small = place(-2, 1, 1), other = place(-3, 2, 4),
               last = place(-4, 2, 1);
    EXPECT_FALSE(*place(-5, 3, 4)); // for whom the small ones would not be enough
    EXPECT_FALSE(*place(-6, 1, 1)); // since they are still there
}

} // namespace
