/*
 * Plays USB/IP clients against sessions on a simulated board and checks the raw bytes that come
 * back. Small builders make the requests and 48-byte command headers; talk() hands them to a
 * session, lets the board run so that transfers can progress, and returns what the session sent.
 * The clients of a test share one usbip_device, so an import by one decides what the others get,
 * until its session ends.
 */
#include "machine/usb/usbip_session.h"

#include <cerrno>

#include <gmock/gmock.h>

#include "common/base/bytes/byte_writer.h"
#include "testing/mutations.h"
#include "testing/printer_fixture.h"

namespace {

using namespace std::string_literals;

// Version 1.1.1, the request's code and a status; an import names the device.
const std::string list_request = "\1\x11\x80\5\0\0\0\0"s;
// The bus id field is 32 bytes: three characters and 29 zeros. The s suffix keeps the zeros inside
// the literal, where a plain C string would end.
const std::string import_request = "\1\x11\x80\3\0\0\0\0"s + "1-1" + std::string(29, '\0');

constexpr std::size_t device_record_size = 312;                // in the answers to both
constexpr std::size_t import_status = 4, command_status = 20;  // where answers have it

constexpr std::uint32_t device_id = 1 << 16 | 2;  // its bus and its address

// Words go in big-endian from the start, and what isn't given stays zero. The setup packet takes
// the last 8 of the 48 bytes, so more than ten words would run into it.
std::string command(std::initializer_list<std::uint32_t> words, std::string_view setup = {})
{
    constexpr std::size_t header_size = 48, setup_offset = 40;
    std::uint8_t header[header_size] = {};
    byte_writer out{header};
    for (std::uint32_t word : words)
        out.be32(word);
    std::ranges::copy(setup, header + setup_offset);
    return std::string{as_text(header)};
}

// The length lands at byte 24. For an OUT transfer the caller appends the data itself, right
// behind the header.
std::string submit(std::uint32_t sequence, bool is_in, std::uint32_t endpoint, std::uint32_t length,
                   std::string_view setup = {})
{
    constexpr std::uint32_t submits = 1, flags = 0;
    return command({submits, sequence, device_id, is_in, endpoint, flags, length}, setup);
}

// The sequence number to cancel is the sixth word, at byte 20, where an answer has its status.
std::string unlink(std::uint32_t sequence, std::uint32_t unlinked)
{
    constexpr std::uint32_t unlinks = 2;
    return command({unlinks, sequence, device_id, 0, 0, unlinked});
}

// The setup bytes are SET_CONFIGURATION with value 1, a control transfer without data.
const std::string configure = submit(1, false, 0, 0, "\0\x09\1\0\0\0\0\0"s);

class Usbip : public printer_test {
protected:
    // The callbacks hold `this`, so a client must stay where it was built. The session is the last
    // member and is destroyed first, while the fields its callbacks write still exist.
    struct client {
        explicit client(machine::usbip_device &device)
            : session{device,
                      {[this](std::vector<std::uint8_t> data) { received += as_text(data); },
                       [this] { is_closed = true; }}}
        {
        }
        std::string received;
        bool is_closed = false;
        machine::usbip_session session;
    };

    // Empties `received`, so that each answer is returned once.
    std::string talk(client &with, const std::string &data, std::chrono::nanoseconds time = 50ms)
    {
        with.session.receive(as_byte_span(data));
        board.run_for(time);
        return std::exchange(with.received, {});
    }

    // Signed, because statuses are negative errno values.
    static std::int32_t word_at(const std::string &data, std::size_t offset)
    {
        return static_cast<std::int32_t>(byte_reader{as_byte_span(data).subspan(offset)}.be32());
    }

    machine::usbip_device device{board.usb()};
};

TEST_F(Usbip, lists_the_device_and_gives_it_to_one_importer)
{
    client lister{device}, first{device}, second{device}, third{device};
    std::string list = talk(lister, list_request);
    constexpr std::size_t devices_offset = 12, interfaces = 3, interface_size = 4;
    ASSERT_EQ(list.size(), devices_offset + device_record_size + interfaces * interface_size);
    const std::string bidirectional_printer = "\7\1\2";  // class, subclass, protocol
    EXPECT_EQ(list.substr(devices_offset + device_record_size, 3), bidirectional_printer);
    EXPECT_TRUE(lister.is_closed);

    EXPECT_EQ(talk(first, import_request).size(), import_status + 4 + device_record_size);
    // The first client still has the cable, so this import must fail, yet a list must go on
    // working and the first client must notice nothing.
    EXPECT_NE(word_at(talk(second, import_request), import_status), 0);
    EXPECT_EQ(talk(third, list_request), list);
    EXPECT_EQ(word_at(talk(first, configure), command_status), 0);
}

TEST_F(Usbip, reports_stalls_and_unlinks_as_linux_expects)
{
    client host{device};
    talk(host, import_request);
    talk(host, configure);
    // No device gives its interface descriptor alone.
    const std::string get_interface_descriptor = "\x80\6\0\4\0\0\x09\0"s;
    EXPECT_EQ(word_at(talk(host, submit(2, true, 0, 9, get_interface_descriptor)), command_status),
              -EPIPE);
    // The printer has nothing to say yet, so this read stays pending without an answer and gives
    // the unlink something to cancel.
    EXPECT_EQ(talk(host, submit(3, true, 1, 512)), "");
    EXPECT_EQ(word_at(talk(host, unlink(4, 3)), command_status), -ECONNRESET);
    EXPECT_EQ(word_at(talk(host, unlink(5, 2)), command_status), 0);  // it has ended already

    std::string question = "\033%-12345X@PJL ECHO here\r\n", answers;
    // One byte at a time, so the session must put together headers and data from pieces. The read
    // is queued before the question is sent.
    for (char byte : submit(6, true, 1, 512) + submit(7, false, 1, question.size()) + question)
        answers += talk(host, {byte}, 1ms);
    EXPECT_THAT(answers + talk(host, ""), testing::HasSubstr("ECHO here"));
}

TEST_F(Usbip, an_absurd_length_closes_the_connection_and_frees_the_device)
{
    for (bool is_in : {false, true}) {
        client host{device};
        // In the second round this also shows that the first session gave the cable back.
        EXPECT_EQ(word_at(talk(host, import_request), import_status), 0);
        talk(host, submit(2, is_in, 1, 0x7FFFFFFF));
        EXPECT_TRUE(host.is_closed);
    }
}

TEST_F(Usbip, survives_damaged_messages)
{
    const std::string get_device_descriptor = "\x80\6\0\1\0\0\x12\0"s;
    const std::string messages[] = {configure,
                                    submit(2, true, 0, 18, get_device_descriptor),
                                    submit(3, true, 4, 512),
                                    submit(4, false, 4, 5) + "GET /",
                                    unlink(5, 3),
                                    list_request};
    mutator damage;
    std::optional<client> host;
    for (unsigned round = mutation_rounds(3000); round > 0; --round) {
        if (!host || host->is_closed || round % 16 == 0) {
            // The old session is destroyed before the new one is built, which frees the cable for
            // the import below.
            host.emplace(device);
            talk(*host, round % 5 ? import_request : damage(import_request), 12ms);
        }
        const std::string &message = messages[damage.below(std::size(messages))];
        std::string damaged = damage(message);
        // In seven of eight rounds the message keeps its proper length, so damage stays within it
        // and the next one starts where the session expects it. In the eighth, the stream may
        // shift.
        if (round % 8)
            damaged.resize(message.size());
        talk(*host, damaged, 100us);
    }
    // After all the damage, a new client must still be able to import and configure the device.
    host.emplace(device);
    EXPECT_EQ(word_at(talk(*host, import_request, 2s), import_status), 0);
    EXPECT_EQ(word_at(talk(*host, configure), command_status), 0);
}

}  // namespace
