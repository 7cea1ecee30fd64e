// usb_dc_transfers.cpp: a transfer (XD) is a chain of dTDs, of which only the last asks for an
// interrupt. Both come from fixed pools. Each dTD has a companion record in RAM.
#include <algorithm>
#include <array>
#include <utility>

#include "common/devices/cpu/cpu_support.h"
#include "common/devices/usb/usb_dc_private.h"
#include "common/devices/usb/usb_log.h"
#include "kits/board/bus.h"

namespace {

constexpr unsigned pool_size = 32;
constexpr std::uint32_t page_size = 4096, pages_of_a_dtd = 5;

struct transfer {
    bool is_used = false;
    const void *buffer = nullptr;
    std::uint32_t done = 0;  // by the dTDs that have been retired
};

struct companion {
    transfer *xd = nullptr;  // null: the dTD is free
    companion *next = nullptr;
    std::uint32_t start = 0;  // the bus address of its bytes
    std::uint32_t length = 0;
};

struct {
    std::array<transfer, pool_size> XD_BASE;
    std::array<companion, pool_size> dtds;
    companion *first[usb_dc_endpoints][2] = {};  // of each endpoint's two queues
    bool is_parked = false;
} pools;

std::uint32_t address_of(const companion *dtd)
{
    return first_dtd + (dtd - pools.dtds.data()) * dtd_size;
}

std::uint32_t token_of(const companion *dtd)
{
    return bus_read32(address_of(dtd) + dtd_token);
}

// The bytes that the dTD hasn't moved.
std::uint32_t remaining(std::uint32_t token)
{
    return token >> 16 & 0x7FFF;
}

// Has the dTD move the last `count` of its bytes.
void fill_dtd(const companion *dtd, std::uint32_t count, std::uint32_t interrupt)
{
    for (std::uint32_t page = 0; page < pages_of_a_dtd; ++page)
        bus_write32(address_of(dtd) + dtd_pages + 4 * page,
                    dtd->start + dtd->length - count + page * page_size);
    bus_write32(address_of(dtd) + dtd_token, count << 16 | interrupt | token_active);
}

// The transfers of one direction of an endpoint.
class queue {
public:
    queue(unsigned endpoint, usb_direction direction)
        : endpoint_{endpoint}, direction_{direction}, bit_{usb_dc_half(1u << endpoint, direction)},
          head_{usb_dc_queue_head(endpoint, direction)}, first_{pools.first[endpoint][direction]}
    {
    }

    usb_dc_result add(const void *buffer, std::uint32_t length)
    {
        transfer *xd = std::ranges::find(pools.XD_BASE, false, &transfer::is_used);
        if (xd == pools.XD_BASE.end())
            return usb_dc_no_free_xd;
        if (std::ranges::count(pools.dtds, nullptr, &companion::xd) <
            std::max(1u, (length + dtd_longest - 1) / dtd_longest))
            return direction_ == usb_in ? usb_dc_send_failed : usb_dc_receive_failed;
        *xd = {.is_used = true, .buffer = buffer};
        append(make_chain(xd, bus_address(buffer), length));
        return usb_dc_ok;
    }

    // Retires the dTDs that the controller has finished, and tells the service of each transfer
    // that has ended with them.
    void complete()
    {
        while (first_) {
            std::uint32_t token = token_of(first_);
            if (token & token_active)
                return;
            auto errors = static_cast<std::uint8_t>(token & token_errors);
            transfer ended = retire_first();
            if (errors)
                resume();  // the controller has stopped
            if (!ended.is_used)
                usb_dc_notify_service({.type = static_cast<std::uint8_t>(endpoint_),
                                       .direction = direction_,
                                       .buffer = ended.buffer,
                                       .length = ended.done,
                                       .errors = errors});
        }
    }

    // Stops the endpoint, and leaves in the dTD that it worked on what is still to do.
    void stop()
    {
        if (!first_)
            return;
        do {
            usb_write(ENDPTFLUSH, bit_);
            while (usb_read(ENDPTFLUSH) & bit_) {
            }
        } while (usb_read(ENDPTSTATUS) & bit_);
        const companion *dtd = first_active();
        if (dtd && bus_read32(head_ + dqh_current) == address_of(dtd))
            fill_dtd(dtd, remaining(bus_read32(head_ + dqh_token)),
                     token_of(dtd) & token_interrupt);
        bus_write32(head_ + dqh_current, 0);
    }

    void resume()
    {
        if (const companion *dtd = first_active())
            prime(dtd);
    }

    std::uint32_t cancel()
    {
        stop();
        std::uint32_t done = 0;
        while (first_) {
            if (transfer ended = retire_first(); !ended.is_used)
                done += ended.done;
        }
        return done;
    }

private:
    static companion *make_chain(transfer *xd, std::uint32_t start, std::uint32_t length)
    {
        companion *dtd = std::ranges::find(pools.dtds, nullptr, &companion::xd);
        *dtd = {.xd = xd, .start = start, .length = std::min(length, dtd_longest)};
        if (length > dtd_longest)
            dtd->next = make_chain(xd, start + dtd_longest, length - dtd_longest);
        bus_write32(address_of(dtd) + dtd_next, dtd->next ? address_of(dtd->next) : dtd_terminate);
        fill_dtd(dtd, dtd->length, dtd->next ? 0 : token_interrupt);
        return dtd;
    }

    // Links the chain to those before it. The controller needs telling only if it has stopped.
    void append(companion *chain)
    {
        if (!first_) {
            first_ = chain;
            USB_LOG(LOG_DEBUG, "USB: prime #4 ep %x%d\n", bit_, direction_);
            return prime(chain);
        }
        companion *last = first_;
        while (last->next)
            last = last->next;
        last->next = chain;
        bus_write32(address_of(last) + dtd_next, address_of(chain));
        if (!follows_the_links()) {
            USB_LOG(LOG_DEBUG, "USB: prime #1 ep %x%d\n", bit_, direction_);
            resume();
        }
    }

    // Whether the controller still works on the endpoint, and so will find a dTD that was linked
    // just now.
    bool follows_the_links() const
    {
        if (usb_read(ENDPTPRIME) & bit_)
            return true;
        bool is_active;
        do {
            usb_write_bits(USBCMD, usbcmd_add_dtd_tripwire, true);
            is_active = usb_read(ENDPTSTATUS) & bit_;
        } while (!(usb_read(USBCMD) & usbcmd_add_dtd_tripwire));
        usb_write_bits(USBCMD, usbcmd_add_dtd_tripwire, false);
        return is_active;
    }

    void prime(const companion *dtd) const
    {
        bus_write32(head_ + dqh_current, 0);
        if (pools.is_parked && endpoint_ != 0)
            return;
        bus_write32(head_ + dqh_next, address_of(dtd));
        bus_write32(head_ + dqh_token, 0);
        usb_write(ENDPTPRIME, bit_);
    }

    const companion *first_active() const
    {
        const companion *dtd = first_;
        while (dtd && !(token_of(dtd) & token_active))
            dtd = dtd->next;
        return dtd;
    }

    // Returns the dTD's transfer, which isn't used any more if this was its last.
    transfer retire_first()
    {
        transfer &xd = *first_->xd;
        xd.done += first_->length - remaining(token_of(first_));
        first_->xd = nullptr;
        first_ = first_->next;
        xd.is_used = first_ && first_->xd == &xd;
        return xd;
    }

    unsigned endpoint_;
    usb_direction direction_;
    std::uint32_t bit_;
    std::uint32_t head_;
    companion *&first_;
};

void for_each_data_queue(void (queue::*action)())
{
    for (unsigned endpoint = 1; endpoint < usb_dc_endpoints; ++endpoint) {
        for (usb_direction direction : {usb_out, usb_in})
            (queue{endpoint, direction}.*action)();
    }
}

}  // namespace

void usb_dc_init_transfers()
{
    pools = {};
}

void usb_dc_complete_transfers()
{
    std::uint32_t bits = usb_read(ENDPTCOMPLETE);
    usb_write(ENDPTCOMPLETE, bits);
    for (unsigned bit = 0; bit < 2 * usb_dc_endpoints; ++bit) {
        if (bits >> bit & 1)
            queue{bit % usb_dc_endpoints, bit < usb_dc_endpoints ? usb_out : usb_in}.complete();
    }
}

usb_dc_result usb_dc_send(unsigned endpoint, const void *buffer, std::uint32_t length)
{
    cpu_dcache_clean_range(buffer, length);
    return queue{endpoint, usb_in}.add(buffer, length);
}

usb_dc_result usb_dc_recv(unsigned endpoint, void *buffer, std::uint32_t length)
{
    std::uint32_t lines = (length + usb_dc_alignment - 1) / usb_dc_alignment;
    cpu_dcache_invalidate_range(buffer, lines * usb_dc_alignment);
    return queue{endpoint, usb_out}.add(buffer, length);
}

std::uint32_t usb_dc_cancel_transfer(unsigned endpoint, usb_direction direction)
{
    return queue{endpoint, direction}.cancel();
}

void usb_dc_park_transfers()
{
    pools.is_parked = true;
    for_each_data_queue(&queue::stop);
}

void usb_dc_resubmit_parked()
{
    if (std::exchange(pools.is_parked, false))
        for_each_data_queue(&queue::resume);
}
