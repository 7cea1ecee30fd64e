#include "common/base/observer/observer.h"

#include "common/base/memory/mlimiter.h"
#include "testing/board_fixture.h"

namespace {

constexpr std::uint32_t TRAY_ID = 0x54524159;  // "TRAY"

struct tray_subject : Subject_t {
    int sheets = 0;
};

int tray_get_sheets(const Subject_t *s)
{
    VALIDATE_OBJECT_KEY(s, Subject_t, subject_observer_oid_key, TRAY_ID);
    return static_cast<const tray_subject *>(s)->sheets;
}

// A digit for the observer and a letter for the number of sheets that it saw: 'a' for 0, 'b' for 1.
std::string heard;
Observer_t *first, *second, *third;

void note(Observer_t *observer, Subject_t *subject)
{
    heard += observer == first ? '1' : observer == second ? '2' : '3';
    heard += static_cast<char>('a' + tray_get_sheets(subject));
}

}  // namespace

class Observers : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        subject_init(&tray, TRAY_ID);
        for (Observer_t **observer : {&first, &second, &third}) {
            *observer = observer_create(TRAY_ID, note);
            subject_attach(&tray, *observer);
        }
    }

    std::string notify()
    {
        heard.clear();
        subject_notify(&tray);
        return heard;
    }

    tray_subject tray;
};

TEST_F(Observers, hear_of_changes_in_the_order_they_came)
{
    EXPECT_EQ(notify(), "1a2a3a");
    tray.sheets = 1;
    EXPECT_EQ(subject_detach(&tray, second), 1);
    EXPECT_EQ(subject_detach(&tray, second), 0);
    EXPECT_EQ(subject_detach(&tray, nullptr), 0);
    subject_attach(&tray, nullptr);
    EXPECT_EQ(notify(), "1b3b");
    subject_attach(&tray, second);
    EXPECT_EQ(notify(), "1b3b2b");
}

TEST_F(Observers, can_leave_while_they_are_told)
{
    second->update = [](Observer_t *self, Subject_t *subject) {
        note(self, subject);
        subject_detach(subject, self);
        subject_detach(subject, first);
        self->freeFunc(self);
    };
    EXPECT_EQ(notify(), "1a2a3a");
    EXPECT_EQ(notify(), "3a");
}

TEST_F(Observers, can_come_while_others_are_told)
{
    subject_detach(&tray, third);
    first->update = [](Observer_t *self, Subject_t *subject) {
        note(self, subject);
        subject_attach(subject, third);
        // An observer that attaches again isn't notified of the same change twice.
        subject_detach(subject, self);
        subject_attach(subject, self);
    };
    EXPECT_EQ(notify(), "1a2a3a");
}

TEST_F(Observers, hear_of_the_newest_change_once)
{
    first->update = [](Observer_t *self, Subject_t *subject) {
        note(self, subject);
        auto &changed = *static_cast<tray_subject *>(subject);
        if (changed.sheets++ == 0)
            subject_notify(subject);
    };
    EXPECT_EQ(notify(), "1a1b2c3c");
}

TEST_F(Observers, are_found_copied_and_freed)
{
    EXPECT_EQ(observer_find(&tray.observers, note), first);
    EXPECT_EQ(observer_find(nullptr, note), nullptr);
    Observer_t *copy = first->copyFunc(first);
    EXPECT_EQ(copy->observer_node.nextEntry, nullptr);
    EXPECT_EQ(copy->update, note);
    subject_attach(&tray, copy);
    subject_free_observers(&tray);
    EXPECT_EQ(mlimiter_by_name("syslimiter")->current, 0u);
}

TEST_F(Observers, halt_when_attached_twice_or_given_another_kind_of_subject)
{
    EXPECT_HALT(subject_attach(&tray, first), "(&(o)->observer_node)->nextEntry == 0");
    Subject_t stranger;
    EXPECT_HALT(tray_get_sheets(&stranger),
                "VALIDATE_OBJECT_KEY(s, Subject_t, subject_observer_oid_key, TRAY_ID)");
}
