#include "machine/radio/registrar.h"

#include "machine/radio/access_point_mac.h"
#include "machine/radio/radio_fixture.h"

namespace machine {
namespace {

class WpsRegistrar : public radio_test {
protected:
    // What the frames consist of is in registrar.cpp.
    enum eapol_type : std::uint8_t { eapol_packet = 0, eapol_start = 1 };
    enum message_type : std::uint8_t { m1 = 4, m3 = 7 };

    // From the guest: an EAPOL frame with its Ethernet header.
    void take(eapol_type type, const bytes &body)
    {
        bytes frame(mac_size);
        append(frame, bytes{2, 0, 0, 0, 0, 7, 0x88, 0x8E, 1, type, 0,
                            static_cast<std::uint8_t>(body.size())});
        append(frame, body);
        registrar.take(frame);
    }

    // `identifier` counts the registrar's questions, from 1 on.
    void answer(std::uint8_t identifier, const bytes &rest)
    {
        constexpr std::uint8_t response = 2;
        bytes eap{response, identifier, 0, static_cast<std::uint8_t>(rest.size() + 4)};
        append(eap, rest);
        take(eapol_packet, eap);
    }

    // A message of WPS that says nothing but its type.
    static bytes message(message_type type)
    {
        return {254, 0, 0x37, 0x2A, 0, 0, 0, 1, 4, 0, 0x10, 0x22, 0, 1, type};
    }

    access_point_mac point{air, {2, 0, 0, 0, 0, 1}, {}};
    wps_registrar registrar{point, {"home", "home-network"}};
};

// M3 is shorter than the authenticator that should end it.
TEST_F(WpsRegistrar, survives_a_message_that_breaks_off)
{
    constexpr std::string_view identity = "\1WFA-SimpleConfig-Enrollee-1-0";
    registrar.press_button();
    take(eapol_start, {});
    answer(1, {identity.begin(), identity.end()});
    bytes introduction = message(m1);
    append(introduction, bytes{0x10, 0x12, 0, 2, 0, 4});  // its password is that of the button
    answer(2, introduction);
    answer(3, message(m3));
    EXPECT_TRUE(registrar.is_waiting());
}

}  // namespace
}  // namespace machine
