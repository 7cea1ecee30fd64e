/*
 * Keeps the registered resources in one list behind a mutex and finds those that fit a request.
 * Both ways to register build a node and share add(), which turns down a path and port already
 * taken. Matching hands out copies, best first, so callers use them after the lock is released;
 * the context pointer in a copy is still the registered one. http_registry_init() has to run
 * first, as it creates the mutex and stores the callback that add() and deregistration call.
 */
#include "common/network/http/registry.h"

#include <algorithm>
#include <tuple>

#include "common/base/debug/assert.h"
#include "kits/kernel/guards.h"

namespace {

struct {
    tx_mutex lock;
    std::vector<http_resource_node> nodes;
    void (*ports_changed)() = nullptr;
} registry;

std::optional<std::string> optional_path(const char *path)
{
    return path ? std::optional<std::string>{path} : std::nullopt;
}

auto find_node(const std::optional<std::string> &path, std::uint16_t port)
{
    return std::ranges::find_if(registry.nodes, [&](const http_resource_node &node) {
        return node.path == path && node.port == port;
    });
}

int add(http_resource_node node)
{
    DBG_ASSERT(node.on_event || node.on_data);
    DBG_ASSERT(node.path || node.port != 0);
    mutex_guard guard{registry.lock};
    // Only the same pair is a duplicate: "/a" and "/a*", or "/a" on port 0 and on port 80, can
    // stand side by side.
    if (find_node(node.path, node.port) != registry.nodes.end())
        return -1;
    registry.nodes.push_back(std::move(node));
    // Runs with the lock still held, so other threads wait for the registry until the callback
    // returns.
    registry.ports_changed();
    return 0;
}

bool is_prefix(const http_resource_node &node)
{
    return !node.path || node.path->ends_with('*');
}

// The path without its "*".
std::string_view stem(const http_resource_node &node)
{
    if (!node.path)
        return {};
    std::string_view path = *node.path;
    if (path.ends_with('*'))
        path.remove_suffix(1);
    return path;
}

bool matches(const http_resource_node &node, const std::string &path, std::uint16_t port)
{
    if (node.port != 0 && port != 0 && node.port != port)
        return false;
    // "/a*" takes "/a" and "/a/b", but "/ab" too. Without the "*" the whole path must be equal.
    return is_prefix(node) ? path.starts_with(stem(node)) : path == stem(node);
}

// The last term is for USB, which matches every port and has no TLS.
auto rank(const http_resource_node &node)
{
    // Compared from left to right, the greater first. For "/a/b" that gives "/a/b", "/a/b*",
    // "/a*", then a node without a path.
    return std::tuple{stem(node).size(), !is_prefix(node), node.port != 0, node.port != https_port};
}

}  // namespace

int http_resource_register(const char *path, std::uint16_t port, http_request_filter filter,
                           http_event_callback callback, void *context)
{
    return add({.path = optional_path(path),
                .port = port,
                .filter = filter,
                .on_event = callback,
                .context = context});
}

int http_register_resource(const char *path, std::uint16_t port, http_data_callback callback,
                           http_access access)
{
    return add({.path = optional_path(path), .port = port, .on_data = callback, .access = access});
}

int http_resource_deregister(const char *path, std::uint16_t port)
{
    mutex_guard guard{registry.lock};
    auto node = find_node(optional_path(path), port);
    if (node == registry.nodes.end())
        return -1;
    registry.nodes.erase(node);
    registry.ports_changed();
    return 0;
}

// Wants the path as it was registered, "*" included. Null means no such node, or one whose context
// is null.
void *http_resource_lookup(const char *path, std::uint16_t port)
{
    mutex_guard guard{registry.lock};
    auto node = find_node(optional_path(path), port);
    return node == registry.nodes.end() ? nullptr : node->context;
}

std::vector<http_resource_node> http_registry_match(const std::string &path, std::uint16_t port)
{
    mutex_guard guard{registry.lock};
    std::vector<http_resource_node> found;
    for (const http_resource_node &node : registry.nodes) {
        if (matches(node, path, port))
            found.push_back(node);
    }
    // Stable, so nodes of equal rank stay in the order of their registration.
    std::ranges::stable_sort(found, std::greater{}, rank);
    return found;
}

std::set<std::uint16_t> http_registry_ports()
{
    mutex_guard guard{registry.lock};
    std::set<std::uint16_t> ports = {http_port, https_port, http_ipp_port};
    for (const http_resource_node &node : registry.nodes) {
        if (node.port != 0)
            ports.insert(node.port);
    }
    return ports;
}

void http_registry_init(void (*ports_changed)())
{
    tx_mutex_create(registry.lock, "http_resource_mutex", true);
    registry.ports_changed = ports_changed;
}
