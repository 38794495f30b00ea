#include "base/path.h"

namespace {

constexpr char SEPARATOR = '/';
constexpr std::string_view SEPARATORS = "/\\";
constexpr std::string_view PREFIX_ENDS = "/\\:";

bool is_separator(char character) {
    return SEPARATORS.find(character) != std::string_view::npos;
}

size_t file_part_start(std::string_view path) {
    return path.find_last_of(PREFIX_ENDS) + 1; // npos + 1 is 0
}

} // namespace

std::string path_cat(std::string_view directory, std::string_view name) {
    std::string path(directory);
    if (!path.ends_with(SEPARATOR) && !path.ends_with(':')) {
        path += SEPARATOR;
    }
    return path.append(name);
}

std::string path_join(std::string_view directory, std::string_view name) {
    if (directory.ends_with(':')) {
        return std::string(directory).append(name);
    }
    std::string path;
    if (directory.empty() || !is_separator(directory.front())) {
        path += SEPARATOR;
    }
    path += directory;
    if (!is_separator(path.back())) {
        path += SEPARATOR;
    }
    if (!name.empty() && is_separator(name.front())) {
        name.remove_prefix(1);
    }
    return path.append(name);
}

std::string path_root(std::string_view path) {
    const size_t colon = path.find(':');
    if (colon != std::string_view::npos) {
        return std::string(path.substr(0, colon + 1));
    }
    if (path.empty() || !is_separator(path.front())) {
        return "";
    }
    path.remove_prefix(1);
    return SEPARATOR + std::string(path.substr(0, path.find_first_of(SEPARATORS)));
}

std::string path_bare_name(std::string_view path) {
    const size_t start = path.find_first_not_of(SEPARATORS);
    if (start == std::string_view::npos) {
        return "";
    }
    path.remove_prefix(start);
    path = path.substr(0, path.find(':'));
    return std::string(path.substr(0, path.find_last_not_of(SEPARATORS) + 1));
}

std::string path_dir_part(std::string_view path) {
    return std::string(path.substr(0, file_part_start(path)));
}

std::string path_file_part(std::string_view path) {
    return std::string(path.substr(file_part_start(path)));
}

std::string path_extension(std::string_view path) {
    path.remove_prefix(file_part_start(path));
    const size_t dot = path.rfind('.');
    return dot == std::string_view::npos ? "" : std::string(path.substr(dot + 1));
}

std::string path_set_extension(std::string_view path, std::string_view extension) {
    const size_t name = path.rfind(SEPARATOR) + 1;
    std::string result(path.substr(0, path.find('.', name)));
    if (extension.starts_with('.')) {
        extension.remove_prefix(1);
    }
    return extension.empty() ? result : result + '.' + std::string(extension);
}
