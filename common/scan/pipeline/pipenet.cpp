#include "common/scan/pipeline/pipenet.h"

SCANERR pipenet_open(std::span<const std::uint8_t>, std::uint32_t, std::uint32_t, std::uint32_t)
{
    return SCANERR_NOT_IMPLEMENTED;
}
void pipenet_close() {}
bool pipenet_handle(const scan_msg_t &)
{
    return false;
}
bool pipenet_discard(const scan_msg_t &)
{
    return false;
}
void pipenet_return(icebuf *&buffer)
{
    icebuf_free(buffer);
}
