// commands.h: PCL 5's parameterised commands, the tables of their handlers, and their data.
//
//     ESC & l 1 o 2 A     is two commands: "&lO" with the value 1, and "&lA" with the value 2
//
// Each subject has a table of its commands. A handler isn't called while a macro is being defined,
// nor for a value with two signs, unless its flags ask for that.
#pragma once

#include <cstdint>
#include <span>

#include "common/base/bytes/byte_reader.h"
#include "interpreter/graphics/device/memory.h"

// The sign of a value. REL_ERROR is for a value with two.
enum HPsign : std::uint8_t { REL_NONE, REL_PLUS, REL_MINUS, REL_ERROR };

constexpr int FRACTION_ONE = 10000;

struct HPcommand {
    char opening;  // the character after ESC
    // The lower-case letter after that. Without one, a blank after "(", ")" and "%", else "?".
    char group;
    char finalChar;  // as it came: in lower case when the sequence goes on
    HPsign rel;
    std::int32_t value;     // the magnitude's integer part; at most 65535, except for "(s"
    std::int32_t fraction;  // in ten-thousandths

    char letter() const { return finalChar & ~0x20; }
    bool primary() const { return opening == '('; }
    int signedValue() const { return rel == REL_MINUS ? -value : value; }

    // The magnitude in a unit that is `unit` times smaller, truncated.
    std::int64_t times(std::int64_t unit) const
    {
        return unit * value + unit * fraction / FRACTION_ONE;
    }

    std::int64_t timesRounded(std::int64_t unit) const { return (times(2 * unit) + 1) / 2; }

    std::int64_t timesRoundedUp(std::int64_t unit) const
    {
        return unit * value + (unit * fraction + FRACTION_ONE - 1) / FRACTION_ONE;
    }
};

enum HPcommandFlags : std::uint8_t {
    CMD_DATA = 1,      // `value` bytes follow, as they do after every "W" of a group
    CMD_ANY_SIGN = 2,  // also with REL_ERROR
    CMD_DEFINING = 4,  // also while a macro is being defined
};

struct HPcommandEntry {
    // Opening, group and letter. "(" stands for ")" too, and "?" for any letter.
    char name[4];
    void (*run)(const HPcommand &command);
    std::uint8_t flags = 0;
};

using HPcommandTable = std::span<const HPcommandEntry>;

// Calls the command's handler, and skips the data that it leaves unread.
void HPDoEscape(const HPcommand &command);

// The data of the command that runs. No read goes beyond it. When the input ends early, nothing is
// left, and the parser finds the end by itself.
std::size_t HPDataLeft();
int HPDataByte();                             // negative when nothing is left
bool HPDataRead(std::span<std::uint8_t> to);  // false when there was less; the rest stays as it was
byte_span HPDataTake(std::size_t count);      // at most so many, valid until the next read
void HPDataSkip(std::size_t count);

// All the data that is left, in a block of its own. Empty when there is none, when the input ends
// early, and after a report that memory is lacking.
struct HPdataBlock {
    PDIowned<std::uint8_t[]> memory;
    byte_span bytes;
};
HPdataBlock HPDataCollect(byte_span head = {});  // `head` is put in front

// Ends the job after this command, as aborted: a marked page is ejected, and the rest is skipped.
void HPFailJob();
