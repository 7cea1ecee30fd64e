/*
 * Hands the port's frames to the far end within the call, but queues those for the port until it
 * calls take().
 */
#include "machine/network/cable.h"

#include <algorithm>

namespace machine {
namespace {

constexpr std::size_t shortest_frame = 60;
constexpr std::size_t most_waiting = 4096;  // the full TCP windows of 90 connections

}  // namespace

void cable::transmit(frame_view sent)
{
    if (!has_link())
        return;
    // Observers come first, since far_end_ may deliver an answer before it returns.
    show(sent);
    far_end_(sent);
}

frame cable::take()
{
    // Needs a waiting frame; waiting() tells whether there is one.
    frame oldest = std::move(waiting_.front());
    waiting_.pop_front();
    show(oldest);
    return oldest;
}

void cable::connect(frame_handler network)
{
    far_end_ = std::move(network);
    link_changed_();
}

void cable::deliver(frame_view arriving)
{
    if (!has_link() || waiting_.size() >= most_waiting)
        return;
    frame &padded = waiting_.emplace_back(arriving.begin(), arriving.end());
    // Zeros fill a short frame: 42 bytes become 60, while 1514 stay as they are.
    padded.resize(std::max(padded.size(), shortest_frame));
    arrived_();
}

void cable::set_plugged(bool plugged)
{
    if (plugged == plugged_)
        return;
    plugged_ = plugged;
    waiting_.clear();
    link_changed_();
}

void cable::show(frame_view passing) const
{
    for (const frame_handler &observer : observers_)
        observer(passing);
}

}  // namespace machine
