/*
 * Runs the USB host stack against a simulated bulk device on the board's host port. The fixture
 * plugs the device in, starts the stack and waits for the arrival callback, which stores the
 * device for the tests. They then open pipes on its two endpoints, start transfers, and let the
 * module send or accept data to make them end. Failures, unplugging and suspend are provoked
 * through the port and the stack's own calls.
 */
#include "kits/usb_host/usb_host.h"

#include <array>
#include <bit>
#include <string>
#include <vector>

#include "kits/board/bus.h"
#include "machine/usb/host_port_fixture.h"
#include "testing/board_fixture.h"

namespace {

constexpr std::uint32_t capability_base = 0xFC001100;  // of the board's host port
constexpr unsigned host_interrupt = 5;
constexpr std::uint16_t vendor = 0x1234;
constexpr machine::usb_endpoint bulk_in{.number = 1, .is_in = true};  // of the bulk_module

rtu_device *found;
// The tests compare these with exact totals, and nothing sets them back. Each test needs them to
// start at 0 in a process where the stack hasn't been started, since rtu_ehci_start() fails when
// it is called again.
unsigned arrivals, departures;

void note_device(rtu_device *device, std::uint8_t event)
{
    found = device;
    // The conditional picks the counter itself, and the increment applies to it.
    ++(event == RTU_DEVICE_ATTACHED ? arrivals : departures);
}

class UsbHost : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        board.usb_host().set_power_source([] { return true; });
        board.usb_host().plug(module);
        // Must come before the start, or the arrival of the plugged device could go unnoticed and
        // the wait below would fail.
        RTURegisterCallback(note_device);
        ASSERT_EQ(rtu_ehci_start(capability_base, host_interrupt, 0), 0);
        ASSERT_TRUE(board.wait_until([] { return arrivals == 1; }));
        config = rtu_get_config_descriptor(found, 0);
        interface = rtu_get_interface_descriptor(config, 0);
    }

    // `endpoint` is the index of the descriptor, not the endpoint's number: 0 is the bulk IN
    // endpoint and 1 the OUT one.
    rtu_pipe *open(unsigned endpoint, unsigned max_pending = 2)
    {
        return rtu_open_pipe(found, rtu_get_endpoint_descriptor(interface, endpoint), max_pending);
    }

    bulk_module module{vendor};
    const rtu_config_descriptor *config = nullptr;
    const rtu_interface_descriptor *interface = nullptr;
    char buffer[64] = {};
    void *ended = nullptr;
};

TEST_F(UsbHost, reads_the_descriptors)
{
    EXPECT_EQ(rtu_get_device_descriptor(found)->idVendor, vendor);
    ASSERT_TRUE(interface);
    EXPECT_EQ(interface->bNumEndpoints, 2);
    EXPECT_FALSE(rtu_get_interface_descriptor(config, 1));
    EXPECT_EQ(rtu_endpoint_direction(rtu_get_endpoint_descriptor(interface, 0)), RTU_IN);
    EXPECT_EQ(rtu_endpoint_direction(rtu_get_endpoint_descriptor(interface, 1)), RTU_OUT);
    EXPECT_FALSE(rtu_get_endpoint_descriptor(interface, 2));
}

// A configuration descriptor alone, whatever it claims for the whole configuration.
std::vector<std::uint8_t> configuration(std::uint16_t total_length)
{
    const rtu_config_descriptor descriptor{.bLength = sizeof descriptor,
                                           .bDescriptorType = 2,
                                           .wTotalLength = total_length,
                                           .bNumInterfaces = 1,
                                           .bConfigurationValue = 1,
                                           .iConfiguration = 0,
                                           .bmAttributes = 0x80,
                                           .bMaxPower = 50};
    // The descriptor is packed, so its nine bytes are just what a device would send.
    const auto bytes = std::bit_cast<std::array<std::uint8_t, sizeof descriptor>>(descriptor);
    return {bytes.begin(), bytes.end()};
}

// Each read of the configuration gets the next answer; the last one stays.
struct odd_module : bulk_module {
    explicit odd_module(std::vector<std::vector<std::uint8_t>> answers)
        : answers{std::move(answers)}
    {
    }
    std::span<const std::uint8_t> configuration_descriptor() const override
    {
        // With two answers, reads 0, 1 and 2 return answers 0, 1 and 1.
        return answers[std::min(reads++, answers.size() - 1)];
    }
    std::vector<std::vector<std::uint8_t>> answers;
    // Mutable because the overridden function is const but has to count.
    mutable std::size_t reads = 0;
};

TEST_F(UsbHost, reads_no_descriptor_beyond_its_end)
{
    constexpr std::uint16_t alone = sizeof(rtu_config_descriptor);
    // An interface descriptor of two bytes follows: its length and its type.
    std::vector<std::uint8_t> with_cut_interface = configuration(alone + 2);
    // The total length of 11 is honest here, but the interface descriptor is cut to two of its
    // nine bytes. The lookup must return null rather than a pointer whose fields lie past the end.
    with_cut_interface.insert(with_cut_interface.end(), {2, 4});
    odd_module cut{{with_cut_interface}};
    board.usb_host().plug(cut);
    ASSERT_TRUE(board.wait_until([] { return arrivals == 2; }));
    EXPECT_FALSE(rtu_get_interface_descriptor(rtu_get_config_descriptor(found, 0), 0));

    // The first read claims 9 bytes in total, the second 1,024, while only 9 are ever supplied.
    // The stack must not rely on the second claim.
    odd_module grown{{configuration(alone), configuration(1024)}};
    board.usb_host().plug(grown);
    // No arrival is expected, so there is no event to wait for; the board just runs long enough
    // for both reads.
    board.run_for(1s);
    EXPECT_EQ(grown.reads, 2);
    EXPECT_EQ(arrivals, 2);
}

TEST_F(UsbHost, carries_transfers_both_ways)
{
    ASSERT_EQ(rtu_claim_interface(found, config, interface, note_device), 0);
    rtu_pipe *in = open(0), *out = open(1);
    ASSERT_EQ(RTUStartIO(in, buffer, sizeof buffer), 0);
    // A timeout of the wait doesn't end the transfer. It stays pending, and the text sent next
    // lands in its buffer.
    EXPECT_EQ(RTUIOWaitTimed(in, &ended, 50), RTU_ERROR_TIMEOUT);
    module.say("hello");
    EXPECT_EQ(RTUIOWait(in, &ended), 5);
    EXPECT_EQ(ended, buffer);
    // Only five bytes arrive, without a terminator. The comparison works because `buffer` starts
    // out zeroed.
    EXPECT_STREQ(buffer, "hello");

    // A busy module holds back the outgoing transfer until go_on(), so the first wait runs out and
    // the second returns the 5 bytes.
    module.is_busy = true;
    char text[] = "world";
    ASSERT_EQ(RTUStartIO(out, text, 5), 0);
    EXPECT_EQ(RTUIOWaitTimed(out, &ended, 50), RTU_ERROR_TIMEOUT);
    module.go_on();
    EXPECT_EQ(RTUIOWait(out, &ended), 5);
    EXPECT_THAT(module.taken, testing::ElementsAre("world"));

    // 0xC0 combines the device-to-host bit, 0x80, with the vendor request type, 0x40.
    constexpr std::uint8_t vendor_in = 0xC0, unknown_request = bulk_module::known_request + 1;
    std::uint8_t answer[2];
    rtu_pipe *control = rtu_open_pipe(found, nullptr, 1);
    EXPECT_EQ(RTUSendSetup(control, vendor_in, bulk_module::known_request, 0, 0, 2, answer), 2);
    EXPECT_THAT(answer, testing::ElementsAreArray(bulk_module::known_answer));
    EXPECT_EQ(RTUSendSetup(control, vendor_in, unknown_request, 0, 0, 2, answer),
              RTU_ERROR_STALLED);
}

TEST_F(UsbHost, ends_transfers_that_fail)
{
    rtu_pipe *in = open(0);
    char small[2];
    ASSERT_EQ(RTUStartIO(in, small, 2), 0);
    // Eight bytes for a buffer of two.
    module.say("too long");
    EXPECT_EQ(RTUIOWait(in, &ended), RTU_ERROR_OVERFLOW);

    board.usb_host().fail_next(bulk_in, machine::usb_status::no_answer);
    ASSERT_EQ(RTUStartIO(in, buffer, sizeof buffer), 0);
    module.say("unheard");
    // The wait runs out with the transfer still pending, as the next step shows: rtu_cancel_io()
    // sends a message only for transfers that haven't ended.
    EXPECT_EQ(RTUIOWaitTimed(in, &ended, 100), RTU_ERROR_TIMEOUT);
    rtu_cancel_io(in);
    EXPECT_EQ(RTUIOWait(in, &ended), RTU_ERROR_CANCELED);

    board.usb_host().fail_next(bulk_in, machine::usb_status::disconnected);
    ASSERT_EQ(RTUStartIO(in, buffer, sizeof buffer), 0);
    EXPECT_EQ(RTUIOWait(in, &ended), RTU_ERROR_DISCONNECTED);
    ASSERT_TRUE(board.wait_until([] { return departures == 1; }));
    // The pipe is still open, but its device is marked as gone, so the transfer is refused before
    // it reaches the port.
    EXPECT_EQ(RTUStartIO(in, buffer, sizeof buffer), RTU_ERROR_DISCONNECTED);

    board.usb_host().plug_again();
    EXPECT_TRUE(board.wait_until([] { return arrivals == 2; }));
}

TEST_F(UsbHost, is_woken_by_a_suspended_device_that_may)
{
    // Static, so that the lambda below can count without a capture; only then does it convert to
    // the plain function pointer that the callback needs.
    static unsigned wakes = 0;
    rtu_set_remote_wakeup_callback(found, [] { ++wakes; });
    rtu_pipe *in = open(0);
    ASSERT_EQ(RTUStartIO(in, buffer, sizeof buffer), 0);
    rtu_host_suspend(0);
    EXPECT_TRUE(module.is_suspended);
    module.say("a");
    // The device hasn't been allowed to wake the host yet. Its text has to wait until the host
    // resumes the port, and the transfer started before the suspend then takes it.
    EXPECT_EQ(RTUIOWaitTimed(in, &ended, 100), RTU_ERROR_TIMEOUT);
    EXPECT_EQ(wakes, 0);
    rtu_host_resume(0);
    EXPECT_EQ(RTUIOWait(in, &ended), 1);

    // The standard SET_FEATURE request with the feature DEVICE_REMOTE_WAKEUP, addressed to the
    // device. It carries no data, so success returns 0.
    constexpr std::uint8_t to_device = 0, set_feature = 3, remote_wakeup = 1;
    rtu_pipe *control = rtu_open_pipe(found, nullptr, 1);
    ASSERT_GE(RTUSendSetup(control, to_device, set_feature, remote_wakeup, 0, 0, nullptr), 0);
    rtu_host_suspend(0);
    // No transfer is pending now: the only one ended with "a". The wake must come from the device
    // having something to say, not from a transfer that ends.
    module.say("b");
    module.say("c");
    EXPECT_TRUE(board.wait_until([] { return wakes == 1; }));
}

}  // namespace
