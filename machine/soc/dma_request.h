// dma_request.h: the signal by which a device tells the DMA controller how many accesses to its
// data register it can take.
#pragma once

#include <cstddef>

namespace machine {

class dma_controller {
public:
    virtual ~dma_controller() = default;
    // `peripheral` is the number by which the firmware chooses the device for a channel.
    virtual void set_request(unsigned peripheral, unsigned accesses) = 0;
};

class dma_request {
public:
    dma_request(dma_controller &controller, unsigned peripheral)
        : controller_{&controller}, peripheral_{peripheral}
    {
    }
    // 0: none for now.
    void set(std::size_t accesses) const
    {
        controller_->set_request(peripheral_, static_cast<unsigned>(accesses));
    }

private:
    dma_controller *controller_;
    unsigned peripheral_;
};

}  // namespace machine
