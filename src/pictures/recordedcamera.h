#pragma once

// What a recorder gets of one camera, in the order in which it is to be stored.

#include "pictures/imgrequest.h"

#include <array>
#include <deque>
#include <mutex>
#include <vector>

inline constexpr int NOT_RECORDED = -1; // in place of a record_profile or stream number

struct recording_plan {
    int profile = NOT_RECORDED;
    bool alarm = false;
    int held_seconds = 0; // of the alarm profile, kept for an alarm to come
    std::array<int, 2> streams = {NOT_RECORDED, NOT_RECORDED}; // by record_profile
};

// The last pictures of a stream. They begin with one that a decoder can begin with.
class held_pictures {
  public:
    ~held_pictures();
    void add(IMG_STRUCT* img, int seconds); // takes over one usage
    std::vector<IMG_STRUCT*> take_all();
    bool empty() const { return pictures.empty(); }

  private:
    struct entry {
        IMG_STRUCT* img;
        uint64_t time;
    };
    size_t next_key() const;
    void drop(size_t count);

    std::deque<entry> pictures;
    size_t size = 0;
};

// The profile changes when the new one's first picture has come, so that nothing is missing in between.
class recorded_camera {
  public:
    recorded_camera(camera_number number, picture_reader& consumer) : camera(number), target(consumer) {}
    ~recorded_camera(); // afterwards nobody calls the consumer

    void follow(const recording_plan& wanted); // always on the same thread

  private:
    struct tap : picture_reader {
        tap(recorded_camera& camera, int number) : owner(camera), profile(number) {}
        bool take(IMG_STRUCT* img) override { return owner.take(profile, img); }
        bool has_room() override { return !owner.is_current(profile) || owner.target.has_room(); }
        void missed() override;
        void open(int wanted);

        recorded_camera& owner;
        const int profile;
        int stream = NOT_RECORDED;
        attachment* source = nullptr;
    };

    bool is_current(int profile);
    bool take(int profile, IMG_STRUCT* img);
    bool store(IMG_STRUCT* img, uint32_t flags);
    bool store_held();

    const camera_number camera;
    picture_reader& target;
    std::array<tap, 2> taps = {tap(*this, 0), tap(*this, 1)}; // by record_profile

    std::mutex lock;
    recording_plan plan;
    int current = NOT_RECORDED; // the profile whose pictures the consumer gets
    held_pictures held;
};
