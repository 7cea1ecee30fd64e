// burn_flash.h: takes a firmware image, checks it, and stores it in the spare half of the flash's
// firmware partition. Nothing runs the stored image. Its layout is in docs/acl.md.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>

#include "common/base/observer/observer.h"

// --- the download

enum class burn_result {
    ok,
    busy,  // with another download, about to restart after one, or short of memory
    not_an_image,
    too_large,
    incomplete,
    damaged,
    flash_failed,
};

// Stores at most the buffer's size, and returns how much; 0 or less when no more will come.
using burn_source = std::function<int(std::span<char> buffer)>;

// Reads one image, and nothing behind it. The flash is touched only when all of it has arrived and
// is sound. After `ok` the printer restarts in a second or more.
burn_result aclburnflash_download(const burn_source &source);

// The size of the largest image that can be stored.
std::uint32_t aclburnflash_get_room();
// Empty when it doesn't begin like an image.
std::string aclburnflash_version_of(std::span<const char> image);
// The version of the stored image; empty when there is none.
std::string aclburnflash_get_stored_version();

// --- following it

enum burn_flash_state : std::uint8_t {
    burn_erasing = 1,
    burn_beginning = 2,
    burn_programming = 3,
    burn_programmed = 4,
    // 5 to 13 are for images of several sections, which this product doesn't have.
    burn_succeeded = 14,
    burn_failed = 15,
    burn_restarting = 16,
    burn_downloading = 17,
    burn_download_failed = 18,
    burn_up_to_date = 19,
    burn_download_refused = 20,
    burn_checking_version = 21,
    burn_invalid_image = 22,
    burn_version_check_failed = 23,
};

constexpr std::uint32_t BURNFLASH_EVENT_ID = 0x4255524E;  // "BURN"

struct ACL_burn_flash_event_Subject_t : Subject_t {
    burn_flash_state state = {};
};

// Observers are called in the thread that reports the state. They may attach before acl_init().
void aclburnflash_attach_observer(Observer_t *observer);
burn_flash_state aclburnflash_get_state(const Subject_t *subject);
void aclburnflash_notify_observers(burn_flash_state state);

void aclburnflash_init();
