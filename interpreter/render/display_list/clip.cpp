/*
 * Makes clips and narrows each to what it shares with the clip around it. A clip starts as a box,
 * with or without a block of zeroed mask words; DLClipIntersect() later cuts box and mask and
 * links the clip to the enclosing one. A clip without a mask of its own borrows the enclosing
 * clip's words, and a reference to that clip keeps them alive.
 */
#include "interpreter/render/display_list/clip.h"

#include <cstring>

#include "interpreter/runtime/memory/block_allocator.h"

namespace {

int mask_words(const DLbox &box)
{
    return (box.xMax >> 5) - (box.xMin >> 5) + 1;
}

// The word of a clip's mask that holds pixel (x, y).
std::uint32_t *mask_word(const DLclip &clip, int x, int y)
{
    return clip.maskRow(y) + ((x - clip.maskLeft()) >> 5);
}

// Rewrites the clip's mask in place, for a box within its own.
void cut_own_mask(DLclip &clip, const DLclip &prev, const DLbox &box)
{
    int words = mask_words(box);
    std::uint32_t *to = clip.mask;
    // Packs the rows towards the start of the block. When words 1 and 2 of 3 are kept, row 1 moves
    // from words 4 and 5 to words 2 and 3, so no row is overwritten before it is read.
    for (int y = box.yMin; y <= box.yMax; ++y, to += words) {
        std::memmove(to, mask_word(clip, box.xMin, y), words * sizeof *to);
        if (!prev.mask)
            continue;
        const std::uint32_t *outer = mask_word(prev, box.xMin, y);
        for (int i = 0; i < words; ++i)
            to[i] &= outer[i];
    }
    // Set only after the loop, because mask_word() finds the old rows by the old width.
    clip.widthBytes = words * sizeof *to;
    if (void *shrunk = bitfieldRealloc(clip.mask, box.height() * clip.widthBytes))
        clip.mask = static_cast<std::uint32_t *>(shrunk);
}

}  // namespace

DLclip::~DLclip()
{
    if (!maskOwner)
        DLAllocatorFree(mask);
}

RefPtr<DLclip> DLClipCreate(PMspace *space, const DLbox &box)
{
    auto clip = DLConstruct<DLclip>(DLAllocatorAlloc(space, sizeof(DLclip), DLALLOC_LIST));
    if (clip)
        clip->box = box;
    return clip;
}

RefPtr<DLclip> DLClipCreateMasked(PMspace *space, const DLbox &box)
{
    RefPtr<DLclip> clip = DLClipCreate(space, box);
    if (!clip || box.empty())
        return clip;
    clip->widthBytes = mask_words(box) * sizeof *clip->mask;
    std::size_t size = static_cast<std::size_t>(box.height()) * clip->widthBytes;
    clip->mask = static_cast<std::uint32_t *>(DLAllocatorAlloc(space, size, DLALLOC_LIST));
    if (!clip->mask)
        return nullptr;
    std::memset(clip->mask, 0, size);
    return clip;
}

void DLClipIntersect(DLclip *clip, DLclip *prev)
{
    DBGassert(prev != clip);
    if (!prev || clip->prev)
        return;
    DLbox box = clip->box & prev->box;
    if (box.empty()) {
        DLAllocatorFree(std::exchange(clip->mask, nullptr));
        box = DLbox::ofSize(0, 0, 0, 0);
    } else if (clip->mask) {
        cut_own_mask(*clip, *prev, box);
    } else if (prev->mask) {
        // Points at the word that holds the new left edge, so that maskLeft() still names column
        // 0. The outer width stays the step from row to row.
        clip->mask = mask_word(*prev, box.xMin, box.yMin);
        clip->widthBytes = prev->widthBytes;
        clip->maskOwner = RefShare(prev);
    }
    clip->box = box;
    clip->prev = RefShare(prev);
}
