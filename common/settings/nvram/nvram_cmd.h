// nvram_cmd.h: the command that shows what is stored.
#pragma once

class block_store;

void nvram_cmd_init(const block_store &flash, const block_store &eeprom);
