/*
 * Copies up to 128 letters into FriBidi's own type, lets it reorder and join them, and writes the
 * result back over the caller's letters.
 */
#include "ports/fribidi/bidi.h"

#include <algorithm>
#include <array>
#include <fribidi/fribidi.h>

std::size_t bidi_arrange(std::span<char32_t> letters)
{
    constexpr std::size_t longest = 128;
    std::array<FriBidiChar, longest> logical, visual;
    auto length = static_cast<FriBidiStrIndex>(std::min(letters.size(), longest));
    std::copy_n(letters.begin(), length, logical.begin());
    FriBidiParType direction = FRIBIDI_PAR_ON;
    // On failure the letters stay as they were, and those beyond 128 still count.
    if (!fribidi_log2vis(logical.data(), length, &direction, visual.data(), nullptr, nullptr,
                         nullptr))
        return letters.size();
    // A ligature leaves an invisible mark in the place of its second letter.
    length = fribidi_remove_bidi_marks(visual.data(), length, nullptr, nullptr, nullptr);
    std::copy_n(visual.begin(), length, letters.begin());
    return length;
}
