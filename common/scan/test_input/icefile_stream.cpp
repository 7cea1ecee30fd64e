#include "common/scan/test_input/icefile_stream.h"

#include <array>
#include <cstdio>
#include <string>

#include "common/base/bytes/byte_writer.h"
#include "common/base/memory/memory.h"
#include "common/scan/support/scanlog.h"
#include "common/scan/test_input/icefile_input.h"
#include "common/system/pipes/connect_mgr.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::size_t header_words = 5, open_words = 7, data_words = 4;

// A channel's number is only checked: lines are taken in the order in which they come.
constexpr std::uint32_t most_channels = 6;
constexpr std::uint32_t most_data_bytes = 16 * 1024 * 1024;
constexpr int most_silent_seconds = 120;

// The host has gone or is silent. The scanner's errors have no number of their own for it.
constexpr SCANERR pipe_failed = SCANERR_QUEUE_FULL;

class stream {
public:
    explicit stream(IOReg *pipe) : pipe_{pipe} {}

    SCANERR run()
    {
        // While no scan waits for a picture, each packet is answered alone, and holds up nobody.
        SCANERR scerr;
        do
            scerr = serve_packet();
        while (scerr == SCANERR_NONE && !is_done_ && is_awaited());
        return scerr;
    }

private:
    SCANERR serve_packet();
    SCANERR open_input();
    SCANERR take_data();
    SCANERR close_input();

    SCANERR read(std::span<std::uint8_t> bytes);
    template <std::size_t count>
    SCANERR read_words(std::array<std::uint32_t, count> &words);
    SCANERR send(icefile_opcode opcode, byte_span payload = {});
    SCANERR send_error(std::string_view text);

    // A scan may have all its rows before the host closes the picture.
    bool is_awaited() const { return input_.is_open() || icefile_is_awaited(); }

    IOReg *pipe_;
    icefile_input input_;
    bool is_done_ = false;
};

SCANERR stream::serve_packet()
{
    std::array<std::uint32_t, header_words> header;
    if (SCANERR scerr = read_words(header); scerr != SCANERR_NONE)
        return scerr;
    const auto &[magic, opcode, unused, unused_too, length] = header;
    switch (opcode) {
    case icefile_open:
        return open_input();
    case icefile_data:
        return take_data();
    case icefile_close:
        is_done_ = true;
        return close_input();
    default:
        scanlog_print1("%s ignored unknown icefile message opcode=%#x len=%d\n", __func__, opcode,
                       length);
        return send_error("unknown icefile opcode");
    }
}

SCANERR stream::open_input()
{
    std::array<std::uint32_t, open_words> wanted;
    if (SCANERR scerr = read_words(wanted); scerr != SCANERR_NONE)
        return scerr;
    const std::uint32_t channels = wanted[0];
    scanlog_print2("icefile open channels=%d channels=[%d,%d,%d]\n", channels, wanted[1], wanted[2],
                   wanted[3]);
    SCANERR scerr = SCANERR_INVALID_PARAM;
    if (channels == 1 || channels == 3)
        scerr = input_.open();
    else
        scanlog_print1("%s num_channels=%d not in (1,3)\n", __func__, channels);
    if (scerr != SCANERR_NONE)
        return send_error("open failed! scerr=" + std::to_string(scerr));
    std::uint8_t info[3 * sizeof(std::uint32_t)];
    byte_writer out{info};
    out.be32(input_.image().total_rows);
    out.be32(input_.image().pixels_per_row);
    out.be32(icefile_input::lines_per_buffer);
    return send(icefile_ack, info);
}

SCANERR stream::take_data()
{
    std::array<std::uint32_t, data_words> header;
    if (SCANERR scerr = read_words(header); scerr != SCANERR_NONE)
        return scerr;
    auto [channel, unused, bytes_per_line, left] = header;
    if (!input_.is_open()) {
        scanlog_print1("%s icefile not open!\n", __func__);
        return SCANERR_NOT_PERMITTED;
    }
    if (bytes_per_line != input_.bytes_per_line() || channel >= most_channels ||
        left > most_data_bytes) {
        scanlog_print1("%s invalid data header bytes_per_row packet=%d expected=%d\n", __func__,
                       bytes_per_line, input_.bytes_per_line());
        return SCANERR_INVALID_PARAM;
    }
    SCANERR scerr = SCANERR_NONE;
    while (left > 0 && scerr == SCANERR_NONE) {
        std::span room = input_.free_room();
        const auto next = std::min<std::uint32_t>(left, static_cast<std::uint32_t>(room.size()));
        scerr = read(room.first(next));
        if (scerr == SCANERR_NONE)
            scerr = input_.add(next);
        left -= next;
    }
    return scerr;
}

SCANERR stream::close_input()
{
    scanlog_print2("%s icefile close message\n", __func__);
    const bool was_open = input_.is_open();
    const SCANERR scerr = was_open ? input_.flush() : SCANERR_NOT_PERMITTED;
    input_.close();
    if (scerr == SCANERR_NONE)
        return send(icefile_ack);
    const SCANERR sent = send_error("close failed! scerr=" + std::to_string(scerr));
    return was_open ? scerr : sent;  // what was never open has harmed no scan
}

// --- the pipe

SCANERR stream::read(std::span<std::uint8_t> bytes)
{
    for (int silent_seconds = 0; !bytes.empty();) {
        const int got = pipe_->read(pipe_, bytes.data(), static_cast<std::uint32_t>(bytes.size()),
                                    pipe_read_briefly);
        if (got > 0) {
            bytes = bytes.subspan(static_cast<std::size_t>(got));
            silent_seconds = 0;
            continue;
        }
        if (got < 0) {
            scanlog_print1("%s pipe_read() error: retcode=%d\n", __func__, got);
            return pipe_failed;
        }
        ++silent_seconds;
        if (silent_seconds > most_silent_seconds || !is_awaited()) {
            scanlog_print1("%s pipe read timeout\n", __func__);
            return pipe_failed;
        }
        tx_thread_sleep(TX_TICKS_PER_SECOND);
    }
    return SCANERR_NONE;
}

template <std::size_t count>
SCANERR stream::read_words(std::array<std::uint32_t, count> &words)
{
    std::uint8_t bytes[count * sizeof(std::uint32_t)];
    const SCANERR scerr = read(bytes);
    byte_reader in{bytes};
    for (std::uint32_t &word : words)
        word = in.be32();
    return scerr;
}

SCANERR stream::send(icefile_opcode opcode, byte_span payload)
{
    const std::size_t length = header_words * sizeof(std::uint32_t) + payload.size();
    mem_owner<std::uint8_t> packet{
        static_cast<std::uint8_t *>(mem_malloc(static_cast<std::uint32_t>(length)))};
    if (!packet)
        return SCANERR_OUT_OF_MEMORY;
    byte_writer out{{packet.get(), length}};
    out.be32(icefile_magic_number);
    out.be32(opcode);
    out.fill(2 * sizeof(std::uint32_t));
    out.be32(static_cast<std::uint32_t>(length));
    out.bytes(payload);
    const int sent = pipe_->write(pipe_, packet.release(), static_cast<std::uint32_t>(length));
    return sent < 0 ? pipe_failed : SCANERR_NONE;
}

SCANERR stream::send_error(std::string_view text)
{
    return send(icefile_error, as_byte_span(std::string{text} + '\0'));
}

}  // namespace

SCANERR icefile_run_stream(IOReg *pipe)
{
    return stream{pipe}.run();
}
