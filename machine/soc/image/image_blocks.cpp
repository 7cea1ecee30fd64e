/*
 * Builds the JBIG, JPEG, PIPP and PIPR models at their bus addresses, hands them their interrupt
 * lines, and keeps them for as long as the image_blocks object lives.
 */
#include "machine/soc/image/image_blocks.h"

#include "machine/soc/image/jbig_block.h"
#include "machine/soc/image/jpeg_block.h"
#include "machine/soc/image/pipp_block.h"
#include "machine/soc/image/pipr_block.h"

namespace machine {

struct image_blocks::models {
    explicit models(const interrupt_lines &interrupt)
        : jbig_codec{0xF9200000, jbig_block::codec, interrupt(40), interrupt(41), interrupt(42)},
          jbig_decoder{0xF9203000, jbig_block::decoder, interrupt(43), interrupt(44),
                       interrupt(45)},
          jpeg{0xF9210000, interrupt(16)}, pipp{0xF9300000, interrupt(15)},
          pipr{0xF9400000, interrupt(14)}
    {
    }

    jbig_block jbig_codec, jbig_decoder;
    jpeg_block jpeg;
    pipp_block pipp;
    pipr_block pipr;
};

image_blocks::image_blocks(const interrupt_lines &interrupt)
    : models_{std::make_unique<models>(interrupt)}
{
}

// Defined here, where models is a complete type, because the unique_ptr has to delete it.
image_blocks::~image_blocks() = default;

}  // namespace machine
