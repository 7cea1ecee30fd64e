#include "common/devices/jpeg/debug/jpeg_cmd.h"

#include <algorithm>
#include <span>
#include <string_view>

#include "common/base/memory/mlimiter.h"
#include "common/base/shell/cmd.h"
#include "common/devices/jpeg/debug/jpeg_selftest.h"
#include "common/devices/jpeg/jpeg_dumps.h"
#include "common/devices/jpeg/jpeg_isr.h"
#include "common/devices/jpeg/jpeg_regs.h"
#include "common/devices/jpeg/session/jpeg_log.h"
#include "common/files/syscalls/gloss.h"

bool jpeg_save_images = true;

namespace {

constexpr std::uint32_t selftest_memory = 32 * MiB;  // far more than the test uses
constexpr std::size_t dump_columns = 16;

// Set by "jpeg mode". Without it "jpeg dev", "jpeg dma" and "jpeg regs" show nothing. Sessions
// ignore it.
bool jpeg_hw_preference = true;
bool jpeg_dump_all = false;    // register dumps include the tables
bool jpeg_bidir_test = false;  // toggled by "jpeg _bodi", but has no effect

// The last of the arguments that is among the words decides.
void choose(bool &choice, int argc, char **argv, std::initializer_list<std::string_view> yes,
            std::initializer_list<std::string_view> no)
{
    for (std::string_view word : std::span(argv + 1, argc - 1)) {
        if (std::ranges::count(yes, word) > 0)
            choice = true;
        else if (std::ranges::count(no, word) > 0)
            choice = false;
    }
}

bool prefers_hardware()
{
    if (!jpeg_hw_preference)
        JPEG_NOTE("jpeg.cmd: Currently using 'sw' jpeg\n");
    return jpeg_hw_preference;
}

int jpeg_cmd_ver(int, char **)
{
    show_jpeg_version();
    return CMD_OK;
}

int jpeg_cmd_mode(int argc, char **argv)
{
    choose(jpeg_hw_preference, argc, argv, {"hw", "on"}, {"sw", "off"});
    dbg_printf("jpeg preference '%s'\n", jpeg_hw_preference ? "hw" : "sw");
    return CMD_OK;
}

int cmd_jpeg_dev_cb(int, char **)
{
    if (!prefers_hardware())
        return CMD_OK;
    for (std::uint32_t which : {JPEG_SESS_MODE_ENCODE, JPEG_SESS_MODE_DECODE}) {
        const jpeg_dev_desc_t *dev = jpeg_get_dev_desc(which);
        const tx_mutex *lock = dev->driver_open ? &dev->lock : nullptr;
        const char *state = lock ? "busy" : "idle";
        if (dev->err != 0)
            jpeg_print("%s(%#x) %s (err %d) (status %d) %s(capability %#x lock %#x) %s\n", __func__,
                       dev, jpeg_error_text(dev->err), dev->err, dev->status, dev->name,
                       dev->capability, lock, state);
        else
            jpeg_print("%s(%#x) status %d %s(capability %#x lock %#x) %s\n", __func__, dev,
                       dev->status, dev->name, dev->capability, lock, state);
        if (udma_is_busy(dev->reg._idma))
            dbg_printf("  idma %#x busy\n", dev->reg._idma);
        if (udma_is_busy(dev->reg._odma))
            dbg_printf("  odma %#x busy\n", dev->reg._odma);
    }
    return CMD_OK;
}

int jpeg_cmd_dma(int argc, char **argv)
{
    if (prefers_hardware()) {
        // Only the first argument counts.
        choose(jpeg_dump_all, std::min(argc, 2), argv, {"all"}, {"non"});
        show_jpeg_regs(jpeg_dump_all);
    }
    return CMD_OK;
}

int jpeg_cmd_regs(int argc, char **argv)
{
    if (jpeg_hw_preference)
        show_jpeg_status_changes("jpeg regs> ");
    return jpeg_cmd_dma(argc, argv);
}

int jpeg_cmd_reset(int argc, char **argv)
{
    bool is_hard = true;
    choose(is_hard, argc, argv, {"hard"}, {"soft"});
    if (is_hard)
        jpeg_hw_reset_hard();
    else
        jpeg_hw_reset_soft();
    return CMD_OK;
}

int jpeg_cmd_ut(int argc, char **argv)
{
    const mem_owner<void> memory{mem_malloc(selftest_memory)};
    if (!memory) {
        JPEG_ERROR("jpeg.cmd: try a smaller buffer (current %d bytes)\n", selftest_memory);
        return CMD_ERROR;
    }
    // Holding a device keeps all sessions away from the codec.
    jpeg_dev_desc_t *dev = jpeg_open(JPEG_SESS_MODE_DECODE | jpeg_open_wait);
    jpegdrvr_push();
    const bool has_passed = JPEGTest(argc > 1 ? argv[argc - 1] : "", memory.get());
    jpegdrvr_pop();
    jpeg_hw_close(dev);
    return has_passed ? CMD_OK : CMD_ERROR;
}

int jpeg_cmd_bodi(int, char **)
{
    jpeg_bidir_test = !jpeg_bidir_test;
    dbg_printf(jpeg_bidir_test ? "jpeg'ing both directions\n" : "parsing -> jpeg encoding\n");
    return CMD_OK;
}

int jpeg_cmd_file(int, char **)
{
    jpeg_save_images = !jpeg_save_images;
    if (jpeg_save_images)
        dbg_printf("save images to %s\n", jpeg_image_folder);
    return CMD_OK;
}

void dump_line(std::uint32_t offset, byte_span bytes)
{
    constexpr std::size_t half = dump_columns / 2;
    dbg_printf("%06x:  ", offset);
    for (std::size_t i = 0; i < dump_columns; ++i) {
        if (i < bytes.size())
            dbg_printf("%02x ", bytes[i]);
        else
            dbg_printf("   ");
        if (i % half == half - 1)
            dbg_printf(" ");
    }
    for (std::size_t i = 0; i < bytes.size(); ++i)
        dbg_printf(i == half - 1 ? "%c " : "%c", bytes[i] < ' ' ? '.' : bytes[i]);
    dbg_printf("\n");
}

int jpeg_cmd_fdump(int argc, char **argv)
{
    if (argc < 2)
        return CMD_USAGE_ERROR;
    std::FILE *file = gloss_fopen(argv[1], "r");
    if (!file) {
        dbg_printf("Error opening file: %s\n\n", argv[1]);
        return CMD_OK;
    }
    dbg_printf("\n%s contents:\n\n", argv[1]);
    std::uint8_t line[dump_columns];
    for (std::uint32_t offset = 0; std::size_t count = std::fread(line, 1, sizeof line, file);
         offset += count)
        dump_line(offset, {line, count});
    std::fclose(file);
    JPEG_NOTE("jpeg.cmd: \n\n");
    return CMD_OK;
}

constexpr cmd_definition commands[] = {
    {"jpeg", nullptr, nullptr, nullptr, nullptr},
    {"jpeg ver", "version info", "", nullptr, jpeg_cmd_ver, cmd_harmless},
    {"jpeg mode", "current jpeg preference (hw or sw) -- optionally updates preference if given",
     "[ [ hw | on ] | [ sw | off ] ]", nullptr, jpeg_cmd_mode},
    {"jpeg dev", "display current jpeg dev status", "", nullptr, cmd_jpeg_dev_cb, cmd_harmless},
    {"jpeg regs", "display current jpeg hw registers",
     "[ all | non ] -- where 'all' includes 'non-zero' values", nullptr, jpeg_cmd_regs},
    {"jpeg reset", "reset jpeg hw registers", "[ soft | hard (default) ]", nullptr, jpeg_cmd_reset},
    {"jpeg dma", "display jpeg dma registers", "[ all | non ]", nullptr, jpeg_cmd_dma},
    {"jpeg ut", "run jpeg unit test", "", nullptr, jpeg_cmd_ut},
    {"jpeg _bodi", "set bidirectional jpeg testing", "", nullptr, jpeg_cmd_bodi},
    {"jpeg _file", " save generated images to /Region1", nullptr, nullptr, jpeg_cmd_file},
    {"jpeg fdump", "", " <filename> ", nullptr, jpeg_cmd_fdump},
};

}  // namespace

void register_jpeg_cmd_plugin()
{
    for (const cmd_definition &command : commands) {
        if (cmd_register(command) == CMD_OK)
            continue;
        if (command.handler)
            JPEG_ERROR("%s() failed registration -- '%s'\n", __func__, command.path);
        else
            JPEG_ERROR("%s() already registered .. '%s'\n", __func__, command.path);
    }
}
