// wsd_scan_fixture.h: the whole printer with a made page in its scanner, and clients of the scan
// service.
#pragma once

#include <algorithm>

#include "common/scan/manager/scanman.h"
#include "common/scan/support/scan_config.h"
#include "common/services/wsd/scan/wsd_scan_ticket.h"
#include "common/services/wsd/wsd_fixture.h"
#include "common/services/wsd/wsd_jobs.h"
#include "oem/brivan/mfp_tesmar/scanner/feeder_sensors.h"
#include "testing/printer_fixture.h"

// Parts of a ticket, as a client writes them.
inline std::string wsd_region(int width, int height)
{
    return "<s:ScanRegion><s:ScanRegionWidth>" + std::to_string(width) +
           "</s:ScanRegionWidth><s:ScanRegionHeight>" + std::to_string(height) +
           "</s:ScanRegionHeight></s:ScanRegion>";
}

// What a client asks for in CreateScanJob.
struct wsd_scan_wish {
    const char *source = "Platen", *color = "RGB24";
    int dpi = 75;
    int width = 4000, height = 2000;  // in 1/1000 inch
    std::string more = {};            // markup in the request, beside the ticket
    std::string parameters = {};      // markup of further document parameters
};

class wsd_scan_client : public test_client {
public:
    wsd_scan_client() : test_client{web_services_port} {}

    void send_request(const std::string &operation, const std::string &content)
    {
        send_message(wsd_request(wsd_scan_namespace, operation, content));
    }
    void send_message(const std::string &message)
    {
        write("POST /scanner HTTP/1.1\r\nHost: printer\r\n" + std::string{wsd_plain_type} +
              "Content-Length: " + std::to_string(message.size()) + "\r\n\r\n" + message);
    }

    // Keeps the answer, and returns its status.
    int call(const std::string &operation, const std::string &content)
    {
        send_request(operation, content);
        answer = read_answer();
        return answer.status;
    }

    int create_job(const wsd_scan_wish &wish = {})
    {
        std::string dpi = std::to_string(wish.dpi);
        call("CreateScanJob", wish.more + "<s:ScanTicket><s:DocumentParameters>" + wish.parameters +
                                  "<s:InputSource>" + wish.source +
                                  "</s:InputSource><s:MediaSides><s:MediaFront>" +
                                  wsd_region(wish.width, wish.height) + "<s:ColorProcessing>" +
                                  wish.color + "</s:ColorProcessing><s:Resolution><s:Width>" + dpi +
                                  "</s:Width><s:Height>" + dpi +
                                  "</s:Height></s:Resolution></s:MediaFront></s:MediaSides>"
                                  "</s:DocumentParameters></s:ScanTicket>");
        job = "<s:JobId>" + text_of("JobId") + "</s:JobId>";
        token = "<s:JobToken>" + text_of("JobToken") + "</s:JobToken>";
        return answer.status;
    }

    // Returns the attached bitmap (a BMP file), or nothing.
    std::string retrieve_image()
    {
        call("RetrieveImage", job + token +
                                  "<s:DocumentDescription><s:DocumentName>Page"
                                  "</s:DocumentName></s:DocumentDescription>");
        std::size_t begin = answer.body.find("\r\n\r\nBM"), end = answer.body.rfind("\r\n--");
        return begin == answer.body.npos ? "" : answer.body.substr(begin + 4, end - begin - 4);
    }

    // The text of the first element with that name in the answer.
    std::string text_of(std::string_view name) const
    {
        return wsd_text(parseXmlBuffer(answer.body).get(), name);
    }

    http_answer answer;
    std::string job, token;  // as elements, for further requests
};

class wsd_scan_test : public printer_test {
protected:
    void SetUp() override
    {
        printer_test::SetUp();
        ASSERT_TRUE(wait_until_scans_end());
        if (has_scan_mechanism)
            return;
        adfsensor_init();  // with a mechanism, its driver does that
        scan_set_debug_flags(SCAN_CONFIG_FAKESCAN);
    }

    // A job whose pages nobody fetches is given up after 61 s.
    [[nodiscard]] testing::AssertionResult wait_until_scans_end()
    {
        return wait_until(
            [] {
                return scanman_get_state() == SMSTATE_IDLE &&
                       std::ranges::none_of(wsd_list_jobs(wsd_protocol::scan), &wsd_job::active);
            },
            70s);
    }
};
