// raw_frame_queue.h: a ring of frames that somebody else has allocated. It has no lock.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

struct raw_frame {
    std::uint8_t *data = nullptr;
    int length = 0;
    void *context = nullptr;  // for `release_func`, which may be null
    void (*release_func)(std::uint8_t *data, int length, void *context) = nullptr;

    // Gives the memory back to where it came from.
    void release() const
    {
        if (release_func)
            release_func(data, length, context);
    }
};

class raw_frame_queue {
public:
    static constexpr unsigned capacity = 40;

    bool is_empty() const { return count_ == 0; }
    bool is_full() const { return count_ == capacity; }

    // Returns false when the queue is full.
    bool put(const raw_frame &frame)
    {
        if (is_full())
            return false;
        frames_[(head_ + count_) % capacity] = frame;
        ++count_;
        return true;
    }

    std::optional<raw_frame> peek() const
    {
        return is_empty() ? std::nullopt : std::optional{frames_[head_]};
    }

    std::optional<raw_frame> pop()
    {
        std::optional<raw_frame> oldest = peek();
        if (oldest) {
            head_ = (head_ + 1) % capacity;
            --count_;
        }
        return oldest;
    }

private:
    std::array<raw_frame, capacity> frames_;
    unsigned head_ = 0;
    unsigned count_ = 0;
};
