#include "common/devices/engine/sensors.h"

#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "common/devices/config/engine_config.h"
#include "kits/board/bus.h"

namespace {

// Reading capture_edge takes the oldest edge. capture_position then has the position of that one.
enum capture_register : std::uint32_t { capture_edge = 0x20, capture_position = 0x24 };
constexpr std::uint32_t edge_valid = 1u << 31;
constexpr std::uint32_t edge_at_exit = 0x2;
constexpr std::uint32_t edge_leading = 0x1;

constexpr std::uint32_t debounce_nsec = 4'000'000;

constexpr struct {
    const char *name;
    engine_pin_t engine_config_t::*pin;
    const char *inactive, *active;
} sensor_table[sensor_count] = {
    {"tray", &engine_config_t::tray_sensor, "empty", "paper"},
    {"cartridge", &engine_config_t::cartridge_sensor, "out", "fitted"},
    {"cover", &engine_config_t::cover_sensor, "closed", "open"},
    {"top", &engine_config_t::top_sensor, "clear", "paper"},
    {"exit", &engine_config_t::exit_sensor, "clear", "paper"},
};

struct sensor_state {
    gpio_handle_t pin = nullptr;
    void (*on_change)() = nullptr;
} sensors[sensor_count];

void serve_change(gpio_handle_t, unsigned, void *sensor)
{
    static_cast<sensor_state *>(sensor)->on_change();
}

int show_sensors(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    for (std::uint8_t i = 0; i < sensor_count; ++i) {
        const auto &row = sensor_table[i];
        cmd_printf("%-10s %s\n", row.name,
                   dec_sensor_is_active(dec_sensor_t{i}) ? row.active : row.inactive);
    }
    return CMD_OK;
}

}  // namespace

bool dec_sensor_is_active(dec_sensor_t sensor)
{
    unsigned level;
    gpio_read(sensors[sensor].pin, &level);
    return level != 0;
}

void dec_sensor_watch(dec_sensor_t sensor, void (*on_change)())
{
    DBG_ASSERT(sensor < sensor_top);
    sensor_state &state = sensors[sensor];
    state.on_change = on_change;
    gpio_register_isr(state.pin, serve_change, &state, debounce_nsec, GPIO_ISR_TYPE_EITHER_EDGE);
    gpio_clear_isr(state.pin);
    gpio_enable_isr(state.pin);
}

std::optional<paper_edge> dec_sensor_take_edge()
{
    std::uint32_t base = engine_config().drive_base;
    std::uint32_t edge = bus_read32(base + capture_edge);
    if (!(edge & edge_valid))
        return std::nullopt;
    return paper_edge{.sensor = edge & edge_at_exit ? sensor_exit : sensor_top,
                      .is_leading = (edge & edge_leading) != 0,
                      .position = bus_read32(base + capture_position)};
}

void dec_sensor_init()
{
    for (unsigned i = 0; i < sensor_count; ++i) {
        engine_pin_t pin = engine_config().*sensor_table[i].pin;
        gpio_open(&sensors[i].pin, pin.bank, pin.number, GPIO_DIRECTION_INPUT,
                  GPIO_LOGIC_SETTING_ACTIVE_HIGH, 0);
    }
    cmd_register("sensor", "Show the print engine's sensors", "", nullptr, show_sensors,
                 cmd_harmless);
}
