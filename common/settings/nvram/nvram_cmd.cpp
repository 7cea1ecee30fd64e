#include "common/settings/nvram/nvram_cmd.h"

#include "common/base/shell/cmd.h"
#include "common/settings/nvram/backup_log.h"
#include "common/settings/nvram/block_store.h"
#include "common/settings/nvram/memory.h"
#include "common/settings/nvram/nvram.h"

namespace {

const block_store *flash;
const block_store *eeprom;

void print_blocks(const char *name, const block_store &store)
{
    for (const nvram_handle_t *block = store.first(); block; block = block->next) {
        nv_record_t head = store.head_of(*block);
        if (head.header.length > 0)
            cmd_printf("%-6s %.4s  version %3u  %5u bytes%s%s\n", name, head.label,
                       head.header.version, head.header.length, block->init ? "" : "  not in use",
                       block->change_number != 0 ? "  being written" : "");
    }
}

int list_blocks(int, char **)
{
    print_blocks("flash", *flash);
    print_blocks("eeprom", *eeprom);
    return CMD_OK;
}

int list_partitions(int, char **)
{
    for (int id = 0; id < NV_PARTITIONS; ++id) {
        const nv_partition_t &partition = nv_partition(static_cast<nv_partition_id_t>(id));
        cmd_printf("%-10s 0x%06x  0x%06x bytes\n", partition.name, partition.start, partition.size);
    }
    return CMD_OK;
}

int show_log(int, char **)
{
    backup_log_read([](const char *line) { cmd_printf("%s\n", line); });
    return CMD_OK;
}

int delete_block(int argc, char **argv)
{
    if (argc != 2 || std::strlen(argv[1]) != sizeof nv_record_t::label)
        return CMD_USAGE_ERROR;
    if (nvram_delete_var(argv[1]) == 0)
        return CMD_OK;
    cmd_printf("%s is in use or isn't stored\n", argv[1]);
    return CMD_ERROR;
}

constexpr cmd_definition commands[] = {
    {"nvram", "settings that outlive the power", nullptr, nullptr, nullptr},
    {"nvram list", "list the stored blocks", "", nullptr, list_blocks, cmd_harmless},
    {"nvram map", "list what lies where in the memories", "", nullptr, list_partitions,
     cmd_harmless},
    {"nvram log", "show what was done to the machine", "", nullptr, show_log, cmd_harmless},
    {"nvram delete", "delete a block that isn't in use", "<label>", nullptr, delete_block},
};

}  // namespace

void nvram_cmd_init(const block_store &flash_blocks, const block_store &eeprom_blocks)
{
    flash = &flash_blocks;
    eeprom = &eeprom_blocks;
    cmd_register_all(commands);
}
