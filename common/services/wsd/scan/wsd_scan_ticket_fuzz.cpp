// Whatever a client posts, what comes back of it is well-formed, and its ticket ends up with
// supported values that a client would read as they are.
#include <cstdlib>

#include "common/network/web_services/soap.h"
#include "common/services/wsd/scan/wsd_scan_image.h"

namespace {

xml_tree read_again(const std::string &markup)
{
    xml_tree tree = parseXmlBuffer(markup);
    if (!tree)
        std::abort();
    return tree;
}

void check_ticket(const xml_element_t *element)
{
    wsd_scan_ticket requested = wsd_scan_read_ticket(element), valid = requested;
    wsd_scan_validate_scan_ticket(valid);
    get_image_params(valid);  // must not overflow
    xml_writer out;
    out.element("wscn:ScanTicket", {{"xmlns:wscn", wsd_scan_namespace}}, [&] {
        wsd_scan_write_ticket(out, valid);
        wsd_scan_set_doc_final_parameters(out, requested, valid);
    });
    wsd_scan_ticket read = wsd_scan_read_ticket(read_again(out.text()).get());
    for (std::size_t i = 0; i < valid.values.size(); ++i) {
        auto which = static_cast<wsd_scan_element>(i);
        const wsd_scan_ticket::value_t &value = valid.at(which);
        if (value.is_given && !wsd_scan_get_choice(which).allows(value.value))
            std::abort();
        if (read.at(which).is_given && read[which] != value.value)
            std::abort();
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    std::vector<char> exact(data, data + size);  // for the address sanitizer
    std::optional<soap_message> message = soap_read({exact.data(), exact.size()});
    if (!message || !message->body)
        return 0;
    if (read_again(soap_copy_markup(*message->body))->local != message->body->local)
        std::abort();
    check_ticket(message->body);
    return 0;
}
