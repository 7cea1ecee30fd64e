// parser_fixture.h: a board on which the parsers send their jobs to a recorder.
#pragma once

#include "common/pages/job/print_job_info.h"
#include "common/print/parsers/support/documents_fixture.h"
#include "common/print/parsers/support/recorder_fixture.h"
#include "common/system/platform/platform.h"
#include "testing/board_fixture.h"
#include "testing/settings_store.h"

class parser_test : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        start_platform();
        recorder.start();
    }

    // Serves one connection, and expects that its jobs leave no memory behind.
    void serve(host &sender, const print_ticket &ticket = {})
    {
        recorder.jobs.clear();
        std::uint32_t in_use = print_mlimiter()->current;
        print_job_info_create(sender.pipe)->ticket = ticket;
        recorder.serve(sender);
        end_reason = sender.pipe->job_info->end_reason;
        print_job_info_destroy(sender.pipe);
        EXPECT_EQ(print_mlimiter()->current, in_use);
    }

    // Returns what the printer has answered.
    std::string send(std::string data, const print_ticket &ticket = {})
    {
        host sender{std::move(data)};
        serve(sender, ticket);
        connmgr_unregister_pipe(sender.pipe);
        return sender.answer;
    }

    // For each job its number of whole pages, with "!" if it was aborted or cancelled: "2! 1".
    std::string summary() const
    {
        std::string text;
        for (const recorded_job &job : recorder.jobs)
            text += (text.empty() ? "" : " ") + std::to_string(job.pages.size()) +
                    (job.end == MSG_JOBEND ? "" : "!");
        return text;
    }

    const recorded_page &page(std::size_t index = 0, std::size_t job = 0) const
    {
        return recorder.jobs.at(job).pages.at(index);
    }

    job_recorder recorder;
    print_end_reason end_reason = print_end_normal;
};
