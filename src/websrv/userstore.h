#pragma once

// The accounts of the unit and the files that they last in: "ETC/USER.DB" with the users, "ETC/USERS.INI"
// with the settings of the realms.

#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

enum auth_type : int {
    AUTH_BASIC_OLD = 0,
    AUTH_BASIC = 1,
    AUTH_DIGEST = 2,
    AUTH_OPEN = 3,
    AUTH_FORBIDDEN = 4
};
enum connection_type : int { CONNECT_NETWORK = 0, CONNECT_LOCAL = 1, CONNECT_BOTH = 2 };

inline constexpr uint64_t ALL_CAMERAS = ~uint64_t(0);
inline constexpr size_t MAX_USER_NAME = 32;
inline constexpr size_t HASH_LENGTH = 32;

struct user_account {
    std::string name;     // compared with regard to case
    std::string password; // a hash
    std::string salt;     // 32 characters, or empty
    uint64_t live_cams = 0;
    uint64_t replay_cams = 0;

    bool operator==(const user_account&) const = default;
};

struct user_realm {
    std::string name; // compared without regard to case
    int auth_type = AUTH_DIGEST;
    int connection_type = CONNECT_NETWORK;
    int camera_protection = 0;
    std::vector<user_account> users;

    bool salted() const { return auth_type < AUTH_DIGEST; }
    user_account* find(std::string_view user);

    // Whether nothing is hidden from him, so that he may change everything. Once somebody has all cameras
    // that a unit can have, this takes all of them: nobody gets more rights because the one that he lacked is
    // taken away.
    bool sees_all(const user_account& user, uint64_t cameras_of_unit) const;
};

// Held for every use of what follows, except read_user_store().
extern std::mutex user_sem;

extern std::vector<user_realm> user_realms;
user_realm* find_user_realm(std::string_view name);
user_realm& get_user_realm(std::string_view name); // made when missing
bool user_store_readable();                        // false: there are users, but nobody knows them
bool any_users();                                  // in any realm

// What is kept of a password in this realm
std::string password_hash(const user_realm& realm, const user_account& user, std::string_view password);

// A text of 32 characters is taken for the hash itself.
void set_password(const user_realm& realm, user_account& user, std::string_view password);

bool add_upw(user_realm& realm, std::string_view text); // "name=password"; false when it is no such text
bool write_users();                                     // false: nothing has changed on the drive

void read_user_store(); // at the start

// For whoever is at the serial console of a unit whose accounts are lost: the next start finds it open.
void forget_lost_users();
