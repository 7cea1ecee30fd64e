/*
 * Writes a SANE configuration that names only the airscan backend and lists the printer twice, by
 * eSCL and by WSD, with discovery off.
 */
#include "program/sane_folder.h"

#include <filesystem>

#include "program/text_file.h"

std::string sane_folder_write(const std::string &state_folder, const std::string &web,
                              const std::string &wsd)
{
    std::filesystem::path folder = std::filesystem::absolute(state_folder) / "sane";
    std::error_code failure;
    // create_directory() accepts a link to a folder, and the files below would then be written
    // there.
    if (std::filesystem::is_symlink(folder, failure))
        std::filesystem::remove(folder, failure);  // it leads to somebody's own settings
    std::filesystem::create_directory(folder, failure);
    text_file_write(folder / "dll.conf", "airscan\n");
    std::string devices =
        "Printer = " + web + "/eSCL, eSCL\n" + "Windows = " + wsd + "/scanner, WSD\n";
    text_file_write(folder / "airscan.conf",
                    "[devices]\n" + devices + "[options]\n" + "discovery = disable\n");
    return folder;
}
