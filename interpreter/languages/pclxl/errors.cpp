/*
 * Keeps how the job ended and turns error codes into their texts. XLreportError() is where a
 * report is sorted: a warning is passed on to be collected and the job continues, while an error
 * is stored in XLend. The first error stands, because once XLfailed() holds, further reports of
 * either kind are dropped. XLcheckDevice() brings results of the graphics layer into the same
 * scheme.
 */
#include "interpreter/languages/pclxl/errors.h"

#include "interpreter/languages/pclxl/reports.h"
#include "interpreter/runtime/debug/dbg.h"

XLoutcome XLend;

namespace {

// Hosts compare these texts, so the misspelt one stays.
constexpr const char *names[] = {
    "IllegalMediaSize",
    "IllegalMediaSource",
    "IllegalMediaDestination",
    "IllegalOrientation",
    "UndefinedFontNotRemoved",
    "InternalFontNotRemoved",
    "MassStorageFontNotRemoved",
    "UndefinedStreamNotRemoved",
    "InternalStreamNotRemoved",
    "MassStorageStreaNotRemoved",
    "StreamAlreadyRunning",
    "Courier         substituted for ",
    "SymbolPS        substituted for ",
    "Wingdings       substituted for ",
    "NoPassthroughInNup",
    "Vostrel XL Cancel job",
    "",
    "UnsupportedBinding",
    "UnsupportedClassName",
    "UnsupportedProtocol",
    "IllegalStreamHeader",
    "IllegalOperatorSequence",
    "IllegalTag",
    "InsufficientMemory",
    "InternalOverflow",
    "",
    "IllegalArraySize",
    "IllegalAttribute",
    "IllegalAttributeCombination",
    "IllegalAttributeDataType",
    "IllegalAttributeValue",
    "MissingAttribute",
    "",
    "CurrentCursorUndefined",
    "NoCurrentFont",
    "BadFontData",
    "DataSourceNotOpen",
    "ExtraData",
    "IllegalDataLength",
    "IllegalDataValue",
    "MissingData",
    "MissingDataOrExtraData",
    "MissingData",
    "InsufficientMemory",
    "FontNameAlreadyExists",
    "CannotReplaceCharacter",
    "FontUndefined",
    "FontUndefinedNoSubstituteFound",
    "SymbolSetRemapUndefined",
    "ImagePaletteMismatch",
    "MissingPalette",
    "ColorSpaceMismatch",
    "RasterPatternUndefined",
    "ClipModeMismatch",
    "StreamUndefined",
    "StreamCallingItself",
    "StreamCurrentlyRunning",
    "StreamStackFull",
    "InternalStreamError",
    "DataSourceNotClosed",
    "MaxGSLevelsExceeded",
    "FSTMismatch",
    "UnsupportedCharacterClass",
    "UnsupportedCharacterFormat",
    "IllegalCharacterData",
    "IllegalFontData",
    "IllegalFontHeaderFields",
    "IllegalNullSegmentSize",
    "IllegalFontSegment",
    "MissingRequiredSegment",
    "IllegalGlobalTrueTypeSegment",
    "IllegalGalleyCharacterSegment",
    "IllegalVerticalTxSegment",
    "IllegalVerticalExcludeSegment",
    "IllegalBitmapResolutionSegment",
    "InternalError 0x50",
    "InternalError",
    "InternalError 0x16",
};
// Catches a name too many or too few, but not two that are swapped. The code is the index, so a
// new code needs its text at the same position, and the empty texts hold places that mustn't close
// up.
static_assert(std::size(names) == static_cast<int>(XLerror::IllegalPageRotation) + 1);

}  // namespace

void XLreportError(XLerror code, std::string_view detail)
{
    if (code == XLerror::NoProblem || XLfailed())
        return;
    // Rests on the order of the codes: those before UnsupportedBinding are warnings.
    bool is_warning = code < XLerror::UnsupportedBinding;
    // Ends the detail at its first zero byte, or one short of XL_DETAIL_SIZE to leave room for a
    // terminator.
    detail = detail.substr(0, std::min(detail.find('\0'), XL_DETAIL_SIZE - 1));
    DBGwarn(DBGPCLXL, "%s%s %.*s\n", is_warning ? "Warning:    " : "Error: ", XLerrorName(code),
            static_cast<int>(detail.size()), detail.empty() ? "" : detail.data());
    if (is_warning)
        return XLcollectWarning(code, detail);
    // This also fills the detail with zeros. copy() writes no terminator, so the text ends at one
    // of these.
    XLend = {.error = code};
    detail.copy(XLend.detail, detail.size());
}

// Running out of space for paths counts as lack of memory. Results other than the three named here
// report nothing.
bool XLcheckDevice(PDIresult result)
{
    if (result == PDI_LIMCHEK || result == PDI_NOPATHSPACE)
        XLreportError(XLerror::InsufficientMemory);
    return XLcheck(result != PDI_OVERFLOW, XLerror::InternalOverflow);
}

const char *XLerrorName(XLerror code)
{
    return names[static_cast<int>(code)];
}
