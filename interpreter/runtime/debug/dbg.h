// dbg.h: what the modules of the interpreter report, and how a broken invariant stops it.
//
// Every module has a trace mask (bit n prints level n) and a flag for its warnings. `whom` is the
// module, a DBGmodule. All of it may be called at any time, also before the interpreter has memory.
#pragma once

#include <cstdint>

#include "interpreter/runtime/bios/bios.h"

enum DBGmodule : int {
    DBG = 0,  // assertions of all modules
    DBGSPEEDO,
    DBGPDI,
    DBGDISPLAYLIST,
    DBGENGINE,
    DBGPDI1FONTS,
    DBGGL2,
    DBGIO,  // channels
    DBGINTELLIFONT,
    DBGMETRICS,
    DBGCOMPRESSION,
    DBGSYSTEM,
    DBGMEMORY,
    DBGOPTIONS,
    DBGPDI1,
    DBGPRINTQUEUE,
    DBGSTATEMANAGER,
    DBGPOSTSCRIPT,
    DBGTASKER,
    DBGIMAGE,
    DBGPCL,
    DBGFRONTPANEL,
    DBGXPS,
    DBGPJL,
    DBGBIOS,
    DBGBUFFERMANAGER,
    DBGOUTPUTDRIVER,
    DBGAPPLICATION,
    DBGFONTFILES,
    DBGGOOGLECLOUD,
    DBGNODEINPUT,  // node input and output
    DBGIONODE,
    DBGJOBS,
    DBGPIPELINES,
    DBGNODES,
    DBGSPOOL,
    DBGXMLAPPS,
    DBGQA,
    DBGFILESYSTEM,
    DBGSNIFFER,
    DBGSHAREDIMAGE,
    DBGPCLXL,
    DBGRENDERERS,
    DBGEVENTS,
    DBGWEB,
    DBGCOLOR,
    DBGICC,
    DBGHTTP,
    DBGPDF,
    DBGFREETYPE,
    DBGFONTFUSION,
    DBGMAX
};

// Levels of DBGSYSTEM, which every module uses while it starts.
constexpr std::uint32_t DBGSYSTEM_STEPS = 0x10;
constexpr std::uint32_t DBGSYSTEM_SETTINGS = 0x40;

// Bits of the memory-report mask, which the switch -T sets: when the state of the memory is
// printed.
constexpr std::uint32_t DBGMEM_STARTUP = 0x8;
constexpr std::uint32_t DBGMEM_LANGUAGES = 0x20;
constexpr std::uint32_t DBGMEM_SNIFFER = 0x200000;
constexpr std::uint32_t DBGMEM_STATE = 0x10000000;  // before the first job
constexpr std::uint32_t DBGMEM_FATAL = 0x40000000;  // a job out of memory stops the interpreter
constexpr std::uint32_t DBGMEM_STATE_EXIT = 0x80000000;  // exit after DBGMEM_STATE's report

// Stops the interpreter unless `condition` holds. Only for what a fault of our own could break:
// print data is checked, never asserted. The report quotes the condition as it is written, so
// rewriting a condition changes the report.
#define DBGassert(condition) DBGassertFor(DBG, condition)

// The same with the warnings flag of another module.
#define DBGassertFor(whom, condition)                                                              \
    ((condition) ? static_cast<void>(0) : DBGassertFailed(whom, #condition, __FILE__, __LINE__))

// Stops the interpreter at this line.
#define DBGstop() DBGfatal(__FILE__, __LINE__)

// Prints a trace line when one of the module's trace `levels` (a mask) is on.
#define DBGprint(whom, levels, ...)                                                                \
    ((DBGmask(whom) & (levels)) ? BIOSprintf(__VA_ARGS__) : static_cast<void>(0))

// Prints a warning when the module's warnings are on.
#define DBGwarn(whom, ...) (DBGenabled(whom) ? BIOSprintf(__VA_ARGS__) : static_cast<void>(0))

// Reports name a source from the top of the interpreter: "../runtime/channels/channel.cpp".
[[noreturn]] void DBGassertFailed(int whom, const char *condition, const char *source, int line);
[[noreturn]] void DBGfatal(const char *source, int line);

int DBGenabled(int whom);  // whether its warnings are on
std::uint32_t DBGmask(int whom);
void DBGsetMask(int whom, std::uint32_t mask);
void DBGsetWarnings(int whom, int enabled);

// Switches on the levels `lo` to `hi` (0 to 31) and no others.
void DBGsetRange(int whom, int lo, int hi);

// Move one end of the range of levels of the module that has this letter on the command line; a
// range that would be empty becomes that one level. An unknown letter changes nothing.
void DBGsetLow(char letter, int lo);
std::uint32_t DBGsetHigh(char letter, int hi);  // returns the new mask, 0 for an unknown letter

int DBGmoduleOfLetter(char letter);  // DBGMAX when no module has it
char DBGmoduleLetter(int whom);
const char *DBGmoduleName(int whom);

void DBGsetMemoryMask(std::uint32_t mask);
std::uint32_t DBGmemoryMask();
void DBGsetTimingMask(std::uint32_t mask);  // which no module reads
std::uint32_t DBGtimingMask();
void DBGreportMemory();  // prints the size of the memory

// Reads and empties the switches -D and -W, of which a wrong one ends the interpreter. With -help
// it prints what the switches mean, and reads none. Returns 0.
int DBGparseOptions(int argc, char *argv[]);

// Read and empty the switches -T and -U. Return 0.
int DBGmemoryOption(int argc, char *argv[]);
int DBGtimingOption(int argc, char *argv[]);
