// storm.h: clients that leave, cancel or fall silent at any moment, and the check that they leave
// nothing behind in the printer. For a long run:
//
//     PRINTER_MUTATIONS=1000 common_services_escl_test --gtest_filter='*Storm*'
#pragma once

#include "common/base/memory/memory.h"
#include "testing/mutations.h"
#include "testing/printer_fixture.h"
#include "testing/thread_count.h"

// `fixture` is a printer_test.
template <class fixture>
class storm_test : public fixture {
protected:
    // One client, which is disturbed in some way. Rounds count from 0.
    virtual void run_round(unsigned round) = 0;
    // Ends what the rounds have begun, and brings the printer's history of jobs to a known size.
    virtual void come_to_rest() = 0;

    void run_rounds()
    {
        run_round(0);  // what the first client has the printer allocate may stay
        come_to_rest();
        const std::uint32_t memory = mem_get_free_size();
        const unsigned threads = thread_count();
        const unsigned count = mutation_rounds(20);
        for (unsigned round = 1; round <= count && !this->HasFailure(); ++round) {
            SCOPED_TRACE(round);
            run_round(round);
        }
        come_to_rest();
        // The heap's own bookkeeping moves a little with its fragments.
        constexpr std::uint32_t tolerated_loss = 1024;  // bytes
        EXPECT_GE(mem_get_free_size(), memory - tolerated_loss);
        EXPECT_EQ(thread_count(), threads);
    }

    // A random number from 0 to limit - 1.
    unsigned below(unsigned limit) { return random_() % limit; }

    // Mostly for a much shorter time, so that every step of a job is disturbed at times.
    void run_for_up_to(std::chrono::microseconds longest)
    {
        const unsigned limit = static_cast<unsigned>(longest.count()) >> below(20);
        this->board.run_for(std::chrono::microseconds{below(limit + 1)});
    }

private:
    std::mt19937 random_{mutation_seed()};
};
