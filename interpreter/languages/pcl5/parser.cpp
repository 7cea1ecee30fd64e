// The grammar of escape sequences:
//
//     ESC c                               c from "0" to "~": a command of two characters
//     ESC opening [group] {value letter}  opening from "!" to "/", or "|"; group in lower case
//
//     value = [sign] [digits] ["." digits]
//
// Each letter completes a command; one in upper case ends the sequence too. Text between "<" and
// ">" is a comment. A byte that can't stand in a sequence ends it, and is printed.
#include "interpreter/languages/pcl5/parser.h"

#include <algorithm>
#include <array>
#include <string_view>
#include <utility>

#include "interpreter/host/cancel.h"
#include "interpreter/languages/input/exit_language.h"
#include "interpreter/languages/pcl5/commands.h"
#include "interpreter/languages/pcl5/job_commands.h"
#include "interpreter/languages/pcl5/plotting.h"
#include "interpreter/languages/pcl5/raster/raster.h"
#include "interpreter/languages/pcl5/source.h"
#include "interpreter/languages/pcl5/state.h"
#include "interpreter/languages/pcl5/text.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/nodes/events.h"

namespace {

constexpr int largest_value = 65535;
constexpr int largest_font_value = 1'000'000'000;  // downloads may be longer than 64 KiB
constexpr int uel_value = 12345;
constexpr int uel_length = UEL.size();
constexpr int bytes_between_interrupts = 32;
constexpr char no_group = '?';
constexpr std::string_view raster_groups = "rbtpvlm";  // after "*"; all others end an image

enum char_class : std::uint8_t {
    BAD,  // control codes, and codes from 127 on
    ESCAPE,
    SPACE,
    MARK,  // ! " # $ & ' * , / |
    PAREN,
    PERCENT,
    SIGN,
    POINT,
    DIGIT,
    OTHER,  // : ; = ?
    UPPER,
    UNDERSCORE,
    LOWER,
    LESS,
    GREATER,
    CLASSES
};

constexpr auto classes = [] {
    std::array<char_class, 256> table{};
    auto range = [&](int first, int last, char_class kind) {
        std::fill(&table[first], &table[last + 1], kind);
    };
    auto each = [&](std::string_view members, char_class kind) {
        for (char c : members)
            table[c] = kind;
    };
    range('0', '9', DIGIT);
    range('@', '^', UPPER);
    range('`', '~', LOWER);
    each("\x1b", ESCAPE);
    each(" ", SPACE);
    each("!\"#$&'*,/|", MARK);
    each("()", PAREN);
    each("%", PERCENT);
    each("+-", SIGN);
    each(".", POINT);
    each(":;=?", OTHER);
    each("_", UNDERSCORE);
    each("<", LESS);
    each(">", GREATER);
    return table;
}();

// In the order in which they follow each other: the parser compares them.
enum grammar_state : std::uint8_t {
    TXT,  // text
    ESD,  // after ESC
    FNT,  // after ESC ( or ESC )
    PCT,  // after ESC %
    GRP,  // after another opening
    VAL,  // before a value
    INT,  // in its integer part
    FRC,  // in its fraction
    END,  // after it
    HID,  // in a comment
    STATES
};

// clang-format off
constexpr grammar_state transitions[STATES][CLASSES] = {
//   bad  ESC  ' '  mark (    %    +    .    0    :    A    _    a    <    >
    {TXT, ESD, TXT, TXT, TXT, TXT, TXT, TXT, TXT, TXT, TXT, TXT, TXT, TXT, TXT},  // TXT
    {TXT, ESD, TXT, GRP, FNT, PCT, GRP, GRP, TXT, TXT, TXT, TXT, TXT, TXT, TXT},  // ESD
    {TXT, ESD, VAL, VAL, VAL, VAL, VAL, VAL, INT, VAL, TXT, TXT, VAL, HID, VAL},  // FNT
    {TXT, ESD, VAL, VAL, VAL, VAL, VAL, VAL, INT, VAL, TXT, TXT, VAL, HID, VAL},  // PCT
    {TXT, ESD, VAL, VAL, VAL, VAL, VAL, VAL, VAL, VAL, TXT, TXT, VAL, HID, VAL},  // GRP
    {TXT, ESD, VAL, VAL, VAL, VAL, VAL, FRC, INT, VAL, TXT, TXT, VAL, HID, VAL},  // VAL
    {TXT, ESD, END, END, END, VAL, END, FRC, INT, END, TXT, TXT, VAL, HID, END},  // INT
    {TXT, ESD, END, END, END, END, END, END, FRC, END, TXT, TXT, VAL, HID, VAL},  // FRC
    {TXT, ESD, END, END, END, END, END, END, END, END, TXT, TXT, VAL, HID, VAL},  // END
    {TXT, ESD, HID, HID, HID, HID, HID, HID, HID, HID, HID, HID, HID, HID, HID},  // HID
};
// clang-format on

struct {
    bool failed;
    char font_opening;
    unsigned bytes;
} job;

class parser {
public:
    int run()
    {
        while (!end) {
            // Remembered, so that the parsers of all the macros that play end at once.
            if (++job.bytes % bytes_between_interrupts == 0 && hostYieldAndCheckCancel())
                job.failed = true;
            if (job.failed)
                return NODE_EOJ_ABORTED;
            int byte = HPReadByte();
            if (byte < 0)
                return byte;
            PCL_TRACE(BYTES, "PCL: char '%c'  (0x%x, %d, %d)\n", byte, byte, classes[byte], state);
            take(byte);
        }
        return end;
    }

private:
    void take(std::uint8_t byte)
    {
        char_class kind = classes[byte];
        grammar_state was = std::exchange(state, transitions[state][kind]);
        length = kind == ESCAPE ? 1 : std::min(length, uel_length) + 1;

        if (kind == ESCAPE) {
            // A sequence that is broken off before a value ends an image, too.
            if (was == VAL)
                HPrasterEnd();
        } else if (was == TXT) {
            if (!HPsource.macroDef)
                HPprintTextByte(byte);
        } else if (was == HID) {
            PCL_TRACE(BYTES, "PCL: hidden char '%c'  (0x%x), ", byte, byte);
            // Of the codes that can't stand in a sequence, only control codes end a comment.
            if (kind == GREATER)
                state = after_comment;
            else if (byte > '~')
                state = HID;
        } else if (was == ESD) {
            take_after_escape(byte, kind);
        } else if (kind == BAD || kind == UNDERSCORE) {
            print_offender(byte);
        } else if (kind == LESS) {
            after_comment = was >= INT ? END : VAL;
        } else if (was == GRP || (was < GRP && kind == LOWER)) {
            take_group(byte, kind);
        } else {
            take_value(byte, kind, was);
        }
    }

    void take_after_escape(std::uint8_t byte, char_class kind)
    {
        if (kind == BAD || kind == SPACE)
            return print_offender(byte);
        if (byte != '*')
            HPrasterEnd();
        if (state == TXT)
            return HPDoTwoCharEscape(byte);
        command.opening = byte;
        command.group = state == GRP ? no_group : ' ';
        clear_value();
        if (kind == PAREN)
            job.font_opening = byte;
    }

    void take_group(std::uint8_t byte, char_class kind)
    {
        if (kind == UPPER)
            PCL_TRACE(SYNTAX, "PCL: Bad Escape Sequence:  Print out nothing.\n");
        if (kind != LOWER)
            return;
        command.group = byte == '`' ? no_group : byte;
        if (raster_groups.find(byte) == raster_groups.npos)
            HPrasterEnd();
        if (command.opening == '*' && byte == 'o')
            parse.colorUsed = true;
    }

    void take_value(std::uint8_t byte, char_class kind, grammar_state was)
    {
        if (kind == UPPER || kind == LOWER) {
            dispatch(byte);
        } else if (kind == SIGN && (was == PCT || was == VAL)) {
            HPsign sign = byte == '+' ? REL_PLUS : REL_MINUS;
            command.rel = command.rel == REL_NONE ? sign : REL_ERROR;
        } else if (kind == DIGIT && was == FRC) {
            fraction_weight /= 10;
            command.fraction += (byte - '0') * fraction_weight;
        } else if (kind == DIGIT && was != END) {
            command.value = limited((was == INT ? command.value * 10LL : 0) + byte - '0');
        }
    }

    int limited(std::int64_t value) const
    {
        bool is_font = command.group == 's' && classes[command.opening] == PAREN;
        return std::min<std::int64_t>(value, is_font ? largest_font_value : largest_value);
    }

    void clear_value()
    {
        command.rel = REL_NONE;
        command.value = command.fraction = 0;
        fraction_weight = FRACTION_ONE;
    }

    void dispatch(char letter)
    {
        command.finalChar = letter;
        if (command.opening == '%' && command.group == ' ')
            HPDoPercent();
        else
            HPDoEscape(command);
        clear_value();
    }

    void HPDoPercent()
    {
        if (command.letter() == 'B') {
            state = TXT;
            bool at_cursor = command.value % 2;
            HPRunGL2(at_cursor);
        } else if (command.finalChar == 'X' && command.value == uel_value && !HPsource.macroLevel) {
            PCL_TRACE(EVENTS, "HPDoPercent: UEL\n");
            // Only the exact sequence is pushed back. PJL doesn't know any other spelling, which
            // would start PCL 5 again and again.
            if (command.rel == REL_MINUS && length == uel_length)
                for (int i = 0; i < uel_length; ++i)
                    HPUnreadByte();
            end = NODE_EOJ_NORMAL;
        }
    }

    static void print_offender(std::uint8_t byte)
    {
        PCL_TRACE(SYNTAX, "PCL: Bad Escape Sequence:  Print out offending character.\n");
        HPrasterEnd();
        if (!HPsource.macroDef)
            HPDoControlChar(byte);
    }

    grammar_state state = TXT;
    grammar_state after_comment = VAL;
    HPcommand command{};
    int fraction_weight = 0;  // of the last digit
    int length = 0;           // of the sequence; stops counting beyond a UEL's
    int end = 0;              // the node event that ends the parser, once there is one
};

}  // namespace

int PCL()
{
    PCL_TRACE(CYCLE, "PCL():\n");
    int end = parser().run();
    PCL_TRACE(CYCLE, "PCL: EXIT PCL()\n");
    return end;
}

void HPFailJob()
{
    job.failed = true;
}

bool HPJobHasFailed()
{
    return job.failed;
}

void HPClearFailure()
{
    job.failed = false;
}

char HPTakeFontOpening()
{
    return std::exchange(job.font_opening, 0);
}
