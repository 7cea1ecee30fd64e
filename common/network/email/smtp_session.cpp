#include "common/network/email/smtp_session.h"

#include <utility>

#include "common/base/text/str.h"
#include "common/base/threads/posix_ostools.h"
#include "common/network/interface/net_iface.h"
#include "common/network/log/net_log.h"
#include "kits/kernel/outside.h"

namespace {

constexpr std::uint32_t stack_size = 10240;
constexpr int priority = 12;
constexpr long too_large_reply = 552;  // of the server

// The server is greeted with the printer's name.
std::string url_of(const email_message &message)
{
    char own_name[NET_IFACE_HOSTNAME_SIZE];
    net_iface_get_hostname(net_iface_main_index(), own_name, sizeof own_name);
    return "smtp://" + message.server + "/" + own_name;
}

// Gets each line that the server answers. One that offers TLS and then refuses it must not get the
// password in the clear.
std::size_t require_offered_tls(const char *line, std::size_t size, std::size_t count,
                                void *transfer)
{
    constexpr std::size_t code_size = 4;  // "250-" or "250 "
    constexpr std::string_view offer = "STARTTLS";
    const std::string_view text{line, size * count};
    if (text.size() > code_size && str_equal_nocase(text.substr(code_size, offer.size()), offer))
        curl_easy_setopt(static_cast<CURL *>(transfer), CURLOPT_USE_SSL, long{CURLUSESSL_ALL});
    return text.size();
}

// By curl_infotype.
constexpr const char *dialogue_labels[] = {
    "TEXT:       ", "HEADER_IN:  ", "HEADER_OUT: ", "DATA_IN:    ", "DATA_OUT:   ",
};

}  // namespace

email_smtp_session_t::email_smtp_session_t(const email_message &message)
    : message_{message}, transfer_{curl_easy_init()}
{
    configure();
    auto entry = [](void *self) -> void * {
        static_cast<email_smtp_session_t *>(self)->run();
        return nullptr;
    };
    posix_create_thread(&thread_, entry, this, "email_smtp", stack_size, priority);
}

email_smtp_session_t::~email_smtp_session_t()
{
    end_text(stage::aborted);
    curl_easy_cleanup(transfer_);
    curl_slist_free_all(recipients_);
}

void email_smtp_session_t::configure()
{
    auto set = [&](CURLoption option, auto value) { curl_easy_setopt(transfer_, option, value); };
    set(CURLOPT_URL, url_of(message_).c_str());
    set(CURLOPT_PORT, long{message_.port});
    set(CURLOPT_USE_SSL, long{message_.ssl ? CURLUSESSL_ALL : CURLUSESSL_TRY});
    set(CURLOPT_HEADERDATA, transfer_);
    set(CURLOPT_HEADERFUNCTION, require_offered_tls);
    if (!message_.username.empty()) {
        set(CURLOPT_USERNAME, message_.username.c_str());
        set(CURLOPT_PASSWORD, message_.password.c_str());
    }
    set(CURLOPT_TIMEOUT_MS, static_cast<long>(message_.timeout_ms));

    for (const auto *addresses : {&message_.to, &message_.cc}) {
        for (const std::string &each : *addresses) {
            EMAIL_LOG(LOG_INFO, "add recipient %s\n", each.c_str());
            recipients_ = curl_slist_append(recipients_, each.c_str());
        }
    }
    set(CURLOPT_MAIL_RCPT, recipients_);
    set(CURLOPT_MAIL_FROM, message_.from.c_str());

    set(CURLOPT_UPLOAD, 1L);
    set(CURLOPT_READDATA, this);
    set(
        CURLOPT_READFUNCTION, +[](char *buffer, std::size_t size, std::size_t count, void *self) {
            return static_cast<email_smtp_session_t *>(self)->read(buffer, size * count);
        });
    set(CURLOPT_VERBOSE, long{message_.debug});
    set(CURLOPT_DEBUGDATA, this);
    set(
        CURLOPT_DEBUGFUNCTION,
        +[](CURL *, curl_infotype type, char *data, std::size_t size, void *self) {
            static_cast<email_smtp_session_t *>(self)->log(type, {data, size});
            return 0;
        });
}

// --- in the thread "email_smtp". libcurl calls read() and log() outside the firmware: see
// kits/kernel/outside.h.

void email_smtp_session_t::run()
{
    EMAIL_LOG(LOG_INFO, "pre-easy-perform\n");
    result_ = libcurl_port_perform(transfer_, message_.server.c_str(), message_.port,
                                   message_.is_cancelled);
    long reply = 0;
    curl_easy_getinfo(transfer_, CURLINFO_RESPONSE_CODE, &reply);
    if (result_ != 0 && reply == too_large_reply)
        result_ = EMAIL_TOO_LARGE;
    EMAIL_LOG(LOG_INFO, "post-easy-perform (%d), last reply %d\n", result_,
              static_cast<int>(reply));
    has_ended_ = true;
    tx_semaphore_put(taken_);
}

void email_smtp_session_t::wait_for_text()
{
    while (text_.empty() && stage_ == stage::open) {
        if (std::exchange(writer_waits_, false))
            tx_semaphore_put(taken_);
        tx_semaphore_get(given_, TX_WAIT_FOREVER);
    }
}

// Once there is a text, its writer waits, so it can be read from outside.
std::size_t email_smtp_session_t::read(char *buffer, std::size_t size)
{
    step_inside([this] { wait_for_text(); });
    if (stage_ == stage::aborted)
        return CURL_READFUNC_ABORT;
    std::size_t length = text_.copy(buffer, size);
    text_.remove_prefix(length);
    return length;
}

// From the client's AUTH on, until the server accepts or refuses the login, what goes out isn't
// shown. With 334 it asks for more of the login.
void email_smtp_session_t::log(curl_infotype type, std::string_view text)
{
    if (type >= std::size(dialogue_labels))
        return;  // encrypted
    if (type == CURLINFO_HEADER_OUT && text.starts_with("AUTH"))
        logs_in_ = true;
    else if (type == CURLINFO_HEADER_IN && !text.starts_with("334"))
        logs_in_ = false;
    bool is_secret = logs_in_ && type != CURLINFO_HEADER_IN && type != CURLINFO_TEXT;
    std::string line{is_secret ? "<hidden>" : text};
    step_inside([&] { dbg_printf("EMAIL CURL %s: %s\n", dialogue_labels[type], line.c_str()); });
}

// --- in the writer's thread

int email_smtp_session_t::send(std::string_view text)
{
    if (text.empty() || has_ended_)
        return result_;
    text_ = text;
    writer_waits_ = true;
    tx_semaphore_put(given_);
    tx_semaphore_get(taken_, TX_WAIT_FOREVER);
    return result_;
}

int email_smtp_session_t::finish()
{
    end_text(stage::finished);
    return result_;
}

void email_smtp_session_t::end_text(stage how)
{
    if (!thread_)
        return;
    stage_ = how;
    tx_semaphore_put(given_);
    px_thread_join(std::exchange(thread_, nullptr), nullptr);
}
