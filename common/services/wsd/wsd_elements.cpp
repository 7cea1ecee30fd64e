#include "common/services/wsd/wsd_elements.h"

#include <algorithm>

// Some clients write the attribute without the service's prefix.
bool wsd_must_honor(const xml_element_t &element)
{
    return std::ranges::any_of(element.attributes, [](const xml_element_t::item &each) {
        return each.local == "MustHonor" && (each.value == "true" || each.value == "1");
    });
}

soap_result wsd_write_elements(service_call &call, const web_service &service, const char *list,
                               std::span<const wsd_element> table, const wsd_job &job)
{
    soap_result result;
    xml_writer &out = call.answer;
    const xml_element_t *requested = call.request.child({service.name_space, "RequestedElements"});
    out.element(list, [&] {
        for (std::size_t i = 0; requested && i < requested->children.size(); ++i) {
            const xml_element_t &name = *requested->children[i];
            xml_name wanted = name.resolve(name.text);  // the client has prefixes of its own
            auto row = std::ranges::find_if(table, [&](const wsd_element &each) {
                return wanted == xml_name{service.name_space, each.name};
            });
            if (row == table.end()) {
                result = {&soap_action_not_supported, name.text};
                return;
            }
            std::string prefix = std::string{service.prefix} + ':';
            std::string own_name = prefix + std::string{row->name};
            out.element(prefix + "ElementData", {{"Name", own_name}, {"Valid", "true"}},
                        [&] { out.element(own_name, [&] { row->write(out, job); }); });
        }
    });
    return result;
}
