// update_server.h: the user's own HTTPS server, which offers firmware as a JSON file:
//
//     {"version": "3.2.5.0", "url": "firmware.bin", "sha256": "9f86d081…"}
//
// The URL may be relative to that file. Images are described in docs/acl.md. The servers must show
// a certificate for their name that this computer trusts, or the public key that was set.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

#include "common/base/memory/memory.h"

struct update_offer {
    std::string version;
    std::string url;  // absolute
    std::array<std::uint8_t, 32> sha256;
};

struct update_image {
    mem_owner<char> bytes;
    std::size_t size = 0;  // 0: it didn't arrive whole, or isn't what was offered
};

// Both wait for the server. Without a complete offer, the first one gives nothing.
std::optional<update_offer> update_server_get_offer();
update_image update_server_get_image(const update_offer &offer);

// Loads the settings, and registers the command "httpc".
void update_server_init();
