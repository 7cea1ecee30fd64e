// pie_scaler.h: PIE's scaler, which takes the rows of a strip and gives as many as they make.
//
// A factor is a 16.16 number. When the scaler averages, it holds the output for each pixel or row
// of the input, and an output covers the whole stretch that it stands for. When it interpolates, it
// holds the step in the input from one output to the next.
//
// The firmware reads the rows behind a strip's last output again with the next strip. So only the
// place in the page is kept between strips:
// - averaging, what the next output row still takes of the input, `period`. More than 1 means that
//   so much of the first row went into the output before.
// - interpolating, the next output's distance from a strip's first row, `phase`. That row repeats
//   the strip before.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "machine/soc/scan/pie_pixels.h"

namespace machine {

class pie_scaler {
public:
    static constexpr std::uint32_t one = 0x10000;

    struct settings {
        bool bypass, interpolates;
        std::uint32_t x_factor, y_factor;
        std::uint32_t x_phase;           // of the first pixel that isn't an edge pixel
        std::size_t edge_pixels;         // at the left, which repeat the first one
        std::size_t width;               // of a row that comes out
        std::array<pie_sample, 3> fill;  // for what the input doesn't reach
    };
    using row_sink = std::function<void(const pie_planes &row)>;

    std::uint32_t phase = 0;
    std::uint32_t period = one;

    void scale(const settings &how, std::span<const pie_planes> strip, const row_sink &sink);

private:
    struct row_buffer {
        std::array<std::vector<pie_sample>, 3> planes;
        // Without the planes that `like` doesn't have.
        pie_planes view(const pie_planes &like, std::size_t width);
    };

    void average(const settings &how, std::span<const pie_planes> strip, const row_sink &sink);
    void interpolate(const settings &how, std::span<const pie_planes> strip, const row_sink &sink);
    pie_planes widen(const settings &how, const pie_planes &row, row_buffer &into);
    void widen_plane(const settings &how, std::span<const pie_sample> from, pie_plane to);
    void add(const pie_planes &row, std::uint32_t from, std::uint32_t to);
    pie_planes sum(const pie_planes &like);

    row_buffer widened_, previous_, output_;
    std::array<std::vector<std::int32_t>, 3> sums_;
    std::vector<std::uint32_t> running_total_;
};

}  // namespace machine
