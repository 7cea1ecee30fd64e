/*
 * Gets firmware offers and images over HTTPS from the server in `settings`, which the command
 * "httpc server" shows and changes. For an offer, fetch loads a small JSON file and read_offer
 * turns it into a version, an absolute URL and a digest. For an image, fetch loads what that URL
 * names, and is_offered compares it with the offer. Failures on the way end as a size of 0 or an
 * empty optional. update_server_init has to open the settings before any of this.
 */
#include "common/services/update/update_server.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <string_view>

#include <cjson/cJSON.h>

#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/network/wifi/keys/crypto.h"
#include "common/print/parsers/acl/burn_flash.h"
#include "common/services/update/log.h"
#include "common/settings/nvram/stored_record.h"
#include "kits/kernel/outside.h"
#include "ports/libcurl/libcurl_port.h"

namespace {

// A longer file makes the transfer fail, since fetch gets a buffer of just this size.
constexpr std::size_t largest_offer = 4096;
constexpr std::string_view pin_prefix = "sha256//";

struct update_settings {
    char url[256] = {};  // empty: no server
    char pin[128] = {};  // "sha256//" and the key's digest in Base64; empty: by certificate
};
stored_record<update_settings> settings;

// --- URLs

class server_url {
public:
    explicit server_url(const char *text) { set(text); }
    ~server_url() { curl_url_cleanup(url_); }
    // The object owns its libcurl handle, and a copy would free it a second time.
    server_url(const server_url &) = delete;
    server_url &operator=(const server_url &) = delete;

    // Also takes one that is relative to the present one.
    void set(const char *text)
    {
        // A URL that can be parsed but has another scheme, such as http, counts as invalid too.
        is_valid_ = curl_url_set(url_, CURLUPART_URL, text, 0) == CURLUE_OK &&
                    get(CURLUPART_SCHEME) == "https";
    }
    bool is_valid() const { return is_valid_; }

    std::string get(CURLUPart part) const
    {
        char *text = nullptr;
        // The flag gives the scheme's usual port when the URL names none, so for https a port can
        // always be read.
        if (curl_url_get(url_, part, &text, CURLU_DEFAULT_PORT) != CURLUE_OK)
            return {};
        // libcurl allocates the text, so it is copied and then given back with curl_free.
        std::string copy = text;
        curl_free(text);
        return copy;
    }

private:
    // Initialized before the constructor's body runs, which set() needs.
    CURLU *url_ = curl_url();
    bool is_valid_ = false;
};

// --- transfers

struct incoming_file {
    std::span<char> room;
    std::size_t size = 0;

    // Fewer bytes than were given end the transfer.
    std::size_t take(std::string_view piece)
    {
        // copy() stops at the end of the room: with 4000 of 4096 bytes filled, a piece of 200 adds
        // 96. libcurl sees the smaller number and fails the transfer, so a file is never cut short
        // unnoticed.
        std::size_t length = piece.copy(room.data() + size, room.size() - size);
        size += length;
        return length;
    }
};

// A key that was set is enough: the certificate may be anybody's, and for any name.
void set_trust(CURL *transfer)
{
    // Without a pin libcurl keeps its defaults, and checks both the certificate and its name.
    if (!settings->pin[0])
        return;
    curl_easy_setopt(transfer, CURLOPT_PINNEDPUBLICKEY, settings->pin);
    curl_easy_setopt(transfer, CURLOPT_SSL_VERIFYPEER, 0L);
    curl_easy_setopt(transfer, CURLOPT_SSL_VERIFYHOST, 0L);
}

// Returns the file's size; 0 when it doesn't arrive, or has no room.
std::size_t fetch(const std::string &text, std::span<char> room)
{
    const server_url url{text.c_str()};
    // Also ends here when no server is set, as an empty URL isn't valid.
    if (!url.is_valid())
        return 0;
    incoming_file file{room};
    CURL *transfer = curl_easy_init();
    curl_easy_setopt(transfer, CURLOPT_URL, text.c_str());
    curl_easy_setopt(transfer, CURLOPT_PROTOCOLS_STR, "https");
    // Makes a status of 400 or above a failure; the server's error page would otherwise be taken
    // for the file.
    curl_easy_setopt(transfer, CURLOPT_FAILONERROR, 1L);
    set_trust(transfer);
    curl_easy_setopt(transfer, CURLOPT_WRITEDATA, &file);
    // The plus turns the lambda into a plain function pointer, which a variadic function such as
    // curl_easy_setopt needs. libcurl's second argument is always 1, so the third is the length in
    // bytes.
    curl_easy_setopt(
        transfer, CURLOPT_WRITEFUNCTION,
        +[](const char *data, std::size_t, std::size_t size, void *to) {
            return static_cast<incoming_file *>(to)->take({data, size});
        });
    const auto port = static_cast<std::uint16_t>(std::stoi(url.get(CURLUPART_PORT)));
    CURLcode result = libcurl_port_perform(transfer, url.get(CURLUPART_HOST).c_str(), port);
    curl_easy_cleanup(transfer);
    HTTPC_LOG(result == CURLE_OK ? LOG_NOTICE : LOG_ERR, "httpc: %s: %s\n", text.c_str(),
              curl_easy_strerror(result));
    // What arrived before a failure is left in the room, but counts as nothing.
    return result == CURLE_OK ? file.size : 0;
}

// --- what comes

// Empty when there is no such text.
std::string text_member(const cJSON *object, const char *name)
{
    // cJSON takes a null object here and finds nothing in it, so text that couldn't be parsed
    // gives empty members.
    const cJSON *value = cJSON_GetObjectItemCaseSensitive(object, name);
    return cJSON_IsString(value) ? value->valuestring : "";
}

std::optional<update_offer> read_offer(std::string_view text)
{
    std::unique_ptr<cJSON, decltype(&cJSON_Delete)> object{
        cJSON_ParseWithLength(text.data(), text.size()), cJSON_Delete};
    server_url url{settings->url};
    // Resolved against the offer's own URL: firmware.bin, named by fw/offer.json, becomes
    // fw/firmware.bin on the same server.
    url.set(text_member(object.get(), "url").c_str());
    update_offer offer{.version = text_member(object.get(), "version"),
                       .url = url.get(CURLUPART_URL)};
    const int digest_size = static_cast<int>(offer.sha256.size());
    int length =
        hex_to_bytes(text_member(object.get(), "sha256").c_str(), offer.sha256.data(), digest_size);
    // The digest must fill all 32 bytes, which takes 64 hexadecimal digits.
    if (offer.version.empty() || !url.is_valid() || length != digest_size)
        return std::nullopt;
    return offer;
}

bool is_offered(std::span<const char> image, const update_offer &offer)
{
    crypto_sha256_digest digest;
    outside_call([&] { digest = crypto_sha256(as_byte_span({image.data(), image.size()})); });
    // The version inside the image must match as well, since the decision to download rested on
    // the offer's word alone.
    return digest == offer.sha256 && aclburnflash_version_of(image) == offer.version;
}

// --- the command

int httpc_server(int argc, char **argv)
{
    if (argc > 3)
        return CMD_USAGE_ERROR;
    if (argc > 1) {
        const std::string_view url = argv[1], pin = argc == 3 ? argv[2] : "";
        const bool is_none = url == "none";
        // At most 255 characters fit, as the last byte is kept for the terminating zero.
        if (!is_none && (url.size() >= sizeof settings->url || !server_url{argv[1]}.is_valid()))
            return CMD_USAGE_ERROR;
        if (pin.size() >= sizeof settings->pin || (!pin.empty() && !pin.starts_with(pin_prefix)))
            return CMD_USAGE_ERROR;
        settings.change([&](update_settings &changed) {
            // Clearing the record first supplies the terminating zeros, which copy() doesn't
            // write. It also drops the old pin when a new URL comes without one.
            changed = {};
            if (!is_none)
                url.copy(changed.url, url.size());
            pin.copy(changed.pin, pin.size());
        });
    }
    cmd_printf("%s %s\n", settings->url[0] ? settings->url : "none", settings->pin);
    return CMD_OK;
}

constexpr cmd_definition commands[] = {
    {"httpc", "Look for newer firmware", nullptr, nullptr, nullptr},
    {"httpc server", "Show or set the server that offers firmware", "[none | URL [sha256//PIN]]",
     "The URL is that of a JSON file with a version, a URL and an SHA-256 digest. The pin is that "
     "of the server's public key, and replaces its certificate.",
     httpc_server},
};

}  // namespace

std::optional<update_offer> update_server_get_offer()
{
    char text[largest_offer];
    const std::size_t size = fetch(settings->url, text);
    // The buffer has no terminating zero, so its length goes along. After a failed fetch that is
    // 0, and no offer is found.
    std::optional<update_offer> offer = read_offer({text, size});
    if (!offer)
        HTTPC_LOG(LOG_ERR, "httpc: no offer\n");
    return offer;
}

update_image update_server_get_image(const update_offer &offer)
{
    // The whole image is held in memory, and one larger than the flash code has room for fails in
    // fetch.
    const std::uint32_t room = aclburnflash_get_room();
    update_image image{mem_owner<char>{static_cast<char *>(mem_malloc(room))}};
    if (!image.bytes)
        return image;
    image.size = fetch(offer.url, {image.bytes.get(), room});
    if (!is_offered({image.bytes.get(), image.size}, offer)) {
        HTTPC_LOG(LOG_ERR, "httpc: not the image that was offered\n");
        image.size = 0;
    }
    return image;
}

void update_server_init()
{
    // Accepts a stored record only if both arrays end in a zero, since they are later read as C
    // strings.
    settings.open("HTTC", 1, [](const update_settings &stored) {
        return !stored.url[sizeof stored.url - 1] && !stored.pin[sizeof stored.pin - 1];
    });
    cmd_register_all(commands);
}
