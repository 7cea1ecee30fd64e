#include "machine/radio/modules.h"

namespace machine {

std::span<const module_model> module_models()
{
    return {};
}

}  // namespace machine
