// generator_compress.cpp: the generator that codes each band as a JBIG image of one stripe.
#include "common/imaging/generators/band_coder.h"
#include "common/imaging/generators/generator.h"
#include "common/imaging/generators/generators.h"

namespace {

constexpr generator_identity identity{.module = GEN_COMPRESS_ID,
                                      .resource = resource_compress,
                                      .log_prefix = "GEN_COMPRESS",
                                      .queue_name = "gen_compress",
                                      .queue_depth = 20,
                                      .thread_name = "gen_compress_jbig",
                                      .task_name = "gen_compress_task",
                                      .stack_size = 10240};

class compress_generator final : public generator {
public:
    compress_generator() : generator{identity} {}

private:
    bool transform(band_owner band) override
    {
        if (strip_of(band->plane).rows == 0)
            return true;
        return coder_.code(band->plane) && send(std::move(band));
    }

    band_coder coder_;
};

}  // namespace

int gen_compress_init()
{
    start_generator<compress_generator>();
    return 0;
}
