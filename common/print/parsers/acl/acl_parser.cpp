#include "common/system/pipes/acl.h"

#include <algorithm>
#include <map>

#include "common/base/bytes/byte_writer.h"
#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/base/shell/service_access.h"
#include "common/print/parsers/acl/basic_commands.h"
#include "common/print/parsers/acl/burn_flash.h"
#include "common/print/parsers/acl/log.h"
#include "common/print/parsers/support/parser_thread.h"
#include "common/system/pipes/connect_mgr.h"
#include "common/system/power/pwr_mgr.h"

namespace {

// Data that doesn't begin like a block goes on to its own parser at once: it may be a short command
// in another language, whose answer the host awaits.
bool has_whole_block_or_other_data(std::string_view data)
{
    const bool begins_like_block = data[0] == acl_prefix >> 8;
    return !begins_like_block || data.size() >= acl_block_size;
}

constexpr parser_language languages[] = {
    {.name = "ACL", .signature = {}, .has_command = has_whole_block_or_other_data},
};
constexpr parser_identity identity{.thread_name = "ACLPar",
                                   .queue_name = "ACL",
                                   .module = ACLPARSERID,
                                   .languages = languages,
                                   .stack_size = 4096};

constexpr unsigned status_offset = 4;

struct acl_command {
    acl_handler handler;
    std::uintptr_t context;
    acl_access access;
};

struct {
    parser_thread thread;
    std::map<std::uint16_t, acl_command> commands;
    unsigned power_uid;
} parser;

bool is_allowed(IOReg *pipe, const acl_command &command)
{
    return command.access == acl_harmless ||
           (!connmgr_is_on_network(pipe) && !pipe->may_be_content) || service_access_is_on();
}

int run_command(IOReg *pipe, std::uint16_t code, const std::uint8_t *block)
{
    auto found = parser.commands.find(code);
    if (found == parser.commands.end()) {
        ACL_LOG(LOG_NOTICE, "ACL: Unknown command %04X\n", code);
        acl_send_status(pipe, code, false);
        return 0;
    }
    const acl_command &command = found->second;
    if (!is_allowed(pipe, command)) {
        ACL_LOG(LOG_ERR, "ACL: Command %04X needs service access\n", code);
        acl_send_status(pipe, code, false);
        return -1;  // data may follow the block
    }
    return command.handler(pipe, block, command.context);
}

// Carries out one command, so that a host which sends them without end holds up nobody else's.
int serve_next_command(IOReg *pipe)
{
    pwr_active_guard awake{parser.power_uid};
    std::uint8_t block[acl_block_size];
    const auto length = static_cast<std::uint32_t>(
        std::max(pipe->read(pipe, block, sizeof block, pipe_read_at_once), 0));
    byte_reader fields{block};
    if (length < sizeof block || fields.be16() != acl_prefix) {
        agPipeRewind(pipe, block, length);
        return 0;
    }
    if (run_command(pipe, fields.be16(), block) != 0) {
        connmgr_pass_over(pipe);
        return -1;
    }
    connmgr_select_language(pipe, languages[0].name);
    return 0;
}

}  // namespace

void acl_register_cmd(std::uint16_t code, acl_handler handler, std::uintptr_t context,
                      acl_access access)
{
    if (!parser.commands.try_emplace(code, acl_command{handler, context, access}).second)
        dbg_assert("0 == \"ACL Cmd already registered\"", __FILE__, __LINE__);
    ACL_LOG(LOG_DEBUG, "ACL: Added command %04X\n", code);
}

std::uint8_t *acl_build_response(std::uint16_t code)
{
    std::uint8_t *block;
    while (!(block = static_cast<std::uint8_t *>(mem_malloc_for_dma(mem_system, acl_block_size))))
        tx_thread_sleep(1);
    byte_writer fields{{block, acl_block_size}};
    fields.be16(acl_prefix);
    fields.be16(code);
    fields.be16(1);  // done
    fields.fill(fields.left());
    return block;
}

void acl_send_status(IOReg *pipe, std::uint16_t code, bool is_done)
{
    std::uint8_t *block = acl_build_response(code);
    byte_writer{{block + status_offset, sizeof(std::uint16_t)}}.be16(is_done);
    pipe->write(pipe, block, acl_block_size);
}

void acl_init()
{
    parser.power_uid = pwr_mgr_get_uid("ACL");
    parser.thread.start(identity, [](IOReg &pipe) { return serve_next_command(&pipe); });
    aclburnflash_init();
    acl_register_basic_commands();
}
