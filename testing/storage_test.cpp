// What flash and EEPROM keep when the board is off, as the firmware sees it.
#include <cstring>
#include <sys/mman.h>

#include "common/devices/bootspi/bootspi.h"
#include "common/devices/eeprom/eeprom.h"
#include "testing/power_fixture.h"
#include "testing/settings_store.h"

namespace {

struct memories {
    memories()
    {
        start_memory_drivers();
        eeprom_open(MEM_I2C, &eeprom);
        bspi_open(MEM_SPI0, &flash);
    }

    std::string read_eeprom()
    {
        char text[4];
        eeprom_read(eeprom, text, 0, sizeof text);
        return {text, sizeof text};
    }
    std::string read_flash()
    {
        char text[4];
        bspi_read(flash, text, 0, sizeof text);
        return {text, sizeof text};
    }

    eeprom_handle_t *eeprom = nullptr;
    bspi_handle_t *flash = nullptr;
};

// Texts that boards have found, each in a process of its own.
struct sightings {
    unsigned count;
    char texts[64][4];
};

sightings *make_sightings()
{
    return static_cast<sightings *>(mmap(nullptr, sizeof(sightings), PROT_READ | PROT_WRITE,
                                         MAP_SHARED | MAP_ANONYMOUS, -1, 0));
}

std::vector<std::string> list(const sightings &seen)
{
    std::vector<std::string> texts;
    for (unsigned i = 0; i < seen.count; ++i)
        texts.emplace_back(seen.texts[i], 4);
    return texts;
}

}  // namespace

class Storage : public power_test {};

TEST_F(Storage, outlives_the_power)
{
    run([](test_board &) {
        memories chips;
        eeprom_write(chips.eeprom, "kept", 0, 4);
        bspi_write(chips.flash, "too.", 0, 4);
    });
    run([](test_board &) {
        memories chips;
        EXPECT_EQ(chips.read_eeprom(), "kept");
        EXPECT_EQ(chips.read_flash(), "too.");
    });
}

TEST_F(Storage, is_left_in_every_state_by_power_failures)
{
    static constexpr std::uint32_t eeprom_place = 12;  // in the later half of a page
    static constexpr std::uint32_t flash_place = 126;  // across the middle of a page
    run([](test_board &) {
        memories chips;
        eeprom_write(chips.eeprom, "old.", eeprom_place, 4);
    });
    static sightings *seen = make_sightings();
    run_with_failures(
        [](test_board &) {
            memories chips;
            eeprom_write(chips.eeprom, "new!", eeprom_place, 4);
            bspi_write(chips.flash, "page", flash_place, 4);
            bspi_erase_sector(chips.flash, 0);
        },
        [](test_board &) {
            memories chips;
            // Notes the EEPROM's text, or the flash's once the EEPROM has the new one.
            char text[4];
            eeprom_read(chips.eeprom, text, eeprom_place, sizeof text);
            if (std::memcmp(text, "new!", sizeof text) == 0)
                bspi_read(chips.flash, text, flash_place, sizeof text);
            std::memcpy(seen->texts[seen->count++], text, sizeof text);
        });
    // Each change is seen with only its first half done, only its second half, and whole. Once the
    // EEPROM has its new text, the flash's stands here, which is still erased.
    const std::string erased = "\xFF\xFF\xFF\xFF";
    EXPECT_THAT(list(*seen),
                testing::ElementsAre("old.",                              // before all
                                     "old.", erased, erased,              // EEPROM write
                                     "pa\xFF\xFF", "\xFF\xFFge", "page",  // flash write
                                     erased, "page", erased));            // flash erase
}
