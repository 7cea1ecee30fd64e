// fs_rom.h: the volume of files that are built into the program, or that its host supplies.
//
// The font store and HP-GL/2 look for "l16.bmf", "stkfont.fnt", "pstkfnt.fnt", "PCL_FFi.pfr" and
// "plugin.pfr". A file that the build doesn't have is simply not in the table.
#pragma once

#include <cstdint>
#include <span>

constexpr std::uint8_t ROM_DEVICE_ID = 1;

struct ROMfile {
    const char *name;
    const std::uint8_t *data;
    std::uint32_t length;
};

// The files of the volume, to be given before the interpreter starts. The table and the data stay
// the caller's and must outlive it.
void ROMsetFiles(std::span<const ROMfile> files);

struct FSdevice;
FSdevice &ROMdevice();
