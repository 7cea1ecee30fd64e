// color_object.h: shared tables of the colour conversion, and access to colour data in memory.
#pragma once

#include <cstddef>
#include <cstdint>

struct PMspace;

enum csLanguage { CS_NONE, CS_PCL, CS_PCLXL, CS_PS, CS_XPS, CS_IMG, CS_DL, CS_LANGUAGES };

constexpr int cseMaxMemCat = 51;  // above all values of blockID

// A cleared object with one reference. Without memory it calls what csSetMemErrorProc() has set for
// the language, a csLanguage, and returns null. `blockID` says what the object is for (1 to 50),
// and is only checked.
void *csAlloc(PMspace *space, std::size_t size, int language, int blockID);

// `value` is the holder's pointer to the object. The last holder's pointer becomes null.
void CCM_RefCountAdd(void **value);
void CCM_RefCountRemove(void **value);

// Sets the callback that gets the size of a failed csAlloc().
void csSetMemErrorProc(void (*callback)(std::size_t size), int language);

// Colour data that is read piece by piece.
struct rmAccess {
    // Returns 0, or -16 when the data doesn't reach that far or a pointer is null.
    int (*read)(rmAccess *access, std::size_t count, std::size_t offset, void *destination);
    const std::uint8_t *buffer;
    std::size_t size;
    bool open;
};

// Opens the access to data in memory, which isn't copied.
void csInitBufferAccess(rmAccess *access, std::size_t size, const void *buffer);
