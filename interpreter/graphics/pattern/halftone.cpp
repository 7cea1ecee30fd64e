/*
 * Finds the thresholds for the current render method, makes a screen from them and installs it in
 * the open context. PDI1setScreenDL() does nothing while all that the choice depends on is as it
 * was at the last install. Otherwise a downloaded, adjusted or built-in matrix is picked, and the
 * list of created screens is searched for equal thresholds before a new screen is made. The list,
 * the last choice and the installed id are shared state. PDI1forgetInstalledScreen() has to follow
 * the opening of a context, or a choice that looks unchanged would leave that context without its
 * screen.
 */
#include "interpreter/graphics/pattern/halftone.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/graphics/pattern/anchor.h"
#include "interpreter/graphics/pattern/clustered_dot.h"
#include "interpreter/graphics/pattern/dither.h"
#include "interpreter/render/display_list/trace.h"
#include "interpreter/render/screens/screen.h"
#include "interpreter/render/surface/allocator.h"

namespace {

// A node holds a reference to its screen, which keeps the screen alive for reuse between drawings.
struct PDI1CreatedScreen {
    RefPtr<DLScreen> screen;
    bool builtin;
    PDI1CreatedScreen *next;
};

// All that the choice of a screen depends on.
struct screen_choice {
    std::uint8_t method;
    bool monochrome;
    int halftone;
    std::uint16_t dither;
    // The index alone is not enough: a matrix can be shifted or replaced under the same index, and
    // only this number shows it.
    std::uint32_t dither_generation;

    bool operator==(const screen_choice &) const = default;
};

struct {
    PDI1CreatedScreen *created;
    // Empty after a reset. It then equals no choice, so the next call installs a screen.
    std::optional<screen_choice> installed_for;
    std::uint32_t installed_id;  // 0 for none
} screens;

int device_depth()
{
    return COLORFORMAT_BPC(pPDIstate->CurrentDevice.deviceColorFormat);
}

// Methods that are monochrome already map to themselves, so mapping a result again does no harm.
int monochrome_method(int method)
{
    switch (method) {
    case RM_UserHalftone:
    case RM_MonoUserHalftone:
        return RM_MonoUserHalftone;
    case RM_ClusterHalftone:
    case RM_MonoClusterHalftone:
        return RM_MonoClusterHalftone;
    case RM_PCLGrayHalftone:
        return RM_PCLGrayHalftone;
    default:
        return RM_MonoBestHalftone;
    }
}

int current_method()
{
    return PDI1.monochrome ? monochrome_method(PDI1.renderMethod) : PDI1.renderMethod;
}

PDIbuiltinScreen builtin_screen_of(int method)
{
    if (method <= RM_NoLPI || method > RM_PCLGrayHalftone) {
        DBGwarn(DBGPDI1, "PDI1getColorDitherThreshEx(%d)\n", method);
        DBGstop();
    }
    // Relies on the order of the render methods: those after RM_NoLPI, up to and including
    // RM_BestHalftone, follow the halftone setting. The others have a fixed cell.
    if (method <= RM_BestHalftone)
        return PDI1getCurrentHalftone() == PDI_LOW_LPI ? SCREEN_COARSE : SCREEN_FINE;
    if (method == RM_ClusterHalftone || method == RM_MonoClusterHalftone)
        return SCREEN_CLUSTER;
    return method == RM_PCLGrayHalftone ? SCREEN_GRAY : SCREEN_FINE;
}

// The table entry that the method selects, if it has thresholds.
const PDIditherMatrix *matrix_of(int method)
{
    const PDIditherMatrix *matrix = nullptr;
    // One index serves both tables, and the method decides which of them it refers to.
    int index = PDI1.udditherID;
    if (PDIisUserHalftone(method) && pUDDP_table.has(index))
        matrix = &pUDDP_table[index].thresh[0];
    else if ((method == RM_ClusterHalftone || method == RM_PCLGrayHalftone) &&
             pPDIstate->interpreter == PDI_PCLXL && pAdjDithMat_table.has(index))
        matrix = &pAdjDithMat_table[index].matrix;
    // An adjusted entry has no thresholds when the built-in cell serves as it is. Null then leads
    // the caller to that cell.
    return matrix && matrix->threshMat ? matrix : nullptr;
}

bool is_made_from(const DLScreen &screen, const PDI1ScreenDesc &thresholds)
{
    // A screen raises thresholds of 0 to 1.
    auto same = [](int a, int b) { return std::max(a, 1) == std::max(b, 1); };
    // The sizes must be found equal before the cells are compared, because the comparison reads as
    // many cells as the screen has.
    return screen.depth() == device_depth() && screen.width == thresholds.width &&
           screen.height == thresholds.height &&
           std::equal(screen.thresholds, screen.thresholds + screen.width * screen.height,
                      thresholds.cells, same);
}

// Finds the screen in the list, or creates it and adds it.
RefPtr<DLScreen> PDI1addCreatedDLScreenToList(const PDI1ScreenDesc &thresholds, bool builtin)
{
    // A screen that is found keeps the `builtin` mark it was added with, whatever is passed now.
    for (PDI1CreatedScreen *node = screens.created; node; node = node->next)
        if (is_made_from(*node->screen, thresholds))
            return node->screen;

    RefPtr<DLScreen> screen = PDIRcreateScreen(pPDIstate, thresholds);
    if (!screen)
        return nullptr;
    void *memory = DLAllocatorAlloc(pPDIstate->space, sizeof(PDI1CreatedScreen), DLALLOC_LIST);
    // Without a node the call fails as a whole, so each screen that is handed out is also in the
    // list.
    if (!memory) {
        DLtrace(DLTRACE_CREATED_SCREENS,
                "PDI1addCreatedDLScreenToList(): failed to allocate memory.\n");
        return nullptr;
    }
    screens.created = new (memory) PDI1CreatedScreen{screen, builtin, screens.created};
    DLtrace(DLTRACE_CREATED_SCREENS, "PDI1addCreatedDLScreenToList(): added screen %u\n",
            screen->id);
    return screen;
}

void free_screens(bool keep_builtin)
{
    // `link` is the pointer that leads to the current node. After a removal it already leads to
    // the next one, so it moves on only past nodes that are kept.
    for (PDI1CreatedScreen **link = &screens.created; *link;) {
        if (keep_builtin && (*link)->builtin) {
            link = &(*link)->next;
            continue;
        }
        PDI1CreatedScreen *node = std::exchange(*link, (*link)->next);
        DLtrace(DLTRACE_CREATED_SCREENS, "PDI1freeCreatedDLScreens(): removed screen %u\n",
                node->screen->id);
        // The node was built in place in allocator memory. Its destructor has to run first, or the
        // reference to the screen would never be dropped.
        std::destroy_at(node);
        DLAllocatorFree(node);
    }
}

}  // namespace

PDI1ScreenDesc PDI1getColorDitherThresh()
{
    int method = current_method();
    const std::uint8_t *table = device_depth() > 1 ? PDI1levelTable.data() : nullptr;
    if (const PDIditherMatrix *matrix = matrix_of(method))
        return {.width = matrix->size.x,
                .height = matrix->size.y,
                .shift = 0,
                .cells = matrix->threshMat.get(),
                .table = table};
    PDIcell cell = PDI1builtinScreen(builtin_screen_of(method), device_depth());
    return {.width = cell.size,
            .height = cell.size,
            .shift = 0,
            .cells = cell.thresholds,
            .table = table};
}

RefPtr<DLScreen> PDI1currentScreen()
{
    // Creating a screen allocates memory, and that could free unused matrices while their
    // thresholds are being read. This has to exist before the thresholds are fetched.
    PDItablesBusy busy;
    return PDI1addCreatedDLScreenToList(PDI1getColorDitherThresh(), !matrix_of(current_method()));
}

DLresult PDI1setScreenDL()
{
    const PDIdevice &device = pPDIstate->CurrentDevice;
    screen_choice choice{PDI1.renderMethod, PDI1.monochrome, PDI1getCurrentHalftone(),
                         PDI1.udditherID, PDI1ditherGeneration()};
    if (!device.context || !COLORFORMAT_SCREENED(device.deviceColorFormat) ||
        screens.installed_for == choice)
        return DL_SUCCESS;
    if (int planes = COLORFORMAT_PLANES(device.deviceColorFormat); planes != 1) {
        DBGwarn(DBGPDI1, "PDI1setScreenDL: The number (%d) of Screens is not supported!\n", planes);
        DBGstop();
    }

    RefPtr<DLScreen> screen = PDI1currentScreen();
    DLresult result = screen ? DL_SUCCESS : DL_ALLOCFAIL;
    // Different choices can lead to equal thresholds and so to the same screen. The context then
    // needs no call, but the new choice is still recorded below.
    if (screen && screen->id != screens.installed_id)
        result = device.context->SetScreen({&screen, 1});
    if (result != DL_SUCCESS) {
        // Gives up all listed screens to make room, and forgets the installed one, so that the
        // next attempt is not skipped.
        PDI1freeCreatedDLScreens();
        return result;
    }
    screens.installed_for = choice;
    screens.installed_id = screen->id;
    return DL_SUCCESS;
}

void PDI1forgetInstalledScreen()
{
    screens.installed_for.reset();
    screens.installed_id = 0;
}

void PDI1releasePageScreens()
{
    free_screens(true);
}

void PDI1freeCreatedDLScreens()
{
    free_screens(false);
    PDI1forgetInstalledScreen();
}

DLresult PDIXLsetHalftone(const PDIXLhalftone &halftone)
{
    // The index and the method are stored first because the last call reads them. They stay in
    // force even if the screen cannot be installed.
    PDI1.udditherID = halftone.index;
    PDI1.renderMethod = halftone.method;
    PDIanchorcorner(halftone.anchor);
    return PDI1setScreenDL();
}
