#include "websrv/sqlitecgi.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <sqlite3.h>

namespace {

// The file as its owner's program leaves it
std::string database(const char* statements) {
    const std::string path = testing::TempDir() + "sqlitecgi" + std::to_string(getpid());
    sqlite3* file = nullptr;
    sqlite3_open(path.c_str(), &file);
    EXPECT_EQ(sqlite3_exec(file, statements, nullptr, nullptr, nullptr), SQLITE_OK);
    sqlite3_close(file);
    std::ifstream stream(path, std::ios::binary);
    const std::string bytes(std::istreambuf_iterator<char>(stream), {});
    std::filesystem::remove(path);
    return bytes;
}

const std::string& goods() {
    static const std::string bytes = database("PRAGMA journal_mode=wal; CREATE TABLE goods(name, price);"
                                              "INSERT INTO goods VALUES ('tea, green', 2.5), ('nuts', NULL)");
    return bytes;
}

TEST(sqlite, answers_questions) {
    std::string text;
    EXPECT_TRUE(
        sqlite_query(goods(), "SELECT name, price AS 'in euros' FROM goods ORDER BY name DESC;", text));
    EXPECT_EQ(text, "name, in%20euros\ntea%2C%20green, 2.5\nnuts, \n");
    EXPECT_TRUE(sqlite_query(
        goods(), "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT i FROM n", text));
    EXPECT_EQ(std::ranges::count(text, '\n'), 10001);
}

TEST(sqlite, does_nothing_else) {
    const std::string other = testing::TempDir() + "other" + std::to_string(getpid());
    const std::string refused[] = {
        "0",
        "",
        "DELETE FROM goods",
        "CREATE TABLE x(y)",
        "ATTACH '" + other + "' AS x",
        "VACUUM INTO '" + other + "'",
        "PRAGMA user_version",
        "SELECT load_extension('x')",
        "SELECT 1; SELECT 2",
        "SELECT zeroblob(2000000)",
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT count(*) FROM n", // for ever
    };
    for (const std::string& query : refused) {
        std::string text;
        EXPECT_FALSE(sqlite_query(goods(), query, text)) << query << ": " << text;
        EXPECT_FALSE(text.empty());
    }
    EXPECT_FALSE(std::filesystem::exists(other));
}

TEST(sqlite, survives_any_file) {
    std::string text;
    EXPECT_FALSE(sqlite_query("", "SELECT * FROM goods", text));
    EXPECT_FALSE(sqlite_query("no database at all", "SELECT * FROM goods", text));
    for (size_t i = 0; i < 2000; ++i) {
        std::string damaged = goods();
        damaged[i * 37 % damaged.size()] ^= char(1 << i % 8);
        damaged.resize(i % 3 ? damaged.size() : i * 11 % damaged.size());
        sqlite_query(damaged, "SELECT * FROM goods", text);
    }
}

} // namespace
