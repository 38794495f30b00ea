#pragma once

// Web functions (".cgi", ".frm", ".asf", ".fn"): a table of what they ask for, and a function that answers.
//
//     constexpr web_argument asked[] = {{"realm"}, {"format", "html"}};
//
//     int realm_page(web_answer& to, const web_query<asked>& ask) {
//         if (!find_realm(ask["realm"])) {
//             return 404;
//         }
//         return to.text("OK");
//     }
//
//     web_cgi_register("realm.cgi", realm_page);
//
// A name that isn't in the table doesn't compile. A function returns the status of its answer. Where it has
// sent nothing the server answers for it: with the refusal, or with "OK".

#include "base/mask64.h"
#include "base/number.h"

#include <array>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

struct web_argument {
    const char* name;
    const char* fallback = ""; // its value when it isn't given
};

// What a request gives for a table, decoded
struct web_values {
    web_values(std::span<const web_argument> asked, std::span<const std::string_view> encoded_pieces);

    std::vector<std::string> texts; // one for each row of the table
    std::vector<bool> given;
    std::vector<std::string> pieces; // "name=value" as they came, those of other names among them
};

template <const auto& ASKED> struct web_name {
    consteval web_name(const char* name) {
        while (name != std::string_view(std::data(ASKED)[index].name)) { // an error here: no such argument
            ++index;
        }
    }
    size_t index = 0;
};

inline constexpr std::array<web_argument, 0> no_arguments = {};

template <const auto& ASKED = no_arguments> class web_query {
  public:
    using name = web_name<ASKED>;

    explicit web_query(const web_values& values) : values(values) {}

    const std::string& operator[](name argument) const { return values.texts[argument.index]; }
    bool given(name argument) const { return values.given[argument.index]; }
    int64_t number(name argument) const { // 0 when it begins with none
        return leading_number<int64_t>((*this)[argument]).value_or(0);
    }
    int64_t number(name argument, int64_t least, int64_t most) const { // the nearest one within the limits
        return std::clamp(number(argument), least, most);
    }
    mask64 mask(name argument) const { return mask64_from_hex((*this)[argument]); }
    const std::vector<std::string>& pieces() const { return values.pieces; } // of a form with its own names

  private:
    const web_values& values;
};

// Who asks
struct web_client {
    uint32_t address = 0;
    std::string realm = {};                     // where he has logged in
    std::string user = {};                      // empty without a login
    bool sees_all = true;                       // his account is limited to no cameras
    mask64 live_cameras = mask64(~uint64_t(0)); // for this request, by his account and the realm
    mask64 replay_cameras = mask64(~uint64_t(0));
    bool has_version = true;  // the request names its HTTP version
    bool takes_gzip = false;  // he says so
    bool wants_bytes = false; // what comes in many parts isn't named as such
    bool wants_line = false;  // the first of many parts follows a whole end of line
};

struct web_head {
    std::string_view type; // a text's character set is added
    int64_t length = -1;   // of all that follows; -1: the answer ends with the connection
    int status = 200;
    std::string_view file_name = {}; // to be saved under this name
    std::string_view encoding = {};  // of the bytes, as the answer itself may choose it
};

// The answer to a request, over HTTP or HTTPS, or a part of a page that includes it: then no head is sent.
class web_answer {
  public:
    web_answer(int socket, const web_client& client, bool within_page = false);

    // A whole answer. Returns its status.
    int text(std::string_view body, int status = 200); // also lists, such as csv
    int html(std::string_view page, int status = 200);
    int script(std::string_view body);
    int json(std::string_view body);
    int whole(web_head head, std::string_view body); // sets the length

    // A long answer: its head (a page's where none was begun), then piece by piece. False when the client has
    // left.
    bool begin(const web_head& head);
    bool write(std::string_view piece);
    bool connected();
    void finish(); // nothing follows, while the function goes on

    // For pushes (net/push.h): whoever takes the connection sends everything himself, the head too.
    int connection();

    void without_head() { head_wanted = false; }
    bool within_page() const { return inside; }
    bool has_begun() const { return begun; }
    const web_client& client() const { return asking; }

    void complete(int status); // by the server, for a function that has sent nothing

    const int socket;

  private:
    const web_client& asking;
    const bool inside;
    bool head_wanted;
    bool begun = false;
};

// What a function does decides who may call it. Other units and programs may call them all; a browser shows
// pages of other sites too, which may not use the rights that it has here.
enum class cgi_effect {
    shows,   // a picture: pages of other sites may have it as well
    reads,   // only for the unit's own pages
    changes, // the same, and the browser must prove it
};

// An account that lacks cameras calls nothing that changes something, except what is marked here as harmless:
// functions that look at their client() themselves, and do for him only what concerns nobody else.
enum class cgi_mark { none, harmless };

using web_function = std::function<int(web_answer& to, const web_values& values)>;

struct cgi_row {
    std::string name;
    web_function function;
    std::span<const web_argument> asked;
    cgi_effect effect;
    cgi_mark mark;
};

// During the start. A bad or a second registration of a name ends it with a sentence.
void web_cgi_add(cgi_row row);

template <const auto& ASKED>
void web_cgi_register(const char* name, int (*function)(web_answer&, const web_query<ASKED>&),
                      cgi_effect effect = cgi_effect::changes, cgi_mark mark = cgi_mark::none) {
    const auto call = [function](web_answer& to, const web_values& values) {
        return function(to, web_query<ASKED>(values));
    };
    web_cgi_add({name, function ? web_function(call) : nullptr, ASKED, effect, mark});
}

// Null when there is none. A name that begins with "zq_" also finds the row without it.
const cgi_row* web_cgi_find(std::string_view name);
