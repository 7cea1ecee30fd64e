/*
 * Keeps the panel's scan settings in a stored record and the choices for the next scan in a
 * global, and starts scans from both. start_pushscan() is the way in: it refuses while a job runs
 * or the engine warms up, then start_scan() checks the feeder and branches to the computer or to
 * an address. Each branch shows a notice when it can't go on. The ..._of_next() functions
 * translate the stored values for the scanning services, and mfp_uiapp_scan_config_init() opens
 * the record that they read.
 */
#include "common/panel/screens/scan_choices.h"

#include <algorithm>
#include <cstring>

#include "common/network/email/email.h"
#include "common/panel/screens/scan_start.h"
#include "common/panel/screens/screen.h"
#include "common/scan/mechanism/adf_sensors.h"
#include "common/settings/nvram/stored_record.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "common/system/platform/platform.h"
#include "kits/kernel/kernel.h"

scan_choices_t scan_choices;

namespace {

constexpr std::uint32_t block_version = 6;
constexpr std::uint32_t answer_ticks = 10 * TX_TICKS_PER_SECOND;

stored_record<ui_scan_config_t> config;

// These four values later index tables without another check: docsize and FileFormat here,
// colorMode and dpi where a scan is sent. A new entry in an enum needs its limit here and its
// place in the table.
bool is_valid(const ui_scan_config_t &stored)
{
    return stored.colorMode <= scan_in_color && stored.docsize <= scan_folio &&
           stored.dpi <= scan_600_dpi && stored.FileFormat <= scan_pdf;
}

// The computer begins the scan, in its own time. Somebody else's job may print meanwhile: then the
// combined status is that job's.
bool wait_scan_start()
{
    // One tick passes in each round, so the wait ends after answer_ticks, which is ten seconds.
    for (std::uint32_t waited = 0; waited < answer_ticks; ++waited) {
        ui_status_rec status = sts_msg();
        bool is_shown = status.M == word_scan && status.msgT != MSG_READY;
        if (is_shown || scan_status_get().msgT == MSG_JOB)
            return true;
        tx_thread_sleep(1);
    }
    return false;
}

template <typename Record>
bool is_in(std::span<const Record> table, const Record &chosen)
{
    // Compares whole records byte by byte, so an entry of which only one field was edited counts
    // as lost, too.
    return std::ranges::any_of(
        table, [&](const Record &each) { return std::memcmp(&each, &chosen, sizeof chosen) == 0; });
}

struct address_lookup {
    bool operator()(const tAddress_Book_Contact_Content &chosen) const
    {
        return is_in(addrbook_get_contact_table(), chosen);
    }
    bool operator()(const tAddress_Book_Contact_Group_Content &chosen) const
    {
        return is_in(addrbook_get_group_table(), chosen);
    }
    bool operator()(const Ftp_tAddress_Book_Contact_Content &chosen) const
    {
        return is_in(ftp_addrbook_get_table(), chosen);
    }
};

// Somebody may have changed or deleted the entry since it was chosen. Returns whether that is so,
// and has the user choose again.
bool warn_of_lost_address()
{
    if (std::visit(address_lookup{}, scan_choices.address))
        return false;
    const bool is_server = scan_choices.destination == scan_to_ftp;
    // Only the destination goes back; the address keeps its old record. Code that reads the
    // address must therefore look at the destination as well.
    scan_choices.destination = scan_to_pc;
    panel_inform(panel_text::set_on_web_page,
                 is_server ? panel_text::ftp_address : panel_text::email_address);
    return true;
}

// Says where to enter the account that scans to e-mail need, and returns whether it is missing.
bool warn_of_missing_account()
{
    // Mailboxes and groups need the account, a server doesn't. Scans to the computer don't come
    // here.
    if (scan_choices.destination == scan_to_ftp || email_has_account())
        return false;
    panel_inform(panel_text::user_password_error, panel_text::set_on_web_page);
    return true;
}

void scan_to_address()
{
    // The first check that fails shows its notice and stops the others, so the user reads one
    // reason at a time. The entry is looked up first, so that the members are counted for a group
    // that still exists.
    if (warn_of_lost_address() || scan_warn_of_empty_group() || warn_of_missing_account())
        return;
    if (!panel_scan_send())
        panel_inform(panel_text::connection_failed);
}

void scan_to_computer()
{
    if (!panel_scan_push()) {
        panel_inform(panel_text::usb_no_response);
        return;
    }
    if (!wait_scan_start()) {
        // Comes before the notice, since panel_inform() blocks until a key, a new status or the
        // end of its time.
        panel_scan_forget_push();
        panel_inform(panel_text::pc_unresponsive);
        return;
    }
    const ui_status_rec status = sts_msg();
    // An error of the scan itself ends the job at once. The test of M keeps an error of the
    // printer from cancelling it.
    if (status.M == word_scan && panel_is_error(status.msgT))
        sjm_cancel_current_job();
}

void start_scan()
{
    bool needs_feeder = config->docsize == scan_legal || config->docsize == scan_folio;
    if (needs_feeder && !adf_get_paper_present())
        panel_inform(panel_text::put_on_feeder);
    else if (scan_choices.destination == scan_to_pc)
        scan_to_computer();
    else
        scan_to_address();
}

}  // namespace

const ui_scan_config_t &ui_scan_config()
{
    return *config;
}

void ui_scan_config_set(std::uint8_t ui_scan_config_t::*field, std::uint8_t value)
{
    config.change([=](ui_scan_config_t &stored) { stored.*field = value; });
}

void ui_scan_config_set_dpi(std::uint32_t index)
{
    config.change([=](ui_scan_config_t &stored) { stored.dpi = index; });
}

bool scan_must_be_pdf()
{
    // With merging on, a scan to the computer is always PDF; one to a mailbox is PDF only if there
    // is no feeder, and otherwise keeps the stored format.
    return scan_choices.merges && (scan_choices.destination == scan_to_pc || !plat_adf_supported());
}

scan_format scan_format_of_next()
{
    return scan_must_be_pdf() ? scan_pdf : scan_format{config->FileFormat};
}

scan_file_type scan_file_type_of_next()
{
    constexpr scan_file_type by_format[] = {scan_file_type::jpeg, scan_file_type::tiff,
                                            scan_file_type::pdf};
    return by_format[scan_format_of_next()];
}

scan_file_size scan_file_size_of_next()
{
    using enum scan_file_size;
    // Indexed by docsize, so the order must be that of the panel's sizes, with folio last, as
    // is_valid() allows nothing beyond it.
    constexpr scan_file_size by_scope[] = {full_platen, a4,   a5,    a5_landscape, b5,
                                           letter,      card, legal, folio};
    return by_scope[config->docsize];
}

bool scan_warn_of_empty_group()
{
    const auto *group = std::get_if<tAddress_Book_Contact_Group_Content>(&scan_choices.address);
    // The address may still hold a group after the destination has changed, so both are tested
    // before the members are counted.
    if (scan_choices.destination != scan_to_group || !group ||
        !addrbook_group_member_list(*group).empty())
        return false;
    panel_inform(panel_text::member_empty, panel_text::set_on_web_page);
    return true;
}

void start_pushscan()
{
    if (!panel_has_job() && warmflg_get() != warmup_runs)
        start_scan();
}

void mfp_uiapp_scan_config_init()
{
    config.open("SCAN", block_version, is_valid);
}
