#pragma once

// A program of the host that does a part of the unit's work, such as its DHCP client. It ends with the unit
// at the latest, whatever becomes of that, and sees nothing of the unit's files and signals.

#include <string>
#include <sys/types.h>
#include <vector>

struct program_order {
    std::vector<std::string> words;       // the program's path or name, and its arguments
    std::vector<std::string> environment; // "NAME=value", beside what the unit itself was given
    int input = -1;      // a socket or file that becomes its standard input; the caller keeps his own
    bool prints = false; // read() gives what it writes to its standard output
};

class host_program {
  public:
    host_program() = default;
    host_program(const host_program&) = delete;
    host_program& operator=(const host_program&) = delete;
    ~host_program() { end(); }

    bool start(const program_order& order, std::string& problem); // the problem is the end of a sentence
    bool runs();
    void wait(); // until it has ended by itself

    // What it has printed, at least one byte; 0 when it prints no more, -1 when nothing came in time.
    ssize_t read(void* buffer, size_t size, int timeout_ms);

    void signal(int number);
    void end(int patience_ms = 2000); // asks it to; after this time it is not asked any more

  private:
    pid_t process = -1;
    int output = -1;
};
