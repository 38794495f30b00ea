#pragma once

// Mail to those who should know what happens at the unit: its server and its readers are the settings
// "smtp_...". One task sends what it is given; nobody waits for it. What the server doesn't take at once is
// tried again for a day, also over a restart.
//
//     if (mail_wanted(MAIL_ZONES)) {
//         send_mail({.subject = "Alarm-Report", .text = mail_line("Response-Area", title) + more});
//     }

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

enum mail_cause : uint32_t { // bits of "smtp_enabled"
    MAIL_STARTUP = 0x1,
    MAIL_ZONES = 0x2,
    MAIL_CAMERAS = 0x4,
    MAIL_MOTION = 0x8,
};
bool mail_wanted(mail_cause cause);

struct mail_message {
    std::string subject;
    std::string text;         // HTML
    std::string attachment{}; // a JPEG file, which belongs to the mail and is deleted with it
    int resolution = -1;      // that the picture is shown in; -1: its own
    std::string recipients{}; // with ";" between them; those of the settings without any
    std::string message_id{};
    std::optional<bool> as_file{}; // the picture: not within the text. As "smtp_attachment" says without
    std::optional<bool> aspect{};  // the picture: shown 4:3. As "smtp_aspect" says without

    int camera = 0;     // whose picture is still to be taken for it; 0: none
    std::string size{}; // of that picture: "HI", "LO", and "MED" for any other
    int32_t shown = 0;  // UTC, when the camera shows it; 0: at once

    // Of mails with the same cause, such as "zone 3, camera 1", only the first one waits. It tells how many
    // more came.
    std::string cause{};
    int32_t time = 0; // UTC, of what it tells; 0: now
    int more = 0;
    int32_t last = 0; // of them
    void count(const mail_message& later);
};
void send_mail(mail_message message);

std::string mail_line(std::string_view name, std::string_view value); // "Site-Id: Harbour<br>\r\n", made safe

void mail_init();  // registers the settings, and the command MAILTEST
void mail_start(); // once they are read
