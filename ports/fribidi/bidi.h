// bidi.h: right-to-left text, ordered and joined by FriBidi.
#pragma once

#include <cstddef>
#include <span>

// Puts the letters into the order in which they stand on a line, and replaces Arabic letters by
// their joined forms. Returns how many there are then; never more. Letters after the first 128 are
// lost.
std::size_t bidi_arrange(std::span<char32_t> letters);
