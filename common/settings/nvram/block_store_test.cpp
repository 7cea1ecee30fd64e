#include "common/settings/nvram/block_store.h"

#include <functional>
#include <map>
#include <optional>
#include <random>
#include <vector>

#include "testing/kernel_fixture.h"

namespace {

using bytes = std::vector<std::byte>;

constexpr std::uint32_t page_size = 32;

// A flash that shows what a power failure would leave behind at any moment of a change.
class failing_flash : public nv_memory {
public:
    explicit failing_flash(std::size_t size) : cells(size, nv_erased) {}

    bool read(std::uint32_t address, std::span<std::byte> data) override
    {
        std::copy_n(cells.begin() + address, data.size(), data.begin());
        return true;
    }

    bool write(std::uint32_t address, std::span<const std::byte> data) override
    {
        while (!data.empty()) {
            std::size_t length =
                std::min<std::size_t>(data.size(), page_size - address % page_size);
            bytes value{data.begin(), data.begin() + length};
            for (std::size_t i = 0; i < length; ++i)
                value[i] &= cells[address + i];
            change(address, value);
            address += length;
            data = data.subspan(length);
        }
        return !broken;
    }

    bool erase(std::uint32_t address, std::uint32_t length) override
    {
        ++erases;
        ++erases_at[address];
        change(address, bytes(length, nv_erased));
        return !broken;
    }

    // This is a copy of `from` in the middle of a change, and a store has used it since. Puts back
    // the old contents of the cells that the change had reached: half-written ones may read as
    // written at one start, and as unwritten at the next. Does nothing when the change was
    // complete, or when the store has erased since, and so doesn't depend on those cells any more.
    void lose_unfinished(const failing_flash &from)
    {
        auto place = from.cells.begin() + from.address_;
        bool was_finished = std::equal(from.value_.begin(), from.value_.end(), place);
        if (erases > 0 || was_finished)
            return;
        for (std::size_t i = 0; i < from.old_.size(); ++i) {
            if (place[i] != from.old_[i])
                cells[from.address_ + i] = from.old_[i];
        }
    }

    bytes cells;
    bool broken = false;
    unsigned erases = 0;
    std::map<std::uint32_t, unsigned> erases_at;
    // Gets the cells as a power failure may leave them.
    std::function<void(const bytes &)> on_state;

private:
    void change(std::uint32_t address, const bytes &value)
    {
        if (broken)
            return;
        auto place = cells.begin() + address;
        bytes old{place, place + value.size()};
        address_ = address;
        old_ = old;
        value_ = value;
        if (on_state) {
            on_state(cells);
            std::copy_n(value.begin(), value.size() / 2, place);
            on_state(cells);
            std::copy(old.begin(), old.end(), place);
            std::copy(value.begin() + value.size() / 2, value.end(), place + value.size() / 2);
            on_state(cells);
            // Each bit may or may not have changed.
            for (std::size_t i = 0; i < value.size(); ++i) {
                std::byte changed{static_cast<std::uint8_t>(random_())};
                place[i] = (old[i] & ~changed) | (value[i] & changed);
            }
            on_state(cells);
        }
        std::copy(value.begin(), value.end(), place);
        if (on_state)
            on_state(cells);
    }

    std::minstd_rand random_;

    // The change that is under way.
    std::uint32_t address_ = 0;
    bytes old_, value_;
};

struct stored_block {
    std::uint32_t version;
    bytes body;

    bool operator==(const stored_block &) const = default;
};
// What is stored under a label; nothing when it was deleted.
using content = std::optional<stored_block>;

class BlockStore : public kernel_test {
protected:
    static constexpr std::uint32_t areas = 3;
    static constexpr std::uint32_t area_size = 1024;

    void SetUp() override
    {
        kernel_test::SetUp();
        tx_mutex_create(lock, "lock", true);
    }

    bool open(block_store &store, nv_memory &memory)
    {
        return store.open({"test", &memory, 0, areas * area_size}, areas, page_size);
    }

    static content get(const block_store &store, const std::string &label)
    {
        const nvram_handle_t *block = store.find(label.c_str());
        if (!block || block->record->header.length == 0)
            return {};
        const std::byte *body = block->record->body();
        return {{block->record->header.version, {body, body + block->record->header.length}}};
    }

    static void put(block_store &store, const std::string &label, const content &value)
    {
        store.put(value ? nv_record_make(label.c_str(), value->version, value->body.data(),
                                         value->body.size())
                        : nv_record_make(label.c_str(), 0, nullptr, 0));
    }

    tx_mutex lock;
};

TEST_F(BlockStore, keeps_each_block_whole_wherever_the_power_fails)
{
    failing_flash flash{areas * area_size};
    block_store store{lock};
    std::map<std::string, content> before, after;
    unsigned states = 0;

    // A start after the power failed in this state.
    flash.on_state = [&](const bytes &cells) {
        ++states;
        failing_flash left{0};
        left.cells = cells;
        block_store restarted{lock};
        ASSERT_TRUE(open(restarted, left));
        for (const auto &[label, value] : after) {
            content found = get(restarted, label);
            ASSERT_TRUE(found == value || found == before[label]) << label << ", state " << states;
        }
        put(restarted, "more", {{1, bytes(40)}});
        ASSERT_TRUE(restarted.write_changes());
        left.lose_unfinished(flash);
        block_store again{lock};
        ASSERT_TRUE(open(again, left));
        for (const auto &[label, value] : after)
            ASSERT_EQ(get(again, label), get(restarted, label)) << label << ", state " << states;
        ASSERT_EQ(get(again, "more"), get(restarted, "more"));
    };
    ASSERT_TRUE(open(store, flash));

    std::minstd_rand random;
    for (int step = 0; step < 400 && !HasFatalFailure(); ++step) {
        std::string label = "BLK" + std::to_string(random() % 8);
        content value;
        if (random() % 8 != 0) {
            // Ones look like erased cells, and zeros have no weight in the checksum.
            constexpr std::uint8_t fills[] = {0x00, 0xFF, 0x5A};
            std::uint32_t version = random() % 3;
            value = {{version, bytes(1 + random() % 60, std::byte{fills[random() % 3]})}};
            value->body[0] = static_cast<std::byte>(step);
        }
        after[label] = value;
        put(store, label, value);
        ASSERT_TRUE(store.write_changes());
        before = after;
    }
    EXPECT_GT(flash.erases, 20);
    RecordProperty("states", static_cast<int>(states));
}

// At 100,000 erases of each sector, the 1 MiB of the flash takes a block of 100 bytes some 870
// million times.
TEST_F(BlockStore, wears_the_flash_evenly)
{
    constexpr std::uint32_t size = 1024 * 1024;
    constexpr unsigned changes = 20000;
    failing_flash flash{size};
    block_store store{lock};
    ASSERT_TRUE(store.open({"test", &flash, 0, size}, nv_container_areas, nv_flash_page_size));
    for (unsigned change = 0; change < changes; ++change) {
        put(store, "wear", {{1, bytes(100, static_cast<std::byte>(change))}});
        ASSERT_TRUE(store.write_changes());
    }
    EXPECT_GE(changes / flash.erases, 2000);
    for (auto [address, erases] : flash.erases_at)
        EXPECT_NEAR(erases, flash.erases / double{nv_container_areas}, 1)
            << "the area at " << address;
}

// Some cells read as erased, and the next record just fits there.
TEST_F(BlockStore, brings_nothing_back_that_lies_behind_lost_cells)
{
    failing_flash flash{areas * area_size};
    block_store store{lock};
    ASSERT_TRUE(open(store, flash));
    const stored_block found{1, bytes(4)}, behind{2, bytes(4)};
    for (auto &[label, value] : {std::pair{"kept", found}, {"lost", found}, {"kept", behind}}) {
        put(store, label, value);
        ASSERT_TRUE(store.write_changes());
    }
    const std::size_t record = nv_record_size(4);
    std::fill_n(flash.cells.begin() + page_size + record, record, nv_erased);

    block_store restarted{lock};
    ASSERT_TRUE(open(restarted, flash));
    ASSERT_EQ(get(restarted, "kept"), found);
    put(restarted, "more", found);
    ASSERT_TRUE(restarted.write_changes());
    block_store again{lock};
    ASSERT_TRUE(open(again, flash));
    EXPECT_EQ(get(again, "kept"), found);
    EXPECT_EQ(get(again, "more"), found);
}

TEST_F(BlockStore, keeps_changes_until_the_flash_can_be_written)
{
    failing_flash flash{areas * area_size};
    block_store store{lock};
    ASSERT_TRUE(open(store, flash));
    flash.broken = true;
    put(store, "late", {{1, bytes(5)}});
    EXPECT_FALSE(store.write_changes());
    flash.broken = false;
    EXPECT_TRUE(store.write_changes());
    block_store again{lock};
    ASSERT_TRUE(open(again, flash));
    EXPECT_TRUE(get(again, "late"));
}

}  // namespace
