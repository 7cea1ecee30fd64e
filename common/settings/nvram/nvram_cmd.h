// nvram_cmd.h: the "nvram" commands, which show what is stored, and delete what nobody uses.
#pragma once

class block_store;

void nvram_cmd_init(const block_store &flash, const block_store &eeprom);
