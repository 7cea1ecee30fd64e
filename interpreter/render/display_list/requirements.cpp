/*
 * Works out the buffers that printing a page takes, from the sizes that the page reports, and
 * returns them as a linked list. DLRequirementsBuild() checks the type, requirements_of() fills a
 * table for it, and DLexecuteRequirementsSet() makes records of the rows that apply. The caller
 * gets a whole list or none.
 */
#include "interpreter/render/display_list/requirements.h"

#include <bit>

#include "interpreter/render/bands/renderer.h"

namespace {

constexpr std::uint32_t all_sets =
    DLREQUIRE_PAGE | DLREQUIRE_RENDER_AHEAD | DLREQUIRE_RENDER | DLREQUIRE_RENDER_DOUBLED;
constexpr std::uint32_t render_sets = all_sets & ~DLREQUIRE_PAGE;
constexpr std::uint32_t color_page = DLREQUIRE_CMY | DLREQUIRE_CMYK;
constexpr std::uint32_t color_buffers = 4;
constexpr std::uint32_t alpha_depth = 8;  // bits a pixel; a mask has one

// Goes on counting from one list to the next, so ids do not start again with each list.
std::uint32_t last_id;

struct BMrequirement {
    BMclass bufferClass;
    const char *name;
    std::uint32_t sets;  // the types of requirements that include it
    std::uint32_t size;
    std::uint32_t count;
};

// T must be the type that DLQueryValue() writes for this code, as only an address is handed over.
template <class T>
T query(DLcontext &page, DLquery code)
{
    T value{};
    DLresult result = page.DLQueryValue(code, &value);
    DBGassert(result == DL_SUCCESS);
    return value;
}

// A format of four separate planes gives 4, or 5 with DLREQUIRE_RENDER_AHEAD. A colour flag counts
// as 4 whatever the format, and DLREQUIRE_RENDER_DOUBLED overrules both with 2.
std::uint32_t count_render_bands(DLcolorFormat format, std::uint32_t type)
{
    if (type & DLREQUIRE_RENDER_DOUBLED)
        return 2;
    std::uint32_t count = type & color_page ? color_buffers : COLORFORMAT_PLANES(format);
    bool has_spare = type & DLREQUIRE_RENDER_AHEAD && !IS_COLORFORMAT_INTERLEAVED(format);
    return has_spare ? count + 1 : count;
}

// A row whose size is 0 asks for nothing.
std::array<BMrequirement, 7> requirements_of(DLcontext &page, std::uint32_t type)
{
    auto [left, top, width, height] =
        query<std::array<std::int16_t, 4>>(page, DLQUERY_PAGE_RECTANGLE);
    auto band = query<std::uint32_t>(page, DLQUERY_BAND_BYTES);
    auto blend = query<std::uint32_t>(page, DLQUERY_BLEND_BYTES);
    std::uint32_t mask = query<std::int16_t>(page, DLQUERY_BAND_HEIGHT) * DLrowBytes(width, 1);
    auto context = static_cast<std::uint32_t>(DLRenderContextSize(page.colorFormat, width));
    // When the page needs no blending, `blend` is 0: the alpha and blend rows then drop out, and
    // the temp buffer takes the size of a band instead.
    return {{
        {BMClassBand, "Band Buffer", DLREQUIRE_PAGE, band,
         (type & color_page ? color_buffers : 0) + 1},
        {BMClassMask, "Mask Buffer", all_sets, mask, 1},
        {BMClassTemp, "Temp Buffer", all_sets, blend ? blend : band,
         type & DLREQUIRE_CMYK ? color_buffers : 1},
        {BMClassContext, "Context Buffer", all_sets, context, 1},
        {BMClassAlpha, "Alpha Buffer", DLREQUIRE_PAGE, blend ? alpha_depth * mask : 0, 1},
        {BMClassBlend, "Blend Buffer", DLREQUIRE_PAGE, blend, 1},
        {BMClassRBand, "RBand Buffer", render_sets, band,
         count_render_bands(page.colorFormat, type)},
    }};
}

BMrequirementRecord *DLexecuteRequirementsSet(DLcontext &page, std::uint32_t type)
{
    BMrequirementRecord *list = nullptr;
    for (auto [bufferClass, name, sets, size, count] : requirements_of(page, type)) {
        if (!(sets & type) || size == 0)
            continue;
        void *memory = DLAllocatorAlloc(page.space, sizeof *list, DLALLOC_REQUIREMENT);
        if (!memory) {
            BIOSprintf("Fatal Allocation error in DLexecuteRequirementsSet %s line %d\n", __FILE__,
                       __LINE__);
            BuffMgrFreeRequirementList(list);
            return nullptr;
        }
        // Each record goes in front of the former ones, so the list runs backwards through the
        // table.
        list = new (memory) BMrequirementRecord{list, bufferClass, name, size, count, ++last_id};
    }
    return list;
}

}  // namespace

DLresult DLRequirementsBuild(DLcontext *page, std::uint32_t type, BMrequirementRecord **result)
{
    // The flags are masked off first: DLREQUIRE_PAGE with DLREQUIRE_CMYK passes, two sets together
    // do not.
    if (!std::has_single_bit(type & all_sets)) {
        BIOSprintf("Invalid Requirements Type\n");
        return DL_INVALIDPARAM;
    }
    *result = DLexecuteRequirementsSet(*page, type);
    // Null can stand for a lack of memory because the mask and context rows belong to all four
    // sets, which keeps a finished list from being empty.
    return *result ? DL_SUCCESS : DL_ALLOCFAIL;
}
