// generator_fixture.h: one generator at a time, with the test as its source, as its destination and
// as the system job manager.
#pragma once

#include <cstring>
#include <functional>
#include <string>
#include <vector>

#include "common/base/memory/mlimiter.h"
#include "common/base/shell/cmd.h"
#include "common/base/startup/stages.h"
#include "common/devices/jbig/jbig.h"
#include "common/devices/pipp/pipp.h"
#include "common/devices/pipr/pipr.h"
#include "common/imaging/generators/generators.h"
#include "common/pages/job/print_job_api.h"
#include "common/pages/modes/print_mode.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "machine/core/bus.h"
#include "testing/board_fixture.h"

// Pixels of up to 24 bits, or dots of up to 8. Rows begin on whole bytes.
struct picture {
    PLANE_TYPE type = GREY_TONER;
    std::uint32_t width = 0, rows = 0, depth = 8;
    std::string bytes;

    std::uint32_t row_bytes() const { return (width * depth + 7) / 8; }
    // A dot.
    unsigned at(std::uint32_t x, std::uint32_t y) const
    {
        auto byte = static_cast<std::uint8_t>(bytes[y * row_bytes() + x * depth / 8]);
        return byte >> (8 - depth - x * depth % 8) & ((1u << depth) - 1);
    }
};

// `byte_at` gets the place of a byte in its row, and the row.
inline picture make_picture(PLANE_TYPE type, std::uint32_t width, std::uint32_t rows,
                            std::uint32_t depth, auto byte_at)
{
    picture made{type, width, rows, depth};
    for (std::uint32_t y = 0; y < rows; ++y) {
        for (std::uint32_t i = 0; i < made.row_bytes(); ++i)
            made.bytes += static_cast<char>(byte_at(i, y));
    }
    return made;
}

class generator_test : public board_test {
protected:
    // What has reached the destination since the job began.
    struct received_job {
        std::vector<std::uint32_t> messages;
        std::vector<PLANED> bands;     // without their buffers
        picture planes[plane_colors];  // by plane_color_t
        PAGE_DATA page;                // the last one that ended
    };

    void SetUp() override
    {
        board_test::SetUp();
        cmd_init();
        sys_init_create_flags();
        router_init();
        resource_mgr_init();
        for (auto [module, box] : {std::pair{destination_id, &destination_}, {SJMID, &manager_}}) {
            tx_queue_create(box->queue, "test", message_words, box->storage, sizeof box->storage);
            router_register_queue(module, &box->queue);
        }
        jbig_init();
        pipp_init();
        pipr_init();
        generators_init();
        SysInitDone(0);
        mlimiter_start(print_mlimiter());
        board.run_for(50ms);
        expect_memory_as_now();
    }

    // Makes the present memory use the amount that TearDown() expects.
    void expect_memory_as_now() { memory_at_start_ = memory_in_use(); }

    void TearDown() override
    {
        EXPECT_EQ(memory_in_use(), memory_at_start_);
        EXPECT_EQ(machine::misuse_count(), 0u);
    }

    // Sends the generator a message.
    void tell(std::uint32_t type, void *record = nullptr)
    {
        MESSAGE message{.msgType = type, .param3 = record};
        router_send_msg(generator_, &message);
    }

    void begin_job(MODULE_ID generator)
    {
        generator_ = generator;
        got = {};
        tell(MSG_RESOURCES, &grant_);
        tell(MSG_JOBSTART, new (print_mlimiter()) JOB_DATA);
    }

    // `adjust` gets the page before it is sent.
    void begin_page(const picture &image, const std::function<void(PAGE_DATA &)> &adjust = {})
    {
        PAGE_DATA *page = page_data_create(print_mlimiter());
        page->RESOLUTION_X = page->RESOLUTION_Y = print_dots_per_inch;
        page->VIDEO_BPP = static_cast<std::uint16_t>(image.depth);
        page->VIDEO_X = image.width;
        page->RASTER_Y = page->VIDEO_Y = image.rows;
        if (adjust)
            adjust(*page);
        print_mode_update(page);
        tell(MSG_JOBPAGESTART, page);
        board.run_for(10ms);
        mode = page->print_mode;
        tell(MSG_JOBPLANESTART);
    }

    void send_band(const picture &image, std::uint32_t rows, std::string_view data, bool is_last,
                   const compression_info_t &compression = {})
    {
        plane_node *node = plane_node_create(print_mlimiter());
        PLANED &plane = node->plane;
        plane.geometry = {
            .bits_per_row = image.width * image.depth, .rows = rows, .bits_per_pixel = image.depth};
        plane.big_buffer = print_work_buffer(static_cast<std::uint32_t>(data.size() + 1));
        data.copy(static_cast<char *>(plane.big_buffer->data), data.size());
        plane.DataLength = static_cast<std::uint32_t>(data.size());
        plane.BlockDataType = image.type;
        plane.LastData = is_last;
        plane.compression_info = compression;
        tell(MSG_JOBPLANEDATA, node);
    }

    // The rows above `end`, of which the last is marked only when it is the image's last.
    void send_strips(const picture &image, std::uint32_t strip_rows, std::uint32_t end = ~0u)
    {
        end = std::min(end, image.rows);
        for (std::uint32_t y = 0; y < end; y += strip_rows) {
            std::uint32_t rows = std::min(strip_rows, end - y);
            send_band(image, rows,
                      std::string_view{image.bytes}.substr(y * image.row_bytes(),
                                                           rows * image.row_bytes()),
                      y + rows == image.rows);
        }
    }

    void end_page()
    {
        tell(MSG_JOBPLANEEND);
        tell(MSG_JOBPAGEEND);
    }

    // Ends, aborts or cancels the job. Waits until the generator returns its grant, and collects
    // the destination's messages in `got`.
    void end_job(std::uint32_t type = MSG_JOBEND)
    {
        tell(type);
        MESSAGE message{};
        while (message.msgType != MSG_FREERECIPE)
            ASSERT_EQ(tx_queue_receive(manager_.queue, &message, 10 * TX_TICKS_PER_SECOND),
                      TX_SUCCESS);
        while (tx_queue_receive(destination_.queue, &message, TX_NO_WAIT) == TX_SUCCESS)
            take(message);
        page_data_free(std::exchange(open_page_, nullptr));
    }

    // A whole job of one page. Returns its black plane.
    picture pass(MODULE_ID generator, const picture &image, std::uint32_t strip_rows,
                 const std::function<void(PAGE_DATA &)> &adjust = {})
    {
        begin_job(generator);
        begin_page(image, adjust);
        send_strips(image, strip_rows);
        end_page();
        end_job();
        return got.planes[COLOR_BLACK];
    }

    received_job got;
    print_mode_t *mode = nullptr;  // of the open page

private:
    static constexpr MODULE_ID destination_id = JOBMGRID;

    struct mailbox {
        tx_queue queue;
        MESSAGE storage[1000];
    };

    static std::uint32_t memory_in_use()
    {
        return print_mlimiter()->current + mlimiter_by_name("syslimiter")->current +
               mlimiter_by_name("uncached")->current;
    }

    void take(const MESSAGE &message)
    {
        got.messages.push_back(message.msgType);
        if (message.msgType == MSG_JOBPAGESTART) {
            page_data_free(std::exchange(open_page_, static_cast<PAGE_DATA *>(message.param3)));
            return;
        }
        if (message.msgType == MSG_JOBPAGEEND)
            got.page = *open_page_;
        if (message.msgType == MSG_JOBPLANEDATA) {
            const PLANED &band =
                got.bands.emplace_back(*static_cast<plane_node *>(message.param3)->Data);
            picture &plane = got.planes[message.param1];
            plane.type = band.BlockDataType;
            plane.width = band.geometry.width();
            plane.depth = band.geometry.bits_per_pixel;
            plane.rows += band.geometry.rows;
            plane.bytes.append(static_cast<const char *>(band.big_buffer->data), band.DataLength);
        }
        job_message_discard(message);
    }

    mailbox destination_, manager_;
    sjm_recipe_t recipe_{ejob_PrintIO};
    job_resources grant_{
        .source = no_module, .destination = destination_id, .JobResources = &recipe_};
    MODULE_ID generator_ = no_module;
    PAGE_DATA *open_page_ = nullptr;
    std::uint32_t memory_at_start_ = 0;
};
