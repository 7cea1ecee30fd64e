#include "program/sane_folder.h"

#include <filesystem>
#include <fstream>

std::string sane_folder_write(const std::string &state_folder, const std::string &web,
                              const std::string &wsd)
{
    std::filesystem::path folder = std::filesystem::absolute(state_folder) / "sane";
    std::error_code failure;
    std::filesystem::create_directory(folder, failure);
    std::ofstream{folder / "dll.conf"} << "airscan\n";
    std::ofstream{folder / "airscan.conf"} << "[devices]\n"
                                           << "Printer = " << web << "/eSCL, eSCL\n"
                                           << "Windows = " << wsd << "/scanner, WSD\n"
                                           << "[options]\n"
                                           << "discovery = disable\n";
    return folder;
}
