// wifi_power.cpp: the pin that switches the Wi-Fi module's power.
#include "common/devices/config/wifi_config.h"
#include "common/devices/gpio/gpio.h"

namespace {

constexpr unsigned power_pin = 3;  // of bank A

struct {
    gpio_handle_t pin = nullptr;
    std::uint8_t on = 0;
} wifi_module;

int switch_power(std::uint8_t on)
{
    if (!wifi_module.pin)
        return -1;
    gpio_write(wifi_module.pin, on);
    wifi_module.on = on;
    return 0;
}

}  // namespace

void wifi_module_power_open()
{
    gpio_open(&wifi_module.pin, GPIO_BANK_A, power_pin, GPIO_DIRECTION_OUTPUT,
              GPIO_LOGIC_SETTING_ACTIVE_HIGH, 0);
    wifi_module.on = 0;
}

int wifi_module_power_on()
{
    return switch_power(1);
}

int wifi_module_power_off()
{
    return switch_power(0);
}

int wifi_module_power_state(std::uint8_t *state)
{
    *state = wifi_module.on;
    return 0;
}
