// email.h: sends an e-mail with attachments through an SMTP server.
//
//     email_message message = email_from_settings();
//     message.to = {"ann@example.com"};
//     message.subject = "Two pages";
//
//     email_session_t mail;
//     mail.send(message);
//     mail.attach("page1.jpg", "/tmp/page1.jpg");
//     int result = mail.close();
//
// After a failure, attach() and close() do nothing, and return the same result. The mail is sent
// while it is made, so a page is never held whole in memory. Only close() completes it: the server
// drops a mail whose session has failed, or ends without.
//
// All calls wait for the network. They fail when the server makes no progress for a minute.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// What the calls return beside 0, and beside libcurl's codes for a failed transfer, which are
// positive.
enum email_result : int {
    EMAIL_LOGIN_REFUSED = 67,  // CURLE_LOGIN_DENIED
    EMAIL_TOO_LARGE = 89,      // for the server; libcurl itself never returns this code
    EMAIL_INCOMPLETE = -32,    // no server, sender or recipient
    EMAIL_NOT_SENDING = -39,   // before send(), or after close()
    EMAIL_BAD_ADDRESS = -40,
    EMAIL_BAD_FILE = -41,  // it can't be read
};

// Whether `text` can be a single address, without a name beside it.
bool email_is_address(std::string_view text);

// What went wrong, in English, to be shown to people. `result` is what a call has returned.
const char *email_result_text(int result);

struct email_message {
    std::string server;
    std::uint16_t port = 25;
    std::string username, password;  // without a user name, the printer doesn't log in
    bool ssl = false;  // send nothing without TLS; otherwise it is used when the server has it
    std::string from;
    std::vector<std::string> to, cc;
    std::string subject;
    std::string body;              // plain text; may be empty
    std::uint32_t timeout_ms = 0;  // for the whole mail; 0: no limit
    bool debug = false;            // log the dialogue with the server, without the password
    // Once it is true, the call that waits for the server returns within a second or two.
    const std::atomic<bool> *is_cancelled = nullptr;
};

// A message with the stored server, account and sender.
email_message email_from_settings();
// Whether a server, a user name and a password are stored. Scans are sent only then.
bool email_has_account();

class email_session_t {
public:
    email_session_t();
    ~email_session_t();

    // Connects, logs in, and sends all but the attachments. A mail that wasn't closed is dropped.
    int send(const email_message &message);
    // The attachment's type follows from the end of its name.
    int attach(std::string_view name, const char *path);
    int attach(std::string_view name, std::span<const std::byte> data);
    // Returns 0 when the server has accepted the whole mail.
    int close();

private:
    int send_text(std::string_view text);
    int fail(int result);

    std::unique_ptr<class email_smtp_session_t> transfer_;
    int result_ = EMAIL_NOT_SENDING;
};
