// output_bin.h: where printed sheets go.
#pragma once

#include <functional>
#include <memory>

#include "machine/engine/sheet.h"

namespace machine {

class output_bin {
public:
    virtual ~output_bin() = default;

    // The sheet has left the fuser and won't change any more. It may still jam, and then the next
    // call names another one. The bin calls `when_ready` on the core's host thread, at once or
    // later; the sheet doesn't leave the printer before that.
    virtual void prepare(std::shared_ptr<const sheet> next, std::function<void()> when_ready) = 0;
    // The prepared sheet leaves the printer. Returns false when the bin can't take it.
    virtual bool take() = 0;
};

}  // namespace machine
