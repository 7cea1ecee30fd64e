// smtp_session.h: one e-mail on its way to the SMTP server.
//
// libcurl asks for the text while it sends, in the thread "email_smtp". Whoever writes the text
// waits until libcurl has taken each piece.
#pragma once

#include <string_view>

#include "common/network/email/email.h"
#include "kits/kernel/kernel.h"
#include "ports/libcurl/libcurl_port.h"

struct px_thread;

class email_smtp_session_t {
public:
    // Begins to connect.
    explicit email_smtp_session_t(const email_message &message);
    // The server drops a mail that isn't finished.
    ~email_smtp_session_t();

    // These return 0, or why the transfer has failed: EMAIL_TOO_LARGE, or libcurl's code.

    // Returns when libcurl has taken the text.
    int send(std::string_view text);
    // Ends the mail, and returns when the server has answered.
    int finish();

private:
    enum class stage { open, finished, aborted };

    void configure();
    void run();
    void end_text(stage how);
    void wait_for_text();
    std::size_t read(char *buffer, std::size_t size);
    void log(curl_infotype type, std::string_view text);

    const email_message message_;
    CURL *transfer_;
    curl_slist *recipients_ = nullptr;
    px_thread *thread_ = nullptr;

    stage stage_ = stage::open;
    std::string_view text_;  // what libcurl hasn't taken yet
    tx_semaphore given_{.name = "email_smtp_send"};
    tx_semaphore taken_{.name = "email_smtp_sent"};
    bool writer_waits_ = false;  // until the text is taken

    bool has_ended_ = false;
    int result_ = 0;
    bool logs_in_ = false;  // what goes out now may hold the password
};
