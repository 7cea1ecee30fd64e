#include "oem/brivan/common/platform/countries.h"

#include <algorithm>
#include <iterator>

#include "common/pages/media/media.h"

namespace {

// The codes are stored, and also choose the language of panel and reports, and the radio channels.
constexpr country countries[] = {
    {7, media_a4},       // other countries with Japan's radio channels
    {11, media_letter},  // Canada
    {14, media_a4},      // China
    {25, media_a4},      // any other country, in English
    {29, media_a4},      // France
    {30, media_a4},      // Germany
    {42, media_a4},      // Israel
    {43, media_a4},      // Italy
    {44, media_a4},      // Japan
    {64, media_a4},      // Norway
    {72, media_a4},      // Portugal
    {74, media_a4},      // Russia
    {77, media_a4},      // other countries with Canada's radio channels
    {82, media_a4},      // Spain
    {85, media_a4},      // Sweden
    {88, media_a4},      // Taiwan
    {91, media_a4},      // Turkey
    {92, media_a4},      // Arabic countries
    {95, media_letter},  // United States
};

}  // namespace

const country *country_find(std::uint8_t code)
{
    auto found = std::ranges::find(countries, code, &country::code);
    return found == std::end(countries) ? nullptr : found;
}
