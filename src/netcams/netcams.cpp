#include "netcams/netcams.h"

#include "board/media/camera.h"
#include "fs/fileapi.h"
#include "fs/wholefile.h"
#include "hub/command.h"
#include "hub/sysvar.h"
#include "net/netcommands.h"
#include "net/url.h"
#include "netcams/cameraconnection.h"
#include "netcams/cameracontrol.h"
#include "netcams/cameratypes.h"
#include "os/clock.h"
#include "os/log.h"
#include "os/thread.h"
#include "pictures/jfif.h"
#include "pictures/recordprofiles.h"
#include "pictures/streamrequest.h"
#include "streams/datamessage.h"
#include "streams/imgstreams.h"
#include "streams/localstreams.h"
#include "streams/stream.h"
#include "video/cameras.h"

#include <algorithm>
#include <array>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>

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
constexpr int FIRST_BANDWIDTH = 1000; // kbit/s
constexpr uint32_t NO_SIGNAL = 2;     // why a picture has no data

std::vector<camera_type>& types = *new std::vector<camera_type>; // as they were at the start
sv_text<32, MOST_TYPES>& type_names = *new sv_text<32, MOST_TYPES>;

sv_text<32, MAX_CAMERAS>& chosen_types = *new sv_text<32, MAX_CAMERAS>;
sv_array<int32_t, MAX_CAMERAS> rates, received, pictures_received, latencies;
sv_mask recoded;
struct {
    sv_array<int32_t, MAX_CAMERAS> unset, set, over;
} record_resolutions;

const camera_type* type_of(int camera) {
    const std::string name = chosen_types.get(camera - 1);
    const auto found = std::ranges::find(types, name, &camera_type::name);
    return found != types.end() ? &*found : name.empty() && !types.empty() ? &types[0] : nullptr;
}

class network_camera {
  public:
    explicit network_camera(int number) : camera(number) {}

    void start() {
        int error = 0;
        const std::string path = "/local/netcam" + std::to_string(camera);
        output = stream_open(path, STREAM_WRITE, STREAM_SIZE, &error);
        stream_set_request(output, [this](const stream_request_record& request) { return take(request); });
        zqthread_create("IPCAM" + std::to_string(camera), [this] { run(); });
        img_stream_set_path(camera, path);
    }

    // Whatever it was doing was for other settings.
    void settings_changed() {
        std::lock_guard guard(lock);
        changed = true;
        wake.notify_one();
        if (connection) {
            connection->stop();
        }
    }

    std::string host() {
        std::lock_guard guard(lock);
        return connection ? address().host : "";
    }

    void print() {
        std::lock_guard guard(lock);
        if (connection) {
            console_printf("%s\r\n\tMy camera number=%d\r\n\this camera number=%d\r\n\tResolution=%d\r\n"
                           "\tCurrent image number=%u\r\n",
                           address().host.c_str(), camera, get_camera_source(camera).number, resolution(),
                           frames);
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
        return recoded.has(camera) || os_clock::now() < wanted_until ||
               std::ranges::any_of(open, [](const auto& one) { return one.has_value(); });
    }

    // Recordings choose it by the state of the site, viewers by what they watch.
    int resolution() const {
        if (open[STREAM_RECORD] || open[STREAM_RECORD_ALARM]) {
            const int site = get_site_state();
            const auto& chosen = site == 1   ? record_resolutions.set
                                 : site == 2 ? record_resolutions.over
                                             : record_resolutions.unset;
            return chosen[size_t(camera - 1)];
        }
        uint32_t best = 2;
        for (const auto& one : open) {
            best = one ? std::min(best, one->request.quality) : best;
        }
        return int(best);
    }

    camera_address address() const {
        const camera_source source = get_camera_source(camera);
        camera_address found{source.address, resolution(), source.number, rates[size_t(camera - 1)],
                             bandwidth};
        if (source.port != 0) {
            const std::string host = camera_source_host(camera);
            found.host.insert(host.size(),
                              host.find(':') == host.npos ? ":" + std::to_string(source.port) : "");
        }
        return found;
    }

    void run() {
        std::unique_lock guard(lock);
        for (;;) {
            changed = false;
            if (get_cam_mode(camera) != CAMERA_NETWORK) {
                received[size_t(camera - 1)] = pictures_received[size_t(camera - 1)] = 0;
                initialised = false;
                camera_feed_end(camera - 1);
                wake.wait(guard, [this] { return changed; });
                continue;
            }
            if (!recoded.has(camera)) {
                camera_feed_end(camera - 1);
            }
            const bool wanted = is_wanted();
            guard.unlock();
            const auto begun = os_clock::now();
            const std::string fault = look(wanted);
            tell(fault);
            guard.lock();
            const auto pause = !fault.empty() ? RETRY : wanted ? std::chrono::seconds(0) : CHECK_INTERVAL;
            const auto next = begun + (pause > 0s ? pause : std::chrono::nanoseconds(1s) / rate());
            os_wait_until(wake, guard, next, [&] { return changed || (!wanted && is_wanted()); });
        }
    }

    int rate() const { return std::max(1, rates[size_t(camera - 1)].load()); }

    // One connection: for as long as the camera sends and somebody wants it, or for a single picture.
    std::string look(bool wanted) {
        const camera_type* type = type_of(camera);
        if (!type) {
            return "this kind of camera is unknown";
        }
        std::unique_lock guard(lock);
        const camera_address asked = address();
        if (asked.host.empty()) {
            return "it has no address";
        }
        const auto own = std::make_unique<camera_connection>();
        connection = own.get();
        const bool starts = std::exchange(initialised, true) == false;
        guard.unlock();
        log_in(*type);
        if (starts && !type->init_url.empty()) {
            own->read(expand_camera_url(type->init_url, *type, asked), false,
                      [](camera_item&) { return false; });
        }
        std::optional begun = os_clock::now();
        const std::string url = type->native ? type->mpeg_url : type->jpeg_url;
        const std::string fault =
            own->read(expand_camera_url(url, *type, asked), type->is_raw, [&](camera_item& item) {
                if (begun) {
                    const auto waited = os_clock::now() - *std::exchange(begun, std::nullopt);
                    latencies[size_t(camera - 1)] =
                        int32_t(std::chrono::duration_cast<std::chrono::milliseconds>(waited).count());
                }
                deliver(item);
                std::lock_guard look(lock);
                return wanted && !changed && is_wanted();
            });
        guard.lock();
        connection = nullptr;
        return changed ? "" : fault;
    }

    void log_in(const camera_type& type) const {
        if (!type.user.empty()) {
            const std::string host = camera_source_host(camera);
            url_profile_add({type.name, host.substr(0, host.find(':')), type.user, type.password});
        }
    }

    void deliver(camera_item& item) {
        count(item.data.size());
        if (item.header.version == 0 && !describe(item)) {
            return;
        }
        camera_set_full_picture(camera, {item.header.width, item.header.height, rate()});
        camera_set_fault(camera, "");
        if (recoded.has(camera)) {
            camera_feed(camera - 1, item.data, rate());
            return;
        }
        item.header.cam = camera;
        item.header.size = int32_t(item.data.size());
        give(item);
    }

    void give(camera_item& item) {
        item.header.start_offset = uint32_t(item.text.size());
        for (uint32_t stream = 0; stream < STREAM_COUNT; ++stream) {
            if (is_due(stream)) {
                put(stream, item);
            }
        }
    }

    // A foreign camera's JPEG stays whole: its scan data alone would lose its own tables.
    bool describe(camera_item& item) {
        pic_struct& header = item.header;
        if (parse_jfif_header(item.data, header) < 0) {
            return false;
        }
        header.mode = 0;
        header.cam = camera;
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

    void put(uint32_t stream, const camera_item& item) {
        const data_message message{DATA_MESSAGE_MAGIC, 1, DATA_VIDEO, DATA_DELIVER, stream};
        const auto bytes = [](const void* data, size_t size) {
            return std::span(static_cast<const uint8_t*>(data), size);
        };
        stream_write(output, {bytes(&message, sizeof message), bytes(&item.header, sizeof item.header),
                              bytes(item.text.data(), item.text.size()), item.data});
    }

    void count(size_t bytes) {
        const auto now = os_clock::now();
        if (now >= second_began + 1s) {
            const auto at = size_t(camera - 1);
            received[at] = int32_t(bytes_now >> 10);
            pictures_received[at] = pictures_now;
            if (pictures_now > rate() + 2 || pictures_now < rate() - 3) { // for those that are asked by it
                bandwidth = std::clamp(bandwidth * rate() / std::max(pictures_now, 1), 64, 50000);
            }
            bytes_now = 0;
            pictures_now = 0;
            second_began = now;
        }
        bytes_now += bytes;
        ++pictures_now;
    }

    void tell(const std::string& fault) {
        if (ip_debug(IP_DEBUG_CAMERA_FAILURES) && !fault.empty()) {
            log_printf(LOG_DEBUG, "IPCAM: Camera %d: %s\n", camera, fault.c_str());
        }
        camera_set_fault(camera, fault);
        if (fault.empty()) {
            return;
        }
        if (recoded.has(camera)) {
            camera_feed_fault(camera - 1, fault);
            return;
        }
        camera_item none; // viewers and recorder hear of it, too
        none.header.version = PIC_VERSION;
        none.header.cam = camera;
        pic_header_fill_now(&none.header, PIC_CAMERA_FAILED);
        none.header.flags = NO_SIGNAL;
        none.text = stream_header_text(none.header, frames);
        give(none);
    }

    struct open_stream {
        stream_request_record request;
        os_clock::time_point last;
    };

    const int camera;
    stream_record* output = nullptr;

    std::mutex lock;
    std::condition_variable wake;
    std::array<std::optional<open_stream>, STREAM_COUNT> open;
    os_clock::time_point wanted_until;
    bool changed = false;
    bool initialised = false;
    camera_connection* connection = nullptr;

    // Of the camera's thread
    uint32_t frames = 0;
    size_t bytes_now = 0;
    int pictures_now = 0;
    std::atomic<int> bandwidth = FIRST_BANDWIDTH;
    os_clock::time_point second_began;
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
    for (int number = 1; number <= MAX_CAMERAS; ++number) {
        std::unique_ptr<network_camera>& camera = cameras[size_t(number - 1)];
        if (!camera && get_cam_mode(number) == CAMERA_NETWORK) {
            camera = std::make_unique<network_camera>(number);
            camera->start();
        } else if (camera) {
            camera->settings_changed();
        }
    }
}

void recoding_changed() {
    cameras_set_recoded(recoded.get());
    settings_changed();
}

void read_types() {
    std::string text;
    if (!read_whole_file(TYPES_FILE, text)) {
        fs_mktree(TYPES_FILE);
        write_whole_file(TYPES_FILE, text = USUAL_TYPES);
    }
    types = read_camera_types(text);
    types.resize(std::min(types.size(), size_t(MOST_TYPES)));
    for (size_t i = 0; i < types.size(); ++i) {
        type_names.set(types[i].name, int(i));
    }
}

void print_tables(tn_session&) {
    console_printf("IP Camera Table\r\n");
    for (const camera_type& type : types) {
        console_printf("%s\r\n\tImage JPEG URL=%s\r\n\tMPEG URL=%s\r\n\tResolutions=%s,%s,%s\r\n",
                       type.name.c_str(), type.jpeg_url.c_str(), type.mpeg_url.c_str(),
                       type.resolutions[0].c_str(), type.resolutions[1].c_str(), type.resolutions[2].c_str());
        console_printf("%s%s", type.has_resolutions ? "\tSupports multiple image resolutions\r\n" : "",
                       type.native == 1   ? "\tSupports ZQ Zarno format images\r\n"
                       : type.native == 2 ? "\tCompatible with ZQ Zarno format images\r\n"
                                          : "");
    }
    console_printf("IP Connection Table\r\n");
    std::lock_guard guard(cameras_lock);
    for (const auto& camera : cameras) {
        if (camera) {
            camera->print();
        }
    }
}

} // namespace

void netcams_init() {
    const sv_flag shown = SV_READ_ONLY | SV_NO_STORE;
    const auto resolution = sv_within(0, 2);
    create_sysvars<SV_IPCAM>({
        {"ip_cams", type_names, shown},
        {"n_ipcam_types", sv_get([] { return uint32_t(types.size()); }), shown},
        {"ip_cam_type", chosen_types, settings_changed},
        {"ip_cam_fps", rates, 5, sv_within(1, 30), settings_changed},
        {"ip_cam_rx", received, shown},
        {"ip_cam_pic_rx", pictures_received, shown},
        {"ip_cam_latency_ms", latencies, shown},
        {"ipc_normal_unset_rec_res", record_resolutions.unset, 0, resolution},
        {"ipc_normal_set_rec_res", record_resolutions.set, 0, resolution},
        {"ipc_normal_over_rec_res", record_resolutions.over, 0, resolution},
        {"ipc_recode_mask", recoded, recoding_changed},
        {"number_ip_cameras", sv_get([] {
             uint32_t count = 0;
             for (int camera = 1; camera <= MAX_CAMERAS; ++camera) {
                 count += get_cam_mode(camera) == CAMERA_NETWORK;
             }
             return count;
         }),
         shown},
    });
    create_sysvar(SV_SYSTEM, {"IP_cam_support", sv_get([] { return uint32_t(!types.empty()); }), shown});
    tn_cmd_add_exact("IPCAMS", print_tables,
                     "List the kinds of network cameras, and those that are connected");
    camera_source_hook_add(settings_changed);
}

void netcams_start() {
    read_types();
    camera_control_start();
    std::unique_lock guard(cameras_lock);
    started = true;
    guard.unlock();
    recoding_changed();
}

std::string netcam_host(int camera) {
    std::lock_guard guard(cameras_lock);
    const bool known = camera >= 1 && camera <= MAX_CAMERAS && cameras[size_t(camera - 1)];
    return known ? cameras[size_t(camera - 1)]->host() : "";
}
