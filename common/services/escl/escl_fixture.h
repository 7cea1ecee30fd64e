// escl_fixture.h: eSCL clients, and the whole printer, whose scans are generated pictures unless
// the fixture sets has_scan_mechanism.
#pragma once

#include <filesystem>
#include <fstream>

#include "common/network/http/client_fixture.h"
#include "common/network/xml/xml.h"
#include "common/scan/support/scan_config.h"
#include "common/services/escl/escl_terms.h"
#include "oem/brivan/mfp_tesmar/scanner/feeder_sensors.h"
#include "testing/printer_fixture.h"

// The defaults ask for 1200 x 600 units, which is 4 x 2 inch, so a page at 75 dpi has 300 x 150
// pixels. Tests name only the fields that matter to them.
struct escl_wish {
    const char *source = "Platen", *color = "Grayscale8", *format = "image/jpeg";
    int dpi = 75;
    int width = 1200, height = 600, left = 0;  // in 1/300 inch
};

inline std::string escl_settings(const escl_wish &wish)
{
    // The prefix decides the namespace: names with "s:" are in the scan namespace, bare ones in
    // the PWG namespace. Each must match its row in the reader's tables, or the reader passes over
    // it. No YOffset is written, so the reader stores 0 for it.
    xml_writer out;
    out.element("s:ScanSettings", {{"xmlns:s", escl_scan_namespace}, {"xmlns", escl_pwg_namespace}},
                [&] {
                    out.element("ScanRegions", [&] {
                        out.element("ScanRegion", [&] {
                            out.element("Height", wish.height);
                            out.element("Width", wish.width);
                            out.element("XOffset", wish.left);
                        });
                    });
                    out.element("InputSource", wish.source);
                    out.element("s:ColorMode", wish.color);
                    out.element("DocumentFormat", wish.format);
                    out.element("s:XResolution", wish.dpi);
                    out.element("s:YResolution", wish.dpi);
                });
    return out.text();
}

class escl_client : public test_client {
public:
    explicit escl_client(std::uint16_t port = http_port) : test_client{port} {}

    // Returns the status, and keeps the job's URI and path.
    int post_job(const escl_wish &wish = {})
    {
        http_answer answer = post("/eSCL/ScanJobs", escl_settings(wish));
        job_uri = answer.field("Location");
        // Without a Location field, as after a refused job, find() gives npos, and min() turns
        // that into the length, so the path comes out empty instead of substr() throwing.
        job_path = job_uri.substr(std::min(job_uri.find("/eSCL/"), job_uri.size()));
        return answer.status;
    }

    std::uint32_t job_id() const
    {
        // The id is what follows the last slash. Call it only after a job was accepted: stoul()
        // throws on an empty path.
        return static_cast<std::uint32_t>(std::stoul(job_path.substr(job_path.rfind('/') + 1)));
    }

    http_answer next_document() { return get(job_path + "/NextDocument"); }

    int delete_job()
    {
        return send("DELETE " + job_path + " HTTP/1.1\r\nHost: printer\r\n\r\n").status;
    }

    std::string status() { return get("/eSCL/ScannerStatus").body; }

    std::string job_uri, job_path;
};

class escl_test : public printer_test {
protected:
    void SetUp() override
    {
        printer_test::SetUp();
        ASSERT_TRUE(wait_for_scanner());
        if (has_scan_mechanism)
            return;
        adfsensor_init();  // with a mechanism, its driver does that
        scan_set_debug_flags(SCAN_CONFIG_FAKESCAN);
    }

    void put_two_sheets_into_the_feeder()
    {
        // The process id keeps tests that run at the same time from writing over each other's
        // picture.
        std::filesystem::path file =
            std::filesystem::temp_directory_path() / ("escl_" + std::to_string(getpid()) + ".pgm");
        // The stream is a temporary and closes at the end of this statement, so the whole picture
        // is in the file before the order names it. It has 2 x 2 pixels of one byte each, "abcd".
        std::ofstream{file} << "P5 2 2 255\n"
                            << "abcd";
        // One picture serves as both sheets, so its name is given twice.
        EXPECT_EQ(order("feeder " + file.string() + " " + file.string()), "");
        std::filesystem::remove(file);
        board.run_for(1s);
    }
};
