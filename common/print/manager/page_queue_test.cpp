/*
 * Plays short scripts against the queue and compares the order of the sheets. play() feeds pages
 * and ends of runs, and print_all() stands in for the printer: it takes several sheets ahead and
 * delivers them in order, so that pages are freed behind the place where sheets are taken.
 */
#include "common/print/manager/page_queue.h"

#include <deque>

#include "common/base/memory/memory.h"
#include "common/print/manager/engine_messages.h"
#include "testing/board_fixture.h"

class PageQueue : public board_test {
protected:
    // In the script a letter appends a page, "|" ends the run, and "." prints all that can be
    // printed. Returns the letters of the sheets, with the dots.
    std::string play(std::string_view script, std::uint32_t copies)
    {
        std::string printed;
        for (char step : script) {
            if (step == '|') {
                queue.end_run();
            } else if (step == '.') {
                printed += print_all() + '.';
            } else {
                PAGE_DATA *page = page_data_create(mem_system);
                // The letter itself serves as the page number, from which print_all() gets it
                // back.
                page->page_number = static_cast<std::uint16_t>(step);
                page->copies = copies;
                queue.append(page);
            }
        }
        return printed;
    }

    std::string print_all()
    {
        std::string printed;
        std::deque<PAGE_DATA *> in_flight;
        for (;;) {
            // Filled up again after each delivery. An empty queue ends the loop once the last
            // sheet is delivered.
            while (in_flight.size() < engine_pages_in_flight) {
                PAGE_DATA *page = queue.take_sheet();
                if (!page)
                    break;
                in_flight.push_back(page);
            }
            if (in_flight.empty())
                return printed;
            printed += static_cast<char>(in_flight.front()->page_number);
            queue.sheet_delivered(in_flight.front());
            in_flight.pop_front();
        }
    }

    job_page_queue queue;
};

TEST_F(PageQueue, prints_each_run_as_often_as_it_has_copies)
{
    // In "a.b.|." with three copies, the first pass prints a and b as they come, and the end of
    // the run releases the two passes left, "abab". Bars with no page before them change nothing.
    const struct {
        const char *script;
        std::uint32_t copies;
        const char *printed;
    } cases[] = {
        {"ab.c.", 1, "ab.c."},      {"a|b|.", 3, "aaabbb."},          {"abc|.", 2, "abcabc."},
        {"a.b.|.", 3, "a.b.abab."}, {"ab|cd.e|.", 2, "ababcd.ecde."}, {"|a.||b|.|.", 2, "a.abb.."},
    };
    std::uint32_t free_before = mem_get_free_size();
    for (const auto &c : cases) {
        EXPECT_EQ(play(c.script, c.copies), c.printed) << c.script;
        EXPECT_TRUE(queue.is_empty()) << c.script;
    }
    EXPECT_EQ(mem_get_free_size(), free_before);
}

// Otherwise a job that is short of memory would fall into runs of one page.
TEST_F(PageQueue, asks_for_the_end_of_a_run_only_when_no_other_will_free_memory)
{
    // Nothing is printed yet, so the ended run "ab" will still give memory back. After the dot
    // below only 'c' is left, with one copy to go.
    play("ab|c", 2);
    EXPECT_FALSE(queue.holds_only_an_open_run());
    play(".", 2);
    EXPECT_TRUE(queue.holds_only_an_open_run());
}
