/*
 * Runs the two output drivers through their operation tables, without a real host or rendered
 * pages. For the page output queue, a fake host replaces some of the host's operations, refuses a
 * set number of offers, and keeps the description and byte count that it got. Callbacks append to
 * one shared list, so that a test can check their order too. The null driver is judged by what it
 * writes to the console, which is therefore cleared just before the text of interest.
 */
#include "interpreter/output/drivers/odhdw.h"

#include <vector>

#include "common/print/parsers/pcl/jux_codes.h"
#include "interpreter/host/testing.h"
#include "interpreter/output/queue/page_queue.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/options/options.h"

// The fake host keeps the driver's callback here, to call it when the page is finished.
struct PageOutputQueueSet {
    PageOutputQueueCallback done;
};

// What the fake host has been given for a page: a copy of the description, and the sum of the band
// sizes.
struct PageOutputQueuePage {
    PageOutputDescription description;
    int bytes;
};

namespace {

using testing::HasSubstr;

constexpr int page_width = 4992, page_height = 6600, margin = 100;

// The back side of a sheet.
physQueue letter_page(int width, DLcolorFormat format)
{
    // Everything not set here is zero, so the page isn't simplex and its back side counts. The
    // margins leave 6600 - 2 * 100 = 6400 printable lines.
    physQueue page{};
    page.etc.pageWidth = static_cast<std::int16_t>(width);
    page.etc.pageHeight = page_height;
    page.etc.printableOrigin = {margin, margin};
    page.etc.paperType = OMpaperType::ENVELOPE;
    page.etc.density = OMdensity::LEVEL2;
    page.etc.copies = 2;
    page.etc.backSide = 1;
    page.etc.tray1Lock = OMtrayLock::LOCKED;
    page.etc.tray2Lock = OMtrayLock::UNLOCKED;
    page.etc.deviceColorFormat = format;
    page.paperSize = OMpaper::LETTER;
    page.tray = OMpaperSource::TRAY1;
    page.scans_total = 64;
    return page;
}

// Global because the callbacks are plain function pointers, which can't carry a list of their own.
// The fixture empties it before each test.
std::vector<std::string> calls;

// Only the end of a page is recorded. A test that makes a driver use one of the others has to
// supply it first.
const ODpageCallbacks callbacks = {
    .done = [](ODpageDone *) { calls.push_back("page done"); },
    .abort = nullptr,
    .postEvent = nullptr,
    .release = nullptr,
    .forget = nullptr,
};

// Passes the host's result through, so that the value returned by queueband() shows both that the
// host took the band and that this callback was asked.
int band_queued(ODbandDone *band, int result)
{
    calls.push_back("band of " + std::to_string(band->lines));
    return result;
}

class PageOutputQueue : public hosted_test {
protected:
    // Starts from a copy of the present operations, so those not replaced below stay as they were.
    PageOutputQueue()
    {
        calls.clear();
        refusals = 0;
        HostOperations operations = host();
        operations.CreatePageOutputQueueSet = [](std::int32_t, std::int32_t, std::int32_t,
                                                 std::int32_t, std::int32_t, void *,
                                                 PageOutputQueueCallback done) {
            set.done = done;
            return &set;
        };
        operations.AddPageToPageOutputQueueSet =
            [](PageOutputQueueSet *, const PageOutputDescription *description, std::int32_t) {
                // A null page makes startpage() wait and offer the same page again.
                if (refuses())
                    return static_cast<PageOutputQueuePage *>(nullptr);
                // Overwrites the page before, so the byte count begins at 0 for each page
                // accepted.
                page = {*description, 0};
                return &page;
            };
        operations.AddBandToPageOutputQueuePage = [](PageOutputQueuePage *to, std::int32_t,
                                                     const void *,
                                                     std::int32_t count) -> std::int32_t {
            if (refuses())
                return HOST_BAND_AGAIN;
            to->bytes += count;
            return HOST_BAND_TAKEN;
        };
        operations.FinishPageOutputQueuePage = [](PageOutputQueuePage *finished) {
            // Reports the page first and then, with a null page, the set. The second call is the
            // one on which the driver destroys the set, all before this function returns.
            set.done(&set, finished, 0);
            set.done(&set, nullptr, 0);
            return 0;
        };
        operations.DestroyPageOutputQueueSet = [](PageOutputQueueSet *) {
            calls.push_back("set destroyed");
        };
        hostInstall(operations);
    }

    // Uses up one refusal per call: with refusals at 2, two offers fail and the third is accepted.
    static bool refuses()
    {
        if (refusals == 0)
            return false;
        --refusals;
        return true;
    }

    // Static, since lambdas without captures, as function pointers need, can't reach members of a
    // fixture object.
    static inline PageOutputQueueSet set;
    static inline PageOutputQueuePage page;
    static inline int refusals;  // how many pages and bands the host is going to refuse
};

TEST_F(PageOutputQueue, hands_a_page_to_the_host_band_by_band)
{
    // A row has 4992 * 2 / 8 = 1248 bytes, so 32 lines make 39936 bytes, or 9984 words.
    constexpr int lines = 32, depth = 2, bytes = page_width * depth / 8 * lines;
    physQueue queue = letter_page(page_width, colorFormatK2);
    // The page is refused twice here, and the band once below. Both calls must still succeed, by
    // offering again.
    refusals = 2;
    EXPECT_EQ(poqDriverOps.startpage(&queue, &callbacks, band_queued), 0);
    refusals = 1;
    std::vector<std::uint32_t> band(bytes / sizeof(std::uint32_t), 0x01020304);
    EXPECT_EQ(poqDriverOps.queueband(&queue, band.data(), lines, page_width, depth, ENG_K_PLANE),
              0);
    EXPECT_EQ(page.bytes, bytes);
    // The words have become bytes, with the leftmost pixels first.
    EXPECT_EQ(std::memcmp(&band.back(), "\1\2\3\4", 4), 0);
    EXPECT_EQ(queue.scans_queued, lines);
    poqDriverOps.finishbanding(&queue);
    // The set goes while the page is being finished, before the interpreter hears that the page is
    // done.
    EXPECT_EQ(calls, (std::vector<std::string>{"band of 32", "set destroyed", "page done"}));
}

TEST_F(PageOutputQueue, describes_the_page_in_the_codes_of_the_host)
{
    // 4961 pixels of 1 bit need 156 words of 32 bits, which hold 4992 pixels.
    physQueue queue = letter_page(4961, colorFormatK1);
    poqDriverOps.startpage(&queue, &callbacks, band_queued);
    EXPECT_EQ(page.description.pixelsPerLine, 4992);  // in whole words
    EXPECT_EQ(page.description.lines, page_height - 2 * margin);
    EXPECT_EQ(page.description.bitsPerPixel, 1);
    EXPECT_EQ(page.description.mediaType, jux_envelope);
    EXPECT_EQ(page.description.density, 2);  // LEVEL2
    EXPECT_EQ(page.description.side, PAGE_BACK);
    EXPECT_EQ(page.description.copies, 2);
    EXPECT_EQ(page.description.tray1Locked, 1);
    EXPECT_EQ(page.description.tray2Locked, 0);

    constexpr int no_paper = 180;  // behind OMpaper's last
    struct {
        int size, code;
        bool is_known;
    } cases[] = {{OMpaper::A5L, jux_a5l, true},         {OMpaper::A4, jux_a4, true},
                 {OMpaper::LETTER, jux_letter, true},   {OMpaper::MONSTER, jux_letter, true},
                 {OMpaper::UNKNOWN, jux_letter, false}, {no_paper, jux_letter, false}};
    for (const auto &[size, code, is_known] : cases) {
        // A message left from the case before would make a known paper look unknown.
        console.clear();
        queue.paperSize = static_cast<std::uint16_t>(size);
        poqDriverOps.startpage(&queue, &callbacks, band_queued);
        EXPECT_EQ(page.description.paperSize, code) << size;
        // MONSTER is printed as letter without a message, whereas a size that isn't in the table
        // also becomes letter but is reported.
        EXPECT_EQ(console.find("Unknown paper code") == std::string::npos, is_known) << size;
    }
}

class NullDriver : public hosted_test {
protected:
    // In one band, which the driver doesn't read.
    static void print_page(int depth)
    {
        physQueue queue = letter_page(page_width, colorFormatK2);
        // Far smaller than the 64 lines of 1248 bytes that it is passed off as at 2 bits a pixel,
        // so a driver that read the pixels would run past its end.
        char band[8];
        nullDriverOps.startpage(&queue, &callbacks, band_queued);
        nullDriverOps.startbanding(&queue);
        nullDriverOps.queueband(&queue, band, queue.scans_total, page_width, depth, ENG_K_PLANE);
        nullDriverOps.finishbanding(&queue);
    }
};

TEST_F(NullDriver, counts_its_pages)
{
    ODenvironment environment{OD_NULL};
    struct {
        int pages;
        const char *report;
    } cases[] = {{0, ""},
                 {1, "One page printed by null driver\n"},
                 {2, "Total of 2 pages printed by null driver\n"}};
    for (const auto &[pages, report] : cases) {
        // Startup must set the count back to zero, or the last case would report 3 pages instead
        // of 2.
        nullDriverOps.startup(&environment);
        for (int i = 0; i < pages; ++i)
            print_page(2);
        // Drops whatever printing wrote, so that the comparison sees the report of shutdown alone.
        console.clear();
        nullDriverOps.shutdown();
        EXPECT_EQ(console, report);
    }
    nullDriverOps.startup(&environment);
    EXPECT_THROW(print_page(4), interpreter_stopped);  // it takes 1 or 2 bits a pixel
}

TEST_F(NullDriver, traces_pages_and_bands)
{
    ODenvironment environment{OD_NULL};
    DBGsetMask(DBGENGINE, NULL_TRACE_PAGES | NULL_TRACE_BANDS);
    nullDriverOps.startup(&environment);
    print_page(2);
    // The size is that of the whole page, margins included, unlike the 6400 lines that the other
    // driver tells the host.
    EXPECT_THAT(console, HasSubstr("null driver printing page 1 on LETTER (TRAY1), "
                                   "4992x6600, back side\n"));
    EXPECT_THAT(console, HasSubstr("null driver gets band 0, 64x4992x2 at "));
    // Puts the mask back, so that tests run later in this process don't trace.
    DBGsetMask(DBGENGINE, 0);
}

}  // namespace
