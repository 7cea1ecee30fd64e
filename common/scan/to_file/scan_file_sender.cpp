/*
 * Delivers scanned JPEG pages by mail or by FTP, depending on whether the delivery has recipients.
 * Both ways draw their files one at a time from a shared helper, which converts the pages if need
 * be and deletes each file before it makes the next. Mail is split by size beforehand, while FTP
 * gets everything in one go. Any result other than 0 stops the sending and is finally turned into
 * the status that the user sees. A separate check tells before the scan whether the server can be
 * reached.
 */
#include "common/scan/to_file/scan_file_sender.h"

#include "common/base/debug/dbg.h"
#include "common/files/syscalls/gloss.h"
#include "common/imaging/pdf/scan_pdf.h"
#include "common/imaging/tiff/scan_tiff.h"
#include "common/network/email/email.h"
#include "common/network/sockets/tcp_connect.h"
#include "common/scan/to_file/scan_file_log.h"
#include "common/system/platform/platform.h"
#include "common/system/platform/product.h"

namespace {

constexpr std::uint32_t connect_timeout_ms = 5000;

// Results beside those of email.h and ftp.h. They are only seen in the log.
constexpr int gave_up = -1;  // a file couldn't be made, or the user has cancelled
constexpr int page_too_large = -123456;

// --- the files

// Turns the pages into files, one after the other. Each is deleted when the next one is made.
class scan_files {
public:
    // Keeps a view of the paths, so the caller's strings must outlive this object.
    scan_files(std::span<const std::string> pages, scan_file_type type) : pages_{pages}, type_{type}
    {
    }
    ~scan_files() { remove(); }
    scan_files(const scan_files &) = delete;

    std::span<const std::string> pages_left() const { return pages_.subspan(pages_done_); }

    // Makes the file of the next page, or a PDF document of the next `pdf_pages`. The files are
    // numbered without gaps, so a later document is named after an earlier page than its first.
    // Returns whether the file was made.
    bool make_next(std::size_t pdf_pages)
    {
        // The previous file goes first, which frees its space before the next one is written. The
        // caller must be done with it by now.
        remove();
        // At least `pdf_pages` pages must be left, and at least one for the other types. The
        // callers see to that by asking only while pages are left.
        const auto pages = pages_left().first(type_ == scan_file_type::pdf ? pdf_pages : 1);
        // With five pages in documents of three and two, the second document begins with page 4
        // but takes the name of page 2.
        const std::string &page = pages_[files_done_++];
        pages_done_ += pages.size();
        switch (type_) {
        case scan_file_type::jpeg:
            // The page itself is the file, so remove() deletes the scanned original once it has
            // been sent.
            path_ = page;
            return true;
        case scan_file_type::tiff:
            // The path is set before the conversion, so that remove() also finds a file that was
            // left half made.
            path_ = with_ending(page, ".tiff");
            SCAN_FILE_LOG("%s   --->  %s   \n", page.c_str(), path_.c_str());
            return Net_Scan_Jpg_to_Tif(page.c_str(), path_.c_str()) == 0;
        default:
            path_ = with_ending(page, ".pdf");
            return PDF_ToFile(pages, path_.c_str()) == 0;
        }
    }

    const char *path() const { return path_.c_str(); }
    // Without a slash rfind() gives npos, and adding 1 makes that 0: the whole path is the name.
    std::string name() const { return path_.substr(path_.rfind('/') + 1); }

private:
    static std::string with_ending(const std::string &path, const char *ending)
    {
        return path.substr(0, path.rfind('.')) + ending;
    }

    void remove()
    {
        if (path_.empty())
            return;
        gloss_unlink(path_.c_str());
        path_.clear();
    }

    std::span<const std::string> pages_;
    scan_file_type type_;
    std::size_t pages_done_ = 0, files_done_ = 0;
    std::string path_;
};

// --- e-mail

// How many of the pages one mail can take, with room for what the mail and its files add.
std::size_t pages_that_fit(std::span<const std::string> pages, std::uint32_t max_mail_size)
{
    // Counted for each page, not for each mail.
    constexpr std::uint32_t overhead = 6144;
    // In 64 bits, so that the sum can't wrap round before it is compared with the limit.
    std::uint64_t size = 0;
    std::size_t count = 0;
    for (const std::string &page : pages) {
        gloss_stat_t status{};
        gloss_stat(page.c_str(), &status);
        size += status.size + overhead;
        // With a limit of 10,000,000 and pages of 4,000,000 bytes the sums are 4,006,144,
        // 8,012,288 and 12,018,432, so two pages fit. A page that just reaches the limit no longer
        // fits.
        if (size >= max_mail_size)
            break;
        ++count;
    }
    return count;
}

// Before anything is sent, so that nobody gets the first half of a scan.
bool fits_into_mails(std::span<const std::string> pages, std::uint32_t max_mail_size)
{
    while (!pages.empty()) {
        const std::size_t count = pages_that_fit(pages, max_mail_size);
        // The next page is too large even for a mail of its own. Without this return the loop
        // would never end.
        if (count == 0)
            return false;
        pages = pages.subspan(count);
    }
    return true;
}

std::string subject()
{
    const char *model = "";
    plat_get_model_name(&model);
    return std::string{"Scan Data from ("} + product.maker + " " + model + ")";
}

// Sends the next `page_count` pages in one mail.
int send_mail(const email_message &message, scan_files &files, std::size_t page_count,
              const std::atomic<bool> &is_cancelled)
{
    email_session_t mail;
    int result = mail.send(message);
    // With five pages left and three for this mail, the loop runs until two are left. JPEG and
    // TIFF take three rounds for that, while a PDF gets 5 - 2 = 3 pages at once.
    const std::size_t left_after = files.pages_left().size() - page_count;
    while (result == 0 && files.pages_left().size() > left_after) {
        // The flag is read after the file is made, since that takes a while. Leaving here skips
        // close().
        if (!files.make_next(files.pages_left().size() - left_after) || is_cancelled)
            return gave_up;
        result = mail.attach(files.name(), files.path());
    }
    // The mail is closed only when all its files were attached. Otherwise the first error is
    // passed on.
    return result == 0 ? mail.close() : result;
}

int email_send_scan_files(const scan_file_delivery &delivery, std::span<const std::string> pages,
                          const std::atomic<bool> &is_cancelled)
{
    // Also guarantees that each mail below takes at least one page. With a count of 0 the loop
    // would send mails without files and never finish.
    if (!fits_into_mails(pages, delivery.max_mail_size))
        return page_too_large;
    email_message message = email_from_settings();
    message.to = delivery.recipients;
    message.subject = subject();
    message.is_cancelled = &is_cancelled;
    scan_files files{pages, delivery.type};
    int result = 0;
    // Measures just the pages that are left, since those already sent may have been deleted.
    while (result == 0 && !files.pages_left().empty())
        result =
            send_mail(message, files, pages_that_fit(files.pages_left(), delivery.max_mail_size),
                      is_cancelled);
    return result;
}

scantofile_status scan2jpg_email_result(int result)
{
    constexpr struct {
        int result;
        scantofile_status status;
        const char *reason;
    } known[] = {
        {0, SCANTOFILE_SEND_COMPLETE, "complete"},
        {EMAIL_LOGIN_REFUSED, SCANTOFILE_PASSWORD_ERROR, "error(user or password)"},
        {page_too_large, SCANTOFILE_FILE_OVERSIZE, "error(file size over)"},
        {EMAIL_TOO_LARGE, SCANTOFILE_SERVER_OVERSIZE, "error(server size too small)"},
    };
    // Results that aren't in the table, such as gave_up, end as SCANTOFILE_SEND_ERROR.
    for (const auto &[code, status, reason] : known) {
        if (code == result) {
            dbg_printf("email send %s(%d)\n", reason, result);
            return status;
        }
    }
    dbg_printf("email send error (%d)\n", result);
    return SCANTOFILE_SEND_ERROR;
}

bool Email_PreCheck(const std::atomic<bool> *is_cancelled)
{
    // Asked first, because it spares the user a wait for the network when nothing is set up.
    if (!email_has_account()) {
        dbg_printf("Scans to e-mail need a server, a user name and a password. Set them on the web "
                   "page \"E-mail\".\n");
        return false;
    }
    const email_message message = email_from_settings();
    // This tries the connection but not the login, so a wrong password shows up when the mail is
    // sent.
    if (tcp_can_connect(message.server.c_str(), message.port, connect_timeout_ms, is_cancelled))
        return true;
    dbg_printf("Email server can't connect!!!!\n");
    return false;
}

// --- FTP

int ftp_scan_send(const scan_file_delivery &delivery, std::span<const std::string> pages,
                  const std::atomic<bool> &is_cancelled)
{
    scan_files files{pages, delivery.type};
    int result = 0;
    while (result == 0 && !files.pages_left().empty()) {
        // Offers all pages that are left, so a PDF becomes a single document whatever its size.
        // JPEG and TIFF files are sent page by page.
        if (!files.make_next(files.pages_left().size()) || is_cancelled)
            return gave_up;
        result = ftp_put_file(delivery.server, files.path(), files.name(), &is_cancelled);
    }
    return result;
}

scantofile_status scan2jpg_ftp_result(int result)
{
    dbg_printf("FTP send %s(%d)\n", result == 0 ? "complete" : "error ", result);
    if (result == FTP_LOGIN_REFUSED)
        return SCANTOFILE_PASSWORD_ERROR;
    return result == 0 ? SCANTOFILE_SEND_COMPLETE : SCANTOFILE_SEND_ERROR;
}

}  // namespace

bool scan_file_can_send(const scan_file_delivery &delivery, const std::atomic<bool> *is_cancelled)
{
    // The choice between mail and FTP must follow the same rule as in EmailorFtpSend(), or the
    // wrong server would be tested.
    if (!delivery.recipients.empty())
        return Email_PreCheck(is_cancelled);
    if (ftp_connect_test(delivery.server, is_cancelled))
        return true;
    dbg_printf("ftp server can't connect!!!!\n");
    return false;
}

scantofile_status EmailorFtpSend(const scan_file_delivery &delivery,
                                 std::span<const std::string> pages,
                                 const std::atomic<bool> &is_cancelled)
{
    return delivery.recipients.empty()
               ? scan2jpg_ftp_result(ftp_scan_send(delivery, pages, is_cancelled))
               : scan2jpg_email_result(email_send_scan_files(delivery, pages, is_cancelled));
}
