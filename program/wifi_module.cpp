/*
 * Finds a module model by name, gives it a MAC address from the state folder and plugs it into the
 * board's USB host. The name is settled first, so "none" returns before the address file is
 * touched, and an unknown name is refused there.
 */
#include "program/wifi_module.h"

#include <algorithm>

#include "machine/devices/stored_bytes.h"
#include "machine/radio/modules.h"

namespace {

constexpr std::string_view no_module = "none";

machine::mac_address stored_address(const std::string &file)
{
    machine::mac_address address;
    machine::stored_bytes cells{address.size(), file};
    std::span<std::byte> bytes = std::as_writable_bytes(std::span{address});
    std::ranges::copy(cells.get(), bytes.begin());
    // A new address is drawn only when every byte is erased. One byte that differs is enough to
    // keep what is stored.
    if (!std::ranges::all_of(bytes, [](std::byte each) { return each == machine::erased_byte; }))
        return address;
    address = machine::random_mac();
    cells.change(0, bytes);
    return address;
}

const machine::module_model *find_model(const std::string &name)
{
    std::span<const machine::module_model> models = machine::module_models();
    if (name == no_module)
        return nullptr;
    if (name.empty())
        return &models.front();
    auto found = std::ranges::find(models, name, &machine::module_model::name);
    if (found != models.end())
        return &*found;
    std::string known;
    // Each name brings its own comma, so "none" can follow directly: models a and b give "a, b,
    // none".
    for (const machine::module_model &each : models)
        known += each.name + std::string{", "};
    refuse("--wifi-module takes " + known + std::string{no_module});
}

}  // namespace

void wifi_module_fit(machine::board &board, const options &chosen)
{
    const machine::module_model *model = find_model(chosen.wifi_module);
    if (!model)
        return;
    // Never destroyed: the port uses it until the program ends.
    machine::usb_module *module =
        model->make(board.air(), stored_address(chosen.state + "/wifi.bin")).release();
    board.usb_host().plug(*module);
}
