// metadata.h: what clients read of the device: names, model, and where its services are.
#pragma once

#include "common/network/web_services/web_device.h"
#include "common/network/web_services/web_service.h"

constexpr char wsdp_namespace[] = "http://schemas.xmlsoap.org/ws/2006/02/devprof";

// An XML attribute that declares the prefix of a service's namespace, or the device's own for null.
// It lasts as long as this object.
class namespace_declaration {
public:
    explicit namespace_declaration(const web_service *service)
        : name_{std::string{"xmlns:"} + (service ? service->prefix : "wsdp")},
          uri_{service ? service->name_space : wsdp_namespace}
    {
    }
    operator xml_attribute() const { return {name_, uri_}; }

private:
    std::string name_;
    const char *uri_;
};

// Any thread may call these.
void metadata_set_description(const web_device_description &description);
web_device_description metadata_get_description();

// The device's types in an element of that name, as markup.
std::string metadata_types_markup(const std::string &element);

// Answers Get and GetMetadata. `service` is null for the device itself.
soap_result metadata_get(const web_service *service, service_call &call);
