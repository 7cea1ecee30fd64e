// The command loop, and its short form for macro definitions.
#include "interpreter/languages/hpgl/commands.h"
#include "interpreter/languages/hpgl/labels/label.h"
#include "interpreter/languages/hpgl/polygon.h"
#include "interpreter/languages/hpgl/state.h"

// The first error since this was last GL_OK; GLreportError doesn't overwrite it.
GLresult GLerror;

namespace {

constexpr int letters = 26;
constexpr int title_kind = 1, last_plot_kind = 5;  // of BP

// What ends an LB's text while a macro is being defined. GLMacDef doesn't reset it, so a DT in one
// definition still holds in the next.
int macroLabelTerminator = GL_ETX;

constexpr int mnemonic_of(const char (&name)[3])
{
    // Packs the letters as skim_command does, so "IN" is 0x494E, and can serve as a case label.
    return name[0] << 8 | name[1];
}

bool is_capital(int c)
{
    return c >= 'A' && c <= 'Z';
}

int capital_of(int c)
{
    return c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c;
}

GLresult begin_plot(const GLparams &)
{
    // Parameters are pairs of a kind and a value, and the values are dropped. In BP1,"Plan",2,3
    // the title is a quoted text and the 3 an integer.
    while (GLmoreParams()) {
        int kind, value;
        if (GLresult error = GLgetInt(kind))
            return error;
        if (kind < title_kind || kind > last_plot_kind)
            return GL_OUT_OF_RANGE;
        if (kind == title_kind)
            GLskipQuoted();
        else if (GLresult error = GLgetInt(value))
            return error;
    }
    return GL_OK;
}

GLresult comment(const GLparams &)
{
    GLskipQuoted();
    return GL_OK;
}

GLresult ignore(const GLparams &)
{
    return GL_OK;
}

// EC and RP leave their parameters unread, and GL_NO_CHECK keeps run from calling that a wrong
// count.
constexpr GLcommand commands_without_effect[] = {
    {"BP", "", begin_plot, GL_IN_POLYGON},
    {"CO", "", comment, GL_IN_POLYGON},
    {"EC", "", ignore, GL_NO_CHECK},
    {"RP", "", ignore, GL_NO_CHECK},
};

const GLcommand *find_command(int first, int second)
{
    // Built at the first call, with null for pairs of letters that name no command. If two tables
    // had the same mnemonic, the later one would win.
    static const auto by_mnemonic = [] {
        std::array<std::array<const GLcommand *, letters>, letters> index{};
        for (GLcommandTable table :
             {GLcommandTable{commands_without_effect}, GLjobCommands, GLscalingCommands,
              GLplotCommands, GLarcCommands, GLpolygonCommands, GLencodedCommands, GLlineCommands,
              GLpenCommands, GLfillCommands, GLlabelCommands, GLfontCommands})
            for (const GLcommand &command : table)
                index[command.mnemonic[0] - 'A'][command.mnemonic[1] - 'A'] = &command;
        return index;
    }();
    // The first letter must be a capital already, which read_mnemonic ensures. The second may be
    // anything, so it is checked before it becomes an index.
    return is_capital(second) ? by_mnemonic[first - 'A'][second - 'A'] : nullptr;
}

// Reads the two letters of a mnemonic, in capitals, and skips zero bytes between them. False when
// no letter stands where the mnemonic should begin.
bool read_mnemonic(int &first, int &second)
{
    first = capital_of(GLgetc());
    if (!is_capital(first))
        return false;
    do
        second = capital_of(GLgetc());
    while (second == 0);
    return true;
}

GLresult run(const GLcommand &command)
{
    // Runs at least once, so that a command without parameters takes effect too.
    do {
        GLparams params;
        if (GLresult error = GLreadParams(command.signature, params))
            return error;
        if (GLresult error = command.run(params))
            return error;
    } while ((command.flags & GL_REPEATS) && GLmoreParams() && !GLmustStop());
    // Parameters that are left over make an error, though the command has already done its work.
    return !(command.flags & GL_NO_CHECK) && GLmoreParams() ? GL_WRONG_COUNT : GL_OK;
}

GLresult read_command()
{
    int first, second;
    if (!read_mnemonic(first, second))
        return GL_UNRECOGNIZED;
    const GLcommand *command = find_command(first, second);
    bool in_polygon = GLpolygonMode != GL_NOT_POLYGON;
    // In polygon mode, a known command that isn't allowed there is passed over without an error.
    if (command)
        return in_polygon && !(command->flags & GL_IN_POLYGON) ? GL_OK : run(*command);

    // The second letter may begin the next mnemonic: "QPA" still runs PA.
    GLungetc(second);
    if (in_polygon)
        return GL_OK;
    GL_TRACE(WARNINGS, "%s '%c%c' in %s %d\n", "Command unrecognized", first, second, __FILE__,
             __LINE__);
    return GL_UNRECOGNIZED;
}

void GLreportError(GLresult error)
{
    GL_NOTE_VALUE("GL error - code =", error);
    // Later errors are traced but don't replace the first.
    if (GLerror != GL_OK)
        return;
    GL_NOTE("GL error - setting GLerror and error bit");
    GLerror = error;
}

void skip_through(int last, int (*read)())
{
    // Consumes `last` as well. GL_END stops a text that has no terminator.
    for (int c = read(); c != last && c != GL_END;)
        c = read();
}

// Passes over the text of a command, which could be taken for commands or for the end of HP-GL/2.
GLresult skim_command()
{
    int first, second;
    if (!read_mnemonic(first, second))
        return GL_UNRECOGNIZED;
    // The second character needn't be a letter; the mask keeps it out of the first one's bits.
    int mnemonic = first << 8 | (second & 0xff);
    GL_TRACE(MACROS, "GLMACRO DEF command: %u\n", mnemonic);
    switch (mnemonic) {
    // Nothing is executed here, but the label terminator must follow the commands, or the end of a
    // later LB would be missed.
    case mnemonic_of("IN"):
    case mnemonic_of("DF"):
        GLmacroTerminatorDefault();
        break;
    case mnemonic_of("BP"):
        // An error in BP's parameters just ends the skipping and doesn't abort the definition.
        static_cast<void>(begin_plot({}));
        break;
    case mnemonic_of("CO"):
        GLskipQuoted();
        break;
    case mnemonic_of("DT"): {
        bool printed;
        static_cast<void>(GLreadTerminator(macroLabelTerminator, printed));
        break;
    }
    case mnemonic_of("LB"):
        skip_through(macroLabelTerminator, [] { return GLgetRaw(); });
        break;
    case mnemonic_of("PE"):
        // Encoded coordinates can contain letters, which would look like mnemonics.
        skip_through(';', GLgetc);
        break;
    case mnemonic_of("SM"):
        // The symbol can be a letter: in SMPA the P is the symbol and doesn't begin a PA.
        GLgetRaw();
        break;
    }
    return GL_OK;
}

}  // namespace

void GLrunCommands()
{
    // An error doesn't end the loop: the next command still runs.
    for (GLskipToCommand(); !GLmustStop(); GLskipToCommand())
        if (GLresult error = read_command())
            GLreportError(error);
}

GLparserStatus GLMacDef()
{
    GLresetInputState();
    for (GLskipToCommand(); !GLmustStop(); GLskipToCommand())
        if (GLresult error = skim_command()) {
            // Unlike in GLrunCommands, the first error ends the skimming. Control goes back to PCL
            // either way.
            DBGwarn(DBGGL2, "GLMacDef(): Aborting GL (code %d)\n", error);
            break;
        }
    return GLstatus = GL_TO_PCL;
}

void GLmacroTerminatorDefault()
{
    macroLabelTerminator = GL_ETX;
}
