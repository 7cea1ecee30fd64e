// air.h: the air around the printer, which carries 802.11 frames between everything with an
// antenna.
//
// A frame that is sent waits until its channel is free, takes its time on it, and is then heard by
// every radio there. Acknowledgements are no frames: the air says to the sender whether there was
// one, and repeats what wasn't acknowledged. All of this runs on the core's host thread.
#pragma once

#include <list>
#include <map>
#include <random>

#include "machine/core/clock.h"
#include "machine/network/packets.h"

namespace machine {

constexpr nanoseconds time_unit = 1024us;  // in which beacon intervals are counted

struct air_frame {
    bytes mpdu;         // the whole 802.11 frame, header to body, without its checksum (FCS)
    unsigned channel;   // 1 to 14
    unsigned rate = 0;  // in 100 kbit/s: 10, 20, 55, 110, 60 ... 540, or 65 ... 650. 0 counts as 10
    int signal = 0;     // dBm as the receiver hears it; the air sets it
};

// How long a frame keeps its channel busy, with its acknowledgement.
nanoseconds duration_of(const air_frame &frame);

// Whoever has an antenna: a module's model, an access point, a far end.
class radio {
public:
    static constexpr unsigned deaf = 0;
    static constexpr unsigned any_channel = 0xFFFF;
    static constexpr int usual_signal = -45;  // in dBm, as the others hear it

    virtual ~radio() = default;

    // 1 to 14, or `deaf` or `any_channel`. It may change at any time.
    virtual unsigned channel() const = 0;
    // Whether it acknowledges frames to this address. It may own several.
    virtual bool owns(const mac_address &address) const = 0;
    // Every frame on its channel but its own, also unicasts to others.
    virtual void hear(const air_frame &heard) = 0;
};

class air {
public:
    using sent_action = std::function<void(bool acknowledged)>;

    static constexpr unsigned channel_count = 14;
    static constexpr unsigned most_repetitions = 7;

    air() = default;
    air(const air &) = delete;
    air &operator=(const air &) = delete;

    // `signal` is how loud the others hear this radio, in dBm. A radio that has joined already only
    // gets the new signal.
    void join(radio &joining, int signal = radio::usual_signal);
    // What the radio still wanted to send is dropped, and its `sent` actions aren't called. Every
    // radio leaves before it is destroyed.
    void leave(radio &leaving);

    // `sent` is called when the frame and its acknowledgement have passed, or when it was repeated
    // in vain. Group frames count as acknowledged. `sent(false)` comes at once when the radio
    // hasn't joined or thousands of its frames wait, for a frame without a receiver, and for one on
    // a channel that doesn't exist.
    void send(radio &sender, air_frame frame, sent_action sent = {});

    // `observer` sees every frame as it passes, each repetition too, whether it is lost or not.
    void observe(std::function<void(const air_frame &)> observer);

    // For tests. `intercept` may change a frame. If it returns false, nobody hears the frame, but
    // the sender takes it for acknowledged. Any radio may send it later, and more than once.
    std::function<bool(air_frame &)> intercept;
    double loss = 0;  // the share of the frames that get lost

private:
    struct waiting {
        air_frame frame;
        sent_action sent;
        unsigned repetitions = 0;
    };
    struct member {
        radio *who;
        int signal;
        std::list<waiting> queue;
    };
    // A channel, with the frame that is on it.
    struct lane {
        explicit lane(std::function<void()> end) : frame_ends{std::move(end)} {}
        bool is_busy = false;
        waiting passing;
        radio *sender = nullptr;  // null when it has left meanwhile
        event frame_ends;
    };

    std::list<member>::iterator find(const radio &who);
    bool is_lost();
    lane &lane_of(unsigned channel);
    // Returns false when nothing waits for this channel.
    bool load_next(lane &on, unsigned channel);
    // Returns false when the frame isn't to be repeated.
    bool load_repetition(lane &on, bool acknowledged);
    void finish(unsigned channel);
    bool pass(const waiting &passing, const radio *sender);

    std::list<member> members_;  // whoever sent last stands last
    std::map<unsigned, lane> lanes_;
    std::vector<std::function<void(const air_frame &)>> observers_;
    std::minstd_rand dice_;
};

}  // namespace machine
