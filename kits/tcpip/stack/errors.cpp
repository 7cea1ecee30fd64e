// errors.cpp: the texts of the result codes, and lwIP's errors as result codes.
#include "kits/tcpip/stack/lwip.h"
#include "kits/tcpip/tcpip.h"

namespace {

// Searched from the top by tcpip_strerror(). A code without a row here still gets a text, the
// general one at the end of that function.
constexpr struct {
    int code;
    const char *text;
} texts[] = {
    {TM_ENOERROR, "Success"},
    {TM_EPERM, "Operation not permitted"},
    {TM_ENOENT, "No such entry"},
    {TM_EINVAL, "Invalid argument"},
    {TM_EMFILE, "Too many open sockets"},
    {TM_EPIPE, "Broken pipe"},
    {TM_EWOULDBLOCK, "Operation would block"},
    {TM_EINPROGRESS, "Operation now in progress"},
    {TM_EALREADY, "Operation already in progress"},
    {TM_ENOTSOCK, "Not a socket"},
    {TM_EDESTADDRREQ, "Destination address required"},
    {TM_EMSGSIZE, "Message too long"},
    {TM_ENOPROTOOPT, "Option not available"},
    {TM_EOPNOTSUPP, "Operation not supported"},
    {TM_EAFNOSUPPORT, "Address family not supported"},
    {TM_EADDRINUSE, "Address already in use"},
    {TM_EADDRNOTAVAIL, "Cannot assign requested address"},
    {TM_ENETDOWN, "Network is down"},
    {TM_ENETUNREACH, "Network is unreachable"},
    {TM_ECONNABORTED, "Connection aborted"},
    {TM_ECONNRESET, "Connection reset by peer"},
    {TM_ENOBUFS, "No buffer space available"},
    {TM_EISCONN, "Socket is already connected"},
    {TM_ENOTCONN, "Socket is not connected"},
    {TM_ETIMEDOUT, "Connection timed out"},
    {TM_ECONNREFUSED, "Connection refused"},
    {TM_EROUTEEXISTS, "Route exists"},
    {TM_DNS_EFORMAT, "The name server rejected the query"},
    {TM_DNS_ESERVER, "Name server failure"},
    {TM_DNS_ENAME, "No such name"},
};

// Several errors may share a code, as ERR_MEM and ERR_BUF do, so the table cannot be read
// backwards. lwIP reports its own time-outs as ERR_ABRT too, which gives TM_ECONNABORTED here; a
// caller that wants TM_ETIMEDOUT has to ask in_timers().
constexpr struct {
    err_t error;
    int code;
} lwip_errors[] = {
    {ERR_OK, TM_ENOERROR},       {ERR_MEM, TM_ENOBUFS},    {ERR_BUF, TM_ENOBUFS},
    {ERR_RTE, TM_ENETUNREACH},   {ERR_USE, TM_EADDRINUSE}, {ERR_ISCONN, TM_EISCONN},
    {ERR_CONN, TM_ENOTCONN},     {ERR_IF, TM_ENETDOWN},    {ERR_RST, TM_ECONNRESET},
    {ERR_ABRT, TM_ECONNABORTED},
};

}  // namespace

// Never null. The texts are literals, so the caller may keep the pointer and must not free it. For
// example, 7002 gives "Name server failure", while 7005 has no row and gives "Unknown error".
const char *tcpip_strerror(int error)
{
    for (const auto &[code, text] : texts) {
        if (code == error)
            return text;
    }
    return "Unknown error";
}

int tcpip::result_of(err_t error)
{
    for (const auto &known : lwip_errors) {
        if (known.error == error)
            return known.code;
    }
    // For errors without a row, such as ERR_VAL and ERR_ARG.
    return TM_EINVAL;
}
