#pragma once

// "sqlite.cgi" answers a query over a database that somebody has put into the folder "sqlite" of the data
// drive. It can only read, and only that file.

#include <string>
#include <string_view>

void sqlite_cgi_init();

// The names of the columns, then a line for each row, its fields between commas. False: the text says what is
// wrong. The database is the content of its file.
bool sqlite_query(std::string database, const std::string& query, std::string& text);
