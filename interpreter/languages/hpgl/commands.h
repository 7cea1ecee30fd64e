// commands.h: the tables of HP-GL/2's commands. Each subject has its own.
//
// The parser reads the parameters that a command's signature names, and calls its handler when they
// are complete. Handlers of lists and texts read on by themselves.
#pragma once

#include <cstdint>
#include <span>

#include "interpreter/languages/hpgl/reader.h"

enum GLcommandFlags : std::uint8_t {
    GL_IN_POLYGON = 1,  // it runs in polygon mode, where the others are skipped
    GL_REPEATS = 2,     // it runs again for each further group of parameters
    GL_NO_CHECK = 4,    // numbers that are left over are no error
};

struct GLcommand {
    char mnemonic[3];
    std::string_view signature;  // for GLreadParams()
    GLresult (*run)(const GLparams &params);
    std::uint8_t flags = 0;
};

using GLcommandTable = std::span<const GLcommand>;

extern const GLcommandTable GLjobCommands, GLscalingCommands, GLplotCommands, GLarcCommands,
    GLpolygonCommands, GLencodedCommands, GLlineCommands, GLpenCommands, GLfillCommands,
    GLlabelCommands, GLfontCommands;

// The number of the first error since the last IN.
extern GLresult GLerror;

// Runs commands until HP-GL/2 is left.
void GLrunCommands();

// Whether a value is 0 or 1, as an option takes it that is off or on.
constexpr bool GLisSwitch(int value)
{
    return value == 0 || value == 1;
}
