// The command-line switches of the debug facility.
#include <algorithm>
#include <cstdlib>

#include "interpreter/runtime/bios/switches.h"
#include "interpreter/runtime/debug/dbg.h"

namespace {

// Comes to 0x3fffffff: a bare -T asks for the reports, but not for the two bits that make the
// interpreter stop or exit.
constexpr std::uint32_t all_memory_reports = ~(DBGMEM_FATAL | DBGMEM_STATE_EXIT);
constexpr std::uint32_t all_timing_reports = 0xffffffff;
constexpr int middle_level = 5;  // a single digit names the levels between it and this one

[[noreturn]] void reject_levels()
{
    BIOSprintf("Bad debug mask, range, or number specified\n");
    BIOSExit(1);
}

// An unknown letter ends the interpreter, so callers can use the result as an index.
int module_of(char letter)
{
    int whom = DBGmoduleOfLetter(letter);
    if (whom == DBGMAX) {
        BIOSprintf("Unknown debug subsystem '%c' specified\n", letter);
        BIOSExit(1);
    }
    return whom;
}

// One or two decimal digits, moving `text` behind them.
int read_level(const char *&text)
{
    auto is_digit = [](char c) { return c >= '0' && c <= '9'; };
    if (!is_digit(*text))
        reject_levels();
    // Reads no third digit: of "123" the 3 stays behind, and set_levels() rejects it because it
    // expects a colon or the end there.
    int level = *text++ - '0';
    if (is_digit(*text))
        level = level * 10 + (*text++ - '0');
    return level;
}

// "V9:12", "V:1E00" or "V9"
void set_levels(const char *text)
{
    // For a bare -D the letter is the terminating zero, which no module has, so `text` never moves
    // beyond the end.
    int whom = module_of(*text);
    ++text;
    // Hexadecimal, unlike the decimal levels; with no digits behind the colon the mask becomes 0.
    if (*text == ':') {
        DBGsetMask(whom, static_cast<std::uint32_t>(std::strtoul(text + 1, nullptr, 16)));
        return;
    }
    const char *digits = text;
    int lo = read_level(text);
    // Only a single digit has this short form: "V3" means 3 to 5 and "V8" means 5 to 8. "V12"
    // falls through and is rejected for its missing colon.
    if (*text == 0 && text == digits + 1) {
        DBGsetRange(whom, std::min(lo, middle_level), std::max(lo, middle_level));
        return;
    }
    if (*text++ != ':')
        reject_levels();
    int hi = read_level(text);
    // `lo` needs no test against 31, as it can't exceed `hi`.
    if (*text || hi < lo || hi > 31)
        reject_levels();
    DBGsetRange(whom, lo, hi);
}

void suppress_warnings(char letter)
{
    // A bare -W silences all modules.
    if (!letter) {
        BIOSprintf("*** Suppressing ALL warnings ***\n");
        for (int whom = 0; whom < DBGMAX; ++whom)
            DBGsetWarnings(whom, 0);
        return;
    }
    int whom = module_of(letter);
    BIOSprintf("Suppressing warning for sub sys %d\n", whom);
    DBGsetWarnings(whom, 0);
}

// Reads a switch like "-T11"; false when it isn't there.
bool read_mask(int argc, char *argv[], const char *prefix, std::uint32_t all, std::uint32_t *mask)
{
    const char *text;
    // Without the switch `mask` stays unset, so callers use it only after true. A bare prefix
    // stands for `all`.
    if (!optFindPrefix(argc, argv, &text, prefix))
        return false;
    *mask = *text ? static_cast<std::uint32_t>(std::strtoul(text, nullptr, 16)) : all;
    optRemovePrefix(argc, argv, prefix);
    return true;
}

}  // namespace

int DBGparseOptions(int argc, char *argv[])
{
    // The switches stay in the arguments then, neither read nor emptied.
    if (optIsGiven(argc, argv, "-help")) {
        dbgUsage();
        return 0;
    }
    for (int i = 1; i < argc; ++i) {
        const char *text = argv[i];
        // The dash is optional, so any argument that begins with D or W is read as a switch.
        if (*text == '-')
            ++text;
        if (*text == 'D')
            set_levels(text + 1);
        else if (*text == 'W')
            suppress_warnings(text[1]);
        else
            continue;
        // Emptied in place, so the positions of the other arguments and `argc` stay the same.
        argv[i][0] = 0;
    }
    return 0;
}

int DBGmemoryOption(int argc, char *argv[])
{
    std::uint32_t mask;
    // Without -T the mask keeps its value and nothing is printed.
    if (read_mask(argc, argv, "-T", all_memory_reports, &mask)) {
        DBGsetMemoryMask(mask);
        BIOSprintf("setting memory usage reporting mask %x\n", mask);
    }
    return 0;
}

int DBGtimingOption(int argc, char *argv[])
{
    std::uint32_t mask;
    if (read_mask(argc, argv, "-U", all_timing_reports, &mask)) {
        DBGsetTimingMask(mask);
        BIOSprintf("setting timing reporting mask %x\n", mask);
    }
    return 0;
}
