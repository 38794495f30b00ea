#include "archive/source.h"

#include "base/files.h"
#include "base/format.h"
#include "fs/filesys.h"
#include "os/clock.h"

#include <algorithm>
#include <chrono>
#include <openssl/evp.h>
#include <vector>

struct archive_source::hash {
    std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context{EVP_MD_CTX_new(), EVP_MD_CTX_free};

    hash() { EVP_DigestInit_ex(context.get(), EVP_sha256(), nullptr); }
};

int archive_progress::percent() const {
    return total <= 0 ? 0 : int(std::clamp<int64_t>(done * 100 / total, 0, 100));
}

bool archive_progress::rest(int seconds) const {
    const os_clock::time_point end = os_clock::now() + std::chrono::seconds(seconds);
    while (os_clock::now() < end && !aborted) {
        os_sleep_for(std::chrono::milliseconds(100));
    }
    return !aborted;
}

archive_source::archive_source(std::string path, archive_progress& progress)
    : path(std::move(path)), progress(progress) {}

archive_source::~archive_source() {
    close();
}

void archive_source::close() {
    if (file >= 0) {
        sys::close(file);
    }
    file = -1;
}

bool archive_source::open() {
    close();
    progress.done -= position;
    position = 0;
    sum = std::make_unique<hash>();
    file = sys::open(path.c_str(), sys::open_read);
    sys::file_status status;
    if (file < 0 || sys::fstat(file, &status) != 0) {
        return false;
    }
    length = status.size;
    return true;
}

ssize_t archive_source::read(char* buffer, size_t wanted) {
    if (progress.aborted) {
        return -1;
    }
    const ssize_t got = sys::read(file, buffer, wanted);
    if (got < 0 || (got == 0 && position != length)) {
        return -1;
    }
    EVP_DigestUpdate(sum->context.get(), buffer, size_t(got));
    position += got;
    progress.done += got;
    return got;
}

bool archive_source::read_to_end() {
    std::vector<char> buffer(1 << 20);
    ssize_t got;
    while ((got = read(buffer.data(), buffer.size())) > 0) {
    }
    return got == 0;
}

bool archive_source::lacks_some() const {
    return sys::ioctl(file, FILE_LACKS_SOME, nullptr) == 1;
}

std::string archive_source::digest() {
    unsigned char bytes[EVP_MAX_MD_SIZE];
    unsigned size = 0;
    EVP_DigestFinal_ex(sum->context.get(), bytes, &size);
    std::string text;
    for (unsigned i = 0; i < size; ++i) {
        text += strprintf("%02X", bytes[i]);
    }
    return text;
}
