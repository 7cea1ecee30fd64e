// cartridge.h: the toner cartridge, of which only its chip on the I2C bus is modelled.
//
//     0x00  identity  the model's name (12 bytes), its yield in pages at 5% coverage (4)
//     0x10  digest    the maker's signature of the identity
//     0x20  counters  toner used (4), in 1/10000 of what such a page takes; the firmware's own
//
// Numbers are big-endian. Only the counters can be written, and only after the chip has been read:
// so a write that was meant for the cartridge before it is lost.
#pragma once

#include <array>
#include <functional>
#include <span>
#include <vector>

#include "machine/core/clock.h"
#include "machine/devices/i2c_device.h"
#include "machine/devices/stored_bytes.h"

namespace machine {

class cartridge : public i2c_device {
public:
    // The bytes of `cells`: the chip's, and one more that tells whether a cartridge is fitted.
    static constexpr std::size_t size = 0x31;

    enum class kind { fresh, low, empty, foreign };
    using digest = std::array<std::uint8_t, 16>;
    using signer = std::function<digest(std::span<const std::uint8_t> identity)>;

    // Erased cells mean a new printer, which gets a fresh cartridge. `when_written` is called
    // whenever the firmware has written counters.
    cartridge(stored_bytes &cells, std::function<void()> when_written);

    // Who signs the cartridges for this printer from now on.
    void set_signer(signer maker) { signer_ = std::move(maker); }
    void fit(kind which);
    void remove();
    bool is_fitted() const;
    // Whether the printer's signer hasn't signed it.
    bool is_foreign() const;
    unsigned percent_left() const;
    bool is_low() const;

    bool has(unsigned address) const override;
    bool start(unsigned address, bool reading) override;
    bool write(std::uint8_t byte) override;
    std::uint8_t read() override;
    void stop() override;

private:
    void store();
    digest sign(std::span<const std::byte> chip) const;

    stored_bytes &cells_;
    std::function<void()> when_written_;
    signer signer_;
    bool was_read_ = false;
    bool address_is_due_ = false;
    std::size_t position_ = 0;
    std::vector<std::byte> received_;
    event written_{[this] { store(); }};
};

}  // namespace machine
