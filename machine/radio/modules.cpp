/*
 * Lists the modules by name, each with an instance of make() that builds its model, and hands out
 * a view of this constant table.
 */
#include "machine/radio/modules.h"

#include "machine/radio/arvo2100/arvo2100.h"
#include "machine/radio/w5j2/w5j2.h"

namespace machine {
namespace {

template <typename Model>
std::unique_ptr<usb_module> make(air &around, const mac_address &address)
{
    return std::make_unique<Model>(around, address);
}

constexpr module_model models[] = {
    {"arvo2100", make<arvo2100>},
    {"w5j2", make<w5j2>},
};

}  // namespace

std::span<const module_model> module_models()
{
    return models;
}

}  // namespace machine
