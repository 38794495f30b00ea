#include "recording/movie.h"

#include "board/media/resampler.h"
#include "pictures/jfif.h"
#include "pictures/pictext.h"
#include "recording/replay.h"
#include "recording/soundtrack.h"
#include "sysvars/shared.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <utility>

namespace {

constexpr int64_t LONGEST_GAP = 2000;
constexpr int64_t MINUTE = 60'000;
constexpr size_t MOST_MARKERS = 200;    // they stand in the head of the film
constexpr int64_t LONGEST_LEAD = 10000; // from a key picture to the wanted time

// The film's own time: without what was not recorded
class film_clock {
  public:
    int64_t time(int64_t clock) {
        if (last) {
            now += std::clamp<int64_t>(clock - *last, 1, LONGEST_GAP);
        }
        last = clock;
        return now;
    }

  private:
    std::optional<int64_t> last;
    int64_t now = 0;
};

// What was heard between the film's pictures
class film_sound {
  public:
    film_sound(const movie_wish& wish, const movie_facts& facts)
        : track(wish.sound, wish.domain), rate(facts.sound_rate), duration(facts.duration), converter(rate) {}

    void follow(movie_writer& film, int64_t clock, int64_t time) {
        std::optional<audio_block> block;
        while (rate > 0 && last_clock > 0 &&
               (block = track.next(last_clock, last_clock + time - last_time))) {
            add(film, *block, last_time + audio_block_clock(block->header) - last_clock);
        }
        last_clock = clock;
        last_time = time;
    }

  private:
    // Pieces follow each other without a crack, though the clocks of sound and pictures differ a little. Some
    // sound is missing where the quality was changed.
    void add(movie_writer& film, const audio_block& block, int64_t time) {
        std::vector<int16_t> samples;
        converter.convert(audio_block_samples(block), audio_type_sample_rate(block.header.type), samples);
        const int64_t late = end - time; // it begins in what is there, or before the film
        const bool goes_on = std::exchange(type, block.header.type) == block.header.type;
        const bool follows = end > 0 && goes_on && std::abs(late) < MOST_APART;
        const int64_t begin = follows ? end : std::max(time, end);
        const size_t cut = follows || late < 0 ? 0 : std::min(size_t(late * rate / 1000), samples.size());
        const auto left = size_t(std::max<int64_t>(duration - begin, 0) * rate / 1000);
        const auto heard = std::span(samples).subspan(cut, std::min(samples.size() - cut, left));
        if (!heard.empty()) {
            film.add_sound(heard, begin);
        }
        end = begin + int64_t(heard.size()) * 1000 / rate;
    }

    static constexpr int64_t MOST_APART = 40; // ms: more is seen at the lips

    sound_track track;
    const int rate;
    const int64_t duration; // of the film
    resampler converter;    // the quality may have been changed meanwhile
    int64_t last_clock = 0; // of the picture before
    int64_t last_time = 0;  // in the film
    int64_t end = 0;        // of what is there
    uint32_t type = 0;      // of the block before
};

// As the unit's clock showed it when the picture was taken
int64_t local_time(const index_info& info) {
    return info.time + info.utc_offset * int64_t(60);
}

// The real time at the beginning, after each pause and every minute
class marker_list {
  public:
    void note(int64_t clock, int64_t local, int64_t time) {
        if (markers.empty() || clock - last > LONGEST_GAP || clock / MINUTE != last / MINUTE) {
            markers.push_back({time, utc_time_text(local, "%Y-%m-%d %H:%M:%S")});
        }
        last = clock;
    }
    std::vector<movie_marker> take() {
        std::vector<movie_marker> taken;
        const size_t step = markers.size() / MOST_MARKERS + 1;
        for (size_t i = 0; i < markers.size(); i += step) {
            taken.push_back(std::move(markers[i]));
        }
        return taken;
    }

  private:
    std::vector<movie_marker> markers;
    int64_t last = 0;
};

std::optional<movie_codec> codec_of(const index_info& info) {
    if (info.flags & (INDEX_MP4_I | INDEX_MP4_P)) {
        return movie_codec::mpeg4;
    }
    return info.flags & (INDEX_KEY | INDEX_PREDICTED) ? movie_codec::h264 : movie_codec::jpeg;
}

bool stands_alone(const index_info& info) {
    return codec_of(info) == movie_codec::jpeg || info.flags & (INDEX_MP4_I | INDEX_KEY);
}

// Video can begin only with a key picture. That is the last one before the wanted time, so that nothing is
// missing.
movie_wish from_key_picture(movie_wish wish) {
    replay_reader keys(mask64::only(wish.camera), wish.domain, replay_kind::alone);
    bool found = keys.find(wish.clock, wish.camera) && keys.step(1);
    while (found && keys.clock() > wish.clock) {
        found = keys.step(-1);
    }
    const int64_t lead = found ? wish.clock - keys.clock() : 0;
    if (lead <= LONGEST_LEAD) {
        wish.clock -= lead;
        wish.duration += lead;
    }
    return wish;
}

// Goes to the first picture of the film.
bool begin(replay_reader& reader, const movie_wish& wish) {
    bool found = reader.find(wish.clock, wish.camera) && reader.step(1);
    while (found && (reader.clock() < wish.clock || !stands_alone(reader.entry()))) {
        reader.pass();
        found = reader.step(1);
    }
    return found;
}

// How long and how large it becomes. Several codecs leave JPEG as the one that can hold them all.
movie_facts survey(const movie_wish& wish) {
    replay_reader reader(mask64::only(wish.camera), wish.domain, replay_kind::as_stored);
    movie_facts facts;
    film_clock clock;
    std::optional<movie_codec> codec;
    marker_list markers;
    int64_t first = 0;
    int64_t last = 0;
    for (bool more = begin(reader, wish); more; more = reader.step(1)) {
        const int64_t time = clock.time(reader.clock());
        if (time > wish.duration) {
            break;
        }
        last = reader.clock();
        first = first ? first : last;
        const auto own = codec_of(reader.entry());
        codec = !codec || codec == own ? own : movie_codec::jpeg;
        markers.note(reader.clock(), local_time(reader.entry()), time);
        facts.duration = time;
        facts.size += reader.entry().length;
    }
    facts.codec = codec.value_or(movie_codec::jpeg);
    if (const auto sound =
            wish.sound > 0 ? sound_track(wish.sound, wish.domain).next(first, last) : std::nullopt) {
        facts.sound_rate = audio_type_sample_rate(sound->header.type);
        facts.size += facts.duration * facts.sound_rate * 2 / 1000;
    }
    facts.markers = markers.take();
    return facts;
}

std::vector<uint8_t> file_of(const replayed_picture& picture, bool first) {
    const pic_struct& header = picture.header;
    if (vid_format_to_comp_type(header.vid_format) == 0) {
        const std::string jpeg = build_jfif_image(header, picture.text, picture.data);
        return {jpeg.begin(), jpeg.end()};
    }
    std::vector<uint8_t> data;
    if (first && vid_format_to_comp_type(header.vid_format) != 4 && !mp4_has_voss(picture.data)) {
        data = mp4_build_vos_header(header.width, header.height);
    }
    data.insert(data.end(), picture.data.begin(), picture.data.end());
    return data;
}

} // namespace

bool record_movie(const movie_wish& wanted, const movie_receiver& to) {
    const movie_wish wish = from_key_picture(wanted);
    movie_facts facts = survey(wish);
    const replay_kind kind = facts.codec == movie_codec::jpeg ? replay_kind::every : replay_kind::as_stored;
    replay_reader reader(mask64::only(wish.camera), wish.domain, kind);
    film_clock clock;
    std::optional<movie_writer> film;
    film_sound sound(wish, facts);
    replayed_picture picture;
    for (bool more = begin(reader, wish); more; more = reader.step(1)) {
        const bool whole = reader.read(picture);
        const bool key = whole && vid_format_is_key(picture.header.vid_format);
        const int64_t time = clock.time(reader.clock());
        if (time > facts.duration) {
            break;
        }
        const bool first = !film;
        if (first && key) {
            facts.width = picture.header.width;
            facts.height = picture.header.height;
            facts.date = utc_time_text(reader.clock() / 1000, "%Y-%m-%dT%H:%M:%SZ");
            const std::string name(picture.header.title,
                                   strnlen(picture.header.title, sizeof picture.header.title));
            const std::string site = safe_get_site_id();
            facts.title = name + (site.empty() ? "" : ", " + site);
            if (!to.begin(local_time(reader.entry()), name)) {
                return true;
            }
            film.emplace(facts, to.write);
        }
        if (film) {
            sound.follow(*film, reader.clock(), time);
        }
        if (film && whole && !film->add(file_of(picture, first), time, key)) {
            return true;
        }
    }
    return film && film->finish();
}
