#include "common/network/wifi/w5j2/data/reorder_window.h"

#include <algorithm>

bool wlan_reorder_window::is_empty() const
{
    return std::ranges::none_of(slots_, &slot::is_taken);
}

bool wlan_reorder_window::put(std::uint16_t sequence, dlan_buffer &frame, frames &due)
{
    slot *free = move_to_slot(sequence, due);
    if (!free)
        return false;
    *free = {std::move(frame), true};
    release_first(due);
    return true;
}

void wlan_reorder_window::skip(std::uint16_t sequence, frames &due)
{
    if (slot *free = move_to_slot(sequence, due))
        free->is_taken = true;
    release_first(due);
}

wlan_reorder_window::slot *wlan_reorder_window::move_to_slot(std::uint16_t sequence, frames &due)
{
    if (wlan_sequence_distance(start_, sequence) > wlan_half_of_sequence)
        return nullptr;
    if (wlan_sequence_distance(start_, sequence) >= slots_.size())
        move_to((sequence - slots_.size() + 1) & wlan_sequence_mask, due);
    slot &found = slots_[wlan_sequence_distance(start_, sequence)];
    return found.is_taken ? nullptr : &found;
}

void wlan_reorder_window::move_to(std::uint16_t sequence, frames &due)
{
    unsigned distance = wlan_sequence_distance(start_, sequence);
    if (distance <= wlan_half_of_sequence)
        advance(distance, due);
    release_first(due);
}

void wlan_reorder_window::give_up_missing(frames &due)
{
    std::size_t count = slots_.size();
    while (count > 0 && !slots_[count - 1].is_taken)
        --count;
    advance(count, due);
}

void wlan_reorder_window::release_first(frames &due)
{
    std::size_t count = 0;
    while (count < slots_.size() && slots_[count].is_taken)
        ++count;
    advance(count, due);
}

void wlan_reorder_window::advance(std::size_t count, frames &due)
{
    start_ = (start_ + count) & wlan_sequence_mask;
    for (count = std::min(count, slots_.size()); count > 0; --count) {
        if (slots_.front().frame)
            due.push_back(std::move(slots_.front().frame));
        slots_.pop_front();
        slots_.emplace_back();
    }
}
