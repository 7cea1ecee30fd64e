// generator_nup.cpp: the place of the generator that lays several images on one sheet. So far it
// passes each page on as it comes.
#include "common/imaging/generators/generator.h"
#include "common/imaging/generators/generators.h"

namespace {

constexpr generator_identity identity{.module = GEN_NUP_ID,
                                      .resource = resource_nup,
                                      .log_prefix = "GENUP",
                                      .queue_name = "gen_nup",
                                      .queue_depth = 10,
                                      .thread_name = "tGenNUp",
                                      .task_name = "gen_nup_task",
                                      .stack_size = 8192};

class nup_generator final : public generator {
public:
    nup_generator() : generator{identity} {}

private:
    bool transform(band_owner band) override { return send(std::move(band)); }
};

}  // namespace

int gen_nup_init()
{
    start_generator<nup_generator>();
    return 0;
}
