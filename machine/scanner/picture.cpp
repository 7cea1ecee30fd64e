#include "machine/scanner/picture.h"

#include <algorithm>

namespace machine {
namespace {

constexpr double a4_width = 210 / 25.4, a4_height = 297 / 25.4;
constexpr double widest = 9;

}  // namespace

picture::picture(unsigned width, unsigned height, unsigned channels,
                 std::vector<std::uint8_t> samples)
    : width_{width}, height_{height}, channels_{channels}, samples_{std::move(samples)}
{
    set_resolution(0);
}

void picture::set_resolution(double dots_per_inch)
{
    dots_per_inch_ = dots_per_inch;
    if (dots_per_inch <= 0 || width_inches() > widest)
        dots_per_inch_ = std::max(width_ / a4_width, height_ / a4_height);
}

const std::uint8_t *picture::row(unsigned y, lamp colour) const
{
    std::size_t first = std::size_t{y} * width_ * channels_;
    return &samples_[first + (channels_ == 3 ? static_cast<unsigned>(colour) : 0)];
}

}  // namespace machine
