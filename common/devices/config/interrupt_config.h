// interrupt_config.h: where the interrupt controllers are, and how the secondary ones are cascaded.
#pragma once

#include <cstdint>

// The vectored controller (VIC) takes the requests of the three secondary ones (SIC0, SIC1 and
// DEC_SIC) as two of its own sources each, whose numbers are given here.
struct interrupt_config_t {
    std::uint32_t vic_base_address;
    std::uint32_t sic0_base_address;
    std::uint32_t sic1_base_address;
    std::uint32_t dec_sic_base_address;
    std::uint32_t sic0_fiq_number;
    std::uint32_t sic0_irq_number;
    std::uint32_t sic1_fiq_number;
    std::uint32_t sic1_irq_number;
    std::uint32_t dec_sic_fiq_number;
    std::uint32_t dec_sic_irq_number;
};

// Returns 0.
int interrupt_config(const interrupt_config_t **config);
