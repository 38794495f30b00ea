#include "unit/eeprom.h"

#include "../data_folder.h"

#include <csignal>
#include <fstream>
#include <random>
#include <sys/wait.h>

namespace {

class BootRecords : public DataFolder {
  protected:
    BootRecords() { open_memories(); }

    // What a unit that starts now reads. The records live as long as a process.
    std::string name_after_restart() {
        int channel[2];
        EXPECT_EQ(pipe(channel), 0);
        const pid_t child = fork();
        if (child == 0) {
            boot_data boot;
            const int result = eeprom_get_boot_data(&boot);
            const std::string name = result == 0 ? field_text(boot.site_id) : "defaults";
            _exit(write(channel[1], name.data(), name.size()) < 0);
        }
        char text[64];
        close(channel[1]);
        const ssize_t length = read(channel[0], text, sizeof text);
        close(channel[0]);
        waitpid(child, nullptr, 0);
        return {text, size_t(std::max<ssize_t>(length, 0))};
    }

    static void save_name(const std::string& name) {
        boot_data boot;
        eeprom_get_boot_data(&boot);
        set_field(boot.site_id, name);
        if (eeprom_save_boot_data(&boot) != 0) {
            _exit(1);
        }
    }

    void in_new_process(const std::function<void()>& work) {
        const pid_t child = fork();
        if (child == 0) {
            work();
            _exit(0);
        }
        int status = 0;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
    }

    void damage(const std::string& partition) {
        std::fstream file(options.data + "/flash/" + partition, std::ios::in | std::ios::out);
        file.seekp(3000).put('x');
    }
};

TEST_F(BootRecords, SavesAlternateBetweenTheCopies) {
    EXPECT_EQ(name_after_restart(), "defaults");
    in_new_process([] {
        save_name("first");
        save_name("second");
    });
    EXPECT_EQ(name_after_restart(), "second");
    damage("calibration2"); // the later one
    EXPECT_EQ(name_after_restart(), "first");
    EXPECT_TRUE(std::filesystem::exists(options.data + "/flash/calibration2.damaged"));
    damage("calibration");
    EXPECT_EQ(name_after_restart(), "defaults");
}

TEST_F(BootRecords, UnchangedRecordIsNotWritten) {
    in_new_process([] {
        save_name("name");
        boot_data boot;
        eeprom_get_boot_data(&boot);
        _exit(eeprom_save_boot_data(&boot) != 1);
    });
}

TEST_F(BootRecords, ResetLeavesNeitherCopy) {
    in_new_process([] {
        save_name("first");
        save_name("second");
        _exit(eeprom_reset_device());
    });
    EXPECT_EQ(name_after_restart(), "defaults");
}

// Set KILLS for more than the usual rounds.
TEST_F(BootRecords, AKillDuringSavesLeavesTheLastOrLastButOne) {
    in_new_process([] { save_name("0"); });
    const char* wanted = getenv("KILLS");
    const int rounds = wanted ? atoi(wanted) : 20;
    std::mt19937 random(1);
    int last = 0;
    for (int round = 0; round < rounds; ++round) {
        int channel[2];
        ASSERT_EQ(pipe(channel), 0);
        const pid_t child = fork();
        if (child == 0) {
            for (int number = last + 1;; ++number) {
                save_name(std::to_string(number));
                if (write(channel[1], &number, sizeof number) < 0) {
                    _exit(1);
                }
            }
        }
        close(channel[1]);
        usleep(random() % 20000);
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
        for (int number; read(channel[0], &number, sizeof number) == sizeof number;) {
            last = number;
        }
        close(channel[0]);
        const int found = std::atoi(name_after_restart().c_str());
        ASSERT_TRUE(found == last || found == last + 1) << found << " after " << last;
        last = found;
    }
}

} // namespace
