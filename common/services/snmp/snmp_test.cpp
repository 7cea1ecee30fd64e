/*
 * Tests the agent from the network's side: exchange encodes the fixture's `request`, sends it to
 * the printer's port 161 and decodes the first reply. Each test changes that request step by step,
 * so later expectations build on the earlier changes. Silence comes back as an empty optional,
 * which is how the tests see that a request was dropped.
 */
#include <gmock/gmock.h>

#include "common/network/sockets/datagram_fixture.h"
#include "common/services/snmp/mib.h"
#include "common/settings/oid/oid_names.h"

namespace {

const snmp_oid system_description{1, 3, 6, 1, 2, 1, 1, 1, 0};
const snmp_oid system_name{1, 3, 6, 1, 2, 1, 1, 5, 0};
const snmp_oid no_object{1, 3, 9};

// The values themselves are checked with real clients, in snmp_client.sh.
class Snmp : public datagram_test {
protected:
    std::optional<snmp_message> exchange(const snmp_message &request)
    {
        // The limit of 4000 bytes is for the request alone, and lies well above the agent's own
        // for responses.
        auto replies = ask(lan.printer(161), snmp_encode(request, 4000));
        return replies.empty() ? std::nullopt : snmp_decode(replies[0].data);
    }
    snmp_message request{.version = snmp_version::v2c,
                         .community = "public",
                         .operation = snmp_operation::get,
                         .request_id = 7,
                         .bindings = {{system_name}}};
};

TEST_F(Snmp, answers_only_its_community_and_only_while_switched_on)
{
    EXPECT_EQ(exchange(request)->request_id, 7);
    ASSERT_EQ(oid_set_string(OID_NETWORK_SNMP_COMMUNITY, 0, "attic"), 0);
    // The request still carries the old community here.
    EXPECT_FALSE(exchange(request));
    request.community = "attic";
    EXPECT_EQ(exchange(request).value().community, "attic");
    oid_set_uint32(OID_NETWORK_SNMP_ENABLED, 0, 0);
    // Gives the service time to notice the switch.
    board.run_for(50ms);
    EXPECT_FALSE(exchange(request));
}

TEST_F(Snmp, reports_errors_as_each_version_does)
{
    request.operation = snmp_operation::set;
    EXPECT_EQ(exchange(request)->error_status, snmp_not_writable);

    request.operation = snmp_operation::get;
    request.bindings.push_back({no_object});
    // Version 2c reports the missing object in its binding, so the status stays clean; version 1
    // fails the whole request below.
    EXPECT_EQ(exchange(request)->error_status, snmp_no_error);
    request.version = snmp_version::v1;
    EXPECT_EQ(exchange(request)->error_index, 2) << "the second name";

    // Still version 1, so the error has to carry all 60 names back, without their values.
    request.bindings.assign(60, {system_description});  // their values don't fit in a frame
    EXPECT_EQ(exchange(request)->error_status, snmp_too_big);
}

TEST_F(Snmp, shortens_a_bulk_response_to_one_frame)
{
    request.operation = snmp_operation::get_bulk;
    // So many rounds can't be run; the agent's own limit on bindings, or the end of its objects,
    // has to stop them.
    request.error_index = INT32_MAX;  // the repetitions
    snmp_message response = exchange(request).value();
    EXPECT_EQ(response.error_status, snmp_no_error);
    EXPECT_GT(response.bindings.size(), 40) << "a frame has room for more";
    // A single repeater makes one walk through the objects, so the names must rise.
    EXPECT_TRUE(std::ranges::is_sorted(response.bindings, {}, &snmp_binding::name));
}

}  // namespace
