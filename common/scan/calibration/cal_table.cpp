#include "common/scan/calibration/cal_table.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/scan/support/scanlog.h"

namespace {

constexpr unsigned dsnu_bits = 12;  // of an entry; the PRNU is above them
constexpr unsigned dsnu_shift = 4;  // from a sample to its DSNU

// Gains are in units of the table here. Whole percents would leave steps between light pixels.
constexpr std::uint32_t gain_of_one = 1024;
constexpr std::uint32_t max_digital_gain = 5 * gain_of_one;
constexpr std::uint32_t hopeless_gain = 99 * gain_of_one;  // of a pixel that hardly sees light

// Of bad pixels side by side, the first three are marked for replacement. Later ones have no good
// neighbour, and get the table's largest gain, as does every bad pixel less than 50 behind the
// third. Elsewhere, bad pixels that stand alone or in pairs are all marked. In a run that goes on
// for longer, the rule begins anew there: it marks three more, whose neighbours are bad, too.
struct cluster_rule {
    static constexpr std::int32_t reach = 50;
    static constexpr int most_marked = 3;
    std::int32_t last_marked = 0;
    int run = 0;  // marked pixels side by side, up to the last

    std::uint32_t choose_gain(std::int32_t pixel, cal_statistics &statistics)
    {
        const bool is_next = pixel == last_marked + 1;
        if (run == most_marked && pixel - last_marked < reach) {
            if (is_next)
                statistics.num_clusters += 1;
            statistics.max_gains += 1;
            return max_digital_correction - 1;
        }
        run = is_next ? run + 1 : 1;
        last_marked = pixel;
        statistics.replaced += 1;
        return bpr_marker;
    }
};

// The hardware can't darken a pixel.
std::uint32_t find_gain(std::uint32_t white, std::uint32_t black, const cal_targets &targets)
{
    if (white <= black)
        return hopeless_gain;
    return std::clamp((targets.white - targets.black) * gain_of_one / (white - black), gain_of_one,
                      hopeless_gain);
}

void count_band(std::uint32_t white, std::uint32_t target, cal_statistics &statistics)
{
    const std::uint32_t needed = white == 0 ? 0 : target * 100 / white;
    for (unsigned band = 0; band < cal_bands; ++band) {
        if (bandDefines[band].low < needed && needed <= bandDefines[band].high)
            statistics.in_band[band] += 1;
    }
}

void cal_encode_entry(std::uint8_t *entry, std::uint32_t prnu, std::uint32_t dsnu)
{
    const std::uint32_t word = prnu << dsnu_bits | dsnu;
    for (unsigned i = 0; i < lut_bytes_per_pixel; ++i)
        entry[i] = static_cast<std::uint8_t>(word >> 8 * i);
}

}  // namespace

cal_error correct_prnu_dsnu(std::span<const std::uint16_t> white,
                            std::span<const std::uint16_t> black, cal_targets targets,
                            const cal_limits &limits, std::uint8_t *lut, cal_statistics &statistics)
{
    scanlog_print2("%s ppr=%ld pt=%d dt=%d\n", __func__, white.size(), targets.white,
                   targets.black);
    scanlog_print2("%s max_digital_gain_times_10=%d max_digital_correction=%d\n", __func__,
                   max_digital_gain * 10 / gain_of_one, max_digital_correction);
    DBG_ASSERT_TEXT("target_diff > 0", targets.white > targets.black);
    statistics = {};
    cluster_rule clusters;
    std::int32_t consecutive = 0;
    bool is_done = false;
    for (std::size_t i = 0; i < white.size() && !is_done; ++i, lut += lut_bytes_per_pixel) {
        const std::uint32_t gain = find_gain(white[i], black[i], targets);
        count_band(white[i], targets.white, statistics);
        std::uint32_t prnu = std::min(gain - gain_of_one, max_digital_correction);
        if (gain > max_digital_gain) {
            prnu = max_digital_correction;
            statistics.bad_prnu += 1;
            if (++consecutive > limits.max_consecutive) {
                statistics.overlong_run = static_cast<std::uint32_t>(consecutive);
                is_done = limits.stop_on_bad_pixels;
            }
        } else {
            consecutive = 0;
        }

        // A hundredth of the black target, before the gain.
        const std::uint32_t left_over = targets.black * gain_of_one / gain / 100;
        std::uint32_t dsnu = black[i] > left_over ? (black[i] - left_over) >> dsnu_shift : 0;
        if (dsnu >= max_digital_correction) {
            dsnu = max_digital_correction;
            statistics.bad_dsnu += 1;
        }
        if (prnu == max_digital_correction || dsnu == max_digital_correction)
            prnu = clusters.choose_gain(static_cast<std::int32_t>(i), statistics);
        cal_encode_entry(lut, prnu, dsnu);
    }
    scanlog_print2("prnu_dsnu_correction: band1=%d band2=%d band3=%d\n", statistics.in_band[0],
                   statistics.in_band[1], statistics.in_band[2]);
    if (statistics.overlong_run == 0)
        return CALERR_NONE;
    scanlog_print1("%s too many consecutive bad pixels - %d - CIS Failure!\n", __func__,
                   statistics.overlong_run);
    return CALERR_BAD_PIXELS;
}
