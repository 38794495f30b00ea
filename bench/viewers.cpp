// Clients that watch live pictures and check them: bench_viewers PORT SECONDS PATH CLIENTS [PATH CLIENTS ...]
// Prints for all together: pictures and megabytes a second, pictures lost, and how long after its capture the
// last byte of a picture was there (from the picture's own time: both sides on this machine).

#include <algorithm>
#include <arpa/inet.h>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <string>
#include <string_view>
#include <sys/epoll.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

struct totals {
    long pictures = 0;
    long bytes = 0;
    long lost = 0;
    long broken = 0;
    std::vector<int> delays;
};

int64_t now_ms() {
    using namespace std::chrono;
    return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

long number_behind(std::string_view text, std::string_view key) {
    const size_t at = text.find(key);
    return at == text.npos ? -1 : std::atol(text.data() + at + key.size());
}

int64_t capture_time(std::string_view text) {
    const size_t date = text.find("Date: "), time = text.find("Time: ");
    std::tm split{};
    if (date == text.npos || time == text.npos || !strptime(text.data() + date + 6, "%d/%m/%Y", &split) ||
        !strptime(text.data() + time + 6, "%H:%M:%S", &split)) {
        return 0;
    }
    return int64_t(timegm(&split)) * 1000 + number_behind(text, "MSec: ");
}

class client {
  public:
    client(int port, const std::string& path) : descriptor(socket(AF_INET, SOCK_STREAM, 0)) {
        sockaddr_in to{};
        to.sin_family = AF_INET;
        to.sin_port = htons(uint16_t(port));
        to.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        if (connect(descriptor, reinterpret_cast<sockaddr*>(&to), sizeof to) != 0) {
            std::perror("connect");
            std::exit(1);
        }
        const std::string request = "GET " + path + " HTTP/1.0\r\n\r\n";
        (void)!write(descriptor, request.data(), request.size());
        fcntl(descriptor, F_SETFL, O_NONBLOCK);
        buffer.resize(1 << 20);
    }

    bool receive(totals& sum, bool counting) {
        for (;;) {
            const ssize_t got = read(descriptor, buffer.data() + end, buffer.size() - end);
            if (got <= 0) {
                return got < 0;
            }
            end += size_t(got);
            sum.bytes += counting ? got : 0;
            take_parts(sum, counting);
        }
    }

    int descriptor;

  private:
    void take_parts(totals& sum, bool counting) {
        size_t begin = 0;
        for (;;) {
            const std::string_view rest(buffer.data() + begin, end - begin);
            const size_t head = rest.substr(0, 2048).find("\r\n\r\n");
            if (head == rest.npos) {
                break;
            }
            const long length = number_behind(rest.substr(0, head), "Content-length: ");
            if (length < 0) { // the answer's own header
                begin += head + 4;
                continue;
            }
            if (rest.size() < head + 4 + size_t(length)) {
                break;
            }
            count(rest.substr(head + 4, size_t(length)), sum, counting);
            begin += head + 4 + size_t(length);
        }
        std::memmove(buffer.data(), buffer.data() + begin, end - begin);
        end -= begin;
    }

    void count(std::string_view picture, totals& sum, bool counting) {
        const std::string_view text = picture.substr(0, 1024);
        const long frame = number_behind(text, "FrameNum: ");
        if (counting) {
            ++sum.pictures;
            sum.lost += last_frame >= 0 && frame > last_frame ? frame - last_frame - 1 : 0;
            sum.broken += !picture.starts_with("\xFF\xD8") || !picture.ends_with("\xFF\xD9");
            sum.delays.push_back(int(now_ms() - capture_time(text)));
        }
        last_frame = frame;
    }

    std::vector<char> buffer;
    size_t end = 0;
    long last_frame = -1;
};

void serve(std::vector<client>& clients, double seconds, totals& sum) {
    const int poll = epoll_create1(0);
    for (client& each : clients) {
        epoll_event event{EPOLLIN, {&each}};
        epoll_ctl(poll, EPOLL_CTL_ADD, each.descriptor, &event);
    }
    const int64_t begin = now_ms() + 1500, stop = begin + int64_t(seconds * 1000);
    while (now_ms() < stop) {
        epoll_event events[64];
        const int found = epoll_wait(poll, events, 64, 100);
        const bool counting = now_ms() >= begin;
        for (int index = 0; index < found; ++index) {
            auto* each = static_cast<client*>(events[index].data.ptr);
            if (!each->receive(sum, counting)) {
                epoll_ctl(poll, EPOLL_CTL_DEL, each->descriptor, nullptr);
                ++sum.broken;
            }
        }
    }
}

} // namespace

int main(int argc, char** argv) {
    if (argc < 5) {
        std::fprintf(stderr, "usage: %s PORT SECONDS PATH CLIENTS [PATH CLIENTS ...]\n", argv[0]);
        return 2;
    }
    const int port = std::atoi(argv[1]);
    const double seconds = std::atof(argv[2]);
    constexpr int THREADS = 4;
    std::vector<std::vector<client>> groups(THREADS);
    int number = 0;
    for (int argument = 3; argument + 1 < argc; argument += 2) {
        for (int copy = 0; copy < std::atoi(argv[argument + 1]); ++copy) {
            groups[number++ % THREADS].emplace_back(port, argv[argument]);
        }
    }
    std::vector<totals> sums(THREADS);
    std::vector<std::thread> threads;
    for (int index = 0; index < THREADS; ++index) {
        threads.emplace_back([&, index] { serve(groups[index], seconds, sums[index]); });
    }
    totals all;
    for (int index = 0; index < THREADS; ++index) {
        threads[index].join();
        all.pictures += sums[index].pictures;
        all.bytes += sums[index].bytes;
        all.lost += sums[index].lost;
        all.broken += sums[index].broken;
        all.delays.insert(all.delays.end(), sums[index].delays.begin(), sums[index].delays.end());
    }
    std::ranges::sort(all.delays);
    const auto delay = [&all](double part) {
        return all.delays.empty() ? 0 : all.delays[size_t(double(all.delays.size() - 1) * part)];
    };
    std::printf("%.0f pictures/s, %.1f MB/s, %ld lost, %ld broken, delay ms: half %d, 99 %% %d, longest %d\n",
                double(all.pictures) / seconds, double(all.bytes) / 1e6 / seconds, all.lost, all.broken,
                delay(.5), delay(.99), delay(1));
    return 0;
}
