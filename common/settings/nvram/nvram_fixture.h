// nvram_fixture.h: what tests of stored settings share.
#pragma once

#include <cstring>
#include <string>

#include "testing/power_fixture.h"
#include "testing/settings_store.h"

// The owner of a block.
struct owner {
    // How it answers.
    int answer = NVRAM_WRITE_LOCATION;
    std::string content;  // what it puts into the location, if anything

    // What it was told last.
    nvram_init_type_t init_type = NVRAM_RESET_6;  // a type that no test causes
    std::uint32_t version = 0;
    std::string location;  // what the location held

    nvram_handle_t *handle = nullptr;
};

inline int call_owner(nvram_init_type_t init_type, std::uint32_t version, void *location,
                      std::uint32_t location_size, std::uintptr_t user_data)
{
    auto &self = *reinterpret_cast<owner *>(user_data);
    self.init_type = init_type;
    self.version = version;
    self.location.assign(static_cast<char *>(location), location_size);
    std::memcpy(location, self.content.data(), self.content.size());
    return self.answer;
}

// Registers the owner's block. Returns what the registration does.
inline int add(owner &block, const char *label, std::uint32_t version, std::uint32_t size,
               decltype(nvram_register_var) &add_var = nvram_register_var)
{
    return add_var(&block.handle, label, version, size, call_owner,
                   reinterpret_cast<std::uintptr_t>(&block));
}
