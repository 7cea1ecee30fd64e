#include "machine/radio/registrar.h"

#include "machine/radio/access_point_mac.h"
#include "machine/radio/radio_fixture.h"

namespace machine {
namespace {

class WpsRegistrar : public radio_test {
protected:
    // From the guest: an EAPOL frame with its Ethernet header.
    void take(std::uint8_t type, const bytes &body)
    {
        bytes frame(6);
        append(frame, bytes{2, 0, 0, 0, 0, 7, 0x88, 0x8E, 1, type, 0,
                            static_cast<std::uint8_t>(body.size())});
        append(frame, body);
        registrar.take(frame);
    }

    void answer(std::uint8_t identifier, const bytes &rest)
    {
        bytes eap{2, identifier, 0, static_cast<std::uint8_t>(rest.size() + 4)};
        append(eap, rest);
        take(0, eap);
    }

    static bytes message(std::uint8_t type)
    {
        return {254, 0, 0x37, 0x2A, 0, 0, 0, 1, 4, 0, 0x10, 0x22, 0, 1, type};
    }

    access_point_mac point{air, {2, 0, 0, 0, 0, 1}, {}};
    wps_registrar registrar{point, {"home", "home-network"}};
};

// Shorter than the authenticator that should end it.
TEST_F(WpsRegistrar, refuses_a_message_that_breaks_off)
{
    constexpr std::string_view identity = "\1WFA-SimpleConfig-Enrollee-1-0";
    registrar.press_button();
    take(1, {});
    answer(1, {identity.begin(), identity.end()});
    bytes introduction = message(4);
    append(introduction, bytes{0x10, 0x12, 0, 2, 0, 4});  // its password is that of the button
    answer(2, introduction);
    answer(3, message(7));
    EXPECT_TRUE(registrar.is_waiting());
}

}  // namespace
}  // namespace machine
