// scan_fixture.h: a board with the scanner's services and a client that takes the pages of its
// scans.
//
// The client is the module of scan to host. It asks for a job, scans once, keeps what it gets, and
// gives the scanner back.
#pragma once

#include <string>
#include <vector>

#include "common/base/debug/assert.h"
#include "common/base/debug/console_fixture.h"
#include "common/base/memory/memory.h"
#include "common/base/startup/stages.h"
#include "common/devices/cdma/cdma.h"
#include "common/devices/gpio/gpio.h"
#include "common/scan/manager/scan_messages.h"
#include "common/scan/manager/scanman.h"
#include "common/scan/mechanism/smech.h"
#include "common/scan/settings/scanplat.h"
#include "common/scan/settings/scanvar_settings.h"
#include "common/scan/support/scan_config.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "common/system/power/pwr_mgr.h"

struct scanned_page {
    scan_page_size size{};
    scan_data_type type{};
    std::string pixels;
    bool has_last_rows = false;
    bool has_ended = false;

    std::string_view row(std::uint32_t i) const
    {
        return std::string_view{pixels}.substr(i * size.bytes_per_row(), size.bytes_per_row());
    }
};

class test_scan_client {
public:
    static constexpr MODULE_ID id = SCANPARSEID;
    static constexpr std::uint32_t patience_ticks = 60 * TX_TICKS_PER_SECOND;

    test_scan_client()
    {
        tx_queue_create(queue_, "client", message_words, storage_, sizeof storage_);
        router_register_queue(id, &queue_);
        rm_register_resource(resource_scan_to_host, id);
    }

    void ask_for_scanner() { sjm_request_job({.job_type = ejob_ScanToHost, .requester = id}); }
    void start(scanvar *settings) { scan_send_job_start(id, settings); }
    void finish() { scan_send_job_end(id); }

    // Handles one message. Returns its type, or 0 when there was none.
    std::uint32_t step(std::uint32_t wait_ticks = TX_NO_WAIT)
    {
        MESSAGE message;
        if (tx_queue_receive(queue_, &message, wait_ticks) != TX_SUCCESS)
            return 0;
        handle(message);
        return message.msgType;
    }

    // Returns false when no message comes for `patience_ticks`.
    [[nodiscard]] bool wait_for(std::uint32_t type)
    {
        for (;;) {
            std::uint32_t received = step(patience_ticks);
            if (received == type || received == 0)
                return received == type;
        }
    }

    // A job of one scan. Returns false when it was cancelled, as after an error.
    bool scan(scanvar *settings)
    {
        pages.clear();
        returned = nullptr;
        was_cancelled = false;
        ask_for_scanner();
        EXPECT_TRUE(wait_for(MSG_ACKRECIPE));
        start(settings);
        while (!returned && !was_cancelled) {
            std::uint32_t received = step(patience_ticks);
            DBG_ASSERT_TEXT("the scan goes on", received != 0);
        }
        if (!returned)
            return false;
        finish();
        return_grant();
        returned = nullptr;
        return true;
    }

    void return_grant()
    {
        if (grant_)
            sjm_return_grant(std::exchange(grant_, nullptr));
    }

    std::vector<scanned_page> pages;
    scanvar *returned = nullptr;  // with MSG_SCAN_JOBEND
    bool was_cancelled = false;

private:
    void handle(const MESSAGE &message)
    {
        switch (message.msgType) {
        case MSG_RESOURCES:
            grant_ = static_cast<job_resources *>(message.param3);
            break;
        case MSG_SCAN_SIZE:
            size_ = scan_page_size_of(message);
            break;
        case MSG_SCAN_PAGESTART:
            pages.push_back({.size = size_});
            break;
        case MSG_SCAN_PLANEDATA:
            add(scan_rows_of(message));
            break;
        case MSG_SCAN_PAGEEND:
            pages.back().has_ended = true;
            break;
        case MSG_SCAN_JOBEND:
            returned = static_cast<scanvar *>(message.param3);
            break;
        case MSG_CANCELJOB:
            was_cancelled = true;
            sjm_answer_cancel(id, message);
            return_grant();
            break;
        }
    }

    void add(const scan_rows &rows)
    {
        scanned_page &page = pages.back();
        page.type = rows.type;
        page.has_last_rows |= rows.last;
        page.pixels.append(reinterpret_cast<char *>(rows.data), rows.rows * size_.bytes_per_row());
        mem_free(rows.data);
    }

    job_resources *grant_ = nullptr;
    scan_page_size size_{};
    tx_queue queue_;
    std::uint32_t storage_[20 * message_words];
};

class scan_test : public console_test {
protected:
    // Whether the scanner has its moving parts; to be set before SetUp(). With them, the self-test
    // calibrates the sensor, which takes most of a test's time.
    bool has_mechanism = false;

    void SetUp() override
    {
        console_test::SetUp();
        pwr_mgr_init_objects();
        sys_init_create_flags();
        gpio_init();
        router_init();
        resource_mgr_init();
        sys_job_mgr_init();
        if (has_mechanism)
            cdma_init();
        scanplat_use_null_mech(!has_mechanism);
        scanman_init();
        client.emplace();
        SysInitDone(0);  // all services have started
    }

    void wait_for_scanner()
    {
        ASSERT_TRUE(board.wait_until([] { return scanman_get_state() == SMSTATE_IDLE; }));
    }

    std::optional<test_scan_client> client;
};
