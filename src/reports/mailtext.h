#pragma once

// What a mail looks like on its way: headers, a page of HTML, and perhaps a picture.

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

struct mail_person {
    std::string address;
    std::string name; // may be empty
    bool operator==(const mail_person&) const = default;
};

// Of two lists with ";" between their entries. Who has no name of his own has that of the one before him.
std::vector<mail_person> mail_recipients(std::string_view addresses, std::string_view names);

struct mail_content {
    mail_person to;
    mail_person from;
    mail_person reply_to; // may be nobody
    std::string subject;
    std::string message_id;
    int32_t time = 0; // UTC
    std::string html;
    std::string attachment; // the picture's path, or empty
    bool as_file = false;   // else the picture stands within the page,
    int width = 0;          // so large
    int height = 0;
};

struct mail_text {
    std::string text;
    std::string picture; // Base64, which no log needs
    std::string end;     // behind the picture
};
mail_text mail_compose(const mail_content& mail);

std::string one_line(std::string_view text); // without what would end it
