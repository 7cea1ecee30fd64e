#include "interpreter/languages/pcl5/macros.h"

#include <algorithm>
#include <utility>

#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/font_hooks.h"
#include "interpreter/graphics/page/page.h"
#include "interpreter/languages/pcl5/command_tables.h"
#include "interpreter/languages/pcl5/cursor.h"
#include "interpreter/languages/pcl5/default_fonts.h"
#include "interpreter/languages/pcl5/eject.h"
#include "interpreter/languages/pcl5/font_selection.h"
#include "interpreter/languages/pcl5/logical_page.h"
#include "interpreter/languages/pcl5/macro_store.h"
#include "interpreter/languages/pcl5/parser.h"
#include "interpreter/languages/pcl5/plotting.h"
#include "interpreter/languages/pcl5/raster/raster.h"
#include "interpreter/languages/pcl5/source.h"
#include "interpreter/languages/pcl5/state.h"

namespace {

constexpr int deepest_nesting = HP_SAVED_ENVIRONMENTS - 1;  // an overlay may come on top of that

enum macro_control {
    START_DEFINITION,
    STOP_DEFINITION,
    EXECUTE,
    CALL,
    ENABLE_OVERLAY,
    DISABLE_OVERLAY,
    DELETE_ALL,
    DELETE_TEMPORARY,
    DELETE_ONE,
    MAKE_TEMPORARY,
    MAKE_PERMANENT,
};

struct {
    HPID overlayID = HPID::none();
    bool overlay_runs = false;
    int saved_environments = 0;
} macros;

// Saves the print environment, and brings it back at the end of its scope.
class saved_environment {
public:
    explicit saved_environment(HPmacroMode mode) : mode(mode)
    {
        HPsavePaletteEnv(depth);
        HPSaveGL2(depth);
    }

    ~saved_environment()
    {
        PDI1flushUnderline();
        restore_page();
        restore_records();
        HPrestorePaletteEnv(depth);
        HPRestoreGL2(depth);
        paint.restore();
        HPApplyEnvironment();
        --macros.saved_environments;
    }

private:
    // A page can't change its shape, so what a call has drawn on another one is ejected. Like each
    // change of paper or orientation, this ends the overlay.
    void restore_page()
    {
        if (printer.orientation != saved_printer.orientation ||
            PDIRgetpapercode(pPDIstate) != paper) {
            if (mode == MACRO_CALL) {
                HPEndPage();
                HPDisableOverlay();
            }
            PDIsetpaper(paper);
            printer.orientation = saved_printer.orientation;
            PDIorient(printer.orientation);
            printer.printDir = 0;
            HPInitLogicalPage(saved_parse.pageLengthOverride, false);
        }
        if (PDI1.offset != offset) {
            PDI1.offset = offset;
            PDI1setLogicalPage(PDI1page.currentPaper);
        }
    }

    void restore_records()
    {
        // The cursor stack outlives the macro, and a call's colour components do too.
        if (mode == MACRO_CALL)
            saved_options.colorComponents = options.colorComponents;
        saved_parse.cursorStack = parse.cursorStack;
        printer = saved_printer;
        options = saved_options;
        parse = saved_parse;
        HPfonts = fonts;
        cursorY_piu = HPGetY();
    }

    HPmacroMode mode;
    int depth = macros.saved_environments++;
    HPprinter saved_printer = printer;
    HPoptions saved_options = options;
    HPparse saved_parse = parse;
    HPFontRequests fonts = HPfonts;
    HPpaint paint;
    int paper = PDIRgetpapercode(pPDIstate);
    PDIipoint offset = PDI1.offset;
};

// A failure or a cancel in the macro ends the outer parser too, which finds the same flag.
void play(byte_span body, HPmacroMode mode)
{
    HPsourceState outer = std::exchange(
        HPsource, {.macroLevel = HPsource.macroLevel + 1, .mode = mode, .body = body});
    PCL();
    HPsource = outer;
    if (mode != MACRO_EXECUTE)
        HPrasterEnd();
}

void HPStartMacro(const HPID &id, HPmacroMode mode)
{
    const HPmacro *macro = HPFindMacro(id);
    if (!macro || HPsource.macroLevel >= deepest_nesting)
        return;
    if (mode == MACRO_EXECUTE)
        return play(macro->body(), mode);
    saved_environment environment(mode);
    play(macro->body(), mode);
}

void HPEndMacro()
{
    if (HPsource.macroDef)
        HPMacroEndDefine();
    else if (HPsource.macroLevel)
        HPsource.position = HPsource.body.size();
}

void start_definition(const HPcommand &command)
{
    HPMacroStartDefine(options.macroID);
    HPStartGL2Definition();
    // The rest of this sequence belongs to the macro.
    if (command.finalChar == 'x')
        HPMacroAppend(as_byte_span("\x1b&f"));
}

void set_overlay_defaults()
{
    HPSetPrintDirection(0);
    options = {.copies = options.copies};
    parse = {.pageLengthOverride = parse.pageLengthOverride, .cursorStack = parse.cursorStack};
    HPDefaultFonts();
    HPDefaultMargins();
    HPHomeRow();
    HPCarriageReturn();
    HPDefaultPictureFrame();
    HPResetGL2();
    HPsetOverlayPalette();
    HPApplyEnvironment();
}

void control_outside_macros(const HPcommand &command)
{
    const HPID &id = options.macroID;
    switch (command.value) {
    case START_DEFINITION:
        return start_definition(command);
    case ENABLE_OVERLAY:
        macros.overlayID = HPFindMacro(id) ? id : HPID::none();
        return;
    case DISABLE_OVERLAY:
        return HPDisableOverlay();
    case DELETE_ALL:
    case DELETE_TEMPORARY:
        return HPMacroDeleteAll(command.value == DELETE_ALL);
    case DELETE_ONE:
        return HPMacroDelete(id);
    case MAKE_TEMPORARY:
    case MAKE_PERMANENT:
        return HPMacroSetPermanent(id, command.value == MAKE_PERMANENT);
    }
}

void control_macro(const HPcommand &command)
{
    if (command.value == STOP_DEFINITION)
        HPEndMacro();
    else if (HPsource.macroDef)
        return;
    else if (command.value == EXECUTE || command.value == CALL)
        HPStartMacro(options.macroID, command.value == CALL ? MACRO_CALL : MACRO_EXECUTE);
    else if (!HPsource.macroLevel)
        control_outside_macros(command);
}

void set_macro_id(const HPcommand &command)
{
    options.macroID = HPID(std::min(command.value, PCL_MAX_VALUE));
}

constexpr HPcommandEntry commands[] = {
    {"&fX", control_macro, CMD_DEFINING | CMD_ANY_SIGN},
    {"&fY", set_macro_id, CMD_ANY_SIGN},
};

}  // namespace

constinit const HPcommandTable HPmacroCommands = commands;

void HPRunOverlay(byte_span body)
{
    HPID enabled = macros.overlayID;
    PDIipoint cursor = PDI1page.cursor;
    macros.overlay_runs = true;
    {
        saved_environment environment(MACRO_OVERLAY);
        set_overlay_defaults();
        play(body, MACRO_OVERLAY);
    }
    macros.overlay_runs = false;
    macros.overlayID = enabled;
    PDIsetabsx(cursor.x);
    PDIsetabsy(cursor.y);
    cursorY_piu = HPGetY();
}

void HPPlayOverlay()
{
    const HPmacro *macro = macros.overlay_runs ? nullptr : HPFindMacro(macros.overlayID);
    if (macro)
        HPRunOverlay(macro->body());
}

void HPDisableOverlay()
{
    macros.overlayID = HPID::none();
}
