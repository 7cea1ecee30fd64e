// The escape sequences of raster graphics and colour.
#include <algorithm>

#include "interpreter/graphics/pattern/fill.h"
#include "interpreter/languages/pcl5/logical_page.h"
#include "interpreter/languages/pcl5/raster/color_commands.h"
#include "interpreter/languages/pcl5/raster/raster.h"
#include "interpreter/languages/pcl5/raster/raster_graphics.h"
#include "interpreter/languages/pcl5/raster/row_decoding.h"
#include "interpreter/languages/pcl5/state.h"

namespace {

using handler = void(const HPcommand &command);

// Drops the command while a raster is active. The handler is a template argument, so a wrapped
// handler is still a plain function that fits the table and can be wrapped again.
template <handler run>
void outside_raster(const HPcommand &command)
{
    if (!HPrasterActive())
        run(command);
}

// Notes the use of colour before the handler runs, so even a command whose value is then refused
// counts as use.
template <handler run>
void uses_color(const HPcommand &command)
{
    HPsetColorUsed();
    run(command);
}

// Stores the magnitude alone: the sign is kept apart in `rel`, so -100 is stored as 100.
template <std::int32_t HPoptions::*setting>
void store(const HPcommand &command)
{
    options.*setting = command.value;
}

bool is_among(int value, std::initializer_list<int> allowed)
{
    return std::ranges::find(allowed, value) != allowed.end();
}

// A minus sign disqualifies even a magnitude in range. Callers differ in what they do then: one
// forgets the current ID, the other keeps the selection.
bool is_id(const HPcommand &command)
{
    return command.rel != REL_MINUS && command.value <= PCL_MAX_VALUE;
}

void start_raster(const HPcommand &command)
{
    constexpr int known_bits = RAS_START_AT_CURSOR | RAS_START_SCALED;
    // One unknown bit discards the known bits too, and the raster starts as for 0.
    bool is_known = (command.value & ~known_bits) == 0;
    InitColorRasterGraphics(is_known ? command.value : 0);
}

void end_raster(const HPcommand &)
{
    HPrasterEnd();
    HPrasterAllowStart();
}

// Goes further than end_raster() alone, which leaves the left margin and the compression method
// for the next raster.
void end_raster_and_reset(const HPcommand &command)
{
    end_raster(command);
    options.rasterLeft_piu = 0;
    options.compressionMethod = RAS_UNENCODED;
}

void set_presentation(const HPcommand &command)
{
    constexpr int along_text = 0, along_paper_width = 3;
    // Any other value keeps the current presentation, but the rotation is applied again in either
    // case.
    if (is_among(command.value, {along_text, along_paper_width}))
        options.rasterPhysical = command.value == along_paper_width;
    HPApplyRasterRotation();
}

// Black and white for any allowed number but 3 and -3.
void set_simple_color(const HPcommand &command)
{
    int planes = command.signedValue();
    // The magnitude is 3 for both 3 and -3, while `planes` keeps the sign: -3 passes -3 on, and -2
    // passes 1. A plain 2 is not allowed and changes nothing.
    if (is_among(planes, {1, 3, -1, -2, -3}))
        HPsetSimplePal(command.value == 3 ? planes : 1);
}

void move_down(const HPcommand &command)
{
    HPrasterYOffset(command.signedValue());
}

void set_compression(const HPcommand &command)
{
    if (is_among(command.value, {RAS_UNENCODED, RAS_RUN_LENGTH, RAS_PACKBITS, RAS_DELTA_ROW,
                                 RAS_ADAPTIVE, RAS_REPLACEMENT_DELTA}))
        options.compressionMethod = command.value;
}

void set_seed_source(const HPcommand &command)
{
    HPrasterSeedSource(command.signedValue());
}

void transfer(const HPcommand &command)
{
    // W sends the last or only plane of a row, V a plane that others follow. Only V counts as use
    // of colour, see the table.
    HPrasterTransfer(command.letter() == 'W');
}

void set_x_offset(const HPcommand &command)
{
    // The offset is rounded down to a multiple of 8, so 13 becomes 8. An excessive value keeps the
    // old offset.
    if (command.value <= PCL_MAX_VALUE)
        options.rasterXOffset = command.value & ~7;
}

// The lowest resolution that reaches the value. A device of 300 dpi can't enlarge 200 evenly.
int raster_resolution(int wanted)
{
    auto is_coarse = [](int dpi) { return dpi >= 300 && dpi < 600; };
    // One coarse axis is enough to rule out 200. The device's own horizontal resolution is then
    // taken as it is, since the list may lack it: 360 on a device of 360 dpi would otherwise
    // become 600.
    bool has_coarse_axis = is_coarse(PDI1res.x) || is_coarse(PDI1res.y);
    if (has_coarse_axis && wanted == PDI1res.x)
        return wanted;
    // For example, 180 gives 200 on a device of 600 dpi, but 300 on one of 300 dpi. A value of 0
    // gives 75.
    for (int resolution : {75, 100, 150, 200, 300, 600})
        if (wanted <= resolution && !(resolution == 200 && has_coarse_axis))
            return resolution;
    // Reached above 600 only. A request for 1000 gives 600 on a device of 600 by 600 dpi, and 1200
    // if the axes differ or are finer.
    return PDI1res.x == PDI1res.y && PDI1res.x <= 600 ? 600 : 1200;
}

void set_resolution(const HPcommand &command)
{
    options.rasterResolution = raster_resolution(command.value);
}

// The algorithms that are accepted all come down to the device's best.
void set_render_algorithm(const HPcommand &command)
{
    constexpr int device_best = 3;
    if (is_among(command.value, {0, device_best, 15, 18}))
        HPChooseRendAlg(device_best);
}

template <std::int32_t HPoptions::*setting>
void set_destination(const HPcommand &command)
{
    // Negative sizes are ignored. The product is cut in 64 bits, before it is narrowed to the 32
    // bits of the setting.
    if (command.signedValue() >= 0)
        options.*setting = std::min<std::int64_t>(command.times(PIU_PER_DECIPOINT),
                                                  PCL_MAX_VALUE * PIU_PER_DECIPOINT);
}

void set_component(const HPcommand &command)
{
    // The sign is applied after the fraction is added, because for -0.5 the whole part is 0 and
    // can't carry it.
    float magnitude = command.value + float(command.fraction) / FRACTION_ONE;
    // The table binds this handler to A, B and C only, which keeps the index from 0 to 2.
    options.colorComponents[command.letter() - 'A'] =
        command.rel == REL_MINUS ? -magnitude : magnitude;
}

void assign_color_index(const HPcommand &command)
{
    // The components are cleared even if the index is refused, so one that a job leaves out next
    // time is 0. After 255 for A and 128 for B, index 1 gets 255, 128, 0; a following index 2 gets
    // 0, 0, 0 unless new components come first.
    HPAssignColorIndex(options.colorComponents, command.value);
    options.colorComponents = {};
}

void set_foreground(const HPcommand &command)
{
    // A negative index selects entry 0. Both fills then become solid, in place of any pattern in
    // use.
    HPsetForegroundColor(std::max(command.signedValue(), 0));
    PDI1.foregroundIsDefaultBlack = false;
    PDIsetfill(FILLsolid);
    PDI1setCharFill(FILLsolid);
}

void configure_image_data(const HPcommand &command)
{
    // The sizes of the short form and of the long ones.
    if (is_among(command.value, {6, 18, 30, 86, 122}))
        HPConfImageData(HPDataCollect().bytes);
}

void download_dither_matrix(const HPcommand &)
{
    // Ends an active raster where most colour commands would be dropped, and does so before the
    // data is read.
    HPrasterEnd();
    HPdownloadDitherMatrix(HPDataCollect().bytes);
}

void configure_driver(const HPcommand &command)
{
    constexpr int block_bytes = 4;
    // The table entry leaves the letter open, so it is checked here, together with the length,
    // before any data is collected.
    if (command.letter() == 'W' && command.value == block_bytes)
        HPsetDriverConfiguration(HPDataCollect().bytes);
}

void push_or_pop_palette(const HPcommand &command)
{
    HPPushPopPalette(command.value);
}

void set_palette_control_id(const HPcommand &command)
{
    // An invalid ID doesn't keep the previous one: -1 makes control_palettes() refuse the
    // operations that need an ID.
    options.paletteControlID = is_id(command) ? command.value : -1;
}

void select_palette(const HPcommand &command)
{
    if (is_id(command))
        HPSelectPalette(command.value);
}

void control_palettes(const HPcommand &command)
{
    // Deleting the store or the stack works without an ID. After an invalid ID, operation 2 does
    // nothing, while 0 and 1 still run.
    if (command.value < PAL_DELETE || options.paletteControlID >= 0)
        HPPaletteControl(command.value, options.paletteControlID);
}

// The order of the wrappers matters: with uses_color outermost, a command counts as use of colour
// even when an active raster makes outside_raster drop it. Swapping them would lose that. Entries
// without outside_raster also run during a raster, as the transfers must.
constexpr HPcommandEntry commands[] = {
    {"*rA", start_raster},
    {"*rB", end_raster},
    {"*rC", end_raster_and_reset},
    {"*rF", outside_raster<set_presentation>},
    {"*rS", outside_raster<store<&HPoptions::rasterWidth>>},
    {"*rT", outside_raster<store<&HPoptions::rasterHeight>>},
    {"*rU", outside_raster<set_simple_color>},
    {"*rY", move_down},
    {"*bM", set_compression},
    {"*bS", set_seed_source},
    {"*bV", uses_color<transfer>, CMD_DATA},
    {"*bW", transfer, CMD_DATA},
    {"*bX", set_x_offset},
    {"*bY", move_down},
    {"*tR", outside_raster<set_resolution>},
    {"*tJ", uses_color<outside_raster<set_render_algorithm>>},
    {"*tH", outside_raster<set_destination<&HPoptions::destWidth_piu>>},
    {"*tV", outside_raster<set_destination<&HPoptions::destHeight_piu>>},
    {"*vA", uses_color<outside_raster<set_component>>},
    {"*vB", uses_color<outside_raster<set_component>>},
    {"*vC", uses_color<outside_raster<set_component>>},
    {"*vI", uses_color<outside_raster<assign_color_index>>},
    {"*vS", uses_color<outside_raster<set_foreground>>},
    {"*vW", uses_color<outside_raster<configure_image_data>>, CMD_DATA},
    {"*m?", download_dither_matrix, CMD_DATA},
    {"*o?", uses_color<configure_driver>},
    {"*pP", outside_raster<push_or_pop_palette>},
    {"&pI", uses_color<set_palette_control_id>},
    {"&pS", uses_color<select_palette>},
    {"&pC", control_palettes},
};

}  // namespace

// Initialized at compile time, so it doesn't depend on the order in which other static objects are
// constructed.
constinit const HPcommandTable HPrasterCommands = commands;
