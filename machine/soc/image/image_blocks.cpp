#include "machine/soc/image/image_blocks.h"

#include "machine/soc/image/jbig_block.h"

namespace machine {

struct image_blocks::models {
    const interrupt_lines &interrupt;  // only while the models are built

    jbig_block jbig_codec{0xF9200000, jbig_block::codec, interrupt(40), interrupt(41),
                          interrupt(42)};
    jbig_block jbig_decoder{0xF9203000, jbig_block::decoder, interrupt(43), interrupt(44),
                            interrupt(45)};
};

image_blocks::image_blocks(const interrupt_lines &interrupt) : models_{new models{interrupt}} {}

image_blocks::~image_blocks() = default;

}  // namespace machine
