// Whatever the administrator's browser sends to the pages of scans, addresses and e-mail, it gets
// an answer, and memory doesn't grow.
//
// An input is: path (one byte, see `paths`) | query | line end | form. Without a form the page is
// fetched.
#include <algorithm>
#include <cstdlib>

#include "common/base/memory/memory.h"
#include "common/network/http/client_fixture.h"
#include "common/network/http/http_login.h"
#include "testing/fuzzed_printer.h"

namespace {

constexpr const char *paths[] = {
    "/scan.html",     "/addresses.html", "/addresses/contact", "/addresses/group",
    "/addresses/ftp", "/email.html",     "/email/test",        "/settings.xml",
};
constexpr std::uint32_t memory_slack = 512 * 1024;

std::uint32_t free_at_start;

http_answer send_over(test_client &client, const std::string &target, const std::string &form)
{
    static const std::string fields =
        basic_login("admin:secret") + "Content-Type: application/x-www-form-urlencoded\r\n";
    return form.empty() ? client.get(target) : client.post(target, form, fields);
}

// Keeps the connection until the server ends it.
http_answer send(const std::string &target, const std::string &form)
{
    static test_client *client = nullptr;
    if (client) {
        http_answer answer = send_over(*client, target, form);
        if (answer.status != 0)
            return answer;
        delete client;
    }
    client = new test_client{https_port};
    return send_over(*client, target, form);
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int *, char ***)
{
    start_fuzzed_printer();
    http_set_password("secret", 6);
    send("/email.html", {});
    free_at_start = mem_get_free_size();
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    constexpr int not_for_the_corpus = -1;
    if (size == 0)
        return not_for_the_corpus;
    std::string_view form{reinterpret_cast<const char *>(data), size};
    const std::string path = paths[form[0] % std::size(paths)];
    form.remove_prefix(1);
    const std::string query{str_take_until(form, "\n")};
    const bool is_target = std::ranges::all_of(query, [](char ch) { return ch > ' ' && ch < 127; });
    if (!is_target || form.find("OID_HTTP_ADMIN_PASSWORD") != form.npos)
        return not_for_the_corpus;

    const http_answer answer = send(path + '?' + query, std::string{form});
    if (answer.status < 200 || answer.status >= 500)
        std::abort();
    tx_thread_sleep(1);
    if (mem_get_free_size() + memory_slack < free_at_start)
        std::abort();
    return 0;
}
