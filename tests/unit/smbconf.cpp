#include "services/smbconf.h"

#include <gtest/gtest.h>

namespace {

constexpr const char* SHARES = R"(
[share]
name = films
comment =
path = /hdd0/films
permission = rw
flags = create
[share]
name = Drop
comment = Put it here
path = /hdd0/drop
password = slot
permission = WO
flags =
[share]
name = no right
comment =
path = /hdd0
flags =
[share]
name = no flags
comment =
path = /hdd0
permission = rw
[end]
)";

std::string right(const smb_config& config, const char* user, size_t share) {
    const smb_right granted = config.right(user, config.shares.at(share));
    return std::string(granted.read ? "r" : "") + (granted.write ? "w" : "");
}

TEST(smbconf, a_share_without_a_required_setting_does_not_exist) {
    const smb_config config = read_smb_config(read_sections(SHARES));
    ASSERT_EQ(config.shares.size(), 2u);
    EXPECT_EQ(config.shares[1].comment, "Put it here");
    EXPECT_TRUE(config.shares[0].create);
}

TEST(smbconf, a_share_has_a_password_or_is_open) {
    const smb_config config = read_smb_config(read_sections(SHARES));
    EXPECT_TRUE(config.lets_guests_in());
    EXPECT_EQ(right(config, "", 0), "rw");
    EXPECT_EQ(right(config, "drop", 0), "rw");
    EXPECT_EQ(right(config, "", 1), "");
    EXPECT_EQ(right(config, "films", 1), "");
    EXPECT_EQ(right(config, "drop", 1), "w");
}

TEST(smbconf, users_have_the_rights_of_their_groups) {
    const std::string text = std::string(SHARES) + R"(
[global]
mode = user
[user]
name = ann
groups = staff office
[user]
name = ben
groups = staff
[user]
name = cid
[group]
name = staff
shares = films:ro drop
[group]
name = office
shares = films:wo drop:rw
)";
    const smb_config config = read_smb_config(read_sections(text));
    EXPECT_FALSE(config.lets_guests_in());
    EXPECT_EQ(right(config, "Ann", 0), "rw");
    EXPECT_EQ(right(config, "ann", 1), "w"); // the share gives nobody more
    EXPECT_EQ(right(config, "ben", 0), "r");
    for (const char* user : {"cid", "drop", ""}) {
        EXPECT_EQ(right(config, user, 0) + right(config, user, 1), "") << user;
    }
    const smb_config open =
        read_smb_config(read_sections(text + "[global]\nmode = user\nguest = yes\nguestgroups = staff\n"));
    EXPECT_TRUE(open.lets_guests_in());
    EXPECT_EQ(right(open, "", 0), "r");
    EXPECT_EQ(right(open, "stranger", 0), "");
}

} // namespace
