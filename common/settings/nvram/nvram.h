// nvram.h: non-volatile settings. Each module keeps its own in a variable block, which has a label
// of four characters, a version and a size.
//
// At every start a block holds what it held before a change or after it, wherever the power failed,
// and what is damaged comes back as defaults. How that is done: see record_log.h. Any thread may
// call; the write thread in nvram.cpp writes a change as soon as nothing more urgent runs.
#pragma once

#include <cstdint>

// Why a block's owner is called.
enum nvram_init_type_t : std::uint8_t {
    NVRAM_NEW,              // nothing is stored under the label
    NVRAM_BAD,              // a block of this version but another size is stored
    NVRAM_VERSION_CHANGED,  // a block of another version is stored
    NVRAM_OK,               // the stored block is there
    NVRAM_RESET_4,  // the settings go back to their defaults; owners treat all three kinds alike
    NVRAM_RESET_5,
    NVRAM_RESET_6,
};

// What an owner answers. After anything else nothing is stored, and a registration fails.
constexpr int NVRAM_WRITE_IF_CHANGED = 0;  // store the location, if it isn't as it was
constexpr int NVRAM_WRITE_LOCATION = 165;  // store the location: it has the block's new content

// Called once at the registration, and again whenever settings are reset. The location has room for
// the block, and for the stored one when that is longer. It holds what is stored: with NVRAM_NEW
// and NVRAM_BAD zeros, with NVRAM_VERSION_CHANGED a block of the given version. For every type but
// NVRAM_OK the owner loads its defaults, or keeps what a reset must not clear.
using nvram_init_fn = int (*)(nvram_init_type_t init_type, std::uint32_t version, void *location,
                              std::uint32_t location_size, std::uintptr_t user_data);

struct nvram_handle_t;

// Registers a block and calls `init` before it returns. Returns 0 and the handle for later changes,
// or -1 and null when `init` refuses or the block can't be stored: what the owner has then holds
// for this run only. A label may be registered once; it is copied.
int nvram_register_var(nvram_handle_t **handle, const char *label, std::uint32_t version,
                       std::uint32_t size, nvram_init_fn init, std::uintptr_t user_data);
// The same for a small block that must outlive the loss of the flash's content: the EEPROM keeps
// it. There are some 900 bytes for all of these.
int nvram_register_eeprom_var(nvram_handle_t **handle, const char *label, std::uint32_t version,
                              std::uint32_t size, nvram_init_fn init, std::uintptr_t user_data);

// Queues a write of the whole block from `data`, which is copied. Returns -1 when memory is short.
int nvram_set_var(nvram_handle_t *handle, const void *data);
// Writes the queued changes to the flash, not those to the EEPROM, in the caller's thread. For a
// value that must be stored before it is shown: the write thread has a low priority, and may not
// run for seconds.
void nvram_flush();

// Forgets a stored block that no module has registered. Returns 0, or -1 when there is none with
// this label or memory is short.
int nvram_delete_var(const char *label);

// Call the owners of all registered blocks with a reset type.
void nvram_reset_all(nvram_init_type_t reset_type);
// All but "PLAT", which identifies the machine.
void nvram_reset_all_except_platform(nvram_init_type_t reset_type);

// Adds a line to the flash's log of what was done to the machine. Returns its length, or -1 when it
// is empty or memory is short. Lines of 103 characters and more aren't kept.
int nvram_backup_log_printf(const char *format, ...);

// --- start and end

// Returns 0 when settings can be kept. Otherwise the printer runs on defaults, and most of its
// services stay off.
int nvram_init();
// Returns when all changes are written, or couldn't be. The settings can still be used afterwards.
void nvram_shutdown();
