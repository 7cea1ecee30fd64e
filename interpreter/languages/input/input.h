// input.h: the byte reader that PCL 5, HP-GL/2 and PCL XL share.
//
// It reads the node's channel in place, block by block. The last bytes of earlier blocks are kept,
// so that they can be pushed back and stay in the channel for the next language.
//
// A result of 0 to 255 is a byte. A negative one is a node event (events.h), such as NODE_INPUT_EOJ
// or NODE_INPUT_TIMEOUT. Once the input has ended, every further read gives the same event. Only an
// event that comes while the channel is offline is given once; it ends the job, but not its data.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

struct STnode;

constexpr int PCL_MAX_UNGET = 16;  // so many bytes can be pushed back in a row

// The bytes in hand. Only the functions of this header touch it.
struct pclInputWindow {
    const std::uint8_t *start, *cursor, *end;
};

extern pclInputWindow pclWindow;

// Around each job. The end tells the channel how many bytes were used.
void pclInitiateInput(STnode *node, std::uint32_t timeoutMs);
void pclTerminateInput();

// Makes sure that a byte is in hand: 0, or the event that ended the input.
int pclFillWindow();

inline int pclInput()
{
    if (pclWindow.cursor == pclWindow.end)
        if (int event = pclFillWindow())
            return event;
    return *pclWindow.cursor++;
}

// Pushes back the last byte. A read that gave an event has taken none.
void pclUngetChar();

// Takes up to `count` of the bytes in hand, without reading the channel. They stay valid until the
// next read.
std::span<const std::uint8_t> pclInputTake(std::size_t count);

// Bytes taken in this job, or from the diverted input. For diagnostics.
std::int32_t pclInputPosition();

// Drop everything before the next universal exit language, which stays in the input. Return 'X', or
// the event that ended the input. The flush first goes back to the default time-out.
int pclSkipToUEL();
int pclFlushToUEL();

// Gives the next block and returns 0, or returns the event that ends the input. It may read the
// channel through this header. The block must stay valid until the next call.
using pclBlockSource = int (*)(std::span<const std::uint8_t> &block);

// Until HPPopInputBuffer(), bytes come from memory (then NODE_INPUT_EOJ) or from the source.
// Diversions don't nest, and end before the job does.
void HPPushInputBuffer(std::span<const std::uint8_t> data);
void HPPushInputSource(pclBlockSource source);
void HPPopInputBuffer();
