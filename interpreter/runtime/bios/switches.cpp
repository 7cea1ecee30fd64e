/*
 * Prints the usage texts and searches the command line for switches. The searches start at argv[1]
 * and compare plain text, either a whole switch or its beginning. Consumed switches are emptied in
 * place, so argv keeps its length and later searches step over them. A module that wants a
 * switch's value calls optFindPrefix() first and optRemovePrefix() after it, since an emptied
 * switch no longer matches its prefix.
 */
#include "interpreter/runtime/bios/switches.h"

#include <cstring>

#include "interpreter/runtime/bios/bios.h"
#include "interpreter/runtime/debug/dbg.h"

void mnUsage(const char *program)
{
    BIOSprintf("\nSingle-task");
    BIOSprintf(" system version %s:\n", productVersion);
    BIOSprintf("%s %s %s ", productName, productDate, productPlatform);
    BIOSprintf("IEEE single-precision\n");
    BIOSprintf("\nUsage:  %s {switches}\n", program);
    BIOSprintf("Use redirection or piping for input, for example:\n");
    BIOSprintf("    %s < file.ps\n", program);
    BIOSprintf("    getpcl micro5e.pcl | %s -QN -QC\n", program);
    BIOSprintf("\n");
    BIOSprintf(" %-16sstay alive until killed (wait for input data forever)\n", "-J");
    BIOSprintf(" %-16sset monsterization threshold factor (floating point > 1.0)\n", "-Monst");
    BIOSprintf("\n");
}

void dbgUsage()
{
    static constexpr char text[] =
        R"(Full debug support:
 -T<n>           enable printing of memory use, with hexadecimal level mask
                     default is all levels enabled
                     (e.g. "-T11" for levels 0 and 4)
 -U<n>           enable printing of timing, with hexadecimal level mask
                     default is all levels enabled
                     (e.g. "-U11" for levels 0 and 4)

The following switches control debug printing levels. They can take
two numbers, separated by a colon, for low and high respectively.
Example: -DV9:12 sets levels 9, 10, 11, and 12.

Alternatively, a hexadecimal mask preceeded by a colon may be
specified, such as -DS:A1 for levels 7, 5, and 0.
Level 0 is the low-order bit.

    **** Old Debug Support for compatibility ****
    Historically, level 5 has special treatment in this format:
    A single digit (N) between 0 and 9 may be specified.
    If N is <= 5, levels N through 5 will be set.
    If N is  > 5, levels 5 through N will be set.
    Example: -DF3 sets levels 3, 4, and 5
    Example: -DF8 sets levels 5, 6, 7, and 8

Warnings, like debug prints, are also controllable by subsystem.
Warnings are enabled by default and can be suppressed by -W.
Example: -WS suppresses only PostScript warnings
The -W switch by itself suppresses *all* warnings

)";
    BIOSprintf("%s", text);

    // The number of modules is odd: the last row has one only.
    constexpr int rows = DBGMAX / 2;
    // The left column takes modules 0 to rows - 1, and module `rows` is kept for the last line.
    // With 21 modules, for instance, rows is 10: the pairs are 0 and 11 up to 9 and 20, and module
    // 10 stands alone.
    constexpr int second_column = rows + 1;
    for (int i = 0; i < rows; ++i)
        BIOSprintf("   -D%c    %-18s  -D%c    %-18s\n", DBGmoduleLetter(i), DBGmoduleName(i),
                   DBGmoduleLetter(i + second_column), DBGmoduleName(i + second_column));
    BIOSprintf("   -D%c    %s\n", DBGmoduleLetter(rows), DBGmoduleName(rows));
    BIOSprintf("\n");
}

int optRemovePrefix(int argc, char *argv[], const char *prefix)
{
    int compared = 0;
    for (int i = 1; i < argc; ++i) {
        // Without this, an emptied switch would be compared too and its outcome would replace that
        // of the last real one.
        if (!argv[i][0])
            continue;
        compared = std::strncmp(argv[i], prefix, std::strlen(prefix));
        // Clears one character and leaves the rest in place. The text that optFindPrefix() found
        // behind a prefix such as "-T" can thus still be read afterwards.
        if (compared == 0)
            argv[i][0] = 0;
    }
    return compared;
}

// Doesn't stop at the first match, so that a later switch overrides an earlier one: "-T3 -T5"
// gives "5". Without a match, *text isn't written, so the caller's default survives. A switch that
// is just the prefix gives an empty text.
int optFindPrefix(int argc, char *argv[], const char **text, const char *prefix)
{
    int found = 0;
    std::size_t length = std::strlen(prefix);
    for (int i = 1; i < argc; ++i) {
        if (std::strncmp(argv[i], prefix, length) == 0) {
            *text = argv[i] + length;
            found = 1;
        }
    }
    return found;
}

bool optIsGiven(int argc, char *argv[], const char *text)
{
    for (int i = 1; i < argc; ++i)
        if (std::strcmp(argv[i], text) == 0)
            return true;
    return false;
}

// Goes on after a match so that repeated switches are emptied as well. A second call for the same
// text then returns 0.
int optFindExact(int argc, char *argv[], const char *text)
{
    int found = 0;
    for (int i = 1; i < argc; ++i) {
        if (std::strcmp(argv[i], text) == 0) {
            argv[i][0] = 0;
            found = 1;
        }
    }
    return found;
}
