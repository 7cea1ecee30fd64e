// settings_store.h: starts the settings store and the drivers of its memories. For tests of modules
// that keep settings, mostly with the boards of power_fixture.h.
#pragma once

#include "common/devices/bootspi/bootspi.h"
#include "common/devices/cdma/cdma.h"
#include "common/devices/eeprom/eeprom.h"
#include "common/devices/gpio/gpio.h"
#include "common/devices/i2c/i2c.h"
#include "common/settings/nvram/nvram.h"
#include "common/system/platform/platform.h"

// The drivers of the EEPROM and the flash.
inline void start_memory_drivers()
{
    gpio_init();
    cdma_init();
    i2cInit();
    eeprom_init();
    InitBootSpiAPI();
}

// Returns what nvram_init() does.
inline int start_settings_store()
{
    start_memory_drivers();
    return nvram_init();
}

// The store, and the platform's own settings and identity in it.
inline void start_platform()
{
    start_settings_store();
    plat_vars_init();
    plat_machine_config_init();
}
