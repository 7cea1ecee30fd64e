// Font selection: each trait of the request, in the order of importance, narrows a list of
// candidates. The list never becomes empty, and its first font wins.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <optional>

#include "interpreter/fonts/resident/resident_fonts.h"
#include "interpreter/fonts/text/text.h"
#include "interpreter/languages/pcl5/font_selection.h"
#include "interpreter/languages/pcl5/font_trace.h"
#include "interpreter/languages/pcl5/state.h"
#include "interpreter/runtime/debug/dbg.h"

namespace {

// Picks the font that suits a request best, and tells which symbol sets a font can print.
// HPSelectFont links the admitted fonts into one list and runs the steps over it in the order of
// their table, until at most one font is left. A step whose test no font passes removes nothing,
// so an early trait outweighs all later ones and a font is found whenever one was admitted. The
// list runs through the fonts' own next fields, so two lists can't be in use at once.
// HPCharReqMatch, which compares a set's requirements with a font's complement, serves both
// selection and listing.
constexpr int height_slack = 50;  // font units, for the rounding of downloaded heights
constexpr int none = std::numeric_limits<int>::max();  // as a key that never is the least
constexpr int vendor_mask = 0xf000;

// Linked through the fonts themselves.
class candidates {
public:
    // Bitmap and two-byte fonts join only if the caller admits them. Fonts keep the order of
    // PDIfonts(), which settles the choice among those that no step can tell apart.
    candidates(bool include_bitmap, bool include_two_byte)
    {
        // Points to the link to be filled next, at first the head itself, so the first font needs
        // no case of its own. The last link is cleared at the end, since next may still hold a
        // value from an earlier selection.
        FONT **end = &head;
        for (FONT *font : PDIfonts())
            if (HPLiveFont(font->ID) && (font->scalable || include_bitmap) &&
                (!font->twoByte || include_two_byte)) {
                *end = font;
                end = &font->next;
            }
        *end = nullptr;
    }

    const FONT *first() const { return head; }
    bool is_decided() const { return !head || !head->next; }

    const FONT *find(auto test) const
    {
        const FONT *font = head;
        while (font && !test(*font))
            font = font->next;
        return font;
    }

    // The least value of the key.
    auto least(auto key) const
    {
        // Needs a list that isn't empty. HPSelectFont sees to that by running a step only while
        // two or more fonts are left.
        auto value = key(*head);
        for (const FONT *font = head->next; font; font = font->next)
            value = std::min(value, key(*font));
        return value;
    }

    // Removes the fonts that fail the test, unless all do. False in that case.
    bool keep(const char *reason, auto test)
    {
        return keep_with_reasons([=](const FONT &) { return reason; }, test);
    }

    bool keep_with_reasons(auto reason_for, auto test)
    {
        // Looks for a passing font before removing anything, which is what keeps the list from
        // becoming empty.
        if (!find(test))
            return false;
        // link is the pointer that leads to the current font, so the first font is removed like
        // the others. After a removal link stays where it is, because it now leads to the next
        // font.
        for (FONT **link = &head; *link;) {
            if (test(**link)) {
                link = &(*link)->next;
                continue;
            }
            HPPrintFontInfo(**link, "Pull because ", reason_for(**link));
            *link = (*link)->next;
        }
        return true;
    }

    void keep_least(const char *reason, auto key)
    {
        // The least value is computed once, before any removal. At least one font has it, so keep
        // can't fail here.
        keep(reason, [&, best = least(key)](const FONT &font) { return key(font) == best; });
    }

private:
    FONT *head;
};

bool is_resident(const FONT &font)
{
    return font.Origin == OrgRomSys;
}

// The last bits of a complement tell by what characters are numbered.
bool is_unicode_indexed(const FONT &font)
{
    // Looks at the low three bits: 0xfe gives 6 and means Unicode, while 0xff gives 7 and doesn't.
    constexpr int index_bits = 7, unicode = 6;
    return (font.charComplement.back() & index_bits) == unicode;
}

bool is_unbound_scalable(const FONT &font)
{
    return font.scalable && !font.bound;
}

// Math-7 and Line Draw have two values each.
bool is_same_set(int one, int other)
{
    // Maps one value of each pair to the other, so that 0A equals 0M and 0B equals 0L.
    auto usual = [](int set) {
        return set == PDIsymbolSet(0, 'A')   ? PDIsymbolSet(0, 'M')
               : set == PDIsymbolSet(0, 'B') ? PDIsymbolSet(0, 'L')
                                             : set;
    };
    return usual(one) == usual(other);
}

// A light request prefers lighter weights, any other prefers bolder ones; then the nearest.
int weight_distance(int weight, int wanted)
{
    // Ranks the wrong side behind the preferred one: with 3 wanted, weight 7 scores 4 and beats
    // weight 2, which scores 257.
    constexpr int wrong_side = 256;
    bool is_preferred = wanted < 0 ? weight <= wanted : weight >= wanted;
    return std::abs(weight - wanted) + (is_preferred ? 0 : wrong_side);
}

void match_device(candidates &list, const HPFontDesc &)
{
    // Removes 600 dpi bitmaps on a 300 dpi device, unless nothing else is left.
    if (PDI1res.x == 300)
        list.keep("wrong resolution",
                  [](const FONT &font) { return font.scalable || font.xres != 600; });
}

// No font has the set: at least the characters should be numbered as the set numbers them.
void match_outline_kind(candidates &list, PDIrequirements needs)
{
    bool by_msl = needs.msl, by_unicode = needs.unicode;
    // The first unbound outline font decides: if it isn't numbered as the set needs, nothing is
    // removed. The same goes for a set with both kinds of requirements or with neither.
    const FONT *first = list.find(is_unbound_scalable);
    if (!first || by_msl == by_unicode || is_unicode_indexed(*first) != by_unicode)
        return;
    // Bound fonts and bitmaps stay, since their numbering isn't in question.
    list.keep(by_msl ? "MSL set / TrueType font" : "Unicode set / Intellifont font",
              [&](const FONT &font) {
                  return !is_unbound_scalable(font) || is_unicode_indexed(font) == by_unicode;
              });
}

void match_symbol_set(candidates &list, const HPFontDesc &request)
{
    bool is_listed = request.symSetIndex != CSET_NONE;
    // Read only where is_listed is true; for CSET_NONE the entry has no meaning.
    const SymSetTab &set = SymSetTabs[request.symSetIndex];
    PDIrequirements needs = PDI1symsetRequirements(request.symSetIndex, request.symSet);
    HPTraceRequirements(needs);

    // The set that the job has downloaded replaces one of the same name in a bound font.
    auto has_own_set = [&](const FONT &font) {
        // A bound font fits by the name of its set, or as a Roman-8 font if the wanted set can be
        // taken from Roman-8.
        return (is_same_set(font.symbolSet, request.symSet) &&
                request.symSetIndex != DownloadIdx) ||
               (is_listed && set.fromRoman8 && font.symbolSet == SYMSET_ROMAN8);
    };
    auto supports = [&](const FONT &font) {
        // Unbound outlines are judged by the characters they have, unbound bitmaps by a flag of
        // the set.
        return font.bound
                   ? has_own_set(font)
                   : is_listed && (font.scalable ? HPCharReqMatch(needs, font) : set.forBitmaps);
    };
    auto reason_for = [&](const FONT &font) {
        if (!is_listed)
            return "Wrong Symbol Set, or Internal";
        if (font.bound)
            return "Wrong Symbol Set";
        return font.scalable ? "Char Req/Char Comp" : "Bad symset for bitmap font";
    };
    if (list.keep_with_reasons(reason_for, supports))
        return;
    // Reached when no font supports the set. Downloaded fonts then give way to resident ones, if
    // there are any.
    list.keep("No font matched. Leave resident font only", is_resident);
    match_outline_kind(list, needs);
}

void match_spacing(candidates &list, const HPFontDesc &request)
{
    list.keep("Wrong spacing",
              [&](const FONT &font) { return font.spacingFixed == request.fixed; });
}

// Of bitmap fonts only: the next narrower width, unless the next wider one is almost right.
int best_width(const candidates &list, int wanted)
{
    // A font of exactly the wanted width sets both, and is then chosen whichever way the
    // comparison goes.
    std::optional<int> wider, narrower;
    for (const FONT *font = list.first(); font; font = font->next) {
        int width = HPConvertedPitch(*font);
        if (width >= wanted)
            wider = std::min(width, wider.value_or(width));
        if (width <= wanted)
            narrower = std::max(width, narrower.value_or(width));
    }
    // The list isn't empty and each width falls on at least one side, so if one value is missing
    // the other is there.
    if (!wider)
        return *narrower;
    if (!narrower)
        return *wider;
    constexpr double almost_right = 0.06;  // characters an inch
    // A greater width means fewer characters an inch. With 10 wanted, a wider font of 9.97 is
    // taken, but one of 9.9 is 0.1 off and loses to the next narrower one.
    double wider_pitch = std::floor(100 * HPCharactersPerInch(*wider)) / 100;
    return HPCharactersPerInch(wanted) - wider_pitch < almost_right ? *wider : *narrower;
}

void match_pitch(candidates &list, const HPFontDesc &request)
{
    // match_spacing has left fonts of one spacing, so the first speaks for all. Pitch says nothing
    // about proportional fonts.
    if (!list.first()->spacingFixed)
        return;
    // Without outlines the single best width is kept. With them, bitmaps have to come close to the
    // wanted pitch, as an outline can be scaled to it.
    if (!list.find([](const FONT &font) { return font.scalable; })) {
        int width = best_width(list, request.pitch);
        list.keep("Wrong Pitch", [&](const FONT &font) { return HPConvertedPitch(font) == width; });
        return;
    }
    // A bitmap font may be up to 0.1 characters an inch denser than asked for, or 0.05 less.
    double wanted = HPCharactersPerInch(request.pitch);
    list.keep("Wrong Pitch", [&](const FONT &font) {
        if (font.scalable)
            return true;
        // With 10 wanted, 10.09 is cut to 10.0 and passes, while 10.2 fails; 9.97 passes and 9.9
        // fails.
        double pitch = HPCharactersPerInch(HPConvertedPitch(font));
        return std::floor(10 * pitch) / 10 <= wanted && wanted < pitch + 0.05;
    });
}

void match_height(candidates &list, const HPFontDesc &request)
{
    // An outline can be scaled to the height, so its distance is 0.
    auto distance = [&](const FONT &font) {
        return font.scalable ? 0 : std::abs(HPConvertedHeight(font) - request.height);
    };
    // Resident fonts are eligible however far off they are; others have to be within a quarter
    // point plus the slack.
    auto is_eligible = [&](const FONT &font) {
        return is_resident(font) || distance(font) <= HP_QUARTER_POINT + height_slack;
    };
    auto is_soft_bitmap = [](const FONT &font) { return !font.scalable && !is_resident(font); };

    int best =
        list.least([&](const FONT &font) { return is_eligible(font) ? distance(font) : none; });
    // Here all fonts are downloaded bitmaps too far off, and the height is left out of the choice.
    if (best == none) {
        PCL_TRACE(EVENTS, "   No fonts matched at all for size!\n");
        return;
    }
    // Differences up to a quarter point count as equal, so that later traits can decide among such
    // fonts.
    list.keep("Wrong Point Size",
              [&](const FONT &font) { return distance(font) <= std::max(best, HP_QUARTER_POINT); });
    // If the best resident font is far off, a downloaded one beyond its own limit may have passed
    // the test above; it goes here.
    list.keep("Point Size for non-built-in wrong by more than 1/4 pt", is_eligible);

    // Without downloaded bitmaps this is none, and the next test removes nothing.
    int best_soft =
        list.least([&](const FONT &font) { return is_soft_bitmap(font) ? distance(font) : none; });
    list.keep("Not smallest point size non-built-in", [&](const FONT &font) {
        return !is_soft_bitmap(font) || !font.spacingFixed || distance(font) <= best_soft;
    });
}

void match_style(candidates &list, const HPFontDesc &request)
{
    constexpr int posture_bits = 3, italic = 1;
    // The low two bits hold the posture: style 5 is 101 in binary, its low bits are 01, and so it
    // is italic.
    bool wants_italic = (request.style & posture_bits) == italic;
    list.keep("wrong style", [&](const FONT &font) {
        return font.style == request.style ||
               (wants_italic && font.twoByte && font.canOblique && !font.NoDerive);
    });
}

void match_weight(candidates &list, const HPFontDesc &request)
{
    // A two-byte outline font counts with the nearest weight it offers, other fonts with their
    // own.
    list.keep_least("Wrong Weight", [&](const FONT &font) {
        return weight_distance(HPNearestWeight(font, request.weight), request.weight);
    });
}

void match_typeface(candidates &list, const HPFontDesc &request)
{
    // The Arabic and Hebrew typefaces share their family numbers with others.
    auto family = [](int typeface) {
        constexpr std::array arabic_or_hebrew{FRS_NASKH,  FRS_KOUFI, FRS_RYADH,
                                              FRS_MIRYAM, FRS_DAVID, FRS_NARKIS};
        bool is_apart = std::ranges::count(arabic_or_hebrew, typeface) > 0;
        // Two typefaces are of one family only if the number and the flag both agree.
        return std::pair{FRSfamilyOf(typeface), is_apart};
    };
    bool has_family = list.keep("wrong typeface", [&](const FONT &font) {
        return family(font.typeface) == family(request.typeface);
    });
    int vendor = request.typeface & vendor_mask;
    // The vendor matters only once the family has matched, and a request with vendor bits of 0 has
    // no preference.
    if (!has_family || vendor == 0)
        return;
    PCL_TRACE(EVENTS, "Match Font Vendor\n");
    list.keep("wrong font vendor",
              [&](const FONT &font) { return (font.typeface & vendor_mask) == vendor; });
}

// Within each family: bitmaps made for the device, then outlines, then bitmaps of 300 dpi.
void match_resolution(candidates &list, const HPFontDesc &)
{
    // The order is the rank, later being better. The lowest is 0, which is also what the array of
    // best ranks starts with.
    enum : std::uint8_t { other_bitmap, bitmap_of_300_dpi, outline, bitmap_for_device };
    auto rank = [](const FONT &font) -> std::uint8_t {
        if (font.scalable)
            return outline;
        if (font.xres == PDI1res.x)
            return bitmap_for_device;
        return font.xres == 300 ? bitmap_of_300_dpi : other_bitmap;
    };
    // The family of the highest typeface value gives the size of the array.
    constexpr int last_family = FRSfamilyOf(0xffff);
    std::array<std::uint8_t, last_family + 1> best{};
    for (const FONT *font = list.first(); font; font = font->next) {
        std::uint8_t &of_family = best[FRSfamilyOf(font->typeface)];
        of_family = std::max(of_family, rank(*font));
    }
    // The best font of a family always passes, so this step narrows families but doesn't remove
    // one.
    list.keep("wrong resolution",
              [&](const FONT &font) { return rank(font) == best[FRSfamilyOf(font.typeface)]; });
}

void match_location(candidates &list, const HPFontDesc &)
{
    // Downloaded fonts that suit the device come first, then resident ones. A downloaded bitmap of
    // another resolution shares the last place with what remains.
    list.keep_least("Not Best Location", [](const FONT &font) {
        bool fits_device = font.scalable || font.xres == PDI1res.x;
        return font.isSoft() && fits_device ? 0 : is_resident(font) ? 1 : 2;
    });
}

void match_orientation(candidates &list, const HPFontDesc &)
{
    // Comes last, so orientation decides only among fonts that all other traits left equal.
    list.keep("Wrong orientation",
              [](const FONT &font) { return font.Rot == PDI1textDirection(); });
}

// The order of the rows is the priority of the traits. Pitch has to follow spacing, because
// match_pitch judges the spacing of the whole list by its first font.
constexpr struct {
    const char *heading;
    void (*narrow)(candidates &list, const HPFontDesc &request);
} steps[] = {
    {"", match_device},
    {"Match Symbol Sets ", match_symbol_set},
    {"Match Spacing\n", match_spacing},
    {"Match Pitch\n", match_pitch},
    {"Match Point Size\n", match_height},
    {"Match Style\n", match_style},
    {"Match Weight\n", match_weight},
    {"Match Typeface\n", match_typeface},
    {"Match Resolution\n", match_resolution},
    {"Pick Best Location\n", match_location},
    {"Match rotation\n", match_orientation},
};

// Whether all bits are set, in the last byte at least those of `last`.
bool has_all_bits(const PDIcollections &bits, std::uint8_t last)
{
    // With a last byte of 0xfe, the mask 0xfe is met and 0xff isn't; so 0xfe leaves the lowest bit
    // out of the question.
    return std::all_of(bits.begin(), bits.end() - 1, [](int byte) { return byte == 0xff; }) &&
           (bits.back() & last) == last;
}

}  // namespace

int HPSelectFont(HPFontDesc &request, bool includeBitmap, bool includeTwoByte)
{
    HPTraceRequest(request, includeBitmap, includeTwoByte);
    // The request itself is changed, so the caller finds Roman-8 in it afterwards.
    if (request.symSetIndex == CSET_NONE && !HPSymSetKnown(request.symSet)) {
        request.symSet = SYMSET_ROMAN8;
        request.symSetIndex = CSET_ROMAN8;
    }
    candidates list(includeBitmap, includeTwoByte);
    for (auto [heading, narrow] : steps) {
        if (list.is_decided())
            break;
        PCL_TRACE(EVENTS, "%s", heading);
        narrow(list, request);
    }
    // Happens only if the constructor admitted no font, since the steps can't empty the list.
    if (!list.first())
        return NO_FONT;
    HPPrintFontInfo(*list.first(),
                    list.is_decided() ? "Return, one font left " : "Return first in list", "");
    return list.first()->ID;
}

int HPNearestWeight(const FONT &font, int wanted)
{
    std::optional<int> best;
    // Goes through the weights in the mask of a two-byte outline font. Other fonts, and a mask
    // without a bit in this range, give the font's own weight.
    if (font.scalable && font.twoByte)
        for (int weight = -HP_BOLDEST; weight <= HP_BOLDEST; ++weight)
            if ((font.weightMask & FRSweightBit(weight)) &&
                (!best || weight_distance(weight, wanted) < weight_distance(*best, wanted)))
                best = weight;
    return best.value_or(font.weight);
}

bool HPCharReqMatch(PDIrequirements requirements, const FONT &font)
{
    // The last bit of Unicode requirements only says that they are for Unicode.
    constexpr PDIcollections nothing{}, nothing_in_unicode{0, 0, 0, 0, 0, 0, 0, 1};
    auto [msl, unicode] = requirements;
    const PDIcollections &absent = font.charComplement;
    // All bits in both stand for a set that no unbound outline font prints.
    if (msl && unicode && has_all_bits(*msl, 0xff) && has_all_bits(*unicode, 0xfe))
        return false;
    // A complement of zeros means that the font lacks nothing, whatever the set needs.
    if (msl && absent == nothing)
        return true;
    // For a font numbered by Unicode this answer is final, and the MSL requirements aren't tried.
    // A set that needs no collections fits even a font whose complement is full.
    if (unicode && is_unicode_indexed(font))
        return *unicode == nothing_in_unicode ||
               (!has_all_bits(absent, 0xfe) && PDIhasCollections(absent, *unicode));
    // Only Unicode requirements are left, and the font isn't numbered that way.
    if (!msl)
        return false;
    if (*msl == nothing)
        return true;
    // Downloaded outlines are TrueType, which doesn't know the Master Symbol List.
    return font.Origin != OrgRamDLL && !has_all_bits(absent, 0xff) &&
           PDIhasCollections(absent, *msl);
}

bool HPSymSetKnown(int symSet)
{
    if (PDI1symsetType(symSet) != CSET_NONE)
        return true;
    // A set without a type of its own is still known if a live bound font carries it.
    for (const FONT *font : PDIfonts())
        if (HPLiveFont(font->ID) && font->bound && is_same_set(font->symbolSet, symSet))
            return true;
    return false;
}

std::size_t HPSymSetsThatMachFont(std::span<int> list, const FONT &font)
{
    std::size_t count = 0;
    // Values that don't fit in the list are dropped, so the count returned never exceeds its size.
    auto add = [&](int value) {
        if (count < list.size())
            list[count++] = value;
    };
    // A bound font prints just the set it was made with.
    if (font.bound) {
        add(font.symbolSet);
        return count;
    }
    for (CHARSET index = 0; const SymSetTab &set : SymSetTabs) {
        // The index has to advance for each row, also for those that aren't listed, to stay in
        // step with the table.
        PDIrequirements needs = PDI1symsetRequirements(index++, set.value);
        // Roman Extension and UCS-2 are never listed for an outline font.
        bool is_unlisted =
            set.value == SYMSET_ROMAN_EXTENSION || set.value == PDIsymbolSet(18, 'N');
        if (set.value != CSET_NEVERMIND &&
            (font.scalable ? !is_unlisted && HPCharReqMatch(needs, font)
                           : set.forBitmaps && !set.fromRoman8))
            add(set.value);
    }
    // Sets that the job has downloaded are listed for outline fonts only; for a bitmap font the
    // loop ends before its first round.
    for (const HPSymSetHead *set = PDIdlCsetList; set && font.scalable; set = set->next)
        if (HPCharReqMatch(PDI1symsetRequirements(DownloadIdx, set->value), font))
            add(set->value);
    return count;
}
