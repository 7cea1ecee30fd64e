// queues.cpp: message queues by name.
#include <algorithm>
#include <cstring>
#include <list>
#include <memory>
#include <string>
#include <vector>

#include "kits/posix/internal.h"

// Between two kernel calls nothing else runs, so the messages need no lock of their own, and a
// message may come from an interrupt handler.
struct px_queue {
    struct message {
        unsigned priority;
        std::uint32_t size;
        std::byte bytes[px_longest_message];
    };

    std::string name;
    std::uint32_t message_size = 0;
    std::vector<message> messages;  // the next one to be received stands last
    tx_semaphore room;              // counts the free places
    tx_semaphore waiting;           // counts the messages
};

namespace {

std::list<std::unique_ptr<px_queue>> queues;

px_queue *find_queue(const char *name)
{
    for (auto &queue : queues) {
        if (queue->name == name)
            return queue.get();
    }
    return nullptr;
}

int wait_result(tx_status status)
{
    if (status == TX_SUCCESS)
        return 0;
    return status == TX_NO_INSTANCE ? PX_ETIMEDOUT : PX_EAGAIN;
}

}  // namespace

int px_queue_create(px_queue **queue, const char *name, std::uint32_t messages,
                    std::uint32_t message_size)
{
    if (messages == 0 || messages > px_most_messages || message_size > px_longest_message)
        return px_result(PX_EINVAL);
    if (find_queue(name))
        return px_result(PX_EEXIST);
    px_queue &made = *queues.emplace_back(std::make_unique<px_queue>());
    made.name = name;
    made.message_size = message_size;
    made.messages.reserve(messages);
    tx_semaphore_create(made.room, "message queue room", messages);
    tx_semaphore_create(made.waiting, "message queue", 0);
    *queue = &made;
    return 0;
}

int px_queue_open(px_queue **queue, const char *name)
{
    *queue = find_queue(name);
    return px_result(*queue ? 0 : PX_ENOENT);
}

int px_queue_unlink(const char *name)
{
    px_queue *queue = find_queue(name);
    if (!queue)
        return px_result(PX_ENOENT);
    queue->name.clear();
    return 0;
}

int px_queue_send(px_queue *queue, const void *message, std::uint32_t size, unsigned priority,
                  const px_time *deadline)
{
    if (size > queue->message_size)
        return px_result(PX_EMSGSIZE);
    if (tx_status status = tx_semaphore_get(queue->room, px_ticks_until(deadline)))
        return px_result(wait_result(status));
    px_queue::message entry{.priority = priority, .size = size, .bytes = {}};
    std::memcpy(entry.bytes, message, size);
    auto goes_first = [&](const px_queue::message &other) { return other.priority >= priority; };
    auto place = std::find_if(queue->messages.begin(), queue->messages.end(), goes_first);
    queue->messages.insert(place, entry);
    tx_semaphore_put(queue->waiting);
    return 0;
}

int px_queue_receive(px_queue *queue, void *buffer, std::uint32_t size, std::uint32_t *received,
                     const px_time *deadline)
{
    if (size < queue->message_size)
        return px_result(PX_EMSGSIZE);
    if (tx_status status = tx_semaphore_get(queue->waiting, px_ticks_until(deadline)))
        return px_result(wait_result(status));
    const px_queue::message &next = queue->messages.back();
    std::memcpy(buffer, next.bytes, next.size);
    if (received)
        *received = next.size;
    queue->messages.pop_back();
    tx_semaphore_put(queue->room);
    return 0;
}

std::uint32_t px_queue_count(const px_queue *queue)
{
    return static_cast<std::uint32_t>(queue->messages.size());
}
