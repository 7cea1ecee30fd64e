/*
 * Tests the printer's certificates from outside, against the host's openssl. That plays the
 * authority which issues certificates and the judge of what the printer exports, while TLS
 * connections to the server on the loopback show which chain is really in use. The tests import
 * files through the certificate manager and then compare its result with what a client sees. The
 * last test also restarts the board, to see what the storage keeps.
 */
#include "common/network/http/tls/certificate_manager.h"

#include <filesystem>

#include "common/network/http/server_fixture.h"
#include "testing/host_tool.h"
#include "testing/power_fixture.h"

using testing::HasSubstr;
using testing::Not;

namespace {

// Runs the host's openssl in a folder of its own, which has a certificate authority.
class authority {
public:
    authority()
    {
        run("openssl req -x509 " + new_key + " -keyout ca.key -out ca.pem -subj /CN=authority");
    }
    ~authority() { std::filesystem::remove_all(folder_); }

    // The test fails if the command does.
    std::string run(const std::string &command, std::string_view input = {})
    {
        // Each call is a shell of its own, so it has to enter the folder anew. The braces make the
        // input and the silenced error output apply to the whole list of commands.
        return run_host_tool("cd " + folder_ + " && { " + command + "; } 2>/dev/null", input);
    }

    // Makes NAME.key and NAME.pem.
    void issue(const std::string &name, const std::string &key = new_key)
    {
        // The request goes through the pipe straight to the authority. The name becomes the common
        // name, by which shown_names() tells the certificates apart.
        run("openssl req " + key + " -keyout " + name + ".key -subj /CN=" + name + " | " + sign +
            " -out " + name + ".pem");
    }

    // The keys are written unencrypted, so a pair made with this can be imported with an empty
    // password.
    static inline const std::string new_key = "-newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes";
    static inline const std::string sign = "openssl x509 -req -CA ca.pem -CAkey ca.key";

private:
    static std::string make_folder()
    {
        // mkdtemp() replaces the X's in place, so it needs a string of its own to write to.
        std::string name = std::filesystem::temp_directory_path() / "certificates-XXXXXX";
        return mkdtemp(name.data());
    }

    std::string folder_ = make_folder();
};

// The common names of the chain that a client is shown.
std::string shown_names()
{
    // Connects anew on each call, since a session keeps the certificate it was made with. The
    // chain below belongs to the session, so it isn't freed here and the client must outlive its
    // use.
    test_client client{https_port};
    STACK_OF(X509) *chain = SSL_get_peer_cert_chain(client.session.get());
    std::string names;
    for (int i = 0; i < sk_X509_num(chain); ++i) {
        // A common name has at most 64 characters, and one more is for the NUL. Without a common
        // name the text stays empty.
        char name[65] = "";
        X509_NAME_get_text_by_NID(X509_get_subject_name(sk_X509_value(chain, i)), NID_commonName,
                                  name, sizeof name);
        names += std::string{i > 0 ? " " : ""} + name;
    }
    return names;
}

}  // namespace

class Certificates : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        start_web_server();
    }

    authority ca;
};

TEST_F(Certificates, the_first_is_self_signed_and_serves_tls_1_2_and_1_3_only)
{
    // There is no page here: 404 is an answer all the same, and 0 is none.
    EXPECT_EQ(test_client(https_port, TLS1_3_VERSION).get("/").status, 404);
    EXPECT_EQ(test_client(https_port, TLS1_2_VERSION).get("/").status, 404);
    EXPECT_EQ(test_client(https_port, TLS1_1_VERSION).get("/").status, 0);
    EXPECT_TRUE(cert_mgr_summary().is_self_signed);
    // Also saves the export as own.pem, which the next command needs.
    EXPECT_THAT(ca.run("tee own.pem | openssl x509 -text", cert_mgr_export()),
                HasSubstr("2048 bit"));
    // A self-signed certificate is its own authority, so the same file serves as both. The name
    // must be among those in the certificate, or the command fails and the test with it.
    ca.run("openssl verify -CAfile own.pem -purpose sslserver -verify_hostname localhost own.pem");
    EXPECT_THAT(cert_mgr_export(), Not(HasSubstr("PRIVATE KEY")));
}

TEST_F(Certificates, a_signed_request_is_imported_without_a_key)
{
    // A country must have two letters, so this subject is invalid.
    EXPECT_FALSE(
        cert_mgr_signing_request({.common_name = "printer.example", .country = "Germany"}));
    auto request = cert_mgr_signing_request(
        {.common_name = "printer.example", .organization = "Müller & Co", .country = "DE"});
    // The signer must be told to copy the alternative names from the request, as host names are
    // checked against these. The authority's certificate comes first in the file, yet the chain
    // expected below starts with the printer's own: the import can't go by the order.
    std::string issued =
        ca.run(ca.sign + " -copy_extensions copy -out own.pem; cat ca.pem own.pem", *request);
    ca.run("openssl verify -CAfile ca.pem -verify_hostname printer.example own.pem");
    // A browser is refused until the printer can be sure that the name is its own: see
    // foreign_pages.h.
    test_client browser{https_port};
    browser.host = "printer.example";
    const std::string fields = "User-Agent: Gecko/1\r\n";
    EXPECT_EQ(browser.get("/", fields).status, 403);
    EXPECT_FALSE(cert_mgr_was_issued_for("localhost")) << "by the printer itself";
    EXPECT_EQ(cert_mgr_import(issued, ""), cert_result::ok);
    // Now the certificate vouches for the name, so the request gets past the refusal and only
    // finds no page.
    EXPECT_EQ(browser.get("/", fields).status, 404);
    EXPECT_EQ(shown_names(), "printer.example authority");
    EXPECT_EQ(cert_mgr_summary().subject, "C=DE, O=Müller & Co, CN=printer.example");
}

TEST_F(Certificates, files_with_the_ciphers_of_older_programs_are_imported)
{
    ca.issue("old");
    // The same pair in two forms: a PKCS#12 archive, and PEM text whose key alone is encrypted.
    for (const char *command : {
             "openssl pkcs12 -export -legacy -in old.pem -inkey old.key -passout pass:pw",
             "cat old.pem; openssl pkcs8 -topk8 -v1 PBE-MD5-DES -provider legacy -provider default "
             "-in old.key -passout pass:pw",
         }) {
        std::string file = ca.run(command);
        // The wrong password comes first, to show that the import which follows succeeds through
        // the right one.
        EXPECT_EQ(cert_mgr_import(file, "wrong"), cert_result::unreadable_key) << command;
        EXPECT_EQ(cert_mgr_import(file, "pw"), cert_result::ok) << command;
    }
}

TEST_F(Certificates, a_bad_import_leaves_the_old_pair)
{
    ca.issue("one");
    ca.issue("two");
    // Too short a key for the server, though the certificate and key are well-formed and match.
    ca.issue("weak", "-newkey rsa:1024 -nodes");
    std::string archive = ca.run(
        "openssl pkcs12 -export -in one.pem -inkey one.key -certfile ca.pem -passout pass:pw");
    std::string encrypted =
        ca.run("cat two.pem; openssl pkey -in two.key -aes128 -passout pass:pw");
    // The pair that must survive all the cases below, so there is no point in going on without it.
    ASSERT_EQ(cert_mgr_import(archive, "pw"), cert_result::ok);

    // A certificate without a key is compared with the present key, that of "one", so "two" alone
    // is a mismatch. The thirty extra certificates overflow the record's 10,240 bytes once each
    // takes 342 or more. The archive cut to 500 bytes can't be read as an archive, nor as PEM
    // text.
    const std::pair<std::string, cert_result> cases[] = {
        {ca.run("cat two.pem one.key"), cert_result::key_mismatch},
        {ca.run("cat two.pem"), cert_result::key_mismatch},
        {ca.run("cat two.key"), cert_result::no_certificate},
        {ca.run("head -n 3 two.pem; cat two.key"), cert_result::damaged_certificate},
        {ca.run("cat two.pem; head -n 3 two.key"), cert_result::unreadable_key},
        {ca.run("cat weak.pem weak.key"), cert_result::too_weak},
        {ca.run("cat two.pem two.key; for i in $(seq 30); do cat ca.pem; done"),
         cert_result::too_large},
        {archive, cert_result::unreadable_key},
        {encrypted, cert_result::unreadable_key},
        {archive.substr(0, 500), cert_result::no_certificate},
        {"", cert_result::no_certificate},
    };
    for (const auto &[file, result] : cases) {
        // The password matters only to the encrypted files; the plain keys are judged without it.
        EXPECT_EQ(cert_mgr_import(file, "wrong"), result) << file.substr(0, 30);
        EXPECT_EQ(shown_names(), "one authority");
    }
    // The file refused above is taken with its right password, so the password alone was at fault.
    // It holds no authority, so the chain shown is just "two".
    EXPECT_EQ(cert_mgr_import(encrypted, "pw"), cert_result::ok);
    EXPECT_EQ(shown_names(), "two");
}

class StoredCertificate : public power_test {};

TEST_F(StoredCertificate, outlives_a_restart_but_not_a_reset_of_the_settings)
{
    // Lives outside the two runs, each of which starts the server on a board with the storage of
    // the run before.
    authority ca;
    ca.issue("kept");
    std::string pair = ca.run("cat kept.pem kept.key");
    run([&](test_board &board) {
        start_web_server();
        EXPECT_EQ(cert_mgr_import(pair, ""), cert_result::ok);
        nvram_shutdown();
        // The imported file has its key under this plain heading. Finding it in the flash would
        // mean that the key was stored without encryption.
        EXPECT_FALSE(board.flash_holds("BEGIN PRIVATE KEY"));
    });
    run([](test_board &) {
        start_web_server();
        EXPECT_EQ(shown_names(), "kept");
        // There is no restart after this: the next connection finds the store empty, drops the
        // pair in memory and makes a new one. Its common name is the first of the printer's own
        // hosts, "localhost" as long as no host name or address is set.
        nvram_reset_all(NVRAM_RESET_4);
        EXPECT_EQ(shown_names(), "localhost") << "a new one, which the printer has made";
    });
}
