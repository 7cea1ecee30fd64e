/*
 * Lets OpenSSL talk through the firmware's sockets, by a BIO type whose callbacks end in tfSend(),
 * tfRecv() and tfClose(). These go through in_firmware(), as the library may run in an outside
 * call or on a kernel thread. A socket that would wait becomes a retry flag, which SSL_get_error()
 * shows as SSL_ERROR_WANT_READ or SSL_ERROR_WANT_WRITE.
 */
#include "ports/openssl/openssl_port.h"

#include <string>

#include <openssl/err.h>
#include <openssl/rand.h>
#include <openssl/ssl.h>

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "kits/kernel/outside.h"
#include "kits/tcpip/sockets.h"

namespace {

// The BIO's data pointer holds the socket's number itself, not an address.
int socket_of(BIO *stream)
{
    return static_cast<int>(reinterpret_cast<std::intptr_t>(BIO_get_data(stream)));
}

// The library may be running in an outside call, where the firmware can't be used.
void in_firmware(const std::function<void()> &call)
{
    if (is_outside())
        step_inside(call);
    else
        call();
}

bool would_wait(BIO *stream, int result)
{
    return result < 0 && tfGetSocketError(socket_of(stream)) == TM_EWOULDBLOCK;
}

int write_socket(BIO *stream, const char *data, int length)
{
    // A flag left from an earlier call would make a real error look like a wait.
    BIO_clear_retry_flags(stream);
    int sent = -1;
    in_firmware([&] {
        sent = tfSend(socket_of(stream), data, length);
        if (would_wait(stream, sent))
            BIO_set_retry_write(stream);
    });
    return sent;
}

int read_socket(BIO *stream, char *buffer, int length)
{
    BIO_clear_retry_flags(stream);
    int received = -1;
    in_firmware([&] {
        received = tfRecv(socket_of(stream), buffer, length);
        if (would_wait(stream, received))
            BIO_set_retry_read(stream);
    });
    // Lets BIO_CTRL_EOF below tell a closed connection from an error.
    if (received == 0)
        BIO_set_flags(stream, BIO_FLAGS_IN_EOF);
    return received;
}

long control_socket(BIO *stream, int command, long, void *)
{
    switch (command) {
    // Nothing is buffered here, but a flush that failed would make the handshake fail.
    case BIO_CTRL_FLUSH:
        return 1;
    case BIO_CTRL_EOF:
        return BIO_test_flags(stream, BIO_FLAGS_IN_EOF) != 0;
    default:
        return 0;
    }
}

int close_socket(BIO *stream)
{
    if (BIO_get_shutdown(stream))
        in_firmware([&] { tfClose(socket_of(stream)); });
    return 1;
}

const BIO_METHOD *socket_method()
{
    // Made once, in the first call, and shared by all streams.
    static const BIO_METHOD *const method = [] {
        BIO_METHOD *made = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "tcpip socket");
        BIO_meth_set_write(made, write_socket);
        BIO_meth_set_read(made, read_socket);
        BIO_meth_set_ctrl(made, control_socket);
        BIO_meth_set_destroy(made, close_socket);
        return made;
    }();
    return method;
}

}  // namespace

void openssl_port_init()
{
    // Don't load the host's OpenSSL configuration.
    int started = OPENSSL_init_ssl(OPENSSL_INIT_NO_LOAD_CONFIG | OPENSSL_INIT_NO_ATEXIT, nullptr);
    DBG_ASSERT(started);
    // It takes its seed from the host's secure source.
    int seeded = RAND_status();
    DBG_ASSERT(seeded);
}

BIO *openssl_port_socket(int socket, bool owned)
{
    BIO *stream = BIO_new(socket_method());
    if (!stream)
        return nullptr;
    BIO_set_data(stream, reinterpret_cast<void *>(static_cast<std::intptr_t>(socket)));
    BIO_set_shutdown(stream, owned);
    // Until this is set, BIO_read() and BIO_write() refuse the stream.
    BIO_set_init(stream, 1);
    return stream;
}

void openssl_port_print_errors()
{
    std::string text;
    auto append = [](const char *line, std::size_t length, void *all) {
        static_cast<std::string *>(all)->append(line, length);
        return 1;
    };
    // The queue belongs to the host thread, so it is read here, before in_firmware() may change
    // threads.
    ERR_print_errors_cb(append, &text);
    in_firmware([&] { dbg_printf("%s", text.c_str()); });
}
