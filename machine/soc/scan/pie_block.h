// pie_block.h: PIE, which turns strips of corrected sensor rows into rows of finished pixels.
//
//     inputs 0 to 2 -> colour shift -> curves, RGB matrix -> YCC -> tones -> filter -> RGB
//                   -> scaler -> output
//
// The model's own choices, where the chip's behaviour isn't known:
// - A strip is one link of each input in use, and one of the output. It is worked on when all are
//   there.
// - A colour scan has three inputs with a plane each, a grey one has only input 0. Grey passes the
//   first curve, the tones of Y and the filter of Y.
// - The colour shift mixes in the next row (mode 0) or the one before (mode 1) by so many 32nds. A
//   strip loses its first and its last row there, and two at each end in the filter.
// - Curves are interpolated between their 256 entries. No sample is high enough for the overflow.
// - The filter's nine coefficients are the corner of a 5 x 5 kernel. Without variable coefficients
//   it has a kernel of its own for each radius. The table holds a gain for each size of the
//   difference D between the kernel's sum and the sample: the result is sample + D + gain * D / 32.
// - Bit depth enhancement, text enhancement, erosion, dilation and the statistics only keep their
//   registers.
#pragma once

#include <deque>
#include <optional>

#include "machine/core/clock.h"
#include "machine/soc/image/block_parts.h"
#include "machine/soc/image/udma.h"
#include "machine/soc/scan/pie_scaler.h"

namespace machine {

class pie_block : public device {
public:
    pie_block(std::uint32_t base, interrupt_line interrupt);

    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

private:
    // Words of a stage that have fewer than 32 bits.
    struct narrow_words {
        std::uint32_t first, count;
        unsigned bits;
    };
    // The registers of a stage. A write sets `changed`, so that the next strip gets a new plan.
    class stage : public device {
    public:
        stage(std::uint32_t base, std::uint32_t size, bool &changed,
              std::initializer_list<narrow_words> narrow = {});
        std::uint32_t read(std::uint32_t offset) override { return words_[offset / 4]; }
        void write(std::uint32_t offset, std::uint32_t value) override;
        std::uint32_t word(std::uint32_t offset) const { return words_[offset / 4]; }
        bool bit(std::uint32_t offset, unsigned number) const;

    private:
        std::vector<std::uint32_t> words_, masks_;
        bool &changed_;
    };
    // The registers of the scaler, which also show where it stands in the page.
    class scaler_stage : public stage {
    public:
        scaler_stage(std::uint32_t base, std::uint32_t size, bool &changed, pie_scaler &scaler)
            : stage{base, size, changed}, scaler_{scaler}
        {
        }
        std::uint32_t read(std::uint32_t offset) override;
        void write(std::uint32_t offset, std::uint32_t value) override;

    private:
        pie_scaler &scaler_;
    };
    struct channel {
        channel(std::uint32_t base, interrupt_line interrupt, std::function<void()> on_buffer);
        static constexpr std::uint32_t reg_line_bytes = 0x14;
        std::uint32_t line_bytes() { return core.read(reg_line_bytes); }

        udma engine;
        attached_registers core;
    };

    enum class component { luma, chroma };

    // What the registers ask for, in a form that the pixel work can use.
    struct plan {
        std::size_t planes;
        unsigned sample_bytes;
        pie_format format;
        struct {
            bool on;
            int rounding;
            std::array<unsigned, 3> mode;  // by plane
            std::array<int, 3> share;      // by plane, in 32nds
        } shift;
        std::vector<pie_curve> curves, tones;
        std::optional<pie_matrix> to_srgb, to_ycc, to_rgb;
        std::vector<pie_kernel> kernels;  // for Y, then for Cb and Cr
        pie_scaler::settings scaler;
    };

    void schedule();
    void work();
    void process_strip(std::size_t rows);

    void make_plan();
    std::optional<pie_matrix> matrix_of(const stage &registers, unsigned fraction_bits) const;
    pie_curve curve_of(std::uint32_t plane) const;
    pie_kernel kernel_of(component part) const;
    pie_scaler::settings scaler_settings() const;

    void read_strip(std::size_t rows);
    void shift_colors();
    void convert(const pie_planes &row);
    void filter();
    void send(const pie_planes &row);

    interrupt_collector interrupts_;
    std::uint32_t reset_ = 0;

    bool changed_ = true;
    pie_scaler scaler_;
    // What each stage does stands beside its address in pie_block.cpp.
    stage pogo_, bde_, rgb_, srgb_, tcns_, ycc_, align_, filter_;
    scaler_stage scale_;
    stage shift_, depogo_, statistics_;
    std::deque<channel> inputs_;
    channel output_;

    plan plan_{};
    std::vector<std::byte> line_;
    std::vector<pie_sample> samples_;
    std::vector<pie_planes> strip_;
    pie_filter filter_work_;
    event slice_{[this] { work(); }};
};

}  // namespace machine
