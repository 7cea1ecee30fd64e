#include "machine/radio/registrar.h"

#include "machine/radio/access_point_mac.h"
#include "machine/radio/radio_fixture.h"
#include "machine/radio/wps_messages.h"

namespace machine {
namespace {

class WpsRegistrar : public radio_test {
protected:
    // From the guest: an EAPOL frame with its Ethernet header.
    void take(eapol_packet_type type, const bytes &body)
    {
        constexpr mac_address guest{2, 0, 0, 0, 0, 7};
        bytes frame = copy_of(point.address());
        append(frame, guest);
        append_be16(frame, type_eapol);
        append(frame, bytes{eapol_version, type});
        append_be16(frame, body.size());
        append(frame, body);
        registrar.take(frame);
    }

    // `identifier` counts the registrar's questions, from 1 on.
    void answer(std::uint8_t identifier, const bytes &rest)
    {
        bytes eap{wps::eap_response, identifier};
        append_be16(eap, wps::eap_head_size + rest.size());
        append(eap, rest);
        take(eapol_type_eap, eap);
    }

    // A message of WPS that says nothing but its type.
    static bytes message(wps::type type)
    {
        return wps::eap_content(wps::op_message, wps::attribute(WPS_MSG_TYPE, {type}));
    }

    access_point_mac point{air, {2, 0, 0, 0, 0, 1}, {}};
    wps_registrar registrar{point, {"home", "home-network"}};
};

// M3 is shorter than the authenticator that should end it.
TEST_F(WpsRegistrar, survives_a_message_that_breaks_off)
{
    bytes identity{wps::eap_identity};
    append(identity, view_of(wps::guest_identity));
    registrar.press_button();
    take(eapol_type_start, {});
    answer(1, identity);
    bytes introduction = message(wps::m1);
    append(introduction, wps::attribute(WPS_DEV_PASSWORD_ID, {0, wps::password_of_button}));
    answer(2, introduction);
    answer(3, message(wps::m3));
    EXPECT_TRUE(registrar.is_waiting());
}

}  // namespace
}  // namespace machine
