// color_object.h: shared tables of the colour conversion, and access to colour data in memory.
#pragma once

#include <cstddef>
#include <cstdint>

struct PMspace;

enum csLanguage { CS_NONE, CS_PCL, CS_PCLXL, CS_PS, CS_XPS, CS_IMG, CS_DL, CS_LANGUAGES };

constexpr int cseMaxMemCat = 51;  // what an object is for: 1 to 50

// A cleared object with one reference, or null after telling the language.
void *csAlloc(PMspace *space, std::size_t size, int language, int blockID);

// `value` is the holder's pointer to the object. The last holder's pointer becomes null.
void CCM_RefCountAdd(void **value);
void CCM_RefCountRemove(void **value);

// Sets the callback that gets the size of a failed allocation.
void csSetMemErrorProc(void (*callback)(std::size_t size), int language);

// Colour data that is read piece by piece: 0, or -16 when there is nothing to read from or to.
struct rmAccess {
    int (*read)(rmAccess *access, std::size_t count, std::size_t offset, void *destination);
    const std::uint8_t *buffer;
    std::size_t size;
    bool open;
};

void csInitBufferAccess(rmAccess *access, std::size_t size, const void *buffer);
