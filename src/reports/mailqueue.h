#pragma once

// Mails that wait for the server: in memory, and in files on the data drive for the case of a restart. One
// that could not be sent comes again after 1, 5, 15 and then every 30 minutes, for a day.

#include "os/task.h"
#include "reports/mail.h"
#include "reports/mailtext.h"

#include <atomic>
#include <deque>
#include <mutex>
#include <optional>

struct waiting_mail {
    mail_message message;
    bool is_test = false;
    std::vector<mail_person> people{}; // who hasn't got it; nobody: not tried yet
    int tries = 0;
    int file = 0; // its number; 0: none
    os_clock::time_point due{};
};

class mail_queue {
  public:
    void add(waiting_mail mail); // of a cause for which a mail waits already it is only counted there

    // The first one that is due: a test, then new ones, then those that have failed. The task that takes it
    // gives it back, or ends it.
    std::optional<waiting_mail> take();
    void give_back(waiting_mail mail);

    // The same for those whose camera has yet to show something
    std::optional<mail_message> without_picture();
    void add_picture(const std::string& message_id, const std::string& path); // "": there is none
    soon_task::duration pause_for_pictures();

    static void end(const waiting_mail& mail);

    soon_task::duration pause(); // until the next one is due
    void clear();                // a new owner has nothing to do with them

  private:
    void load();
    void keep(waiting_mail& mail);
    soon_task::duration pause_for(bool pictures);
    std::deque<waiting_mail>::iterator find_same(const waiting_mail& mail);

    std::mutex lock; // for these
    std::deque<waiting_mail> waiting;
    std::atomic<int> last_file = 0;
    std::atomic<bool> loaded = false;
};
