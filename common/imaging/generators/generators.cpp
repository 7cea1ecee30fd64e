#include "common/imaging/generators/generators.h"

#include "common/imaging/generators/generator.h"

void generators_init()
{
    GEN_TRACE("generators_init\n");
    gen_pipp_pipr_init();
    gen_pipp_pipr_id_deskew_init();
    gen_compress_init();
    gen_decompress_init();
    gen_mip_init();
    gen_nup_init();
    gen_poster_init();
    gen_id_correction_init();
    gen_id_up_init();
}
