#include "common/network/web_services/metadata.h"

#include <algorithm>

#include "common/network/http/http_reply.h"
#include "common/network/log/net_log.h"
#include "kits/kernel/guards.h"

namespace {

constexpr char mex_namespace[] = "http://schemas.xmlsoap.org/ws/2004/09/mex";
constexpr char pnpx_namespace[] = "http://schemas.microsoft.com/windows/pnpx/2005/10";
constexpr char host_relationship[] = "http://schemas.xmlsoap.org/ws/2006/02/devprof/host";

struct {
    tx_mutex lock{.name = "web device", .inherit = true};
    web_device_description description;
} device;

void write_section(xml_writer &out, const char *kind, const std::function<void()> &write_content)
{
    std::string dialect = std::string{wsdp_namespace} + '/' + kind;
    out.element("wsx:MetadataSection", {{"Dialect", dialect}},
                [&] { out.element(std::string{"wsdp:"} + kind, write_content); });
}

void write_device(xml_writer &out, const web_device_description &about)
{
    out.element("wsdp:FriendlyName", about.friendly_name);
    out.element("wsdp:FirmwareVersion", about.firmware_version);
    out.element("wsdp:SerialNumber", about.serial_number);
}

// The web site under the name by which this client has reached the printer.
std::string presentation_url(http_request_t http)
{
    http_authority authority;
    if (http_resource_get_authority(http, &authority) != 0)
        return {};
    std::string url = std::string{"http://"} + authority.host + ':' +
                      std::to_string(authority.forwarded(http_port)) + '/';
    LOG_LINE(net_log_wsd, LOG_DEBUG, "PresentationURL: '%s'\n", url.c_str());
    return url;
}

const char *device_category()
{
    auto has = [](std::string_view device_type) {
        return std::ranges::any_of(web_services_all(), [=](const web_service *service) {
            return device_type == service->device_type;
        });
    };
    bool prints = has("PrintDeviceType"), scans = has("ScanDeviceType");
    return prints && scans ? "Printers MFP Scanners" : prints ? "Printers" : "Scanners";
}

void write_model(xml_writer &out, const web_device_description &about, http_request_t http)
{
    out.element("wsdp:Manufacturer", about.manufacturer);
    out.element("wsdp:ManufacturerUrl", about.manufacturer_url);
    out.element("wsdp:ModelName", about.model_name);
    out.element("wsdp:ModelNumber", about.model_number);
    out.element("wsdp:ModelUrl", about.model_url);
    out.element("wsdp:PresentationUrl", presentation_url(http));
    if (!web_services_all().empty())
        out.element("pnpx:DeviceCategory", device_category());
}

void write_service(xml_writer &out, const web_service &service, const std::string &origin,
                   const std::string &hardware_id)
{
    std::string type = std::string{service.prefix} + ':' + service.type;
    out.element("wsdp:Hosted", {namespace_declaration{&service}}, [&] {
        out.element("wsa:EndpointReference",
                    [&] { out.element("wsa:Address", origin + service.path); });
        out.element("wsdp:Types", type);
        out.element("wsdp:ServiceId", service.id);
        out.element("pnpx:HardwareId", hardware_id);
        out.element("pnpx:CompatibleId", std::string{service.name_space} + '/' + service.type);
    });
}

void write_relationship(xml_writer &out, const web_device_description &about,
                        const web_service *asked, http_request_t http)
{
    std::string origin = http_own_origin(http);
    std::string dialect = std::string{wsdp_namespace} + "/Relationship";
    out.element("wsx:MetadataSection", {{"Dialect", dialect}}, [&] {
        out.element("wsdp:Relationship", {{"Type", host_relationship}}, [&] {
            out.element("wsdp:Host", [&] {
                out.element("wsa:EndpointReference",
                            [&] { out.element("wsa:Address", "urn:uuid:" + about.uuid); });
                out.add_markup(metadata_types_markup("wsdp:Types"));
                out.element("wsdp:ServiceId", "urn:uuid:" + about.uuid);
            });
            for (const web_service *service : web_services_all()) {
                if (!asked || asked == service)
                    write_service(out, *service, origin, about.hardware_id);
            }
        });
    });
}

void write_wsdl(xml_writer &out, const web_service &service)
{
    out.element(
        "wsx:MetadataSection",
        {{"Dialect", "http://schemas.xmlsoap.org/wsdl/"}, {"Identifier", service.name_space}},
        [&] { out.element("wsx:Location", std::string{service.name_space} + '/' + service.wsdl); });
}

}  // namespace

void metadata_set_description(const web_device_description &description)
{
    mutex_guard guard{device.lock};
    device.description = description;
}

web_device_description metadata_get_description()
{
    mutex_guard guard{device.lock};
    return device.description;
}

std::string metadata_types_markup(const std::string &element)
{
    std::string declarations = std::string{" xmlns:wsdp=\""} + wsdp_namespace + '"';
    std::string types = "wsdp:Device";
    for (const web_service *service : web_services_all()) {
        std::string prefix = service->prefix;
        declarations += " xmlns:" + prefix + "=\"" + service->name_space + '"';
        types += ' ' + prefix + ':' + service->device_type;
    }
    return '<' + element + declarations + '>' + types + "</" + element + '>';
}

soap_result metadata_get(const web_service *service, service_call &call)
{
    web_device_description about = metadata_get_description();
    xml_writer &out = call.answer;
    out.element("wsx:Metadata",
                {{"xmlns:wsx", mex_namespace},
                 {"xmlns:wsdp", wsdp_namespace},
                 {"xmlns:pnpx", pnpx_namespace}},
                [&] {
                    if (service && service->wsdl) {
                        write_wsdl(out, *service);
                    } else if (!service) {
                        write_section(out, "ThisDevice", [&] { write_device(out, about); });
                        write_section(out, "ThisModel",
                                      [&] { write_model(out, about, call.http); });
                    }
                    write_relationship(out, about, service, call.http);
                });
    return {};
}
