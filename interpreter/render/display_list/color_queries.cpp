/*
 * Answers colour queries from the device's format alone, for contexts that paint opaquely.
 * DLQueryColorsOpaque() picks a helper by the code, and the code also fixes the type that the
 * value pointer must have. The two format queries read the caller's format and overwrite it in
 * place when another one is wanted.
 */
#include "interpreter/render/display_list/color_queries.h"

#include "interpreter/graphics/color/color_state.h"
#include "interpreter/render/display_list/context.h"
#include "interpreter/render/display_list/trace.h"

namespace {

DLresult query_color_space(DLContextColorSpaces *pSpaces)
{
    if (!pSpaces)
        DLwarn("DLQueryColorsOpaque - DLContextColorSpaces* param is NULL\n");
    DBGassert(pSpaces != NULL);
    *pSpaces = {nullptr, false};
    return DL_SUCCESS;
}

DLresult query_device_colors(csState *pDev)
{
    if (!pDev)
        return DL_INVALIDPARAM;
    constexpr int in_force = 1;
    // Of the modes requested in the state, only the conversion bit is passed on.
    csQueryDeviceColors(pDev, in_force, pDev->requestedModes & CS_FORCE_CONVERSION);
    return DL_SUCCESS;
}

void trace_patch_format(const char *which, DLcolorFormat format)
{
    DLtrace(DLTRACE_COLOR_QUERIES,
            "DLQueryColorsOpaque - DLQUERY_PATCH_COLORFORMAT - returning %s: %s\n", which,
            DLcolorFormatName(format));
}

// A grey patch stays grey, at the device's depth.
DLresult query_patch_format(DLcolorFormat device, DLcolorFormat &given)
{
    // Only the colour spaces are compared, not the depths: a patch with four 1-bit components
    // keeps its format on a device with four 8-bit ones.
    if (COLORFORMAT_COLORSPACE(given) == COLORFORMAT_COLORSPACE(device)) {
        trace_patch_format("original colorFormat", given);
        return DL_SUCCESS;
    }
    DLtrace(DLTRACE_COLOR_QUERIES,
            "DLQueryColorsOpaque - DLQUERY_PATCH_COLORFORMAT - COLORSPACES of "
            "deviceColorFormat(%s) != given colorFormat(%s)\n",
            DLcolorFormatName(device), DLcolorFormatName(given));
    bool is_grey = COLORFORMAT_COMPONENTS(given) == 1;
    // Whether 0 means black or white follows the device and not the patch, so an 8-bit additive
    // grey becomes an 8-bit ink grey on a CMYK device. A patch with more components takes the
    // device's format as a whole.
    given = is_grey ? colorFormat(1, COLORFORMAT_BPC(device), device & COLORFORMAT_ADDITIVE,
                                  COLORFORMAT_BPP(device))
                    : device;
    trace_patch_format(is_grey ? "new colorFormat" : "deviceColorFormat", given);
    return DL_SUCCESS;
}

// Three interleaved components are padded to a word.
DLcolorFormat with_8_bits(DLcolorFormat format)
{
    int components = COLORFORMAT_COMPONENTS(format);
    // Without interleaving a pixel takes one byte in each plane. Interleaved, three components
    // give 32 bits a pixel, as four do.
    int bytes = !IS_COLORFORMAT_INTERLEAVED(format) ? 1 : components == 3 ? 4 : components;
    return colorFormat(components, 8, format & (COLORFORMAT_ADDITIVE | COLORFORMAT_INTERLEAVED),
                       8 * bytes);
}

DLresult query_pattern_format(DLcolorFormat device, DLcolorFormat &given)
{
    DLtrace(DLTRACE_COLOR_QUERIES,
            "DLQueryColorsOpaque - DLQUERY_PATTERN_COLORFORMAT - input colorFormat: %s, device "
            "colorFormat: %s ",
            DLcolorFormatName(given), DLcolorFormatName(device));
    // A pattern may have the device's own depth or 8 bits. On a 2-bit grey device an 8-bit pattern
    // is left alone, while a 1-bit one is asked for in 8 bits, not in 2.
    if (given == device || given == with_8_bits(device)) {
        DLtrace(DLTRACE_COLOR_QUERIES, "\t returning original colorFormat (DL_UNCHANGED): %s\n",
                DLcolorFormatName(given));
        return DL_UNCHANGED;
    }
    given = with_8_bits(device);
    DLtrace(DLTRACE_COLOR_QUERIES, "\t returning new colorFormat: %s\n", DLcolorFormatName(given));
    return DL_SUCCESS;
}

}  // namespace

DLresult DLQueryColorsOpaque(DLcolorFormat colorFormat, int code, void *valuePtr)
{
    // Checked before the code is looked at, so the value stays untouched whatever was asked.
    if (colorFormat == colorFormatIllegal)
        return DL_INVALIDPARAM;
    switch (code) {
    case DLQUERY_COLORSPACE:
        return query_color_space(static_cast<DLContextColorSpaces *>(valuePtr));
    case DLQUERY_DEVICE_COLORS:
        return query_device_colors(static_cast<csState *>(valuePtr));
    case DLQUERY_PATCH_COLORFORMAT:
        return query_patch_format(colorFormat, *static_cast<DLcolorFormat *>(valuePtr));
    case DLQUERY_PATTERN_COLORFORMAT:
        return query_pattern_format(colorFormat, *static_cast<DLcolorFormat *>(valuePtr));
    }
    return DL_UNSUPPORTED;
}
