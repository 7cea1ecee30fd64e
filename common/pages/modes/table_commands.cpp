#include "common/pages/modes/table_commands.h"

#include "common/base/debug/logger.h"
#include "common/base/memory/memory.h"
#include "common/pages/modes/print_tables.h"
#include "common/system/pipes/acl.h"
#include "common/system/pipes/connect_mgr.h"

namespace {

// Leaves the reader at the parameters.
std::uint16_t read_code(byte_reader &block)
{
    block.skip(sizeof acl_prefix);
    return block.be16();
}

bool receive_table(IOReg *pipe, std::uint16_t slot, std::uint32_t length)
{
    if (length == 0 || length != print_tables_slot_size(slot))
        return false;
    mem_owner<std::uint8_t> table{static_cast<std::uint8_t *>(mem_malloc(length))};
    return table &&
           pipe->read(pipe, table.get(), length, pipe_read_all) == static_cast<int>(length) &&
           print_tables_download(slot, {table.get(), length}) == 0;
}

}  // namespace

int color_table_download_handler(IOReg *pipe, const std::uint8_t *block, std::uintptr_t)
{
    byte_reader in{{block, acl_block_size}};
    std::uint16_t code = read_code(in);
    std::uint16_t slot = in.be16();
    bool is_done = receive_table(pipe, slot, in.be32());
    acl_send_status(pipe, code, is_done);
    return is_done ? 0 : -1;
}

int color_table_discard_handler(IOReg *pipe, const std::uint8_t *block, std::uintptr_t)
{
    byte_reader in{{block, acl_block_size}};
    print_tables_discard();
    acl_send_status(pipe, read_code(in), true);
    return 0;
}

void color_table_commands_init()
{
    LOG_LINE(logger_id(LOG_PRINT), LOG_DEBUG, "%s: Setting ACL functions\n", __func__);
    acl_register_cmd(acl_download_table, color_table_download_handler, 0);
    acl_register_cmd(acl_discard_tables, color_table_discard_handler, 0);
}
