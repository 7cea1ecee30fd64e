/*
 * Adapts the jbig85 library to the jbig_coder interface, whose run() takes input, appends output
 * and leaves a state for the caller. The coded data carries no image header: the decoder feeds the
 * library one made from the image's parameters, and the encoder cuts off the one that the library
 * writes. Results come back through callbacks, which append to the vector given to the current
 * run(). A run handles about 32 KiB of raw rows at most, so the caller has to offer again whatever
 * input wasn't taken.
 */
#include "machine/soc/image/jbig_coder.h"

#include <algorithm>
#include <array>

extern "C" {
#include <jbig85.h>
}

namespace machine {
namespace {

constexpr std::uint32_t longest_row_bytes = 8192;
constexpr std::size_t raw_bytes_per_run = 32 * 1024;
constexpr std::size_t header_size = 20;
constexpr std::uint8_t farthest_template_move = 127;
constexpr int no_template_move = 0;

std::size_t row_bytes(const jbig_image &image)
{
    // Widened before the addition, so that with a 64-bit std::size_t a width near 2^32 doesn't
    // wrap to a small count. A width of 1001 gives 126 bytes.
    return (std::size_t{image.width} + 7) / 8;
}

// The output row is limited too, because take_row() pads each row to that length.
bool is_possible(const jbig_image &image)
{
    return image.width != 0 && image.height != 0 && image.stripe_rows != 0 &&
           row_bytes(image) <= longest_row_bytes && image.output_row_bytes <= longest_row_bytes;
}

std::uint8_t options(const jbig_image &image)
{
    return (image.two_line_template ? JBG_LRLTWO : 0) | (image.typical_prediction ? JBG_TPBON : 0);
}

// DL, D, P, a spare byte; XD, YD and L0 as big-endian words; MX, MY, order, options.
std::array<std::uint8_t, header_size> make_header(const jbig_image &image)
{
    std::array<std::uint8_t, header_size> header = {0, 0, 1, 0};
    auto next = header.begin() + 4;
    for (std::uint32_t word : {image.width, image.height, image.stripe_rows}) {
        for (int shift : {24, 16, 8, 0})
            *next++ = static_cast<std::uint8_t>(word >> shift);
    }
    *next = farthest_template_move;
    header.back() = options(image);
    return header;
}

void append(std::vector<std::byte> &output, const std::uint8_t *bytes, std::size_t count)
{
    auto added = std::as_bytes(std::span{bytes, count});
    output.insert(output.end(), added.begin(), added.end());
}

class decoder : public jbig_coder {
public:
    // The library keeps pointers to history_ and to this object, so a decoder must stay where it
    // was built.
    explicit decoder(const jbig_image &image) : image_{image}, history_(3 * row_bytes(image))
    {
        jbg85_dec_init(&library_, history_.data(), history_.size(), take_row, this);
        auto header = make_header(image);
        std::size_t taken;
        // JBG_EAGAIN means that the header was accepted and data is wanted. The header alone
        // yields no row, so take_row() doesn't run while output_ is still null.
        if (jbg85_dec_in(&library_, header.data(), header.size(), &taken) != JBG_EAGAIN)
            state_ = state::failed;
    }

    std::size_t run(std::span<std::byte> input, std::vector<std::byte> &output) override
    {
        output_ = &output;
        decoded_bytes_ = 0;
        std::size_t taken = 0;
        // Without input, only jbg85_dec_end() resumes an interrupted stripe. It has no other effect
        // on an image of fixed height.
        int result = input.empty()
                         ? jbg85_dec_end(&library_)
                         : jbg85_dec_in(&library_, reinterpret_cast<std::uint8_t *>(input.data()),
                                        input.size(), &taken);
        // The row count decides first: with all its rows out, an image is complete whatever the
        // library returned.
        if (rows_done_ == image_.height)
            state_ = state::complete;
        else if (result == JBG_EOK_INTR)
            state_ = state::working;
        else
            state_ = result == JBG_EAGAIN ? state::needs_input : state::failed;
        return taken;
    }

private:
    // Returns 1 to interrupt the library.
    static int take_row(const jbg85_dec_state *, std::uint8_t *row, std::size_t size, unsigned long,
                        void *context)
    {
        auto &self = *static_cast<decoder *>(context);
        std::size_t wanted = self.image_.output_row_bytes;
        // Taken before the append, so that resize() pads a short row with zeros: with 620 bytes
        // decoded and 640 wanted, the last 20 are zeros. With 600 wanted, the row is cut.
        std::size_t end = self.output_->size() + wanted;
        append(*self.output_, row, std::min(size, wanted));
        self.output_->resize(end);
        ++self.rows_done_;
        // At 620 bytes a row, the 53rd brings the count to 32860, past 32768, and interrupts the
        // library.
        self.decoded_bytes_ += std::max(size, wanted);
        return self.decoded_bytes_ >= raw_bytes_per_run;
    }

    jbig_image image_;
    std::vector<std::uint8_t> history_;
    jbg85_dec_state library_;
    std::vector<std::byte> *output_ = nullptr;
    std::size_t decoded_bytes_ = 0;  // in this run
    std::uint32_t rows_done_ = 0;
};

class encoder : public jbig_coder {
public:
    explicit encoder(const jbig_image &image) : image_{image}
    {
        jbg85_enc_init(&library_, image.width, image.height, take_code, this);
        jbg85_enc_options(&library_, options(image), image.stripe_rows, no_template_move);
        rows_.fill(std::vector<std::uint8_t>(row_bytes(image)));
    }

    std::size_t run(std::span<std::byte> input, std::vector<std::byte> &output) override
    {
        output_ = &output;
        std::size_t taken = 0;
        // Rows and buffers needn't line up, as row_fill_ carries a partial row over to the next
        // run. Input behind the last row isn't taken.
        while (taken < std::min(input.size(), raw_bytes_per_run) && state_ != state::complete) {
            auto row = std::as_writable_bytes(std::span{rows_[0]});
            std::size_t count = std::min(row.size() - row_fill_, input.size() - taken);
            std::ranges::copy(input.subspan(taken, count), row.subspan(row_fill_).begin());
            taken += count;
            row_fill_ += count;
            if (row_fill_ == row.size())
                encode_row();
        }
        return taken;
    }

private:
    void encode_row()
    {
        // Clears the bits beyond the width: 1001 pixels leave 7 spare bits in 126 bytes, so the
        // mask's low byte is 0x80 and keeps one pixel.
        std::size_t spare_bits = 8 * rows_[0].size() - image_.width;
        rows_[0].back() &= static_cast<std::uint8_t>(0xFF << spare_bits);
        jbg85_enc_lineout(&library_, rows_[0].data(), rows_[1].data(), rows_[2].data());
        // The current row becomes the one above, and the oldest buffer comes to the front to be
        // overwritten. All three start as zeros, which gives the first row blank rows above it.
        std::rotate(rows_.begin(), rows_.end() - 1, rows_.end());
        row_fill_ = 0;
        if (++rows_done_ == image_.height)
            state_ = state::complete;
    }

    static void take_code(std::uint8_t *code, std::size_t size, void *context)
    {
        auto &self = *static_cast<encoder *>(context);
        // The header may come in pieces: of two calls with 12 and 30 bytes, the first is dropped
        // whole and the second loses 8.
        std::size_t skipped = std::min(size, self.header_left_);
        self.header_left_ -= skipped;
        append(*self.output_, code + skipped, size - skipped);
    }

    jbig_image image_;
    std::array<std::vector<std::uint8_t>, 3> rows_;  // the current one, then the two above it
    std::size_t row_fill_ = 0;
    std::uint32_t rows_done_ = 0;
    std::size_t header_left_ = header_size;  // of the library's image header, which is dropped
    jbg85_enc_state library_;
    std::vector<std::byte> *output_ = nullptr;
};

}  // namespace

// A null result tells the caller that the parameters are impossible.
std::unique_ptr<jbig_coder> make_jbig_decoder(const jbig_image &image)
{
    return is_possible(image) ? std::make_unique<decoder>(image) : nullptr;
}

std::unique_ptr<jbig_coder> make_jbig_encoder(const jbig_image &image)
{
    return is_possible(image) ? std::make_unique<encoder>(image) : nullptr;
}

}  // namespace machine
