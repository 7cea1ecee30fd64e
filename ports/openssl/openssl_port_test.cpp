/*
 * Tests the socket stream with both ends of a TLS connection on the stack's loopback. The fixture
 * makes a key and a certificate for the server, and has the client's context trust it. One test
 * exchanges text, with the server in an outside call and the client on the test's own thread, so
 * that the stream is used from both. The other sends plain HTTP to check the retry flag, the
 * printed error and the closing of an owned socket.
 */
#include "ports/openssl/openssl_port.h"

#include <string>

#include <openssl/ssl.h>

#include "common/base/debug/console_fixture.h"
#include "kits/kernel/outside.h"
#include "testing/loopback.h"

using testing::HasSubstr;

// A TLS server with a certificate of its own making.
class TlsPort : public console_test {
public:
    void SetUp() override
    {
        console_test::SetUp();
        openssl_port_init();
        make_certificate();

        start_loopback();
        listener = test_socket::listen(0);
    }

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
        // Issuer and subject are the same: the certificate is signed with its own key, and the
        // client accepts it only because its store gets it below.
        X509_set_issuer_name(certificate, name);
        ASSERT_NE(X509_sign(certificate, key, EVP_sha256()), 0);
        context = SSL_CTX_new(TLS_server_method());
        ASSERT_EQ(SSL_CTX_use_certificate(context, certificate), 1);
        ASSERT_EQ(SSL_CTX_use_PrivateKey(context, key), 1);
        X509_STORE_add_cert(SSL_CTX_get_cert_store(client_context), certificate);
    }

    // A session with whoever connects next.
    SSL *accept_peer()
    {
        connection = tfAccept(listener.number(), nullptr);
        SSL *session = SSL_new(context);
        BIO *stream = openssl_port_socket(connection, true);
        // One stream serves both directions. The session owns it from here, so SSL_free() closes
        // the socket too.
        SSL_set_bio(session, stream, stream);
        return session;
    }

    SSL_CTX *context = nullptr;
    SSL_CTX *client_context = SSL_CTX_new(TLS_client_method());
    test_socket listener;
    int connection = -1;
};

TEST_F(TlsPort, serves_an_ordinary_client)
{
    start_test_thread([&] {
        SSL *session = accept_peer();
        outside_call([&] {
            char text[64];
            if (SSL_accept(session) != 1)
                return;
            int length = SSL_read(session, text, sizeof text);
            SSL_write(session, "You said ", 9);
            SSL_write(session, text, length);
            // Tells the client that no more follows, which ends its loop of SSL_read().
            SSL_shutdown(session);
            SSL_free(session);
        });
    });
    SSL *client = SSL_new(client_context);
    SSL_set_verify(client, SSL_VERIFY_PEER, nullptr);
    BIO *stream = openssl_port_socket(test_socket::connect(listener.port()).release(), true);
    SSL_set_bio(client, stream, stream);
    ASSERT_EQ(SSL_connect(client), 1);
    SSL_write(client, "hello", 5);
    std::string answer;
    for (char byte; SSL_read(client, &byte, 1) == 1;)
        answer += byte;
    EXPECT_EQ(answer, "You said hello");
}

TEST_F(TlsPort, tells_on_the_console_what_went_wrong)
{
    // The connection waits at the listener until accept_peer() takes it, so one thread can play
    // both sides.
    int client = test_socket::connect(listener.port()).release();
    SSL *session = accept_peer();

    int on = 1;
    tfIoctl(connection, TM_FIONBIO, &on);
    // The client has sent nothing yet, so the read would wait: a retry, not an error.
    int result = SSL_accept(session);
    EXPECT_EQ(SSL_get_error(session, result), SSL_ERROR_WANT_READ);

    int off = 0;
    tfIoctl(connection, TM_FIONBIO, &off);
    tfSend(client, "GET / HTTP/1.1\r\n\r\n", 18);
    outside_call([&] {
        EXPECT_LT(SSL_accept(session), 1);
        // In the same outside call as SSL_accept(), since the error queue belongs to the host
        // thread.
        openssl_port_print_errors();
    });
    EXPECT_THAT(shown(), HasSubstr("http request"));

    SSL_free(session);
    char byte;
    // Reads what the server may still have sent, up to the end that closing brings.
    while (tfRecv(client, &byte, 1) > 0) {
    }
    EXPECT_EQ(tfSend(connection, "x", 1), -1) << "the socket is still open";
}
