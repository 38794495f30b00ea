#include "reports/mailtext.h"

#include "base/encode.h"
#include "base/format.h"
#include "base/text.h"
#include "fs/wholefile.h"
#include "hub/config.h"
#include "net/zqsock.h"
#include "os/log.h"
#include "unit/unitclock.h"
#include "websrv/ssi.h"

#include <algorithm>
#include <cstdlib>

namespace {

constexpr size_t MOST_RECIPIENTS = 20;
constexpr size_t BASE64_LINE = 76;
constexpr char BOUNDARY[] = "----Xx-KWV-smtp-boundary-string-xX";

std::string person_text(const mail_person& person) {
    return person.address + (person.name.empty() ? "" : " (" + person.name + ")");
}

std::string date_text(int32_t time) {
    const int minutes = utc_offset_at(time) / 60;
    return local_time_text(time, "%a, %d %b %Y %H:%M:%S") +
           strprintf(" %c%02d%02d", minutes < 0 ? '-' : '+', std::abs(minutes) / 60, std::abs(minutes) % 60);
}

bool is_ascii(std::string_view text) {
    return std::ranges::all_of(text, [](char c) { return (c & 0x80) == 0; });
}

std::string html_headers(std::string_view page) {
    return strprintf("Content-Type: text/html; charset=%s;\r\nContent-Transfer-Encoding: %s\r\n\r\n",
                     config.unicode ? "utf-8" : "us-ascii", is_ascii(page) ? "7bit" : "8bit");
}

std::string headers(const mail_content& mail, std::string_view page) {
    std::string text;
    const auto add = [&](const char* name, const std::string& value) {
        text += std::string(name) + ": " + one_line(value) + "\r\n";
    };
    add("Date", date_text(mail.time));
    add("X-Mailer", "KWV SendMail V1.0");
    add("MIME-Version", "1.0");
    if (!mail.message_id.empty()) {
        add("Message-ID", mail.message_id);
    }
    add("To", person_text(mail.to));
    add("From", person_text(mail.from));
    if (!mail.reply_to.address.empty()) {
        add("Reply-To", person_text(mail.reply_to));
    }
    add("Subject", mail.subject);
    if (mail.attachment.empty()) {
        return text + html_headers(page);
    }
    return text + "Content-Type: multipart/" + (mail.as_file ? "mixed" : "related") + ";\r\n\t boundary=\"" +
           BOUNDARY + "\"\r\n" + (is_ascii(page) ? "" : "Content-Transfer-Encoding: 8bit\r\n") + "\r\n";
}

// A part of every mail that the unit's owner has written as a page, or nothing.
std::string page_part(const char* path) {
    std::string page;
    std::string text;
    if (read_whole_file(path, page)) {
        const web_client owner;
        const zq_collect into(text);
        web_answer answer(into.target(), owner, true);
        ssi_send_page(answer, page);
    }
    return text.empty() || text.ends_with('\n') ? text : text + "\r\n";
}

std::string body(const mail_content& mail) {
    std::string text = "<!doctype html public \"-//w3c//dtd html 4.0 transitional//en\">\r\n<html>\r\n";
    text += page_part("/appdrive/mail/header.html") + mail.html + "\r\n";
    if (!mail.attachment.empty() && !mail.as_file) {
        text += strprintf("<p><img SRC=\"cid:part1.%s\" height=%d width=%d>\r\n",
                          one_line(mail.attachment).c_str(), mail.height, mail.width);
    }
    return text + page_part("/appdrive/mail/footer.html") + "</html>\r\n";
}

std::string picture_headers(const std::string& path) {
    return "Content-Type: image/jpeg\r\n"
           "Content-ID: <part1." +
           path +
           ">\r\n"
           "Content-Transfer-Encoding: base64\r\n"
           "Content-Disposition: inline; filename=\"" +
           path + "\"\r\n\r\n";
}

std::string base64_lines(const std::string& path) {
    std::string file;
    if (!read_whole_file(path.c_str(), file)) {
        log_printf(LOG_DEBUG, "SENDMAIL: failed to open %s for attaching\n", path.c_str());
        return "";
    }
    const std::string encoded = base64_encode(file);
    std::string lines;
    lines.reserve(encoded.size() + encoded.size() / BASE64_LINE * 2 + 2);
    for (size_t at = 0; at < encoded.size(); at += BASE64_LINE) {
        lines.append(encoded, at, BASE64_LINE).append("\r\n");
    }
    return lines;
}

} // namespace

std::string one_line(std::string_view text) {
    std::string line(text);
    std::erase_if(line, is_control);
    return line;
}

std::vector<mail_person> mail_recipients(std::string_view addresses, std::string_view names) {
    const std::vector<std::string_view> given = str_split(names, ";");
    std::vector<mail_person> people;
    std::string name;
    size_t place = 0;
    for (const std::string_view entry : str_split(addresses, ";")) {
        const std::string_view address = str_trimmed(entry);
        const std::string_view own = place < given.size() ? str_trimmed(given[place]) : "";
        ++place;
        name = own.empty() ? name : own;
        if (people.size() == MOST_RECIPIENTS) {
            log_printf(LOG_DEBUG, "SENDMAIL: Maximum number of recipients exceeded\n");
            break;
        }
        if (!address.empty()) {
            people.push_back({std::string(address), name});
        }
    }
    return people;
}

mail_text mail_compose(const mail_content& mail) {
    const std::string mark = strprintf("--%s", BOUNDARY);
    const std::string page = body(mail);
    if (mail.attachment.empty()) {
        return {headers(mail, page) + page, "", ""};
    }
    const std::string path = one_line(mail.attachment);
    return {headers(mail, page) + mark + "\r\n" + html_headers(page) + page + "\r\n" + mark + "\r\n" +
                picture_headers(path),
            base64_lines(mail.attachment), "\r\n" + mark + "--\r\n"};
}
