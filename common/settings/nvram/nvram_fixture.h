// nvram_fixture.h: what tests of stored settings share.
#pragma once

#include <cstring>
#include <string>

#include "testing/power_test.h"
#include "testing/settings_store.h"

// What a block's owner was told, and how it answers.
struct owner {
    int answer = NVRAM_WRITE_LOCATION;
    std::string content;  // what it puts into the location, if anything
    nvram_init_type_t init_type = NVRAM_RESET_6;
    std::uint32_t version = 0;
    std::string location;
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

inline int add(owner &block, const char *label, std::uint32_t version, std::uint32_t size,
               decltype(nvram_register_var) &add_var = nvram_register_var)
{
    return add_var(&block.handle, label, version, size, call_owner,
                   reinterpret_cast<std::uintptr_t>(&block));
}
