/*
 * Reads a pipe through a fixed buffer, of which unread_ is the part that has arrived and has not
 * been taken. Peeks and takes that need more go to fill(), which repeats read_pipe() until enough
 * bytes are there or end_ is set. What a read brings passes through put_back_next_job(), which
 * rewinds into the pipe what belongs to another job. Once end_ is set the pipe is not read again,
 * but unread bytes can still be taken.
 */
#include "common/print/parsers/support/parser_input.h"

#include <algorithm>
#include <cstring>

#include "common/base/debug/assert.h"
#include "common/devices/usb/usb_protocol.h"
#include "kits/board/cpu.h"
#include "kits/kernel/kernel.h"

parser_input::parser_input(IOReg &pipe, std::span<std::uint8_t> buffer,
                           std::function<bool()> should_stop)
    : pipe_{pipe}, buffer_{buffer}, unread_{buffer.first(0)}, should_stop_{std::move(should_stop)}
{
    pipe_.host.set_stage(host_stage::may_go_on);
}

parser_input::~parser_input()
{
    put_back(unread_);
}

void parser_input::put_back(byte_span bytes)
{
    agPipeRewind(&pipe_, bytes.data(), static_cast<std::uint32_t>(bytes.size()));
}

byte_span parser_input::put_back_next_job(byte_span arrived)
{
    bool is_in_document = has_begun_ && pipe_.host.stage() == host_stage::in_document;
    // Where a document may begin, the first packet is no restart.
    const unsigned ignored_packets = is_in_document ? 0 : 1;
    // `own` counts the bytes before the next job. If 1000 arrive and it begins at 600, the last
    // 400 go back and 600 are returned with end_ unchanged; only a read that begins with the next
    // job ends the data.
    std::size_t own = connmgr_find_new_job(&pipe_, as_text(arrived), ignored_packets);
    // After a pause, any signature is enough.
    if (is_in_document && has_paused_ && connmgr_knows_signature(&pipe_, as_text(arrived)) &&
        pipe_.control(&pipe_, pipe_port_id, nullptr) == port_usb)
        own = 0;
    if (own >= arrived.size())
        return arrived;
    put_back(arrived.subspan(own));
    if (own == 0) {
        // The unread rest of the cut-off job is dropped, or the destructor would rewind it in
        // front of the next job.
        end_ = input_end::restarted;
        pipe_.may_be_content = true;
        unread_ = {};
    }
    return arrived.first(own);
}

bool parser_input::read_pipe(pipe_read_mode mode)
{
    cpu_relax();
    if (end_ == input_end::not_yet && should_stop_ && should_stop_())
        end_ = input_end::stopped;
    if (end_ != input_end::not_yet)
        return false;
    // Moving the unread bytes to the front makes spans from earlier calls invalid.
    std::memmove(buffer_.data(), unread_.data(), unread_.size());
    std::span room = buffer_.subspan(unread_.size());
    // Over USB, the next read is to begin with a packet again.
    if (room.size() > usb_high_speed_packet_size)
        room = room.first(room.size() - room.size() % usb_high_speed_packet_size);
    int count = pipe_.read(&pipe_, room.data(), static_cast<std::uint32_t>(room.size()), mode);
    // Zero bytes are only a pause, after which reading may go on.
    if (count < 0)
        end_ = input_end::closed;
    byte_span arrived = put_back_next_job(room.first(static_cast<std::size_t>(std::max(count, 0))));
    // Both flags change only now, because put_back_next_job() judges this read by what they said
    // after the one before.
    has_begun_ = has_begun_ || !arrived.empty();
    has_paused_ = arrived.empty();
    unread_ = buffer_.first(unread_.size() + arrived.size());
    return !arrived.empty();
}

bool parser_input::fill(std::size_t count)
{
    DBG_ASSERT(count <= buffer_.size());
    while (unread_.size() < count && end_ == input_end::not_yet) {
        read_pipe();
        if (end_ == input_end::not_yet && pipe_.host.must_leave()) {
            pipe_.host.send_away();
            pipe_.report.host_was_silent = true;
            // With bytes left over the host has stopped in the middle of something, so no start is
            // offered for a next document.
            if (unread_.empty())
                pipe_.report.start_of_next = start_of_next_;
            end_ = input_end::timed_out;
        }
    }
    return unread_.size() >= count;
}

bool parser_input::comes_soon()
{
    return !unread_.empty() || read_pipe();
}

bool parser_input::has_more()
{
    return !unread_.empty() || read_pipe(pipe_read_at_once);
}

bool parser_input::starts_with(std::string_view text)
{
    // Growing byte by byte avoids a needless wait: "AX" fails against "ABC" at the second byte,
    // without asking for a third.
    for (std::size_t count = 1; count <= text.size(); ++count) {
        if (as_text(peek(count)) != text.substr(0, count))
            return false;
    }
    return true;
}

bool parser_input::accept(std::string_view text)
{
    return starts_with(text) && !take(text.size()).empty();
}

byte_span parser_input::take_up_to(std::size_t count)
{
    return take(std::min(count, peek_arrived().size()));
}

bool parser_input::read(std::span<std::uint8_t> target)
{
    // Going piece by piece lets the target be larger than the buffer. On failure its front has
    // already been overwritten.
    while (!target.empty()) {
        byte_span piece = take_up_to(target.size());
        if (piece.empty())
            return false;
        std::memcpy(target.data(), piece.data(), piece.size());
        target = target.subspan(piece.size());
    }
    return true;
}

bool parser_input::skip(std::uint32_t count)
{
    while (count > 0) {
        byte_span piece = take_up_to(count);
        if (piece.empty())
            return false;
        count -= static_cast<std::uint32_t>(piece.size());
    }
    return true;
}
