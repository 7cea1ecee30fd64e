// http_scan_query_fuzz.cpp: whatever a browser asks to be scanned is refused, or gives settings
// that the scanner can follow. No memory is lost.
#include <cstdlib>

#include "common/base/memory/memory.h"
#include "common/network/http/syntax.h"
#include "common/scan/settings/scanvar.h"
#include "common/scan/to_browser/http_scan_query.h"
#include "testing/fuzzed_printer.h"

extern "C" int LLVMFuzzerInitialize(int *, char ***)
{
    start_fuzzed_printer();
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    auto query = http_decode_form({reinterpret_cast<const char *>(data), size});
    if (!query)
        return -1;
    const std::uint32_t free_before = mem_get_free_size();
    scanvar *settings = nullptr;
    const http_status_t status = http_scan_read_query(*query, settings);
    if ((status == http_ok) != (settings != nullptr) || (settings && !scanvar_is_fit(settings)))
        std::abort();
    if (settings)
        scanvar_delete(settings);
    if (mem_get_free_size() != free_before)
        std::abort();
    return 0;
}
