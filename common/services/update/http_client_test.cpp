#include "common/services/update/http_client.h"

#include "common/services/update/update_server.h"
#include "testing/printer_fixture.h"

namespace {

const std::string offered = "3.10.0.0-october-2026";  // newer than what runs
std::string loaded;                                   // the version of the image that was fetched

}  // namespace

// These stand in for the server, since libcurl needs the wall clock. While the image is on its way,
// somebody looks for firmware again.

void update_server_init() {}

std::optional<update_offer> update_server_get_offer()
{
    return update_offer{.version = offered};
}

update_image update_server_get_image(const update_offer &offer)
{
    EXPECT_EQ(http_client_get_config(), 0);
    loaded = offer.version;
    return {};
}

class FirmwareUpdates : public printer_test {};

TEST_F(FirmwareUpdates, go_on_while_somebody_looks_for_firmware_again)
{
    ASSERT_EQ(http_client_get_config(), 0);
    board.run_for(100ms);
    ASSERT_EQ(http_client_start_upgrade(), 0);
    board.run_for(100ms);
    EXPECT_EQ(loaded, offered);
}
