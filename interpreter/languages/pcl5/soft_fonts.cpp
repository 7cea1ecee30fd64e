#include "interpreter/languages/pcl5/soft_fonts.h"

#include <algorithm>
#include <array>

#include "interpreter/fonts/store/current_font.h"
#include "interpreter/fonts/store/soft_fonts.h"
#include "interpreter/fonts/text/text.h"
#include "interpreter/graphics/page/shared_state.h"
#include "interpreter/languages/pcl5/command_tables.h"
#include "interpreter/languages/pcl5/eject.h"
#include "interpreter/languages/pcl5/macro_store.h"
#include "interpreter/runtime/debug/dbg.h"

namespace {

enum font_control {
    DELETE_ALL,
    DELETE_TEMPORARY,
    DELETE_FONT,
    DELETE_CHARACTER,
    MAKE_TEMPORARY,
    MAKE_PERMANENT,
    COPY_AND_ASSIGN,
};

// A font that was made under a string, or from a file, has that name in originalStringID, and its
// FontID is an alias. The FontID of a font that was made under a number stays.
void drop_alias(FONT *font)
{
    if (!font || !font->originalStringID)
        return;
    font->FontID = {.idType = INVALID_ID, .name = {.numericID = 0}};
}

// A request must not keep the ID of a deleted font, which the next new font may get.
void forget_deleted_fonts()
{
    for (HPFontDesc *request : {&HPfonts.primary, &HPfonts.secondary})
        if (!HPLiveFont(request->fontIndex))
            HPMarkReselect(*request);
}

FONT *current_soft_font()
{
    FONT *font = HPFindFontByID(options.fontID);
    return font && font->isSoft() ? font : nullptr;
}

void HPDeleteChar()
{
    if (const FONT *font = current_soft_font())
        PDIcdelete(font->ID, options.charCode);
}

void HPSetFontTemporary(bool temporary)
{
    if (const FONT *font = HPFindFontByID(options.fontID))
        PDIfsetTemporary(font->ID, temporary);
}

void HPCopyAssignFont()
{
    HPValidateBothFonts();
    const HPFontDesc &request = HPActiveRequest();
    if (PDIf->twoByte && PDIf->scalable) {
        PCL_TRACE(SETTINGS, "Copy Assign not allowed for 2-byte scalable fonts\n");
        return;
    }
    if (HPFindFontByID(options.fontID) == HPLiveFont(request.fontIndex))
        return;
    HPDeleteFont();
    int copy = PDIfclone();
    if (copy != NO_FONT)
        PDIfontPtr(copy)->symbolSet = request.symSet ? request.symSet : SYMSET_ROMAN8;
    HPAssignFontID(copy);
}

void control_font(const HPcommand &command)
{
    switch (command.value) {
    case DELETE_ALL:
        PDIfdelall();
        return forget_deleted_fonts();
    case DELETE_TEMPORARY:
        PDIfdeltemps();
        return forget_deleted_fonts();
    case DELETE_FONT:
        return HPDeleteFont();
    case DELETE_CHARACTER:
        return HPDeleteChar();
    case MAKE_TEMPORARY:
    case MAKE_PERMANENT:
        return HPSetFontTemporary(command.value == MAKE_TEMPORARY);
    case COPY_AND_ASSIGN:
        return HPCopyAssignFont();
    }
}

void associate_font(const HPID &name)
{
    const HPID &id = options.fontID;
    if (HPFindFontByID(id, true))
        return;
    FONT *font = HPFindFontByID(name);
    if (!font)
        font = PDIfontPtr(PDI1SearchMassFont(name.text()));
    if (!font)
        return;
    drop_alias(font);
    if (id.idType == STRINGID) {
        font->FontID.name.stringID = PDIfcopyText(id.text());
        if (!font->FontID.name.stringID)
            return PDI1waitForMemory();
    }
    font->FontID.idType = id.idType;
    font->FontID.name.numericID = id.number;
}

void use_string(int operation, const HPID &string)
{
    switch (operation) {
    case HP_SET_FONT_ID:
        options.fontID = string;
        return;
    case HP_ASSOCIATE_FONT:
        return associate_font(string);
    case HP_SELECT_PRIMARY:
        return HPSelectFontByID(string, HPfonts.primary);
    case HP_SELECT_SECONDARY:
        return HPSelectFontByID(string, HPfonts.secondary);
    case HP_SET_MACRO_ID:
        options.macroID = string;
        return;
    case HP_ASSOCIATE_MACRO:
        return HPMacroAssociate(options.macroID, string.text());
    case HP_DISSOCIATE_FONT:
        return drop_alias(HPFindFontByID(options.fontID, true));
    case HP_DISSOCIATE_MACRO:
        return HPMacroDropID(options.macroID);
    case HP_SELECT_MEDIA:
        HPEjectMarkedPage();
    }
}

// The data is an HPstringOperation and its string.
void HPDoAmpN(const HPcommand &command)
{
    std::array<std::uint8_t, 1 + HPID::maxLength> buffer{};
    if (command.value < 2 || command.value > std::ssize(buffer))
        return;
    std::span data = std::span(buffer).first(command.value);
    if (HPDataRead(data))
        use_string(data[0], HPID(as_text(data.subspan(1))));
}

void set_font_id(const HPcommand &command)
{
    options.fontID = HPID(std::min(command.value, MAX_NUMERIC_ID));
}

constexpr HPcommandEntry commands[] = {
    {"*cD", set_font_id},
    {"*cE", [](const HPcommand &command) { options.charCode = command.value; }},
    {"*cF", control_font},
    {"&nW", HPDoAmpN},
};

}  // namespace

constinit const HPcommandTable HPsoftFontCommands = commands;

FONT *HPFindFontByID(const HPID &id, bool withAlias)
{
    if (id.idType == NUMERICID)
        if (FONT *font = HPLiveFont(NUMERIC_BASE_ID + id.number))
            return font;
    for (FONT *font : PDIfonts{PDIfirstSoftID()}) {
        if (font->ID >= NUMERIC_BASE_ID)
            break;
        HPidentity identity{font->FontID.idType, font->FontID.name.numericID,
                            font->FontID.name.stringID.get(), font->originalStringID.get()};
        if (HPLiveFont(font->ID) && id.matches(identity, withAlias))
            return font;
    }
    return nullptr;
}

void HPSelectFontByID(const HPID &id, HPFontDesc &request)
{
    const FONT *font = HPFindFontByID(id, true);
    if (!font)
        return;
    int pitch = request.pitch;
    if (request.byID && !font->bound)
        request.setSymbolSet(request.saved.symSet);

    // The traits of a named font hold only until the next selection; a numbered font's stay.
    bool is_named = font->originalStringID != nullptr;
    HPFontDesc filled = request;
    bool can_print = HPDescFromFont(font->ID, filled);
    if (can_print || (!is_named && !request.byID))
        request.traits() = filled;
    else if (request.byID)
        request.traits() = request.saved;
    request.byID = can_print && is_named;
    request.fontIndex = can_print ? font->ID : HPSelectFont(request);
    request.reselect = false;
    if (!font->spacingFixed)
        request.pitch = pitch;
    if (!request.byID)
        request.saved = request.traits();

    parse.backspacePending = false;
    if (&request == &HPActiveRequest()) {
        printer.hmi_piu = HMI_OF_FONT;
        HPReinstallFont();
    }
}

void HPDeleteFont()
{
    if (const FONT *font = current_soft_font())
        PDIfdelete(font->ID);
    forget_deleted_fonts();
}

std::uint16_t HPNumericFontID()
{
    return options.fontID.idType == NUMERICID ? options.fontID.number : NO_NUMERIC_ID;
}

bool HPAssignFontID(int fontIndex)
{
    FONT *font = PDIfontPtr(fontIndex);
    if (!font)
        return false;
    if (options.fontID.idType == NUMERICID) {
        font->FontID = {.idType = NUMERICID, .name = {.numericID = options.fontID.number}};
        font->originalStringID = nullptr;
        return true;
    }
    font->FontID = {.idType = INVALID_ID, .name = {.numericID = 0}};
    font->originalStringID = PDIfcopyText(options.fontID.text());
    if (font->originalStringID)
        return true;
    PDIfdelete(fontIndex);
    PDI1waitForMemory();
    return false;
}

void HPDropFontAliases()
{
    for (FONT *font : PDIfonts{PDIfirstSoftID()})
        drop_alias(font);
}
