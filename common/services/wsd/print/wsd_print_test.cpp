/*
 * Drives the printer's web service for print jobs over the network, as a client computer would,
 * and compares its answers, the jobs' states, the events it sends and the sheets that come out. A
 * test builds a SOAP request as text, posts it through print_client and reads the parsed answer,
 * while the fixture looks up job states inside the printer itself. Time passes when a test lets
 * the board run, so timeouts are stepped over on purpose. SendDocument holds its caller until the
 * document is read, so tests that watch events meanwhile send it from a second thread with a
 * client of its own.
 */
#include "common/services/wsd/print/wsd_print.h"

#include "common/network/web_services/subscriptions.h"
#include "common/pages/status/print_status.h"
#include "common/services/channels/document_fixture.h"
#include "common/services/jobs/smjob.h"
#include "common/services/jobs/smjob_table.h"
#include "common/services/jobs/values/smjob_values.h"
#include "common/services/wsd/wsd.h"
#include "common/services/wsd/wsd_fixture.h"
#include "common/services/wsd/wsd_jobs.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "testing/storm.h"
#include "testing/test_job.h"

using namespace testing;

namespace {

std::string request(const std::string &operation, const std::string &content)
{
    return wsd_request(wsd_print_namespace, operation, content);
}

// Where a subscriber listens that accepts connections, and says nothing.
constexpr std::uint16_t silent_port = 5358;
constexpr char silent_address[] = "http://127.0.0.1:5358/";

// For GetPrinterElements.
constexpr char wanted_status[] =
    "<s:RequestedElements><s:Name>s:PrinterStatus</s:Name></s:RequestedElements>";

// What a client says of its document. `encoding` is for the transfer.
struct document_wish {
    // The defaults describe a document that is accepted, so a test names just the field it wants
    // to be wrong. The encoding does not appear in the SOAP text; send_document hands it to the
    // attachment.
    std::string compression = "None", format = "unknown", encoding = "binary", last = "true";
};

// The job is a string rather than a number because ids are taken from answers as text and go back
// unchanged.
std::string send_document_request(const std::string &job, const document_wish &wish = {})
{
    return request("SendDocument", "<s:JobId>" + job + "</s:JobId><s:DocumentDescription>" +
                                       "<s:Compression>" + wish.compression +
                                       "</s:Compression><s:Format>" + wish.format +
                                       "</s:Format></s:DocumentDescription><s:LastDocument>" +
                                       wish.last + "</s:LastDocument>");
}

// Its calls return the answer's status, "200", or a fault as "wprt:InvalidArgs (Sides)".
class print_client : public test_client {
public:
    print_client() : test_client{web_services_port} {}

    // Replaces the tree, so text() speaks of the latest answer and an id has to be read before the
    // next request. A fault is recognised by its Subcode, not by the HTTP status. A fault without
    // detail ends in empty brackets, as in "wprt:ServerErrorNotAcceptingJobs ()".
    std::string send(const std::string &body, const char *type)
    {
        http_answer answer = post("/printer", body, type);
        tree = parseXmlBuffer(answer.body);
        const xml_element_t *fault =
            getFirstElementByTagname(tree.get(), {soap_namespace, "Subcode"});
        if (!fault)
            return std::to_string(answer.status);
        return wsd_text(fault, "Value") + " (" + wsd_text(tree.get(), "Detail") + ')';
    }
    std::string call(const std::string &operation, const std::string &content = {})
    {
        return send(request(operation, content), wsd_plain_type);
    }

    // Returns the job's id. `processing` is markup of what the ticket wants.
    std::string create_job(const std::string &processing = {})
    {
        // EXPECT and not ASSERT, because ASSERT can stand only in functions that return void.
        // After a failure the method goes on and returns whatever JobId the answer holds.
        EXPECT_EQ(call("CreatePrintJob",
                       "<s:PrintTicket><s:JobDescription><s:JobName>Page</s:JobName>"
                       "<s:JobOriginatingUserName>Ann</s:JobOriginatingUserName></s:JobDescription>"
                       "<s:DocumentProcessing>" +
                           processing + "</s:DocumentProcessing></s:PrintTicket>"),
                  "200");
        return text("JobId");
    }
    // Returns when the printer has answered, which needs the document to be read to its end. A job
    // that has to wait for its turn holds the calling thread that long.
    std::string send_document(const std::string &job, const std::string &document,
                              const document_wish &wish = {})
    {
        return send(wsd_attach(send_document_request(job, wish), document, wish.encoding),
                    wsd_attached_type);
    }
    std::string cancel(const std::string &job)
    {
        return call("CancelJob", "<s:JobId>" + job + "</s:JobId>");
    }
    // `more` is markup such as a filter or an EndTo address, and `parameters` is a whole
    // ReferenceParameters element. Both are left empty by a plain subscription, which lasts an
    // hour.
    std::string subscribe(const std::string &address, const std::string &expires = "PT1H",
                          const std::string &more = {}, const std::string &parameters = {})
    {
        return send(wsd_subscription(wsd_print_namespace, address, expires, more, parameters),
                    wsd_plain_type);
    }
    // "GetStatus", "Renew" or "Unsubscribe".
    std::string manage(const std::string &operation, const std::string &id)
    {
        // The operation names both the action, below the eventing namespace, and the empty element
        // of the body. A Renew thus asks for no particular duration.
        return send(wsd_message(wsd_print_namespace, std::string{wse_namespace} + '/' + operation,
                                "<v:" + operation + "/>",
                                "<v:Identifier>" + id + "</v:Identifier>"),
                    wsd_plain_type);
    }

    std::string text(std::string_view name) const { return wsd_text(tree.get(), name); }

    xml_tree tree;
};

class WsdPrint : public printer_test {
protected:
    // "Completed JobCompletedSuccessfully".
    static std::string state_of(const std::string &job)
    {
        // Asks the printer's own records and not the network, so it needs no client and disturbs
        // no connection. A job that is no longer remembered gives an empty string. The id must be
        // a number, since std::stoi throws on anything else, an empty string included.
        auto found = wsd_find_job(wsd_protocol::print, std::stoi(job));
        return found ? std::string{wsd_job_state_name(found->state)} + ' ' +
                           wsd_job_reason_name(found->reason)
                     : "";
    }
    // The 300 s are a limit, not a delay: the wait ends as soon as state and reason both match.
    testing::AssertionResult wait_for_state(const std::string &job, const std::string &state)
    {
        return wait_until([&] { return state_of(job) == state; }, 300s);
    }
};

TEST_F(WsdPrint, prints_a_document_as_it_is_and_reports_its_end)
{
    event_receiver events;
    print_client client;
    EXPECT_EQ(client.subscribe(events.address()), "200");
    std::string job = client.create_job();
    EXPECT_THAT(events.take("JobStatusEvent"), HasSubstr("<wprt:JobState>Pending</wprt:JobState>"));
    // A thread with its own connection, because the call blocks while this thread takes events.
    // The job is captured by value, so the thread does not depend on a local of the test.
    start_test_thread([&, job] { print_client{}.send_document(job, urf_document(2)); });
    std::string end = events.take("JobEndStateEvent");
    EXPECT_THAT(end, HasSubstr("<wprt:JobId>" + job + "</wprt:JobId>"));
    EXPECT_THAT(end, HasSubstr("<wprt:JobStateReason>JobCompletedSuccessfully<"));
    EXPECT_THAT(end, HasSubstr("<wprt:MediaSheetsCompleted>2<"));

    // This is the fixture's own send, which does not go through print_client. The web service job
    // gave sheets 0 and 1, so this one is sheet 2. It must look like sheet 0, which shows that the
    // service passed the document on unchanged.
    send(urf_document(1));
    // ASSERT, because the next line would read past the end of the sheets if the third had not
    // come.
    ASSERT_TRUE(wait_for_sheets(3));
    EXPECT_TRUE(same_sheet(sheets[0], sheets[2]));
}

// Each case is sent twice: first without MustHonor, where even an impossible wish is accepted,
// then with it, where the result depends on the value.
TEST_F(WsdPrint, refuses_what_a_ticket_insists_on_and_it_lacks)
{
    // The element has its attribute "MustHonor" between `before` and `after`.
    constexpr struct {
        const char *before, *after, *result;
    } cases[] = {
        {"<s:Sides", ">TwoSidedLongEdge</s:Sides>", "wprt:InvalidArgs (Sides)"},
        {"<s:Sides", ">OneSided</s:Sides>", "200"},
        {"<s:NumberUp><s:PagesPerSheet", ">2</s:PagesPerSheet></s:NumberUp>",
         "wprt:InvalidArgs (PagesPerSheet)"},
        {"<s:Resolution", "><s:Width>600</s:Width><s:Height>600</s:Height></s:Resolution>", "200"},
        {"<s:Resolution", "><s:Width>600</s:Width><s:Height>300</s:Height></s:Resolution>",
         "wprt:InvalidArgs (Resolution)"},
    };
    print_client client;
    for (const auto &[before, after, result] : cases) {
        // create_job itself expects "200", which is the first half of the case. The job is
        // cancelled at once so that it does not go on waiting for a document.
        client.cancel(client.create_job(std::string{before} + after));
        std::string insisted = std::string{before} + " s:MustHonor='true'" + after;
        EXPECT_EQ(client.call("CreatePrintJob", "<s:PrintTicket><s:DocumentProcessing>" + insisted +
                                                    "</s:DocumentProcessing></s:PrintTicket>"),
                  result)
            << before;
        // A refused request made no job, so its answer has no JobId and there is nothing to
        // cancel.
        if (std::string job = client.text("JobId"); !job.empty())
            client.cancel(job);
    }
}

// Checks the fault and also what becomes of the job. Wrong compression, format or encoding aborts
// it, whereas announcing a further document is refused and leaves the job pending, so that the
// client may still send a proper request.
TEST_F(WsdPrint, refuses_documents_that_it_cannot_take)
{
    const struct {
        document_wish wish;
        const char *result, *state;
    } cases[] = {
        {{.compression = "gzip"},
         "wprt:ClientErrorCompressionNotSupported ()",
         "Aborted UnsupportedCompression"},
        {{.format = "text/plain"},
         "wprt:ClientErrorFormatNotSupported ()",
         "Aborted UnsupportedDocumentFormat"},
        {{.encoding = "base64"},
         "wprt:ClientErrorFormatNotSupported ()",
         "Aborted UnsupportedDocumentFormat"},
        {{.last = "false"},
         "wprt:ClientErrorMultipleDocumentsNotSupported ()",
         "Pending JobIncoming"},
    };
    for (const auto &[wish, result, state] : cases) {
        print_client client;
        std::string job = client.create_job();
        EXPECT_EQ(client.send_document(job, "data", wish), result);
        EXPECT_EQ(state_of(job), state);
    }
    print_client client;
    // No job has this id. The detail comes from a pattern with "%d", which is filled with the id
    // that the request named.
    EXPECT_EQ(client.send_document("7", "data"),
              "wprt:ClientErrorJobIdNotFound (7: Incorrect JobId)");
    EXPECT_EQ(client.call("AddDocument"), "wprt:ServerErrorAddDocumentNotSupported ()");
    // One unknown name makes the whole request fail, although the other name beside it is valid.
    EXPECT_EQ(client.call("GetPrinterElements",
                          "<s:RequestedElements><s:Name>s:PrinterStatus</s:Name>"
                          "<s:Name>Ink</s:Name></s:RequestedElements>"),
              "wsa:ActionNotSupported (Ink)");
    EXPECT_EQ(client.call("SetEventRate", "<s:EventRate>601</s:EventRate>"), "wprt:InvalidArgs ()");
}

// The cases run on one printer in this order and build on each other: "close" undoes "open" before
// the cartridge is changed. A low cartridge gives a reason while the state stays Idle, so a reason
// other than None does not mean that printing has stopped.
TEST_F(WsdPrint, tells_why_it_does_not_print)
{
    constexpr struct {
        const char *event, *state, *reason;
    } cases[] = {
        {"open", "Stopped", "DoorOpen"},
        {"close", "Idle", "None"},
        {"cartridge low", "Idle", "MarkerSupplyLow"},
        {"cartridge empty", "Stopped", "MarkerSupplyEmpty"},
        {"cartridge out", "Stopped", "MarkerFailure"},
        {"cartridge foreign", "Stopped", "MarkerFailure"},
    };
    for (const auto &[event, state, reason] : cases) {
        order(event);
        // Gives the printer time to notice the change before it is asked for its status.
        board.run_for(5s);
        print_client client;
        client.call("GetPrinterElements", wanted_status);
        EXPECT_EQ(client.text("PrinterState"), state) << event;
        EXPECT_EQ(client.text("PrinterPrimaryStateReason"), reason) << event;
    }
}

TEST_F(WsdPrint, needs_attention_when_a_part_has_failed)
{
    order("break fuser");
    // The job is given after the fuser was broken, and the test then waits until the printer
    // reports a fatal status. What the web service says is checked only after that.
    test_job job{{test_page{}}};
    ASSERT_TRUE(
        wait_until([] { return print_status_is_fatal(pec_get_current_printstatus()); }, 5min));
    print_client client;
    client.call("GetPrinterElements", wanted_status);
    EXPECT_EQ(client.text("PrinterState"), "Stopped");
    EXPECT_EQ(client.text("PrinterPrimaryStateReason"), "AttentionRequired");
}

// A request without a document may be followed by one that has it, but not for ever.
TEST_F(WsdPrint, gives_a_job_up_that_gets_no_document)
{
    // The job is made at 0 s. The request at 50 s carries no document, but starts the minute anew,
    // so at 100 s the job is still pending. At 111 s, which is 61 s after that request, it has
    // been given up.
    std::string job = print_client{}.create_job();
    board.run_for(50s);
    EXPECT_EQ(print_client{}.send(send_document_request(job), wsd_plain_type), "200");
    board.run_for(50s);
    EXPECT_EQ(state_of(job), "Pending JobIncoming");
    board.run_for(11s);
    EXPECT_EQ(state_of(job), "Aborted DocumentTimeoutError");
}

TEST_F(WsdPrint, takes_the_jobs_of_many_computers_and_remembers_the_last_ones)
{
    print_client client;
    // Fills every place with a job that never gets a document. The ids follow each other from the
    // first one, which the later comparisons rely on.
    std::vector<std::string> jobs(wsd_most_jobs);
    std::ranges::generate(jobs, [&] { return client.create_job(); });
    EXPECT_EQ(jobs.front(), std::to_string(smjob_first_job_id()));
    EXPECT_EQ(client.call("CreatePrintJob"), "wprt:ServerErrorNotAcceptingJobs ()");
    // A refused newcomer pushes nobody out: the oldest job still waits, as it has not yet been
    // there for 10 s.
    EXPECT_EQ(state_of(jobs[0]), "Pending JobIncoming");
    board.run_for(11s);  // they may wait for 10 s when places are short
    // The new id follows directly on those of the full table, so the request refused above has
    // used up no id.
    EXPECT_EQ(client.create_job(), std::to_string(smjob_first_job_id() + wsd_most_jobs))
        << "nobody needs the empty ones";
    // Of the jobs given up, the last wsd_most_ended_jobs are remembered. If there were 10 places
    // and 4 were remembered, jobs 6 to 9 would still be known and job 5 would be forgotten.
    EXPECT_EQ(state_of(jobs[wsd_most_jobs - wsd_most_ended_jobs - 1]), "");
    EXPECT_EQ(state_of(jobs[wsd_most_jobs - wsd_most_ended_jobs]), "Aborted DocumentTimeoutError");
}

TEST_F(WsdPrint, cancels_a_job_before_and_while_it_prints)
{
    print_client client;
    std::string waiting = client.create_job();
    EXPECT_EQ(client.cancel(waiting), "200");
    EXPECT_EQ(state_of(waiting), "Canceled JobCanceledByUser");
    // A job that has ended cannot be cancelled again, though it is still remembered. The fault
    // names the JobId as the bad argument.
    EXPECT_EQ(client.cancel(waiting), "wprt:InvalidArgs (JobId)");

    // Takes the paper away, so the job stops before its sheet. SendDocument still succeeds,
    // because it waits for the document to be read and not for the page to be printed.
    order("load a4 0");
    std::string job = client.create_job();
    EXPECT_EQ(client.send_document(job, urf_document(1)), "200");
    ASSERT_TRUE(wait_for_state(job, "ProcessingStopped PrinterStopped"));
    EXPECT_EQ(client.cancel(job), "200");
    EXPECT_TRUE(wait_for_state(job, "Canceled JobCanceledByUser"));
    // Paper comes back after the cancellation. If anything of the job were left it would print
    // now, so the empty list of sheets shows that it is gone.
    order("load auto");
    EXPECT_TRUE(wait_until_idle());
    EXPECT_THAT(sheets, IsEmpty());
}

TEST_F(WsdPrint, keeps_subscriptions_until_they_end)
{
    print_client client;
    // The filter asks for an action that the printer does not have, so these subscriptions can be
    // kept for an hour without anything being sent to port 9.
    constexpr char no_events[] =
        "<v:Filter Dialect='http://schemas.xmlsoap.org/ws/2006/02/devprof/Action'>urn:x</v:Filter>";
    EXPECT_EQ(client.subscribe("ftp://127.0.0.1/"), "wse:InvalidMessage (NotifyTo)");
    // Reference parameters have to be stored with the subscription, and 5000 characters are more
    // than the printer accepts. The fault names NotifyTo, the element around them.
    const std::string too_long(5000, 'x');
    EXPECT_EQ(
        client.subscribe("http://127.0.0.1:9/", "PT1H", {},
                         "<a:ReferenceParameters><x>" + too_long + "</x></a:ReferenceParameters>"),
        "wse:InvalidMessage (NotifyTo)");
    EXPECT_EQ(client.subscribe("http://127.0.0.1:9/", "PT0S"), "wse:InvalidExpirationTime ()");
    // A day and five minutes is granted, but cut to 3600 s. A wish that is too long is thus
    // shortened, while one of zero is refused.
    EXPECT_EQ(client.subscribe("http://127.0.0.1:9/", "P1DT5M", no_events), "200");
    EXPECT_EQ(client.text("Expires"), "PT3600S") << "an hour at most";
    std::string first = client.text("Identifier");
    EXPECT_EQ(client.subscribe("http://127.0.0.1:9/", "PT1M30.5S", no_events), "200");
    std::string second = client.text("Identifier");
    board.run_for(60s);
    // A new client, because the first connection has been idle for a minute and may have been
    // closed.
    print_client later;
    EXPECT_EQ(later.manage("GetStatus", second), "200");
    // 90.5 s less the 60 s that have passed leaves about 30 s. Both values are accepted, since the
    // requests take time too.
    EXPECT_THAT(later.text("Expires"), AnyOf("PT29S", "PT30S"));
    EXPECT_EQ(later.manage("Renew", second), "200");
    EXPECT_EQ(later.manage("Unsubscribe", first), "200");
    EXPECT_EQ(later.manage("GetStatus", first), "wse:InvalidMessage (Identifier)");
    EXPECT_EQ(later.manage("GetStatus", second), "200");
    // The renewed subscription has at most an hour, so one second more must end it, although its
    // first duration was 90.5 s.
    board.run_for(3601s);
    EXPECT_EQ(print_client{}.manage("GetStatus", second), "wse:InvalidMessage (Identifier)");
}

TEST_F(WsdPrint, takes_leave_of_subscribers_when_it_is_switched_off)
{
    event_receiver events;
    print_client client;
    EXPECT_EQ(
        client.subscribe(events.address(), "PT1H",
                         "<v:EndTo><a:Address>" + events.address() + "</a:Address></v:EndTo>"),
        "200");
    // Both are read before the service is switched off. The farewell has to contain the same
    // address and identifier, by which the subscriber recognises what has ended.
    std::string manager = client.text("Address"), id = client.text("Identifier");
    EXPECT_EQ(manager, "http://printer:4499/printer");
    wsd_set_enabled(false);
    EXPECT_THAT(events.take("SubscriptionEnd"), AllOf(HasSubstr(manager), HasSubstr(id)));
}

// The thread that takes leave of the earlier subscribers still waits for the silent one.
TEST_F(WsdPrint, keeps_those_who_subscribe_after_it_was_switched_off_and_on)
{
    // The listener must live through the whole test. Without it the connection would be refused at
    // once, and the thread would have nobody to wait for.
    test_socket silent = test_socket::listen(silent_port);
    print_client client;
    EXPECT_EQ(client.subscribe(silent_address), "200");
    // Makes an event for the silent subscriber, so that the sending thread is already busy with it
    // when the service is switched off.
    client.create_job();
    board.run_for(1s);
    wsd_set_enabled(false);
    board.run_for(1s);
    wsd_set_enabled(true);
    board.run_for(1s);
    event_receiver events;
    print_client next;
    EXPECT_EQ(next.subscribe(events.address()), "200");
    // Long enough for the earlier thread to finish its farewells. The job made afterwards must
    // still be reported, which shows that it did not remove the new subscription with the old
    // ones.
    board.run_for(5s);
    next.create_job();
    EXPECT_THAT(events.take("JobStatusEvent"), Not(IsEmpty()));
}

TEST_F(WsdPrint, stays_on_until_a_slow_subscriber_has_heard_of_the_end_of_its_job)
{
    event_receiver events;
    print_client client;
    EXPECT_EQ(client.subscribe(events.address()), "200");
    // Without paper the job cannot complete, so it is still there to be aborted when everything is
    // cancelled.
    order("load a4 0");
    std::string job = client.create_job();
    start_test_thread([&, job] { print_client{}.send_document(job, urf_document(1)); });
    ASSERT_TRUE(wait_for_status(status_paper_out));
    bool is_off = false;
    // Cancelling is expected to block until the subscriber has been told, so it runs in its own
    // thread. That thread sets is_off by reference, and the wait at the end of the test lets it
    // get there.
    start_test_thread([&] {
        sys_job_mgr_cancel_all();
        is_off = true;
    });
    board.run_for(3s);
    EXPECT_THAT(events.take("JobEndStateEvent"), HasSubstr("Aborted"));
    EXPECT_FALSE(is_off);
    EXPECT_TRUE(wait_until([&] { return is_off; }));
}

// When all places are taken, another computer gets one of the greedy one's, which itself can only
// repeat subscriptions that it has.
TEST_F(WsdPrint, has_places_for_other_subscribers_than_the_greedy_one)
{
    auto subscribe = [](print_client &client, int port) {
        return client.subscribe("http://127.0.0.1:" + std::to_string(port) + "/");
    };
    constexpr char refused[] = "wse:EventSourceUnableToProcess ()";
    print_client greedy, other;
    // Connects over IPv6 loopback, so that the printer sees another address and takes this client
    // for a second computer.
    other.socket = test_socket::connect(
        {.family = TM_AF_INET6, .ipv6 = TM_IN6ADDR_LOOPBACK, .port = web_services_port});
    constexpr int last_port = most_subscriptions;
    // Each port makes a different subscription, and together they take every place.
    for (int port = 1; port <= last_port; ++port)
        ASSERT_EQ(subscribe(greedy, port), "200");
    EXPECT_EQ(subscribe(greedy, last_port + 1), refused);
    // The place comes from the greedy one. With 10 places it would now have 9 and the other 1. Its
    // next new request is refused again, so it cannot take the place back.
    EXPECT_EQ(subscribe(other, 1), "200");
    const std::string kept = other.text("Identifier");
    EXPECT_EQ(subscribe(greedy, last_port + 1), refused);
    EXPECT_EQ(other.manage("GetStatus", kept), "200");
    // An address that is subscribed already is granted even with no place free, and it costs the
    // other computer nothing.
    EXPECT_EQ(subscribe(greedy, last_port), "200") << "it comes again";
    EXPECT_EQ(other.manage("GetStatus", kept), "200");
}

TEST_F(WsdPrint, prints_while_subscribers_are_silent)
{
    test_socket silent = test_socket::listen(silent_port);
    event_receiver events;
    print_client client;
    // Leaves exactly one place, which the receiver takes next. It subscribes last, so that the
    // silent ones stand before it, and the request after it finds the table full.
    for (std::size_t i = 0; i < most_subscriptions - 1; ++i)
        EXPECT_EQ(client.subscribe(silent_address + std::to_string(i)), "200");
    EXPECT_EQ(client.subscribe(events.address()), "200");
    EXPECT_EQ(client.subscribe("http://127.0.0.1:9/"), "wse:EventSourceUnableToProcess ()");

    std::uint32_t start = tx_time_get();
    std::string job = client.create_job();
    start_test_thread([&, job] { print_client{}.send_document(job, urf_document(1)); });
    EXPECT_THAT(events.take("JobEndStateEvent"), HasSubstr("JobCompletedSuccessfully"));
    // Subtracting unsigned ticks gives the right duration even if the counter wraps in between. If
    // the silent subscribers were waited for one after another without limit, the job's end would
    // come too late.
    EXPECT_LT(tx_time_get() - start, 30 * TX_TICKS_PER_SECOND);
    EXPECT_EQ(client.subscribe(events.address()), "200") << "the silent ones have gone";
}

// The thread that tells the silent subscriber stands still for 5 s, in which many jobs end.
TEST_F(WsdPrint, tells_the_end_of_every_job_though_a_subscriber_is_silent)
{
    test_socket silent = test_socket::listen(silent_port);
    event_receiver events;
    print_client client;
    // The silent one subscribes first, so that it can hold up the news for the receiver behind it.
    EXPECT_EQ(client.subscribe(silent_address), "200");
    EXPECT_EQ(client.subscribe(events.address()), "200");
    std::vector<std::string> jobs;
    for (int i = 0; i < 8; ++i) {
        jobs.push_back(client.create_job());
        client.cancel(jobs.back());
    }
    // The events must come in the order in which the jobs ended, with none left out. The '<' after
    // the id keeps job 1 from matching job 12.
    for (const std::string &job : jobs)
        EXPECT_THAT(events.take("JobEndStateEvent"), HasSubstr("<wprt:JobId>" + job + '<'));
}

TEST_F(WsdPrint, tells_the_state_of_jobs_that_change_together)
{
    event_receiver events;
    print_client client;
    EXPECT_EQ(client.subscribe(events.address()), "200");
    // Braced initialisers are evaluated from left to right, so the array holds the jobs in the
    // order of their creation. They stay pending, while a fourth is made and cancelled right
    // behind them.
    const std::string jobs[] = {client.create_job(), client.create_job(), client.create_job()};
    client.cancel(client.create_job());
    for (const std::string &job : jobs)
        EXPECT_THAT(events.take("JobStatusEvent"), HasSubstr("<wprt:JobId>" + job + '<'));
}

// Sends documents that are often cut off or disturbed, round after round, and then brings the
// printer back to rest so that the base class can look at what is left.
class WsdPrintStorm : public storm_test<WsdPrint> {
protected:
    // The sheets are dropped, as no test of this class compares them.
    void receive(const machine::sheet &) override {}

    void run_round(unsigned round) override
    {
        print_client client;
        std::string job = client.create_job();
        std::string body = wsd_attach(send_document_request(job), urf_document(2));
        // Written by hand and not posted, because the message may have to stop anywhere and nobody
        // waits for the answer. Content-Length counts the full body even when it is cut, so the
        // printer goes on expecting the rest.
        std::string whole = "POST /printer HTTP/1.1\r\nHost: printer\r\n" +
                            std::string{wsd_attached_type} +
                            "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
        const bool is_complete = below(3) == 0;
        client.write(is_complete ? whole : whole.substr(0, below(whole.size())));
        run_for_up_to(17s);
        enum { cancel, reset_connection, stay_silent, disturbances = 8 };  // the rest only hang up
        const unsigned disturbance = below(disturbances);
        // The cancellation takes a connection of its own, since the first one is still in the
        // middle of its request.
        if (disturbance == cancel)
            print_client{}.cancel(job);
        if (disturbance == reset_connection)
            client.socket.reset();
        // The client moves into the list and its connection stays open after the round. In the
        // other cases it is closed when the round ends.
        if (disturbance == stay_silent)
            lingering.push_back(std::move(client));
        // At most three connections linger: adding a fourth closes the oldest.
        if (lingering.size() > 3)
            lingering.pop_front();
        // Jobs of up to four rounds may overlap before the printer is given time to end them.
        if (round % 4 == 0)
            settle();
    }

    void settle()
    {
        // Has to come before the wait, because a connection left open in the middle of a document
        // could keep its job active.
        lingering.clear();
        auto has_ended = [] {
            return std::ranges::none_of(wsd_list_jobs(wsd_protocol::print), &wsd_job::active);
        };
        // An ASSERT here leaves settle() but not its caller, so a test goes on after the failure
        // has been recorded.
        ASSERT_TRUE(wait_until(has_ended, 600s));
        ASSERT_TRUE(wait_until_idle());
    }

    // Shows that the printer still works: a whole document is accepted and its job comes to an
    // end.
    void print_page()
    {
        print_client client;
        EXPECT_EQ(client.send_document(client.create_job(), urf_document(1)), "200");
        settle();
    }

    // Removes what a storm leaves behind for a while and not for good, in the order jobs, history,
    // connections, so that the remainder can be compared.
    void come_to_rest() override
    {
        settle();
        board.run_for(std::chrono::seconds{smjob_history_s + 1});
        smjob_job_ticket ticket;
        smjob_get_default_ticket(SMJOB_TYPE_PRINT, &ticket);
        // Some entries stay in the history however old they are. As many fresh jobs, cancelled at
        // once, take their places, so that the history ends up with the same kind of entries each
        // time.
        for (int i = 0; i < smjob_history_always_kept; ++i)
            smjob_cancel(smjob_create(&ticket, nullptr, 0, nullptr));
        board.run_for(40s);  // until idle connections have gone
    }

    std::list<print_client> lingering;
};

// One page is printed before the rounds, so that they start from a printer that has already done
// its work once.
TEST_F(WsdPrintStorm, leaves_nothing_behind)
{
    print_page();
    run_rounds();
}

TEST_F(WsdPrintStorm, survives_damaged_messages_and_attachments)
{
    const std::string plain[] = {
        request("GetPrinterElements", wanted_status),
        request("CreatePrintJob", "<s:PrintTicket><s:DocumentProcessing><s:Sides s:MustHonor='1'>"
                                  "x</s:Sides></s:DocumentProcessing></s:PrintTicket>"),
        wsd_subscription(wsd_print_namespace, "http://127.0.0.1:9/", "PT1M", {},
                         "<a:ReferenceParameters><x y='1'>2</x></a:ReferenceParameters>")};
    // The answers to damaged messages are not checked, since damage may leave a message valid.
    // What counts is that the printer still prints at the end.
    mutator damage;
    for (unsigned round = mutation_rounds(300); round > 0; --round) {
        print_client client;
        // Three rounds of four send a plain message. Round 299 leaves 3 when divided by 4 and 2
        // when divided by 3, so it damages the subscription. As 3 and 4 share no factor, each
        // plain message gets its turn.
        if (round % 4 > 0) {
            client.send(damage(plain[round % 3]), wsd_plain_type);
            continue;
        }
        std::string job = client.create_job();
        client.send(damage(wsd_attach(send_document_request(job), "@PJL ECHO x\r\n")),
                    wsd_attached_type);
        // A new client, as the damaged message may have left the first connection unusable. The
        // result is ignored, because the job may have ended already.
        print_client{}.cancel(job);
        settle();
    }
    // A damaged CreatePrintJob may still make a job. After more than a minute without a document
    // it is given up, and subscriptions of one minute have run out too.
    board.run_for(61s);
    settle();
    print_page();
}

}  // namespace
