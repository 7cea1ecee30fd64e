/*
 * Two debug commands turn typed words into calls of the scan-to-file job. The first checks its
 * arguments, finds the named record in the address book that the send mode selects, and passes a
 * copy of it on with the request. The second sends the answer that cancels a job. Nothing is kept
 * here between commands, and a started job runs on after its command has returned.
 */
#include "common/scan/to_file/scan_to_file_cmd.h"

#include <algorithm>
#include <optional>
#include <span>
#include <string_view>

#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/scan/to_file/scan_to_file.h"

namespace {

enum send_mode : std::uint32_t { to_ftp = 1, to_contact = 2, to_group = 3 };

// The member pointer lets one search serve three record types whose name fields differ in name and
// length.
template <typename Record, std::size_t size>
std::optional<scan_destination> find(std::span<const Record> book, char (Record::*name_field)[size],
                                     std::string_view name)
{
    // A record not in use is skipped even if its name still fits. Names must match whole and in
    // case, and the first match wins.
    auto entry = std::ranges::find_if(
        book, [=](const Record &record) { return record.inuse && record.*name_field == name; });
    return entry == book.end() ? std::nullopt : std::optional<scan_destination>{*entry};
}

std::optional<scan_destination> find_destination(std::uint32_t mode, std::string_view name)
{
    switch (mode) {
    case to_ftp:
        return find(ftp_addrbook_get_table(), &Ftp_tAddress_Book_Contact_Content::showname, name);
    case to_contact:
        return find(addrbook_get_contact_table(), &tAddress_Book_Contact_Content::name, name);
    case to_group:
        return find(addrbook_get_group_table(), &tAddress_Book_Contact_Group_Content::groupname,
                    name);
    // An unknown mode, such as 4, is thus reported as a name that the address book lacks, not as a
    // usage error.
    default:
        return std::nullopt;
    }
}

// The command's usage below lists the arguments. The quality, argv[2], is taken for the sake of old
// scripts. Pages have their own.
int start_scan(int argc, char **argv)
{
    constexpr auto last_type = static_cast<std::uint32_t>(scan_file_type::pdf);
    std::uint32_t dpi, type, mode;
    // The command's own name counts, so seven arguments make 8. The count is tested first, before
    // argv is read.
    if (argc != 8 || str_to_u32(argv[3], &dpi) != 0 || str_to_u32(argv[5], &type) != 0 ||
        str_to_u32(argv[6], &mode) != 0)
        return CMD_USAGE_ERROR;
    const char *directory = argv[1], *name = argv[7];
    const std::string_view color = argv[4];
    if (color != "color" && color != "mono")
        return CMD_USAGE_ERROR;
    const auto destination = find_destination(mode, name);
    if (!destination) {
        cmd_printf("The address book has no %s\n", name);
        return CMD_ERROR;
    }
    // "mono" means grey here, not black and white. A type above 2 becomes PDF: min(7, 2) is 2. The
    // resolution is checked by the job itself.
    const scan_to_file_request request{
        .colorMode = color == "color" ? scan_file_color::color : scan_file_color::grey,
        .dpi = dpi,
        .FileFormat = static_cast<scan_file_type>(std::min(type, last_type))};
    if (scan_to_file_start_job(directory, request, *destination) == 0)
        return CMD_OK;
    cmd_printf("Fail to start scan to file job (%s %s %s %s)\n", directory, argv[2], argv[3],
               argv[4]);
    return CMD_ERROR;
}

int cancel_scan(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    // This reports success whether or not a job runs.
    scan_to_file_merge_input(e_SCAN_CANCEL);
    return CMD_OK;
}

}  // namespace

void scan_to_file_cmd_register()
{
    cmd_register("s2f", "Scan to a mailbox or FTP server",
                 "<directory for the pages> <jpeg quality> <scan dpi> color|mono <scan file type> "
                 "<file send mode> <name>",
                 "<scan dpi> is 75, 150, 300 or 600. <scan file type>: 0 TIFF, 1 JPEG, 2 PDF. "
                 "<file send mode>: 1 FTP, 2 e-mail, 3 e-mail to a group. <name> is in the "
                 "address book.",
                 start_scan);
    cmd_register("s2f_c", nullptr, nullptr, nullptr, cancel_scan);
}
