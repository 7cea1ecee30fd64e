/*
 * Tests the IPP server from outside, through HTTP clients on its network ports and through a USB
 * interface. The tests send whole, damaged or unfinished messages and compare the HTTP status, the
 * IPP status or single attributes of the answer. An answer refused at the HTTP level is read with
 * begin() and read_answer(), while ask() gives the IPP answer. Time is that of the simulated
 * board, which the tests advance themselves.
 */
#include "common/base/memory/memory.h"
#include "common/services/ipp/ipp.h"
#include "common/services/ipp/ipp_fixture.h"
#include "common/settings/oid/oid_names.h"
#include "testing/command.h"
#include "testing/usb_fixture.h"

using namespace testing;

namespace {

using enum ipp_operation;
using enum ipp_status;

class IppServer : public ipp_test {};
class IppOverUsb : public usb_test {};

TEST_F(IppServer, refuses_bad_requests_and_keeps_the_connection)
{
    const std::string page = urf_document(), good = ipp_message(GET_PRINTER_ATTR);
    // Two attributes of 40,000 bytes each bring the message above 80,000 bytes, more than the
    // server accepts.
    const std::string fax = "ipp://printer/ipp/faxout",
                      large = keyword("a", std::string(40'000, 'x'));
    // The same value is used twice below: with fidelity demanded, 100 copies get the job refused,
    // without it the value is ignored or replaced and the request succeeds. It opens the job
    // group, so operation attributes have to come before it.
    const std::string copies = job_group + integer("copies", 100);
    // An IPP message starts with two bytes of version, two of operation and four of request id.
    // The cases that replace bytes 0 and 1, or byte 7, therefore change the version, or the last
    // byte of the id, and leave the rest intact.
    const std::pair<std::string, ipp_status> cases[] = {
        {"", CLI_BAD_REQUEST},
        {good.substr(0, 30), CLI_BAD_REQUEST},
        {std::string(2, '\0') + good.substr(2), SRV_VERSION_NOT_SUPPORTED},  // version 0.0
        {good.substr(0, 7) + '\0' + good.substr(8), CLI_BAD_REQUEST},        // request id 0
        {ipp_message(GET_PRINTER_ATTR, large + large), CLI_REQUEST_ENTITY_TOO_LARGE},
        {ipp_message(GET_JOBS, "", "invalid"), CLI_BAD_REQUEST},
        {ipp_message(GET_JOBS, "", "ipp://printer"), OK},
        {ipp_message(GET_JOBS, keyword("which-jobs", "all")),
         CLI_ATTRIBUTES_OR_VALUES_NOT_SUPPORTED},
        {ipp_message(GET_JOBS, keyword("limit", "one")), CLI_BAD_REQUEST},
        {ipp_message(GET_JOBS, keyword("which-jobs", std::string(256, 'x'))),
         CLI_REQUEST_VALUE_TOO_LONG},
        {ipp_message(PAUSE_PRINTER), SRV_OPERATION_NOT_SUPPORTED},
        {ipp_message(IDENTIFY_PRINTER), OK},
        {ipp_message(CANCEL_JOB), CLI_BAD_REQUEST},
        {ipp_message(CANCEL_JOB, integer("job-id", 42)), CLI_NOT_FOUND},
        {ipp_message(GET_JOB_ATTR, keyword("job-uri", "/ipp/print/job-id:64z")), CLI_BAD_REQUEST},
        {ipp_message(SEND_DOCUMENT, boolean("last-document", true)) + page, CLI_NOT_POSSIBLE},
        {ipp_message(SEND_DOCUMENT, job_id(0)) + page, CLI_BAD_REQUEST},
        {ipp_message(PRINT_JOB, keyword("job-name", "caf\xE9")) + page, CLI_DOCUMENT_FORMAT_ERROR},
        {ipp_message(PRINT_JOB, integer("requesting-user-name", 1)) + page, CLI_BAD_REQUEST},
        {ipp_message(PRINT_JOB, keyword("document-format", "application/pdf")) + page,
         CLI_DOCUMENT_FORMAT_NOT_SUPPORTED},
        {ipp_message(PRINT_JOB, keyword("compression", "deflate")) + page,
         CLI_COMPRESSION_NOT_SUPPORTED},
        {ipp_message(PRINT_JOB, boolean("ipp-attribute-fidelity", true) + copies) + page,
         CLI_ATTRIBUTES_OR_VALUES_NOT_SUPPORTED},
        {ipp_message(VALIDATE_JOB, copies), OK_IGNORED_OR_SUBSTITUTED_ATTRIBUTES},
        {ipp_message(PRINT_JOB, "", fax) + page, CLI_BAD_REQUEST},
        {ipp_message(CREATE_JOB, "", fax), CLI_NOT_FOUND},
        {ipp_message(VALIDATE_JOB, keyword("document-format", "image/urf"), fax),
         CLI_DOCUMENT_FORMAT_NOT_SUPPORTED},
    };
    // One client serves all the cases, so each refusal must leave the connection usable. Where a
    // document follows a refused request, the server has to get past those bytes, or it would take
    // them for the start of the next request.
    ipp_client client;
    for (int number = 0; const auto &[body, status] : cases) {
        EXPECT_EQ(client.ask(body).status, status) << "case " << number;
        ++number;
    }
    EXPECT_EQ(ask_about_job(0).status, CLI_NOT_FOUND) << "none of them has made a job";
}

TEST_F(IppServer, takes_only_posts_of_its_own_type)
{
    ipp_client client;
    std::string request = ipp_message(GET_JOBS);
    auto type_of = [](const http_answer &answer) { return answer.field("Content-Type"); };
    // The media type is compared without regard to case, and parameters after the semicolon don't
    // matter.
    EXPECT_EQ(type_of(client.post("/", request, "Content-Type: Application/IPP; a=b\r\n")),
              "application/ipp; charset=utf-8");
    EXPECT_THAT(type_of(client.get("/")), Not(HasSubstr("ipp")));
    // A type that merely begins with application/ipp must not match.
    EXPECT_THAT(type_of(client.post("/", request, "Content-Type: application/ippx\r\n")),
                Not(HasSubstr("ipp")));
}

TEST_F(IppServer, refuses_a_protocol_that_is_switched_off)
{
    // Gives the HTTP status only, over a new connection each time, because a refusal at this level
    // carries no IPP answer to parse.
    auto http_status = [](std::uint16_t port) {
        ipp_client client{port};
        client.begin(ipp_message(GET_JOBS));
        return client.read_answer().status;
    };
    // The setting and the protocol mode are two views of one state: clearing the setting for plain
    // IPP leaves the mode at IPPS only.
    ASSERT_EQ(oid_set_uint32(OID_NETWORK_IPP_ENABLED, 0, 0), 0);
    EXPECT_EQ(ipp_get_protocol_mode(), ipp_mode_ipps_only);
    EXPECT_THAT(run_command("ipp view_enabled"), HasSubstr("IPP enabled:  0"));
    EXPECT_EQ(http_status(http_ipp_port), 403);
    EXPECT_EQ(http_status(https_port), 200);
    // The opposite case, set through the mode this time: plain IPP is served again and the secure
    // port refuses.
    ipp_set_protocol_mode(ipp_mode_ipp_only);
    EXPECT_EQ(http_status(http_ipp_port), 200);
    EXPECT_EQ(http_status(https_port), 403);
}

TEST_F(IppOverUsb, is_served_whatever_the_switches_say)
{
    constexpr unsigned ipp_alternate = 1, ipp_endpoint = 5;
    ipp_set_protocol_active(false, ipp_protocol_ipp);
    ipp_set_protocol_active(false, ipp_protocol_ipps);
    attach();
    // The endpoint belongs to an alternate setting of the interface, so that has to be selected
    // before anything is written to it.
    control(usb_to_interface, usb_set_interface, ipp_alternate);
    std::string request = ipp_message(
        GET_PRINTER_ATTR, requested({"printer-uri-supported", "uri-security-supported"}));
    // Over USB the message is wrapped in HTTP just as on the network.
    write(ipp_endpoint, ipp_client{}.http_header(request.size()) + request);

    std::string received;
    // The answer arrives in pieces; an empty read means that there is no more.
    for (std::string piece; !(piece = read(ipp_endpoint)).empty();)
        received += piece;
    // The IPP message starts after the blank line that ends the HTTP header, hence the 4 for its
    // two line ends.
    ipp_answer printer{received.substr(received.find("\r\n\r\n") + 4)};
    // There is no port over USB, so the URI has the host alone.
    EXPECT_EQ(printer["printer-uri-supported"], "ipp://printer/ipp/print");
    EXPECT_EQ(printer["uri-security-supported"], "none");
}

TEST_F(IppServer, answers_beside_silent_clients_and_drops_them_in_the_end)
{
    std::list<ipp_client> silent(30);
    std::string request = ipp_message(PRINT_JOB);
    // Each falls silent six bytes later than the one before.
    for (std::size_t sent = 6; ipp_client &client : silent) {
        // The clients stop after 6, 12 and so on up to 180 bytes, which spreads the silence over
        // the IPP header and the attributes. A count beyond the end of the message simply sends
        // all of it.
        client.begin(request.substr(0, sent), 1000);
        sent += 6;
    }
    board.run_for(1s);
    auto asked = machine::now();
    EXPECT_EQ(ask(GET_PRINTER_ATTR).status, OK);
    EXPECT_LT(machine::now() - asked, 100ms);

    board.run_for(400s);  // longer than any client may stay silent
    for (ipp_client &client : silent)
        EXPECT_TRUE(client.is_closed_by_server());
    // None of the unfinished print requests may have left a job in the list.
    EXPECT_EQ(ask(GET_JOBS)["job-id"], "absent");
}

TEST_F(IppServer, answers_503_without_memory)
{
    ipp_client client;
    // Opens the connection while there is still memory, so that the shortage hits the request and
    // not the connecting.
    ASSERT_EQ(client.ask(ipp_message(GET_JOBS)).status, OK);
    std::vector<mem_owner<void>> all;
    // Takes the largest blocks first, from 64 MiB (1 << 26 bytes) down to 4096 bytes, halving the
    // size whenever no more fit. Afterwards no block of 4096 bytes or more can be had.
    for (std::uint32_t size = 1 << 26; size >= 4096; size /= 2) {
        while (void *block = mem_malloc(size))
            all.emplace_back(block);
    }
    client.begin(ipp_message(GET_PRINTER_ATTR));
    EXPECT_EQ(client.read_answer().status, 503);
    // Gives the memory back; the server must then answer normally without a restart.
    all.clear();
    EXPECT_EQ(ask(GET_PRINTER_ATTR).status, OK);
}

}  // namespace
