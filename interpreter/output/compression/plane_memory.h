// plane_memory.h: how compressors read planes and write their output, in place where they can.
//
// Output first gathers in a stage. A plane that shrinks into the stage is encoded once and copied.
// Others are encoded a second time, over their own input when the stage can bridge the distance
// between what is written and what is still to be read.
//
//     plane_output output(plane, stage);
//     encode(plane, output);
//     if (!output.find_place(allocatorList, mayReplace))
//         return 0;
//     if (output.needs_second_run())
//         encode(plane, output);
//     return output.install(compressor);
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "interpreter/render/surface/surface.h"

using plane_stage = std::array<std::uint8_t, 16384>;

class plane_output {
public:
    plane_output(DLsurfaceData &plane, plane_stage &stage) : plane(plane), stage(stage) {}

    // `consumed` says how many bytes of the plane the encoder has done with. The first run only
    // measures, and fills the stage.
    void put(const void *bytes, std::size_t count, std::size_t consumed);

    std::size_t size() const { return produced; }

    // After the first run: finds the place of the output. With `mayReplace` that may be the plane's
    // own memory; without it, the plane's old bytes stay. The list ends with a null. False when the
    // output is no smaller than the plane, or when there is no room for it.
    bool find_place(DLallocator *const *allocatorList, bool mayReplace);

    // After find_place(): the stage was too small, so the encoder must put the same once more.
    bool needs_second_run() const { return produced < measured; }

    // Makes the output the plane's data and returns its size.
    std::int32_t install(CMPRCompressor *compressor);

private:
    void flush(std::size_t count);  // the first `count` bytes of the stage go to their place

    DLsurfaceData &plane;
    plane_stage &stage;
    std::size_t produced = 0;  // bytes put in this run
    std::size_t measured = 0;  // all bytes of the output; 0 in the first run
    std::size_t lead = 0;      // the most bytes that output was ahead of the consumed input
    std::size_t staged = 0;    // bytes in the stage that aren't in their place yet

    bool in_place = false;
    bool mayReplace = false;
    DLallocator *allocator = nullptr;  // of `memory`, the output's place
    void *memory = nullptr;
    DLpieces pieces{nullptr, nullptr, 0};
    std::span<std::uint8_t> piece;  // what is left of the one that is being written
};

// How many bytes are equal from the start on.
std::size_t equal_bytes(const std::uint8_t *a, const std::uint8_t *b, std::size_t size);

// How often the first byte comes in a row, at most `limit` times.
inline std::size_t equal_run(const std::uint8_t *bytes, std::size_t limit)
{
    return 1 + equal_bytes(bytes, bytes + 1, limit - 1);
}
