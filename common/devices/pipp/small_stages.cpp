// small_stages.cpp: the stages that have little more than a mode register, which lies at their
// base.
#include "common/base/shell/cmd.h"
#include "common/devices/pipp/pipp_driver.h"
#include "common/devices/pipp/stages.h"
#include "common/devices/registers/registers.h"

namespace {

// These are offsets from the base of the stage, unlike the full addresses in sc_csc.cpp.
constexpr std::uint32_t color_replace_lower = 0x0C;  // the first of two registers
constexpr std::uint32_t text_merge_status = 0x04;
constexpr std::uint32_t text_merge_values = 0x10;
constexpr std::uint32_t text_merge_value_count = 4;

// Fields of the plane splitter's mode register.
constexpr register_place splitter_mode{0, 3}, mono_channel{8, 3};

// The default argument is evaluated where the call stands, so the trace names the stage's function
// and not this one. Callers should leave it out.
void log_config(std::uint32_t address, std::uint32_t value,
                const char *caller = __builtin_FUNCTION())
{
    PIPP_TRACE("%s set cfg register 0x%x to 0x%x\n", caller, address, value);
}

}  // namespace

void contone_pogo_set_config(const contone_pogo_cfg_t *cfg)
{
    // The register is written while the argument is evaluated, before log_config runs, so the
    // write doesn't depend on tracing. Each entry is first bit, width and value: pad_mode 2 with
    // only pad_b8 set gives 0x102 in these fields.
    log_config(contone_pogo_base, register_set(contone_pogo_base, {{0, 3, cfg->pad_mode},
                                                                   {3, 1, cfg->pad_b3},
                                                                   {8, 1, cfg->pad_b8},
                                                                   {9, 1, cfg->pad_b9}}));
}

int contone_pogo_set_pad(pad_margin_t left, pad_margin_t right)
{
    pad_set_margins(contone_pogo_base, left, right);
    return 0;
}

void contone_pogo_dump()
{
    // Offsets are added to the base given first. Offset 0 is the mode register.
    register_dump(contone_pogo_base, {{0, "\nContone pogo pad config 0x%x\n"},
                                      {pad_left, "Contone pogo pad left pad 0x%x\n"},
                                      {pad_left_value, "Contone pogo pad left val 0x%x\n"},
                                      {pad_right, "Contone pogo pad right pad 0x%x\n"},
                                      {pad_right_value, "Contone pogo pad right val 0x%x\n"}});
}

void contone_pogo_init()
{
    pipp_trace_stage_init(contone_pogo_base);
}

void object_type_pogo_set_config(const object_type_pogo_cfg_t *cfg)
{
    // Written outside the trace, so that the register is set whether or not tracing does anything.
    std::uint32_t value =
        register_set(object_type_pogo_base, {{0, 3, cfg->ot_mode}, {7, 1, cfg->ot_b7}});
    PIPP_TRACE("%s: set cfg register 0x%x to 0x%x\n", __func__, object_type_pogo_base, value);
}

int object_type_pogo_set_pad(pad_margin_t left, pad_margin_t right)
{
    pad_set_margins(object_type_pogo_base, left, right);
    return 0;
}

void object_type_pad_pogo_init()
{
    // The other stages in this file get no settings from their init functions. This one starts in
    // mode 1, with ot_b7 left out and therefore false.
    constexpr object_type_pogo_cfg_t built_in{.ot_mode = 1};
    pipp_trace_stage_init(object_type_pogo_base);
    object_type_pogo_set_config(&built_in);
}

void color_replace_set_cfg(const color_replace_cfg_t *cfg)
{
    log_config(color_replace_base,
               register_write(color_replace_base,
                              {{0, 1, cfg->cr_b0}, {8, 1, cfg->cr_b8}, {9, 1, cfg->cr_b9}}));
}

void color_replace_dump()
{
    // The two lower registers are neighbours, at 0x0C and 0x10.
    register_dump(color_replace_base, {{0, "\nColor Replace config  0x%lx\n"},
                                       {color_replace_lower, "Color Replace lower 0 0x%lx\n"},
                                       {color_replace_lower + 4, "Color Replace lower 1 0x%lx\n"}});
}

void color_replace_init()
{
    pipp_trace_stage_init(color_replace_base);
}

void text_merge_set_cfg(const text_merge_cfg_t *cfg)
{
    // The selection ends up in the single bit 8: 1 is stored as 0, and 2 as 1. Any other value
    // would silently be taken for 1, so it is stopped here.
    DBG_ASSERT_VALUE(cfg->tm_select == 1 || cfg->tm_select == 2, cfg->tm_select);
    std::uint32_t value = register_write(
        text_merge_base, {{0, 1, cfg->tm_b0}, {8, 1, cfg->tm_select == 2}, {10, 1, cfg->tm_b10}});
    // The register is read back for the trace, which shows what the block holds next to what was
    // written. Nothing else may rely on that read, as it is part of the trace.
    PIPP_TRACE("%s set cfg register 0x%x to 0x%x, result: 0x%x\n", __func__, text_merge_base, value,
               bus_read32(text_merge_base));
}

void text_merge_dump()
{
    cmd_printf("\nText merge config 0x%x\n", bus_read32(text_merge_base));
    // The values are in four consecutive words, at offsets 0x10, 0x14, 0x18 and 0x1C.
    for (std::uint32_t i = 0; i < text_merge_value_count; ++i)
        cmd_printf("Text merge text val %d 0x%x\n", i,
                   bus_read32(text_merge_base + text_merge_values + 4 * i));
    cmd_printf("Text merge status 0x%x\n", bus_read32(text_merge_base + text_merge_status));
}

void text_merge_init()
{
    pipp_trace_stage_init(text_merge_base);
}

void depogo_set_cfg(const depogo_cfg_t *cfg)
{
    // Mode 4 with channel 3 gives 0x304 in these fields. The channel is written in every mode,
    // even though only depogo_mono uses it.
    log_config(depogo_base, register_set(depogo_base, {splitter_mode(cfg->depogo_mode),
                                                       mono_channel(cfg->mono_channel)}));
}

// Passes the channel's field alone, so that the plane can be switched between rows of mono output
// without giving the mode again. Channels 0 to 3 fit into the field's three bits.
void depogo_set_mono_channel(std::uint8_t channel)
{
    log_config(depogo_base, register_set(depogo_base, {mono_channel(channel)}));
}

void depogo_dump()
{
    cmd_printf("\nDepogo  0x%x\n", bus_read32(depogo_base));
}

void depogo_init()
{
    pipp_trace_stage_init(depogo_base);
}
