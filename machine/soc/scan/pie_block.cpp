/*
 * Turns strips of sensor rows into finished pixels, as the registers of a chain of stages ask. A
 * write to a stage sets changed_, which all of them share, and the next strip then has make_plan()
 * turn the words into tables, matrices and kernels. A new buffer on a DMA channel calls
 * schedule(), and work() runs one strip once each channel in use has a buffer. process_strip()
 * takes it from input to output. The steps pass it on in strip_, whose spans point into samples_,
 * and change the rows in place or drop some.
 */
#include "machine/soc/scan/pie_block.h"

#include <algorithm>

namespace machine {
namespace {

constexpr nanoseconds strip_time = 50us;

// Where the parts lie in the block.
enum part : std::uint32_t {
    part_inputs = 0x4000,  // and every 0x1000 from there
    part_pogo = 0x7000,    // unpacks the samples
    part_bde = 0x8000,     // bit depth enhancement
    part_rgb = 0xC000,     // curves, and the sensor's RGB to sRGB
    part_srgb = 0x10000,   // sRGB to YCC
    part_tcns = 0x18000,   // tones
    part_ycc = 0x1C000,    // YCC to RGB
    part_align = 0x20000,  // only keeps its registers
    part_filter = 0x24000,
    part_scale = 0x28000,
    part_shift = 0x2C000,  // colour shift
    part_output = 0x30000,
    part_depogo = 0x31000,  // packs the pixels
    part_statistics = 0x38000,
};
constexpr std::uint32_t rgb_size = 0x4000;
// The tone table fills the upper half: 1024 words of 4 bytes from 0x1000 end at 0x2000.
constexpr std::uint32_t tcns_size = 0x2000;

enum : std::uint32_t {
    reg_interrupt_enable = 0x00,
    reg_interrupt_pending = 0x04,
    reg_reset = 0x0C,

    reg_config = 0x00,  // of every stage but the filter
    reg_matrix = 0x100,
    bde_table = 0x400,
    rgb_overflow = 0x400,
    rgb_curves = 0x2000,
    rgb_curve_size = 0x400,  // of one plane
    tcns_table = 0x1000,

    shift_modes = 0x04,
    shift_shares = 0x08,

    filter_table = 0x00,
    filter_radius = 0x100,
    filter_config = 0x104,
    filter_luma = 0x118,
    filter_scales = 0x12C,
    filter_chroma = 0x130,

    scale_out = 0x08,
    scale_fill_chroma = 0x0C,
    scale_fill_luma = 0x10,
    scale_x = 0x14,
    scale_y = 0x18,
    scale_x_phase = 0x24,
    scale_y_phase = 0x28,
    scale_x_now = 0x2C,
    scale_y_now = 0x30,
    scale_first_period = 0x34,
    scale_x_period = 0x38,
    scale_period_now = 0x3C,

    statistics_memories = 0x200,  // three, each of 128 words
    statistics_nonwhite = 0x800,
};

constexpr unsigned output_interrupt = 4;  // those of the inputs are 0 to 2
constexpr unsigned layout_planar = 4;
constexpr unsigned depth_16 = 4;
constexpr unsigned bypass_bit = 0;  // of every stage but the filter
constexpr unsigned rgb_fraction_bits = 14;
constexpr unsigned ycc_fraction_bits = 12;  // to YCC and back
constexpr unsigned filter_bypass_bit = 8;
constexpr unsigned filter_coefficients_bit = 20;
constexpr unsigned scale_interpolates_bit = 8;

// Modes of the colour shift: which row it mixes in. Others mix in none.
enum : unsigned { mixes_next_row = 0, mixes_previous_row = 1 };

// Takes the low `bits` bits as two's complement. What stands above them is shifted out, so a
// packed word needs no mask first. With 9 bits, 0x0FF gives 255, 0x100 gives -256 and 0x1FF gives
// -1.
constexpr int sign_extend(std::uint32_t word, unsigned bits)
{
    return static_cast<int>(word << (32 - bits)) >> (32 - bits);
}

// The block's own kernels, by the code for the radius. They sharpen: each sample moves away from
// the blurred picture, by a quarter of its distance from that.
constexpr std::array<std::int16_t, 9> kernels[] = {
    {0, 0, 0, 0, -32, -64, 0, -64, 2432},
    {-1, -4, -6, -4, -32, -56, -6, -56, 2460},
    {-2, -8, -12, -8, -32, -48, -12, -48, 2488},
};
// The 25 factors of each kernel add up to 1 << 11, so an even area keeps its level. For the first
// kernel that is 2432 - 4 * 32 - 2 * 64 - 2 * 64 = 2048.
constexpr unsigned kernels_shift = 11;
constexpr std::int16_t kernel_scale_one = 1 << pie_kernel::scale_fraction_bits;

}  // namespace

// --- registers

pie_block::stage::stage(std::uint32_t base, std::uint32_t size, bool &changed,
                        std::initializer_list<narrow_words> narrow)
    : words_(size / 4), masks_(size / 4, ~0u), changed_{changed}
{
    // `first` is an offset in bytes, `count` a number of words. Bits above a word's width read
    // back as 0. Words of 32 bits need no entry, and must not have one, since 1u can't be shifted
    // by 32.
    for (const narrow_words &words : narrow)
        std::fill_n(masks_.begin() + words.first / 4, words.count, (1u << words.bits) - 1);
    attach(base, size, *this);
}

// Even a write of the same value makes the plan stale. The plan isn't rebuilt here, so loading a
// whole table costs one rebuild, at the next strip.
void pie_block::stage::write(std::uint32_t offset, std::uint32_t value)
{
    words_[offset / 4] = value & masks_[offset / 4];
    changed_ = true;
}

bool pie_block::stage::bit(std::uint32_t offset, unsigned number) const
{
    return bit_field(word(offset), number);
}

// The running phase and period down the page come from scaler_, while the words last written can
// still be read at their own offsets. Across the row there is no running state to show: the phase
// is the one written and the period is one.
std::uint32_t pie_block::scaler_stage::read(std::uint32_t offset)
{
    switch (offset) {
    case scale_x_now:
        return word(scale_x_phase);
    case scale_y_now:
        return scaler_.phase;
    case scale_x_period:
        return pie_scaler::one;
    case scale_period_now:
        return scaler_.period;
    default:
        return stage::read(offset);
    }
}

// These two values live in scaler_ and not in the plan's settings, so a new plan in the middle of
// a page doesn't send the scaler back to its start. A write to either register sets a new start at
// once.
void pie_block::scaler_stage::write(std::uint32_t offset, std::uint32_t value)
{
    stage::write(offset, value);
    if (offset == scale_y_phase)
        scaler_.phase = value;
    if (offset == scale_first_period)
        scaler_.period = value;
}

// The DMA engine's registers lie at `base` and the channel's own directly behind them, so
// line_bytes() reads base + udma::size + 0x14. `on_buffer` is what wakes the block again after
// work() has stopped for want of a buffer.
pie_block::channel::channel(std::uint32_t base, interrupt_line interrupt,
                            std::function<void()> on_buffer)
    : engine{"PIE", base, udma::links_with_regions, interrupt, std::move(on_buffer)},
      core{base + udma::size, udma::size}
{
}

pie_block::pie_block(std::uint32_t base, interrupt_line interrupt)
    : interrupts_{interrupt, interrupt_collector::no_inputs},
      pogo_{base + part_pogo, register_page, changed_},
      bde_{base + part_bde,
           register_page,
           changed_,
           {{.first = bde_table, .count = 256, .bits = 14}}},
      rgb_{base + part_rgb,
           rgb_size,
           changed_,
           {{.first = reg_matrix, .count = 9, .bits = 16},
            {.first = rgb_overflow, .count = 3, .bits = 10},
            {.first = rgb_curves, .count = 3 * rgb_curve_size / 4, .bits = 10}}},
      srgb_{base + part_srgb,
            register_page,
            changed_,
            {{.first = reg_matrix, .count = 9, .bits = 14}}},
      tcns_{base + part_tcns, tcns_size, changed_},
      ycc_{base + part_ycc,
           register_page,
           changed_,
           {{.first = reg_matrix, .count = 9, .bits = 14}}},
      align_{base + part_align, register_page, changed_},
      filter_{base + part_filter, register_page, changed_},
      scale_{base + part_scale, register_page, changed_, scaler_},
      shift_{base + part_shift, register_page, changed_},
      depogo_{base + part_depogo, register_page, changed_},
      statistics_{base + part_statistics,
                  register_page,
                  changed_,
                  {{.first = statistics_memories, .count = 3 * 128, .bits = 24},
                   {.first = statistics_nonwhite, .count = 32, .bits = 12}}},
      output_{base + part_output, interrupts_.input(output_interrupt), [this] { schedule(); }}
{
    attach(base, register_page, *this);
    // The deque builds each channel in place and leaves the earlier ones where they are, which a
    // growing vector would not. Input i uses line i of the collector.
    for (unsigned i = 0; i < 3; ++i)
        inputs_.emplace_back(base + part_inputs + i * register_page, interrupts_.input(i),
                             [this] { schedule(); });
}

std::uint32_t pie_block::read(std::uint32_t offset)
{
    switch (offset) {
    case reg_interrupt_enable:
        return interrupts_.enabled();
    case reg_interrupt_pending:
        return interrupts_.status();
    case reg_reset:
        return reset_;
    default:
        return 0;
    }
}

void pie_block::write(std::uint32_t offset, std::uint32_t value)
{
    if (offset == reg_interrupt_enable)
        interrupts_.enable(value);
    if (offset == reg_reset)
        reset_ = value;
}

// --- the plan

void pie_block::make_plan()
{
    changed_ = false;
    // Starts from empty, because curves and kernels are appended below. A bypassed stage leaves
    // its vector or optional empty, and that is how the pixel steps know to skip it.
    plan_ = {};
    std::uint32_t packing = pogo_.word(reg_config);
    // Has to be set before the stages are looked at: the loops below and matrix_of() go by the
    // number of planes.
    plan_.planes = bit_field(packing, 0, 3) == layout_planar ? 3 : 1;
    plan_.sample_bytes = bit_field(packing, 4, 3) == depth_16 ? 2 : 1;
    plan_.format = static_cast<pie_format>(bit_field(depogo_.word(reg_config), 0, 2));

    std::uint32_t shift = shift_.word(reg_config);
    // Added to a sum of 32nds before it is shifted right by 5. A sum of 3205, about 100.16, gives
    // 100 with 0 or 16, and 101 with 31.
    constexpr std::array roundings = {0, 16, 31, 31};  // down, to the nearest, up, up
    plan_.shift = {.on = !bit_field(shift, bypass_bit),
                   .rounding = roundings[bit_field(shift, 2, 2)]};
    for (unsigned i = 0; i < 3; ++i) {
        plan_.shift.mode[i] = bit_field(shift_.word(shift_modes), 4 * i, 4);
        // The field can hold up to 255, but more than 32 would give the row itself a negative
        // share in pie_mix().
        plan_.shift.share[i] =
            std::min(32, static_cast<int>(bit_field(shift_.word(shift_shares), 8 * i, 8)));
    }

    if (!rgb_.bit(reg_config, bypass_bit)) {
        for (std::uint32_t plane = 0; plane < plan_.planes; ++plane)
            plan_.curves.push_back(curve_of(plane));
        plan_.to_srgb = matrix_of(rgb_, rgb_fraction_bits);
    }
    if (!srgb_.bit(reg_config, bypass_bit)) {
        plan_.to_ycc = matrix_of(srgb_, ycc_fraction_bits);
        if (plan_.to_ycc) {
            // Moves Cb and Cr up by 512 after the shift, so that colours without chroma land in
            // the middle of the range. Y keeps only the rounding that matrix_of() put in.
            plan_.to_ycc->offsets[1] += pie_chroma_zero << ycc_fraction_bits;
            plan_.to_ycc->offsets[2] += pie_chroma_zero << ycc_fraction_bits;
        }
    }
    if (!tcns_.bit(reg_config, bypass_bit)) {
        plan_.tones.resize(plan_.planes);
        // One word holds the entries of all three planes for a level, so a grey scan uses only the
        // Y part of it.
        for (std::uint32_t level = 0; level < pie_levels; ++level) {
            // Y is in bits 22 to 29, Cb in 0 to 7, Cr in 11 to 18.
            std::uint32_t word = tcns_.word(tcns_table + 4 * level);
            plan_.tones[0][level] = pie_widen_byte(bit_field(word, 22, 8));
            if (plan_.planes == 3) {
                // Not by pie_widen_byte(), which would move the middle of chroma.
                plan_.tones[1][level] = static_cast<pie_sample>(bit_field(word, 0, 8) << 2);
                // The byte 128 becomes 512 this way, which is pie_chroma_zero. Widened, it would
                // be 514 and tint every grey.
                plan_.tones[2][level] = static_cast<pie_sample>(bit_field(word, 11, 8) << 2);
            }
        }
    }
    if (!filter_.bit(filter_config, filter_bypass_bit)) {
        plan_.kernels = {kernel_of(component::luma)};
        // One kernel serves both Cb and Cr: filter() takes the second for each plane after the
        // first.
        if (plan_.planes == 3)
            plan_.kernels.push_back(kernel_of(component::chroma));
    }
    if (!ycc_.bit(reg_config, bypass_bit)) {
        plan_.to_rgb = matrix_of(ycc_, ycc_fraction_bits);
        if (plan_.to_rgb) {
            // Takes the 512 out of Cb and Cr ahead of the multiplication, folded into the offset.
            // With factors 4096, 0 and 5743 the first offset is 2048 - 512 * 5743 = -2938368. Y =
            // 400 with both chromas at 512 then gives 1640448 >> 12 = 400, as grey should.
            pie_matrix &matrix = *plan_.to_rgb;
            for (std::size_t i = 0; i < 3; ++i)
                matrix.offsets[i] -=
                    pie_chroma_zero * (matrix.factors[3 * i + 1] + matrix.factors[3 * i + 2]);
        }
    }
    plan_.scaler = scaler_settings();
}

// None when the matrix would change nothing, or there is only grey. Factors have two bits before
// the point.
std::optional<pie_matrix> pie_block::matrix_of(const stage &registers, unsigned fraction_bits) const
{
    pie_matrix matrix{.shift = fraction_bits};
    // The two bits before the point include the sign, so factors run from -2 to just under 2. With
    // 12 fraction bits, 0x1000 is 1 and 0x3000 is -1.
    for (std::uint32_t i = 0; i < 9; ++i)
        matrix.factors[i] = static_cast<std::int16_t>(
            sign_extend(registers.word(reg_matrix + 4 * i), fraction_bits + 2));
    // Half of the last place, so that the shift in pie_apply() rounds to the nearest.
    matrix.offsets.fill(1 << (fraction_bits - 1));
    // The callers add their chroma offsets only to a matrix they get back, so with a unit matrix
    // chroma passes unmoved.
    if (plan_.planes != 3 || matrix.is_unit())
        return std::nullopt;
    return matrix;
}

// Interpolates between the entries of the plane's curve.
pie_curve pie_block::curve_of(std::uint32_t plane) const
{
    // The table has no entry after number 255, so the last one is used twice and levels 1020 to
    // 1023 come out flat.
    constexpr std::uint32_t last_entry = rgb_curve_size / 4 - 1;
    auto entry = [&](std::uint32_t number) {
        return static_cast<int>(
            rgb_.word(rgb_curves + plane * rgb_curve_size + 4 * std::min(number, last_entry)));
    };
    pie_curve curve;
    for (std::uint32_t level = 0; level < pie_levels; ++level) {
        // Four levels share one step of the table, and the 2 rounds the result. If entries 10 and
        // 11 are 100 and 108, level 42 has part 2 and gives (200 + 216 + 2) / 4 = 104.
        int low = entry(level / 4), high = entry(level / 4 + 1);
        int part = static_cast<int>(level % 4);
        curve[level] = static_cast<pie_sample>((low * (4 - part) + high * part + 2) / 4);
    }
    return curve;
}

pie_kernel pie_block::kernel_of(component part) const
{
    const bool luma = part == component::luma;
    pie_kernel kernel{.scale = kernel_scale_one};
    if (filter_.bit(filter_config, filter_coefficients_bit)) {
        // Two coefficients of 9 bits in each of four words, then one of 11 bits with the shift.
        std::uint32_t first = luma ? filter_luma : filter_chroma;
        // Even coefficients are in the lower half of a word, odd ones in the upper. Number 5 is
        // taken from the third word, shifted down by 16.
        for (std::uint32_t i = 0; i < 8; ++i)
            kernel.corner[i] = static_cast<std::int16_t>(
                sign_extend(filter_.word(first + i / 2 * 4) >> i % 2 * 16, 9));
        std::uint32_t last = filter_.word(first + 16);
        kernel.corner[8] = static_cast<std::int16_t>(sign_extend(last, 11));
        kernel.shift = bit_field(last, 16, 4);
        kernel.scale =
            static_cast<std::int16_t>(bit_field(filter_.word(filter_scales), luma ? 0 : 16, 12));
    } else {
        // The field has two bits but there are three kernels, so code 3 gets the last one.
        unsigned radius = bit_field(filter_.word(filter_radius), luma ? 0 : 4, 2);
        kernel.corner = kernels[std::min<std::size_t>(radius, std::size(kernels) - 1)];
        kernel.shift = kernels_shift;
    }
    // The table has a gain for each 16 levels of difference: luma's in bits 8 to 15, chroma's in 0
    // to 7.
    for (int difference = -pie_levels; difference < pie_levels; ++difference) {
        // Only the size of the difference picks the entry. The limit matters for -1024 alone,
        // which would ask for entry 64.
        auto entry = static_cast<std::uint32_t>(std::min(std::abs(difference) >> 4, 63));
        int gain = sign_extend(filter_.word(filter_table + 4 * entry) >> (luma ? 8 : 0), 8);
        // A gain of 0 lets the whole difference through, -32 none of it, and 32 doubles it. For a
        // difference of -20 with 16 in entry 1, the change is -20 * 48 / 32 = -30. The index is
        // moved up by 1024 to start at 0.
        kernel.change[static_cast<std::size_t>(difference + pie_levels)] =
            static_cast<pie_sample>(difference * (32 + gain) / 32);
    }
    return kernel;
}

pie_scaler::settings pie_block::scaler_settings() const
{
    std::uint32_t chroma = scale_.word(scale_fill_chroma);
    return {.bypass = scale_.bit(reg_config, bypass_bit),
            .interpolates = scale_.bit(reg_config, scale_interpolates_bit),
            .x_factor = bit_field(scale_.word(scale_x), 0, 20),
            .y_factor = bit_field(scale_.word(scale_y), 0, 20),
            .x_phase = scale_.word(scale_x_phase),
            .edge_pixels = bit_field(scale_.word(scale_x), 24, 4),
            .width = bit_field(scale_.word(scale_out), 0, 18),
            .fill = {pie_widen_byte(bit_field(scale_.word(scale_fill_luma), 0, 8)),
                     pie_widen_byte(bit_field(chroma, 0, 8)),
                     pie_widen_byte(bit_field(chroma, 16, 8))}};
}

// --- the pixels

void pie_block::schedule()
{
    // Several channels may get their buffers at about the same time. One pending event is enough
    // for all of them, as work() looks at every channel in use itself.
    if (!slice_.pending())
        slice_.after(strip_time);
}

// One strip. When it has to wait for a DMA engine, that engine schedules the next.
void pie_block::work()
{
    // Comes before the buffers are checked, since the plan says how many inputs to wait for.
    if (changed_)
        make_plan();
    for (std::size_t i = 0; i < plan_.planes; ++i) {
        if (!inputs_[i].engine.has_buffer())
            return;
    }
    if (!output_.engine.has_buffer())
        return;
    // Input 0 gives the row length for every plane; read_strip() takes rows of this length from
    // the other inputs too.
    std::uint32_t line_bytes = inputs_[0].line_bytes();
    bool scaled = !plan_.scaler.bypass;
    // Both lengths are divisors further on, so neither may be 0. Nothing is scheduled after the
    // report, so the block rests until a channel calls again.
    if (line_bytes == 0 || output_.line_bytes() == 0 || (scaled && plan_.scaler.x_factor == 0)) {
        report_misuse("PIE", "started without the length of its rows");
        return;
    }
    process_strip(inputs_[0].engine.bytes_left() / line_bytes);
    schedule();
}

void pie_block::process_strip(std::size_t rows)
{
    // Counted before any row is sent, while the link still has its full room.
    std::size_t wanted = output_.engine.bytes_left() / output_.line_bytes();
    read_strip(rows);
    if (plan_.shift.on)
        shift_colors();
    // Each row is converted by itself, but the filter looks at rows above and below, so the whole
    // strip has to be converted before it starts.
    for (const pie_planes &row : strip_)
        convert(row);
    if (!plan_.kernels.empty())
        filter();
    if (plan_.to_rgb) {
        for (const pie_planes &row : strip_)
            pie_apply(*plan_.to_rgb, row);
    }
    std::size_t made = 0;
    scaler_.scale(plan_.scaler, strip_, [&](const pie_planes &row) {
        // Surplus rows are dropped but still counted, so that the report below gives the true
        // number. Without scaling, 16 rows make 14 after the colour shift and 10 after the filter.
        if (made < wanted)
            send(row);
        ++made;
    });
    if (made != wanted) {
        report_misuse("PIE", "a strip of %zu rows gave %zu, not %zu", rows, made, wanted);
        // Too few rows leave part of the output link unfilled, so it is ended here.
        if (made < wanted)
            output_.engine.finish_link();
    }
}

// Leaves room at both ends of each row for the filter.
void pie_block::read_strip(std::size_t rows)
{
    std::uint32_t line_bytes = inputs_[0].line_bytes();
    std::size_t width = line_bytes / plan_.sample_bytes;
    // Planes follow each other in samples_, with their rows one stride apart. A width of 100 and a
    // margin of 2 give a stride of 104, so the first row starts at sample 2 and the second at 106.
    std::size_t stride = width + 2 * pie_kernel::margin;
    // Must come before the spans are made, because growing the vector can move the samples. With
    // one plane, the other two spans of each row stay empty.
    samples_.resize(rows * plan_.planes * stride);
    strip_.assign(rows, {});
    line_.resize(line_bytes);
    pie_sample *place = samples_.data() + pie_kernel::margin;
    for (std::size_t plane = 0; plane < plan_.planes; ++plane) {
        for (pie_planes &row : strip_) {
            row[plane] = {place, width};
            place += stride;
            inputs_[plane].engine.take(line_);
            pie_unpack(line_, plan_.sample_bytes, row[plane]);
        }
    }
}

void pie_block::shift_colors()
{
    if (strip_.size() < 3) {
        strip_.clear();
        return;
    }
    // Row y + 1 is the one that is kept, and its result goes into the buffer of row y. Going
    // upwards in y, each buffer is overwritten only after its last use. Five rows leave three.
    for (std::size_t y = 0; y + 2 < strip_.size(); ++y) {
        for (std::size_t i = 0; i < plan_.planes; ++i) {
            unsigned mode = plan_.shift.mode[i];
            pie_plane above = strip_[y][i], row = strip_[y + 1][i], below = strip_[y + 2][i];
            // The mixed row takes the place of the one above, which nobody needs any more.
            bool mixes = mode == mixes_next_row || mode == mixes_previous_row;
            // A share of 0 makes this a plain copy, whatever the rounding, since at most 31 is
            // added to a multiple of 32. The copy is still needed: it moves the plane up one row,
            // in step with planes that do mix.
            pie_mix(row, mode == mixes_previous_row ? above : below,
                    mixes ? plan_.shift.share[i] : 0, plan_.shift.rounding, above);
        }
    }
    strip_.resize(strip_.size() - 2);
}

void pie_block::convert(const pie_planes &row)
{
    for (std::size_t i = 0; i < plan_.curves.size(); ++i)
        pie_apply(plan_.curves[i], row[i]);
    if (plan_.to_srgb)
        pie_apply(*plan_.to_srgb, row);
    if (plan_.to_ycc)
        pie_apply(*plan_.to_ycc, row);
    for (std::size_t i = 0; i < plan_.tones.size(); ++i)
        pie_apply(plan_.tones[i], row[i]);
}

void pie_block::filter()
{
    constexpr std::size_t margin = pie_kernel::margin;
    constexpr std::size_t lost = pie_kernel::rows - 1;
    // Each result needs five rows, so four or fewer give none.
    if (strip_.size() <= lost) {
        strip_.clear();
        return;
    }
    for (std::size_t i = 0; i < plan_.planes; ++i) {
        const pie_kernel &kernel = plan_.kernels[i == 0 ? 0 : 1];
        if (kernel.changes_nothing()) {
            // The plane needs no work but has to stay level with the filtered ones, whose result y
            // belongs to row y + 2. Only the spans are moved, not the samples.
            for (std::size_t y = 0; y + lost < strip_.size(); ++y)
                strip_[y][i] = strip_[y + margin][i];
            continue;
        }
        // Fills the two spare samples at each end that read_strip() left. A row that begins 7, 9
        // is then read as 7, 7, 7, 9. This is done for all rows before the first is filtered, as
        // each serves up to five results.
        for (const pie_planes &row : strip_) {  // the edges go on outside
            std::fill_n(row[i].data() - margin, margin, row[i].front());
            std::fill_n(row[i].data() + row[i].size(), margin, row[i].back());
        }
        for (std::size_t y = 0; y + lost < strip_.size(); ++y) {
            std::array<const pie_sample *, pie_kernel::rows> rows;
            for (std::size_t k = 0; k < rows.size(); ++k)
                rows[k] = strip_[y + k][i].data() - margin;
            // The result goes into the first of the five rows, which no later y reads.
            filter_work_.apply(kernel, rows, strip_[y][i]);
        }
    }
    strip_.resize(strip_.size() - lost);
}

void pie_block::send(const pie_planes &row)
{
    // Bytes after the last pixel are sent as 0 when the row is shorter than the output line. The
    // buffer is shared with read_strip(), which is done with it by now.
    line_.assign(output_.line_bytes(), std::byte{0});
    pie_pack(row, plan_.format, line_);
    output_.engine.put(line_);
}

}  // namespace machine
