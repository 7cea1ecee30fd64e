/*
 * Talks to the LPD port as a client does, and judges it by the acknowledgement bytes that come
 * back and by the sheets that come out. The file helpers build complete subcommands as strings, so
 * a test can join, cut or damage them before sending. Tests without timing send a whole
 * conversation through `talk` and then count with `printed`, which also empties the list of
 * sheets. The others hold their sockets open and let time pass with `board.run_for`, because their
 * subject is a client that waits, stalls or is interrupted.
 */
#include <gmock/gmock.h>

#include "common/services/channels/document_fixture.h"
#include "common/services/channels/net_io.h"
#include "common/services/lpd/lpd.h"
#include "common/services/raw/raw_io.h"
#include "common/settings/oid/oid_names.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "testing/mutations.h"
#include "testing/network_fixture.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;

// What a client sends, with "q" for the queue.
const std::string receive_job{lpd_receive_job, 'q', '\n'};
const std::string short_queue_state{lpd_short_queue_state, 'q', '\n'};
const std::string long_queue_state{lpd_long_queue_state, 'q', '\n'};
// Unlike the other subcommands it has no size and name, so `receive_subcommand` must recognise it
// before it parses the operands.
const std::string abort_job{lpd_abort_job, '\n'};

// The printer answers each line and each file with one byte.
const std::string accepted{'\0'}, refused{'\1'};

class Lpd : public network_test {
protected:
    // A subcommand with its file. The job's number is 042.
    static std::string file(char code, const std::string &name, const std::string &data)
    {
        // The size counts the data without the closing zero byte: "abc" gives the code, "3 name",
        // a line feed, the three bytes and the zero.
        return code + std::to_string(data.size()) + " " + name + "\n" + data + '\0';
    }
    static std::string data_file(const std::string &data)
    {
        // The name must equal the operand of the control file's "l" lines, since copies are
        // counted by comparing the two. Its characters 3 to 5 are the job's number, "042".
        return file(lpd_data_file, "dfA042host", data);
    }
    // By Ada, with the title "letter"; an "l" line for each copy.
    static std::string control_file(const std::string &more = {})
    {
        // "H" is no command that the printer acts on. "P" and "J" set what the queue's listing
        // shows.
        return file(lpd_control_file, "cfA042host", "Hhost\nPada\nJletter\nldfA042host\n" + more);
    }

    // Returns all that the printer answers.
    static std::string talk(const std::string &text)
    {
        test_socket client = connect(net_lpd_port);
        client.write(text);
        // Ends the printer's wait for another subcommand, so that it closes and `read_to_end` can
        // return.
        client.end_writing();
        return client.read_to_end();
    }

    std::size_t printed()
    {
        EXPECT_TRUE(wait_until_idle());
        // Leaves the list empty, so that the next case counts from zero.
        return std::exchange(sheets, {}).size();
    }
};

TEST_F(Lpd, prints_with_the_files_in_either_order_and_with_or_without_a_size)
{
    std::string page = urf_document();
    // The last two don't know the file's size yet, and give 0 or an absurd one.
    const struct {
        std::string subcommands;
        // A job with a control file and a sized data file gets 1 + 2 + 2 = 5. A data file without
        // a known size gets only its header's byte, which makes 1 + 2 + 1 = 4.
        std::size_t acknowledgements;  // of the job, of a file's header, and of a file with a size
        // Two more "l" lines make three copies, but only when the control file comes first. Behind
        // the data file it comes too late, and one sheet is printed for each data file.
        std::size_t sheets;
    } cases[] = {
        {control_file() + data_file(page), 5, 1},
        {data_file(page) + control_file(), 5, 1},
        {control_file("ldfA042host\nldfA042host\n") + data_file(page), 5, 3},
        {data_file(page) + data_file(page) + control_file(), 7, 2},
        {control_file() + std::string{lpd_data_file} + "0 dfA042host\n" + page, 4, 1},
        {control_file() + std::string{lpd_data_file} + "125899906843000 dfA042host\n" + page, 4, 1},
    };
    for (const auto &each : cases) {
        SCOPED_TRACE(&each - cases);
        EXPECT_EQ(talk(std::string{lpd_receive_job} + "any-queue\n" + each.subcommands),
                  std::string(each.acknowledgements, '\0'));
        EXPECT_EQ(printed(), each.sheets);
    }
}

TEST_F(Lpd, refuses_bad_subcommands_and_files_that_are_cut_short)
{
    constexpr char unknown_code = 7;
    // In turn: a sign that an unsigned number can't have, no space after the size, a control file
    // above 64 KiB, an unknown code, and a size that overflows 64 bits.
    const std::pair<char, std::string> bad_subcommands[] = {
        {lpd_data_file, "-5 df"},
        {lpd_data_file, "12"},
        {lpd_control_file, "99999999 cf"},
        {unknown_code, "1 x"},
        {lpd_data_file, "99999999999999999999999 df"},
    };
    for (const auto &[code, operands] : bad_subcommands)
        EXPECT_EQ(talk(receive_job + code + operands + "\n"), accepted + refused) << operands;
    // The cut falls behind the header's line, so the header is still accepted and only the file is
    // refused.
    EXPECT_EQ(talk(receive_job + data_file(urf_document()).substr(0, 100)),
              accepted + accepted + refused);
    // Longer than the 1024 bytes that `read_line` takes. It then returns an empty line, which
    // matches no command, and the connection closes without an answer.
    const std::string endless_line(5000, 'x');
    EXPECT_EQ(talk(endless_line), "");
    EXPECT_EQ(printed(), 0);
}

TEST_F(Lpd, clients_whose_commands_trickle_in_make_way_for_a_job)
{
    std::list<test_socket> trickling;
    // Takes every place, so the good client can be served only if one of these is given up.
    for (std::size_t i = 0; i < net_io_most_print_clients; ++i) {
        trickling.push_back(connect(net_lpd_port));
        trickling.back().write(receive_job);
    }
    const std::string start_of_subcommand{lpd_control_file};
    test_socket good = connect(net_lpd_port);
    good.write(receive_job + data_file(urf_document()));
    good.end_writing();
    // At most 20 bytes arrive on each line, so neither a line feed nor the limit on a line's
    // length ends the wait.
    for (int second = 0; second < 20; ++second) {
        for (const test_socket &each : trickling)
            each.write(start_of_subcommand);
        board.run_for(1s);
    }
    EXPECT_EQ(printed(), 1);
}

TEST_F(Lpd, lets_a_client_pause_within_its_job_while_many_others_wait)
{
    test_socket slow = connect(net_lpd_port);
    slow.write(receive_job + control_file());
    std::list<test_socket> others;
    for (int i = 0; i < 20; ++i) {
        others.push_back(connect(net_lpd_port));
        others.back().write(receive_job + control_file());
    }
    board.run_for(10s);
    // Ten seconds after its control file, the slow client must still have its connection and its
    // job. The five zero bytes cover the job and both files.
    slow.write(data_file(urf_document()));
    slow.end_writing();
    EXPECT_EQ(slow.read_to_end(), std::string(5, '\0'));
    EXPECT_EQ(printed(), 1);
}

TEST_F(Lpd, lists_a_waiting_job_and_aborts_it)
{
    EXPECT_THAT(talk(short_queue_state), HasSubstr("no entries"));
    // Without paper the job can't finish, so it is still in the queue when the second connection
    // asks.
    order("unload");
    test_socket client = connect(net_lpd_port);
    client.write(receive_job + control_file() + data_file(urf_document()));
    ASSERT_TRUE(wait_for_status(status_paper_out));
    EXPECT_THAT(talk(long_queue_state), AllOf(HasSubstr("Paper out"), HasSubstr("ada"),
                                              HasSubstr("042"), HasSubstr("letter")));

    client.write(abort_job);
    // One for the job, two for each file, and one for the abort.
    EXPECT_EQ(client.read(6), std::string(6, '\0'));
    order("load auto");
    EXPECT_EQ(printed(), 0);
}

TEST_F(Lpd, refuses_a_file_that_the_switch_off_interrupts)
{
    order("unload");
    send(urf_document());
    ASSERT_TRUE(wait_for_status(status_paper_out));
    test_socket client = connect(net_lpd_port);
    client.write(receive_job + data_file(urf_document()));
    // Only the job and the file's header are acknowledged so far; the third byte waits for the
    // file's outcome.
    EXPECT_EQ(client.read(2), std::string(2, '\0'));
    board.run_for(1s);
    sys_job_mgr_cancel_all();
    EXPECT_EQ(client.read(1), refused);
}

TEST_F(Lpd, refuses_a_file_whose_host_is_silent_while_others_wait)
{
    test_socket silent = connect(net_lpd_port);
    silent.write(receive_job + data_file(urf_document()).substr(0, 100));
    board.run_for(1s);
    // The second client gets its file through although the first is in the middle of its own,
    // which is then refused as cut short.
    EXPECT_EQ(talk(receive_job + data_file(urf_document())), std::string(3, '\0'));
    EXPECT_EQ(silent.read(3), accepted + accepted + refused);
}

TEST_F(Lpd, holds_up_no_switch_off_with_files_that_have_yet_to_come)
{
    order("unload");
    send(urf_document());
    ASSERT_TRUE(wait_for_status(status_paper_out));
    const std::string file = data_file(urf_document());
    test_socket begun = connect(net_lpd_port), announced = connect(net_lpd_port);
    begun.write(receive_job + file.substr(0, 100));
    // Stops right after the header's line feed, so this file has been accepted but none of its
    // bytes has come.
    announced.write(receive_job + file.substr(0, file.find('\n') + 1));
    board.run_for(1s);
    const std::uint32_t start = tx_time_get();
    sys_job_mgr_cancel_all();
    // The switch-off waits for hosts that are owed an answer, so it must end these two files
    // itself and not wait for their data.
    EXPECT_LT(tx_time_get() - start, 3 * TX_TICKS_PER_SECOND);
    for (test_socket *client : {&begun, &announced})
        EXPECT_EQ(client->read(3), accepted + accepted + refused);
}

TEST_F(Lpd, ten_clients_of_both_ports_at_once_get_their_sheets_unmixed)
{
    constexpr unsigned clients = 10;
    std::vector<test_socket> sockets;
    std::vector<std::string> streams;
    for (unsigned i = 0; i < clients; ++i) {
        // The second argument differs for each client, so that sheets of different clients can be
        // told apart.
        std::string job = urf_document(2, 20 + 40 * i);
        sockets.push_back(connect(i % 2 ? net_lpd_port : net_raw_print_port));
        streams.push_back(i % 2 ? receive_job + data_file(job) + control_file() : job);
    }
    for (std::size_t at = 0; at < 1000; at += 100) {
        for (unsigned i = 0; i < clients; ++i)
            sockets[i].write(
                std::string_view{streams[i]}.substr(std::min(at, streams[i].size()), 100));
        board.run_for(50ms);
    }
    for (const test_socket &each : sockets)
        each.end_writing();
    for (const test_socket &each : sockets)
        each.read_to_end();
    ASSERT_TRUE(wait_for_sheets(2 * clients));
    // Clients may finish in any order, but the two sheets of each must be neighbours, and must
    // differ from the earlier pairs.
    for (unsigned i = 0; i < 2 * clients; i += 2) {
        EXPECT_TRUE(same_sheet(sheets[i], sheets[i + 1]));
        for (unsigned earlier = 0; earlier < i; earlier += 2)
            EXPECT_FALSE(same_sheet(sheets[i], sheets[earlier]));
    }
}

TEST_F(Lpd, follows_its_switch)
{
    ASSERT_EQ(oid_set_uint32(OID_NETWORK_LPD_ENABLED, 0, 0), 0);
    board.run_for(100ms);
    EXPECT_FALSE(connect(net_lpd_port).is_open());
}

TEST_F(Lpd, survives_damaged_conversations)
{
    const std::string seed = receive_job + control_file() +
                             data_file("\033%-12345X@PJL INFO ID\r\n") + abort_job + control_file();
    mutator damage;
    for (unsigned round = mutation_rounds(100); round > 0; --round)
        talk(damage(seed));
    // An empty queue shows that each damaged job has removed its entry. The good job after it
    // shows that the port still prints.
    EXPECT_THAT(talk(short_queue_state), HasSubstr("no entries"));
    talk(receive_job + data_file(urf_document()));
    EXPECT_EQ(printed(), 1);
}

}  // namespace
