#include "common/system/pipes/acl.h"

#include <list>
#include <random>

#include "common/base/memory/memory.h"
#include "common/base/shell/cmd.h"
#include "common/base/shell/service_access.h"
#include "common/base/startup/stages.h"
#include "common/base/version/version.h"
#include "common/copy/settings/copy_conf.h"
#include "common/copy/settings/copy_counters.h"
#include "common/pages/job/copier_state.h"
#include "common/pages/settings/page_counters.h"
#include "common/print/parsers/acl/block_fixture.h"
#include "common/print/parsers/acl/burn_flash.h"
#include "common/print/parsers/acl/image_fixture.h"
#include "common/print/parsers/pjl/pjl_parser.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "common/system/pipes/host_fixture.h"
#include "common/system/platform/platform.h"
#include "common/system/power/pwr_mgr.h"
#include "testing/board_fixture.h"
#include "testing/settings_store.h"

using namespace std::string_literals;
using testing::ElementsAre;
using testing::EndsWith;
using testing::StartsWith;

namespace {

std::string response(std::uint16_t code, bool is_done)
{
    std::string block = acl_block(code);
    block[acl_status_byte] = is_done;
    return block;
}

constexpr std::uint16_t unknown_code = 0x7777;

std::vector<burn_flash_state> states;

}  // namespace

class ServiceCommands : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        board.on_reset([this] { was_reset = true; });
        cmd_init();
        pwr_mgr_init_objects();
        sys_init_create_flags();
        router_init();
        resource_mgr_init();
        sys_job_mgr_init();
        connect_mgr_init();
        start_platform();
        page_counters_init();
        copy_counters_init();
        acl_init();
        pjl_parser_init();
        aclburnflash_attach_observer(
            observer_create(BURNFLASH_EVENT_ID, [](Observer_t *, Subject_t *subject) {
                states.push_back(aclburnflash_get_state(subject));
            }));
        SysInitDone(0);
    }

    // Returns the printer's answers.
    std::string send(const std::string &job, port_id port = port_usb)
    {
        host &sender = hosts.emplace_back(enter_acl + job, port);
        PipeConnect(sender.pipe, true);
        EXPECT_TRUE(board.wait_until([&] { return sender.closed > 0; }));
        return sender.answer;
    }

    std::list<host> hosts;
    bool was_reset = false;
};

TEST_F(ServiceCommands, are_answered_in_order_until_the_job_ends)
{
    acl_set_boot_word(0x04030201);
    std::string answer = send(acl_block(unknown_code) + acl_block(acl_build_information) +
                              exit_language + "@PJL ECHO next\n");
    // The second response is a success (1), and repeats the boot word, its low byte first.
    EXPECT_THAT(answer, StartsWith(response(unknown_code, false) + "\0\xAC\0\x10\0\1\1\2\3\4"s));
    // Behind the two blocks comes the version, whose length is in bytes 10 to 13 of the second.
    constexpr std::size_t text_offset = 2 * acl_block_size;
    EXPECT_THAT(answer.substr(text_offset), StartsWith(fw_version_string));
    EXPECT_EQ(answer.find("@PJL ECHO next"), text_offset + answer[acl_block_size + 13]);
    EXPECT_EQ(send(acl_block(acl_reset).substr(0, acl_block_size - 1)), "");
    EXPECT_HALT(acl_register_cmd(acl_reset, nullptr, 0), "ACL Cmd already registered");
}

TEST_F(ServiceCommands, are_answered_after_a_slow_one_while_others_wait)
{
    constexpr std::uint16_t slow = 0x7000;
    acl_register_cmd(
        slow,
        [](IOReg *, const std::uint8_t *, std::uintptr_t) {
            tx_thread_sleep(20 * TX_TICKS_PER_SECOND);
            return 0;
        },
        0);
    host_places::printer.want();  // as another host does
    EXPECT_EQ(send(acl_block(slow) + acl_block(unknown_code)), response(unknown_code, false));
}

TEST_F(ServiceCommands, that_write_need_service_access_from_the_network)
{
    page_counters_add(media_a5);
    copyapp_count_copy_page(media_a5);
    // All pages, those of A5, and four counters of other sizes.
    EXPECT_THAT(send(acl_block(acl_read_counters), port_network),
                EndsWith("\0\0\0\1\0\0\0\1"s + std::string(16, '\0')));
    for (acl_code code :
         {acl_reset, acl_clear_counters, acl_firmware_download, acl_restore_factory_settings})
        EXPECT_EQ(send(acl_block(code) + "@PJL ECHO data\n", port_network), response(code, false));
    board.run_for(20s);
    EXPECT_FALSE(was_reset);
    EXPECT_EQ(page_counters_get(pages_total), 1u);

    service_access_set(true);
    EXPECT_EQ(send(acl_block(acl_clear_counters), port_network),
              response(acl_clear_counters, true));
    EXPECT_EQ(page_counters_get(pages_total), 0u);
    EXPECT_EQ(copyapp_get_total_copy_pages(), 0u);
}

TEST_F(ServiceCommands, store_a_sound_image_and_restart)
{
    std::string image = firmware_image(std::string(70'000, 'p') + exit_language);
    EXPECT_EQ(send(acl_block(acl_firmware_download) + image + exit_language),
              response(acl_firmware_download, true));
    EXPECT_TRUE(board.flash_holds(image));
    EXPECT_THAT(states,
                ElementsAre(burn_downloading, burn_beginning, burn_erasing, burn_programming,
                            burn_programmed, burn_succeeded, burn_restarting));
    EXPECT_FALSE(was_reset);
    board.run_for(3s);
    EXPECT_TRUE(was_reset);
}

TEST_F(ServiceCommands, change_nothing_for_a_damaged_image)
{
    const std::string image = firmware_image("the payload");
    auto changed = [&](std::size_t at, char byte) {
        return std::string{image}.replace(at, 1, 1, byte);
    };
    const std::pair<std::string, burn_flash_state> cases[] = {
        {changed(0, 'X'), burn_invalid_image},     // magic
        {changed(4, '\xFF'), burn_invalid_image},  // length
        {changed(8, '4'), burn_invalid_image},     // version
        {changed(70, 'X'), burn_invalid_image},    // payload
        {image.substr(0, 70), burn_download_failed}, {image.substr(0, 20), burn_download_failed},
    };
    for (const auto &[damaged, state] : cases) {
        states.clear();
        EXPECT_EQ(send(acl_block(acl_firmware_download) + damaged),
                  response(acl_firmware_download, false));
        EXPECT_THAT(states, ElementsAre(burn_downloading, state));
    }
    board.run_for(5s);
    EXPECT_FALSE(was_reset);
    EXPECT_FALSE(board.flash_holds("BRFW"));
}

TEST_F(ServiceCommands, survive_random_damage_and_give_all_memory_back)
{
    std::string image = firmware_image("the payload");
    image.back() = '?';  // so that none is ever sound, and stored
    const std::string job = acl_block(acl_read_counters) + acl_block(acl_firmware_download) + image;
    std::minstd_rand dice;
    send(job);
    connmgr_unregister_pipe(hosts.back().pipe);
    std::uint32_t free_before = mem_get_free_size();
    for (int round = 0; round < 300; ++round) {
        std::string damaged = job;
        damaged[dice() % job.size()] =
            static_cast<char>(dice() | 0x80);  // never the code of a reset
        const bool is_cut_short = dice() % 2 == 1;
        const std::size_t missing = dice() % job.size();
        if (is_cut_short)
            damaged.resize(job.size() - missing);
        send(damaged);
        connmgr_unregister_pipe(hosts.back().pipe);
    }
    EXPECT_EQ(mem_get_free_size(), free_before);
    EXPECT_FALSE(board.flash_holds("BRFW"));
    EXPECT_EQ(send(acl_block(acl_clear_counters)), response(acl_clear_counters, true));
}

TEST_F(ServiceCommands, restart_ten_seconds_after_a_restore)
{
    host sender{enter_acl + acl_block(acl_restore_factory_settings)};
    PipeConnect(sender.pipe, true);
    board.run_for(9s);
    EXPECT_EQ(sender.answer, response(acl_restore_factory_settings, true));
    EXPECT_FALSE(was_reset);
    board.run_for(4s);
    EXPECT_TRUE(was_reset);
}
