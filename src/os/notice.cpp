#include "os/notice.h"

namespace {

const notice_base* first; // notices are made before main, one after the other

std::string module_of(const std::source_location& where) {
    const std::string file = where.file_name();
    const size_t folder = file.rfind("src/");
    const size_t begin = folder == std::string::npos ? 0 : folder + 4;
    return file.substr(begin, file.rfind('.') - begin);
}

} // namespace

notice_base::notice_base(const char* what) : name(what), next(std::exchange(first, this)) {}

void notice_base::note_listener(const std::source_location& where) {
    names.push_back(module_of(where));
}

std::vector<std::string> notice_base::listener_names() const {
    std::lock_guard guard(lock);
    return names;
}

std::vector<const notice_base*> notice_base::all() {
    std::vector<const notice_base*> notices;
    for (const notice_base* each = first; each; each = each->next) {
        notices.push_back(each);
    }
    return notices;
}
