// jbig_coder.h: the arithmetic coder of a JBIG block, on libjbig's streaming interface.
//
// Pixel rows are packed, eight pixels a byte. Coded data has no image header: the block's registers
// stand in for it. The decoder follows moves of the adaptive template pixel; the encoder makes
// none.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

namespace machine {

struct jbig_image {
    std::uint32_t width;
    std::uint32_t height;
    std::uint32_t stripe_rows;
    bool two_line_template;
    bool typical_prediction;
    std::uint32_t output_row_bytes;  // decoded rows are cut, or padded with 0, to this length
};

class jbig_coder {
public:
    enum class state { working, needs_input, complete, failed };

    virtual ~jbig_coder() = default;

    // Codes a bounded amount, appends the result to `output` and returns how many bytes of `input`
    // it took. In the state `working` it has more to give even without input.
    virtual std::size_t run(std::span<std::byte> input, std::vector<std::byte> &output) = 0;
    state current_state() const { return state_; }

protected:
    state state_ = state::needs_input;
};

// Both return null for an image that the hardware can't handle.
std::unique_ptr<jbig_coder> make_jbig_decoder(const jbig_image &image);
std::unique_ptr<jbig_coder> make_jbig_encoder(const jbig_image &image);

}  // namespace machine
