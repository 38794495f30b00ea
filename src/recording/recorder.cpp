#include "recording/recorder.h"

#include "base/format.h"
#include "base/text.h"
#include "commands/mci.h"
#include "drives/vidcfg.h"
#include "hub/command.h"
#include "hub/config.h"
#include "hub/hooks.h"
#include "hub/sysvar.h"
#include "os/clock.h"
#include "os/log.h"
#include "os/os.h"
#include "os/thread.h"
#include "os/timerfn.h"
#include "pictures/audiochannels.h"
#include "pictures/buffqueue.h"
#include "pictures/cameraxml.h"
#include "pictures/recordprofiles.h"
#include "pictures/seqcam.h"
#include "recording/framegaps.h"
#include "recording/keys.h"
#include "recording/recorderhealth.h"
#include "recording/recordtrouble.h"
#include "recording/singlepictures.h"
#include "recording/soundrecorder.h"
#include "recording/storedpicture.h"
#include "store/index.h"
#include "store/storestart.h"
#include "store/timelist.h"
#include "store/writing.h"
#include "video/cameras.h"

#include <algorithm>
#include <array>
#include <condition_variable>
#include <mutex>
#include <utility>

notice<> picture_recorded("picture recorded");

namespace {

constexpr int QUEUE_SIZE = 4096; // five seconds of all cameras
constexpr int SECOND = 100;      // ticks
constexpr uint32_t ANY_EVENT = uint32_t(SEQCAM_PICTURE) | RECORD_FLUSH | RECORD_TEXT;

std::atomic<bool> paused = false;
std::atomic<bool> stopping = false;

sv_mask record_active;

bool is_up() {
    return !stopping && system_up_state() != 0;
}

class domain_recorder {
  public:
    explicit domain_recorder(domain_number number) : domain(number) {}

    void start() {
        thread.start(
            strprintf("VID_REC%d", int(domain)), [this] { run(); }, 8);
    }
    void join() { thread.join(); }

    bool signal(uint32_t events) {
        std::lock_guard guard(lock);
        if (stream) {
            seqcam_set_event(stream, events);
        }
        return stream;
    }

    void move_on() {
        std::unique_lock guard(lock);
        const uint64_t wanted = ++moves_wanted;
        if (stream) {
            seqcam_set_event(stream, SEQCAM_PICTURE);
        }
        moved.wait(guard, [&] { return moves_done >= wanted || !stream; });
    }

    // Pictures from elsewhere, in the queue of all others
    bool add(IMG_STRUCT* img) {
        std::lock_guard guard(lock);
        imgrequest_hold_image_structure(img);
        if (!stream || buffqueue_write(seqcam_queue(stream), img, int(img->total())) < 0) {
            imgrequest_release_image_structure(img);
            return false;
        }
        seqcam_set_event(stream, SEQCAM_PICTURE);
        return true;
    }

    mask64 recorded_cameras() const { return recorded.get(); }
    std::string report();
    uint32_t stored() const { return fs_get_write_losses(domain).stored; }

  private:
    void run();
    void record(write_control& store);
    void take_pictures(write_control& store, const recording_cipher& cipher);
    void store_picture(write_control& store, const recording_cipher& cipher, const IMG_STRUCT& img);
    void store_document(write_control& store, const IMG_STRUCT& img);
    void note_without_data(const pic_struct& pic);
    void count_missing(const IMG_STRUCT& img);
    bool loses_pictures();
    uint32_t count_lost();
    void serve(write_control& store, uint32_t events);
    void update_cameras();
    bool has_realm() const;

    const domain_number domain;
    joined_thread thread;
    recorder_health health{domain};
    sv_mask recorded;
    mask64 failed; // of which that was said

    frame_gaps gaps;
    mask64 planned;                     // cameras, at the last look,
    mask64 working;                     // and those of them that give pictures
    uint32_t missing = 0;               // in its gaps
    uint32_t dropped = 0;               // here, from the queue,
    os_clock::time_point dropped_until; // and so long others may miss what was
    uint32_t lost_sounds = 0;           // blocks
    std::atomic<uint32_t> known_lost = 0;
    std::atomic<uint32_t> left_out = 0; // by other units

    std::mutex lock; // guards what follows
    std::condition_variable moved;
    seqcam* stream = nullptr; // while the domain is recording
    uint64_t moves_wanted = 0;
    uint64_t moves_done = 0;
};

std::array<domain_recorder, RECORD_DOMAINS>& recorders = *new std::array<domain_recorder, RECORD_DOMAINS>{
    domain_recorder(domain_number::primary), domain_recorder(domain_number::secondary)};

domain_recorder& recorder_of(domain_number domain) {
    return recorders[size_t(index_of(domain))];
}

// Also of those that the unit gets later
mask64 domain_cameras(domain_number domain) {
    mask64 cameras;
    for (const int camera : mask64::first(MAX_CAMERAS)) {
        if (fs_domain_has_camera(index_of(domain), camera)) {
            cameras.add(camera);
        }
    }
    return cameras;
}

bool domain_recorder::has_realm() const {
    const std::vector<realm_facts> realms = fs_get_realms();
    return std::ranges::any_of(realms, [this](const realm_facts& realm) {
        return realm.domain == index_of(domain) && !realm.disabled;
    });
}

void update_record_active() {
    mask64 all;
    for (const domain_recorder& recorder : recorders) {
        all = all | recorder.recorded_cameras();
    }
    record_active = all;
    sysvar_changed("record_active");
}

// A domain begins to record as soon as it has a drive, whenever that is.
void domain_recorder::run() {
    while (is_up()) {
        write_control* store = has_realm() ? fs_open_write(domain, true) : nullptr;
        if (!store) {
            health.check_without_store();
            timerfn_sleep(1000);
            continue;
        }
        record(*store);
        fs_close_write(store);
    }
}

void domain_recorder::record(write_control& store) {
    const seqcam_settings settings = {
        .cameras = domain_cameras(domain), .recording = true, .buffqueue_size = QUEUE_SIZE};
    seqcam* pictures = seqcam_init(settings);
    if (!pictures) {
        log_printf(LOG_ERROR, "RECORD: record_process, seqcam_init failed\n");
        timerfn_sleep(1000);
        return;
    }
    {
        std::lock_guard guard(lock);
        stream = pictures;
    }
    const recording_cipher cipher = record_cipher();
    sound_recorder sound;
    while (is_up()) {
        update_cameras();
        sound.choose(paused ? mask64() : audio_recorded_channels());
        uint32_t events = 0;
        seqcam_wait_event(pictures, ANY_EVENT, &events, SECOND);
        take_pictures(store, cipher);
        lost_sounds += sound.store(store);
        serve(store, events);
        health.check(working, count_lost() + left_out);
    }
    sound.finish(store);
    recorded = mask64();
    update_record_active();
    {
        std::lock_guard guard(lock);
        stream = nullptr;
        moved.notify_all();
    }
    seqcam_destroy(pictures);
}

void domain_recorder::update_cameras() {
    const mask64 wanted = paused ? mask64() : record_profiles_mask() & domain_cameras(domain);
    for (const camera_number camera : (wanted ^ std::exchange(planned, wanted)).cameras()) {
        gaps.forget(camera); // nobody misses what came in between
    }
    working = wanted & ~camfail_get_mask();
    const mask64 now = working & ~health.unrecorded();
    if (now != recorded.get()) {
        recorded = now;
        update_record_active();
    }
}

void domain_recorder::serve(write_control& store, uint32_t events) {
    if (events & RECORD_FLUSH) {
        fs_flush_write(&store);
    }
    if (events & RECORD_TEXT) {
        fs_write_text(&store);
    }
    std::unique_lock guard(lock);
    while (moves_done < moves_wanted) {
        const uint64_t asked = moves_wanted;
        guard.unlock();
        fs_move_to_next_write_partition(&store);
        guard.lock();
        moves_done = asked;
        moved.notify_all();
    }
}

void domain_recorder::take_pictures(write_control& store, const recording_cipher& cipher) {
    IMG_STRUCT* img = nullptr;
    for (int count = 0; count < QUEUE_SIZE && seqcam_read(stream, &img) == 0; ++count) {
        if (img->pic->vid_format == PIC_MODE_XML) {
            store_document(store, *img);
        } else if (img->pic->size > 2) {
            store_picture(store, cipher, *img);
        } else {
            note_without_data(*img->pic);
        }
        imgrequest_release_image_structure(img);
    }
}

// What network cameras send may be fewer on purpose.
void domain_recorder::count_missing(const IMG_STRUCT& img) {
    constexpr int SHORTEST_MS = 40;
    const camera_number camera = img.pic->camera();
    const uint32_t between = gaps.missing_before(img);
    if (is_local_camera(camera)) {
        missing += between;
    } else if (get_cam_mode(camera) == CAMERA_REMOTE && between > 0 && !loses_pictures()) {
        left_out += between;
        if (!failed.has(camera)) { // else its line was broken, not slow
            record_trouble_note_left_out(between * std::max(img.pic->interval_ms, SHORTEST_MS) / 1e3,
                                         camera_source_host(camera));
        }
    }
}

// Or did a moment ago: what waits in the queue is older.
bool domain_recorder::loses_pictures() {
    constexpr auto MOMENT = std::chrono::minutes(1);
    if (const uint32_t now = seqcam_lost(stream); now != std::exchange(dropped, now)) {
        dropped_until = os_clock::now() + MOMENT;
    }
    return os_clock::now() < dropped_until;
}

// Frames that were compressed, but found no room in the queue, are missing too.
uint32_t domain_recorder::count_lost() {
    const uint32_t lost = std::max(seqcam_lost(stream), missing) + lost_sounds;
    record_trouble_note_lost(lost - known_lost.exchange(lost));
    return lost;
}

void domain_recorder::store_picture(write_control& store, const recording_cipher& cipher,
                                    const IMG_STRUCT& img) {
    const int camera = img.pic->cam;
    if (paused) {
        return;
    }
    count_missing(img);
    if (failed.has(camera)) {
        log_printf(LOG_DEBUG, "RECORD: Camera %d restored\n", camera);
        failed.remove(camera);
    }
    static thread_local std::vector<uint8_t> room;
    const std::optional<stored_picture> picture = make_stored_picture(img, cipher, room);
    if (!picture) {
        log_printf(LOG_DEBUG, "RECORD: Corrupt image, camera %d, discarding\n", camera);
        health.failed();
        return;
    }
    if (fs_write_pic(&store, picture->header, picture->content) != WRITE_STORED) {
        health.failed();
        return;
    }
    health.stored(camera_number(camera));
    if (record_trouble_loss() != record_loss::all) { // else it waits in memory, and may be lost
        picture_recorded.tell();
    }
}

// What a camera tells about itself
void domain_recorder::store_document(write_control& store, const IMG_STRUCT& img) {
    const std::span<const uint8_t> text(img.data(), img.size());
    if (!paused && fs_write_pic(&store, *img.pic, text) != WRITE_STORED) {
        log_printf(LOG_DEBUG, "RECORD: Error writing xml data for camera %d\n", img.pic->cam);
    }
}

void domain_recorder::note_without_data(const pic_struct& pic) {
    static constexpr const char* reasons[] = {"Camera OK",     "presel signal check", "signal check",
                                              "Vsync timeout", "Compress timeout",    "Cam Detect Task"};
    health.failed();
    if (pic.size == PIC_COMPRESSION_FAILED) {
        log_printf(LOG_DEBUG, "RECORD: Compression failure on camera %d\n", pic.cam);
    } else if (pic.size == PIC_OVERSIZE) {
        log_printf(LOG_DEBUG, "RECORD: Oversize image on camera %d, Q=%d\n", pic.cam, pic.factor);
    } else if (pic.size == PIC_CAMERA_FAILED && !failed.has(pic.cam)) {
        const uint32_t reason = pic.flags & PIC_FAIL_REASON;
        log_printf(LOG_DEBUG, "RECORD: Camera fail on camera %d, reason=%s\n", pic.cam,
                   reason < std::size(reasons) ? reasons[reason] : "unknown");
        failed.add(pic.cam);
    }
}

std::string domain_recorder::report() {
    const write_losses losses = fs_get_write_losses(domain);
    std::string text = strprintf("Domain %d: cameras %s, %u pictures stored, %u lost\r\n", int(domain),
                                 mask64_to_list(recorded.get()).c_str(), losses.stored,
                                 known_lost + left_out + losses.blocks);
    if (const std::string trouble = fs_get_write_trouble(domain); !trouble.empty()) {
        text += "Nothing is stored now, later pictures wait in memory: " + trouble + "\r\n";
    }
    return text;
}

std::atomic<int32_t> system_current_pps;

uint32_t stored_pictures() {
    uint32_t count = 0;
    for (domain_recorder& recorder : recorders) {
        count += recorder.stored();
    }
    return count;
}

void count_last_minute(int32_t) {
    static uint32_t before = 0;
    const uint32_t now = stored_pictures();
    system_current_pps = int32_t((now - std::exchange(before, now) + 30) / 60);
    sysvar_changed("system_current_pps");
}

// Commands and web functions

void record_stats(tn_session&) {
    for (domain_recorder& recorder : recorders) {
        console_printf("%s", recorder.report().c_str());
    }
}

std::mutex alarms_lock;
std::array<mask64, 3> alarm_cameras; // by alarm_source

void recorder_stop() {
    stopping = true;
    record_signal_event(~0u, SEQCAM_PICTURE);
    single_pictures_stop();
    for (domain_recorder& recorder : recorders) {
        recorder.join();
    }
}

int control_recording(const mci_message& message) {
    std::string word;
    if (const int result = mci_take_word(message, word)) {
        return result;
    }
    const bool starts = equal_without_case(word, "START");
    if (!starts && !equal_without_case(word, "STOP")) {
        return mci_invalid(1, 3);
    }
    record_set_paused(!starts);
    return mci_ok();
}

} // namespace

void recorder_init() {
    mci_add(mci_table::main, {{"REC_CONTROL", control_recording}});
    create_sysvars<SV_SYSTEM>({
        {"record_active", record_active, SV_READ_ONLY | SV_NO_STORE},
        {"system_current_pps", system_current_pps, SV_READ_ONLY | SV_NO_STORE},
    });
    recording_keys_init();
    recorder_health_init();
    tn_cmd_add("RECORD_STATS", record_stats, "Display stats for a specified record domain\r\n");
    single_pictures_init();
    timerfn_add_moment_hook(60, 10, count_last_minute);
}

void recorder_start() {
    stop_hook_add("RECORD", recorder_stop);
    camera_described.listen([](IMG_STRUCT* document) { record_add_picture(document); });
    audio_recording_changed.listen([] { record_signal_event(~0u, SEQCAM_PICTURE); });
    zqthread_create("FS_REALMS", [] {
        fs_init_realms(vidcfg_path());
        for (domain_recorder& recorder : recorders) {
            recorder.start();
        }
        single_pictures_start(record_add_picture);
    });
}

bool record_started() {
    return record_active_domains() & 1;
}

uint32_t record_active_domains() {
    return record_signal_event(~0u, 0);
}

void record_set_paused(bool pause) {
    log_printf(LOG_DEBUG, "RECORD: Paused set to %d\n", pause);
    paused = pause;
}

void record_move_to_next_write_partition(domain_number domain) {
    recorder_of(domain).move_on();
}

uint32_t record_signal_event(uint32_t domains, uint32_t events) {
    uint32_t told = 0;
    for (size_t index = 0; index < recorders.size(); ++index) {
        if (domains >> index & 1 && recorders[index].signal(events)) {
            told |= 1u << index;
        }
    }
    return told;
}

void as_alarm_mask_changed(mask64 cameras, alarm_source source) {
    std::lock_guard guard(alarms_lock);
    log_printf(LOG_DEBUG, "RECORD: as_alarm_mask_changed - 0x%08X%08X, %d\n", cameras.high, cameras.low,
               int(source));
    alarm_cameras[size_t(source)] = cameras;
    mask64 all;
    for (const mask64 of_source : alarm_cameras) {
        all = all | of_source;
    }
    record_profiles_set_alarms(all);
}

bool record_add_picture(IMG_STRUCT* img) {
    bool added = false;
    for (domain_recorder& recorder : recorders) {
        added |= recorder.add(img);
    }
    return added;
}
