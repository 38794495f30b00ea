#include "recording/textfiles.h"

#include "fs/fileapi.h"
#include "os/log.h"

namespace {

constexpr int64_t FILE_SIZE = 0x100000;

descriptor open_or_create(const std::string& path) {
    sys::file_status status;
    if (sys::stat(path.c_str(), &status) != 0 || status.size < FILE_SIZE) {
        log_printf(LOG_DEBUG, "ADDTEXT: Creating %s\n", path.c_str());
        if (create_contiguous(path.c_str(), FILE_SIZE) == 0) {
            log_printf(LOG_DEBUG, "ADDTEXT: Failed to create %s\n", path.c_str());
        }
    }
    return descriptor(path, sys::open_read | sys::open_write);
}

std::string read_all(const descriptor& file) {
    std::string text(size_t(std::max<int64_t>(file.size(), 0)), '\0');
    text.resize(size_t(std::max<int64_t>(file.read(0, text.data(), text.size()), 0)));
    return text;
}

} // namespace

bool text_files::open() {
    if (!is_open()) {
        index = open_or_create(path + ".idx");
        texts = open_or_create(path + ".dat");
    }
    return is_open();
}

bool text_files::restore(text_block& block) const {
    return block.restore(read_all(index), read_all(texts));
}

bool text_files::save(const text_block& block, size_t first) {
    const auto write = [](const descriptor& file, int64_t position, std::string_view bytes) {
        return file.write(position, bytes.data(), bytes.size());
    };
    const auto write_header = [&](const text_header& header) {
        return index.write(0, &header, sizeof header);
    };
    // The old header must not tell of the new text.
    return (first > 0 || write_header(text_block().header())) &&
           write(texts, int64_t(block.texts_size() - block.texts_from(first).size()),
                 block.texts_from(first)) &&
           write(index, int64_t(sizeof(text_header) + first * sizeof(text_entry)),
                 block.entries_from(first)) &&
           write_header(block.header());
}

void text_files::close() {
    index.close();
    texts.close();
}
