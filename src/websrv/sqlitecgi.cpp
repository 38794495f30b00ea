#include "websrv/sqlitecgi.h"

#include "base/escape.h"
#include "base/files.h"
#include "fs/wholefile.h"
#include "hub/cgi.h"

#include <chrono>
#include <memory>
#include <mutex>
#include <sqlite3.h>

namespace {

using steady = std::chrono::steady_clock;

constexpr int64_t LARGEST_DATABASE = 64 << 20;
constexpr int64_t WORKING_MEMORY = 64 << 20;
constexpr size_t LARGEST_ANSWER = 16 << 20;
constexpr int LARGEST_VALUE = 1 << 20;
constexpr int LONGEST_PATTERN = 100;
constexpr int MOST_ROWS = 10000;
constexpr std::chrono::seconds LONGEST_QUERY(2);
constexpr int STEPS_BETWEEN_CHECKS = 10000;

// Everything but looking is refused, above all what would reach other files.
int may_do(void*, int action, const char*, const char* function, const char*, const char*) {
    switch (action) {
    case SQLITE_SELECT:
    case SQLITE_READ:
    case SQLITE_RECURSIVE:
        return SQLITE_OK;
    case SQLITE_FUNCTION:
        return sqlite3_stricmp(function, "load_extension") == 0 ? SQLITE_DENY : SQLITE_OK;
    default:
        return SQLITE_DENY;
    }
}

int is_over(void* end) {
    return steady::now() > *static_cast<steady::time_point*>(end);
}

using connection = std::unique_ptr<sqlite3, decltype(&sqlite3_close)>;
using statement = std::unique_ptr<sqlite3_stmt, decltype(&sqlite3_finalize)>;

connection open_database(std::string& file) {
    sqlite3* opened = nullptr;
    sqlite3_open_v2(":memory:", &opened, SQLITE_OPEN_READWRITE | SQLITE_OPEN_MEMORY, nullptr);
    connection database(opened, sqlite3_close);
    if (file.size() > 19 && file[18] == 2) { // its journal isn't here
        file[18] = file[19] = 1;
    }
    sqlite3_db_config(opened, SQLITE_DBCONFIG_TRUSTED_SCHEMA, 0, nullptr);
    sqlite3_limit(opened, SQLITE_LIMIT_LENGTH, LARGEST_VALUE);
    sqlite3_limit(opened, SQLITE_LIMIT_LIKE_PATTERN_LENGTH, LONGEST_PATTERN); // nothing ends a comparison
    sqlite3_exec(opened, "PRAGMA temp_store=memory", nullptr, nullptr, nullptr);
    const auto size = sqlite3_int64(file.size());
    sqlite3_deserialize(opened, "main", reinterpret_cast<unsigned char*>(file.data()), size, size,
                        SQLITE_DESERIALIZE_READONLY);
    sqlite3_set_authorizer(opened, may_do, nullptr);
    return database;
}

std::string value_text(sqlite3_stmt* row, int column) {
    const void* value = sqlite3_column_blob(row, column);
    const int size = sqlite3_column_bytes(row, column);
    return list_encode({static_cast<const char*>(value), size_t(value ? size : 0)});
}

std::string line_of(int columns, const auto& text_of) {
    std::string line;
    for (int column = 0; column < columns; ++column) {
        line += (column ? ", " : "") + text_of(column);
    }
    return line + "\n";
}

constexpr web_argument asked[] = {{"database"}, {"query", "0"}};

int sqlite_cgi(web_answer& to, const web_query<asked>& ask) {
    static std::mutex one_at_a_time;
    const std::string& name = ask["database"];
    const std::string path = "/datadrive/sqlite/" + name;
    sys::file_status status;
    if (!to.client().sees_all) {
        return 403;
    }
    if (name.empty() || name.starts_with('.') || name.find_first_of("/\\:") != name.npos ||
        sys::stat(path.c_str(), &status) != 0 || !(status.mode & sys::mode_regular)) {
        return 404;
    }
    if (status.size > LARGEST_DATABASE) {
        return to.text("The database is larger than 64 MB.\n", 403);
    }
    std::lock_guard guard(one_at_a_time);
    std::string database;
    if (!read_whole_file(path.c_str(), database)) {
        return 503;
    }
    std::string text;
    const bool found = sqlite_query(std::move(database), ask["query"], text);
    return to.text(text, found ? 200 : 400);
}

} // namespace

void sqlite_cgi_init() {
    sqlite3_hard_heap_limit64(WORKING_MEMORY);
    web_cgi_register("sqlite.cgi", sqlite_cgi, cgi_effect::reads);
}

bool sqlite_query(std::string file, const std::string& query, std::string& text) {
    const connection database = open_database(file);
    const auto fail = [&](const std::string& reason) {
        text = reason + "\n";
        return false;
    };
    sqlite3_stmt* prepared = nullptr;
    const char* rest = nullptr;
    const int error = sqlite3_prepare_v2(database.get(), query.c_str(), int(query.size()), &prepared, &rest);
    const statement rows(prepared, sqlite3_finalize);
    if (error != SQLITE_OK) {
        return fail(sqlite3_errmsg(database.get()));
    }
    if (!prepared || std::string_view(rest).find_first_not_of("; \t\r\n") != std::string_view::npos) {
        return fail("one statement is wanted");
    }
    steady::time_point end = steady::now() + LONGEST_QUERY;
    sqlite3_progress_handler(database.get(), STEPS_BETWEEN_CHECKS, is_over, &end);
    const int columns = sqlite3_column_count(prepared);
    text = line_of(columns, [&](int column) { return list_encode(sqlite3_column_name(prepared, column)); });
    int result = SQLITE_DONE;
    for (int row = 0; row < MOST_ROWS && text.size() < LARGEST_ANSWER; ++row) {
        result = sqlite3_step(prepared);
        if (result != SQLITE_ROW) {
            break;
        }
        text += line_of(columns, [&](int column) { return value_text(prepared, column); });
    }
    return result == SQLITE_ROW || result == SQLITE_DONE || fail(sqlite3_errmsg(database.get()));
}
