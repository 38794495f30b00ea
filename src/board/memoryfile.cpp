#include "board/memoryfile.h"

#include <new>
#include <sys/mman.h>
#include <sys/sendfile.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

constexpr size_t WORTH_A_FILE = 64 * 1024;

} // namespace

std::shared_ptr<memory_file> memory_file::create(size_t size) {
    if (size < WORTH_A_FILE) {
        return std::shared_ptr<memory_file>(new memory_file(-1, new char[size], size));
    }
    const int file = memfd_create("contents", MFD_CLOEXEC);
    if (file < 0) {
        return nullptr;
    }
    void* mapped = ftruncate(file, off_t(size)) == 0
                       ? mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0)
                       : MAP_FAILED;
    if (mapped == MAP_FAILED) {
        close(file);
        return nullptr;
    }
    return std::shared_ptr<memory_file>(new memory_file(file, static_cast<char*>(mapped), size));
}

memory_file::~memory_file() {
    if (descriptor < 0) {
        delete[] bytes;
        return;
    }
    munmap(bytes, size);
    close(descriptor);
}

ssize_t memory_file::send(int socket, size_t offset) const {
    if (descriptor < 0) {
        return ::send(socket, bytes + offset, size - offset, MSG_NOSIGNAL);
    }
    off_t position = off_t(offset);
    return sendfile(socket, descriptor, &position, size - offset);
}
