#include "interpreter/fonts/resident/resident_fonts.h"

#include "interpreter/fonts/symbol_sets/symbol_sets.h"

namespace {

#include "catalogue.inc"

}  // namespace

constexpr std::span<const FRSresidentFont> FRSresidentFonts = resident_fonts;
constexpr std::span<const FRSresidentFont> FRSsearchFonts = search_fonts;
