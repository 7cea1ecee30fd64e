// mime.h: the text of an e-mail, as it goes to the server.
//
//     Date: ...  Message-ID: ...
//     From: ...  Subject: ...  To: ...  Cc: ...
//     Content-Type: multipart/mixed; boundary="__MIME_Section_Boundary__"
//
//     --__MIME_Section_Boundary__          the body, when there is one
//     Content-Type: text/plain ...
//
//     --__MIME_Section_Boundary__          each attachment
//     Content-Type: image/jpeg; name="page1.jpg" ...
//
//     --__MIME_Section_Boundary__--
#pragma once

#include <cstddef>
#include <ctime>
#include <optional>
#include <span>
#include <string>
#include <string_view>

struct email_message;

// The first headers, with a new identifier and the time, if that is known.
std::string mime_stamp(std::string_view sender, std::optional<std::time_t> now);
// The rest, up to the first attachment. Values can't add lines of their own.
std::string mime_beginning(const email_message &message);
std::string mime_attachment_header(std::string_view name);
extern const std::string_view mime_end;

// Lines of 76 characters. Data may come in pieces of whole lines, of 57 bytes each.
constexpr std::size_t mime_bytes_per_line = 57;
std::string mime_base64(std::span<const std::byte> data);
