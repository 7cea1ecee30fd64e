/*
 * Keeps the debug settings of the modules in one static table, along with two masks that belong to
 * no module. The macros of the header look up a module's mask or warnings flag here before they
 * print. A failed assertion is reported through the flag and then ends in DBGfatal(), whatever the
 * flag says. The functions that take levels turn them into an unbroken run of mask bits.
 */
#include "interpreter/runtime/debug/dbg.h"

#include <bit>
#include <string_view>

namespace {

constexpr int top_level = 31;

// A row's place in the table is its number in DBGmodule, so a new module needs its row at the same
// position. Traces start switched off and warnings switched on.
struct debug_module {
    char letter;  // on the command line
    const char *name;
    std::uint32_t mask = 0;
    bool warnings = true;
};

// By DBGmodule.
debug_module modules[DBGMAX] = {
    {'A', "Debug"},
    {'B', "Speedo"},
    {'C', "PDI"},
    {'D', "Display List"},
    {'E', "Engine"},
    {'F', "PDI1 Fonts"},
    {'G', "GL2"},
    {'H', "Input/Output"},
    {'I', "Intellifont"},
    {'J', "Metrics"},
    {'K', "Compression"},
    {'M', "System"},
    {'N', "PDL Memory Mgr"},
    {'O', "Options Mgr"},
    {'P', "PDI1"},
    {'Q', "Print Queue Mgr"},
    {'R', "State Manager"},
    {'S', "PostScript"},
    {'T', "Tasker"},
    {'U', "Image Interpreter"},
    {'V', "PCL"},
    {'W', "Front Panel"},
    {'X', "XPS Interpreter"},
    {'Y', "PJL"},
    {'Z', "BIOS"},
    {'b', "Buffer Manager"},
    {'d', "Output Driver"},
    {'e', "Application"},
    {'f', "Font File System"},
    {'g', "Google Cloud"},
    {'h', "Node I/O"},
    {'i', "I/O Node"},
    {'j', "Jobs"},
    {'l', "Pipelines"},
    {'n', "Nodes"},
    {'o', "Spool"},
    {'p', "XML print apps"},
    {'q', "QA"},
    {'r', "File System Interface"},
    {'s', "Sniffer"},
    {'t', "PDL shared image code"},
    {'u', "PCL-XL Parser"},
    {'v', "Renderers"},
    {'w', "Event Manager"},
    {'z', "Web protocols"},
    {'1', "CCM - Color Conversion Manager"},
    {'2', "ICC - ICC Profile Parser"},
    {'3', "HTTP"},
    {'4', "PDF"},
    {'5', "FreeType2"},
    {'6', "Font Fusion"},
};

std::uint32_t memory_mask;
std::uint32_t timing_mask;

// The mask of the levels `lo` to `hi`.
std::uint32_t levels(int lo, int hi)
{
    // The left shift clears the bits below `lo`, the right shift those above `hi`: levels 4 to 9
    // give 0xfffffff0 & 0x3ff = 0x3f0. Both must be 0 to 31, or a shift would be undefined.
    return (~0u << lo) & (~0u >> (top_level - hi));
}

const char *source_name(const char *path)
{
    constexpr std::string_view top = "interpreter/";
    // Looks for the last occurrence, so directories of the same name further up don't matter:
    // "/a/interpreter/runtime/x.cpp" gives "runtime/x.cpp". The result points into `path`, which
    // is returned whole when nothing is found.
    std::size_t at = std::string_view(path).rfind(top);
    return at == std::string_view::npos ? path : path + at + top.size();
}

}  // namespace

void DBGassertFailed(int whom, const char *condition, const char *source, int line)
{
    // Only this message depends on the warnings flag; the stop that follows doesn't.
    DBGwarn(whom, "Assert failed: \"%s\" ../%s:%d\n", condition, source_name(source), line);
    DBGfatal(source, line);
}

void DBGfatal(const char *source, int line)
{
    BIOSprintf("Fatal at line %d in ../%s\n", line, source_name(source));
    BIOSFatal();
}

// `whom` indexes the table directly, so it must be a module below DBGMAX; the same goes for the
// next three functions.
int DBGenabled(int whom)
{
    return modules[whom].warnings;
}

std::uint32_t DBGmask(int whom)
{
    return modules[whom].mask;
}

void DBGsetMask(int whom, std::uint32_t mask)
{
    modules[whom].mask = mask;
}

void DBGsetWarnings(int whom, int enabled)
{
    modules[whom].warnings = enabled != 0;
}

void DBGsetRange(int whom, int lo, int hi)
{
    DBGassert(lo >= 0 && hi <= 31);
    DBGassert(lo <= hi);
    DBGassert(whom >= (int)DBG && whom < (int)DBGMAX);
    modules[whom].mask = levels(lo, hi);
}

void DBGsetLow(char letter, int lo)
{
    DBGassert(lo >= 0 && lo <= 31);
    int whom = DBGmoduleOfLetter(letter);
    if (whom == DBGMAX)
        return;
    std::uint32_t mask = modules[whom].mask;
    // The highest level that is on, or 0 for an empty mask, so that only `lo` is switched on then.
    // From 0x3f0, a `lo` of 8 keeps 9 as the top and gives 0x300. Gaps in the old mask are filled:
    // 0xa1 with a `lo` of 2 becomes 0xfc.
    int highest = mask ? top_level - std::countl_zero(mask) : 0;
    modules[whom].mask = levels(lo, lo > highest ? lo : highest);
}

std::uint32_t DBGsetHigh(char letter, int hi)
{
    DBGassert(hi >= 0 && hi <= 31);
    int whom = DBGmoduleOfLetter(letter);
    if (whom == DBGMAX)
        return 0;
    std::uint32_t mask = modules[whom].mask;
    // An empty mask counts as starting at the top level, so only `hi` is switched on. From 0x3f0,
    // whose lowest level is 4, a `hi` of 2 gives 0x4.
    int lowest = mask ? std::countr_zero(mask) : top_level;
    modules[whom].mask = levels(hi < lowest ? hi : lowest, hi);
    return modules[whom].mask;
}

// Upper and lower case differ: 'B' and 'b' are two modules.
int DBGmoduleOfLetter(char letter)
{
    int whom = 0;
    while (whom < DBGMAX && modules[whom].letter != letter)
        ++whom;
    return whom;
}

char DBGmoduleLetter(int whom)
{
    DBGassert(whom >= (int)DBG && whom < (int)DBGMAX);
    return modules[whom].letter;
}

const char *DBGmoduleName(int whom)
{
    DBGassert(whom >= (int)DBG && whom < (int)DBGMAX);
    return modules[whom].name;
}

void DBGsetMemoryMask(std::uint32_t mask)
{
    memory_mask = mask;
}

std::uint32_t DBGmemoryMask()
{
    return memory_mask;
}

void DBGsetTimingMask(std::uint32_t mask)
{
    timing_mask = mask;
}

std::uint32_t DBGtimingMask()
{
    return timing_mask;
}

void DBGreportMemory()
{
    std::size_t size = BIOSMemSize();
    BIOSprintf("Physical Memory      %.3f    (%d)\n", static_cast<double>(size) / 1048576,
               static_cast<int>(size));
}
