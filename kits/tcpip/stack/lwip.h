// lwip.h: lwIP's raw API, and conversions between its types and the kit's.
#pragma once

// lwipopts.h declares this one without C linkage.
extern "C" void sys_check_core_locking();

#include <lwip/etharp.h>
#include <lwip/ethip6.h>
#include <lwip/igmp.h>
#include <lwip/inet_chksum.h>
#include <lwip/mld6.h>
#include <lwip/netif.h>
#include <lwip/priv/tcp_priv.h>
#include <lwip/raw.h>
#include <lwip/udp.h>

#include <memory>

#include "common/base/bytes/byte_reader.h"
#include "kits/tcpip/address.h"

namespace tcpip {

ip_addr_t to_lwip(const tm_sockaddr &address);
tm_sockaddr from_lwip(const ip_addr_t &address, std::uint16_t port = 0);
// The TM_ code for an error of lwIP.
int result_of(err_t error);

struct pbuf_releaser {
    void operator()(pbuf *packet) const { pbuf_free(packet); }
};
using pbuf_owner = std::unique_ptr<pbuf, pbuf_releaser>;

// A copy of `data`, with room in front for the headers of the layers below `layer`.
pbuf_owner make_pbuf(pbuf_layer layer, byte_span data);

}  // namespace tcpip
