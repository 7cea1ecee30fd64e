// mip_config.cpp: the tables of the image processor, and the draft mode.
#include "common/devices/config/mip_config.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "common/devices/devices_log.h"
#include "common/pages/media/media.h"
#include "kits/board/bus.h"

namespace {

// The chip's own values for the scaling stage. What their bits mean isn't known.
constexpr std::uint32_t tie_word = 0xE4E4E4E4;
constexpr std::uint32_t pattern_words[] = {0xC952A730, 0xFD96EB74, 0x97536420, 0xFECADB97};
constexpr std::uint8_t small_tables[4][16] = {
    {228, 228, 228, 0, 228, 228, 0, 228},
    {228, 228, 228, 0, 228, 228, 0, 228},
    {0, 228, 228, 0},
    {228, 228, 228, 0},
};

mip_tables_t tables;
bool draft_mode = false;

struct paper {
    unsigned media_type;
    mip_media_class_t media_class;
};
// Papers that aren't in the table are plain. The numbers are types that have no name.
constexpr paper papers[] = {
    {media_type_transparency, mip_transparency},
    {media_type_labels, mip_transparency},
    {media_type_thin, mip_transparency},
    {257, mip_card},
    {258, mip_card},
    {media_type_heavy, mip_card},
    {262, mip_card},
    {282, mip_card},
    {media_type_cardstock, mip_card},
    {media_type_envelope, mip_envelope},
    {media_type_light, mip_recycled},
    {516, mip_recycled},
};

int run_draft(int argc, char **argv)
{
    if (argc >= 3)
        return CMD_USAGE_ERROR;
    if (argc < 2) {
        cmd_printf("Draft Mode %s\n", draft_mode ? "on" : "off");
        return CMD_OK;
    }
    bool on = std::strcmp(argv[1], "on") == 0;
    if (!on && std::strcmp(argv[1], "off") != 0)
        return CMD_USAGE_ERROR;
    cmd_printf("Setting Draft Mode %s\n", argv[1]);
    draft_mode = on;
    return CMD_OK;
}

}  // namespace

mip_tables_t &mip_cfg_tables()
{
    return tables;
}

void mip_cfg_init()
{
    std::ranges::fill(tables.tie, tie_word);
    for (auto &pattern : tables.patterns) {
        for (unsigned i = 0; i < mip_table_words; ++i)
            pattern[i] = pattern_words[i % std::size(pattern_words)];
    }
    std::memcpy(tables.small, small_tables, sizeof tables.small);
    mip_cfg_cmd_init();
}

void mip_cfg_cmd_init()
{
    int cmd_res = cmd_register_once({"tecm", nullptr, nullptr, nullptr, nullptr});
    DBG_ASSERT_VALUE(cmd_res == CMD_OK, cmd_res);
    cmd_res = cmd_register_once(
        {"tecm draft", "force PCLm to print in draft mode", "< on | off > ", nullptr, run_draft});
    DBG_ASSERT_VALUE(cmd_res == CMD_OK, cmd_res);
}

bool mip_draft_mode()
{
    return draft_mode;
}

mip_media_class_t mip_media_class(unsigned media_type)
{
    auto found = std::ranges::find(papers, media_type, &paper::media_type);
    return found == std::end(papers) ? mip_plain : found->media_class;
}

const mip_tecm_t *mip_select_config(std::span<const mip_tecm_entry_t> entries,
                                    mip_media_class_t media_class)
{
    const mip_tecm_t *config = nullptr;
    for (const mip_tecm_entry_t &entry : entries) {
        LOG_LINE(devices_log_id, LOG_DEBUG, "MIP: given type = %d paper type = %s\n", media_class,
                 entry.paper_name);
        if (entry.media_class == media_class) {
            config = entry.config;
            break;
        }
    }
    LOG_LINE(devices_log_id, LOG_DEBUG, "MIP: tecm config = %x\n", bus_address(config));
    return config;
}
