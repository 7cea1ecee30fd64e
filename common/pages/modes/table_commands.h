// table_commands.h: the service commands that replace the print modes' colour table and tone
// curves (see print_tables.h and docs/acl.md).
#pragma once

#include <cstdint>

struct IOReg;

constexpr std::uint16_t acl_download_table = 0x0300;
constexpr std::uint16_t acl_discard_tables = 0x0301;

// Both are an acl_handler: see common/system/pipes/acl.h for arguments and results.

// Parameters: the slot (16 bits) and the length of the table that follows (32 bits).
int color_table_download_handler(IOReg *pipe, const std::uint8_t *block, std::uintptr_t context);
// Puts the built-in tables back, all of them. No parameters.
int color_table_discard_handler(IOReg *pipe, const std::uint8_t *block, std::uintptr_t context);

// Registers both.
void color_table_commands_init();
