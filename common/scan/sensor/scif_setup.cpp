// scif_setup.cpp: the sensor's timing as the scan interface's registers take it, and their dump.
#include <iterator>
#include <span>

#include "common/base/debug/assert.h"
#include "common/devices/config/hwconfig.h"
#include "common/devices/registers/registers.h"
#include "common/scan/sensor/scif.h"
#include "common/scan/sensor/scif_registers.h"
#include "common/scan/support/scands.h"
#include "common/scan/support/scanlog.h"
#include "kits/board/bus.h"

namespace {

// For main_registers the name is both the key looked up in the scan data store and the label in
// the dump, so renaming an entry changes both.
struct named_register {
    const char *name;
    std::uint32_t address;
};

// The scan data store may name them, too. There and in the dump, SCLK2 and ACLK2 have other names.
constexpr named_register main_registers[] = {
    {"SCFG1", SCFG1},   {"SCFG2", SCFG2},   {"SCFG3", SCFG3},   {"SCTRL", SCTRL},
    {"SCMD", SCMD},     {"SSTAT", SSTAT},   {"SIACK", SIACK},   {"SCANX", SCANX},
    {"SCYCLE", SCYCLE}, {"STCFG1", STCFG1}, {"STCFG2", STCFG2}, {"STCFG3", STCFG3},
    {"STCFG4", STCFG4}, {"CCFG", CCFG},     {"SCLK1", SCLK1},   {"SCLZZ", SCLK2},
    {"SCLK3", SCLK3},   {"SCLK4", SCLK4},   {"SCLK5", SCLK5},   {"SCLK6", SCLK6},
    {"ACLK1", ACLK1},   {"ACLZZ", ACLK2},   {"ACLK3", ACLK3},   {"ACLK4", ACLK4},
    {"ACLK5", ACLK5},   {"ACLK6", ACLK6},   {"BPWM", BPWM},     {"CFGARB", CFGARB},
    {"LED0", LED0},     {"LED1", LED1},     {"LED2", LED2},     {"MCFG", MCFG},
    {"AFEPC", AFEPC},   {"LPWM0", LPWM0},   {"LPWM1", LPWM1},
};
// write_clocks walks this table as well as the dump: entry i takes steps 2i and 2i + 1 of
// conf.afe_steps, so the order of the entries matters. Being outside main_registers, these can't
// be overridden from the data store.
constexpr named_register front_end_data[] = {{"LDATA10", LDATA10}, {"LDATA20", LDATA20},
                                             {"LDATA30", LDATA30}, {"LDATA40", LDATA40},
                                             {"LDATA50", LDATA50}, {"LDATA60", LDATA60}};
constexpr named_register pixel_sequence[] = {{"PSEQ1", PSEQ1}, {"PSEQ2", PSEQ2}};
// The same three registers stand in main_registers, so the dump shows their values a second time,
// under these names.
constexpr named_register led_gates[] = {{"LED00", LED0}, {"LED10", LED1}, {"LED20", LED2}};
constexpr named_register led_pwm[] = {
    {"LPWMCfg0", LPWMCFG}, {"LPWM00", LPWM0}, {"LPWM10", LPWM1}, {"LPWM20", LPWM2}};

// The first byte ends up highest: {0x12, 0x34, 0x56, 0x78} gives 0x12345678. It is widened before
// the shift, because a byte promoted to int could reach the sign bit.
constexpr std::uint32_t pack(const std::uint8_t (&bytes)[4])
{
    return std::uint32_t{bytes[0]} << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
}

// Shared by the full and the partial setup, so that both put the pulse's beginning in the upper
// half of STCFG2 and its end in the lower.
std::uint32_t pack_start_pulse(const scan_sensor_conf &conf)
{
    return std::uint32_t{conf.start_pulse_on} << 16 | conf.start_pulse_off;
}

// Builds the whole register from conf, except for bit 20, which is read back first and written as
// it was.
void write_scfg1(const scan_sensor_conf &conf)
{
    constexpr std::uint32_t kept = 1u << 20;  // nobody knows its meaning
    std::uint32_t value = bus_read32(SCFG1) & kept;
    // Flags go from the top down: flags[0] is bit 31, flags[1] bit 30, and so on.
    for (unsigned i = 0; i < std::size(conf.flags); ++i)
        value |= std::uint32_t{conf.flags[i]} << (31 - i);
    // Matched by index with conf.fields: fields[0] takes bits 16 to 19, fields[2] only bit 11,
    // fields[5] bits 0 to 3. A field added to one needs its entry in the other.
    constexpr struct {
        unsigned first_bit, width;
    } places[] = {{16, 4}, {12, 4}, {11, 1}, {8, 1}, {4, 4}, {0, 4}};
    for (unsigned i = 0; i < std::size(places); ++i)
        value |= register_field{places[i].first_bit, places[i].width, conf.fields[i]}.bits();
    bus_write32(SCFG1, value);
}

void write_clocks(const scan_sensor_conf &conf)
{
    constexpr std::uint32_t sensor[] = {SCLK1, SCLK2, SCLK3, SCLK4, SCLK5, SCLK6};
    constexpr std::uint32_t front_end[] = {ACLK1, ACLK2, ACLK3, ACLK4, ACLK5, ACLK6};
    for (unsigned i = 0; i < std::size(sensor); ++i)
        bus_write32(sensor[i], pack(conf.sensor_clock[i].edge));
    for (unsigned i = 0; i < std::size(front_end); ++i)
        bus_write32(front_end[i], pack(conf.afe_clock[i].edge));
    for (unsigned i = 0; i < std::size(front_end_data); ++i) {
        // Two steps share a register, the earlier one in the upper half. LDATA30, for instance, is
        // entry 2 and takes steps 4 and 5.
        const scan_afe_step *step = &conf.afe_steps[2 * i];
        register_write(front_end_data[i].address, {{24, 8, step[0].position},
                                                   {16, 5, step[0].code},
                                                   {8, 8, step[1].position},
                                                   {0, 5, step[1].code}});
    }
}

void scif_set_cfgarb(bool enable_external, bool enable_parallel)
{
    // With both paths shut no pixels would arrive, so a sensor's configuration must enable at
    // least one of them.
    DBG_ASSERT(enable_external || enable_parallel);
    register_set(CFGARB, {{cfgarb_external_bit, 1, enable_external},
                          {cfgarb_parallel_bit, 1, enable_parallel}});
}

// Lets a developer try other values without a new firmware.
void merge_register_override()
{
    for (auto [name, address] : main_registers) {
        std::int32_t value = 0;
        // A name without a value in the store leaves its register as the setup wrote it.
        if (scands_get(name, value) != SCANERR_NONE)
            continue;
        scanlog_print1("%s using value=%#08x for %s\n", __func__, value, name);
        // The stored number replaces the whole register, not single fields. It is signed in the
        // store, and the cast keeps its bits: -1 writes 0xFFFFFFFF.
        bus_write32(address, static_cast<std::uint32_t>(value));
    }
}

void print_registers(std::span<const named_register> registers, std::size_t per_line,
                     const char *separator)
{
    for (std::size_t i = 0; i < registers.size(); ++i) {
        // The last register ends its line even if that isn't full: the 35 main registers, four to
        // a line, make eight full lines and one of three.
        bool line_ends = (i + 1) % per_line == 0 || i + 1 == registers.size();
        scanlog_print1("%8s=0x%08x%s", registers[i].name, bus_read32(registers[i].address),
                       line_ends ? "\n" : separator);
    }
}

void print_line(std::span<const named_register> registers)
{
    print_registers(registers, registers.size(), " ");
}

}  // namespace

// Writes the complete timing from conf, then lets the data store have the last word. It needs
// conf.enable_external or conf.enable_parallel, or the assertion in scif_set_cfgarb fails.
void scif_sensor_setup(const scan_sensor_conf &conf)
{
    // The scan's colour mode and the pixel's period come later.
    register_write(SCFG2, {{scfg2_color_bit, 1, 1},
                           {30, 1, conf.enable},
                           {26, 2, conf.mode},
                           scfg2_pixel_period(0xFF)});
    // Nobody knows what these two do.
    bus_write32(SCTRL, 1u << 6);
    bus_write32(SCYCLE, 0x001F001F);
    register_write(
        STCFG1,
        {{31, 1, conf.line_start_on}, {16, 8, conf.line_start[0]}, {0, 8, conf.line_start[1]}});
    bus_write32(STCFG2, pack_start_pulse(conf));
    // The eight bytes of more_starts fill two registers, from the top byte of STCFG3 to the lowest
    // of STCFG4. They are listed singly because pack takes exactly four.
    bus_write32(STCFG3, pack({conf.more_starts[0], conf.more_starts[1], conf.more_starts[2],
                              conf.more_starts[3]}));
    bus_write32(STCFG4, pack({conf.more_starts[4], conf.more_starts[5], conf.more_starts[6],
                              conf.more_starts[7]}));
    register_write(CCFG, {{31, 1, conf.clock_flags[0]},
                          {30, 1, conf.clock_flags[1]},
                          {16, 8, conf.clock_places[0]},
                          {8, 8, conf.clock_places[1]},
                          {0, 8, conf.clock_places[2]}});
    write_clocks(conf);
    const std::uint8_t *sequence = conf.sequence;
    // Six numbers of 6 bits, each in a byte of its own: four in PSEQ1 from the top down, and two
    // in the lower half of PSEQ2.
    register_write(
        PSEQ1,
        {{24, 6, sequence[0]}, {16, 6, sequence[1]}, {8, 6, sequence[2]}, {0, 6, sequence[3]}});
    register_write(PSEQ2, {{8, 6, sequence[4]}, {0, 6, sequence[5]}});
    write_scfg1(conf);
    // Two bits a code, the first one highest: 1, 2, 3 would give binary 011011, or 0x1B. The mask
    // keeps a larger code from spilling into its neighbour.
    std::uint32_t codes = 0;
    for (std::uint8_t code : conf.codes)
        codes = codes << 2 | (code & 3);
    bus_write32(SCFG3, codes);
    scif_set_cfgarb(conf.enable_external, conf.enable_parallel);
    // Has to come last, since any write after it could undo an override.
    merge_register_override();
}

// Changes only the start pulse and SCFG1, and leaves the clocks, paths and the rest as the full
// setup made them. Overrides aren't merged here, so these two registers follow conf.
void scif_sensor_setup_partial(const scan_sensor_conf &conf)
{
    bus_write32(STCFG2, pack_start_pulse(conf));
    write_scfg1(conf);
}

void scif_dump()
{
    scanlog_print1("%s scan_clock_mhz=%d\n", __func__, hwconfig_scan_mhz());
    // Needs no separator, because the names are padded to eight places and so keep the columns
    // apart.
    print_registers(main_registers, 4, "");
    print_line(front_end_data);
    print_line(pixel_sequence);
    print_line(led_gates);
    print_line(led_pwm);
}
