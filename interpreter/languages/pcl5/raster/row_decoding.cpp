#include "interpreter/languages/pcl5/raster/row_decoding.h"

#include <algorithm>

#include "interpreter/languages/pcl5/commands.h"

namespace {

// Moves bytes from the input into a row. Nothing is written beyond either's end.
class row_writer {
public:
    row_writer(std::size_t count, std::span<std::uint8_t> row) : unread(count), rest(row) {}

    bool has_input()
    {
        if (in_hand.empty() && unread > 0) {
            in_hand = HPDataTake(unread);
            unread = in_hand.empty() ? 0 : unread - in_hand.size();
        }
        return !in_hand.empty();
    }

    bool goes_on() { return has_input() && !rest.empty(); }

    std::uint8_t byte() { return has_input() ? take(1)[0] : 0; }

    // The value of a bit field, with the bytes that continue it.
    std::size_t extended(std::size_t value, std::size_t all_ones)
    {
        if (value != all_ones)
            return value;
        std::uint8_t more;
        do {
            more = byte();
            value += more;
        } while (more == 255);
        return value;
    }

    std::span<std::uint8_t> advance(std::size_t count)
    {
        std::span passed = rest.first(std::min(count, rest.size()));
        rest = rest.subspan(passed.size());
        return passed;
    }

    void copy(std::size_t count)
    {
        while (count > 0 && goes_on()) {
            byte_span bytes = take(std::min(count, rest.size()));
            std::ranges::copy(bytes, advance(bytes.size()).begin());
            count -= bytes.size();
        }
    }

    void repeat(std::size_t count)
    {
        if (has_input())
            std::ranges::fill(advance(count), byte());
    }

    // Returns the number of bytes that it has cleared.
    std::size_t clear_rest()
    {
        std::ranges::fill(rest, 0);
        return rest.size();
    }

    void skip_input() { HPDataSkip(unread); }

private:
    byte_span take(std::size_t most)
    {
        byte_span taken = in_hand.first(std::min(most, in_hand.size()));
        in_hand = in_hand.subspan(taken.size());
        return taken;
    }

    std::size_t unread;
    byte_span in_hand;
    std::span<std::uint8_t> rest;
};

void packbits_step(row_writer &row)
{
    int control = row.byte();
    if (control < 128)
        row.copy(control + 1);
    else if (control > 128)
        row.repeat(257 - control);
}

void delta_row_step(row_writer &row)
{
    int command = row.byte();
    row.advance(row.extended(command & 31, 31));
    row.copy((command >> 5) + 1);
}

void replacement_delta_step(row_writer &row)
{
    int command = row.byte();
    if (command & 0x80) {
        row.advance(row.extended(command >> 5 & 3, 3));
        row.repeat(row.extended(command & 31, 31) + 2);
    } else {
        row.advance(row.extended(command >> 3, 15));
        row.copy(row.extended(command & 7, 7) + 1);
    }
}

}  // namespace

HPdecodedRow HPdecodeRow(int method, std::size_t count, std::span<std::uint8_t> plane)
{
    row_writer row(count, plane);
    while (row.goes_on()) {
        if (method == RAS_UNENCODED)
            row.copy(count);
        else if (method == RAS_RUN_LENGTH)
            row.repeat(row.byte() + 1);
        else if (method == RAS_PACKBITS)
            packbits_step(row);
        else if (method == RAS_DELTA_ROW)
            delta_row_step(row);
        else
            replacement_delta_step(row);
    }
    std::size_t cleared = HPusesSeedRow(method) ? 0 : row.clear_rest();
    HPdecodedRow decoded{.length = plane.size() - cleared, .usedAllInput = !row.has_input()};
    row.skip_input();
    return decoded;
}
