/*
 * Keeps a fixed set of options in step with the host. Both entry points call
 * BIOSloadHostOptions(), which asks for each value as text and makes it the default and current
 * value if it has changed and is valid. The table remembers the last answers, and
 * BIOSstartHostOptions() empties them so that each first answer counts as a change.
 */
#include "interpreter/runtime/options/host_options.h"

#include <cstdlib>
#include <optional>

#include "interpreter/host/host.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

struct host_option {
    int option, entity;
    std::optional<int> value = {};  // as the host gave it last
};

host_option host_options[] = {
    {OMNCOPIES, OMSYSTEM},   {OMINPUTTIMEOUT, OMSYSTEM}, {XRESOLUTION, OMSYSTEM},
    {YRESOLUTION, OMSYSTEM}, {OMMANUALFEED, OMSYSTEM},   {OMAUTOCONT, OMSYSTEM},
    {OMORIENT, OMHPPCL4},    {OMFONTPITCH, OMHPPCL4},    {OMFONTSIZE, OMHPPCL4},
    {OMDUPLEX, OMSYSTEM},
};

// Takes over what has changed: PJL may have set another default in between. At the start, the
// switches of the command line come before the host.
void BIOSloadHostOptions()
{
    for (auto &[option, entity, last_value] : host_options) {
        const char *name = OMOptionNameIn(option, OM_FIRST_LANGUAGE);
        char text[128];
        std::int32_t length = 0;
        // One byte is kept back for the zero that is added below.
        int answer = host().INFgetOptionValue(name, text, sizeof text - 1, &length);
        if (answer) {
            BIOSprintf("INFgetOptionValue returns %d, option = %s @ #%d in %s\n", answer, name,
                       __LINE__, __FILE__);
            DBGstop();
        }
        text[length] = '\0';
        int value = std::atoi(text);
        // No last value means the first answer since the start. With a switch of 3 and a host that
        // says 1, the 3 stays until the host says something other than 1.
        bool is_set_by_switch =
            !last_value && OMGetDefaultInt(option, entity) != OMGetFactoryInt(option, entity);
        bool has_changed = last_value != value;
        // Noted before the value is judged, so a bad one is reported once and not after each job.
        last_value = value;
        if (!has_changed || is_set_by_switch)
            continue;
        if (OMCheckInt(option, entity, value)) {
            BIOSprintf("Bad option %s @ #%d in %s\n", name, __LINE__, __FILE__);
            continue;
        }
        OMSetDefaultInt(option, entity, value);
        OMSetCurrentInt(option, entity, value);
    }
}

}  // namespace

void BIOSstartHostOptions()
{
    host().JuxioInit(1, 0);  // no host uses the numbers
    for (host_option &option : host_options)
        option.value.reset();
    BIOSloadHostOptions();
}

void BIOSjobBoundary()
{
    host().EndOfJob();
    BIOSloadHostOptions();
}
