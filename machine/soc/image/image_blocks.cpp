#include "machine/soc/image/image_blocks.h"

#include "machine/soc/image/jbig_block.h"
#include "machine/soc/image/jpeg_block.h"
#include "machine/soc/image/pipp_block.h"
#include "machine/soc/image/pipr_block.h"

namespace machine {

struct image_blocks::models {
    const interrupt_lines &interrupt;  // valid only while the models are built

    jbig_block jbig_codec{0xF9200000, jbig_block::codec, interrupt(40), interrupt(41),
                          interrupt(42)};
    jbig_block jbig_decoder{0xF9203000, jbig_block::decoder, interrupt(43), interrupt(44),
                            interrupt(45)};
    jpeg_block jpeg{0xF9210000, interrupt(16)};
    pipp_block pipp{0xF9300000, interrupt(15)};
    pipr_block pipr{0xF9400000, interrupt(14)};
};

image_blocks::image_blocks(const interrupt_lines &interrupt) : models_{new models{interrupt}} {}

image_blocks::~image_blocks() = default;

}  // namespace machine
