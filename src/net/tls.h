#pragma once

// TLS over a connection, as its server or its client. Transfers never wait, so that tasks and the push
// writers can share them.

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <sys/types.h>

// Held while keys are computed for a newcomer, also by SSH: a flood of them leaves the processor to recording.
extern std::mutex& handshakes;

// What a server shows its clients: a certificate with its key, and a Diffie-Hellman group for older ones.
class tls_identity {
  public:
    // Both texts are PEM. Null, with the reason, when one of them can't be used.
    static std::shared_ptr<tls_identity> load(const std::string& certificate_and_key,
                                              const std::string& parameters, const std::string& pass_phrase,
                                              std::string& problem);
    static std::shared_ptr<tls_identity> nobody(); // for a client, who shows none
    ~tls_identity();
    void* context() const { return library_context; }

  private:
    tls_identity() = default;
    void* library_context = nullptr;
};

// A fresh P-256 key with a certificate that it signs itself, and the group ffdhe2048 of RFC 7919, as PEM.
std::string tls_make_certificate(const std::string& host_name);
std::string tls_standard_group();

class tls_session {
  public:
    tls_session(int socket, std::shared_ptr<tls_identity> identity);
    ~tls_session();
    tls_session(const tls_session&) = delete;
    tls_session& operator=(const tls_session&) = delete;

    // Before the handshake: this side is the client, and asks for this name.
    void be_client_of(const std::string& server);
    bool handshake(int timeout_ms);

    // Why a server's certificate doesn't prove that it is the one that was asked for; empty when it does.
    std::string doubt();

    // Bytes transferred; 0 when the peer has closed; -1 when the socket must be ready for wanted first, or
    // with wanted 0 when the connection is broken.
    ssize_t send(std::string_view data, uint32_t& wanted);
    ssize_t receive(void* buffer, size_t size, uint32_t& wanted);
    bool buffered(); // decrypted data wait to be read
    void close();    // tells the peer that all has been sent

  private:
    ssize_t result(int returned, uint32_t& wanted);

    std::mutex lock;
    void* library_session;
    int socket;
    std::shared_ptr<tls_identity> identity;
};
