// tls_transport.cpp: the library works on two memory buffers, and this file moves their bytes to
// and from the socket. So no library call ever waits, each runs to its end without a change of
// thread, and a connection needs no outside call.
#include "common/network/http/tls/tls_transport.h"

#include <openssl/err.h>

#include "common/network/http/log.h"
#include "common/network/http/socket_transport.h"
#include "common/network/http/timing.h"
#include "common/network/http/tls/certificate_manager.h"
#include "common/network/http/tls/openssl_owner.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::size_t record_size = 16 * 1024;
constexpr char handshake_record = 0x16;  // the first byte from every TLS client

class tls_transport final : public transport {
public:
    tls_transport(socket_transport &socket, openssl_owner<SSL> session)
        : socket_{socket}, session_{std::move(session)}
    {
        tx_mutex_create(send_lock_, "http tls", true);
    }
    ~tls_transport() override { tx_mutex_delete(send_lock_); }

    bool shake_hands(std::string_view first_bytes);

    host_wait &host() override { return socket_.host(); }
    int receive(std::span<char> buffer, std::uint32_t timeout_ticks) override;
    bool send(std::string_view data) override;
    void finish() override;
    socket_transport *socket() override { return &socket_; }
    bool is_secure() const override { return true; }

private:
    template <typename Call>
    int drive(const http_deadline &deadline, Call call);
    bool flush();

    socket_transport &socket_;
    openssl_owner<SSL> session_;
    tx_mutex send_lock_;  // keeps the records in order: receiving sends some too
};

// Sends what the library has written.
bool tls_transport::flush()
{
    BIO *output = SSL_get_wbio(session_.get());
    if (BIO_pending(output) == 0)
        return true;
    mutex_guard guard{send_lock_};
    char bytes[record_size + 256];  // some more for what encryption adds
    for (;;) {
        int length = BIO_read(output, bytes, sizeof bytes);
        if (length <= 0)
            return true;
        if (!socket_.send({bytes, static_cast<std::size_t>(length)}))
            return false;
    }
}

// Repeats the call while it asks for input. Returns its positive result, `timed_out` or `ended`.
template <typename Call>
int tls_transport::drive(const http_deadline &deadline, Call call)
{
    for (;;) {
        ERR_clear_error();
        int result = call(session_.get());
        int error = SSL_get_error(session_.get(), result);
        const char *reason = ERR_reason_error_string(ERR_peek_error());
        if (error == SSL_ERROR_SSL)
            HTTP_LOG(LOG_INFO, "TLS: %s\n", reason ? reason : "failed");
        if (!flush() || (result <= 0 && error != SSL_ERROR_WANT_READ))
            return ended;
        if (result > 0)
            return result;

        char bytes[record_size];
        int length = socket_.receive(bytes, deadline.left());
        if (length <= 0)
            return length;
        BIO_write(SSL_get_rbio(session_.get()), bytes, length);
    }
}

bool tls_transport::shake_hands(std::string_view first_bytes)
{
    BIO *input = BIO_new(BIO_s_mem());
    BIO *output = BIO_new(BIO_s_mem());
    SSL_set_bio(session_.get(), input, output);
    if (!input || !output)
        return false;
    BIO_write(input, first_bytes.data(), static_cast<int>(first_bytes.size()));
    return drive(http_deadline{host().ticks_left()}, SSL_accept) > 0;
}

int tls_transport::receive(std::span<char> buffer, std::uint32_t timeout_ticks)
{
    return drive(http_deadline{timeout_ticks}, [=](SSL *session) {
        return SSL_read(session, buffer.data(), static_cast<int>(buffer.size()));
    });
}

bool tls_transport::send(std::string_view data)
{
    while (!data.empty()) {
        std::string_view record = data.substr(0, record_size);
        ERR_clear_error();
        if (SSL_write(session_.get(), record.data(), static_cast<int>(record.size())) <= 0 ||
            !flush())
            return false;
        data.remove_prefix(record.size());
    }
    return true;
}

void tls_transport::finish()
{
    SSL_shutdown(session_.get());
    flush();
    socket_.finish();
}

}  // namespace

// The first byte is read apart, so that no session is made for a client that is silent or doesn't
// speak TLS.
std::unique_ptr<transport> tls_accept(socket_transport &socket)
{
    char first_byte;
    if (socket.receive({&first_byte, 1}, socket.host().ticks_left()) > 0 &&
        first_byte == handshake_record) {
        if (openssl_owner<SSL> session{cert_mgr_new_session()}) {
            auto connection = std::make_unique<tls_transport>(socket, std::move(session));
            if (connection->shake_hands({&first_byte, 1}))
                return connection;
        }
    }
    socket.finish();
    return nullptr;
}
