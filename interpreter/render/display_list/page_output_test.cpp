/*
 * Prints a small one-bit page through DLRenderer() and checks the order of the host calls and the
 * bytes they carry. The fixture replaces the host's operations with lambdas that append to a
 * shared event list, and draws the page; print() then plays the page queue by building a message
 * and a queue for each run. Cancelling is driven by the length of that same event list, so a test
 * picks the moment by a number of events.
 */
#include "interpreter/output/drivers/odhdw.h"
#include "interpreter/output/queue/page_queue.h"
#include "interpreter/render/testing/render_fixture.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

constexpr int width = 40;
constexpr int height = 5;
constexpr int band_height = 2;
// 40 pixels of one bit take 5 bytes, which are padded to 8.
constexpr int row_bytes = 8;  // whole words

constexpr int renderer_number = 1;

// A page of three bands goes through the real driver to a host that notes what it gets. Nine pixels
// of its third row are black.
class PageOutput : public render_test {
protected:
    PageOutput()
    {
        events.clear();
        bytes.clear();
        // Far more events than these pages cause, so nothing is cancelled unless a test lowers it.
        cancel_after = 1000;
        HostOperations operations = host();
        // The queue set and its page are only passed on, so any pointer but null will do.
        operations.CreatePageOutputQueueSet = [](auto...) {
            return reinterpret_cast<PageOutputQueueSet *>(&events);
        };
        operations.AddPageToPageOutputQueueSet = [](auto...) {
            events.push_back("page");
            return reinterpret_cast<PageOutputQueuePage *>(&events);
        };
        operations.AddBandToPageOutputQueuePage = [](auto, auto, const void *data, auto count) {
            events.push_back("band");
            bytes.append(static_cast<const char *>(data), count);
            return 0;
        };
        operations.FinishPageOutputQueuePage = [](auto) {
            events.push_back("finish");
            return 0;
        };
        operations.AbortPageOutputQueuePage = [](auto) { events.push_back("abort"); };
        operations.JuxioWriteData = [](const char *text, auto length) {
            events.emplace_back(text, length);
        };
        operations.InfGetCancelFlag = []() -> int { return events.size() > cancel_after; };
        hostInstall(operations);

        page = DLpageContextCreate(&state, colorFormatK1, width, height, band_height);
        page->SetFillColor({0});
        page->Erase();
        page->SetFillColor({255});
        // Columns 0 to 8, both included, make the nine pixels. Row 2 is the first row of the
        // second band.
        page->DrawXLine(2, 0, 8);
    }
    ~PageOutput() override { page = nullptr; }

    void print(int how, bool more_copies = false)
    {
        page->Stop();
        QMpage message{};
        // The message gets a reference of its own, which DLRenderer() drops unless more copies
        // follow.
        message.page = RefPtr(page).take();
        message.paperDesc.pageWidth = width;
        message.paperDesc.pageHeight = height;
        message.paperDesc.bandHeight = band_height;
        physQueue queue{
            .etc = message.paperDesc, .driver = &poqDriverOps, .moreCopies = more_copies};
        queue.busy = how != QM_DISCARD_PAGE;
        DLRenderer(&queue, &message, renderer_number, how);
        EXPECT_FALSE(queue.busy);
        // Until its last copy is out, the page keeps the reference of the message.
        EXPECT_EQ(page->refCount, more_copies ? 2 : 1);
        // Drops the reference that was kept for the next copy, because the next print() makes a
        // new message with a new one.
        if (more_copies)
            RefCountRemove(page.get());
    }

    RefPtr<DLcontext> page;
    // These are static because the host lambdas capture nothing. They outlive a test, so the
    // constructor resets them.
    static inline std::vector<std::string> events;
    static inline std::string bytes;
    static inline std::size_t cancel_after;  // so many events
};

TEST_F(PageOutput, gives_the_host_bytes_with_the_leftmost_pixel_first)
{
    std::string expected(height * row_bytes, 0);
    // Row 2 starts at byte 2 * 8 = 16. Eight black pixels fill 0xff, and the ninth is the top bit
    // of 0x80.
    expected.replace(2 * row_bytes, 2, "\xff\x80");
    constexpr bool more_copies = true;
    print(QM_PRINT_THIS_ONE, more_copies);
    EXPECT_THAT(events, ElementsAre("page", "band", "band", "band", "finish"));
    print(QM_PRINT_THIS_ONE);
    // Nothing is cleared between the two runs, so the bytes of both copies stand one after the
    // other.
    EXPECT_EQ(bytes, expected + expected);
}

TEST_F(PageOutput, drops_a_discarded_page)
{
    print(QM_DISCARD_PAGE);
    EXPECT_THAT(events, ElementsAre());
}

TEST_F(PageOutput, aborts_and_closes_a_cancelled_page)
{
    // "page" and the first "band" make two events, and 2 > 1 raises the flag before the second
    // band.
    cancel_after = 1;
    print(QM_PRINT_THIS_ONE);
    EXPECT_THAT(events, ElementsAre("page", "band", "abort", "finish"));
}

TEST_F(PageOutput, reports_a_band_that_fails_and_prints_no_old_pixels)
{
    RefPtr<DLchar> glyph = DLCharCreate(space, 8, 1);
    // Producing no bits makes the glyph fail when its band is rendered. It lies at row 4, in the
    // last band, so two good bands come out first.
    glyph->produceBits = [](auto...) { return 0; };
    page->DrawCharacter(glyph, 0, 4);
    print(QM_PRINT_THIS_ONE);
    EXPECT_THAT(events, ElementsAre("page", "band", "band", HasSubstr("Failed to decompress"),
                                    "abort", "finish"));
}

}  // namespace
