// state.h: what PCL 5 remembers between commands.
//
// Lengths are in piu (1/7200 inch). Positions are in the frame of the print direction: x runs along
// a line of text and y down the page, from the top left corner of the logical page.
//
// A reset gives `parse` and `options` their initial values and rebuilds `printer`. A macro call
// saves all three.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "interpreter/fonts/store/font.h"
#include "interpreter/graphics/page/page_state.h"

// Bits of the trace mask of DBGPCL.
constexpr std::uint32_t PCL_TRACE_EVENTS = 0x2;  // resets, ejects and font selection
constexpr std::uint32_t PCL_TRACE_DETAILS = 0x4;
constexpr std::uint32_t PCL_TRACE_DOWNLOADS = 0x8;
constexpr std::uint32_t PCL_TRACE_SETTINGS = 0x10;
constexpr std::uint32_t PCL_TRACE_SYNTAX = 0x20;
constexpr std::uint32_t PCL_TRACE_CYCLE = 0x40;  // starts and ends of the interpreter
constexpr std::uint32_t PCL_TRACE_INQUIRIES = 0x80;
constexpr std::uint32_t PCL_TRACE_REPLIES = 0x100;
constexpr std::uint32_t PCL_TRACE_BYTES = 0x200;
constexpr std::uint32_t PCL_TRACE_COLOR = 0x400;
constexpr std::uint32_t PCL_TRACE_SHORTAGE = 0x80000000;

#define PCL_TRACE(level, ...) DBGprint(DBGPCL, PCL_TRACE_##level, __VA_ARGS__)

constexpr int PIU_PER_DECIPOINT = 10;
constexpr int DEFAULT_MARGIN_PIU = PIU_PER_INCH / 2;  // above and below the text
constexpr int PCL_MAX_VALUE = 32767;                  // of IDs and of most other values
constexpr int HP_SAVED_ENVIRONMENTS = 4;              // three macro calls and an overlay

// How a stored font or macro is identified. One that was created under a number has that as its ID.
// One that was created under a string keeps the string as its name. Its ID is then an alias, which
// the job may assign and a reset removes.
struct HPidentity {
    FontIDType idType;  // says which ID is valid; INVALID_ID without an alias
    std::uint16_t number;
    const char *stringID;
    const char *name;  // null when it was created under a number
};

// What a job calls a font or a macro: a number or a string.
class HPID {
public:
    static constexpr std::size_t maxLength = 511;

    constexpr HPID() = default;
    explicit HPID(int number) : number(number) {}
    // Cuts a text that is longer than `maxLength`.
    explicit HPID(std::string_view text) : idType(STRINGID) { text.copy(name.data(), maxLength); }

    static HPID none()
    {
        HPID id;
        id.idType = INVALID_ID;
        return id;
    }

    std::string_view text() const { return name.data(); }

    // Whether this is an ID of the font or macro. The alias of one that has a name counts only
    // `withAlias`.
    bool matches(const HPidentity &identity, bool withAlias) const;

    FontIDType idType = NUMERICID;
    std::uint16_t number = 0;

private:
    std::array<char, maxLength + 1> name{};
};

constexpr std::int32_t HMI_OF_FONT = -1;

// The logical page, its margins and its spacing.
struct HPprinter {
    std::int32_t pageLength_piu = 0, pageWidth_piu = 0;  // the last positions on the page
    std::int32_t rightLimit_piu = 0;                     // where text stops or wraps
    std::int32_t textBottom_piu = 0;
    std::int32_t topMargin_piu = 0, leftMargin_piu = 0, rightMargin_piu = 0;
    std::int32_t vmi_piu = 0;            // from line to line
    std::int32_t hmi_piu = HMI_OF_FONT;  // from column to column
    int orientation = PDI_PORTRAIT;      // PDIorientation
    int printDir = 0;                    // quarter turns, counter-clockwise
    int textPath = 0;                    // 1 is vertical
    bool patternFixed = false;           // patterns don't turn with the print direction
    std::int32_t patternRefX_piu = 0, patternRefY_piu = 0;
    std::uint16_t unitsPerInchX = 300, unitsPerInchY = 300;
    std::uint16_t dotX_piu = 12, dotY_piu = 12;    // a device dot
    std::uint16_t unitX_piu = 24, unitY_piu = 24;  // a PCL unit
};

// Bits of the line termination mode.
constexpr std::uint8_t CR_ADDS_LF = 1, LF_ADDS_CR = 2;

// The settings that commands store for later commands.
struct HPoptions {
    // What the commands that download, delete and assign work on.
    HPID fontID, macroID;
    std::int32_t charCode = 0;
    std::int32_t symSetID = 0;

    bool perforationSkip = true;
    std::uint8_t lineTermination = 0;
    bool wrap = false;
    bool primaryActive = true;
    std::uint8_t underline = 0;  // a PDIunderlineKind
    std::uint16_t copies = 1;

    std::int32_t rectWidth_piu = 0, rectHeight_piu = 0;
    std::int32_t areaFillID = 0;              // a shade in percent, a hatch or a pattern's ID
    std::int32_t currentPattern = FILLblack;  // a fill code
    std::int32_t currentPatternID = 0;        // the area fill ID that it was selected with
    bool sourceOpaque = false, patternOpaque = false;
    bool pixelPlacement = false;
    std::uint8_t rop = PDI_DEFAULT_ROP;

    std::int32_t rasterResolution = 75;
    std::int32_t compressionMethod = 0;  // an HPcompression
    std::int32_t rasterLeft_piu = 0;
    bool rasterPhysical = true;                        // rows run along the width of the paper
    std::int32_t rasterWidth = -1, rasterHeight = -1;  // pixels; -1 when not given
    std::int32_t destWidth_piu = -1, destHeight_piu = -1;
    std::uint8_t seedRowSource = 0;   // 0: the plane's own last row; else so many planes back
    std::uint16_t rasterXOffset = 0;  // pixels, of the next row; whole bytes

    std::int16_t paletteControlID = 0;  // negative when the job gave an invalid one
    std::array<float, 3> colorComponents{};
};

// Which bytes begin a character of several bytes.
enum HPtextMethod : std::uint8_t {
    TEXT_ONE_BYTE,
    TEXT_TWO_BYTES,
    TEXT_ASIAN_7BIT,
    TEXT_SHIFT_JIS,
    TEXT_ASIAN_8BIT,
    TEXT_UTF8_LENIENT,
    TEXT_UTF8,
};

struct HPcursorStack {
    std::array<PDIipoint, 20> entries;  // the device's cursor, which no print direction turns
    std::uint8_t count;
};

// For `pageLengthOverride`: the logical page is as long as the paper allows.
constexpr std::int32_t HP_LENGTH_OF_PAPER = -1;

// What one command leaves for the next, apart from settings.
struct HPparse {
    HPtextMethod textMethod = TEXT_ONE_BYTE;
    std::int32_t pageLengthOverride = HP_LENGTH_OF_PAPER;  // piu, from the page length command
    HPcursorStack cursorStack{};

    bool backspacePending = false;  // the next character is centred on the one before
    // A backspace goes back by the last advance, or by `cachedAdvance` until a character is
    // printed.
    bool advanceIsCached = false;
    bool advanceIsStale = false;  // a font command came since
    std::int32_t cachedAdvance = 0;

    int locationType = 0, locationUnit = 0;  // of status readback (HPlocation, HPlocationUnit)
    bool colorUsed = false;
};

// Nothing has touched the page in the states below PAGE_SET_UP. 2 isn't used.
enum HPpageState : std::uint8_t {
    PAGE_EJECTED = 0,
    PAGE_FRESH = 1,   // after a reset
    PAGE_SET_UP = 3,  // the cursor has moved, but nothing is drawn
    PAGE_MARKED = 4,
};

extern HPprinter printer;
extern HPoptions options;
extern HPparse parse;
extern HPpageState pageState;
extern std::int32_t cursorY_piu;  // every vertical move sets this as well as the device's cursor
