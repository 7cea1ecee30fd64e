/*
 * Checks Michael, TKIP's key mixing, CCMP and WEP against published vectors, and then each suite
 * against itself. The vectors fix the exact bytes, while the parameterised test lets one cipher
 * protect a frame and a second one open it, and then tries it opened, replayed and damaged. open()
 * changes a good frame in place and, for TKIP and CCMP, remembers its counter, so copies are made
 * before the first open() and the order of the calls matters.
 */
#include "machine/radio/link_cipher.h"

#include <algorithm>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "machine/radio/eapol_key.h"
#include "machine/radio/frames.h"
#include "machine/radio/tkip.h"
#include "testing/hex.h"

namespace {

using namespace machine;
using verdict = link_cipher::verdict;

bytes joined(std::initializer_list<bytes> parts)
{
    bytes all;
    for (const bytes &part : parts)
        append(all, part);
    return all;
}

// The vectors are those of IEEE 802.11.

TEST(Michael, gives_the_published_codes)
{
    bytes key(8);
    // Each code is the key for the next message, so one comparison at the end covers the whole
    // chain.
    for (const char *message : {"", "M", "Mi", "Mic", "Mich", "Michael"})
        key = copy_of(michael(key, view_of(message)));
    EXPECT_EQ(key, from_hex("0a942b124ecaa546"));
}

TEST(TkipKeys, are_mixed_as_published)
{
    bytes key = from_hex("000102030405060708090a0b0c0d0e0f");
    mac_address transmitter{0x10, 0x22, 0x33, 0x44, 0x55, 0x66};
    // The mixed key starts with counter byte 1, a filler and counter byte 0: 00 20 00 here, 00 20
    // 01 for the next.
    EXPECT_EQ(copy_of(tkip_mix(key, transmitter, 0)), from_hex("00200033ea8d2f60ca6d1374234a660b"));
    EXPECT_EQ(copy_of(tkip_mix(key, transmitter, 1)), from_hex("00200190ffdc314389a9d9d074fd20aa"));
}

TEST(Ccmp, reads_the_published_frame)
{
    bytes header = from_hex("0848 c32c 0fd2e128a57c 5030f1844408 abaea5b8fcba 8033");
    bytes iv = from_hex("0ce70020769703b5"), mic = from_hex("7845ce0b16f97623");
    bytes mpdu = joined({header, iv, from_hex("f3d0a2fe9a3dbf2342a643e43246e80c3c04d019"), mic});
    link_cipher cipher{cipher_suite::ccmp, from_hex("c97c1f67ce371185514a8a19f2bdd52f"), 0};
    bytes damaged = mpdu, replayed = mpdu;
    ASSERT_EQ(cipher.open(mpdu), verdict::good);
    header[1] &= ~flag_protected;
    EXPECT_EQ(mpdu, joined({header, from_hex("f8ba1a55d02f85ae967bb62fb6cda8eb7e78a050")}));
    EXPECT_EQ(cipher.open(replayed), verdict::replayed);
    damaged[40] ^= 1;  // in the data
    // Index 28 is 24 of header plus 4 of IV, so counter byte 2. 0x76 becomes 0x77, and the frame
    // passes the replay check and fails at the MIC.
    damaged[28] ^= 1;  // in the IV: a later counter
    EXPECT_EQ(cipher.open(damaged), verdict::bad_mic);
}

TEST(Wep, reads_the_published_frame)
{
    constexpr std::size_t header_size = 24;
    bytes header(header_size);
    header[0] = static_cast<std::uint8_t>(frame_kind::data);
    header[1] = flag_protected;
    bytes mpdu = joined(
        {header, from_hex("fb029e80"),
         from_hex("f69c5806bd6ce84626bcbefb9474650aad1f7909b0f64d5f58a503a258b7ed22eb0ea64930d3a056"
                  "a55742fcce141d485f8aa836dea18df42c5380805ad0c61a5d6f58f41040b24b7d1a693856ed0d43"
                  "98e7aee3bf0e2a2ca8f7")});
    // 0x80 >> 6 = 2, while the cipher below has key id 0: open() doesn't compare them.
    EXPECT_EQ(key_id_of(mpdu), 2u);
    link_cipher cipher{cipher_suite::wep40, from_hex("3031323334"), 0};
    ASSERT_EQ(cipher.open(mpdu), verdict::good);
    mpdu.resize(header_size + 16);  // the data's beginning tells enough
    header[1] &= ~flag_protected;
    EXPECT_EQ(mpdu, joined({header, from_hex("aaaa0300000008004500004e661a0000")}));
}

struct link_case {
    cipher_suite suite;
    verdict when_replayed;
};

class LinkCipher : public testing::TestWithParam<link_case> {
protected:
    const bytes data =
        write_data(joined({from_hex("020000000003 020000000001 0800"), bytes(100, 7)}),
                   {2, 0, 0, 0, 0, 2}, data_way::to_network, true);
};

TEST_P(LinkCipher, reads_what_the_other_end_protects)
{
    // 32 bytes are enough for the longest key, TKIP's; the other suites cut it. The receiver needs
    // the reversed key, as one end's sending MIC key is the other's receiving one.
    bytes key(32);
    std::ranges::generate(key, [i = 0]() mutable { return static_cast<std::uint8_t>(++i); });
    link_cipher sender{GetParam().suite, key, 3},
        receiver{GetParam().suite, reversed_link_key(key), 0};

    bytes mpdu = data;
    sender.protect(mpdu);
    EXPECT_EQ(mpdu.size(), data.size() + sender.iv_size() + sender.trailer_size());
    EXPECT_EQ(key_id_of(mpdu), 3u);
    bytes replayed = mpdu;
    ASSERT_EQ(receiver.open(mpdu), verdict::good);
    EXPECT_EQ(mpdu, data);
    EXPECT_EQ(receiver.open(mpdu), verdict::not_protected);
    EXPECT_EQ(receiver.open(replayed), GetParam().when_replayed);
    mpdu = data;
    // A new frame has a higher counter, so the failure is due to the damaged trailer and not to a
    // replay.
    sender.protect(mpdu);
    mpdu.back() ^= 1;
    EXPECT_NE(receiver.open(mpdu), verdict::good);
}

INSTANTIATE_TEST_SUITE_P(, LinkCipher,
                         testing::Values(link_case{cipher_suite::wep40, verdict::good},
                                         link_case{cipher_suite::wep104, verdict::good},
                                         link_case{cipher_suite::tkip, verdict::replayed},
                                         link_case{cipher_suite::ccmp, verdict::replayed}));

}  // namespace
