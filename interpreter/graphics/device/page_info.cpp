// Describes a finished page to the page queue.
#include <span>

#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/paper.h"
#include "interpreter/output/queue/page_descriptor.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

constexpr int pcl_caller_flag = 2;  // of PCL 5 and PCL XL

PDIpair pair_of(PDIipoint point)
{
    return {static_cast<std::int16_t>(point.x), static_cast<std::int16_t>(point.y)};
}

void copy_option(int option, std::span<char> to)
{
    OMcountedString value;
    OMGetCurrentString(option, OMPRINTER, value, OMcountedString::capacity);
    value.text().copy(to.data(), to.size() - 1);
}

// The option makes all sheets hand-fed, except those that PCL 5 takes from tray 1.
bool feeds_by_hand(const PDIstate *state)
{
    using namespace OMpaperSource;
    if (OMGetCurrentBool(OMMANUALFEED, OMSYSTEM))
        return state->interpreter == PDI_PCLXL || state->paperSource != TRAY1;
    return state->paperSource == MANUALENV || state->paperSource == MANUALFEED;
}

void describe_paper(PDIpageInfo &info, const PDIpaperRecord &paper)
{
    DBGassert(paper.size.x != 0);
    info.paperSize = info.paperCode = paper.code;
    info.pclPaperCode = paper.pclCode;
    info.xlMediaCode = paper.xlCode;
    info.paper = pair_of(paper.size);
    info.printable = pair_of(paper.printable);
    info.printableOrigin = info.paperPrintableOrigin = pair_of(paper.printableOrigin);
    info.portraitOffset = pair_of(paper.portraitOffset);
    info.landscapeOffset = pair_of(paper.landscapeOffset);
    info.paperPoints = pair_of(paper.points);
    info.secondPrintableOrigin = pair_of(paper.secondPrintableOrigin);
}

}  // namespace

PDIpageInfo PDIRgetPageInfo(const PDIstate *state, bool blank, bool simplex, bool backSide)
{
    const PDIdevice &device = state->CurrentDevice;
    PDIipoint resolution{PDItoInt(device.resolution.x), PDItoInt(device.resolution.y)};

    PDIpageInfo info{};
    describe_paper(info, PDIgetPaperInfo(state->paperCode, resolution));
    info.tray = state->paperSource;
    info.outputBin = state->outputBin;
    info.blank = blank;
    info.backSide = backSide;
    info.simplex = simplex;
    info.callerFlag = pcl_caller_flag;

    info.resolution = pair_of(resolution);
    info.pageWidth = device.PageWidth;
    info.pageHeight = device.PageHeight;
    info.bandHeight = device.BandHeight;
    info.deviceColorFormat = device.deviceColorFormat;
    info.space = state->space;
    info.isPCL = PDIisPCL(state);

    info.copies = OMGetCurrentInt(OMNCOPIES, OMSYSTEM);
    info.paperType = OMGetCurrentEnum(PAPERTYPE, OMPRINTER);
    info.density = OMGetCurrentEnum(DENSITY, OMPRINTER);
    info.jamRecovery = OMGetCurrentBool(OMJAMRECOVERY, OMSYSTEM);
    info.resolutionEnhancement = OMGetCurrentBool(OMRESENHANCE, OMSYSTEM);
    info.tray1Lock = OMGetCurrentEnum(OMTRAY1, OMPRINTER);
    info.tray2Lock = OMGetCurrentEnum(OMTRAY2, OMPRINTER);
    info.manualFeed = feeds_by_hand(state);
    copy_option(OMJOBOWNER, info.jobOwner);
    copy_option(OMTONERMODULUS, info.tonerModulus);
    return info;
}
