// checksum.h: the 16-bit checksum that stored records carry.
#pragma once

#include <cstddef>

// The ones' complement of the sum of big-endian 16-bit words. Unlike the Internet's checksum it
// adds a last odd byte as it is, and stored records rely on that.
int inet_checksum(const void *data, std::size_t length);
