// libcurl_calls.cpp: libcurl's functions, which load the library when one of them is first called.
//
// It needs 25 other libraries. Linked as usual, they would take half of the time in which the
// program is loaded, and so of each order with --do. A function that the linker misses is added
// here.
#include <cstdarg>
#include <dlfcn.h>
#include <optional>
#include <type_traits>

#include <curl/curl.h>

#include "common/base/debug/assert.h"
#include "kits/kernel/outside.h"
#include "ports/openssl/openssl_port.h"

#define CALL(function, ...) call(function, #function __VA_OPT__(, ) __VA_ARGS__)

namespace {

void *load()
{
    void *library = dlopen("libcurl.so.4", RTLD_NOW);
    auto init = library ? dlsym(library, "curl_global_init") : nullptr;
    bool is_ready =
        init && reinterpret_cast<decltype(&curl_global_init)>(init)(CURL_GLOBAL_ALL) == CURLE_OK;
    return is_ready ? library : nullptr;
}

void *library()
{
    // Keeps a null, too: later callers may be within an outside call, and can't make another.
    static std::optional<void *> loaded;
    if (!loaded) {
        openssl_port_init();
        void *found;
        outside_call([&] {
            static void *const once = load();  // two threads may come here
            found = once;
        });
        loaded = found;
    }
    return *loaded;
}

// Where the library isn't installed, everything fails.
template <typename function, typename... arguments>
auto call(function &, const char *name, arguments... values)
{
    using result = std::invoke_result_t<function &, arguments...>;
    if (library()) {
        auto *found = reinterpret_cast<function *>(dlsym(library(), name));
        DBG_ASSERT(found);
        return found(values...);
    }
    if constexpr (std::is_pointer_v<result>)
        return result{};
    else
        return result(CURLE_FAILED_INIT);
}

}  // namespace

CURL *curl_easy_init()
{
    return CALL(curl_easy_init);
}

// clang warns that the last named argument changes its type. These enums are as wide as an int.
#pragma GCC diagnostic ignored "-Wvarargs"

// All options are integers of 64 bits or pointers, which are passed alike.
CURLcode curl_easy_setopt(CURL *transfer, CURLoption option, ...)
{
    std::va_list values;
    va_start(values, option);
    void *value = va_arg(values, void *);
    va_end(values);
    return CALL(curl_easy_setopt, transfer, option, value);
}

CURLcode curl_easy_getinfo(CURL *transfer, CURLINFO info, ...)
{
    std::va_list values;
    va_start(values, info);
    void *value = va_arg(values, void *);
    va_end(values);
    return CALL(curl_easy_getinfo, transfer, info, value);
}

CURLcode curl_easy_perform(CURL *transfer)
{
    return CALL(curl_easy_perform, transfer);
}

void curl_easy_cleanup(CURL *transfer)
{
    CALL(curl_easy_cleanup, transfer);
}

const char *curl_easy_strerror(CURLcode code)
{
    return library() ? CALL(curl_easy_strerror, code) : "libcurl.so.4 isn't installed";
}

curl_slist *curl_slist_append(curl_slist *list, const char *text)
{
    return CALL(curl_slist_append, list, text);
}

void curl_slist_free_all(curl_slist *list)
{
    CALL(curl_slist_free_all, list);
}

CURLU *curl_url()
{
    return CALL(curl_url);
}

CURLUcode curl_url_set(CURLU *url, CURLUPart part, const char *text, unsigned flags)
{
    return CALL(curl_url_set, url, part, text, flags);
}

// The library's version decides whether curl_url_get() takes a `CURLU *` or a `const CURLU *`. So
// the definition below takes the type from the declaration in its header.
template <typename url, typename... others>
url first_argument(CURLUcode (*)(url, others...));

CURLUcode curl_url_get(decltype(first_argument(curl_url_get)) url, CURLUPart part, char **text,
                       unsigned flags)
{
    return CALL(curl_url_get, url, part, text, flags);
}

void curl_url_cleanup(CURLU *url)
{
    CALL(curl_url_cleanup, url);
}

void curl_free(void *memory)
{
    CALL(curl_free, memory);
}
