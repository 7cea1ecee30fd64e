#include "oem/brivan/mfp_tesmar/scanner/notch_edges.h"

#include <cstdlib>

#include "common/scan/support/scanlog.h"

namespace {

// How many pixels of a row, and of a column, make its mean.
constexpr unsigned row_pixels = 32;
constexpr unsigned column_pixels = 16;

// Differences of brightness beyond these are edges.
constexpr int step_limit = 25;
constexpr int level_limit = 80;

// An edge below is no mark.
constexpr unsigned last_upper_row = 255;

int row_mean(notch_image image, unsigned row)
{
    int sum = 0;
    for (unsigned column = 0; column < row_pixels; ++column)
        sum += image[row * notch_columns + column];
    return sum / static_cast<int>(row_pixels);
}

// Rows below the picture count as black, like the mark.
int column_mean(notch_image image, unsigned column, unsigned first_row)
{
    int sum = 0;
    for (unsigned i = 0; i < column_pixels; ++i) {
        const unsigned row = first_row + i;
        sum += row < notch_rows ? image[row * notch_columns + column] : 0;
    }
    return sum / static_cast<int>(column_pixels);
}

// The mean of `count` means from the number `first` on.
template <class Mean>
int level_of(Mean mean, unsigned first, unsigned count)
{
    int sum = 0;
    for (unsigned i = first; i < first + count; ++i)
        sum += mean(i);
    return sum / static_cast<int>(count);
}

// The first of the means from 1 to `last` that differs from its reference by more than `limit`.
template <class Mean, class Reference>
std::optional<unsigned> find_edge(Mean mean, Reference reference, unsigned last, int limit)
{
    for (unsigned i = 1; i <= last; ++i) {
        if (std::abs(mean(i) - reference(i)) > limit)
            return i;
    }
    return std::nullopt;
}

// The texts call the mark's right edge the left one, since left margins are counted from it.
std::optional<notch_edges> join(std::optional<unsigned> upper, std::optional<unsigned> right)
{
    if (upper)
        scanlog_print2("Black Mark Upper Edge=0x%04X \n", *upper);
    else
        scanlog_print1(" Black Mark Upper Edge failed \n");
    if (right)
        scanlog_print2("Black Mark left  Edge=0x%04X \n", *right);
    else
        scanlog_print1(" Black Mark Left Edge failed \n");
    if (!upper || !right)
        return std::nullopt;
    return notch_edges{.upper = *upper, .right = *right};
}

}  // namespace

std::optional<notch_edges> smech_notch_edges_by_step(notch_image image)
{
    const auto row = [=](unsigned i) { return row_mean(image, i); };
    const auto upper =
        find_edge(row, [&](unsigned i) { return row(i - 1); }, last_upper_row, step_limit);

    const auto column = [=](unsigned i) { return column_mean(image, i, upper.value_or(0)); };
    const auto right =
        find_edge(column, [&](unsigned i) { return column(i - 1); }, notch_columns - 1, step_limit);
    return join(upper, right);
}

std::optional<notch_edges> smech_notch_edges_by_level(notch_image image)
{
    const auto row = [=](unsigned i) { return row_mean(image, i); };
    const int row_level = level_of(row, 5, 20);  // above the mark
    const auto upper =
        find_edge(row, [=](unsigned) { return row_level; }, last_upper_row, level_limit);

    // Within the mark, a few rows below its upper edge.
    const unsigned top = upper.value_or(0);
    const int column_level =
        level_of([=](unsigned i) { return column_mean(image, i, top + 3); }, 3, 10);
    const auto right =
        find_edge([=](unsigned i) { return column_mean(image, i, top); },
                  [=](unsigned) { return column_level; }, notch_columns - 1, level_limit);
    return join(upper, right);
}
