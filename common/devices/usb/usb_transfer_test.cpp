// usb_transfer_test.cpp: what the port's endpoints carry, at both speeds, through breaks and sleep.
#include <gmock/gmock.h>

#include "common/base/digest/checksum.h"
#include "common/base/memory/memory.h"
#include "common/devices/usb/usb_device.h"
#include "common/network/http/http_resource.h"
#include "common/print/parsers/acl/block_fixture.h"
#include "common/services/channels/document_fixture.h"
#include "common/system/pipes/acl.h"
#include "common/system/power/pwr_mgr.h"
#include "common/system/power/pwr_schema.h"
#include "testing/mutations.h"
#include "testing/usb_fixture.h"

namespace {

using testing::HasSubstr;
using testing::StartsWith;

// Endpoints are handed out in the order in which the interfaces are added, so these numbers depend
// on that order.
constexpr unsigned printer_endpoint = 1, web_endpoint = 4;
constexpr unsigned web_ipp_endpoint = 7;  // of IPP, the second setting of the web interface

// What acl_test_in sends.
std::string counting_words(std::size_t size)
{
    // Each word differs from the others, so a lost, repeated or swapped packet shows. A rest of
    // fewer than 4 bytes stays zero: 513 bytes are the words 0 to 127 and one zero byte.
    std::vector<std::uint8_t> data(size);
    byte_writer out{data};
    for (std::uint32_t word = 0; out.left() >= 4; ++word)
        out.be32(word);
    return std::string{as_text(data)};
}

class UsbTransfers : public usb_test {
protected:
    // The printer does the comparison: the block announces the length and the checksum, the data
    // follows in a write of its own, and the answer's status tells whether both agreed.
    bool arrives_unchanged(const std::string &data)
    {
        write(printer_endpoint,
              acl_block(acl_test_out, data.size(), inet_checksum(data.data(), data.size())));
        write(printer_endpoint, data);
        // An answer has the command's code and its status behind a mark of two bytes.
        constexpr unsigned is_right = 1;
        return read(printer_endpoint).substr(2, 4) ==
               big_endian(acl_test_out, 2) + big_endian(is_right, 2);
    }

    // The values are the numbers of the alternate settings, 0 and 1, and go into the request as
    // they are.
    enum web_setting : std::uint16_t { http, ipp };
    // As a program of the host does when it takes the web interface.
    void take_web_interface(web_setting setting)
    {
        constexpr std::uint16_t web_interface = 2;
        control(usb_to_interface, usb_set_interface, setting, web_interface);
    }

    // The assertion leaves only this helper when it fails, and the calling test goes on.
    void fall_asleep()
    {
        ASSERT_TRUE(wait_until([] { return pwr_mgr_get_state() == pwr_mgr_low_e; }, 300s));
    }
};

// The sizes lie around a high-speed packet of 512 bytes and a descriptor's 16384. In a single
// write to the host, 16385 bytes go as one chunk, because the rest of 1 byte is too short for its
// own, while 16500 are split into 16384 and 116. Sizes 512 and 16384 are whole packets at both
// speeds, so no short packet marks their end.
TEST_F(UsbTransfers, lengths_around_packets_and_descriptors_pass_both_ways_at_both_speeds)
{
    for (bool high_speed : {true, false}) {
        attach(high_speed);
        write(printer_endpoint, enter_acl);
        for (std::size_t size : {0, 1, 511, 512, 513, 16384, 16385, 16500, 100000}) {
            SCOPED_TRACE(size);
            EXPECT_TRUE(arrives_unchanged(counting_words(size)));
            write(printer_endpoint, acl_block(acl_test_in, size));
            EXPECT_EQ(read(printer_endpoint).size(), acl_block_size);
            // For size 0 the answer block is all that comes.
            if (size > 0) {
                EXPECT_EQ(read(printer_endpoint, 1 << 20), counting_words(size));
            }
        }
    }
}

// Without paper the printer stops taking data, so the printer endpoint is stuck in both
// directions: a read that nothing answers and a write that can't finish. The control endpoint and
// the web interface must work meanwhile.
TEST_F(UsbTransfers, a_waiting_endpoint_holds_up_no_other)
{
    attach();
    order("unload");
    pending answer = start_read(printer_endpoint, 512);
    std::string long_job = urf_document(200);
    pending job = start_write(printer_endpoint, long_job + long_job);
    ASSERT_TRUE(wait_for_status(status_paper_out));
    EXPECT_EQ(control(usb_from_printer, usb_get_port_status, 0, 0, 1).status, status::done);
    write(web_endpoint, "GET /index.html HTTP/1.1\r\nHost: localhost\r\n\r\n");
    EXPECT_THAT(read(web_endpoint), StartsWith("HTTP/1.1 200"));
    // Both must still be waiting here, or the requests above would have met no held-up endpoint.
    EXPECT_FALSE(*answer || *job);
}

// The request fills two packets of 512 bytes exactly, so no short packet tells the receiver that
// it is over. An answer within a second shows that the printer didn't sit out a timeout first.
TEST_F(UsbTransfers, an_http_request_of_whole_packets_is_answered_at_once_on_an_ipp_interface)
{
    attach();
    take_web_interface(ipp);
    std::string request = "GET /index.html HTTP/1.1\r\nHost: localhost\r\nX: ";
    constexpr std::string_view end = "\r\n\r\n";
    constexpr std::size_t two_packets = 1024;
    // The padding is worked out from the length so far and the closing blank line, which brings
    // the total to 1024.
    request += std::string(two_packets - end.size() - request.size(), 'x') + std::string{end};
    auto before = machine::now();
    write(web_ipp_endpoint, request);
    EXPECT_THAT(read(web_ipp_endpoint), StartsWith("HTTP/1.1 200"));
    EXPECT_LT(machine::now() - before, 1s);
}

// Each round reads just the first packet and leaves the rest of the answer unread, as a killed
// program would. Selecting the setting again must discard that rest, or the second read would
// begin in the middle of the first answer.
TEST_F(UsbTransfers, a_program_gets_no_rest_of_an_answer_that_a_killed_one_had_asked_for)
{
    attach();
    for (int program = 0; program < 2; ++program) {
        take_web_interface(http);
        write(web_endpoint, "GET /index.html HTTP/1.1\r\nHost: localhost\r\n\r\n");
        EXPECT_THAT(read(web_endpoint, 512), StartsWith("HTTP/1.1 200"));
    }
}

// Sends pieces until one is refused or no memory is left, so the host's reading sets the pace. A
// piece that was accepted isn't touched again; the one that ended the loop is freed here.
void answer_endlessly(http_request_t request, http_resource_event_t event, void *)
{
    constexpr std::uint32_t size = 65536;
    if (event != http_event_request)
        return;
    http_resource_set_status(request, http_ok);
    http_resource_send_header(request);
    void *piece;
    while ((piece = mem_calloc(1, size)) && http_resource_send_data(request, piece, size) == 0) {
    }
    mem_free(piece);
    http_resource_reset(request);
}

TEST_F(UsbTransfers, a_host_that_reads_slowly_holds_back_the_answer_instead_of_filling_the_memory)
{
    http_resource_register("/endless", http_all_ports, nullptr, answer_endlessly, nullptr);
    attach();
    std::uint32_t free_before = mem_get_free_size();
    const std::function<void()> ways_to_leave[] = {
        [&] { attach(); },            // resets the bus in the middle of the answer
        [&] { board.run_for(60s); },  // stops reading
    };
    for (const auto &leave : ways_to_leave) {
        write(web_endpoint, "GET /endless HTTP/1.1\r\nHost: localhost\r\n\r\n");
        for (int piece = 0; piece < 3; ++piece) {
            EXPECT_GT(read(web_endpoint).size(), 0);
            board.run_for(1s);
            // The allowance is less than eight pieces of 65536 bytes, so an answer that piled up
            // unread would soon exceed it.
            EXPECT_GT(mem_get_free_size() + 500'000, free_before);
        }
        leave();
        // The endless answer must be given up by now, since the next thing to arrive has to be the
        // start of a new one.
        write(web_endpoint, "GET /index.html HTTP/1.1\r\nHost: localhost\r\n\r\n");
        EXPECT_THAT(read(web_endpoint), StartsWith("HTTP/1.1 200"));
    }
}

// Each round sends part of a job, breaks off in one of the ways below, and then expects exactly
// one sheet from a complete job.
TEST_F(UsbTransfers, after_a_break_anywhere_in_a_job_the_next_prints_and_no_memory_is_lost)
{
    const std::function<void()> breaks[] = {
        [&] {
            board.usb().unplug();
            board.run_for(100ms);
            attach();
        },
        [&] { attach(); },
        [&] { control(usb_to_printer, usb_soft_reset); },
        [&] { control(usb_to_interface, usb_set_interface); },  // as when a program lets go of it
        [] {},  // as when one is killed that writes to /dev/usb/lp0
    };
    const std::string job = urf_document(1, 900);
    attach();
    std::uint32_t free_before = 0;
    mutator dice;
    for (unsigned round = 0; round < mutation_rounds(12); ++round) {
        SCOPED_TRACE(round);
        // At least one byte is sent, but never the whole job, which would print a sheet of its
        // own.
        start_write(printer_endpoint, job.substr(0, 1 + dice.below(job.size() - 1)));
        // Waits 1, 301 or 601 ms, so that the break meets the job at different stages.
        board.run_for(dice.below(3) * 300ms + 1ms);
        breaks[round % std::size(breaks)]();
        write(printer_endpoint, job);
        ASSERT_TRUE(wait_for_sheets(1));
        ASSERT_TRUE(wait_until_idle());
        // Emptying the list here lets the next round count from zero.
        EXPECT_EQ(std::exchange(sheets, {}).size(), 1);
        // Measured after the first round, so that what is allocated once and kept doesn't count as
        // lost.
        if (round == 0)
            free_before = mem_get_free_size();
    }
    EXPECT_GE(mem_get_free_size(), free_before);
}

// The data has reached the printer when the write is done, so the loss of the cable must not cost
// any page.
TEST_F(UsbTransfers, a_job_prints_whole_when_the_host_leaves_the_moment_its_write_returns)
{
    auto write_and_unplug = [&](const std::string &job) {
        bool has_left = false;
        attach();
        board.usb().submit({.endpoint = {printer_endpoint},
                            .data = {job.begin(), job.end()},
                            .done = [&](const machine::usb_result &) {
                                // Unplugs from within the completion itself, so that no time
                                // passes between the two.
                                board.usb().unplug();
                                has_left = true;
                            }});
        ASSERT_TRUE(wait_until([&] { return has_left; }));
    };
    for (std::uint8_t pages : {1, 3, 8}) {
        // The plus turns the number into an int, which is printed as a number and not as a
        // character.
        SCOPED_TRACE(+pages);
        write_and_unplug(urf_document(pages));
        ASSERT_TRUE(wait_for_sheets(pages));
        ASSERT_TRUE(wait_until_idle());
        EXPECT_EQ(std::exchange(sheets, {}).size(), pages);
    }

    // The next host resets the bus and sends its job while the first one hasn't printed yet.
    order("unload");
    write_and_unplug(urf_document(3));
    attach();
    start_write(printer_endpoint, urf_document(2));
    ASSERT_TRUE(wait_for_status(status_paper_out));
    order("load auto");
    // Three pages of the first host and two of the second: the bus reset must not discard a job
    // that was already received.
    ASSERT_TRUE(wait_for_sheets(5));
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(sheets.size(), 5);
}

// Sleeps twice: first without a cable, so that plugging in has to wake the printer, then with a
// read outstanding, so that the job's first packet has to.
TEST_F(UsbTransfers, plugging_in_and_a_job_wake_the_sleeping_printer)
{
    fall_asleep();
    attach();
    start_read(printer_endpoint, 512);  // as a host's printer driver does
    fall_asleep();
    EXPECT_EQ(write(printer_endpoint, urf_document()), status::done);
    EXPECT_TRUE(wait_for_sheets(1));
}

// Of the 4000 bytes, 1024 are read before the printer sleeps and 2976 after it. Put together they
// must have no gap and no repetition. The second sleep checks that data from the host wakes the
// port at this level too.
TEST_F(UsbTransfers, at_the_reduced_level_a_half_sent_answer_goes_on_where_it_was)
{
    attach();
    write(printer_endpoint, enter_acl + acl_block(acl_test_in, 4000) + exit_language);
    // Takes the answer block, which comes ahead of the data.
    read(printer_endpoint);
    std::string data = read(printer_endpoint, 1024);
    pwr_mgr_set_driver_mode("usbd", pwr_mgr_reduced_power_e);
    fall_asleep();
    EXPECT_EQ(data + read(printer_endpoint), counting_words(4000));
    fall_asleep();
    write(printer_endpoint, urf_document());
    EXPECT_TRUE(wait_for_sheets(1));
}

}  // namespace
