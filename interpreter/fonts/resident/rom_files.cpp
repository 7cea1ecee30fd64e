// Embeds the font files that the build has made in FONT_FOLDER (see CMakeLists.txt).
#include "interpreter/fonts/resident/resident_fonts.h"

// Defines the function `symbol`, which describes the embedded file.
#define EMBED(symbol, name)                                                                        \
    asm(".pushsection .rodata\n" #symbol "_start:\n.incbin \"" FONT_FOLDER name "\"\n" #symbol     \
        "_end:\n"                                                                                  \
        ".popsection");                                                                            \
    extern "C" const std::uint8_t symbol##_start[], symbol##_end[];                                \
    static ROMfile symbol()                                                                        \
    {                                                                                              \
        return {name, symbol##_start, std::uint32_t(symbol##_end - symbol##_start)};               \
    }

// The name serves twice: it completes the path for the assembler, and it is the name under which
// the file is found. So the two .pfr names must match those in FRSfontFiles. A file's length is
// the distance between its two labels.
EMBED(line_printer_file, "l16.bmf")
EMBED(main_font_file, "PCL_FFi.pfr")
EMBED(plugin_font_file, "plugin.pfr")
EMBED(stick_font_file, "stkfont.fnt")
EMBED(arc_font_file, "pstkfnt.fnt")

std::span<const ROMfile> PDIbuiltInFiles()
{
    // The array is static since the returned span refers to it. It holds only names, addresses and
    // lengths; the contents stay where the assembler put them.
    static const ROMfile files[] = {line_printer_file(), main_font_file(), plugin_font_file(),
                                    stick_font_file(), arc_font_file()};
    return files;
}
