// parser_input.h: buffered reading of a pipe, for parsers.
//
// A read waits as long as a host may be waited for at that stage. Once the data has ended, for
// whatever reason, no more is read. What is left in the buffer goes back into the pipe at the end,
// for the next parser.
#pragma once

#include <cstdint>
#include <functional>
#include <span>

#include "common/base/bytes/byte_reader.h"
#include "common/system/pipes/connect_mgr.h"

enum class input_end : std::uint8_t {
    not_yet,
    closed,
    timed_out,
    stopped,    // `should_stop` has said so
    restarted,  // the host has cut its job off, and the next one is in the pipe
};

class parser_input {
public:
    // `should_stop` is asked before each read of the pipe, and after each pause while it is silent.
    parser_input(IOReg &pipe, std::span<std::uint8_t> buffer,
                 std::function<bool()> should_stop = {});
    ~parser_input();
    parser_input(const parser_input &) = delete;
    parser_input &operator=(const parser_input &) = delete;

    // The next `count` bytes, which stay unread; fewer at the end of the data. The count must fit
    // the buffer. The bytes are valid until the next call.
    byte_span peek(std::size_t count)
    {
        if (unread_.size() < count && !fill(count))
            return unread_;
        return unread_.first(count);
    }
    // All that is in the buffer, after waiting for at least one byte.
    byte_span peek_arrived()
    {
        peek(1);
        return unread_;
    }
    // Like peek(), but reads them. Gives none when there are fewer.
    byte_span take(std::size_t count)
    {
        if (unread_.size() < count && !fill(count))
            return {};
        byte_span taken = unread_.first(count);
        unread_ = unread_.subspan(count);
        return taken;
    }
    // Waits for no more bytes than it takes to tell.
    bool starts_with(std::string_view text);
    // Reads the text if it comes next.
    bool accept(std::string_view text);

    // For any length. Return false when the data ends before.
    bool read(std::span<std::uint8_t> target);
    bool skip(std::uint32_t count);

    // Whether there is more before the host makes a pause. The data hasn't ended if there isn't.
    bool comes_soon();
    // Whether there is more already.
    bool has_more();

    // Something is complete, and this is what the host is to do next. Before the first call, that
    // is host_stage::may_go_on.
    void enter(host_stage stage)
    {
        pipe_.host.enter(stage);
        start_of_next_ = {};
    }
    // The same behind a page that may be the last. If the host pauses until others print, its next
    // page becomes a document of its own: then `start`, whose text must stay, is put before it.
    void enter_end(std::string_view start)
    {
        enter(connmgr_stage_at_end(&pipe_));
        start_of_next_ = start;
    }

    input_end end() const { return end_; }

private:
    bool fill(std::size_t count);
    // Adds to the buffer what comes before a pause, or what is there.
    bool read_pipe(pipe_read_mode mode = pipe_read_briefly);
    void put_back(byte_span bytes);
    // Returns what belongs to this job. When that is nothing, the data has ended.
    byte_span put_back_next_job(byte_span arrived);
    // Takes at least one byte and at most `count`. None when the data has ended.
    byte_span take_up_to(std::size_t count);

    IOReg &pipe_;
    std::span<std::uint8_t> buffer_;
    byte_span unread_;
    std::function<bool()> should_stop_;
    input_end end_ = input_end::not_yet;
    std::string_view start_of_next_;
    bool has_begun_ = false;
    bool has_paused_ = false;
};
