// test_job.h: print jobs of made-up pages, sent through the print job API as a parser sends them.
// For tests that derive from printer_test.
//
//     test_page page{.size = media_a5, .seed = 7};
//     test_job job{{page}};
//     ASSERT_TRUE(wait_until_idle());
//     EXPECT_TRUE(same_sheet(sheets[0], expected_sheet(page)));
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "common/pages/job/print_job_info.h"
#include "common/pages/job/print_records.h"
#include "common/system/pipes/connect_mgr.h"
#include "machine/engine/sheet.h"

// A rectangle of random dots. Lengths are in dots, but for custom_size.
struct test_page {
    media_size_t size = media_a6;
    media_dims custom_size;
    unsigned seed = 0;
    unsigned bits_per_dot = 1;  // 1, 2 or 4
    unsigned left = print_margin_dots, top = print_margin_dots;
    unsigned width = 500, rows = 300;
    unsigned band_rows = 100;
    media_type_t type = media_type_plain;
    std::uint8_t density = print_density_normal;
    // Replaces a band's rows with their compressed form, and describes that.
    std::function<void(std::string &band, unsigned rows, compression_info_t &)> compress;
};

// What has to come out of the printer.
machine::sheet expected_sheet(const test_page &page);

struct test_job_options {
    DOCTYPE type = e_ZJS_DOCUMENT;
    std::uint32_t copies = 1;
    bool collate = false;
    // In manual duplex, the index of the first page for the backs; 0: single-sided.
    std::size_t first_back = 0;
};

// Sends its pages in a thread that all test jobs share, one job after the other. It must live until
// it is over.
class test_job {
public:
    explicit test_job(std::vector<test_page> pages, test_job_options options = {});
    ~test_job();
    test_job(const test_job &) = delete;
    test_job &operator=(const test_job &) = delete;

    void cancel();
    bool is_over() const { return is_sent_ && outcome_; }
    // completed, aborted or canceled; nothing before the job has ended
    std::optional<print_job_event> outcome() const { return outcome_; }

private:
    static void run_source();
    void send();

    std::vector<test_page> pages_;
    test_job_options options_;
    IOReg pipe_;  // only carries the job's events
    bool is_sent_ = false;
    std::optional<print_job_event> outcome_;
};
