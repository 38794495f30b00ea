#include "sysvars/forms.h"

#include "../patience.h"
#include "base/text.h"
#include "fs/mounts.h"
#include "fs/paths.h"
#include "fs/smallfs.h"
#include "hub/config.h"
#include "os/os.h"
#include "sysvars/formfile.h"
#include "sysvars/notify.h"
#include "sysvars/peripheral.h"

#include <gtest/gtest.h>

#include <cstring>
#include <map>

namespace {

// A drive in memory that can refuse to take data.
std::mutex files_lock;
std::map<std::string, std::string, less_without_case> files;
std::atomic<bool> drive_full = false;

class memory_file : public open_file {
  public:
    explicit memory_file(std::string_view path) : name(path) {}
    int64_t read(int64_t position, void* buffer, size_t size) override {
        std::lock_guard guard(files_lock);
        const std::string& data = files[name];
        return position >= int64_t(data.size())
                   ? 0
                   : int64_t(data.copy(static_cast<char*>(buffer), size, size_t(position)));
    }
    int64_t write(int64_t position, const void* bytes, size_t size) override {
        if (drive_full) {
            return -sys::enospc;
        }
        std::lock_guard guard(files_lock);
        std::string& data = files[name];
        data.resize(std::max(data.size(), size_t(position) + size));
        std::memcpy(data.data() + position, bytes, size);
        return int64_t(size);
    }
    int status(sys::file_status& status) override {
        std::lock_guard guard(files_lock);
        status.mode = sys::mode_regular | sys::mode_all_permissions;
        status.size = int64_t(files[name].size());
        return 0;
    }
    int64_t control(uint32_t command, void* argument) override {
        std::lock_guard guard(files_lock);
        if (command == FILE_TRUNCATE || command == FILE_EXTEND) {
            files[name].resize(size_t(*static_cast<int64_t*>(argument)));
        }
        return 0;
    }

  private:
    std::string name;
};

class memory_drive : public file_system {
  public:
    int open(std::string_view path, uint32_t flags, uint32_t, std::unique_ptr<open_file>& file) override {
        std::lock_guard guard(files_lock);
        if (!files.contains(path) && !(flags & sys::open_create)) {
            return sys::enoent;
        }
        std::string& data = files[std::string(path)];
        if (flags & sys::open_truncate) {
            data.clear();
        }
        file = std::make_unique<memory_file>(path);
        return 0;
    }
    int stat(std::string_view path, sys::file_status& status) override {
        std::lock_guard guard(files_lock);
        const bool folder = path.empty() || path == "/frm_data" || path == "/frm_data/peripheral";
        const auto found = files.find(path);
        if (!folder && found == files.end()) {
            return sys::enoent;
        }
        status.mode = (folder ? sys::mode_directory : sys::mode_regular) | sys::mode_all_permissions;
        status.size = folder ? 0 : int64_t(found->second.size());
        return 0;
    }
    int unlink(std::string_view path) override {
        std::lock_guard guard(files_lock);
        const auto found = files.find(path);
        if (found == files.end()) {
            return sys::enoent;
        }
        files.erase(found);
        return 0;
    }
    int mkdir(std::string_view, uint32_t) override { return 0; }
    int rename(std::string_view from, std::string_view to) override {
        std::lock_guard guard(files_lock);
        files[std::string(to)] = files[std::string(from)];
        files.erase(std::string(from));
        return 0;
    }
};

std::string content(const char* name) {
    std::lock_guard guard(files_lock);
    return files[name];
}

void put(const char* name, const std::string& text) {
    std::lock_guard guard(files_lock);
    files[name] = text;
}

constexpr const char* SAVED = "/frm_data/safevars.sfm";
constexpr const char* MASTER = "/frm_data/master.sfm";

std::atomic<int32_t> level = 1;
std::atomic<int32_t> state = 7;
std::atomic<int32_t> julian = 0;
sv_array<int32_t, 9000> long_list;
sv_text<60> site;
sv_text<30, 6> titles;

bool wait_for(const char* name, const std::string& part) {
    return becomes_true([&] { return content(name).find(part) != std::string::npos; });
}

struct forms : testing::Test {
    static void SetUpTestSuite() {
        fs_init();
        fs_filesys_register({"MEMORY",
                             [](const std::string&, std::shared_ptr<file_system>& volume) {
                                 volume = std::make_shared<memory_drive>();
                                 return 0;
                             },
                             nullptr});
        fs_filesys_register(update_file_system());
        ASSERT_EQ(sys::mount("M0", "/mdd0", "MEMORY"), 0);
        ASSERT_EQ(sys::mount("U0", "/SAFE_UPD", "UPDATE_FS"), 0);
        fs_set_logname("/appdrive", "/mdd0");
        create_sysvars<SV_SYSTEM>({
            {"f_level", level},
            {"f_state", state, SV_NO_STORE},
            {"current_julian", julian},
            {"f_long", long_list},
            {"f_site", site},
            {"f_titles", titles},
        });
        put("/frm_data/default.sfm", "f_level=8\r\n");
        forms_init();
        notify_init();
    }
};

TEST_F(forms, read_lines_and_skip_what_is_no_setting) {
    put("/a.sfm",
        "\xEF\xBB\xBF"
        "f_site=100%25+%2B%\r\n# f_level=9\r\nf_level=5\r\ncurrent_julian=77\r\nf_state\nnobody=1\n" +
            std::string(40000, 'x') + "=1\r\nf_level[0]=6\r\n");
    EXPECT_EQ(dfile("/mdd0/a.sfm"), 0);
    EXPECT_EQ(level, 6);
    EXPECT_EQ(julian, 0);
    EXPECT_EQ(site.get(), "100% +%");
    EXPECT_EQ(dfile("/mdd0/a.txt"), -2);
    EXPECT_EQ(dfile("/mdd0/missing.sfm"), -3);
    EXPECT_EQ(dfile_specific("/mdd0/a.sfm", "f_site"), 0);
}

TEST_F(forms, take_the_newer_form) {
    const std::string hole(600, '\0');
    const std::string trailer("\0\0\4\0\r\n=\r\0\x44\x70\x55", 12);
    struct {
        std::string saved;
        std::string master;
        int level;
    } const cases[] = {
        {"frm_write_time=1000\r\nf_level=1\r\n", "frm_write_time=87400\r\nf_level=2\r\n", 1},
        {"frm_write_time=1000\r\nf_level=1\r\n", "frm_write_time=87401\r\nf_level=2\r\n", 2},
        {"", "frm_write_time=5\r\nf_level=3\r\n", 3},
        {"frm_write_time=5\r\nf_level=4\r\n", "", 4},
        {"", "", 8}, // the default form
        {"frm_write_time=9\r\nf_level=5\r\nf_s" + hole + "=1\r\nf_other=1\r\n",
         "frm_write_time=9\r\nf_level=6\r\n", 6},
        {"frm_write_time=9\r\nf_level=5" + std::string(512, '\xFF'), "frm_write_time=9\r\nf_level=6\r\n", 6},
        {"\x8A\x01\xF0=1\r\nx=1\r\n", "frm_write_time=9\r\nf_level=6\r\n", 6}, // other data
        {"What to do:\r\nport=80\r\n", "frm_write_time=9\r\nf_level=6\r\n", 6},
        {"f_s=1\r\nf_level=7\r\nf_t" + hole + "=1\r\nf_level=66" + hole + "=1\r\nf_other=1\r\n", "",
         7}, // what is left
        {"frm_write_time=9\r\nf_level=5" + hole, "frm_write_time=9\r\nf_level=6\r\n", 5},
        {"frm_write_time=9\r\nf_level=5\r\n", "frm_write_time=99999\r\nf_level=6\r\n" + hole + trailer,
         6}, // a plain copy of a safe file
        {std::string("frm_write_time=9\r\nf_letter=\0\r\nf_level=5\r\n", 41), "", 5},
    };
    for (const auto& row : cases) {
        put(SAVED, row.saved);
        put(MASTER, row.master);
        read_sysvar_from_disk("f_level");
        EXPECT_EQ(level, row.level) << row.saved << row.master;
    }
}

TEST_F(forms, begin_with_the_default_form) {
    constexpr const char* DEFAULT = "/frm_data/default.sfm";
    config.default_settings = "f_level=3\r\nf_site=new here\r\n";
    {
        std::lock_guard guard(files_lock);
        files.erase(DEFAULT);
    }
    put(SAVED, "frm_write_time=5\r\nf_level=4\r\n"); // by a program that had no f_site
    put(MASTER, "");
    site.set("");
    ASSERT_EQ(read_sysvars_from_disk(), 0);
    EXPECT_EQ(content(DEFAULT), config.default_settings);
    EXPECT_EQ(level, 4);
    EXPECT_EQ(site.get(), "new here");
    put(DEFAULT, "f_level=8\r\n"); // somebody's own stays
    ASSERT_EQ(read_sysvars_from_disk(), 0);
    EXPECT_EQ(content(DEFAULT), "f_level=8\r\n");
}

TEST_F(forms, write_changes_soon_and_again_after_a_failure) {
    ASSERT_EQ(read_sysvars_from_disk(), 0);
    const std::vector<std::string> texts = {
        "the \"old\" gate", "a\r\nf_level=99", "x\",\"y", "\"", "100%22 +,\\ \x01 \xC3\xA4", " , "};
    for (size_t index = 0; index < texts.size(); ++index) {
        titles.set(texts[index], int(index));
    }
    for (size_t index = 0; index < long_list.size(); ++index) {
        long_list[index] = int32_t(100000 + index);
    }
    set_sysvar("f_level", "21");
    ASSERT_TRUE(wait_for(MASTER, "f_level=21\r\n"));
    const std::string text = content(MASTER);
    EXPECT_EQ(text.size(), 262144u);
    EXPECT_TRUE(text.starts_with("frm_write_time="));
    EXPECT_EQ(text.find("f_state"), std::string::npos);
    drive_full = true;
    set_sysvar("f_level", "22");
    OS_THREAD_SLEEP(80);
    drive_full = false;
    ASSERT_TRUE(wait_for(MASTER, "f_level=22\r\n"));

    level = 0;
    for (int index = 0; index < titles.count(); ++index) {
        titles.set("", index);
    }
    long_list[8999] = 0;
    ASSERT_EQ(read_sysvars_from_disk(), 0);
    EXPECT_EQ(level, 22);
    for (size_t index = 0; index < texts.size(); ++index) {
        EXPECT_EQ(titles.get(int(index)), texts[index]);
    }
    EXPECT_EQ(long_list[8999], 108999);
}

TEST_F(forms, keep_each_peripheral_unit_apart) {
    static std::atomic<int32_t> speed = 3;
    static std::atomic<int32_t> heat = 0;
    create_sysvars<SV_DOME>({
        {"f_speed", speed, SV_PERIPHERAL},
        {"f_heat", heat, SV_PERIPHERAL | SV_VOLATILE | SV_READ_ONLY},
    });
    peripheral_group_add(SV_DOME, [](int unit, const char* name, std::string& reply) {
        reply = std::string(name) + "=" + std::to_string(40 + unit);
        return 0;
    });
    put("/frm_data/peripheral/SV_DOME_def.sfm", "f_speed=5\r\nf_level=77\r\n");
    EXPECT_EQ(load_peripheral_settings(SV_DOME, 0), 0);
    EXPECT_EQ(speed, 5);
    EXPECT_NE(level, 77);
    set_sysvar("f_speed", "9");
    EXPECT_TRUE(wait_for("/frm_data/peripheral/SV_DOME_1.sfm", "f_speed=9\r\n"));
    EXPECT_EQ(load_peripheral_settings(SV_DOME, 1), 0);
    EXPECT_EQ(speed, 5);
    EXPECT_EQ(load_peripheral_settings(SV_DOME, 0), 0);
    EXPECT_EQ(speed, 9);
    std::string value;
    find_sysvar_value("f_heat", value);
    EXPECT_EQ(value, "40");
}

TEST_F(forms, are_gone_after_a_return_to_factory_settings) {
    delete_form_files();
    set_sysvar("f_level", "30");
    OS_THREAD_SLEEP(80);
    EXPECT_EQ(content(SAVED), "");
    EXPECT_EQ(content(MASTER), "");
}

} // namespace
