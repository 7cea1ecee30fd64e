#include "machine/radio/modules.h"

#include "machine/radio/arvo2100/arvo2100.h"

namespace machine {
namespace {

template <typename Model>
std::unique_ptr<usb_module> make(air &around, const mac_address &address)
{
    return std::make_unique<Model>(around, address);
}

constexpr module_model models[] = {
    {"arvo2100", make<arvo2100>},
};

}  // namespace

std::span<const module_model> module_models()
{
    return models;
}

}  // namespace machine
