// table.cpp: the ROM object table as the build made it, in the firmware's image.
#include "common/files/romfiles/romfiles.h"

asm(R"(
    .section .rodata
romfiles_table_start:
    .incbin ")" ROMFILES_TABLE R"("
romfiles_table_end:
    .previous
)");

extern "C" const char romfiles_table_start[];
extern "C" const char romfiles_table_end[];

std::string_view romfiles_table()
{
    return {romfiles_table_start, romfiles_table_end};
}
