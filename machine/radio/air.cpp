#include "machine/radio/air.h"

#include <algorithm>
#include <utility>

#include "machine/radio/frames.h"

namespace machine {
namespace {

constexpr nanoseconds overhead = 100us;     // preamble, gaps and acknowledgement
constexpr unsigned slowest_rate = 10;       // in 100 kbit/s
constexpr std::size_t most_waiting = 4096;  // of each radio
constexpr std::size_t receiver_offset = 4;
constexpr std::size_t receiver_end = 10;  // the shortest frame ends here

mac_address receiver_of(const bytes &mpdu)
{
    mac_address receiver;
    std::copy(mpdu.begin() + receiver_offset, mpdu.begin() + receiver_end, receiver.begin());
    return receiver;
}

bool is_tuned(const radio &who, unsigned channel)
{
    unsigned tuned = who.channel();
    return tuned == channel || tuned == radio::any_channel;
}

}  // namespace

nanoseconds duration_of(const air_frame &frame)
{
    constexpr nanoseconds bit_at_100_kbit = 10us;
    return overhead + frame.mpdu.size() * 8 * bit_at_100_kbit / std::max(frame.rate, slowest_rate);
}

void air::join(radio &joining, int signal)
{
    if (auto known = find(joining); known != members_.end())
        known->signal = signal;
    else
        members_.push_back({&joining, signal, {}});
}

void air::leave(radio &leaving)
{
    members_.remove_if([&](const member &each) { return each.who == &leaving; });
    for (auto &[channel, each] : lanes_) {
        if (each.sender == &leaving) {
            each.sender = nullptr;
            each.passing.sent = {};
        }
    }
}

void air::send(radio &sender, air_frame frame, sent_action sent)
{
    auto own = find(sender);
    unsigned channel = frame.channel;
    if (own == members_.end() || own->queue.size() >= most_waiting || channel < 1 ||
        channel > channel_count || frame.mpdu.size() < receiver_end) {
        if (sent)
            sent(false);
        return;
    }
    own->queue.push_back({std::move(frame), std::move(sent)});
    lane &on = lane_of(channel);
    if (!on.is_busy && load_next(on, channel)) {
        on.is_busy = true;
        on.frame_ends.after(duration_of(on.passing.frame));
    }
}

void air::observe(std::function<void(const air_frame &)> observer)
{
    observers_.push_back(std::move(observer));
}

std::list<air::member>::iterator air::find(const radio &who)
{
    return std::ranges::find(members_, &who, &member::who);
}

air::lane &air::lane_of(unsigned channel)
{
    return lanes_.try_emplace(channel, [this, channel] { finish(channel); }).first->second;
}

bool air::is_lost()
{
    return static_cast<double>(dice_()) < loss * static_cast<double>(dice_.max());
}

// Radios take turns, so that one with much to send doesn't shut the others out.
bool air::load_next(lane &on, unsigned channel)
{
    for (auto each = members_.begin(); each != members_.end(); ++each) {
        auto next = std::ranges::find(each->queue, channel,
                                      [](const waiting &queued) { return queued.frame.channel; });
        if (next == each->queue.end())
            continue;
        on.passing = std::move(*next);
        on.sender = each->who;
        on.passing.frame.signal = each->signal;
        each->queue.erase(next);
        members_.splice(members_.end(), members_, each);
        return true;
    }
    return false;
}

bool air::load_repetition(lane &on, bool acknowledged)
{
    if (acknowledged || !on.sender || on.passing.repetitions >= most_repetitions)
        return false;
    ++on.passing.repetitions;
    on.passing.frame.mpdu[1] |= flag_retry;
    return true;
}

// The channel counts as busy until the end, so that answers to this frame wait for their turn.
void air::finish(unsigned channel)
{
    lane &on = lane_of(channel);
    bool acknowledged = pass(on.passing, on.sender);
    if (!load_repetition(on, acknowledged)) {
        if (sent_action sent = std::exchange(on.passing.sent, {}))
            sent(acknowledged);
        on.is_busy = load_next(on, channel);
    }
    if (on.is_busy)
        on.frame_ends.again(duration_of(on.passing.frame));
}

// Returns whether the sender gets an acknowledgement, or needs none.
bool air::pass(const waiting &passing, const radio *sender)
{
    air_frame frame = passing.frame;
    if (intercept && !intercept(frame))
        return true;
    for (const auto &observer : observers_)
        observer(frame);
    if (frame.mpdu.size() < receiver_end)
        return true;
    mac_address receiver = receiver_of(frame.mpdu);
    if (is_lost())
        return is_group(receiver);

    std::vector<radio *> listeners;
    for (const member &each : members_) {
        if (each.who != sender && is_tuned(*each.who, frame.channel))
            listeners.push_back(each.who);
    }
    bool acknowledged =
        is_group(receiver) ||
        std::ranges::any_of(listeners, [&](const radio *each) { return each->owns(receiver); });
    for (radio *each : listeners) {
        if (find(*each) != members_.end())  // what another one heard may have made it leave
            each->hear(frame);
    }
    return acknowledged;
}

}  // namespace machine
