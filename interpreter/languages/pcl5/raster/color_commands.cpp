/*
 * Carries out the colour commands of PCL 5 on the active palette, and answers HP-GL/2 and the
 * raster code about it. `colors.manager` has the palettes by ID, the ID of the active one and a
 * stack. A command either installs a new palette or gets the active one for writing and changes it
 * there; a new palette or new entries are followed by PDI1bumpColorGeneration(). HPcolorProlog()
 * provides the first palette, and HPcolorEpilog() frees them all. Around macros the active palette
 * is saved and restored by depth.
 */
#include "interpreter/languages/pcl5/raster/color_commands.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "interpreter/graphics/color/color_state.h"
#include "interpreter/graphics/page/language_hooks.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/graphics/pattern/dither.h"
#include "interpreter/languages/pcl5/raster/palette_store.h"
#include "interpreter/languages/pcl5/raster/raster.h"
#include "interpreter/languages/pcl5/raster/raster_graphics.h"
#include "interpreter/languages/pcl5/state.h"

namespace {

constexpr int stacked_id = -1;               // of all palettes on the stack
constexpr std::size_t short_form_bytes = 6;  // of a configuration of image data
constexpr int most_bits_per_primary = 15;

struct saved_palette {
    RefPtr<PALETTE> palette;
    int id;
};

// `saved` is indexed by the depth of a macro call or overlay and is separate from the stack in
// `manager`, which belongs to the job's own push and pop commands.
struct {
    PALMGR manager;
    saved_palette saved[HP_SAVED_ENVIRONMENTS];
    bool cmy_before_rgb;  // see HPtakeCMYbeforeRGB()
} colors;

// The default argument is evaluated where the call stands, so the warning names the calling
// function. The result may be null, and each caller has to give up then.
PALETTE *writable_palette(const char *caller = __builtin_FUNCTION())
{
    PALETTE *palette = PALMGR_GetActiveForWrite(colors.manager);
    if (!palette)
        DBGwarn(DBGPCL, "%s: no active palette\n", caller);
    return palette;
}

// For changes that affect how all colours of the palette are converted, and not just the value of
// one entry.
void conversion_changed(PALETTE &palette)
{
    PALETTE_InvalidateAll(palette);
    PDI1bumpColorGeneration();
}

// Without memory for a new palette the active one stays as it is. The callers aren't told;
// HPcolorProlog() therefore looks for an active palette afterwards.
void install_palette(const PALformat &format, const char *caller = __builtin_FUNCTION())
{
    RefPtr<PALETTE> palette = PALETTE_New(format);
    if (!palette)
        PCL_TRACE(SHORTAGE, "%s: can't allocate palette\n", caller);
    else if (!PALMGR_InstallActive(colors.manager, std::move(palette)))
        DBGwarn(DBGPCL, "%s: problem replacing active palette\n", caller);
    PDI1bumpColorGeneration();
}

// This is another reference to the active palette and not a copy. Changes must therefore go
// through PALMGR_GetActiveForWrite(), or they would show in the palettes that are stored, stacked
// or saved too.
RefPtr<PALETTE> shared_palette()
{
    return RefShare(HPactivePalette());
}

// Tells whether the sizes fit the encoding. Indices by pixel must fill a byte evenly, so 1, 2, 4
// and 8 bits pass, while 8 % 3 leaves 2 and is refused. Direct colour takes 1 bit of each primary
// by plane, where 0 counts as 1, and 8 bits by pixel. The caller has limited BitsPerIndex to at
// least 1, which the division relies on.
bool is_consistent(const PALformat &format, std::span<const std::uint8_t> bits_per_primary)
{
    auto all_have = [&](int bits) {
        return std::ranges::all_of(bits_per_primary, [&](int n) { return std::max(n, 1) == bits; });
    };
    switch (format.PixelEncoding) {
    case PAL_INDEXED_BY_PIXEL:
        return 8 % format.BitsPerIndex == 0;
    case PAL_DIRECT_BY_PLANE:
        return format.DeviceDependent() && all_have(1);
    case PAL_DIRECT_BY_PIXEL:
        return all_have(8);
    default:
        return true;
    }
}

// The block is: colour space, pixel encoding, bits of an index, bits of each primary. What follows
// in the long forms is not used.
std::optional<PALformat> configured_format(std::span<const std::uint8_t> data)
{
    auto refuse = [](const char *reason) {
        DBGwarn(DBGPCL, "HPConfImageData: %s, command ignored\n", reason);
        return std::nullopt;
    };
    // Empty data stands for an unknown space here, so that data[0] isn't read before the length
    // has been checked.
    auto space = csColorSpace(data.empty() ? CS_UNKNOWN : csSpaceOfPCLCode(data[0]));
    bool is_short = data.size() == short_form_bytes;
    if (data.size() < short_form_bytes || (!is_short && (space == PCL_Lab || space == PCL_LC)))
        return refuse("invalid Value");
    if (space != PCL_RGB && space != Dev_CMY && space != PCL_ColRGB)
        return refuse("invalid source space");
    // The encoding is compared as a number before it is cast, so the format never holds a value
    // beyond the last encoding.
    if (PAL_INDEXED_BY_PLANE + data[1] > PAL_DIRECT_BY_PIXEL) {
        DBGwarn(DBGPCL, "HPConfImageData: invalid pixel encoding mode %d, command ignored\n",
                data[1]);
        return std::nullopt;
    }

    PALformat format{.Kind = PAL_CONFIGURED,
                     .PixelEncoding = PALencoding(PAL_INDEXED_BY_PLANE + data[1]),
                     .BitsPerIndex = std::clamp<std::uint8_t>(data[2], 1, MAXBITSPERINDEX),
                     .SrcSpace = space == PCL_ColRGB ? PCL_sRGB : space};
    std::span bits_per_primary = data.subspan(3, 3);
    // Only the short form derives the white references from the bits: 8 bits give 255, and 15 or
    // more give 32767. A primary with 0 bits keeps the default of the format.
    if (is_short) {
        for (std::size_t i = 0; i < bits_per_primary.size(); ++i)
            if (int bits = std::min<int>(bits_per_primary[i], most_bits_per_primary))
                format.BWRef[i].white = (1 << bits) - 1;
    }
    if (!is_consistent(format, bits_per_primary))
        return refuse("inconsistencies in palette data");
    // Direct pixels carry no index, so the size that the block gave for it is overridden.
    if (format.PixelEncoding == PAL_DIRECT_BY_PIXEL)
        format.BitsPerIndex = MAXBITSPERINDEX;
    return format;
}

}  // namespace

bool HPcolorProlog()
{
    csInitPCLState(&csPCLState);
    HPsetSimplePal(1);
    return HPactivePalette() != nullptr;
}

// PALMGR_Free() covers the manager's palettes only; clearing `colors` afterwards also drops the
// references saved by depth.
void HPcolorEpilog()
{
    HPrasterReset();
    PALMGR_Free(colors.manager);
    colors = {};
}

void HPcolorReset()
{
    HPrasterReset();
    HPPaletteControl(PAL_DELETE_STORE, 0);
    HPPaletteControl(PAL_DELETE_STACK, 0);
}

PALETTE *HPactivePalette()
{
    return PALMGR_GetActive(colors.manager);
}

void HPsetColorUsed()
{
    parse.colorUsed = true;
}

// Asking clears the answer, so one change from CMY to RGB is reported once.
bool HPtakeCMYbeforeRGB()
{
    return std::exchange(colors.cmy_before_rgb, false);
}

void HPConfImageData(std::span<const std::uint8_t> data)
{
    PCL_TRACE(COLOR, "HPConfImageData(%d)\n", int(data.size()));
    std::optional<PALformat> format = configured_format(data);
    if (!format)
        return;
    // This must come before install_palette(), which replaces the palette that is asked for its
    // space. A configuration in another space leaves the flag as it was.
    if (format->SrcSpace == PCL_RGB)
        colors.cmy_before_rgb = HPactivePalette() && HPactivePalette()->SrcSpace == Dev_CMY;
    install_palette(*format);
}

// 1 installs the default format, 3 an RGB palette and -3 a CMY palette, both with indices of 3
// bits. Only the last two mark colour as used. Other values keep the palette, but the CMY flag is
// cleared even then.
void HPsetSimplePal(int value)
{
    colors.cmy_before_rgb = false;
    PCL_TRACE(COLOR, "HPsetSimplePal(%d)\n", value);
    if (value == 1)
        return install_palette({});
    if (value != 3 && value != -3)
        return PCL_TRACE(COLOR, "HPsetSimplePal: invalid Value, command ignored\n");
    HPsetColorUsed();
    install_palette({.BitsPerIndex = 3, .SrcSpace = value > 0 ? PCL_RGB : Dev_CMY});
}

// An ID without a palette is ignored. The colour generation changes only with the ID, while the
// foreground index becomes -1 even if the active palette is selected again.
void HPSelectPalette(int id)
{
    PCL_TRACE(COLOR, "HPSelectPalette(%d)\n", id);
    if (!colors.manager.store.Find(id))
        return;
    if (colors.manager.activeID != id) {
        colors.manager.activeID = id;
        PDI1bumpColorGeneration();
    }
    PDI1nr.foregroundIndex = -1;
}

void HPPaletteControl(int operation, int controlID)
{
    PALMGR &manager = colors.manager;
    switch (operation) {
    case PAL_DELETE_STORE:
        PCL_TRACE(COLOR, "HPPaletteControl(0), delete palette store.\n");
        // The active palette goes with the store, so ID 0 becomes the active one and a default
        // palette is installed at once.
        manager.store.Clear();
        manager.activeID = 0;
        return HPsetSimplePal(1);
    case PAL_DELETE_STACK:
        PCL_TRACE(COLOR, "HPPaletteControl(1), delete palette stack\n");
        return manager.stack.Clear();
    case PAL_DELETE:
        PCL_TRACE(COLOR, "HPPaletteControl(2), delete palette: %d\n", controlID);
        // The active palette is replaced by a default one instead of being removed, so that its ID
        // doesn't end up without a palette.
        if (controlID == manager.activeID)
            return HPsetSimplePal(1);
        manager.store.Remove(controlID);
        return;
    case PAL_COPY:
        PCL_TRACE(COLOR, "HPPaletteControl(6), copy ActivePal to: %d\n", controlID);
        PALMGR_Store(manager, shared_palette(), controlID);
    }
}

void HPPushPopPalette(int value)
{
    if (value == 0) {
        PCL_TRACE(COLOR, "HPPushPopPalette(0): push active palette\n");
        colors.manager.stack.Insert(shared_palette(), stacked_id);
    } else if (value == 1) {
        PCL_TRACE(COLOR, "HPPushPopPalette(1): pop active palette\n");
        // The stack doesn't record the ID that a palette had when it was pushed. The popped one
        // therefore replaces whatever is active now, and the active ID stays.
        if (PALMGR_ReplaceActive(colors.manager, colors.manager.stack.Remove(stacked_id)))
            PDI1bumpColorGeneration();
    } else {
        PCL_TRACE(COLOR, "HPPushPopPalette: Invalid Value, command ignored\n");
    }
}

// A fixed palette, or an index outside its entries, leaves everything unchanged. Otherwise the
// components are normalised by this palette's own rules before they are stored, so later changes
// of its references don't bring back the original numbers.
void HPAssignColorIndex(const PALcomponents &components, int index)
{
    PALETTE *palette = PALMGR_GetActiveForWrite(colors.manager);
    if (!palette)
        return PCL_TRACE(COLOR,
                         "HPAssignColorIndex: ignored because cannot get a copy of the palette\n");
    if (PALETTE_IsFixed(*palette))
        return PCL_TRACE(COLOR, "HPAssignColorIndex: ignored because in SIMPLECOLOR\n");
    if (index < 0 || index >= PALETTE_NumEntries(*palette))
        return PCL_TRACE(COLOR, "HPAssignColorIndex:invalid Index. Components set to 0.\n");
    palette->pTable[index] = {PALETTE_NormalizeColor(*palette, components)};
    PDI1bumpColorGeneration();
}

// The index is kept even without a palette. With one, its rendering algorithm is set first, and
// then the ink that the index stands for.
void HPsetForegroundColor(int index)
{
    PDI1nr.foregroundIndex = index;
    if (!HPactivePalette())
        return;
    HPsetRendAlg();
    PDIcolor color{HPgetPalInk(index, false)};
    PDI1setcolorApply(&color);
}

bool HPreapplyForegroundColor(int index)
{
    HPsetForegroundColor(index);
    return HPactivePalette() != nullptr;
}

// An ink of 0 is white and is also the answer without a palette; HPisPalColorWhite() relies on
// that value.
std::uint8_t HPgetPalInk(int index, bool isPen)
{
    if (PALETTE *palette = HPactivePalette())
        return PALETTE_GetColor(*palette, PALETTE_MapIndex(*palette, index, isPen));
    PCL_TRACE(COLOR, "HPgetPalColor:  cannot get a copy of the palette - returning white\n");
    return 0;
}

void HPsetRendAlg()
{
    if (const PALETTE *palette = HPactivePalette())
        PDI1setcolorrend(palette->lasting.RendAlg);
}

// Accepts what lies above RM_NoLPI up to and including RM_PCLGrayHalftone. Choosing the algorithm
// that the palette has already returns early, which spares converting all its colours again.
void HPChooseRendAlg(int algorithm)
{
    if (algorithm <= RM_NoLPI || algorithm > RM_PCLGrayHalftone)
        return;
    PALETTE *palette = PALMGR_GetActiveForWrite(colors.manager);
    if (!palette)
        return DBGwarn(DBGPCL, "HPChooseRendAlg: No memory to copy palette.\n");
    if (palette->lasting.RendAlg == algorithm)
        return;
    palette->lasting.RendAlg = algorithm;
    conversion_changed(*palette);
}

// The block is: device, function, the type of object (text, vector, raster or all), and a value.
void HPsetDriverConfiguration(std::span<const std::uint8_t> data)
{
    constexpr int laser = 9, color_laser = 10, all_objects = 3;
    enum { halftone, color_treatment, adaptive_halftoning, trapping, without_effect };
    // By the command's values, from 1.
    constexpr csColorTreatment treatments[] = {CS_PLAIN, CS_BRIGHTER, CS_VIVID, CS_DEEP,
                                               CS_UNCHANGED};
    if (data.size() != 4 || (data[0] != laser && data[0] != color_laser))
        return;
    PALETTE *palette = writable_palette();
    int device = data[0], function = data[1], objects = data[2], value = data[3];
    if (!palette || objects > all_objects)
        return;
    // Calls the setter for the type that `objects` names, or for all three if it is 3. The numbers
    // count from PDI_TEXT, so the three types must keep consecutive values in the order text,
    // vector, raster.
    auto set = [&](void (*setter)(PDIobjectType, int), int setting) {
        for (PDIobjectType type : {PDI_TEXT, PDI_VECTOR, PDI_RASTER})
            if (objects == all_objects || type == PDI_TEXT + objects)
                setter(type, setting);
    };

    if (function == color_treatment) {
        // Device 9 takes the treatments 1 and 2, and only for all objects together; device 10
        // takes 1 to 5, and only for one type at a time. The value 2 picks treatments[1],
        // CS_BRIGHTER.
        bool is_allowed = device == laser ? objects == all_objects && value <= 2
                                          : objects != all_objects && value <= 5;
        if (is_allowed && value > 0) {
            set(PDI1setColorTreatment, treatments[value - 1]);
            conversion_changed(*palette);
        }
    } else if (device != laser || function > without_effect) {
        // Apart from the colour treatment, functions are for device 9 only. A known function with
        // a value out of range matches no branch below and is ignored without a trace.
        PCL_TRACE(COLOR, "HPsetDriverConfiguration: unknown function_index: %d\n", function);
    } else if (function == halftone && value <= 2) {
        set(PDI1setHalftone, PDI_HIGH_LPI + value);
    } else if (function == adaptive_halftoning && value <= 1) {
        set(PDI1setAdaptiveHalftoning, value);
    } else if (function == trapping && objects == all_objects && value <= 3) {
        PDI1nr.colorTrapping = value;
    }
}

// The block is: format 0, 1 or 3 planes, and for each plane its height, width and thresholds.
// Thresholds that the block lacks are 0.
void HPdownloadDitherMatrix(std::span<const std::uint8_t> data)
{
    constexpr std::size_t most_cells = 32767;
    byte_reader in(data);
    int format = in.u8();
    uddp matrix{.num_planes = in.u8()};
    if (format != 0 || (matrix.num_planes != 1 && matrix.num_planes != 3))
        return;
    // A plane that has no cells, has too many or gets no memory gives up the whole matrix. Nothing
    // has been installed by then, and the planes read so far are freed with `matrix`.
    for (PDIditherMatrix &plane : std::span(matrix.thresh, matrix.num_planes)) {
        plane.size.y = in.be16();
        plane.size.x = in.be16();
        std::size_t cells = std::size_t(plane.size.x) * plane.size.y;
        if (cells == 0 || cells > most_cells ||
            !(plane.threshMat = PDInewArray<std::uint8_t>(cells)))
            return;
        // Copies no more than the block still has: a plane of 4 by 4 with 10 bytes left gets 10
        // thresholds, and the other 6 stay 0.
        std::ranges::copy(in.bytes(std::min(cells, in.left())), plane.threshMat.get());
    }

    PALETTE *palette = writable_palette("HPsetuddID");
    // An ID is asked for only once there is a palette to use it, so that none is taken for
    // nothing.
    int id = palette ? PDI1_next_uddp() : PDI1_NO_ENTRY;
    if (id == PDI1_NO_ENTRY)
        return;
    if (matrix.num_planes == 3)
        PDI1.udditherID = id;
    pUDDP_table[id] = std::move(matrix);
    PALETTE_SetDither(*palette, id);
}

// Saves a reference together with the active ID. The reference keeps the palette alive even if a
// macro deletes or replaces it in the store.
void HPsavePaletteEnv(int depth)
{
    DBGassert(depth >= 0 && depth < HP_SAVED_ENVIRONMENTS);
    colors.saved[depth] = {shared_palette(), colors.manager.activeID};
}

void HPrestorePaletteEnv(int depth)
{
    // The palette is moved out of its slot, so each save serves for one restore. It goes back
    // under its old ID, in place of what the macro left there, and if that fails the active ID
    // isn't changed.
    auto [palette, id] = std::move(colors.saved[depth]);
    if (!PALMGR_Store(colors.manager, std::move(palette), id))
        return;
    // Replacing the active palette leaves the foreground without an entry, until the caller
    // restores it (HPpaint).
    if (colors.manager.activeID == id)
        PDI1nr.foregroundIndex = -1;
    colors.manager.activeID = id;
}

void HPsetOverlayPalette()
{
    HPsetSimplePal(1);
    HPsetForegroundColor(1);
}

void HPsetGLINPalette()
{
    install_palette({.Kind = PAL_PENS, .BitsPerIndex = 3});
}

int HPgetPalSize()
{
    const PALETTE *palette = HPactivePalette();
    return palette ? PALETTE_NumEntries(*palette) : 0;
}

bool HPfixedPal()
{
    const PALETTE *palette = HPactivePalette();
    return palette && PALETTE_IsFixed(*palette);
}

bool HPisPalColorWhite(int pen)
{
    return HPgetPalInk(pen, false) == 0;
}

bool HPResizePal(int pens, float defaultWidth)
{
    PALETTE *palette = writable_palette();
    if (!palette)
        return false;
    palette->DefaultPenWidth = defaultWidth;
    PALETTE_ResizeTables(*palette, pens);
    PDI1bumpColorGeneration();
    return true;
}

// HP_LAST_PEN stands for the largest number of entries a palette can have, so a caller needn't
// know the size of this one.
void HPSetDefaultPalColors(int first, int last, bool penOrder)
{
    if (PALETTE *palette = writable_palette()) {
        PALETTE_SetDefaultColors(*palette, first, last == HP_LAST_PEN ? PALETTE_MAX_ENTRIES : last,
                                 penOrder);
        PDI1bumpColorGeneration();
    }
}

// References come in pairs, one for each primary: elements 2 and 3 make ranges[1]. Null brings
// back the default ranges. They are collected apart from the palette, so one pair with equal ends,
// a range without extent, refuses the command and leaves all three as they were. Colour counts as
// used even then.
void HPsetColorRange(const std::array<std::int16_t, 6> *references)
{
    HPsetColorUsed();
    PALETTE *palette = writable_palette();
    if (!palette || PALETTE_IsFixed(*palette))
        return;
    std::array<PALrange, 3> ranges{};
    if (references) {
        for (std::size_t i = 0; i < ranges.size(); ++i) {
            ranges[i] = {float((*references)[2 * i]), float((*references)[2 * i + 1])};
            if (ranges[i].black == ranges[i].white)
                return;
        }
    }
    palette->BWRef = ranges;
    conversion_changed(*palette);
}

// The table of widths is made on first use, with `defaultWidth` in every entry; once it exists,
// that argument has no effect. It has the full PALETTE_MAX_ENTRIES whatever the palette's size,
// and still belongs to the palette, so the caller must not free it. Null means that there was no
// palette to write to, or no memory.
float *GetPalGLpenWidth(float defaultWidth)
{
    PALETTE *palette = writable_palette();
    if (!palette)
        return nullptr;
    if (palette->PenWidths)
        return palette->PenWidths.get();
    palette->PenWidths = PDInewArray<float>(PALETTE_MAX_ENTRIES);
    if (palette->PenWidths)
        std::fill_n(palette->PenWidths.get(), PALETTE_MAX_ENTRIES, defaultWidth);
    else
        DBGwarn(DBGPCL, "GetPalGLpenWidth: can't allocate width buffer\n");
    return palette->PenWidths.get();
}
