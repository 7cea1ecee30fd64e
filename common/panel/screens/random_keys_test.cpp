// Random keys, at the pace of an impatient person, amid print jobs, jams, missing paper and toner,
// an open cover, sleep and a pulled network cable. Now and then everything is put right, and then
// the copy home must be reached. PANEL_KEYS and PANEL_SEED try more:
//
//     for seed in $(seq 20); do PANEL_KEYS=5000 PANEL_SEED=$seed ./check RandomKeys; done
#include <cstdlib>
#include <random>

#include "common/panel/screens/panel_fixture.h"
#include "common/panel/status/panel_status.h"
#include "common/print/parsers/support/documents_fixture.h"

namespace {

unsigned setting(const char *name, unsigned usual)
{
    const char *wanted = std::getenv(name);
    return wanted ? static_cast<unsigned>(std::atoi(wanted)) : usual;
}

constexpr const char *keys[] = {
    "copy", "id", "bill", "scan", "menu", "back", "stop", "power", "wifi", "wifi long", "start",
};
// More often, since the others leave the menus.
constexpr const char *menu_keys[] = {"up", "down", "down", "down long", "ok", "ok"};
constexpr const char *troubles[] = {
    "open",     "close",      "unload",    "load auto",     "load a4 1",     "load a4 3",
    "jam feed", "jam middle", "jam exit",  "clear",         "cartridge out", "cartridge new",
    "unplug",   "plug",       "load auto", "load letter 2",
};
constexpr const char *remedies[] = {"close", "clear", "cartridge new", "load auto", "plug"};

}  // namespace

class RandomKeys : public panel_test {
protected:
    void SetUp() override
    {
        panel_test::SetUp();
        board.person().signs = {};  // the operator presses, whatever the panel shows
    }

    void receive(const machine::sheet &) override {}  // a sheet takes 4 MB, and nobody looks at it

    unsigned below(unsigned limit) { return static_cast<unsigned>(random_() % limit); }
    bool one_time_in(unsigned times) { return below(times) == 0; }

    template <std::size_t count>
    const char *one_of(const char *const (&choices)[count])
    {
        return choices[below(count)];
    }

    // Some hosts break off in the middle.
    void print()
    {
        std::string pages;
        unsigned count = 1 + below(3);
        for (unsigned i = 0; i < count; ++i)
            pages += urf_small_page();
        std::string document = urf_start(count) + pages;
        if (one_time_in(4))
            document.resize(below(static_cast<unsigned>(document.size())));
        send(document);
    }

    void press_and_disturb()
    {
        order(std::string{"tap "} + (one_time_in(4) ? one_of(keys) : one_of(menu_keys)));
        board.run_for(std::chrono::milliseconds{one_time_in(4) ? below(3000) : 60 + below(300)});
        if (one_time_in(30))
            order(one_of(troubles));
        if (one_time_in(60))
            print();
        if (one_time_in(2000))
            board.run_for(10min);  // it sleeps
    }

    // The keys may have restored the settings, for one.
    bool wants_restart() { return look().find("Pls Restart") != std::string::npos; }

    // The home shows the zoom in percent, unless a notice covers it.
    bool shows_copy_home()
    {
        return ui_mode_get() == ui_mode_copy_home && look().find('%') != std::string::npos;
    }

    // Puts everything right until it stays so: a jam that was ordered may only come now, and the
    // printer may sleep, or ask about paper.
    testing::AssertionResult reach_copy_home()
    {
        bool is_reached = wait_until(
            [this] {
                for (const char *remedy : remedies)
                    order(remedy);
                board.run_for(1s);  // they may wake it
                if (ui_mode_is_pwrsave())
                    order("press power");
                // The first of the two may only end a notice.
                for (const char *key :
                     {"press stop", "press down", "press ok", "press copy", "press copy"})
                    order(key);
                return shows_copy_home() && !panel_has_job();
            },
            10min);
        return testing::AssertionResult{is_reached} << look() << " in mode " << int{ui_mode_get()}
                                                    << ", job " << int{ui_app_status_jobtype_get()};
    }

private:
    std::minstd_rand random_{setting("PANEL_SEED", 7)};
};

TEST_F(RandomKeys, never_lock_the_panel)
{
    constexpr unsigned keys_between_rests = 250;
    const unsigned count = setting("PANEL_KEYS", 1000);
    for (unsigned pressed = 0; pressed < count; pressed += keys_between_rests) {
        for (unsigned i = 0; i < keys_between_rests; ++i)
            press_and_disturb();
        if (wants_restart()) {
            std::printf("%u keys, then a restart was wanted\n", pressed + keys_between_rests);
            return;
        }
        ASSERT_TRUE(reach_copy_home()) << "after " << pressed + keys_between_rests << " keys";
    }
}
