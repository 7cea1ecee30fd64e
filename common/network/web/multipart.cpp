/*
 * Cuts a body into parts while holding only a little of it in pending_, which receive() fills from
 * the source. read() hands out data up to the next delimiter and leaves the delimiter in place;
 * next_header() drains the part that way, removes the delimiter and lets read_header() take the
 * header lines. next_part() and read_all() build on these two. A failure or the last delimiter is
 * remembered, and ends later calls at once.
 */
#include "common/network/web/multipart.h"

#include <algorithm>

namespace {

constexpr std::size_t longest_boundary = 70;
constexpr std::size_t longest_header = 2048;
constexpr std::size_t piece_size = 4096;
constexpr std::string_view header_end = "\r\n\r\n";

std::optional<std::string> part_name(std::string_view header)
{
    while (!header.empty()) {
        std::string_view line = str_take_until(header, "\r\n");
        if (str_equal_nocase(str_take_until(line, ":"), "Content-Disposition"))
            return http_parameter(line, "name");
    }
    return std::nullopt;
}

}  // namespace

multipart_reader::multipart_reader(std::string_view content_type, source body,
                                   std::string_view expected)
    : body_{std::move(body)}
{
    std::string boundary = http_parameter(content_type, "boundary").value_or("");
    delimiter_ = "\r\n--" + boundary;
    failed_ = !str_equal_nocase(http_main_value(content_type), expected) || boundary.empty() ||
              boundary.size() > longest_boundary;
}

bool multipart_reader::receive()
{
    char piece[piece_size];
    // Even a source that ends in good order counts as a failure: after the last delimiter nothing
    // asks for more, so an end seen here came too early.
    int length = body_(piece);
    if (length > 0)
        pending_.append(piece, static_cast<std::size_t>(length));
    else if (length != nothing_yet)
        failed_ = true;
    return length > 0;
}

int multipart_reader::read(std::span<char> buffer)
{
    if (failed_)
        return -1;
    if (has_ended_)
        return 0;
    while (pending_.size() < delimiter_.size()) {
        if (!receive())
            return failed_ ? -1 : nothing_yet;
    }
    std::size_t data_end = pending_.find(delimiter_);
    // With the boundary xx the delimiter has 6 bytes. Of 10 pending bytes that don't hold it, 5
    // may go out and 5 wait for more.
    if (data_end == pending_.npos)
        data_end = pending_.size() - delimiter_.size() + 1;  // the rest may begin a delimiter
    std::size_t length = pending_.copy(buffer.data(), std::min(buffer.size(), data_end));
    pending_.erase(0, length);
    return static_cast<int>(length);
}

// The delimiter has just been read.
std::optional<std::string> multipart_reader::read_header()
{
    std::size_t end = pending_.find(header_end);
    while (end == pending_.npos && !pending_.starts_with("--") &&
           pending_.size() < longest_header + header_end.size()) {
        if (!receive())
            return std::nullopt;
        end = pending_.find(header_end);
    }
    has_ended_ = pending_.starts_with("--");
    // Without a header end, `end` is npos, which is above the limit as well.
    if (has_ended_ || end > longest_header)
        return std::nullopt;
    std::string header = pending_.substr(0, end);
    pending_.erase(0, end + header_end.size());
    // Blanks may follow the boundary, but with the boundary xx a line --xxy leaves the y here and
    // is refused.
    std::size_t first_line = header.find("\r\n");  // what follows the delimiter
    if (!http_trim(header.substr(0, first_line)).empty())
        return std::nullopt;
    return header.erase(0, first_line);
}

std::optional<std::string> multipart_reader::next_header()
{
    char ignored[piece_size];
    int length;
    do
        length = read(ignored);
    while (length > 0);
    if (length < 0)
        failed_ = true;
    if (failed_ || has_ended_)
        return std::nullopt;
    // read() has returned 0, so pending_ begins with the delimiter.
    pending_.erase(0, delimiter_.size());
    std::optional<std::string> header = read_header();
    if (!header && !has_ended_)
        failed_ = true;
    return header;
}

std::optional<std::string> multipart_reader::next_part()
{
    std::optional<std::string> header = next_header();
    if (!header)
        return std::nullopt;
    std::optional<std::string> name = part_name(*header);
    if (!name)
        failed_ = true;
    return name;
}

std::optional<http_pairs> multipart_reader::read_all(std::size_t limit)
{
    http_pairs parts;
    std::size_t size = 0;
    while (std::optional<std::string> name = next_part()) {
        size += sizeof(http_pair) + name->size();  // empty parts take memory too
        std::string &data = parts.emplace_back(http_pair{*name}).value;
        char piece[piece_size];
        // Stops once the limit is passed, so at most one piece too much is held.
        while (size + data.size() <= limit) {
            int length = read(piece);
            if (length <= 0)
                break;
            data.append(piece, static_cast<std::size_t>(length));
        }
        size += data.size();
        if (size > limit)
            return std::nullopt;
    }
    // next_part() returns nothing both after the last part and on failure.
    return failed_ ? std::nullopt : std::optional{parts};
}
