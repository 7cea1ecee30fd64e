// errors.cpp: the host's error numbers as the stack's, and their texts.
#include <cerrno>
#include <cstring>

#include "kits/tcpip/host_errors.h"
#include "kits/tcpip/host_sockets.h"

namespace {

// The first of several host errors lends the stack's error its text.
constexpr struct {
    int host;
    int stack;
} errors[] = {
    {0, TM_ENOERROR},
    {EINVAL, TM_EINVAL},
    {EMFILE, TM_EMFILE},
    {EPIPE, TM_EPIPE},
    {EAGAIN, TM_EWOULDBLOCK},
    {EINPROGRESS, TM_EINPROGRESS},
    {EALREADY, TM_EALREADY},
    {ENOTSOCK, TM_ENOTSOCK},
    {EADDRINUSE, TM_EADDRINUSE},
    {EADDRNOTAVAIL, TM_EADDRNOTAVAIL},
    {ENETUNREACH, TM_ENETUNREACH},
    {EHOSTUNREACH, TM_ENETUNREACH},
    {ECONNABORTED, TM_ECONNABORTED},
    {ECONNRESET, TM_ECONNRESET},
    {EISCONN, TM_EISCONN},
    {ENOTCONN, TM_ENOTCONN},
    {ETIMEDOUT, TM_ETIMEDOUT},
    {ECONNREFUSED, TM_ECONNREFUSED},
};

}  // namespace

int tcpip_error_of_host(int host_error)
{
    for (const auto &error : errors) {
        if (error.host == host_error)
            return error.stack;
    }
    return TM_EINVAL;
}

const char *tcpip_strerror(int stack_error)
{
    for (const auto &error : errors) {
        if (error.stack == stack_error)
            return strerrordesc_np(error.host);
    }
    return "Unknown error";
}
