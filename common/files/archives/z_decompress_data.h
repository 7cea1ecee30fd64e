// z_decompress_data.h: inflates blocks of known size.
#pragma once

#include <cstdint>

// Inflates one zlib block, which must fill the destination exactly. Bytes behind it are ignored.
// Returns 0, or -1 when it is damaged or of another size; the destination may then hold a part of
// it.
int z_decompress_data(const void *source, std::uint32_t source_length, void *destination,
                      std::uint32_t destination_length);
