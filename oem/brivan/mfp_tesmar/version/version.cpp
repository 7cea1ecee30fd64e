// version.cpp: the version that stands in the image.
#include "common/base/version/version.h"

namespace {

// One record in the image, so that tools find all of it behind the version.
struct version_record {
    char version[8];
    char tag[4];
    char build[64];
};

constexpr version_record record{
    .version = "3.2.4.2",
    .tag = {'B', 'L', 'D', ':'},
    .build = "TIME=" __DATE__ " " __TIME__ " PROD=mfp_tesmar debug   ",
};

constexpr std::uint32_t word_of(const char (&tag)[4])
{
    std::uint32_t word = 0;
    for (int i = 3; i >= 0; --i)
        word = word << 8 | static_cast<unsigned char>(tag[i]);
    return word;
}

}  // namespace

constinit const char *const fw_version_string = record.version;
constinit const std::uint32_t fw_build_time = word_of(record.tag);
constinit const char *const fw_build_string = record.build;
