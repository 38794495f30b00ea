#include "net/tls.h"

#include "net/socket.h"
#include "os/log.h"

#include <algorithm>
#include <chrono>
#include <openssl/bio.h>
#include <openssl/bn.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

namespace {

constexpr long CERTIFICATE_DAYS = 3650;

template <auto FREE> struct freed_by {
    template <class T> void operator()(T* object) const { FREE(object); }
};
using bio_pointer = std::unique_ptr<BIO, freed_by<BIO_free_all>>;
using key_pointer = std::unique_ptr<EVP_PKEY, freed_by<EVP_PKEY_free>>;
using key_context_pointer = std::unique_ptr<EVP_PKEY_CTX, freed_by<EVP_PKEY_CTX_free>>;
using certificate_pointer = std::unique_ptr<X509, freed_by<X509_free>>;

SSL* library(void* session) {
    return static_cast<SSL*>(session);
}

// The library's own transport would raise a signal when a peer has left, and it could not tell the two
// directions of waiting apart from a socket that others wait on.
int transport_write(BIO* transport, const char* data, int size) {
    BIO_clear_retry_flags(transport);
    const std::string_view piece(data, size_t(size));
    const ssize_t sent = host_socket_send(int(intptr_t(BIO_get_data(transport))), {&piece, 1});
    if (sent < 0 && host_socket_cause() == socket_cause::again) {
        BIO_set_retry_write(transport);
    }
    return int(sent);
}

int transport_read(BIO* transport, char* buffer, int size) {
    BIO_clear_retry_flags(transport);
    const ssize_t received =
        host_socket_receive(int(intptr_t(BIO_get_data(transport))), buffer, size_t(size));
    if (received < 0 && host_socket_cause() == socket_cause::again) {
        BIO_set_retry_read(transport);
    }
    return int(received);
}

long transport_control(BIO*, int command, long, void*) {
    return command == BIO_CTRL_FLUSH;
}

BIO* new_transport(int socket) {
    static BIO_METHOD* const method = [] {
        BIO_METHOD* made = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "connection");
        BIO_meth_set_write(made, transport_write);
        BIO_meth_set_read(made, transport_read);
        BIO_meth_set_ctrl(made, transport_control);
        return made;
    }();
    BIO* transport = BIO_new(method);
    BIO_set_data(transport, reinterpret_cast<void*>(intptr_t(socket)));
    BIO_set_init(transport, 1);
    return transport;
}

bio_pointer text_source(const std::string& text) {
    return bio_pointer(BIO_new_mem_buf(text.data(), int(text.size())));
}

std::string text_of(BIO* memory) {
    char* data = nullptr;
    const long size = BIO_get_mem_data(memory, &data);
    return {data, size_t(size)};
}

int copy_pass_phrase(char* buffer, int size, int, void* phrase) {
    const std::string& text = *static_cast<const std::string*>(phrase);
    return int(text.size()) < size ? int(text.copy(buffer, text.size())) : 0;
}

bool use_certificate(SSL_CTX* context, const std::string& text) {
    const bio_pointer source = text_source(text);
    const certificate_pointer own(PEM_read_bio_X509_AUX(source.get(), nullptr, nullptr, nullptr));
    if (!own || SSL_CTX_use_certificate(context, own.get()) != 1) {
        return false;
    }
    while (X509* issuer = PEM_read_bio_X509(source.get(), nullptr, nullptr, nullptr)) {
        SSL_CTX_add0_chain_cert(context, issuer);
    }
    ERR_clear_error(); // the end of the text counts as one
    return true;
}

bool use_key(SSL_CTX* context, const std::string& text, std::string phrase) {
    const key_pointer key(
        PEM_read_bio_PrivateKey(text_source(text).get(), nullptr, copy_pass_phrase, &phrase));
    return key && SSL_CTX_use_PrivateKey(context, key.get()) == 1;
}

bool use_parameters(SSL_CTX* context, const std::string& text) {
    EVP_PKEY* parameters = PEM_read_bio_Parameters(text_source(text).get(), nullptr);
    if (parameters && SSL_CTX_set0_tmp_dh_pkey(context, parameters) == 1) {
        return true;
    }
    EVP_PKEY_free(parameters);
    return false;
}

void add_extension(X509* certificate, int kind, const std::string& value) {
    X509V3_CTX context;
    X509V3_set_ctx_nodb(&context);
    X509V3_set_ctx(&context, certificate, certificate, nullptr, nullptr, 0);
    if (X509_EXTENSION* extension = X509V3_EXT_conf_nid(nullptr, &context, kind, value.c_str())) {
        X509_add_ext(certificate, extension, -1);
        X509_EXTENSION_free(extension);
    }
}

} // namespace

std::mutex& handshakes = *new std::mutex;

std::shared_ptr<tls_identity> tls_identity::load(const std::string& certificate_and_key,
                                                 const std::string& parameters,
                                                 const std::string& pass_phrase, std::string& problem) {
    std::shared_ptr<tls_identity> identity(new tls_identity);
    SSL_CTX* context = SSL_CTX_new(TLS_server_method());
    identity->library_context = context;
    SSL_CTX_set_min_proto_version(context, TLS1_2_VERSION);
    SSL_CTX_set_options(context, SSL_OP_CIPHER_SERVER_PREFERENCE | SSL_OP_NO_RENEGOTIATION);
    SSL_CTX_set_mode(context, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER |
                                  SSL_MODE_RELEASE_BUFFERS);
    SSL_CTX_set_session_cache_mode(context, SSL_SESS_CACHE_OFF); // tickets let browsers come back quickly
    SSL_CTX_set_num_tickets(context, 1);
    if (!use_certificate(context, certificate_and_key)) {
        problem = "certificate";
    } else if (!use_key(context, certificate_and_key, pass_phrase)) {
        problem = "key";
    } else if (!use_parameters(context, parameters)) {
        problem = "DH";
    } else {
        return identity;
    }
    return nullptr;
}

std::shared_ptr<tls_identity> tls_identity::nobody() {
    std::shared_ptr<tls_identity> identity(new tls_identity);
    SSL_CTX* context = SSL_CTX_new(TLS_client_method());
    identity->library_context = context;
    SSL_CTX_set_min_proto_version(context, TLS1_2_VERSION);
    SSL_CTX_set_mode(context, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
    SSL_CTX_set_default_verify_paths(context); // those that the machine trusts
    return identity;
}

tls_identity::~tls_identity() {
    SSL_CTX_free(static_cast<SSL_CTX*>(library_context));
}

std::string tls_make_certificate(const std::string& host_name) {
    const key_pointer key(EVP_EC_gen("P-256"));
    const certificate_pointer certificate(X509_new());
    X509_set_version(certificate.get(), X509_VERSION_3);
    uint8_t serial[16];
    RAND_bytes(serial, sizeof serial);
    serial[0] &= 0x7F;
    BIGNUM* number = BN_bin2bn(serial, sizeof serial, nullptr);
    BN_to_ASN1_INTEGER(number, X509_get_serialNumber(certificate.get()));
    BN_free(number);
    X509_gmtime_adj(X509_getm_notBefore(certificate.get()), -86400);
    X509_time_adj_ex(X509_getm_notAfter(certificate.get()), CERTIFICATE_DAYS, 0, nullptr);
    X509_set_pubkey(certificate.get(), key.get());
    X509_NAME* name = X509_get_subject_name(certificate.get());
    X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_UTF8, reinterpret_cast<const uint8_t*>(host_name.data()),
                               int(host_name.size()), -1, 0);
    X509_set_issuer_name(certificate.get(), name);
    add_extension(certificate.get(), NID_basic_constraints, "critical,CA:FALSE");
    add_extension(certificate.get(), NID_ext_key_usage, "serverAuth");
    add_extension(certificate.get(), NID_subject_alt_name,
                  "DNS:" + host_name + ",DNS:localhost,IP:127.0.0.1");
    X509_sign(certificate.get(), key.get(), EVP_sha256());

    const bio_pointer output(BIO_new(BIO_s_mem()));
    PEM_write_bio_X509(output.get(), certificate.get());
    PEM_write_bio_PrivateKey(output.get(), key.get(), nullptr, nullptr, 0, nullptr, nullptr);
    return text_of(output.get());
}

std::string tls_standard_group() {
    const key_context_pointer context(EVP_PKEY_CTX_new_from_name(nullptr, "DH", nullptr));
    EVP_PKEY* made = nullptr;
    EVP_PKEY_paramgen_init(context.get());
    EVP_PKEY_CTX_set_group_name(context.get(), "ffdhe2048");
    EVP_PKEY_paramgen(context.get(), &made);
    const key_pointer group(made);
    const bio_pointer output(BIO_new(BIO_s_mem()));
    PEM_write_bio_Parameters(output.get(), group.get());
    return text_of(output.get());
}

tls_session::tls_session(int connected, std::shared_ptr<tls_identity> shown)
    : library_session(SSL_new(static_cast<SSL_CTX*>(shown->context()))), socket(connected),
      identity(std::move(shown)) {
    BIO* transport = new_transport(socket);
    SSL_set_bio(library(library_session), transport, transport);
    SSL_set_accept_state(library(library_session));
}

tls_session::~tls_session() {
    SSL_free(library(library_session));
}

ssize_t tls_session::result(int returned, uint32_t& wanted) {
    wanted = 0;
    if (returned > 0) {
        return returned;
    }
    switch (SSL_get_error(library(library_session), returned)) {
    case SSL_ERROR_WANT_READ:
        wanted = SOCKET_READ;
        return -1;
    case SSL_ERROR_WANT_WRITE:
        wanted = SOCKET_WRITE;
        return -1;
    case SSL_ERROR_ZERO_RETURN:
        return 0;
    default:
        ERR_clear_error();
        return -1;
    }
}

void tls_session::be_client_of(const std::string& server) {
    SSL* session = library(library_session);
    SSL_set_connect_state(session);
    if (X509_VERIFY_PARAM_set1_ip_asc(SSL_get0_param(session), server.c_str()) != 1) {
        SSL_set1_host(session, server.c_str());
        SSL_set_tlsext_host_name(session, server.c_str());
    }
    ERR_clear_error();
}

std::string tls_session::doubt() {
    const long result = SSL_get_verify_result(library(library_session));
    return result == X509_V_OK ? "" : X509_verify_cert_error_string(result);
}

bool tls_session::handshake(int timeout_ms) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(timeout_ms);
    uint32_t wanted = 0;
    while (true) {
        if (std::lock_guard guard(handshakes); result(SSL_do_handshake(library(library_session)), wanted) > 0) {
            return true;
        }
        const auto left =
            std::chrono::ceil<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
        if (wanted == 0 || left.count() <= 0 || socket_wait(socket, wanted, int(left.count())) <= 0) {
            return false;
        }
    }
}

ssize_t tls_session::send(std::string_view data, uint32_t& wanted) {
    std::lock_guard guard(lock);
    return result(
        SSL_write(library(library_session), data.data(), int(std::min(data.size(), size_t(1) << 30))),
        wanted);
}

ssize_t tls_session::receive(void* buffer, size_t size, uint32_t& wanted) {
    std::lock_guard guard(lock);
    return result(SSL_read(library(library_session), buffer, int(std::min(size, size_t(1) << 30))), wanted);
}

bool tls_session::buffered() {
    std::lock_guard guard(lock);
    return SSL_pending(library(library_session)) > 0;
}

void tls_session::close() {
    std::lock_guard guard(lock);
    SSL_shutdown(library(library_session));
    ERR_clear_error();
}
