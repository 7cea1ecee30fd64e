// jpeg_selftest.h: decodes and encodes a built-in picture with the bare registers, and compares the
// results byte for byte. The caller has the codec to itself, and its interrupt has no handler.
#pragma once

#include <string_view>

// "enc" or "dec" selects one of the two tests, any other text both. They use 16 KiB of the work
// memory, report on the console, and stop at the first failure. Returns whether they have passed.
bool JPEGTest(std::string_view selection, void *work_memory);
