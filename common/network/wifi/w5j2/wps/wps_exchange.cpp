// wps_exchange.cpp: the station's side of a registration, from EAPOL-Start to the goodbye.
//
// The registrar asks, and the station answers. When nothing comes for too long, its last frame may
// have been lost, and goes out again.
#include "common/network/wifi/keys/eapol_key.h"
#include "common/network/wifi/w5j2/wps/wps_parts.h"
#include "common/network/wifi/wifi_log.h"

namespace {

constexpr unsigned start_patience_ms = 5'000;  // also the most that a repeated frame gets
constexpr unsigned goodbye_patience_ms = 3'000;
constexpr unsigned registration_limit_ms = 120'000;

class exchange {
public:
    exchange(wps_session &session, const wifi_address &registrar, unsigned patience_ms)
        : session_{session}, registrar_{registrar}, patience_ms_{patience_ms}
    {
    }

    wps_exchange_end run()
    {
        if (!socket_.is_open())
            return wps_exchange_end::unserved;
        loop_.add_timeout(registration_limit_ms, wps_registration_timeout, this);
        send(eapol_write(EAPOL_START, {}), start_patience_ms);
        loop_.run([this] {
            if (wps_user_abort())
                finish(wps_exchange_end::aborted);
        });
        return end_;
    }

private:
    void send(std::vector<std::uint8_t> frame, unsigned patience_ms)
    {
        last_frame_ = std::move(frame);
        silences_ = 0;
        transmit(patience_ms);
    }

    void transmit(unsigned patience_ms)
    {
        socket_.send(registrar_, last_frame_);
        loop_.remove_timeout(tx_timer, this);
        loop_.add_timeout(patience_ms, tx_timer, this);
    }

    // Ends the registration, however talkative the registrar is.
    static void wps_registration_timeout(void *self)
    {
        WIFI_LOG(LOG_INFO, "WPS Registration Timeout !\n");
        static_cast<exchange *>(self)->finish(wps_exchange_end::unserved);
    }

    static void tx_timer(void *self) { static_cast<exchange *>(self)->on_silence(); }

    void on_silence()
    {
        if (is_registered())
            finish(wps_exchange_end::registered);
        else if (++silences_ >= wps_frame_attempts)
            finish(wps_exchange_end::unserved);
        else
            transmit(std::min(patience_ms_, start_patience_ms));
    }

    void wps_eapol_rx(byte_span eapol)
    {
        byte_reader in{eapol};
        in.skip(1);  // the version
        std::uint8_t type = in.u8();
        byte_span eap = in.bytes(in.be16());
        if (type != EAPOL_EAP || in.failed() || eap.size() < eap_type_at)
            return;
        if (eap[eap_code_at] == EAP_FAILURE) {
            WIFI_LOG(LOG_INFO, "EAP_FAILURE received\n");
            finish(why_it_ended());
        } else if (eap[eap_code_at] == EAP_REQUEST) {
            answer(eap);
        }
    }

    // Without message 2, the registrar hasn't looked at the password: it may serve the printer
    // later.
    wps_exchange_end why_it_ended() const
    {
        if (is_registered())
            return wps_exchange_end::registered;
        return transport_.session.state <= WPS_E_WAIT_M2 ? wps_exchange_end::unserved
                                                         : wps_exchange_end::refused;
    }

    void answer(byte_span request)
    {
        bool is_identity = request.size() > eap_type_at && request[eap_type_at] == EAP_IDENTITY;
        eap_packet answer = is_identity
                                ? eap_identity_packet(EAP_RESPONSE, request[eap_identifier_at],
                                                      eap_enrollee_identity)
                                : eap_wsc_answer(transport_, request);
        if (!answer.empty())
            send(eapol_write(EAPOL_EAP, answer),
                 is_registered() ? goodbye_patience_ms : patience_ms_);
    }

    bool is_registered() const { return transport_.session.state == WPS_E_FINISHED; }

    void finish(wps_exchange_end end)
    {
        end_ = end;
        session_ = transport_.session;
        loop_.stop();
    }

    wps_session &session_;
    const wifi_address registrar_;
    const unsigned patience_ms_;
    wps_exchange_end end_ = wps_exchange_end::unserved;

    event_loop loop_;
    l2_packet_t socket_{loop_, station_interface, session_.exchange.enrollee_mac,
                        [this](const wifi_address &, byte_span eapol) { wps_eapol_rx(eapol); }};
    eap_wsc_data transport_{.session = session_};
    std::vector<std::uint8_t> last_frame_;
    unsigned silences_ = 0;  // how often it went out without an answer
};

}  // namespace

wps_exchange_end wps_start_exchange(wps_session &session, const wifi_address &registrar,
                                    unsigned patience_ms)
{
    return exchange{session, registrar, patience_ms}.run();
}
