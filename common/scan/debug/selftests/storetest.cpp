/*
 * Tries the scan data store through its own calls, and the string table by itself, and halts
 * through expect() or an assertion when an answer is wrong. scands_test() makes sure that there is
 * room, then goes through single names, refused names, threads that count together and a full
 * store. The tests delete the names they add, so the next one has the room again. The threads
 * share their state through the store: one name holds the count, another tells them to stop.
 */
#include "common/scan/debug/selftests/storetest.h"

#include <string>

#include "common/base/debug/assert.h"
#include "common/base/threads/posix_ostools.h"
#include "common/scan/support/scands.h"
#include "common/scan/support/scanlog.h"
#include "common/scan/support/scos.h"
#include "common/scan/support/strtable.h"

namespace {

void expect(SCANERR scerr, SCANERR expected = SCANERR_NONE)
{
    DBG_ASSERT_TEXT_VALUE("scerr==expected", scerr == expected, scerr);
}

void expect_value(const char *name, std::int32_t expected)
{
    std::int32_t num32 = 0;
    expect(scands_get(name, num32));
    DBG_ASSERT_TEXT_VALUE("num32==expected", num32 == expected, num32);
}

void test_name(const char *name)
{
    std::int32_t num32 = 0;
    scands_delete(name);  // somebody may have tried it by hand
    expect(scands_get(name, num32), SCANERR_NO_ENTRY);
    expect(scands_get_or_default(name, num32, 99));
    DBG_ASSERT_VALUE(num32 == 99, num32);
    for (std::int32_t value : {8675309, 42}) {
        expect(scands_set(name, value));
        expect_value(name, value);
    }
    expect(scands_delete(name));
    expect(scands_delete(name), SCANERR_NO_ENTRY);
}

// Each name has to be refused as invalid, not looked up and reported as SCANERR_NO_ENTRY. The long
// one has 1 + 68 = 69 characters.
void test_bad_names()
{
    const std::string long_name = 'f' + std::string(68, 'o');
    std::int32_t num32;
    for (const char *name :
         {long_name.c_str(), "~foo?", "I do not exist", "0bad_name", "", (const char *)nullptr})
        expect(scands_get(name, num32), SCANERR_INVALID_PARAM);
}

std::string key_name(int number)
{
    return "key" + std::to_string(number);
}

// Fills the store, or the place for its names, and empties it again.
void test_overload()
{
    // Both the number of entries and the next key: if key3 is refused, it is 3, and the second
    // loop deletes key2, key1 and key0.
    int added = 0;
    while (scands_set(key_name(added).c_str(), added) == SCANERR_NONE)
        ++added;
    scanlog_print1("%s scands full at %d\n", __func__, added);
    while (added > 0) {
        --added;
        expect(scands_delete(key_name(added).c_str()));
    }
}

// --- threads that count together

constexpr int num_threads = 10;
constexpr int thread_priority = 1;

// Get and set are separate calls, so two threads may store the same count. test_multithreading()
// waits for a threshold, not for an exact total.
void *scands_test_thread(void *)
{
    std::int32_t quit = 0;
    while (quit == 0) {
        std::int32_t count = 0;
        expect(scands_get("shared_key", count));
        expect(scands_set("shared_key", count + 1));
        tx_thread_relinquish();
        expect(scands_get("quit_flag", quit));
    }
    return nullptr;
}

void test_multithreading()
{
    expect(scands_set("quit_flag", 0));
    expect(scands_set("shared_key", 1));
    px_thread *threads[num_threads];
    for (px_thread *&thread : threads)
        posix_create_thread(&thread, scands_test_thread, nullptr, "scands test",
                            posix_usual_stack_size, thread_priority);
    scanlog_print1("%s started %d threads\n", __func__, num_threads);
    std::int32_t count = 0;
    while (count <= 1000) {
        scos_sleep_ms(10);
        expect(scands_get("shared_key", count));
    }
    expect(scands_set("quit_flag", 1));
    // The workers read both names until they end, so an earlier delete would make their expect()
    // halt.
    for (px_thread *thread : threads) {
        int retcode = px_thread_join(thread, nullptr);
        DBG_ASSERT_VALUE(retcode == 0, retcode);
    }
    expect(scands_delete("shared_key"));
    expect(scands_delete("quit_flag"));
}

}  // namespace

SCANERR scands_test()
{
    scanlog_print2("%s\n", __func__);
    // Somebody may have filled the store by hand.
    for (const char *name : {"foo", "shared_key", "quit_flag"}) {
        // An error here, before the tests, lets the caller go on; a refused set inside them would
        // halt.
        if (SCANERR scerr = scands_set(name, 0); scerr != SCANERR_NONE)
            return scerr;
    }
    test_name("foo");
    expect(strtable_test());
    test_name("foo7");
    test_bad_names();
    test_multithreading();
    test_overload();
    scands_dump();
    scanlog_print1("%s success!\n", __func__);
    return SCANERR_NONE;
}

SCANERR strtable_test()
{
    static constexpr char text[] = "this is a test";
    constexpr std::uint32_t capacity = 1024, longest_text = 32;
    strtable table, larger;
    expect(strtable_create(table, capacity, longest_text));
    const char *ptr;
    expect(strtable_add(table, "this is a very long string that should fail when we add it", ptr),
           SCANERR_INVALID_PARAM);
    int added = 0;
    while (strtable_add(table, text, ptr) == SCANERR_NONE) {
        DBG_ASSERT_TEXT("str_match( ptr, \"this is a test\", 14 )", std::string_view{ptr} == text);
        ++added;
    }
    // sizeof counts the closing null: each copy takes 15 bytes, so 1024 / 15 = 68 fit and 4 bytes
    // stay free. Equal texts are stored again, not shared.
    DBG_ASSERT_VALUE(added == capacity / sizeof text, added);
    expect(strtable_create(larger, 2 * capacity, longest_text));
    expect(strtable_copy(larger, table));
    expect(strtable_copy(table, larger), SCANERR_OUT_OF_MEMORY);
    strtable_free(larger);
    strtable_free(table);
    return SCANERR_NONE;
}
