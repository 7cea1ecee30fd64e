// web_device.h: the device that offers the web services. Computers find it on the LAN
// (WS-Discovery), and read what it is and where its services are (WS-Transfer,
// WS-MetadataExchange).
#pragma once

#include <cstdint>
#include <string>

#include "common/network/sockets/host_identity.h"

constexpr std::uint16_t web_services_port = 4499;

struct web_device_description {
    std::string uuid;  // without "urn:uuid:"
    std::string friendly_name, firmware_version, serial_number;
    std::string manufacturer, manufacturer_url, model_name, model_number, model_url;
    std::string hardware_id;             // for Plug and Play: "VEN_1a2b&DEV_00c4"
    std::uint32_t instance_id = 0;       // higher with each call of describe()
    std::uint32_t metadata_version = 0;  // higher when has_changed() has said so
};

// Functions of the module that owns the device. They run in the thread "netApp".
struct web_device_owner {
    bool (*is_enabled)();
    // Describes the device under these names and addresses, for a new Hello, or for the first guest
    // of the printer's own network. More addresses may follow.
    web_device_description (*describe)(const host_identity &self);
    // Called when all addresses should have come. Returns whether clients have to read the
    // description again: then the device says Hello anew.
    bool (*has_changed)(const host_identity &self);
};

// Starts discovery. To be called during start-up.
void web_device_init(const web_device_owner &owner);
// Has is_enabled() read again. Never waits.
void web_device_update();
