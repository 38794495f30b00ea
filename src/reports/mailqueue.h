#pragma once

// Mails that wait for their picture and for the server, also over a restart. One that could not be sent comes
// again after 1, 5, 15 and then every 30 minutes, for a day, and within a minute when there is more to tell.

#include "reports/mail.h"
#include "reports/mailtext.h"
#include "reports/unsent.h"

#include <deque>
#include <functional>
#include <mutex>
#include <optional>

enum class mail_step { picture, sending }; // what a mail waits for

struct waiting_mail {
    mail_message message;
    bool is_test = false;
    std::vector<mail_person> people{}; // who hasn't got it; nobody: not tried yet
    int tries = 0;
    os_clock::time_point due{};
    bool is_taken = false;

    mail_step step() const { return message.camera > 0 ? mail_step::picture : mail_step::sending; }
};

class mail_queue {
  public:
    void start(std::function<void()> wake); // which is called once what the last run has left is here

    void add(waiting_mail mail); // of a cause for which a mail waits already it is only counted there

    // The first one that is due: a test, then new ones, then those that have failed. A restart still finds
    // it, until the task that took it ends it. That task may also give it back, or put it off when it failed.
    std::optional<waiting_mail> take(mail_step step);
    void give_back(waiting_mail mail);
    void put_off(waiting_mail mail);
    void end(const waiting_mail& mail);

    soon_task::duration pause(mail_step step); // until the next one is due

    // The unit has just started. After a power cut its way to the server may take longer: failures don't
    // count.
    bool is_early() const;

  private:
    using mails = std::deque<waiting_mail>;

    unsent_texts::texts as_texts();
    void add_left(const unsent_texts::texts& texts);
    void forget();
    void change(const std::function<void(mails& gone)>& work);

    // With the lock held
    mails::iterator find(const waiting_mail& mail);
    void join(const std::string& cause, mails& gone);

    std::mutex lock; // for what waits
    mails waiting;
    unsent_texts unsent;
    os_clock::time_point started;
};
