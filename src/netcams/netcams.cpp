#include "netcams/netcams.h"

#include "base/bytes.h"
#include "base/escape.h"
#include "base/format.h"
#include "base/text.h"
#include "board/media/camera.h"
#include "board/media/jpegcheck.h"
#include "fs/fileapi.h"
#include "fs/wholefile.h"
#include "hub/command.h"
#include "hub/sysvar.h"
#include "net/netcommands.h"
#include "net/url.h"
#include "net/urllogin.h"
#include "netcams/cameraconnection.h"
#include "netcams/cameratypes.h"
#include "os/clock.h"
#include "os/log.h"
#include "os/thread.h"
#include "os/timerfn.h"
#include "pictures/audiochannels.h"
#include "pictures/jfif.h"
#include "pictures/pictext.h"
#include "pictures/recordprofiles.h"
#include "pictures/streamrequest.h"
#include "recording/recordtrouble.h"
#include "streams/datamessage.h"
#include "streams/imgstreams.h"
#include "streams/localstreams.h"
#include "streams/stream.h"
#include "unit/eventlog.h"
#include "video/cameraflow.h"
#include "video/cameras.h"

#include <algorithm>
#include <array>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>

using namespace std::chrono_literals;

namespace {

constexpr const char* TYPES_FILE = "/appdrive/ETC/IP_CAMS.INI";
constexpr const char* USUAL_TYPES = "# Kinds of network cameras, and how the address of their pictures is "
                                    "made from what stands in ip_cam_url.\n"
                                    "# <ip> stands for it, <cam> for the camera's number there, <fps> for "
                                    "the pictures a second, <res> for the\n"
                                    "# code of a resolution (high=, med=, low=). Log-ins: user= and pass=.\n"
                                    "[JPEG]\nimage_url=<ip>\n[MJPEG]\nimage_url=<ip>\n";
constexpr size_t STREAM_SIZE = 16 << 20;
constexpr int MOST_TYPES = 100;
constexpr auto CHECK_INTERVAL = 12s; // of a camera that nobody looks at
constexpr auto LINGER = 25s;         // after the last one has left
constexpr auto RETRY = 2s;
constexpr auto FIRST_LOGIN_RETRY = 10s; // a camera that starts refuses everybody
constexpr auto LOGIN_RETRY = 1min;      // some lock out whoever is refused again and again
constexpr auto SHORTEST_WAIT = 5s;      // for a picture that was asked for,
constexpr auto LONGEST_WAIT = 16s;      // and of a slow camera
constexpr int MOST_UNREADABLE = 2;      // pictures in a row that are only left out
constexpr auto BETWEEN_PICTURES = 10ms; // at least, however fast a camera sends
constexpr int FIRST_BANDWIDTH = 1000;   // kbit/s
constexpr const char* UNREADABLE = "its pictures can't be read";
constexpr int LONGEST_SIDE = 8192; // more would be too much for whoever shows it
constexpr uint8_t START_OF_SCAN = 0xDA, COMMENT = 0xFE, FIRST_APPLICATION = 0xE0, LAST_APPLICATION = 0xEF,
                  COLOURS = 0xEE;

std::mutex types_lock;
std::vector<camera_type>& types = *new std::vector<camera_type>;
std::atomic<int> types_version = 0; // counts their changes
std::atomic<int> type_count = 0;
sv_text<32, MOST_TYPES>& type_names = *new sv_text<32, MOST_TYPES>;
sv_text<64, MOST_TYPES>& type_users = *new sv_text<64, MOST_TYPES>;
sv_text<64, MOST_TYPES>& type_passwords = *new sv_text<64, MOST_TYPES>;

sv_text<32, MAX_CAMERAS>& chosen_types = *new sv_text<32, MAX_CAMERAS>;
std::array<sv_text<16, MAX_CAMERAS>, 3>& resolution_codes = *new std::array<sv_text<16, MAX_CAMERAS>, 3>;
sv_array<int32_t, MAX_CAMERAS> rates, received, pictures_received, latencies;
sv_mask recoded;

// What is recorded by the state of the site: 0 high, 1 medium, 2 low; and 0 JPEG, else video
struct {
    sv_array<int32_t, MAX_CAMERAS> unset, set, over;

    int of(camera_number camera) const {
        const int site = get_recorded_state();
        return (site == 1 ? set : site == 2 ? over : unset)[camera.index()];
    }
} record_resolutions, record_types;

std::optional<camera_type> type_of(const std::string& name) {
    std::lock_guard guard(types_lock);
    const auto found = std::ranges::find(types, name, &camera_type::name);
    return found != types.end()             ? std::optional(*found)
           : name.empty() && !types.empty() ? std::optional(types[0])
                                            : std::nullopt;
}

// What isn't needed to show a picture. Lines of another unit would tell its camera's number and name, not
// ours, and a small picture within the picture would end it for whoever looks for its end.
bool is_remark(uint8_t marker) {
    return marker == COMMENT ||
           (marker > FIRST_APPLICATION && marker <= LAST_APPLICATION && marker != COLOURS);
}

// False for one that can't be shown in full.
bool clean(std::vector<uint8_t>& jpeg) {
    for (size_t at = 2; at + 4 <= jpeg.size() && jpeg[at] == 0xFF && jpeg[at + 1] != START_OF_SCAN;) {
        const size_t end = at + 2 + load_be<uint16_t>(&jpeg[at + 2]);
        if (end > jpeg.size()) {
            return false;
        }
        if (is_remark(jpeg[at + 1])) {
            jpeg.erase(jpeg.begin() + ptrdiff_t(at), jpeg.begin() + ptrdiff_t(end));
        } else {
            at = end;
        }
    }
    if (jfif_find_eoi(jpeg) >= 0) {
        return true;
    }
    jpeg.insert(jpeg.end(), {0xFF, 0xD9}); // some cameras leave out no more than that
    return !jpeg_is_cut(jpeg);
}

bool is_rtsp(std::string_view address) {
    const std::string_view scheme = address_scheme(address);
    return equal_without_case(scheme, "rtsp") || equal_without_case(scheme, "rtsps");
}

// An RTSP camera has its pages at the usual port.
std::string web_host(std::string_view address) {
    const std::string_view host = address_host(address);
    return std::string(is_rtsp(address) ? host.substr(0, host.find(':')) : host);
}

std::span<const uint8_t> bytes(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

template <class T> std::span<const uint8_t> record_bytes(const T& record) {
    return {reinterpret_cast<const uint8_t*>(&record), sizeof record};
}

// What a connection is made for. With anything else a new one is needed.
struct camera_setup {
    bool is_network = false;
    bool is_recoded = false;
    camera_place source; // without the log-in
    camera_login login;
    std::string type;
    int rate = 0;
    int types = 0;
    bool operator==(const camera_setup&) const = default;
};

class network_camera {
  public:
    explicit network_camera(camera_number number)
        : camera(number), path("/local/netcam" + std::to_string(number.number())) {}

    void start() {
        int error = 0;
        output = stream_open(path, STREAM_WRITE, STREAM_SIZE, &error);
        stream_set_request(output, [this](const stream_request_record& request) { return take(request); });
        zqthread_create("IPCAM" + std::to_string(camera.number()), [this] { run(); });
        settings_changed();
    }

    void settings_changed() {
        const size_t at = camera.index();
        camera_place source = get_camera_source(camera);
        camera_login login = take_login(source.address);
        if (const auto type = type_of(chosen_types.get(at)); type && login.user.empty()) {
            login = {type->user, type->password};
        }
        const camera_setup now{
            get_cam_mode(camera) == CAMERA_NETWORK, recoded.has(camera), source, login, chosen_types.get(at),
            std::max(1, rates[at].load()),          types_version};
        std::lock_guard guard(lock);
        if (now.is_network) {
            img_stream_set_path(camera, path);
        }
        if (now == setup) {
            return;
        }
        setup = now;
        wanted_until = os_clock::now() + LINGER; // who wants it asks soon, and may get no second connection
        set_logins();
        connect_input();
        changed = true;
        wake.notify_one();
        if (connection) {
            connection->stop();
        }
    }

    url_profile server() {
        std::lock_guard guard(lock);
        return setup.is_network
                   ? url_profile{"", web_host(address().host), setup.login.user, setup.login.password}
                   : url_profile();
    }

    std::string describe() {
        std::lock_guard guard(lock);
        const bool sends_video = is_rtsp(setup.source.address);
        const camera_status input = camera_get_status(camera);
        if (!setup.is_network || (sends_video ? !input.signal || input.frames == 0 : !fault.empty())) {
            return "";
        }
        return strprintf("%s\r\n\tMy camera number=%d\r\n\this camera number=%d\r\n\tResolution=%d\r\n"
                         "\tCurrent image number=%u\r\n\tLast image used %d seconds ago\r\n",
                         address().host.c_str(), camera.number(), setup.source.number, resolution(),
                         sends_video ? input.frames : frames.load(),
                         int((sends_video ? input.silence : os_clock::now() - last_picture) / 1s));
    }

    // Every second viewers and recorder hear why there is no picture.
    void tick() {
        std::unique_lock guard(lock);
        if (!setup.is_network) {
            return;
        }
        if (connection && fault.empty() && os_clock::now() - last_picture > patience()) {
            set_fault(unreadable > 0 ? UNREADABLE : "the camera sends nothing");
        }
        if (fault.empty() || setup.is_recoded) { // the input tells it
            return;
        }
        guard.unlock();
        for (uint32_t stream = 0; stream < STREAM_COUNT; ++stream) {
            if (is_due(stream)) {
                img_stream_tell_failure(camera, stream);
            }
        }
    }

  private:
    int take(const stream_request_record& request) {
        if (get_stream_index(int(request.stream)) < 0) {
            return 0;
        }
        const uint32_t state = request.state & ~STREAM_RESEND;
        std::lock_guard guard(lock);
        if (state == STREAM_CLOSE) {
            open[request.stream].reset();
            wanted_until = os_clock::now() + LINGER;
        } else {
            open[request.stream] = {request, {}};
            wake.notify_one();
        }
        return 0;
    }

    bool is_wanted() const { // with the lock held
        return setup.is_recoded || os_clock::now() < wanted_until ||
               std::ranges::any_of(open, [](const auto& one) { return one.has_value(); });
    }

    os_clock::duration patience() const {
        return std::clamp<os_clock::duration>(3 * interval, SHORTEST_WAIT, LONGEST_WAIT);
    }

    bool is_recorded() const { return open[STREAM_RECORD] || open[STREAM_RECORD_ALARM]; }

    // Recordings choose it by the state of the site, viewers by what they watch.
    int resolution() const {
        if (is_recorded()) {
            return record_resolutions.of(camera);
        }
        uint32_t best = 2;
        for (const auto& one : open) {
            best = one ? std::min(best, one->request.quality) : best;
        }
        return int(best);
    }

    const std::string& url_for(const camera_type& type) const {
        return is_recorded() && record_types.of(camera) != 0 ? type.mpeg_url : type.jpeg_url;
    }

    camera_address address() const {
        camera_address found{setup.source.address, resolution(), setup.source.number, setup.rate, bandwidth};
        const std::string_view host = address_host(found.host);
        if (setup.source.port != 0 && host.find(':') == host.npos) {
            found.host.insert(size_t(host.end() - std::string_view(found.host).begin()),
                              ":" + std::to_string(setup.source.port));
        }
        return found;
    }

    void run() {
        std::unique_lock guard(lock);
        for (;;) {
            if (std::exchange(changed, false)) {
                initialised = is_refused = false;
                connect_input(); // again: a late picture of the camera before may have come in between
            }
            const camera_setup now = setup;
            if (!now.is_network) {
                camera_feed_end(camera);
                forget_counts();
                wake.wait(guard, [this] { return changed; });
                continue;
            }
            const bool wanted = is_wanted(), was_refused = is_refused;
            guard.unlock();
            const auto begun = os_clock::now();
            const std::string failure = look(now);
            guard.lock();
            if (changed) {
                continue; // what it says is about other settings
            }
            if (!failure.empty()) {
                set_fault(failure);
                initialised = false;
                forget_counts();
            }
            const os_clock::duration pause = is_refused && was_refused ? LOGIN_RETRY
                                             : is_refused              ? FIRST_LOGIN_RETRY
                                             : !failure.empty()        ? RETRY
                                             : wanted                  ? os_clock::duration(1s) / now.rate
                                                                       : CHECK_INTERVAL;
            os_wait_until(wake, guard, begun + pause,
                          [&] { return changed || (!wanted && !is_refused && is_wanted()); });
        }
    }

    // One connection: for as long as the camera sends and somebody wants it, or for a single picture.
    std::string look(const camera_setup& now) {
        const std::optional<camera_type> type = type_of(now.type);
        if (!type) {
            return "this kind of camera is unknown";
        }
        if (now.source.address.empty()) {
            return "it has no address";
        }
        if (is_rtsp(now.source.address)) {
            return leave_to_input(*type);
        }
        camera_connection own;
        std::unique_lock guard(lock);
        if (changed) {
            return "";
        }
        connection = &own;
        last_picture = os_clock::now();
        const camera_address asked = address();
        const std::string& url = url_for(*type);
        const bool starts = !std::exchange(initialised, true);
        guard.unlock();
        if (starts && !type->init_url.empty()) {
            own.read(expand_camera_url(type->init_url, *type, asked), false,
                     [](received_item&) { return false; });
        }
        const auto begun = os_clock::now();
        auto last = begun;
        const auto take = [&](received_item& item) {
            // What a broken line held back is old, and only another unit says of when its pictures are. A new
            // connection brings those of now.
            if (last != begun && item.header.version == 0 && os_clock::now() - last > patience()) {
                return false;
            }
            if (last == begun) {
                const auto waited = os_clock::now() - begun;
                latencies[camera.index()] =
                    int32_t(std::chrono::duration_cast<std::chrono::milliseconds>(waited).count());
            }
            deliver(item, now);
            std::unique_lock look(lock);
            os_wait_until(wake, look, last + BETWEEN_PICTURES, [this] { return changed; });
            last = os_clock::now();
            const bool suits =
                url_for(*type) == url && (url.find("<res>") == url.npos || resolution() == asked.resolution);
            return suits && !changed && is_wanted(); // also when somebody has come since
        };
        const std::string fault = own.read(expand_camera_url(url, *type, asked), type->is_raw, take);
        guard.lock();
        connection = nullptr;
        is_refused = own.is_refused();
        return !fault.empty() || unreadable <= MOST_UNREADABLE ? fault : UNREADABLE;
    }

    // The input asks the camera and tells what is wrong, until there are other settings.
    std::string leave_to_input(const camera_type& type) {
        std::unique_lock guard(lock);
        if (!changed && rtsp_address(type).empty()) {
            return "its address makes no sense";
        }
        set_fault("");
        forget_counts();
        wake.wait(guard, [this] { return changed; });
        return "";
    }

    // From now on the input of this number shows this camera or nothing, and never its own source. The
    // camera's thread gives it back.
    void connect_input() { // with the lock held
        const std::optional<camera_type> type = type_of(setup.type);
        const bool sends_video = setup.is_network && type && is_rtsp(setup.source.address);
        const std::string address = sends_video ? rtsp_address(*type) : "";
        if (!address.empty()) {
            camera_feed_from(camera, address);
        } else if (setup.is_network && setup.is_recoded) {
            camera_feed_fault(camera, "");
        } else if (setup.is_network) {
            camera_feed_from(camera, "none");
        }
        audio_connect_camera(camera, address.empty() ? "none" : address); // it waits for these pictures
    }

    // With the log-in, for the input to ask. That would also open files and devices: whatever the settings
    // hold, this is an address of RTSP, or empty when it can't be one.
    std::string rtsp_address(const camera_type& type) const { // with the lock held
        const camera_login& login = setup.login;
        const std::string account =
            login.user.empty() ? "" : login_encode(login.user) + ":" + login_encode(login.password) + "@";
        const std::string asked = expand_camera_url(type.mpeg_url, type, address());
        const std::string whole = str_copy_lower(address_scheme(setup.source.address)) + "://" + account +
                                  std::string(address_without_scheme(asked));
        return std::ranges::any_of(http_url_decode(whole), is_control) ? "" : whole;
    }

    // For wherever the camera is asked for something, and only as long as it has these settings
    void set_logins() { // with the lock held
        const camera_type type = type_of(setup.type).value_or(camera_type());
        const std::string user = setup.is_network ? setup.login.user : "";
        int place = 0;
        for (const std::string_view url :
             {"<ip>", type.init_url.c_str(), type.jpeg_url.c_str(), type.mpeg_url.c_str()}) {
            const std::string asked = expand_camera_url(url, type, address());
            url_profile_set(
                {path + "/" + std::to_string(place++), web_host(asked), user, setup.login.password});
        }
    }

    // Some cameras send more than was asked for. Of another unit's video none can be left out.
    bool is_too_many(const received_item& item, int rate) {
        if (item.header.version != 0) {
            return false;
        }
        const auto now = os_clock::now();
        const auto interval = os_clock::duration(1s) / rate;
        if (now + interval / 4 < next_wanted) {
            return true;
        }
        next_wanted = std::max(next_wanted + interval, now);
        return false;
    }

    void deliver(received_item& item, const camera_setup& now) {
        count(item.data.size(), now.rate);
        if (is_too_many(item, now.rate)) {
            return;
        }
        if (item.header.version != 0) {
            pic_header_adopt(&item.header, camera);
        } else if (!describe(item)) {
            ++unreadable;
            return;
        }
        unreadable = 0;
        camera_set_full_picture(camera, {item.header.width, item.header.height, now.rate});
        {
            std::lock_guard guard(lock);
            const auto before = std::exchange(last_picture, os_clock::now());
            interval = std::max(last_picture - before, interval * 3 / 4);
            set_fault("");
        }
        if (now.is_recoded) {
            camera_feed(camera, bytes(build_jfif_image(item.header, item.text, item.data)), now.rate);
            return;
        }
        item.header.size = int32_t(item.data.size());
        give(item);
    }

    void give(received_item& item) {
        item.header.start_offset = uint32_t(item.text.size());
        for (uint32_t stream = 0; stream < STREAM_COUNT; ++stream) {
            if (is_due(stream)) {
                put(stream, item);
            }
        }
    }

    // A foreign camera's JPEG stays whole: its scan data alone would lose its own tables.
    bool describe(received_item& item) {
        pic_struct& header = item.header;
        if (!clean(item.data) || parse_jfif_header(item.data, header) < 0 || header.width > LONGEST_SIDE ||
            header.height > LONGEST_SIDE) {
            return false;
        }
        header.mode = 0;
        header.cam = camera.number();
        header.max_size = uint32_t(get_max_pic_size());
        header.frame_width = header.width;
        header.frame_height = header.height;
        pic_header_fill_now(&header, int32_t(item.data.size()));
        item.text = stream_header_text(header, ++frames);
        return true;
    }

    bool is_due(uint32_t stream) {
        std::lock_guard guard(lock);
        if (!open[stream]) {
            return false;
        }
        const auto now = os_clock::now();
        const auto interval = std::chrono::milliseconds(open[stream]->request.interval);
        if (now + interval / 4 < open[stream]->last + interval) { // cameras aren't as regular as that
            return false;
        }
        open[stream]->last = now;
        return true;
    }

    void put(uint32_t stream, const received_item& item) {
        if (stream_is_recorded(stream) && !flow.admits(item.text.size() + item.data.size())) {
            record_trouble_note_excess(1.0 / rates[camera.index()], server().host);
            return;
        }
        const data_message message{DATA_MESSAGE_MAGIC, 1, DATA_VIDEO, DATA_DELIVER, stream};
        stream_write(output, {record_bytes(message), record_bytes(item.header), bytes(item.text), item.data});
    }

    void forget_counts() { received[camera.index()] = pictures_received[camera.index()] = 0; }

    void count(size_t bytes, int rate) {
        const auto now = os_clock::now();
        if (now >= second_began + 1s) {
            const auto at = camera.index();
            received[at] = int32_t(bytes_now >> 10);
            pictures_received[at] = pictures_now;
            if (pictures_now > rate + 2 || (pictures_now > 0 && pictures_now < rate - 3)) {
                bandwidth = std::clamp(bandwidth * rate / pictures_now, 64, 50000); // for those asked by it
            }
            bytes_now = 0;
            pictures_now = 0;
            second_began = now;
        }
        bytes_now += bytes;
        ++pictures_now;
    }

    void set_fault(const std::string& now) { // with the lock held
        if (now != fault && !now.empty() && ip_debug(IP_DEBUG_CAMERA_FAILURES)) {
            log_printf(LOG_DEBUG, "IPCAM: Camera %d: %s\n", camera.number(), now.c_str());
        }
        fault = now;
        camera_set_fault(camera, fault);
        if (setup.is_recoded && !fault.empty()) {
            camera_feed_fault(camera, fault);
        }
    }

    struct open_stream {
        stream_request_record request;
        os_clock::time_point last;
    };

    const camera_number camera;
    const std::string path; // of its stream
    stream_record* output = nullptr;

    std::mutex lock;
    std::condition_variable wake;
    std::array<std::optional<open_stream>, STREAM_COUNT> open;
    os_clock::time_point wanted_until;
    os_clock::time_point last_picture;              // or when it was asked for
    os_clock::duration interval = LONGEST_WAIT / 3; // the usual one, or a longer one of late
    std::string fault;
    camera_setup setup;
    bool changed = false;
    bool initialised = false;
    bool is_refused = false; // its log-in, or for want of one
    camera_connection* connection = nullptr;

    // Of the camera's thread
    std::atomic<uint32_t> frames = 0;
    std::atomic<int> unreadable = 0; // pictures since the last good one
    size_t bytes_now = 0;
    int pictures_now = 0;
    std::atomic<int> bandwidth = FIRST_BANDWIDTH;
    os_clock::time_point second_began;
    os_clock::time_point next_wanted;
    camera_flow flow;
};

std::mutex cameras_lock;
std::array<std::unique_ptr<network_camera>, MAX_CAMERAS>& cameras =
    *new std::array<std::unique_ptr<network_camera>, MAX_CAMERAS>;
bool started = false;

void settings_changed() {
    std::lock_guard guard(cameras_lock);
    if (!started) {
        return;
    }
    for (const camera_number number : EVERY_CAMERA.cameras()) {
        const bool sends_video =
            get_cam_mode(number) == CAMERA_NETWORK && is_rtsp(get_camera_source(number).address);
        if (sends_video && !recoded.has(number)) { // it can't be passed on as it comes
            recoded.add(number);
            sysvar_changed("ipc_recode_mask");
        }
        const camera_type type = type_of(chosen_types.get(number.index())).value_or(camera_type());
        for (size_t i = 0; i < resolution_codes.size(); ++i) {
            resolution_codes[i].set(type.resolutions[i], number.index());
        }
        std::unique_ptr<network_camera>& camera = cameras[number.index()];
        if (!camera && get_cam_mode(number) == CAMERA_NETWORK) {
            camera = std::make_unique<network_camera>(number);
            camera->start();
        } else if (camera) {
            camera->settings_changed();
        }
    }
    cameras_set_recoded(recoded.get());
}

void tick(int32_t, uintptr_t) {
    std::lock_guard guard(cameras_lock);
    for (const auto& camera : cameras) {
        if (camera) {
            camera->tick();
        }
    }
}

void read_types() {
    std::lock_guard guard(types_lock);
    std::string text;
    if (!read_whole_file(TYPES_FILE, text)) {
        fs_mktree(TYPES_FILE);
        replace_whole_file(TYPES_FILE, text = USUAL_TYPES);
    }
    types = read_camera_types(text);
    types.resize(std::min(types.size(), size_t(MOST_TYPES)));
    type_count = int(types.size());
    for (size_t i = 0; i < types.size(); ++i) {
        type_names.set(types[i].name, int(i));
        type_users.set(types[i].user, int(i));
        type_passwords.set(types[i].password, int(i));
    }
}

// Log-ins stand where people write them, too.
void keep_types(bool is_read, const std::string& text) {
    if (!is_read || !replace_whole_file(TYPES_FILE, text)) {
        errlog_printf("Log-ins of network cameras can't be saved: they last until the next start");
    }
    ++types_version;
}

// All cameras of a kind have one log-in. "JPEG_3" is a kind for camera 3 alone: as "JPEG", but with the
// log-in that was set before at its place, the one behind all others.
void make_own_kind(camera_number camera) {
    std::lock_guard guard(types_lock);
    const std::string name = chosen_types.get(camera.index());
    const std::string model_name = name.substr(0, name.rfind('_'));
    const auto model = std::ranges::find(types, model_name, &camera_type::name);
    const bool is_known = std::ranges::find(types, name, &camera_type::name) != types.end();
    const int place = int(types.size());
    if (name != model_name + "_" + std::to_string(camera.number()) || model == types.end() || is_known ||
        place == MOST_TYPES) {
        return;
    }
    camera_type own = *model;
    own.name = name;
    own.user = type_users.get(place);
    own.password = type_passwords.get(place);
    std::string text;
    const bool is_read = read_whole_file(TYPES_FILE, text);
    keep_types(is_read, text.c_str() + ("\n" + camera_type_text(own))); // it may be filled up with zeros
    types.push_back(own);
    type_names.set(name, place);
    type_count = int(types.size());
}

void kinds_chosen() {
    for (const camera_number camera : EVERY_CAMERA.cameras()) {
        make_own_kind(camera);
    }
    camera_source_changed.tell();
}

void logins_changed() {
    {
        std::lock_guard guard(types_lock);
        std::string text;
        const bool is_read = read_whole_file(TYPES_FILE, text);
        const std::string before = text;
        for (size_t i = 0; i < types.size(); ++i) {
            const std::string user = type_users.get(int(i)), password = type_passwords.get(int(i));
            if (user != types[i].user || password != types[i].password) {
                types[i].user = user;
                types[i].password = password;
                text = change_camera_login(text, i, user, password);
            }
        }
        if (text == before) {
            return;
        }
        keep_types(is_read, text);
    }
    camera_source_changed.tell();
}

void print_tables(tn_session&) {
    console_printf("IP Camera Table\r\n");
    std::unique_lock types_guard(types_lock);
    const std::vector<camera_type> all = types;
    types_guard.unlock();
    for (const camera_type& type : all) {
        console_printf("%s\r\n\tImage JPEG URL=%s\r\n\tMPEG URL=%s\r\n\tResolutions=%s,%s,%s\r\n",
                       type.name.c_str(), type.jpeg_url.c_str(), type.mpeg_url.c_str(),
                       type.resolutions[0].c_str(), type.resolutions[1].c_str(), type.resolutions[2].c_str());
        console_printf("%s%s", type.has_resolutions ? "\tSupports multiple image resolutions\r\n" : "",
                       type.native == 1   ? "\tSupports ZQ Zarno format images\r\n"
                       : type.native == 2 ? "\tCompatible with ZQ Zarno format images\r\n"
                                          : "");
    }
    std::string connected = "IP Connection Table\r\n";
    std::unique_lock guard(cameras_lock);
    for (const auto& camera : cameras) {
        connected += camera ? camera->describe() : "";
    }
    guard.unlock();
    console_printf("%s", connected.c_str());
}

} // namespace

void netcams_init() {
    const sv_flag shown = SV_READ_ONLY | SV_NO_STORE;
    const auto resolution = sv_within(0, 2);
    const sv_test one_line{[](const std::string& text) { return std::ranges::none_of(text, is_control); }};
    create_sysvars<SV_IPCAM>({
        {"ip_cams", type_names, shown},
        {"n_ipcam_types", type_count, shown},
        {"ip_cam_type_user", type_users, SV_PRIVATE | SV_NO_STORE | SV_MAY_WAIT, one_line, logins_changed},
        {"ip_cam_type_password", type_passwords, SV_NO_STORE | SV_NO_ECHO | SV_MAY_WAIT, one_line,
         logins_changed},
        {"ip_cam_type", chosen_types, SV_MAY_WAIT, kinds_chosen},
        {"ip_cam_res_high", resolution_codes[0], shown},
        {"ip_cam_res_med", resolution_codes[1], shown},
        {"ip_cam_res_low", resolution_codes[2], shown},
        {"ip_cam_fps", rates, 5, sv_within(1, 30), settings_changed},
        {"ip_cam_rx", received, shown},
        {"ip_cam_pic_rx", pictures_received, shown},
        {"ip_cam_latency_ms", latencies, shown},
        {"ipc_normal_unset_rec_res", record_resolutions.unset, 0, resolution},
        {"ipc_normal_set_rec_res", record_resolutions.set, 0, resolution},
        {"ipc_normal_over_rec_res", record_resolutions.over, 0, resolution},
        {"ipc_normal_unset_rec_type", record_types.unset, 0, settings_changed},
        {"ipc_normal_set_rec_type", record_types.set, 0, settings_changed},
        {"ipc_normal_over_rec_type", record_types.over, 0, settings_changed},
        {"ipc_recode_mask", recoded, settings_changed},
        {"number_ip_cameras", sv_get([] {
             uint32_t count = 0;
             for (const camera_number camera : EVERY_CAMERA.cameras()) {
                 count += get_cam_mode(camera) == CAMERA_NETWORK;
             }
             return count;
         }),
         shown},
    });
    create_sysvar(SV_SYSTEM, {"IP_cam_support", sv_get([] { return uint32_t(type_count > 0); }), shown});
    tn_cmd_add_exact("IPCAMS", print_tables,
                     "List the kinds of network cameras, and those that are connected");
    camera_source_changed.listen(settings_changed);
}

void netcams_start() {
    read_types();
    std::unique_lock guard(cameras_lock);
    started = true;
    guard.unlock();
    settings_changed();
    timerfn_add_second_hook(tick, 0);
}

url_profile netcam_server(camera_number camera) {
    std::lock_guard guard(cameras_lock);
    const bool known = camera.is_valid() && cameras[camera.index()];
    return known ? cameras[camera.index()]->server() : url_profile();
}
