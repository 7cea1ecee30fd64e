/*
 * Searches for the front end settings of a calibration by scanning repeatedly and reading the
 * levels that come back. Each pass goes through cal_run_pass with two callbacks: one sets up the
 * sensor, the other evaluates the rows. The offsets are found with the LEDs off, then the LED duty
 * is chosen where the sensor's response begins to flatten, and last the gain is computed from the
 * brightest pixels. Each stage sets the sensor from results that the earlier ones left in the
 * case, so the order matters.
 */
#include "common/scan/calibration/cal_analog.h"

#include <algorithm>
#include <numeric>

#include "common/base/debug/assert.h"
#include "common/scan/calibration/cal_metadata.h"
#include "common/scan/calibration/cal_pass.h"
#include "common/scan/support/scanlog.h"

namespace {

// All measurements are made with this gain, in percent.
constexpr std::uint32_t pass_gain = 150;
constexpr scanimg_percents pass_gains = {pass_gain, pass_gain, pass_gain};

// --- offsets

constexpr std::uint32_t row_of_black = cal_least_rows - 1;  // which every pass has

// The darkest part of the row counts, so that no chip of the sensor falls below zero.
std::int32_t find_black_level(std::span<const std::uint16_t> row)
{
    constexpr std::size_t segments = 12;
    // Pixels beyond twelve equal parts are left out: a row of 1,000 gives parts of 83 and ignores
    // the last 4. A row needs at least 12 pixels, or the length is zero and the mean divides by
    // it.
    const std::size_t length = row.size() / segments;
    std::uint32_t level = 0xFFFF;
    for (std::size_t i = 0; i < segments; ++i) {
        const auto segment = row.subspan(i * length, length);
        const std::uint32_t sum = std::accumulate(segment.begin(), segment.end(), 0u);
        level = std::min(level, sum / static_cast<std::uint32_t>(length));
    }
    return static_cast<std::int32_t>(level);
}

cal_error measure_offsets(std::array<offset_search, 3> &searches)
{
    // A copy for the set-up callback, because the searches move on to their next offsets while the
    // rows are evaluated.
    const scan_triple<std::int32_t> offsets = {searches[0].offset, searches[1].offset,
                                               searches[2].offset};
    return cal_run_pass(
        "cal_calc_analog_offset_new", SCAN_TARGET_CAL_STILL,
        [&] {
            scanimg_set_analog_offset(scanimg_only_sensor, offsets);
            scanimg_set_analog_gain(scanimg_only_sensor, pass_gains);
            // Without light, what the sensor delivers is its black level.
            scanimg_set_led_enable(scanimg_only_sensor, {false, false, false});
            scanimg_apply_afe();
            cal_send_triple(cal_tag_offset, offsets);
        },
        [&](const cal_rows &rows) {
            for (unsigned color = 0; color < searches.size(); ++color) {
                const std::int32_t average = find_black_level(rows.row(color, row_of_black));
                // The line printed next shows the average together with the offset that follows
                // from it, not the one it was measured with.
                searches[color].step(average);
                scanlog_print2("average[%d]=%ld,offsets[%d]=%ld\n", color, average, color,
                               searches[color].offset);
            }
            return CALERR_NONE;
        });
}

// --- light

cal_error measure_ceilings(const calibration_case &cal, std::uint32_t duty,
                           scan_triple<std::uint16_t> &ceilings)
{
    const scanimg_percents duties = {duty, duty, duty};
    return cal_run_pass(
        "cal_calc_led_pwm", SCAN_TARGET_CAL_STILL,
        [&] {
            scanimg_set_analog_offset(scanimg_only_sensor, cal.offset);
            scanimg_set_exposure(scanimg_only_sensor, {100, 100, 100});
            scanimg_set_analog_gain(scanimg_only_sensor, pass_gains);
            cal_send_scan_id(cal_id_led_pwm);
            cal_send_triple(cal_tag_pwm, duties);
            scanimg_set_led_duty(scanimg_only_sensor, duties);
            scanimg_apply_afe();
        },
        [&](const cal_rows &rows) {
            constexpr std::uint32_t num_discards = 5;
            // A grey scan fills only the first ceiling. The mean is taken over a tenth of the
            // pixels, so fewer than ten would trip the assertion in findCurveCeiling.
            for (unsigned color = 0; color < cal.colors(); ++color)
                ceilings[color] =
                    findCurveCeiling(rows.row(color, 0), num_discards, cal.pixels_to_scan / 10);
            return CALERR_NONE;
        });
}

void print_curve(const char *name, const led_ceilings &ceil)
{
    // The mean rise of the first two steps, which find_knee takes as its yardstick.
    scanlog_print2("%s: base=%d\n", name, (ceil[2] - ceil[0]) / 2);
    for (std::size_t i = 0; i + 1 < ceil.size(); ++i)
        scanlog_print2("%s: ceil[%d]=%d diff=%d\n", name, led_duties[i], ceil[i],
                       ceil[i + 1] - ceil[i]);
    scanlog_print2("%s: ceil[%d]=%d\n", name, led_duties.back(), ceil.back());
}

// --- gains

// The gain that brings the brightest pixels to the white target. A grey scan has one level.
scan_triple<float> findAnalogGain(const calibration_case &cal, const cal_rows &rows)
{
    static constexpr const char *names[] = {"red", "green", "blue"};
    constexpr std::uint32_t num_to_drop = 16, num_to_avg = 128, row = 2;
    DBG_ASSERT_TEXT("numPixels>0", cal.pixels_to_scan > 0);
    const scan_triple<std::uint16_t> &target = scanvar_current().cal_white_analog;
    scan_triple<float> gains;
    std::uint32_t max = 0;
    for (unsigned i = 0; i < gains.size(); ++i) {
        // For a grey scan `max` keeps the level of the first colour, and the other gains are
        // computed from it too. The lower bound of 1 keeps the division below from dividing by
        // zero.
        if (i < cal.colors())
            max = std::max<std::uint32_t>(
                findCurveCeiling(rows.row(i, row), num_to_drop, num_to_avg), 1);
        // The level was measured at 150% gain, so the ratio is scaled by that. A target of 40,000
        // and a level of 30,000 give 1.33 * 1.5 = 2.0.
        gains[i] = static_cast<float>(target[i]) / static_cast<float>(max) * pass_gain / 100;
        scanlog_print2("%s max_%s=%d target=%d\n", __func__, names[i], max, target[i]);
    }
    const scanimg_percents percents = cal_gain_percents(gains);
    scanlog_print2("%s gains=%d %d %d\n", __func__, percents[0], percents[1], percents[2]);
    return gains;
}

cal_error check_gains(const scan_triple<float> &gains)
{
    constexpr std::uint32_t max_analog_gain_times_10 = 79;
    static constexpr cal_error errors[] = {CALERR_NO_GAIN_RED, CALERR_NO_GAIN_GREEN,
                                           CALERR_NO_GAIN_BLUE};
    for (unsigned color = 0; color < gains.size(); ++color) {
        // The product is cut to a whole number, so a gain of 7.95 still passes as 79, while 8.0
        // gives 80 and fails. The first colour that fails decides the error.
        if (static_cast<std::uint32_t>(gains[color] * 10) <= max_analog_gain_times_10)
            continue;
        scanlog_print1("Fail to find gain for channel %d, %d\n", color,
                       cal_gain_percents(gains)[color]);
        return errors[color];
    }
    return CALERR_NONE;
}

}  // namespace

// Big steps until black crosses the target, and then a smaller one back.
void offset_search::step(std::int32_t average)
{
    constexpr std::int32_t black_target = 0x1400, highest_offset = 10160;
    constexpr std::int32_t big_step = 1000, step_back_down = 20, step_back_up = 500;
    if (state == settled)
        return;
    if (average > black_target) {
        const bool crossed = state == went_up;
        offset -= crossed ? step_back_down : big_step;
        state = crossed || offset < 0 ? settled : went_down;
    } else {
        const bool crossed = state == went_down;
        offset += crossed ? step_back_up : big_step;
        state = crossed || offset > highest_offset ? settled : went_up;
    }
}

cal_error cal_calc_analog_offset_new(calibration_case &cal)
{
    constexpr int max_times = 15;
    constexpr std::int32_t offset_without_result = 7500;
    std::array<offset_search, 3> searches;
    for (int times = 0; times < max_times; ++times) {
        // All three colours are measured in every pass, also those that have settled, until the
        // last one has.
        if (cal_error calerr = measure_offsets(searches); calerr != CALERR_NONE)
            return calerr;
        if (std::ranges::all_of(searches, [](const offset_search &search) {
                return search.state == offset_search::settled;
            })) {
            // The count starts at zero, so it is one less than the number of passes made.
            scanlog_print2("offset_calibration_ok!!,cal_times=%d\n", times);
            // The case receives its offsets only here, once all three have settled, so an error in
            // a pass leaves the old ones in place.
            for (unsigned color = 0; color < searches.size(); ++color)
                cal.offset[color] = searches[color].offset;
            cal_send_triple(cal_tag_offset, cal.offset);
            scanlog_print2("r_offset=%ld, g_offset=%ld, b_offset=%ld\n", cal.offset[0],
                           cal.offset[1], cal.offset[2]);
            return CALERR_NONE;
        }
        scanlog_print2("offset_calibration_failed!!\n");
    }
    cal.offset = {offset_without_result, offset_without_result, offset_without_result};
    return CALERR_NONE;
}

// With levels 1000, 2000, 3000, 4000, 4900, 5000, 5050 the threshold is 2000 * 95 / 200 = 950. The
// rises from index 1 and 2 are 1000, but the one from index 3 is 900, so the result is 3, a duty
// of 70%. If no rise falls below the threshold, the last index is returned, which is 100%.
unsigned find_knee(const led_ceilings &ceil)
{
    constexpr std::int32_t pwm_knee_percent = 95;
    // The first two steps give the mean rise. Beyond the knee the noise may let a step fall, so the
    // comparison is signed.
    const std::int32_t threshold = (ceil[2] - ceil[0]) * pwm_knee_percent / (2 * 100);
    // Starts at 1, so a knee always has a lower duty before it for choose_duty to mix in.
    for (unsigned i = 1; i + 1 < ceil.size(); ++i) {
        if (ceil[i + 1] - ceil[i] < threshold)
            return i;
    }
    return static_cast<unsigned>(ceil.size()) - 1;
}

// Nobody knows how these weights and bounds were found.
std::uint32_t choose_duty(unsigned color, unsigned knee)
{
    constexpr unsigned red = 0, green = 1;
    const std::uint32_t at = led_duties[knee];
    // The first and last index count as no knee, and their duty is used unmixed.
    const bool has_knee = knee >= 1 && knee + 1 < led_duties.size();
    if (color == red) {
        // A knee at 70% gives (70 + 4 * 60) / 5 = 62. One at 80% gives 72, which is over the bound
        // and becomes 65.
        const std::uint32_t duty = has_knee ? (at + 4 * led_duties[knee - 1]) / 5 : at;
        return duty > 70 ? 65 : duty;
    }
    // A knee at 90% gives (270 + 560) / 10 = 83, which stays. One at 80% gives 73, which becomes
    // 85 for green and 80 for blue.
    const std::uint32_t duty = has_knee ? (3 * at + 7 * led_duties[knee - 1]) / 10 : at;
    const std::uint32_t least = color == green ? 85 : 80;
    return duty < 80 ? least : duty;
}

cal_error cal_calc_led_pwm(calibration_case &cal)
{
    std::array<led_ceilings, 3> curves{};
    // One pass for each duty. The curves are turned round on the way, from all colours at one duty
    // to all duties of one colour.
    for (std::size_t i = 0; i < led_duties.size(); ++i) {
        scan_triple<std::uint16_t> ceilings{};
        if (cal_error calerr = measure_ceilings(cal, led_duties[i], ceilings);
            calerr != CALERR_NONE)
            return calerr;
        for (unsigned color = 0; color < cal.colors(); ++color)
            curves[color][i] = ceilings[color];
    }

    if (cal.cmode == SCAN_CMODE_MONO) {
        print_curve("mono", curves[0]);
        // A grey scan takes the duty at the knee as it is, the same for all LEDs, without the
        // weights of choose_duty.
        cal.pwm.fill(led_duties[find_knee(curves[0])]);
    } else {
        static constexpr const char *names[] = {"red", "green", "blue"};
        for (unsigned color = 0; color < cal.pwm.size(); ++color) {
            print_curve(names[color], curves[color]);
            cal.pwm[color] = choose_duty(color, find_knee(curves[color]));
        }
    }
    scanlog_print2("pwm setpoints: r=%d, g=%d, b=%d\n", cal.pwm[0], cal.pwm[1], cal.pwm[2]);
    return CALERR_NONE;
}

cal_error cal_calc_analog_gain(calibration_case &cal)
{
    scanlog_print2("%s\n", __func__);
    scan_triple<float> gains{};
    cal_error calerr = cal_run_pass(
        __func__, SCAN_TARGET_CAL_STILL,
        [&] {
            // Uses the offsets and duties of the two earlier searches, so the gain fits the light
            // and black level they set.
            scanimg_set_analog_offset(scanimg_only_sensor, cal.offset);
            scanimg_set_led_duty(scanimg_only_sensor, cal.pwm);
            scanimg_set_exposure(scanimg_only_sensor, cal.exp);
            scanimg_set_analog_gain(scanimg_only_sensor, pass_gains);
            scanimg_apply_afe();
            cal_send_scan_id(cal_id_analog_gain);
            cal_send_triple(cal_tag_gain, pass_gains);
        },
        [&](const cal_rows &rows) {
            gains = findAnalogGain(cal, rows);
            return CALERR_NONE;
        });
    // After a failed pass the gains are still zero and would pass the check, so the pass's own
    // error must be kept.
    if (calerr == CALERR_NONE)
        calerr = check_gains(gains);
    if (calerr != CALERR_NONE)
        return calerr;

    // Stored only after the check, so on failure the case keeps its former gain.
    cal.gain = gains;
    const scanimg_percents percents = cal_gain_percents(gains);
    const scan_triple<std::uint16_t> &black = scanvar_current().cal_black_analog;
    scanlog_print2("%s Final gain: %d %d %d\n", __func__, percents[0], percents[1], percents[2]);
    scanlog_print2("%s black analog targets=%d %d %d\n", __func__, black[0], black[1], black[2]);
    scanlog_print2("%s Offsets after adjust: %d %d %d\n", __func__, cal.offset[0], cal.offset[1],
                   cal.offset[2]);
    cal_send_triple(cal_tag_gain, percents);
    cal_send_triple(cal_tag_offset, cal.offset);
    return CALERR_NONE;
}

std::uint16_t findCurveCeiling(std::span<std::uint16_t> values, std::uint32_t num_to_drop,
                               std::uint32_t num_to_avg)
{
    scanlog_print2("%s numPixels=%d numtoDrop=%d numToAvg=%d\n", __func__, values.size(),
                   num_to_drop, num_to_avg);
    // The selection below needs that many values, and the division a count above zero.
    DBG_ASSERT_TEXT("numPixels >= (numToAvg + numToDrop)",
                    num_to_avg > 0 && values.size() >= num_to_avg + num_to_drop);
    std::ranges::sort(values);
    // The values now rise, so the highest are at the end. Of 1 to 10, with 2 to drop and 3 to
    // average, the last five are 6 to 10, and the first three of those give a mean of 7. Dropping
    // the top keeps single bright outliers from raising the result.
    const auto brightest = values.last(num_to_avg + num_to_drop).first(num_to_avg);
    const std::uint32_t sum = std::accumulate(brightest.begin(), brightest.end(), 0u);
    scanlog_print2("%s sum=%d numToAvg=%d ceiling=%ld\n", __func__, sum, num_to_avg,
                   sum / num_to_avg);
    return static_cast<std::uint16_t>(sum / num_to_avg);
}
