#include "common/print/parsers/jpeg/jpeg_file.h"

#include <algorithm>
#include <cstring>
#include <tuple>

#include "common/base/memory/mlimiter.h"
#include "common/imaging/jpeg/jpeg_decompress.h"
#include "common/imaging/jpeg/jpeg_header.h"
#include "common/system/pipes/connect_mgr.h"

namespace {

constexpr std::size_t first_capacity = 256 * KiB;
// The file, its turned copy and the page must fit the memory together.
constexpr std::size_t largest_file = 40 * MiB;

// Follows the markers of a file that comes in pieces.
class end_finder {
public:
    // Returns how many of the bytes belong to the file.
    std::size_t scan(byte_span piece)
    {
        byte_reader in{piece};
        while (in.left() > 0 && !is_at_end())
            step(in);
        return in.position();
    }
    bool is_at_end() const { return state_ == state::end; }
    int scans() const { return scans_; }
    // Whether only the end-of-image marker may be missing.
    bool is_in_picture() const { return scans_ > 0 && state_ == state::data; }

private:
    enum class state { data, marker, length_high, length_low, segment, end };

    void step(byte_reader &in);

    state state_ = state::data;
    std::size_t segment_left_ = 0;
    int scans_ = 0;
};

void end_finder::step(byte_reader &in)
{
    switch (state_) {
    case state::data: {
        const std::size_t prefix = as_text(in.rest()).find(static_cast<char>(jpeg_marker_prefix));
        if (prefix == std::string_view::npos) {
            in.skip(in.left());
        } else {
            in.skip(prefix + 1);
            state_ = state::marker;
        }
        break;
    }
    case state::marker: {
        const std::uint8_t marker = in.u8();
        if (marker == jpeg_sos)
            ++scans_;
        if (marker == jpeg_eoi)
            state_ = state::end;
        else if (marker != jpeg_marker_prefix)
            state_ = jpeg_has_length(marker) ? state::length_high : state::data;
        break;
    }
    case state::length_high:
        segment_left_ = in.u8() << 8;
        state_ = state::length_low;
        break;
    case state::length_low:
        segment_left_ = std::max<std::size_t>(segment_left_ + in.u8(), 2) - 2;
        state_ = state::segment;
        break;
    case state::segment:
        segment_left_ -= in.bytes(std::min(segment_left_, in.left())).size();
        state_ = segment_left_ > 0 ? state::segment : state::data;
        break;
    case state::end:
        break;
    }
}

// What has arrived, up to where an exit language may begin. Nothing when that comes next, or at the
// end of the data.
byte_span next_piece(parser_input &input)
{
    if (input.starts_with(universal_exit_language))
        return {};
    const std::string_view arrived = as_text(input.peek_arrived());
    std::size_t end = arrived.find(universal_exit_language[0], 1);
    while (end != arrived.npos && !universal_exit_language.starts_with(
                                      arrived.substr(end, universal_exit_language.size())))
        end = arrived.find(universal_exit_language[0], end + 1);
    return as_byte_span(arrived.substr(0, end));
}

// Not from the "print" limiter, which would wait for ever for more than it can have.
bool grow(parser_job &job, jpeg_file &file, std::size_t capacity)
{
    if (!job.wait_for_reserve())
        return false;
    auto *larger = static_cast<std::uint8_t *>(mem_realloc(file.data.get(), capacity));
    if (!larger)
        return job.fail(print_end_unsupported, "the file is too large for the memory");
    std::ignore = file.data.release();  // the same block, or freed
    file.data.reset(larger);
    return true;
}

bool append(parser_job &job, jpeg_file &file, std::size_t &capacity, byte_span piece)
{
    const std::size_t size = file.size + piece.size();
    if (size > largest_file)
        return job.fail(print_end_unsupported, "the file is too large");
    if (size > capacity) {
        capacity = std::clamp(size + size / 2, first_capacity, largest_file);
        if (!grow(job, file, capacity))
            return false;
    }
    std::memcpy(file.data.get() + file.size, piece.data(), piece.size());
    file.size = size;
    return true;
}

}  // namespace

jpeg_file jpeg_receive_file(parser_job &job)
{
    jpeg_file file;
    std::size_t capacity = 0;
    for (end_finder finder; !finder.is_at_end();) {
        byte_span piece = next_piece(job.input());
        if (piece.empty()) {
            // Viewers show a picture that lacks only its last marker. The decoder tells whether all
            // rows are there.
            constexpr std::uint8_t end[] = {jpeg_marker_prefix, jpeg_eoi};
            if (finder.is_in_picture() && !job.is_cancelled() && append(job, file, capacity, end))
                return file;
            return {};
        }
        piece = job.input().take(finder.scan(piece));
        if (finder.scans() > jpeg_most_scans) {
            job.fail(print_end_unsupported, "the picture has too many scans");
            return {};
        }
        if (!append(job, file, capacity, piece))
            return {};
    }
    return file;
}

void jpeg_skip_appendix(parser_job &job)
{
    parser_input &input = job.input();
    while (input.comes_soon() && !input.take(next_piece(input).size()).empty()) {
    }
}
