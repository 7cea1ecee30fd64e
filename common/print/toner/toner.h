// toner.h: the toner interface as the engine sees it. Its thread does all transfers to the
// cartridge's chip, so that none of these calls waits for the bus.
#pragma once

#include <cstdint>

#include "common/pages/media/media.h"
#include "common/print/toner/cartridge_chip.h"

// The cartridge was taken out or put in, or the engine has just started. May be called in
// interrupt context.
void toner_cartridge_changed();
// A sheet has been printed.
void toner_add_sheet(media_size_t size, std::uint32_t black_dots);

// All zeros without a genuine cartridge.
cartridge_record toner_get_cartridge();

// Signs with the stored key, as the maker of cartridges for this printer does.
cartridge_digest toner_sign_cartridge(byte_span identity);

// Starts the thread, and registers the consumable OIDs and the command "toner".
void toner_interface_init();
