/*
 * Sends attribute requests to the printer over its loopback and compares the text that ipp_answer
 * makes of each value, for the printer, its fax queue and its jobs. A test asks through ask(), or
 * through an ipp_client of its own when the port or the Host field matters, and then looks values
 * up by name. An attribute that didn't come reads as "absent", and values.size() counts the two of
 * the operation group too. Jobs are named by the order in which they were created, so adding a
 * request that creates one shifts the numbers after it.
 */
#include "common/services/ipp/ipp_fixture.h"
#include "common/settings/oid/oid_names.h"

using namespace testing;

namespace {

using enum ipp_operation;

class IppAttributes : public ipp_test {};

TEST_F(IppAttributes, have_what_driverless_clients_need)
{
    // The default is set first, since media-default, media-col-default and media-col-ready are
    // expected to follow it. Lengths in the collections are hundredths of a millimetre, so 148 x
    // 210 mm reads as 14800 by 21000.
    oid_set_string(OID_SM_MEDIA_DEFAULT, 0, "iso_a5_148x210mm");
    // media-col-database is asked for by name, because a request that names nothing doesn't get
    // it, as the next test shows.
    ipp_answer printer = ask(GET_PRINTER_ATTR, requested({"all", "media-col-database"}));
    const std::string a5 = "{ media-size { x-dimension 14800 y-dimension 21000 } ";
    // The custom names and the last entry of media-size-supported give the same limits in two
    // units: 3.875 in x 2540 is 9842.5, which appears as 9842, and 13 in x 2540 is 33020.
    const std::pair<const char *, Matcher<std::string>> cases[] = {
        {"urf-supported", "V1.4 W8 CP1 PQ3-4-5 RS600"},
        {"pwg-raster-document-resolution-supported", "600x600"},
        {"pwg-raster-document-type-supported", "black_1 sgray_8"},
        {"media-default", "iso_a5_148x210mm"},
        {"media-col-default", StartsWith(a5 + "media-top-margin 500")},
        {"media-col-ready", StartsWith(a5 + "media-size-name iso_a5_148x210mm")},
        {"media-col-database", HasSubstr(a5)},
        {"media-size-supported", EndsWith("{ x-dimension 9842-21590 y-dimension 14605-33020 }")},
        {"media-supported", EndsWith("custom_min_3.875x5.75in custom_max_8.5x13in")},
        {"page-ranges-supported", "false"},
        {"copies-supported", "1-99"},
        {"printer-input-tray", EndsWith("status=0;mediafeed=14800;mediaxfeed=21000;")},
        {"printer-state", "3"},  // idle
        {"marker-colors", "#000000"},
    };
    for (const auto &[name, expected] : cases)
        EXPECT_THAT(printer[name], expected) << name;
    // Two in the operation group, and all 95 of the printer but for the versions of PDF, the colour
    // speed and mopria-certified.
    EXPECT_EQ(printer.values.size(), 2 + 95 - 3u);
}

TEST_F(IppAttributes, are_chosen_by_group_and_by_name)
{
    // Returns those of five probe names that the answer holds, in the order of this list, so the
    // expectations don't depend on the order in which the server sends them.
    auto names = [](const ipp_answer &answer) {
        std::vector<std::string> found;
        for (const char *name : {"printer-name", "sides-default", "media-col-database",
                                 "mopria-certified", "ipp-features-supported"}) {
            if (answer.values.contains(name))
                found.push_back(name);
        }
        return found;
    };
    // What a request gets that doesn't choose: media-col-database and mopria-certified are left
    // out.
    const auto by_group = ElementsAre("printer-name", "sides-default", "ipp-features-supported");
    EXPECT_THAT(names(ask(GET_PRINTER_ATTR)), by_group);
    EXPECT_THAT(names(ask(CUPS_GET_PRINTERS, requested({"job-template"}))),
                ElementsAre("sides-default"));
    EXPECT_THAT(names(ipp_client{}.ask(ipp_message(CUPS_GET_PRINTERS, "", ""))), by_group);
    // A group and a single name can be mixed. sides-default drops out here because it belongs to
    // job-template, as the request above shows.
    EXPECT_THAT(
        names(ask(GET_PRINTER_ATTR, requested({"printer-description", "media-col-database"}))),
        ElementsAre("printer-name", "media-col-database", "ipp-features-supported"));
    // An unknown name is passed over and doesn't spoil the one beside it.
    EXPECT_THAT(names(ask(GET_PRINTER_ATTR, requested({"mopria-certified", "unknown"}))),
                ElementsAre("mopria-certified"));

    ipp_answer fax = ipp_client{}.ask(
        ipp_message(GET_PRINTER_ATTR, requested({"all", "ipp-features-supported", "printer-state"}),
                    "ipp://printer/ipp/faxout"));
    EXPECT_EQ(fax["ipp-features-supported"], "airprint-1.8 faxout");
    EXPECT_EQ(fax.values.size(), 2 + 1u) << "two in the operation group, and no printer-state";
}

TEST_F(IppAttributes, have_uris_that_work_where_the_client_is)
{
    // URIs with the security of the client's connection have the port of its Host field. For the
    // others, a client that reaches port 631 as 8631 is taken to reach 443 as 8443. With 100
    // instead of 8631 this would give a negative port, so 443 stays.
    const std::string longest(253, 'h');
    // A row has the port the client connects to, the Host field it sends, and the host and port
    // expected in each kind of URI. For "[fe80::1]:8443" on port 443 the shift is 8000, which
    // gives 631 + 8000 = 8631 and 80 + 8000 = 8080. For "printer:100" it is -531, and 443 - 531
    // would be negative. A field that is no valid host gives way to the printer's own address.
    const struct {
        std::uint16_t port;
        std::string host, ipp, ipps, http;
    } cases[] = {
        {631, "printer:631", "printer:631", "printer:443", "printer:631"},
        {631, "printer", "printer:631", "printer:443", "printer:631"},
        {631, "localhost:8631", "localhost:8631", "localhost:8443", "localhost:8631"},
        {443, "[fe80::1]:8443", "[fe80::1]:8631", "[fe80::1]:8443", "[fe80::1]:8080"},
        {631, "printer:100", "printer:100", "printer:443", "printer:100"},
        {631, "no host/", "127.0.0.1:631", "127.0.0.1:443", "127.0.0.1:631"},
        {631, longest, longest + ":631", longest + ":443", longest + ":631"},
    };
    for (const auto &each : cases) {
        ipp_client client{each.port};
        client.host = each.host;
        ipp_answer printer = client.ask(ipp_message(GET_PRINTER_ATTR));
        EXPECT_EQ(printer["printer-uri-supported"],
                  "ipp://" + each.ipp + "/ipp/print ipps://" + each.ipps + "/ipp/print");
        EXPECT_EQ(printer["printer-more-info"], "http://" + each.http + "/index.html?tab=airprint");

        // A job's URI leads back to it.
        ipp_answer job = client.ask(ipp_message(CREATE_JOB));
        EXPECT_THAT(job["job-uri"], HasSubstr(each.port == 631 ? each.ipp : each.ipps));
        // The job is named by its URI alone, so the server has to find the id in a URI that it
        // made itself, whatever host the client gave.
        std::string by_uri = attribute(ipp_tag::URI, "job-uri", job["job-uri"]);
        EXPECT_EQ(client.ask(ipp_message(GET_JOB_ATTR, by_uri))["job-id"], job["job-id"]);
    }
}

TEST_F(IppAttributes, of_jobs_are_filtered_and_chosen)
{
    auto user = [](const char *name) { return keyword("requesting-user-name", name); };
    // Jobs 0, 2, 3 and 4 are ann's and job 1 is bob's. Cancelling 0 to 3 leaves job 4 as the one
    // that waits.
    for (const char *name : {"ann", "bob", "ann", "ann", "ann"})
        ask(CREATE_JOB, user(name));
    for (std::uint32_t number : {0, 1, 2, 3})
        ask(CANCEL_JOB, job_id(number));

    ipp_answer waiting = ask(GET_JOBS);
    const std::uint32_t first = smjob_first_job_id();
    char uri[64];
    // The URI ends in the job's id as eight hex digits.
    std::snprintf(uri, sizeof uri, "ipp://printer:631/ipp/print/job-id:%08x", first + 4);
    EXPECT_EQ(waiting["job-uri"], uri);
    EXPECT_EQ(waiting["job-state"], "absent") << "a list has URIs and ids, unless asked for more";
    ipp_answer done =
        ask(GET_JOBS, user("ann") + keyword("which-jobs", "completed") + boolean("my-jobs", true) +
                          integer("limit", 2) + requested({"job-id", "job-state"}));
    // Ended jobs come newest first. Of ann's 3, 2 and 0 the limit of two leaves 3 and 2.
    EXPECT_EQ(done["job-id"], std::to_string(first + 3) + ' ' + std::to_string(first + 2));
    EXPECT_EQ(done["job-state"], job_canceled + ' ' + job_canceled);

    ipp_answer job = ask_about_job(1);
    EXPECT_EQ(job.values.size(), 2 + 14u) << "two in the operation group, and all of the job";
    EXPECT_EQ(job["job-originating-user-name"], "bob");
    std::string uuid = ask(GET_PRINTER_ATTR)["printer-uuid"];
    std::string uri_of_job = job["job-uri"];
    // A job's UUID is the printer's with the last four digits replaced by those of the job's URI,
    // which are the low 16 bits of its id.
    EXPECT_EQ(job["job-uuid"],
              uuid.substr(0, uuid.size() - 4) + uri_of_job.substr(uri_of_job.size() - 4));
}

}  // namespace
