/*
 * Buffers input in a singly linked chain of equal blocks and keeps three places in it: how far the
 * reader has consumed, how far data was delivered, and how far it was received. A read first hands
 * out what was received but has to be delivered again, and only then calls the fill function, for
 * the rest of the last buffer or for a new one. Consuming moves the first place forward and frees
 * the buffers it leaves behind, while a reset moves the delivered place back to it. Bytes are
 * never moved, so one read gives data of one buffer only.
 */
#include "interpreter/runtime/channels/omni.h"

#include <cstdio>

#include "interpreter/runtime/channels/trace.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/memory/block_allocator.h"

namespace {

// A buffer, with its data right behind it.
struct omni_buffer {
    omni_buffer *next;
    std::uint8_t *data;
};

// A place in the chain. Behind the last byte of a buffer it is noted as the start of the next one,
// if there is one.
struct OmniPtr {
    omni_buffer *pNode;
    std::int32_t offset;
};

}  // namespace

// Either there are no buffers and all places are null, or consumed <= delivered <= received.
struct Omnibus {
    std::int32_t maxBuffers;
    std::int32_t szBuffers;
    omni_buffer *first;
    OmniPtr consumed;
    OmniPtr delivered;
    OmniPtr received;  // in the last buffer
    // Buffers in the chain; 0 goes together with a null `first` and null places.
    std::int32_t count;
};

namespace {

// Whether `a` is at or before `b`. The links only lead forward, so the walk from `a` meets the
// buffer of `b` or runs off the end: with `a` in buffer 1 and `b` in buffer 0 it ends at null,
// which gives false. Two null places compare as equal.
bool io_omniPtrLe(const OmniPtr &a, const OmniPtr &b)
{
    if (a.pNode == b.pNode)
        return a.offset <= b.offset;
    const omni_buffer *node = a.pNode;
    while (node && node != b.pNode)
        node = node->next;
    return node != nullptr;
}

// Holds before and after each read and consume. The last test matters to append_buffer() and
// remove_last(), which take the buffer of `received` for the end of the chain.
bool io_omniCheckInvariant(const Omnibus *omni)
{
    if (omni->count == 0)
        return !omni->first && !omni->consumed.pNode && !omni->delivered.pNode &&
               !omni->received.pNode;
    return omni->count <= omni->maxBuffers && io_omniPtrLe(omni->consumed, omni->delivered) &&
           io_omniPtrLe(omni->delivered, omni->received) && !omni->received.pNode->next;
}

// Counts from 0 at the first buffer.
std::int32_t number_of(const Omnibus *omni, const omni_buffer *buffer)
{
    std::int32_t number = 0;
    for (const omni_buffer *node = omni->first; node && node != buffer; node = node->next)
        ++number;
    return number;
}

// "CDR:    0[   4]|   1[   2]|   1[   4]": what is consumed, delivered and received, each as the
// number of the buffer and the offset in it, which are cut to fit.
struct positions_text {
    char text[64];

    explicit positions_text(const Omnibus *omni)
    {
        char places[3][16];
        const OmniPtr *pointers[] = {&omni->consumed, &omni->delivered, &omni->received};
        for (int i = 0; i < 3; ++i) {
            // A place takes at most 4 digits, 5 digits and two brackets, 11 characters in all.
            // Three of them with "CDR: " and two bars make 40, which fits `text`.
            if (pointers[i]->pNode)
                std::snprintf(places[i], sizeof places[i], "%4u[%4d]",
                              static_cast<unsigned>(number_of(omni, pointers[i]->pNode)) % 10000,
                              pointers[i]->offset % 100000);
            else
                std::snprintf(places[i], sizeof places[i], "<null>");
        }
        std::snprintf(text, sizeof text, "CDR: %s|%s|%s", places[0], places[1], places[2]);
    }
};

void trace(const Omnibus *omni, const char *event)
{
    if (DBGmask(DBGIO) & IO_TRACE_OMNI)
        BIOSprintf("IO(Omni): Omni: %p, Buffers (%2u of %2u): %s, %s\n",
                   static_cast<const void *>(omni), static_cast<unsigned>(omni->count),
                   static_cast<unsigned>(omni->maxBuffers), positions_text(omni).text, event);
}

void trace_count(const Omnibus *omni, const char *event, std::int32_t count)
{
    char text[48];
    std::snprintf(text, sizeof text, "%s: %d", event, count);
    trace(omni, text);
}

// The chain must not be empty. Places that stood in this buffer must have been moved before, or be
// set right after, as free_all() does.
void free_first(Omnibus *omni)
{
    omni_buffer *first = omni->first;
    omni->first = first->next;
    bitfieldFree(first);
    --omni->count;
}

// Also clears the places, since an empty chain must not keep pointers into freed buffers.
void free_all(Omnibus *omni)
{
    while (omni->first)
        free_first(omni);
    omni->consumed = omni->delivered = omni->received = {};
}

// Called only while `delivered` is before `received`. It gives the rest of one buffer per call:
// with buffers of 4 bytes, `delivered` at 0[1] and `received` at 1[2], the first call gives 3
// bytes and the second 2.
std::int32_t deliver_rest(Omnibus *omni, const std::uint8_t **data)
{
    OmniPtr &from = omni->delivered;
    bool is_last = from.pNode == omni->received.pNode;
    std::int32_t end = is_last ? omni->received.offset : omni->szBuffers;
    std::int32_t count = end - from.offset;
    *data = from.pNode->data + from.offset;
    // Behind a full buffer the place must move to the start of the next one. If it stayed at the
    // end, the next call would count 0 bytes, which a reader takes for the end of the input.
    if (is_last)
        from.offset = end;
    else
        from = {from.pNode->next, 0};
    trace_count(omni, "Read, found undelivered", count);
    return count;
}

// Reads into what is free of the last buffer.
std::int32_t fill_last(Omnibus *omni, omniFill fill, void *context, const std::uint8_t **data)
{
    OmniPtr &to = omni->received;
    *data = to.pNode->data + to.offset;
    std::int32_t count = fill(context, to.pNode->data + to.offset, omni->szBuffers - to.offset);
    // Every negative answer becomes OMNI_FAILED, so a code of the fill function can't be mistaken
    // for OMNI_QUOTA or OMNI_NO_MEMORY. The places stay as they were.
    if (count < 0)
        return OMNI_FAILED;
    to.offset += count;
    // The new bytes go straight to the caller, so they count as delivered too.
    omni->delivered = to;
    return count;
}

bool append_buffer(Omnibus *omni)
{
    // One allocation holds the header and the data, so one free releases both.
    auto *buffer =
        static_cast<omni_buffer *>(bitfieldMalloc(sizeof(omni_buffer) + omni->szBuffers));
    DBGprint(DBGIO, IO_TRACE_OMNI, "IO(Omni): Omni: %p, Allocated new buffer%s\n",
             static_cast<void *>(omni), buffer ? "" : ": FAILED!");
    if (!buffer)
        return false;
    *buffer = {nullptr, reinterpret_cast<std::uint8_t *>(buffer + 1)};
    if (omni->first)
        omni->received.pNode->next = buffer;
    else
        omni->first = buffer;
    ++omni->count;
    omni->delivered = omni->received = {buffer, 0};
    // The first buffer of a chain also gives `consumed` its place; later ones must leave it where
    // unconsumed data begins.
    if (omni->count == 1)
        omni->consumed = omni->received;
    return true;
}

// Takes back the last buffer, into which nothing could be read.
void remove_last(Omnibus *omni, const OmniPtr &previous_end)
{
    // The only buffer had no predecessor, so `previous_end` is null and the chain goes back to its
    // empty state. Otherwise the places return to the end of the full buffer before it.
    if (omni->count == 1) {
        free_all(omni);
    } else {
        bitfieldFree(omni->received.pNode);
        --omni->count;
        previous_end.pNode->next = nullptr;
        omni->delivered = omni->received = previous_end;
    }
    DBGprint(DBGIO, IO_TRACE_OMNI, "IO(Omni): Omni: %p, Freed buffer\n", static_cast<void *>(omni));
}

// Room in the last buffer is used up before a new one is added, so the quota matters only when
// that buffer is full. With 2 buffers of 4 bytes, 8 unconsumed bytes give OMNI_QUOTA; consuming 4
// frees a buffer and lets the next read go on.
std::int32_t read_new(Omnibus *omni, omniFill fill, void *context, const std::uint8_t **data)
{
    if (omni->count && omni->received.offset < omni->szBuffers)
        return fill_last(omni, fill, context, data);
    if (omni->count == omni->maxBuffers)
        return OMNI_QUOTA;
    OmniPtr previous_end = omni->received;
    if (!append_buffer(omni))
        return OMNI_NO_MEMORY;
    std::int32_t count = fill_last(omni, fill, context, data);
    // At the end of the input or on a failure the new buffer goes again, so that it doesn't count
    // against the quota. `*data` is then of no use; it has a meaning only with a positive count.
    if (count <= 0)
        remove_last(omni, previous_end);
    return count;
}

void trace_read(const Omnibus *omni, std::int32_t result)
{
    const char *failure = result == OMNI_QUOTA       ? "quota exceeded"
                          : result == OMNI_NO_MEMORY ? "error creating buffer"
                          : result == OMNI_FAILED    ? "input error"
                                                     : nullptr;
    if (failure)
        DBGprint(DBGIO, IO_TRACE_OMNI, "IO(Omni): Omni: %p, Tried to read new, %s\n",
                 static_cast<const void *>(omni), failure);
    else
        trace_count(omni, "Read new", result);
}

}  // namespace

// Sets only the limits, so the empty chain with null places has to come from bitfieldNew().
Omnibus *io_omniCreate(std::int32_t maxBuffers, std::int32_t szBuffers)
{
    DBGassert(maxBuffers > 0);
    DBGassert(szBuffers > 0);
    Omnibus *omni = bitfieldNew<Omnibus>();
    if (omni) {
        omni->maxBuffers = maxBuffers;
        omni->szBuffers = szBuffers;
    }
    return omni;
}

// Data that reads have handed out lies in these buffers and ends with them.
void io_omniDestroy(Omnibus *omni)
{
    free_all(omni);
    bitfieldFree(omni);
}

std::int32_t io_omniRead(Omnibus *omni, omniFill fill, void *context, const std::uint8_t **data)
{
    DBGassert(io_omniCheckInvariant(omni));
    // True when `delivered` is before `received`, which happens after a reset or while redelivery
    // is under way.
    if (omni->count && !io_omniPtrLe(omni->received, omni->delivered))
        return deliver_rest(omni, data);
    std::int32_t result = read_new(omni, fill, context, data);
    trace_read(omni, result);
    DBGassert(io_omniCheckInvariant(omni));
    return result;
}

void io_omniConsume(Omnibus *omni, std::int32_t count)
{
    DBGassert(io_omniCheckInvariant(omni));
    DBGassert(omni->count || count == 0);
    OmniPtr &at = omni->consumed;
    at.offset += count;
    // Carries the offset over into later buffers. With buffers of 4 bytes, consuming 6 from 0[3]
    // gives offset 9, then 5 in the next buffer and 1 in the one after, and frees two. The last
    // buffer is kept even at a full offset, so that the place can be compared with `received`
    // below.
    while (omni->count && at.offset >= omni->szBuffers && at.pNode->next) {
        // Must come before the free, because the link is read from the buffer that goes.
        at = {at.pNode->next, at.offset - omni->szBuffers};
        free_first(omni);
    }
    DBGassert(!omni->count || io_omniPtrLe(omni->consumed, omni->received));
    // When all is consumed the whole chain goes, and the next read starts with a new buffer.
    // Otherwise `delivered` may still name a buffer freed above; the walk from `consumed` doesn't
    // meet it, so the place is moved up.
    if (omni->count && io_omniPtrLe(omni->received, omni->consumed))
        free_all(omni);
    else if (omni->count && !io_omniPtrLe(omni->consumed, omni->delivered))
        omni->delivered = omni->consumed;  // consumed right after a reset
    trace(omni, "Consume");
    DBGassert(io_omniCheckInvariant(omni));
}

// Frees and reads nothing. Later reads go through deliver_rest() until they reach `received`
// again; on an empty chain both places are null.
void io_omniReset(Omnibus *omni)
{
    omni->delivered = omni->consumed;
    trace(omni, "Reset");
    DBGassert(io_omniCheckInvariant(omni));
}

bool io_omniHasBuffers(const Omnibus *omni)
{
    return omni->count > 0;
}

std::int32_t io_omniNumBuffers(const Omnibus *omni)
{
    return omni->count;
}

// Prints whatever the trace mask says.
void io_omniPrint(const Omnibus *omni, const char *label)
{
    BIOSprintf("Omnibus %p", static_cast<const void *>(omni));
    if (label)
        BIOSprintf(" (%s)", label);
    BIOSprintf(" #Buf: %u, MaxBuf: %u, BufSize: %u\n", static_cast<unsigned>(omni->count),
               static_cast<unsigned>(omni->maxBuffers), static_cast<unsigned>(omni->szBuffers));
    if (omni->count)
        BIOSprintf("\t%s\n", positions_text(omni).text);
}
