// report_queue.h: callbacks that wait for an interface's receive thread.
#pragma once

#include <deque>
#include <functional>

namespace tcpip {

class report_queue {
public:
    // `source` only identifies the reports for cancel().
    void post(const void *source, std::function<void()> callback)
    {
        reports_.push_back({source, std::move(callback)});
    }

    void cancel(const void *source)
    {
        std::erase_if(reports_, [&](const report &waiting) { return waiting.source == source; });
    }

    bool empty() const { return reports_.empty(); }

    // The callbacks may post and cancel.
    void run()
    {
        while (!reports_.empty()) {
            std::function<void()> callback = std::move(reports_.front().callback);
            reports_.pop_front();
            callback();
        }
    }

private:
    struct report {
        const void *source;
        std::function<void()> callback;
    };
    std::deque<report> reports_;
};

}  // namespace tcpip
