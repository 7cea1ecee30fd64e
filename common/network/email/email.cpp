#include "common/network/email/email.h"

#include <algorithm>
#include <utility>

#include "common/files/syscalls/gloss.h"
#include "common/network/email/mime.h"
#include "common/network/email/smtp_session.h"
#include "common/network/email/smtp_settings.h"
#include "common/network/sntp/network_time.h"

namespace {

constexpr std::size_t piece_size = 512 * mime_bytes_per_line;

int check(const email_message &message)
{
    if (message.server.empty() || message.from.empty() || message.to.empty())
        return EMAIL_INCOMPLETE;
    bool are_good = email_is_address(message.from) &&
                    std::ranges::all_of(message.to, email_is_address) &&
                    std::ranges::all_of(message.cc, email_is_address);
    return are_good ? 0 : EMAIL_BAD_ADDRESS;
}

}  // namespace

bool email_is_address(std::string_view text)
{
    return !text.empty() && text.find_first_of(" \t\r\n,;<>") == text.npos;
}

const char *email_result_text(int result)
{
    switch (result) {
    case EMAIL_INCOMPLETE:
        return "The server, the sender or the recipient is missing";
    case EMAIL_BAD_ADDRESS:
        return "An address is not valid";
    case EMAIL_BAD_FILE:
        return "A file could not be read";
    case EMAIL_NOT_SENDING:
        return "No mail is being sent";
    case EMAIL_TOO_LARGE:
        return "The mail is too large for the server";
    default:
        return curl_easy_strerror(static_cast<CURLcode>(result));
    }
}

email_message email_from_settings()
{
    net_smtp_vars settings = net_smtp_get_vars();
    return {.server = settings.server,
            .port = settings.port,
            .username = settings.username,
            .password = settings.password,
            .from = settings.username};
}

bool email_has_account()
{
    const net_smtp_vars settings = net_smtp_get_vars();
    return *settings.server && *settings.username && *settings.password;
}

email_session_t::email_session_t() = default;
email_session_t::~email_session_t() = default;

int email_session_t::send(const email_message &message)
{
    transfer_.reset();
    result_ = check(message);
    if (result_ != 0)
        return result_;
    transfer_ = std::make_unique<email_smtp_session_t>(message);
    return send_text(mime_stamp(message.from, network_time()) + mime_beginning(message));
}

int email_session_t::attach(std::string_view name, const char *path)
{
    int file = gloss_open(path, gloss_read_only);
    if (file < 0)
        return fail(EMAIL_BAD_FILE);
    send_text(mime_attachment_header(name));
    std::vector<std::byte> piece(piece_size);
    int length = 0;
    while (result_ == 0 && (length = gloss_read(file, piece.data(), piece_size)) > 0)
        send_text(mime_base64(std::span{piece}.first(static_cast<std::size_t>(length))));
    gloss_close(file);
    return length < 0 ? fail(EMAIL_BAD_FILE) : result_;
}

int email_session_t::attach(std::string_view name, std::span<const std::byte> data)
{
    send_text(mime_attachment_header(name));
    return send_text(mime_base64(data));
}

int email_session_t::close()
{
    send_text(mime_end);
    if (result_ == 0)
        result_ = transfer_->finish();
    transfer_.reset();
    return std::exchange(result_, EMAIL_NOT_SENDING);
}

int email_session_t::send_text(std::string_view text)
{
    if (result_ == 0)
        result_ = transfer_->send(text);
    return result_;
}

int email_session_t::fail(int result)
{
    if (result_ == 0)
        result_ = result;
    return result_;
}
