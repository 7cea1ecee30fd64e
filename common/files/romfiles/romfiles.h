// romfiles.h: enters the files that the firmware's image carries into the volume "/data".
//
// They stand one after another in the ROM object table, each with five lines before its data:
//
//     ROMOBJ: fonts__default_ttf      an identifier
//     OPTION: gzip                    how the data is stored; nothing for plain data
//     SOURCE: fonts/default.ttf       where the build found it
//     LENGTH: 190044                  of the data that follows the last line
//     TARGET: fonts/default.ttf       the file's path in the volume
#pragma once

#include <string_view>

// The product's table.
std::string_view romfiles_table();

// Enters the files of the product's table.
void romfiles_init();

// Enters the files of a table, up to the first record that isn't one. The data is not copied.
void romfiles_add(std::string_view table);
