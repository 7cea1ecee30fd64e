#include "ports/openssl/openssl_port.h"

#include <cstdio>
#include <string>
#include <unistd.h>

#include <openssl/pem.h>
#include <openssl/ssl.h>

#include "common/base/debug/console_test.h"
#include "kits/kernel/outside.h"
#include "kits/tcpip/host_sockets.h"

using testing::HasSubstr;

namespace {

// Runs a shell command and returns all that it printed.
std::string run_on_host(const std::string &command)
{
    std::string output;
    outside_call([&] {
        FILE *pipe = popen(command.c_str(), "r");
        char piece[256];
        while (std::size_t length = std::fread(piece, 1, sizeof piece, pipe))
            output.append(piece, length);
        pclose(pipe);
    });
    return output;
}

}  // namespace

// A TLS server with a certificate of its own making.
class TlsPort : public console_test {
public:
    void SetUp() override
    {
        console_test::SetUp();
        openssl_port_init();
        make_certificate();

        address.sin_addr = tfInetAddr("127.0.0.1");
        listener = tfSocket(TM_AF_INET, TM_SOCK_STREAM, TM_IP_PROTOTCP);
        tfBind(listener, &address);
        tfListen(listener, 1);
        ASSERT_EQ(tfGetSockName(listener, &address), 0);
    }

    void TearDown() override { unlink(certificate_file.c_str()); }

    void make_certificate()
    {
        EVP_PKEY *key = EVP_EC_gen("P-256");
        X509 *certificate = X509_new();
        X509_gmtime_adj(X509_getm_notBefore(certificate), 0);
        X509_gmtime_adj(X509_getm_notAfter(certificate), 3600);
        X509_set_pubkey(certificate, key);
        X509_NAME *name = X509_get_subject_name(certificate);
        X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC,
                                   reinterpret_cast<const unsigned char *>("printer"), -1, -1, 0);
        X509_set_issuer_name(certificate, name);
        ASSERT_NE(X509_sign(certificate, key, EVP_sha256()), 0);
        context = SSL_CTX_new(TLS_server_method());
        ASSERT_EQ(SSL_CTX_use_certificate(context, certificate), 1);
        ASSERT_EQ(SSL_CTX_use_PrivateKey(context, key), 1);
        FILE *file = std::fopen(certificate_file.c_str(), "w");
        PEM_write_X509(file, certificate);
        std::fclose(file);
    }

    // A session with whoever connects next.
    SSL *accept_peer()
    {
        connection = tfAccept(listener, nullptr);
        SSL *session = SSL_new(context);
        BIO *stream = openssl_port_socket(connection, true);
        SSL_set_bio(session, stream, stream);
        return session;
    }

    std::string certificate_file =
        testing::TempDir() + "tls_port_" + std::to_string(getpid()) + ".pem";
    SSL_CTX *context = nullptr;
    tm_sockaddr_in address;
    int listener = -1;
    int connection = -1;
};

TEST_F(TlsPort, serves_an_ordinary_client)
{
    auto serve = [](std::uintptr_t fixture) {
        SSL *session = reinterpret_cast<TlsPort *>(fixture)->accept_peer();
        outside_call([&] {
            char text[64];
            if (SSL_accept(session) != 1)
                return;
            int length = SSL_read(session, text, sizeof text);
            SSL_write(session, "You said ", 9);
            SSL_write(session, text, length);
            SSL_shutdown(session);
            SSL_free(session);
        });
    };
    tx_thread server;
    tx_thread_create(server, "server", serve, reinterpret_cast<std::uintptr_t>(this), 0, 10, 10, 0,
                     true);
    std::string port = std::to_string(__builtin_bswap16(address.sin_port));
    EXPECT_THAT(run_on_host("echo hello | openssl s_client -quiet -verify_return_error -CAfile " +
                            certificate_file + " -connect 127.0.0.1:" + port + " 2>&1"),
                HasSubstr("You said hello\n"));
}

TEST_F(TlsPort, tells_on_the_console_what_went_wrong)
{
    int client = tfSocket(TM_AF_INET, TM_SOCK_STREAM, TM_IP_PROTOTCP);
    ASSERT_EQ(tfConnect(client, &address), 0);
    SSL *session = accept_peer();

    int on = 1;
    tfIoctl(connection, TM_FIONBIO, &on);
    int result = SSL_accept(session);
    EXPECT_EQ(SSL_get_error(session, result), SSL_ERROR_WANT_READ);

    int off = 0;
    tfIoctl(connection, TM_FIONBIO, &off);
    tfSend(client, "GET / HTTP/1.1\r\n\r\n", 18);
    outside_call([&] {
        EXPECT_LT(SSL_accept(session), 1);
        openssl_port_print_errors();
    });
    EXPECT_THAT(shown(), HasSubstr("http request"));

    SSL_free(session);
    char byte;
    while (tfRecv(client, &byte, 1) > 0) {
    }
    EXPECT_EQ(tfSend(connection, "x", 1), -1) << "the socket is still open";
}
