// omni.h: a bounded chain of equal buffers, from which a reader may read again what it hasn't
// consumed. The file channel reads through it; the host's data has buffers of its own
// (host_buffers.h).
#pragma once

#include <cstdint>

struct Omnibus;

// Reads up to `size` bytes into `buffer`: the count, 0 at the end, negative on a failure.
using omniFill = std::int32_t (*)(void *context, std::uint8_t *buffer, std::int32_t size);

constexpr std::int32_t OMNI_NO_MEMORY = -1;
constexpr std::int32_t OMNI_QUOTA = -2;  // consume first
constexpr std::int32_t OMNI_FAILED = -3;

Omnibus *io_omniCreate(std::int32_t maxBuffers, std::int32_t szBuffers);  // null: no memory
void io_omniDestroy(Omnibus *omni);

// The next bytes, which stay at `*data` until they are consumed: their count, 0 at the end, or one
// of the codes above. `fill` is called only when all that was received is read.
std::int32_t io_omniRead(Omnibus *omni, omniFill fill, void *context, const std::uint8_t **data);
void io_omniConsume(Omnibus *omni, std::int32_t count);
void io_omniReset(Omnibus *omni);  // what isn't consumed is delivered again

bool io_omniHasBuffers(const Omnibus *omni);
std::int32_t io_omniNumBuffers(const Omnibus *omni);
void io_omniPrint(const Omnibus *omni, const char *label);
