// errors.cpp: the names of error numbers.
#include <algorithm>
#include <cerrno>
#include <iterator>

#include "common/files/ufs/ufs.h"

namespace {

// One row of the table: the number to look up and the two texts that ufs_strerror chooses between.
// Both point to string literals, which last as long as the program, so a caller may keep the
// result and must not free it.
struct ufs_errno_entry_t {
    int code;
    const char *name;
    // The long text ends in the symbolic name too, except in the row for 0.
    const char *description;
};

// Builds a row from the error macro's own name. The preprocessor expands a plain `code` to its
// number but leaves the operand of # as it was written, so ERROR_ROW(ENOENT, "No such file or
// directory") becomes {2, "ENOENT", "No such file or directory : ENOENT"}. Use it directly with
// the macro's name: passed through another macro, the name would be expanded first and the text
// would read "2".
#define ERROR_ROW(code, text) {code, #code, text " : " #code}

// The row for 0 is written by hand because success has no macro in <cerrno>. Rows may stand in any
// order as long as their numbers differ; if two macros share a number on a platform, the upper row
// answers for both. A row whose macro the C library doesn't define stops the build. A number
// without a row is reported as unknown, so an error code that a back end newly returns needs a row
// here to get a name.
constexpr ufs_errno_entry_t errors[] = {
    {0, "OKAY", "Okay"},
    ERROR_ROW(EPERM, "Operation not permitted"),
    ERROR_ROW(ENOENT, "No such file or directory"),
    ERROR_ROW(ESRCH, "No such process"),
    ERROR_ROW(EINTR, "Interrupted system call"),
    ERROR_ROW(EIO, "I/O error"),
    ERROR_ROW(ENXIO, "No such device or address"),
    ERROR_ROW(E2BIG, "Argument list too long"),
    ERROR_ROW(ENOEXEC, "Exec format error"),
    ERROR_ROW(EBADF, "Bad file number"),
    ERROR_ROW(ECHILD, "No child processes"),
    ERROR_ROW(EAGAIN, "Try again"),
    ERROR_ROW(ENOMEM, "Out of memory"),
    ERROR_ROW(EACCES, "Permission denied"),
    ERROR_ROW(EFAULT, "Bad address"),
    ERROR_ROW(ENOTBLK, "Block device required"),
    ERROR_ROW(EBUSY, "Device or resource busy"),
    ERROR_ROW(EEXIST, "File exists"),
    ERROR_ROW(EXDEV, "Invalid cross-device link"),
    ERROR_ROW(ENODEV, "No such device"),
    ERROR_ROW(ENOTDIR, "Not a directory"),
    ERROR_ROW(EISDIR, "Is a directory"),
    ERROR_ROW(EINVAL, "Invalid argument"),
    ERROR_ROW(ENFILE, "File table overflow"),
    ERROR_ROW(EMFILE, "Too many open files"),
    ERROR_ROW(ENOTTY, "Not a typewriter"),
    ERROR_ROW(ETXTBSY, "Text file busy"),
    ERROR_ROW(EFBIG, "File too large"),
    ERROR_ROW(ENOSPC, "No space left on device"),
    ERROR_ROW(ESPIPE, "Illegal seek"),
    ERROR_ROW(EROFS, "Read-only file system"),
    ERROR_ROW(EMLINK, "Too many links"),
    ERROR_ROW(EPIPE, "Broken pipe"),
    ERROR_ROW(EDOM, "Numerical argument out of domain"),
    ERROR_ROW(ERANGE, "Numerical result out of range"),
    ERROR_ROW(EDEADLK, "Resource deadlock would occur"),
    ERROR_ROW(ENAMETOOLONG, "File name too long"),
    ERROR_ROW(ENOLCK, "No locks available"),
    ERROR_ROW(ENOSYS, "Function not implemented"),
    ERROR_ROW(ENOTEMPTY, "Directory not empty"),
    ERROR_ROW(ELOOP, "Too many levels of symbolic links"),
    ERROR_ROW(ENOMSG, "No message of desired type"),
    ERROR_ROW(EIDRM, "Identifier removed"),
    ERROR_ROW(ECHRNG, "Channel number out of range"),
    ERROR_ROW(EL2NSYNC, "Level 2 not synchronized"),
    ERROR_ROW(EL3HLT, "Level 3 halted"),
    ERROR_ROW(EL3RST, "Level 3 reset"),
    ERROR_ROW(ELNRNG, "Link number out of range"),
    ERROR_ROW(EUNATCH, "Protocol driver not attached"),
    ERROR_ROW(ENOCSI, "No CSI structure available"),
    ERROR_ROW(EL2HLT, "Level 2 halted"),
    ERROR_ROW(EBADE, "Invalid exchange"),
    ERROR_ROW(EBADR, "Invalid request descriptor"),
    ERROR_ROW(EXFULL, "Exchange full"),
    ERROR_ROW(ENOANO, "No anode"),
    ERROR_ROW(EBADRQC, "Invalid request code"),
    ERROR_ROW(EBADSLT, "Invalid slot"),
    ERROR_ROW(EBFONT, "Bad font file format"),
    ERROR_ROW(ENOSTR, "Device not a stream"),
    ERROR_ROW(ENODATA, "No data available"),
    ERROR_ROW(ETIME, "Timer expired"),
    ERROR_ROW(ENOSR, "Out of streams resources"),
    ERROR_ROW(ENONET, "Machine is not on the network"),
    ERROR_ROW(ENOPKG, "Package not installed"),
    ERROR_ROW(EREMOTE, "Object is remote"),
    ERROR_ROW(ENOLINK, "Link has been severed"),
    ERROR_ROW(EADV, "Advertise error"),
    ERROR_ROW(ESRMNT, "Srmount error"),
    ERROR_ROW(ECOMM, "Communication error on send"),
    ERROR_ROW(EPROTO, "Protocol error"),
    ERROR_ROW(EMULTIHOP, "Multihop attempted"),
    ERROR_ROW(EDOTDOT, "RFS specific error"),
    ERROR_ROW(EBADMSG, "Bad message"),
    ERROR_ROW(EOVERFLOW, "Value too large for defined data type"),
    ERROR_ROW(ENOTUNIQ, "Name not unique on network"),
    ERROR_ROW(EBADFD, "File descriptor in bad state"),
    ERROR_ROW(EREMCHG, "Remote address changed"),
    ERROR_ROW(ELIBACC, "Can not access a needed shared library"),
    ERROR_ROW(ELIBBAD, "Accessing a corrupted shared library"),
    ERROR_ROW(ELIBSCN, ".lib section in a.out corrupted"),
    ERROR_ROW(ELIBMAX, "Attempting to link in too many shared libraries"),
    ERROR_ROW(ELIBEXEC, "Cannot exec a shared library directly"),
    ERROR_ROW(EILSEQ, "Invalid or incomplete multibyte or wide character"),
    ERROR_ROW(ERESTART, "Interrupted system call should be restarted"),
    ERROR_ROW(ESTRPIPE, "Streams pipe error"),
    ERROR_ROW(EUSERS, "Too many users"),
    ERROR_ROW(ENOTSOCK, "Socket operation on non-socket"),
    ERROR_ROW(EDESTADDRREQ, "Destination address required"),
    ERROR_ROW(EMSGSIZE, "Message too long"),
    ERROR_ROW(EPROTOTYPE, "Protocol wrong type for socket"),
    ERROR_ROW(ENOPROTOOPT, "Protocol not available"),
    ERROR_ROW(EPROTONOSUPPORT, "Protocol not supported"),
    ERROR_ROW(ESOCKTNOSUPPORT, "Socket type not supported"),
    ERROR_ROW(EOPNOTSUPP, "Operation not supported"),
    ERROR_ROW(EPFNOSUPPORT, "Protocol family not supported"),
    ERROR_ROW(EAFNOSUPPORT, "Address family not supported by protocol"),
    ERROR_ROW(EADDRINUSE, "Address already in use"),
    ERROR_ROW(EADDRNOTAVAIL, "Cannot assign requested address"),
    ERROR_ROW(ENETDOWN, "Network is down"),
    ERROR_ROW(ENETUNREACH, "Network is unreachable"),
    ERROR_ROW(ENETRESET, "Network dropped connection on reset"),
    ERROR_ROW(ECONNABORTED, "Software caused connection abort"),
    ERROR_ROW(ECONNRESET, "Connection reset by peer"),
    ERROR_ROW(ENOBUFS, "No buffer space available"),
    ERROR_ROW(EISCONN, "Transport endpoint is already connected"),
    ERROR_ROW(ENOTCONN, "Transport endpoint is not connected"),
    ERROR_ROW(ESHUTDOWN, "Cannot send after transport endpoint shutdown"),
    ERROR_ROW(ETOOMANYREFS, "Too many references: cannot splice"),
    ERROR_ROW(ETIMEDOUT, "Connection timed out"),
    ERROR_ROW(ECONNREFUSED, "Connection refused"),
    ERROR_ROW(EHOSTDOWN, "Host is down"),
    ERROR_ROW(EHOSTUNREACH, "No route to host"),
    ERROR_ROW(EALREADY, "Operation already in progress"),
    ERROR_ROW(EINPROGRESS, "Operation now in progress"),
    ERROR_ROW(ESTALE, "Stale file handle"),
    ERROR_ROW(EUCLEAN, "Structure needs cleaning"),
    ERROR_ROW(ENOTNAM, "Not a XENIX named type file"),
    ERROR_ROW(ENAVAIL, "No XENIX semaphores available"),
    ERROR_ROW(EISNAM, "Is a named type file"),
    ERROR_ROW(EREMOTEIO, "Remote I/O error"),
    ERROR_ROW(EDQUOT, "Disk quota exceeded"),
    ERROR_ROW(ENOMEDIUM, "No medium found"),
    ERROR_ROW(EMEDIUMTYPE, "Wrong medium type"),
    ERROR_ROW(ECANCELED, "Operation Canceled"),
    ERROR_ROW(ENOKEY, "Required key not available"),
    ERROR_ROW(EKEYEXPIRED, "Key has expired"),
    ERROR_ROW(EKEYREVOKED, "Key has been revoked"),
    ERROR_ROW(EKEYREJECTED, "Key was rejected by service"),
    ERROR_ROW(EOWNERDEAD, "Owner died"),
    ERROR_ROW(ENOTRECOVERABLE, "State not recoverable"),
};

}  // namespace

// Here `err` does more than receive an error: whether it is given decides what an unknown code
// returns. For example, code 2 with in_full false gives "ENOENT", and code -1 gives "BADERRNO"
// when `err` is null but a null pointer when it isn't. A known code, 0 included, leaves *err as it
// was. The function touches only constant data, so it needs no lock.
const char *ufs_strerror(int *err, int code, bool in_full)
{
    // A linear search that compares the `code` member of each row. The sign matters: error macros
    // are positive, so a negated number such as -2 is not found.
    const auto *entry = std::ranges::find(errors, code, &ufs_errno_entry_t::code);
    if (entry != std::end(errors))
        return in_full ? entry->description : entry->name;
    // A caller that passes `err` must check for null before it uses the text. EINVAL refers to the
    // code that was asked about, not to a file operation.
    if (err) {
        *err = EINVAL;
        return nullptr;
    }
    // Callers without `err` get a real string here, so they can print or append the result without
    // a check, as the test fixture's read does.
    return in_full ? "Unrecognized errno : BADERRNO" : "BADERRNO";
}
