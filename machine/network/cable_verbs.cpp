/*
 * Gives the operator the verbs "unplug" and "plug", which act on the network cable or, with the
 * word "wifi", on the Wi-Fi module.
 */
#include "machine/network/cable_verbs.h"

#include "machine/network/cable.h"
#include "machine/operator/operator.h"
#include "machine/usb/host_port.h"

namespace machine {
namespace {

// A verb that is for the cable, unless the operator says "wifi".
printer_operator::verb verb_for_either(const char *name, const char *help,
                                       std::function<void()> for_cable,
                                       std::function<void()> for_wifi)
{
    using answer = printer_operator::answer;
    // The handler copies both actions, because it runs after this function has returned.
    return {name, "[wifi]", help, [=](printer_operator::arguments words) {
                // Any other word is refused before either action runs.
                if (words.size() > 1 || (words.size() == 1 && words[0] != "wifi"))
                    return answer{answer::refused};
                (words.empty() ? for_cable : for_wifi)();
                return answer{answer::done};
            }};
}

}  // namespace

void add_cable_verbs(printer_operator &person, cable &ethernet, usb_host_port &wifi)
{
    // The actions hold references, so the cable and the USB port must exist for as long as these
    // verbs can be carried out.
    person.add(verb_for_either(
        "unplug", "pull the network cable, or take the Wi-Fi module out",
        [&] { ethernet.unplug(); }, [&] { wifi.unplug(); }));
    person.add(verb_for_either(
        "plug", "plug it in again", [&] { ethernet.plug(); }, [&] { wifi.plug_again(); }));
}

}  // namespace machine
