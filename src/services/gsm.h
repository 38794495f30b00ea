#pragma once

// Text messages through a GSM modem on a serial port (3GPP TS 27.005, text mode).

#include <string>
#include <vector>

struct gsm_signal {
    std::string level;  // "-51 dBm"
    std::string errors; // "<0.2%"
};

struct gsm_message {
    int location = -1; // in the modem's memory
    std::vector<std::string> lines;
};

class gsm_modem {
  public:
    explicit gsm_modem(int open_port) : port(open_port) {}

    bool find(); // somebody answers, and is set up as a modem

    // Without the PIN it asks for no service: three wrong ones lock the card, so that each is tried once.
    enum class service { ready, pin_refused, not_ready };
    service set_up(const std::string& pin, const std::string& service_centre);

    // "unconfirmed": it has the message, but hasn't told what became of it.
    enum class sending { sent, unconfirmed, refused };
    sending send(const std::string& number, const std::string& text, std::string& response);

    bool read_messages(std::vector<gsm_message>& messages); // false: it refuses to list them
    bool remove(int location);
    bool read_signal(gsm_signal& signal);

  private:
    enum class ending { ok, error, silence };
    ending ask(const std::string& command, std::vector<std::string>& lines, int patience_ms = 10000);
    std::string ask_value(const std::string& name, const char* question);
    bool tell(const std::string& command);
    service enter_pin(const std::string& pin);
    bool choose_centre(const std::string& centre);
    bool wait_for_prompt();

    int port;
};
