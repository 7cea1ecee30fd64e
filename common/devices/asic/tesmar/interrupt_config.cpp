// interrupt_config.cpp: the chip's interrupt controller.
#include "common/devices/config/interrupt_config.h"

#include "common/devices/config/hand_out.h"

int interrupt_config(const interrupt_config_t **config)
{
    static constexpr interrupt_config_t controllers = {
        .vic_base_address = 0xF9500000,
        .sic0_base_address = 0xF8050000,
        .sic1_base_address = 0xF8051000,
        .dec_sic_base_address = 0xF9800100,
        .sic0_fiq_number = 29,
        .sic0_irq_number = 28,
        .sic1_fiq_number = 31,
        .sic1_irq_number = 30,
        .dec_sic_fiq_number = 27,
        .dec_sic_irq_number = 26,
    };
    return hand_out(&controllers, config);
}
