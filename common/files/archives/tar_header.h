// tar_header.h: the blocks that a tar archive is made of. Each entry has a header, and its data in
// as many whole blocks as they need.
#pragma once

#include <cstdint>
#include <optional>

constexpr std::uint32_t tar_block_size = 512;

enum tar_type : char {
    tar_old_file = '\0',
    tar_file = '0',
    tar_directory = '5',
    tar_long_link = 'K',        // its data are the target of the next entry, a link
    tar_long_name = 'L',        // its data are the name of the next entry
    tar_extended = 'x',         // more about the next entry
    tar_extended_global = 'g',  // and about all that follow
};

// Numbers are octal texts: see tar_number().
struct tar_header {
    char name[100];
    char mode[8];
    char owner[16];  // the numbers of the user and the group
    char size[12];
    char modified[12];  // in seconds since 1970
    char checksum[8];
    char type;
    char rest[355];
};
static_assert(sizeof(tar_header) == tar_block_size);

// Reads an octal number from a field. Blanks don't count, and a NUL ends it early.
template <std::size_t size>
std::optional<std::uint64_t> tar_number(const char (&field)[size])
{
    std::uint64_t value = 0;
    for (char ch : field) {
        if (ch == '\0')
            break;
        if (ch == ' ')
            continue;
        if (ch < '0' || ch > '7')
            return std::nullopt;
        value = value * 8 + static_cast<unsigned>(ch - '0');
    }
    return value;
}
