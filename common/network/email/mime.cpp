#include "common/network/email/mime.h"

#include <algorithm>
#include <cctype>
#include <utility>

#include "common/base/debug/dbg.h"
#include "common/base/digest/base64.h"
#include "common/base/text/str.h"
#include "common/network/email/email.h"
#include "kits/board/entropy.h"

namespace {

#define BOUNDARY "__MIME_Section_Boundary__"

std::string on_one_line(std::string_view value)
{
    std::string line{value};
    std::erase_if(line, [](char ch) { return ch == '\r' || ch == '\n'; });
    return line;
}

bool is_ascii(std::string_view text)
{
    return std::ranges::all_of(text, [](char ch) { return static_cast<unsigned char>(ch) < 0x80; });
}

// Words in other scripts are encoded as RFC 2047 has it, each with whole characters.
std::string header_text(std::string_view value)
{
    // In bytes, of which Base64 makes 60 characters. With its marks, a word may have 75.
    constexpr std::size_t longest_word = 45;
    std::string text = on_one_line(value);
    if (is_ascii(text))
        return text;
    std::string words;
    for (std::string_view rest = text; !rest.empty();) {
        std::string_view word = str_cut_utf8(rest, longest_word);
        if (word.empty())
            word = rest.substr(0, 1);  // it isn't UTF-8
        if (!words.empty())
            words += "\r\n ";
        words += "=?UTF-8?B?" + base64_text(word) + "?=";
        rest.remove_prefix(word.size());
    }
    return words;
}

std::string joined(const std::vector<std::string> &addresses, std::string_view separator)
{
    std::string text;
    for (const std::string &each : addresses)
        text.append(text.empty() ? "" : separator).append(on_one_line(each));
    return text;
}

std::string_view type_of(std::string_view name)
{
    constexpr std::pair<std::string_view, std::string_view> types[] = {
        {".jpg", "image/jpeg"},
        {".tiff", "image/tiff"},
        {".pdf", "application/pdf"},
        {".txt", "text/plain"},
    };
    for (auto [ending, type] : types) {
        if (name.ends_with(ending))
            return type;
    }
    return "application/octet-stream";
}

}  // namespace

const std::string_view mime_end = "--" BOUNDARY "--\r\n";

std::string mime_stamp(std::string_view sender, std::optional<std::time_t> now)
{
    std::string text;
    if (now) {
        char date[40];
        std::tm parts;
        gmtime_r(&*now, &parts);
        text.assign(date,
                    std::strftime(date, sizeof date, "Date: %a, %d %b %Y %T +0000\r\n", &parts));
    }
    char identifier[33];
    dbg_snprintf(identifier, sizeof identifier, "%08x%08x%08x%08x", board_random_word(),
                 board_random_word(), board_random_word(), board_random_word());
    const std::string domain = on_one_line(sender.substr(sender.find('@') + 1));
    return text + "Message-ID: <" + identifier + "@" + domain + ">\r\n";
}

std::string mime_beginning(const email_message &message)
{
    std::string text = "From: " + on_one_line(message.from) + "\r\n";
    text += "Subject: " + (message.subject.empty() ? "No Subject" : header_text(message.subject)) +
            "\r\n";
    if (!message.to.empty())
        text += "To: " + joined(message.to, ", ") + "\r\n";
    if (!message.cc.empty())
        text += "Cc: <" + joined(message.cc, ">, <") + ">\r\n";
    text += "MIME-Version: 1.0\r\n"
            "Content-Type: multipart/mixed; boundary=\"" BOUNDARY "\"\r\n\r\n";
    if (message.body.empty())
        return text;
    // The first line is a fixed text, so its misspelt word stays.
    return text +
           "This is a multi-part messsage in MIME format.\r\n\r\n"
           "--" BOUNDARY "\r\n"
           "Content-Type: text/plain; charset=" +
           (is_ascii(message.body) ? "us-ascii" : "utf-8") +
           "\r\n"
           "Content-Transfer-Encoding: base64\r\n\r\n" +
           mime_base64(std::as_bytes(std::span{message.body})) + "\r\n";
}

std::string mime_attachment_header(std::string_view name)
{
    std::string quoted = on_one_line(name);
    std::ranges::replace(quoted, '"', '\'');
    std::string text = "--" BOUNDARY "\r\nContent-Type: ";
    text.append(type_of(name)) += "; name=\"" + quoted + "\"\r\n";
    // The second empty line is part of the data, where Base64 ignores it.
    return text +
           "Content-Transfer-Encoding: base64\r\n"
           "Content-Disposition: attachment; filename=\"" +
           quoted + "\"\r\n\r\n\r\n";
}

std::string mime_base64(std::span<const std::byte> data)
{
    std::string lines;
    for (std::string_view rest{reinterpret_cast<const char *>(data.data()), data.size()};
         !rest.empty();) {
        std::size_t length = std::min(rest.size(), mime_bytes_per_line);
        lines += base64_text(rest.substr(0, length)) + "\r\n";
        rest.remove_prefix(length);
    }
    return lines;
}
