// sample_page_fixture.h: a page for real drivers to print, how their jobs are wrapped, and how a
// sheet is compared with the page.
#pragma once

#include <cmath>
#include <sstream>
#include <string>

#include "common/system/pipes/host_fixture.h"
#include "machine/engine/sheet.h"
#include "testing/gzip.h"
#include "testing/host_tool.h"

// PostScript of any size in points. No two corners are alike, so turning and mirroring show.
inline std::string sample_page(int width, int height)
{
    std::string size = std::to_string(width) + " " + std::to_string(height);
    return "%!PS\n<< /PageSize [" + size + "] >> setpagedevice " + size + R"( scale
        0 setgray 0.1 0.75 0.3 0.15 rectfill
        0 1 9 { dup 10 div setgray 0.08 mul 0.1 add 0.5 0.08 0.15 rectfill } for
        1 0 0 setrgbcolor 0.1 0.3 0.2 0.1 rectfill
        0 1 0 setrgbcolor 0.3 0.3 0.2 0.1 rectfill
        0 0 1 setrgbcolor 0.5 0.3 0.2 0.1 rectfill
        0.5 setgray 0.6 0.1 moveto 0.9 0.1 lineto 0.9 0.25 lineto fill
        0 setgray /Helvetica findfont 0.06 scalefont setfont 0.45 0.8 moveto (Top right) show
        showpage
    )";
}

struct job_wrapping {
    bool in_pjl = false;
    bool gzipped = false;
};

inline std::string wrapped(std::string job, const std::string &language, job_wrapping wrapping)
{
    if (wrapping.in_pjl)
        job = exit_language + "@PJL JOB\n@PJL ENTER LANGUAGE=" + language + "\n" + job +
              exit_language + "@PJL EOJ\n" + exit_language;
    return wrapping.gzipped ? gzip(job) : job;
}

// A picture in PBM, PGM or PPM format. A comment may follow its first line.
class pnm_image {
public:
    explicit pnm_image(const std::string &file)
    {
        std::istringstream header{file.substr(0, 200)};
        header.ignore() >> kind_ >> std::ws;
        if (header.peek() == '#')
            header.ignore(200, '\n');
        header >> width >> height;
        if (kind_ != bitmap)
            header >> white_;
        pixels_ = file.substr(static_cast<std::size_t>(header.tellg()) + 1);
    }

    // From 0 for white paper to 1 for black. Colours have the weights of JPEG.
    double tone(unsigned x, unsigned y) const
    {
        auto byte = [&](std::size_t at) { return static_cast<unsigned char>(pixels_[at]); };
        if (kind_ == bitmap)
            return byte(y * ((width + 7) / 8) + x / 8) >> (7 - x % 8) & 1;
        std::size_t at = std::size_t{y} * width + x;
        if (kind_ == greymap)
            return 1 - byte(at) / white_;
        return 1 - (0.299 * byte(3 * at) + 0.587 * byte(3 * at + 1) + 0.114 * byte(3 * at + 2)) /
                       white_;
    }

    unsigned width = 0;
    unsigned height = 0;

private:
    static constexpr char bitmap = '4', greymap = '5';  // '6' is in colour

    char kind_ = 0;  // the digit of "P4", "P5" or "P6"
    double white_ = 1;
    std::string pixels_;
};

// Compares the mean tone of each square of 5 mm inside the margins, and returns the largest
// difference. `expected` gives the tone at a dot of the paper.
template <typename Tone>
double worst_tone_error(const machine::sheet &printed, Tone expected)
{
    constexpr unsigned square = machine::dots_of_mm(5);
    constexpr unsigned step = 3;  // no halftone screen has this period
    const double black = (1 << printed.bits_per_dot()) - 1;
    double worst = 0;
    for (unsigned top = square; top + 2 * square <= printed.size().length; top += square) {
        for (unsigned left = square; left + 2 * square <= printed.size().width; left += square) {
            double error = 0;
            unsigned count = 0;
            for (unsigned y = top; y < top + square; ++y) {
                for (unsigned x = left + y % step; x < left + square; x += step) {
                    error += printed.dot(x, y) / black - expected(x, y);
                    ++count;
                }
            }
            worst = std::max(worst, std::abs(error) / count);
        }
    }
    return worst;
}
