/*
 * Checks a push-scan command, settles its source and writes it to the computer at the USB cable.
 * The caller's command stays as it was, since the source and size are changed in a copy. One
 * atomic flag keeps whether the command sent last asked for page after page; it outlives the call,
 * until a later call or a clear changes it.
 */
#include "common/scan/to_host/push_scan.h"

#include <atomic>
#include <cstring>

#include "common/base/memory/memory.h"
#include "common/devices/usb/usb_device.h"
#include "common/scan/mechanism/adf_sensors.h"
#include "common/scan/settings/scancap.h"
#include "common/scan/support/scanlog.h"

namespace {

constexpr std::uint32_t write_ticks = 100;

std::atomic<bool> is_multipage{false};

bool is_valid(const push_scan_cmd_t &wanted)
{
    return wanted.command == push_scan_command && wanted.resolution <= scan_600_dpi &&
           wanted.color <= scan_file_color::color &&
           wanted.document_size <= scan_file_size::mm_173_by_249 &&
           wanted.file_format <= scan_file_type::pdf && wanted.source <= push_scan_automatic &&
           wanted.multi_page <= 1;
}

void choose_source(push_scan_cmd_t &wanted)
{
    using enum scan_file_size;
    // A source that the user chose himself ends it here, so legal with push_scan_flatbed is sent
    // as legal; only the automatic choice can turn it into full_platen.
    if (wanted.source != push_scan_automatic)
        return;
    const scan_file_size size = wanted.document_size;
    const bool has_feeder = scancap_get().has_adf,
               has_paper = has_feeder && adf_get_paper_present();
    wanted.source = has_paper && size != card ? push_scan_feeder : push_scan_flatbed;
    if (has_feeder && !has_paper && (size == legal || size == folio))
        wanted.document_size = full_platen;
}

}  // namespace

int usb_push_scan(const push_scan_cmd_t &wanted)
{
    if (!is_valid(wanted)) {
        scanlog_print1("%s bad command %x %d %d %d %d %d %d\n", __func__, wanted.command,
                       wanted.resolution, static_cast<int>(wanted.color),
                       static_cast<int>(wanted.document_size), static_cast<int>(wanted.file_format),
                       wanted.source, wanted.multi_page);
        return -1;
    }
    void *command = mem_malloc_for_dma(mem_system, sizeof wanted);
    if (!command)
        return -1;
    push_scan_cmd_t sent = wanted;
    choose_source(sent);
    std::memcpy(command, &sent, sizeof sent);
    // Set ahead of the write, so that it already holds if the computer reacts before the write
    // returns. A failed write takes it back.
    is_multipage = sent.multi_page == 1;
    if (usb_scan_write_status(command, sizeof sent, write_ticks) >= 0)
        return 0;
    is_multipage = false;
    return -1;
}

bool scanapp_is_push_multipage()
{
    return is_multipage;
}

void scanapp_clear_push_multipage()
{
    is_multipage = false;
}
