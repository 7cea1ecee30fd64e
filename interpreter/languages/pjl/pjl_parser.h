// pjl_parser.h: a PJL line as a command with its parameters.
//
// A line is split in place: tokens point into it and aren't terminated, and words are changed to
// upper case in the line itself.
#pragma once

#include <span>
#include <string_view>

struct STnode;

constexpr std::string_view PJLmarker = "@PJL";  // begins every line

enum PJLtokenType : int {
    PJLTKN_OTHER,
    PJLTKN_STRING,  // with its quotes
    PJLTKN_NUMBER,
    PJLTKN_WORD,
    PJLTKN_AT,
    PJLTKN_MODIFIER,  // a word followed by a colon, as LPARM:
    PJLTKN_OPTION,    // a word followed by an equals sign, as COPIES=
    PJLTKN_REST       // all that follows ECHO or COMMENT
};

struct PJLtoken {
    char *text;
    int length;
    PJLtokenType type;
    int error;  // the first PJLcode found in it, or 0
    bool hasPoint;

    std::string_view view() const { return {text, static_cast<std::size_t>(length)}; }
    bool is(std::string_view word) const { return view() == word; }
};

constexpr int MAXPJLTOKENS = 10;

// The languages that variables belong to; EMULATION_NONE is every language.
enum PJLpersonality : int {
    EMULATION_BRIVAN = 20,
    EMULATION_PDF = 25,
    EMULATION_POSTSCRIPT,
    EMULATION_PCL,
    EMULATION_NONE
};

enum PJLcommandFlags : int {
    PJL_MAY_HAVE_MODIFIER = 0x01,
    PJL_ONE_PARAMETER = 0x02,  // after the modifier, if there is one
    PJL_NEEDS_OPTION = 0x08
};

// Carries a command out for a PJLpersonality, and reports its own errors. The result counts only
// for FSDOWNLOAD (pjl_files.h).
using PJLhandler = int (*)(STnode *node, int personality, std::span<PJLtoken> parameters);

struct PJLcommand {
    std::string_view name;
    int mintkn, maxtkn;  // tokens of the line, with the command word
    int cmdflags;        // PJLcommandFlags
    PJLhandler handler;
};

struct PJLline {
    const PJLcommand *command = nullptr;  // null for "@PJL" alone
    int personality = EMULATION_NONE;
    std::span<PJLtoken> parameters;
    PJLtoken tokens[MAXPJLTOKENS];
};

// Whether the text is a whole line of PJL, from "@PJL" to its LF.
bool PJLisPJLLine(std::string_view line);

// Splits a line for which PJLisPJLLine holds. Returns 0 or a PJLcode.
int PJLparseLine(char *line, int length, std::span<const PJLcommand> commands, PJLline &parsed);
