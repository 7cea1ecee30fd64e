/*
 * Finds a country's usual paper size by its code in a fixed table, where Canada and the United
 * States have letter and the others A4.
 */
#include "oem/brivan/common/platform/countries.h"

#include <algorithm>
#include <iterator>

#include "common/pages/media/media.h"

namespace {

constexpr country countries[] = {
    {country_like_japan, media_a4},
    {country_canada, media_letter},
    {country_china, media_a4},
    {country_other, media_a4},
    {country_france, media_a4},
    {country_germany, media_a4},
    {country_israel, media_a4},
    {country_italy, media_a4},
    {country_japan, media_a4},
    {country_norway, media_a4},
    {country_portugal, media_a4},
    {country_russia, media_a4},
    {country_like_canada, media_a4},
    {country_spain, media_a4},
    {country_sweden, media_a4},
    {country_taiwan, media_a4},
    {country_turkey, media_a4},
    {country_arabic, media_a4},
    {country_united_states, media_letter},
};

}  // namespace

const country *country_find(std::uint8_t code)
{
    // Compares only the code of each row. The result points into the constant table, so it stays
    // valid and nobody frees it.
    auto found = std::ranges::find(countries, code, &country::code);
    return found == std::end(countries) ? nullptr : found;
}
