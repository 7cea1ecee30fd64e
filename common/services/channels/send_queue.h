// send_queue.h: buffers on their way from a parser to the host. The owner serialises all access.
#pragma once

#include <cstdint>

class send_queue {
public:
    send_queue() = default;
    ~send_queue() { clear(); }
    send_queue(const send_queue &) = delete;
    send_queue &operator=(const send_queue &) = delete;

    // Takes over a buffer from mem_malloc(). Without memory it returns false and leaves it alone.
    bool push(void *buffer, std::uint32_t length);
    // The oldest buffer, which the caller frees, or null.
    void *pop(std::uint32_t *length);
    void clear();

    bool empty() const { return !first_; }
    std::uint32_t bytes() const { return bytes_; }

private:
    struct node;

    node *first_ = nullptr;
    node *last_ = nullptr;
    std::uint32_t bytes_ = 0;
};
