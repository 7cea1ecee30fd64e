// pie_scaler.h: PIE's scaler, which takes the rows of a strip and gives as many as they make.
//
// A factor is a 16.16 number. When the scaler averages, it is how many pixels or rows of the output
// one of the input makes. When the scaler interpolates, it is the step in the input from one output
// to the next.
//
// The firmware reads the rows behind a strip's last output again with the next strip. So only the
// place in the page is kept between strips:
// - averaging, `period`, as the registers call it: where the next output row ends, in output rows
//   from the start of the next strip's first row. That is 1, and more when a part of that row has
//   gone into the output before.
// - interpolating, `phase`: the next output's distance from the next strip's first row. That row is
//   the last one of the strip before.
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
        // A row of `width` pixels, without the planes that `like` doesn't have.
        pie_planes view(const pie_planes &like, std::size_t width);
    };

    void average(const settings &how, std::span<const pie_planes> strip, const row_sink &sink);
    void interpolate(const settings &how, std::span<const pie_planes> strip, const row_sink &sink);
    pie_planes widen(const settings &how, const pie_planes &row, row_buffer &into);
    void widen_plane(const settings &how, std::span<const pie_sample> from, pie_plane to);
    // Adds a row to the output row that is being averaged, as its part between two places from 0 to
    // `one`. Place 0 begins a new output row.
    void add(const pie_planes &row, std::uint32_t from, std::uint32_t to);
    // The output row whose parts were added, with the planes of `like`.
    pie_planes sum(const pie_planes &like);

    row_buffer widened_, previous_, output_;
    std::array<std::vector<std::int32_t>, 3> sums_;
    std::vector<std::uint32_t> running_total_;
};

}  // namespace machine
