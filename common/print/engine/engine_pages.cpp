#include "common/print/engine/engine_pages.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/print/engine/engine.h"
#include "common/print/toner/toner.h"

namespace {

class page_list {
public:
    bool is_empty() const { return count_ == 0; }
    engine_page *first() { return is_empty() ? nullptr : &pages_[0]; }
    engine_page *last() { return is_empty() ? nullptr : &pages_[count_ - 1]; }

    void append(const engine_page &page)
    {
        DBG_ASSERT(count_ < std::size(pages_));
        pages_[count_++] = page;
    }
    engine_page take_first()
    {
        DBG_ASSERT(count_ > 0);
        engine_page page = pages_[0];
        std::shift_left(pages_, pages_ + count_, 1);
        --count_;
        return page;
    }

private:
    engine_page pages_[engine_pages_in_flight];
    std::uint32_t count_ = 0;
};

struct {
    page_list waiting, in_path, unprinted;
    PAGE_DATA *asked = nullptr;
    bool is_stalled = false;
} pages;

void answer(engine_answer given)
{
    engine_tell_manager({.msgType = MSG_PAGEPRESTART_RSP, .param2 = given, .param3 = pages.asked});
    pages.asked = nullptr;
}

void give_back(const engine_page &page)
{
    engine_tell_manager(
        {.msgType = MSG_PAGEDELIVERYDONE, .param2 = page.outcome, .param3 = page.data});
}

engine_page as_unprinted(engine_page page)
{
    if (page.outcome == sheet_delivered)
        page.outcome = sheet_not_printed;
    return page;
}

void serve_stall()
{
    if (!pages.is_stalled)
        return;
    if (pages.asked)
        answer(engine_refuses);
    while (!pages.waiting.is_empty())
        pages.unprinted.append(as_unprinted(pages.waiting.take_first()));
    while (pages.in_path.is_empty() && !pages.unprinted.is_empty())
        give_back(pages.unprinted.take_first());
}

}  // namespace

void engine_lists_init()
{
    pages.waiting = pages.in_path = pages.unprinted = {};
}

void engine_tell_manager(const MESSAGE &message)
{
    router_send_msg(PRINTMGRID, &message);
}

void engine_pages_ask(PAGE_DATA *page)
{
    DBG_ASSERT(IS_PAGE_DATA(page) && !pages.asked);
    pages.asked = page;
    serve_stall();
}

void engine_pages_add(PAGE_DATA *page)
{
    DBG_ASSERT(IS_PAGE_DATA(page));
    pages.waiting.append({.data = page});
    serve_stall();
}

void engine_pages_stall()
{
    pages.is_stalled = true;
    serve_stall();
}

void engine_pages_end_stall()
{
    DBG_ASSERT(pages.in_path.is_empty());
    pages.is_stalled = false;
}

const PAGE_DATA *engine_pages_asked()
{
    return pages.asked;
}

void engine_pages_accept()
{
    answer(engine_accepts);
}

engine_page *engine_pages_first_waiting()
{
    return pages.waiting.first();
}

engine_page *engine_pages_last_in_path()
{
    return pages.in_path.last();
}

void engine_pages_note_pick()
{
    pages.in_path.append(pages.waiting.take_first());
}

void engine_pages_note_delivery()
{
    engine_page page = pages.in_path.take_first();
    toner_add_sheet(page.data->media_size, page.black_dots);
    if (page.outcome == sheet_bad_data)
        page.outcome = sheet_cut_off;
    give_back(page);
    serve_stall();
}

void engine_pages_give_up_path()
{
    if (pages.in_path.is_empty())
        return;
    while (!pages.in_path.is_empty())
        give_back(as_unprinted(pages.in_path.take_first()));
    engine_pages_stall();
}
