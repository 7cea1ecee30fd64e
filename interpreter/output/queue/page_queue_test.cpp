// Pages on their way to the renderer: who is asked, on which paper, in how many copies.

#include "interpreter/output/queue/page_queue.h"

#include "interpreter/output/drivers/od.h"
#include "interpreter/runtime/channels/channel.h"
#include "interpreter/runtime/events/event.h"
#include "interpreter/runtime/nodes/job.h"
#include "interpreter/runtime/nodes/runtime_fixture.h"

namespace {

std::vector<int> events;
std::vector<int> renders;  // how each page was to be rendered
physQueue rendered;

int note_event(STnode *, int event, void *)
{
    events.push_back(event);
    return 0;
}

void renderer(physQueue *queue, QMpage *, int, int how)
{
    renders.push_back(how);
    rendered = *queue;
    queue->busy = 0;
}

class PageQueue : public runtime_test {
protected:
    PageQueue()
    {
        events.clear();
        renders.clear();
        paper.tray = OMpaperSource::TRAY1;
        paper.paperSize = OMpaper::A4;
        paper.simplex = 1;
        channel = channelFindByName("IoFireStarter");
        job = jobCreateRequest("test", "PCL5", channel);
        jobRequest(job);
        jobRun(job, nullptr);
        eventInstallLastHandler(note_event, "test");
    }

    void print(int copies) { QMnewpage(renderer, nullptr, ODGetDriver(), job, copies, &paper); }

    PDIpageInfo paper{};
    IOchannel *channel;
    STjob *job;
};

TEST_F(PageQueue, asks_renders_and_forgets_the_page)
{
    std::size_t used = bitfieldBytesInUse();
    QMstartjob(job);
    print(1);
    QMendjob(job);
    EXPECT_THAT(events, testing::ElementsAre(SIDEQUEUED, PAGEPRINT, PAGE_COUNTER, SIDECOMPLETE,
                                             PAGEDELETE, JOBQEMPTY));
    EXPECT_THAT(renders, testing::ElementsAre(QM_PRINT_THIS_ONE));
    EXPECT_THAT(console, testing::HasSubstr("ACCUMTIME total(incl/excl pg 1): pages=1 "));

    jobEndRunning(job, NODE_EOJ_NORMAL);
    EXPECT_EQ(jobFirstPrinting(), nullptr);
    EXPECT_LT(bitfieldBytesInUse(), used);
}

TEST_F(PageQueue, leaves_copies_to_the_output_driver)
{
    constexpr int copies = 3, collated_copies = -copies;  // QMnewpage() tells them by the sign
    for (int wanted : {copies, collated_copies}) {
        print(wanted);
        EXPECT_EQ(rendered.etc.copies, copies);
        EXPECT_FALSE(jobInQueue(job));
        EXPECT_FALSE(jobSidesOutstanding(job));
    }
    EXPECT_EQ(renders.size(), 2);
}

TEST_F(PageQueue, drops_pages_that_were_not_asked_for)
{
    channel->firstPage = 2;
    channel->lastPage = 2;
    for (int page = 1; page <= 3; ++page) {
        channel->pagesCompleted = page - 1;
        print(1);
    }
    EXPECT_THAT(renders, testing::ElementsAre(QM_DISCARD_PAGE, QM_PRINT_THIS_ONE, QM_DISCARD_PAGE));
}

TEST_F(PageQueue, prints_although_the_engine_has_left_a_message)
{
    eventPost(PAPEROUT, nullptr, __FILE__, __LINE__);
    print(1);
    EXPECT_THAT(renders, testing::ElementsAre(QM_PRINT_THIS_ONE));
}

struct tray_case {
    const char *name;
    int size1, size2;  // of the paper in the trays 1 and 2; 0: the tray is out
    int source;        // asked for, with A4
    int granted;

    friend void PrintTo(const tray_case &self, std::ostream *out) { *out << self.name; }
};

class Trays : public PageQueue, public testing::WithParamInterface<tray_case> {
protected:
    static void set_tray(int insertion, int removal, int size)
    {
        eventPost(size ? insertion : removal, STdetailOf(size), __FILE__, __LINE__);
    }
};

TEST_P(Trays, are_chosen_by_size_then_source)
{
    OMSetCurrentEnum(OMTRAY3_INSERTED, OMPRINTER, OMtrayInserted::OUT);
    set_tray(TRAY1INSERT, TRAY1REMOVE, GetParam().size1);
    set_tray(TRAY2INSERT, TRAY2REMOVE, GetParam().size2);
    paper.tray = GetParam().source;
    print(1);
    EXPECT_EQ(rendered.tray, GetParam().granted);
    EXPECT_EQ(rendered.paperSize, OMpaper::A4);
}

INSTANTIATE_TEST_SUITE_P(
    , Trays,
    testing::Values(
        tray_case{"size_before_source", OMpaper::A4, OMpaper::LETTER, OMpaperSource::TRAY2,
                  OMpaperSource::TRAY1},
        tray_case{"exact", OMpaper::A4, OMpaper::A4, OMpaperSource::TRAY1, OMpaperSource::TRAY1},
        tray_case{"no_tray_has_the_size", OMpaper::LEGAL, OMpaper::LETTER, OMpaperSource::TRAY1,
                  OMpaperSource::TRAY1},
        tray_case{"only_one_tray", 0, OMpaper::LETTER, OMpaperSource::TRAY1, OMpaperSource::TRAY2},
        tray_case{"no_tray", 0, 0, OMpaperSource::TRAY1, OMpaperSource::TRAY1}),
    [](const auto &info) { return info.param.name; });

TEST_F(PageQueue, counts_each_copy_that_was_printed)
{
    int before = OMGetCurrentInt(OMNPAGES, OMSYSTEM);
    print(1);
    print(3);
    QMnewpage(
        [](physQueue *queue, QMpage *, int, int) {
            queue->abort = 1;  // so that it isn't counted
            queue->busy = 0;
        },
        nullptr, ODGetDriver(), job, 1, &paper);
    channel->lastPage = 1;
    print(1);  // is dropped
    EXPECT_EQ(OMGetCurrentInt(OMNPAGES, OMSYSTEM), before + 4);
    EXPECT_EQ(OMGetDefaultInt(OMNPAGES, OMSYSTEM), before + 4);
}

}  // namespace
