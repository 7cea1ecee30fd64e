// stored_bytes.h: what a memory chip keeps while the power is off, and what is left of a change
// when the power fails in it.
#pragma once

#include <cstddef>
#include <functional>
#include <span>
#include <string>

namespace machine {

// How far a write or an erase has come. The cells change in no set order, so either half may be the
// first that is done.
enum class change_state { before, first_half, second_half, after };

class stored_bytes {
public:
    enum class keep {
        changes,  // the file has every change at once, even when the program is killed
        nothing,  // the file stays as it is, and changes are gone with the program
    };

    // Takes the bytes from the file. A missing one is made first, as of an erased chip. Without a
    // name the chip is erased, and forgets everything. A file that can't be opened or made, or has
    // another size, ends the program.
    stored_bytes(std::size_t size, const std::string &file = {}, keep what = keep::changes);
    ~stored_bytes();
    stored_bytes(const stored_bytes &) = delete;
    stored_bytes &operator=(const stored_bytes &) = delete;

    std::span<const std::byte> get() const { return bytes_; }

    // Writes, or erases, bytes in one go.
    void change(std::size_t offset, std::span<const std::byte> value);
    // Has `observer` called in each state of each change, with the bytes as a power failure then
    // would leave them.
    void on_change(std::function<void(change_state)> observer) { observer_ = std::move(observer); }

private:
    std::span<std::byte> bytes_;
    std::function<void(change_state)> observer_;
};

constexpr std::byte erased_byte{0xFF};

}  // namespace machine
