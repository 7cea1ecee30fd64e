/*
 * Drives the printer's web site as a browser, a script or somebody setting up Wi-Fi would, and
 * checks both the answers and what they leave behind. page() reads over plain HTTP without a
 * login, while post() and upload() write over HTTPS with the password that SetUp() has set. A test
 * then compares the answer to a write with what page(), value(), settings() or the settings
 * themselves tell afterwards. Within a test, the steps build on the state that earlier ones have
 * left, so their order matters. Where an effect comes later than the answer, the test lets the
 * board run or waits for it.
 */
#include <set>

#include "common/network/http/client_fixture.h"
#include "common/network/http/http_login.h"
#include "common/network/web/settings_xml.h"
#include "common/network/web/web_values.h"
#include "common/network/wifi/interface/wifi_events.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wps/module_fixture.h"
#include "common/pages/media/media.h"
#include "common/print/parsers/acl/image_fixture.h"
#include "common/settings/addresses/addresses.h"
#include "common/settings/oid/oid_names.h"
#include "common/system/pipes/host_fixture.h"
#include "kits/board/cpu.h"
#include "testing/loopback.h"
#include "testing/network_fixture.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

// Must name the password that both SetUp() methods set. The text is a whole header line, so that
// it can be joined with form_type and others into the fields of one request.
const std::string login = basic_login("admin:secret");
const std::string form_type = "Content-Type: application/x-www-form-urlencoded\r\n";

// What the form of the network page sends for "Manual" and "DHCP only".
const std::string manual_method = "OID_NETWORK_IPV4_CONFIG_METHOD=1";
const std::string dhcp_method = "OID_NETWORK_IPV4_CONFIG_METHOD=2";

// Sends no login, so a test that finds a text here has also shown that anybody may read it. The
// target may carry a query.
std::string page(const std::string &target)
{
    return test_client{http_port}.get(target).body;
}

// The result of web_find_value() is dereferenced unchecked, so the name must be one in
// web_value_table(). A value that can't be read becomes "(none)", which still compares well.
std::string value(const char *name)
{
    return web_read(*web_find_value(name)).value_or("(none)");
}

// All settings, to show that nothing has changed.
std::string settings()
{
    std::string all;
    // Counters and states are left out, because they may change by themselves between two calls
    // and would look like an effect of the request.
    for (const web_value &each : web_value_table())
        all += each.is_writable() ? value(each.name) + '\n' : "";
    return all;
}

// The defaults make a request that is allowed and well-formed. A test for a refusal replaces just
// the part it is about: the fields to drop the login or add an Origin, the host to arrive under
// another name.
http_answer post(const std::string &target, const std::string &body,
                 const std::string &fields = login + form_type, const char *host = "printer")
{
    test_client client{https_port};
    client.host = host;
    return client.post(target, body, fields);
}

// Each part becomes a multipart section with a name but no file name. The data goes in unescaped,
// so it must not contain a line that starts with "--cut".
http_answer upload(const std::string &target, const http_pairs &parts)
{
    std::string body;
    for (const auto &[name, data] : parts)
        body += "--cut\r\nContent-Disposition: form-data; name=\"" + name + "\"\r\n\r\n" + data +
                "\r\n";
    // The header gives the boundary as "cut", the lines in the body put two hyphens before it, and
    // two more behind it end the last part.
    return post(target, body + "--cut--\r\n",
                login + "Content-Type: multipart/form-data; boundary=cut\r\n");
}

// The paths that a page links to or loads.
void add_links(std::string_view html, std::set<std::string> &links)
{
    for (const char *attribute : {"href=\"/", "src=\"/"}) {
        // Each attribute starts again from the whole page, since the search for the one before has
        // used up its view.
        std::string_view rest = html;
        str_take_until(rest, attribute);
        while (!rest.empty()) {
            // The slash was taken along with the attribute and is put back here:
            // href="/admin.html" gives "/admin.html". Links that don't start with a slash are not
            // collected, and the set drops repeated ones.
            links.insert('/' + std::string{str_take_until(rest, "\"")});
            str_take_until(rest, attribute);
        }
    }
}

// What the form of a button sends besides its fields: "name=value&" for each.
std::string hidden_fields(std::string_view html, std::string_view button)
{
    constexpr std::string_view start = R"(<input type="hidden" name=")";
    std::string fields;
    // Cuts the page off at the first place where the button's text occurs; the last "<form" before
    // it then starts the form that the button belongs to. The text must therefore be specific
    // enough, and a form must come before it.
    std::string_view form = str_take_until(html, button);
    form.remove_prefix(form.rfind("<form"));
    str_take_until(form, start);
    // When no hidden field is left, str_take_until() uses up the rest, and the empty view ends the
    // loop.
    while (!form.empty()) {
        fields += std::string{str_take_until(form, "\"")} + '=';
        str_take_until(form, "value=\"");
        // Copied as it stands in the page, without decoding or encoding, so this suits values such
        // as numbers. The final "&" lets the caller append its own fields directly.
        fields += std::string{str_take_until(form, "\"")} + '&';
        str_take_until(form, start);
    }
    return fields;
}

}  // namespace

class WebSite : public network_test {
protected:
    void SetUp() override
    {
        network_test::SetUp();
        // The length counts the bytes of the text. A test that needs a printer without a password
        // sets an empty one with length 0.
        http_set_password("secret", 6);
    }
};

TEST_F(WebSite, has_every_page_and_file_that_it_names)
{
    // These two pictures are fetched even if no page links to them.
    std::set<std::string> links = {"/images/airprint_ADF_48.png", "/images/airprint_FB_512.png"};
    add_links(page("/"), links);
    add_links(page("/admin.html"), links);
    // Without this, a change in how the pages write their links could leave little more than the
    // two pictures above to check, and the test would still pass.
    EXPECT_GE(links.size(), 12u) << "add_links() has missed some";
    for (const std::string &link : links) {
        // Uses the IPP port, so the test also shows that the site is served there and not just on
        // the HTTP port.
        http_answer answer = test_client{http_ipp_port}.get(link);
        EXPECT_EQ(answer.status, 200) << link;
        // "{{" in an answer would be a placeholder that nobody has filled in. Pictures are exempt,
        // as their bytes may contain that pair by chance.
        EXPECT_TRUE(link.ends_with(".png") || answer.body.find("{{") == answer.body.npos) << link;
    }
    for (const char *hidden : {"/head.html", "/images", "/readme.txt", "/none.css"})
        EXPECT_EQ(test_client{http_port}.get(hidden).status, 404) << hidden;
    // A path of 9005 characters must get a proper answer too, rather than a dropped connection.
    EXPECT_EQ(test_client{http_port}.get('/' + std::string(9000, 'x') + ".css").status, 404);
    // A page without a form takes no POST, and the answer has to say which methods it does take.
    EXPECT_EQ(post("/printer_status.html", "").field("Allow"), "GET, HEAD");
}

// Another name may have led to another site, whose page is still open.
TEST_F(WebSite, opens_in_a_browser_by_its_address_and_its_own_names_only)
{
    const std::string own = value("OID_NETWORK_HOST_NAME");
    // A name must match as a whole: with "-2" appended it is another device's. Having the own name
    // as first label isn't enough either, as the pair ".lan.test" and ".evil.example" shows. A
    // final dot and a port make no difference.
    const std::pair<std::string, int> hosts[] = {
        {"192.0.2.7:8080", 200},        {"[fe80::1]:8080", 200},
        {"localhost:8080", 200},        {own, 200},
        {own + ".local.", 200},         {own + "-2.local", 403},
        {own + ".lan.test:8080", 200},  {own + ".evil.example", 403},
        {own + "-2.evil.example", 403}, {"evil.example:8080", 403},
        {"a!b.evil.example", 403},
    };
    for (const auto &[host, status] : hosts) {
        test_client client{http_port};
        client.host = host;
        // Either sign of a browser is enough for the check: its User-Agent here, an Origin in the
        // next request.
        EXPECT_EQ(client.get("/", "User-Agent: Mozilla/5.0 (X11) Gecko\r\n").status, status)
            << host;
        EXPECT_EQ(client.get("/", "Origin: http://" + host + "\r\n").status, status) << host;
        // A tool has no open page of another site that could misuse it, so it gets the page under
        // every name in the list.
        EXPECT_EQ(client.get("/", "User-Agent: curl/7.88.1\r\n").status, 200) << host;
    }
}

TEST_F(WebSite, names_only_values_that_have_an_owner_and_shows_no_secret)
{
    std::optional<http_pairs> values = settings_xml_read(page("/settings.xml"));
    // Comparing the two conditions checks both directions: a secret must be missing, and
    // everything else in the table must be there. A new row of the table is thus covered without a
    // change here.
    for (const web_value &each : web_value_table())
        EXPECT_EQ(http_find(*values, each.name) == nullptr, each.kind == web_kind::secret)
            << each.name;
}

TEST_F(WebSite, names_the_wifi_network_to_join)
{
    EXPECT_THAT(page("/wifi.html"), HasSubstr("Not connected"));
    EXPECT_EQ(
        post("/wifi.html", "OID_WIFI_INTF_SSID=home&OID_WIFI_INTF_WPA_PASSPHRASE=home-network")
            .status,
        303);
    EXPECT_EQ(value("OID_WIFI_INTF_SSID"), "home");
    // The form sends no security mode. It follows from the passphrase: one of 12 characters gives
    // WPA2, and the empty one at the end of this test gives an open network.
    EXPECT_EQ(oid_number(OID_WIFI_INTF_SEC_MODE), WIFI_SEC_WPA2);
    EXPECT_EQ(
        post("/wifi.html", "OID_WIFI_INTF_SSID=home&OID_WIFI_INTF_WPA_PASSPHRASE=short").status,
        400);
    // The five characters of "short" were refused by the form itself. That must not be shown as a
    // refusal by the network, which only the next line brings about.
    EXPECT_THAT(page("/wifi.html"), Not(HasSubstr("refuses the passphrase")));
    wifi_sta_set_bad_passphrase(true);
    EXPECT_THAT(page("/wifi.html"), HasSubstr("refuses the passphrase"));
    // Cleared first, so that the message about the WEP key is tested on its own.
    wifi_sta_set_bad_passphrase(false);
    wifi_sta_set_bad_wep_key(true);
    EXPECT_THAT(page("/wifi.html"), HasSubstr("refuses the WEP key"));
    EXPECT_THAT(page("/wifi.html"), Not(HasSubstr("the WPS PIN")));
    wps_set_state(WPS_STATE_PIN_KNOWN);
    EXPECT_THAT(page("/wifi.html"), HasSubstr("the WPS PIN"));
    post("/wifi.html", "OID_WIFI_INTF_SSID=cafe&OID_WIFI_INTF_WPA_PASSPHRASE=");
    EXPECT_EQ(oid_number(OID_WIFI_INTF_SEC_MODE), WIFI_SEC_OPEN);
}

// Somebody may have switched Wi-Fi off with the panel's key, for one.
TEST_F(WebSite, joins_a_wifi_network_although_wifi_was_off)
{
    oid_set_uint32(OID_WIFI_INFT_HW_ENABLED, 0, 0);
    oid_set_uint32(OID_WIFI_INTF_ENABLED, 0, 0);
    // The test itself names neither of the two switches. It sends the hidden fields of the Join
    // form as a browser would, and the values read below show that both switches are on after
    // that.
    post("/wifi.html", hidden_fields(page("/wifi.html"), "<button>Join") +
                           "OID_WIFI_INTF_SSID=cafe&OID_WIFI_INTF_WPA_PASSPHRASE=");
    EXPECT_EQ(value("OID_WIFI_INFT_HW_ENABLED"), "1");
    EXPECT_EQ(value("OID_WIFI_INTF_ENABLED"), "1");
}

TEST_F(WebSite, keeps_the_wifi_network_while_a_print_job_comes_over_it)
{
    host phone{"UNIRAST", port_wifi};
    // As long as this is false, the job counts as still arriving. The second of running time lets
    // the printer notice it.
    phone.has_left = false;
    PipeConnect(phone.pipe, false);
    board.run_for(1s);
    EXPECT_THAT(post("/wifi.html", "OID_WIFI_INTF_SSID=cafe").body, HasSubstr("over Wi-Fi"));
    // The setting refuses the change even without the web, so other ways to set the network name
    // are covered as well. The page merely puts the reason into words.
    EXPECT_EQ(oid_set_string(OID_WIFI_INTF_SSID, 0, "cafe"), wifi_is_in_use);
    phone.has_left = true;
    board.run_for(1s);
    // The same call succeeds once the sender has gone, which shows that the job was the only
    // obstacle.
    EXPECT_EQ(oid_set_string(OID_WIFI_INTF_SSID, 0, "cafe"), 0);
}

TEST_F(WebSite, says_what_keeps_the_forms_locked)
{
    test_client forwarded{http_port};
    // Stands for a browser that reaches the printer through forwarded ports. The link must lead to
    // 8443 on the same host, where such a browser finds HTTPS, and not to the printer's own port.
    forwarded.host = "localhost:8080";
    EXPECT_THAT(
        forwarded.get("/settings.html").body,
        AllOf(HasSubstr("https://localhost:8443/settings.html"), HasSubstr("<fieldset disabled")));
    EXPECT_THAT(test_client{https_port}.get("/settings.html").body, Not(HasSubstr("disabled")));
    // Without a password nobody could log in, so the page has to tell how to set one instead of
    // pointing to HTTPS.
    http_set_password("", 0);
    EXPECT_THAT(page("/settings.html"), HasSubstr("http password"));
}

TEST_F(WebSite, follows_the_state_of_the_printer)
{
    EXPECT_THAT(page("/printer_status.html"),
                AllOf(HasSubstr(">Ready<"), HasSubstr("Loaded"), HasSubstr("<meter")));
    order("open");
    // Stops the test here if the cover isn't noticed, as the page could then say nothing of use.
    ASSERT_TRUE(wait_for_status(status_cover_open));
    EXPECT_THAT(page("/printer_status.html"), HasSubstr(">Cover open<"));
}

TEST_F(WebSite, saves_a_form_and_shows_its_texts_as_text)
{
    // The location decodes to "><script>{{page}}. This would close an attribute, start a script
    // and look like a placeholder of the page templates, so it tests escaping and filling in at
    // once.
    http_answer answer = post("/index.html?tab=airprint",
                              "OID_VENDOR_DEVICE_LOCATION=%22%3E%3Cscript%3E%7B%7Bpage%7D%7D&"
                              "OID_PRINT_DEFAULT_MEDIA_SIZE=" +
                                  std::to_string(media_a5),
                              login + form_type, "localhost:8443");
    // The redirect keeps the host and port that the browser used, and since the target already has
    // a query, "done=saved" is joined with "&".
    EXPECT_EQ(answer.field("Location"),
              "https://localhost:8443/index.html?tab=airprint&done=saved");
    for (const char *target : {"/", "/index.html?tab=airprint", "/settings.html", "/settings.xml"})
        EXPECT_THAT(page(target), HasSubstr("&quot;&gt;&lt;script&gt;{{page}}")) << target;
    EXPECT_THAT(page("/settings.html"), HasSubstr("selected>A5<"));

    // SNMP is sent twice, as by a form with a hidden 0 before a ticked box: the last value counts.
    // LPD comes with the 0 alone, like a box that isn't ticked.
    post("/network.html",
         "OID_NETWORK_LPD_ENABLED=0&OID_NETWORK_SNMP_ENABLED=0&OID_NETWORK_SNMP_ENABLED=1");
    EXPECT_EQ(value("OID_NETWORK_LPD_ENABLED"), "0");
    EXPECT_EQ(value("OID_NETWORK_SNMP_ENABLED"), "1");
    EXPECT_EQ(post("/network/restore", "").status, 303);
    EXPECT_EQ(value("OID_NETWORK_LPD_ENABLED"), "1");

    // The "+" is a space in a form, such as one pasted along with the name. It is cut off before
    // the value is checked and stored.
    post("/email.html", "OID_NETWORK_SMTP_SERVER=mail.example.org+");
    EXPECT_EQ(value("OID_NETWORK_SMTP_SERVER"), "mail.example.org");
}

TEST_F(WebSite, forgets_a_test_mail_when_the_account_changes)
{
    // Fetches the page anew on each call, so it can be polled: the mail fails some time after the
    // request has been answered.
    auto has_failed = [this] {
        return page("/email.html").find("test mail was not sent") != std::string::npos;
    };
    post("/email/test", "");  // there is no account yet
    EXPECT_TRUE(wait_until(has_failed));
    post("/email.html", "OID_NETWORK_SMTP_SERVER=mail.example.org");
    EXPECT_FALSE(has_failed());
}

// A refused test mail leaves the browser at the second address.
TEST_F(WebSite, lets_the_email_page_refresh_itself_wherever_it_is_shown)
{
    // page() sends a GET, also to the address that the form posts to. The element must be there in
    // both cases, since the refresh depends on it.
    for (const char *target : {"/email.html", "/email/test"})
        EXPECT_THAT(page(target), HasSubstr("id=\"live\"")) << target;
}

TEST_F(WebSite, says_saved_only_when_the_flash_has_it)
{
    // Like a page that is being computed, this keeps the thread that writes the settings waiting.
    constexpr unsigned priority = 19;  // more urgent than the thread that writes the settings
    start_test_thread(
        [] {
            for (;;)
                cpu_relax();
        },
        priority);
    // The 303 is what makes the page say "saved". No time passes between it and the look at the
    // flash, so the text must have been written before the answer went out.
    EXPECT_EQ(post("/index.html", "OID_VENDOR_DEVICE_LOCATION=under+the+stairs").status, 303);
    EXPECT_TRUE(board.flash_holds("under the stairs"));
    EXPECT_EQ(post("/admin/self-signed", "").status, 303);
    EXPECT_TRUE(board.flash_holds(page("/certificate.pem")));

    // Gives the restore below something to change; otherwise the flash could rightly stay the
    // same.
    post("/network.html", "OID_NETWORK_LPD_ENABLED=0");
    const std::span flash = board.flash_cells().get();
    // The span shows the live cells, so the state before the restore needs a copy. Any difference
    // counts, because the defaults contain no text to search for.
    const std::vector before(flash.begin(), flash.end());
    EXPECT_EQ(post("/network/restore", "").status, 303);
    EXPECT_FALSE(std::ranges::equal(flash, before));
}

TEST_F(WebSite, changes_nothing_for_a_bad_request_and_says_why)
{
    // A valid change that precedes the bad part in most of the requests. If values were stored one
    // by one while reading, the contact would already read "changed" when the error turns up.
    const std::string good = "OID_PRINT_CONTACT_INFO=changed&";
    const std::string manual =
        good + manual_method + "&OID_NETWORK_IPV4_SUBNET_MASK=255.255.255.0&";
    // Uses an entity that the cases define in a DOCTYPE in front of it: once as three times
    // another entity, once as the content of a file. Both must fail on the DOCTYPE itself.
    const std::string xml = "<settings><value name='OID_PRINT_CONTACT_INFO'>&b;</value></settings>";
    const struct {
        const char *target;
        std::string body;
        int status;
        // Has to occur somewhere in the answer. An empty text fits any answer, so those cases
        // check the status alone.
        const char *text;
        std::string fields = login + form_type;
    } cases[] = {
        {"/settings.html", good, 401, "admin", form_type},
        {"/settings.html", good, 403, "another site",
         login + form_type + "Origin: https://evil.example\r\n"},
        {"/settings.html", good, 415, "", login},
        {"/settings.html", good + std::string(9000, 'x'), 413, ""},
        {"/settings.html", good + "a=%00", 400, ""},
        {"/settings.html", good + "OID_PLATFORM_IO_TIMEOUT=0", 400, "I/O time-out is not valid"},
        // In 32 and in 16 bits, these would be 30 and 1.
        {"/settings.html", good + "OID_PLATFORM_IO_TIMEOUT=4294967326", 400, "aria-invalid"},
        {"/settings.html", good + "OID_PRINT_DEFAULT_MEDIA_TYPE=65537", 400, "value=\"changed\""},
        {"/network.html", good + "OID_NETWORK_IPV4_CONFIG_METHOD=7", 400, "Method is not valid"},
        {"/settings.html", good + "OID_VENDOR_DEVICE_LOCATION=%FF", 400, "Location is not valid"},
        {"/settings.html", good + "OID_PLATFORM_FW_VERSION=1", 400, "no setting"},
        {"/settings.html", good + "OID_PLATFORM_COUNTRY_CODE=25", 400, "no setting"},
        {"/network.html", manual + "OID_NETWORK_IPV4_ADDRESS=192.0.2.255", 400, "Address is not"},
        {"/network.html",
         manual + "OID_NETWORK_IPV4_ADDRESS=192.0.2.7&OID_NETWORK_IPV4_DEFAULT_GATEWAY=10.9.9.9",
         400, "Gateway is not"},
        {"/email.html", good + "OID_NETWORK_SMTP_SERVER=smtp%3A%2F%2Fmail", 400, "server is not"},
        {"/email.html", good + "OID_NETWORK_SMTP_USER_NAME=Ann+Lee", 400, "User is not valid"},
        {"/network.html", good + "OID_NETWORK_IPV4_PRIMARY_DNS=192.0.2.7", 400, "only with"},
        {"/admin/password", "OID_HTTP_ADMIN_PASSWORD=a&again=b", 400, "differ.</small>"},
        {"/admin/password", "", 400, "1 to 32"},
        {"/admin/certificate", "x", 400, "malformed"},
        {"/settings.xml", "<!DOCTYPE s [<!ENTITY a 'x'><!ENTITY b '&a;&a;&a;'>]>" + xml, 400,
         "DOCTYPE"},
        {"/settings.xml", "<!DOCTYPE s [<!ENTITY b SYSTEM 'file:///etc/hostname'>]>" + xml, 400,
         "DOCTYPE"},
    };
    std::string before = settings();
    for (const auto &each : cases) {
        http_answer answer = post(each.target, each.body, each.fields);
        EXPECT_EQ(answer.status, each.status) << each.body.substr(0, 200);
        EXPECT_THAT(answer.body, HasSubstr(each.text));
        // Compared after each case, so a change is reported with the request that made it.
        EXPECT_EQ(settings(), before);
    }
}

TEST_F(WebSite, takes_settings_and_the_password_as_xml)
{
    // The query picks what the answer contains: two values are set, but just the sleep delay comes
    // back.
    http_answer answer = post("/settings.xml?OID_PLATFORM_SLEEP_DELAY",
                              settings_xml_write({{"OID_HTTP_ADMIN_PASSWORD", "other"},
                                                  {"OID_PLATFORM_SLEEP_DELAY", "77"}}));
    EXPECT_EQ(settings_xml_read(answer.body), (http_pairs{{"OID_PLATFORM_SLEEP_DELAY", "77"}}));
    // 77 seconds is none of the delays that the page offers. It still has to appear as the
    // selected one, or saving the form later would silently replace it.
    EXPECT_THAT(page("/settings.html"), HasSubstr("selected>77<"));
    // The password in the XML is in force at once: the old login fails and the new one works.
    EXPECT_EQ(post("/settings.xml", "<settings/>").status, 401);
    EXPECT_EQ(post("/settings.xml", "<settings/>", basic_login("admin:other")).status, 200);
}

TEST_F(WebSite, puts_everything_back_when_the_new_address_is_taken)
{
    lan.occupied.insert(machine::ip("192.168.7.99"));
    // Empties the record, so that the count at the end covers this request alone.
    lan.dhcp_messages.clear();
    std::string before = settings();
    // The contact and the host name are valid and come with an address that another device has.
    // One failure must take all of them back, including those already set.
    http_answer answer =
        post("/network.html", "OID_PRINT_CONTACT_INFO=changed&OID_NETWORK_HOST_NAME=lobby&" +
                                  manual_method + "&OID_NETWORK_IPV4_ADDRESS=192.168.7.99");
    EXPECT_THAT(answer.body, HasSubstr("Address could not be set"));
    // Gives a restart of the interface time to show up as DHCP messages.
    board.run_for(5s);
    EXPECT_EQ(settings(), before);
    EXPECT_EQ(lan.dhcp_messages.size(), 0u) << "the interface has restarted";
}

TEST_F(WebSite, sends_the_browser_to_the_new_address)
{
    const std::string manual =
        manual_method +
        "&OID_NETWORK_IPV4_SUBNET_MASK=255.255.255.0&"
        "OID_NETWORK_IPV4_DEFAULT_GATEWAY=&OID_NETWORK_HOST_NAME=lobby&OID_NETWORK_IPV4_ADDRESS=";
    auto save = [](const std::string &form, const char *host) {
        return post("/network.html", form, login + form_type, host);
    };
    // Through a forwarded port, the browser's address doesn't change with the printer's, so a
    // plain redirect does.
    EXPECT_EQ(save(manual + "192.168.7.7", "localhost:8443").field("Location"),
              "https://localhost:8443/network.html?done=saved");
    EXPECT_THAT(save(manual + "192.168.7.8", "192.168.7.7").body,
                HasSubstr("url=https://192.168.7.8/network.html"));
    board.run_for(10s);
    test_client moved{http_port};
    // Connects to the new address itself, whereas the host in save() is just a header.
    moved.socket =
        test_socket::connect({.ipv4 = tm_ipv4(192, 168, 7, 8), .port = http_port}, peer_name);
    EXPECT_EQ(moved.get("/network.html").status, 200);
    EXPECT_THAT(save("OID_NETWORK_HOST_NAME=hall", "lobby.local:631").body,
                HasSubstr("url=https://hall.local:631/"));
    // Nobody knows yet which address DHCP will give, so the page leads to the host name, which the
    // line before has changed to "hall".
    EXPECT_THAT(save(dhcp_method, "192.168.7.8").body, HasSubstr("url=https://hall.local/"));
}

TEST_F(WebSite, keeps_the_address_books_and_shows_no_password)
{
    EXPECT_EQ(post("/addresses/contact", "name=Ann&email=a%40example.org+").status, 303);
    EXPECT_EQ(post("/addresses/contact", "name=%3Ci%3E&email=b%40example.org").status, 303);
    // Two contacts may share a name as long as their addresses differ.
    EXPECT_EQ(post("/addresses/contact", "name=Ann&email=another%40example.org").status, 303);
    // Refused are a text without "@", two addresses at once, and an address with a name around it.
    for (const char *email : {"nowhere", "a%40b.org,c%40d.org", "Bob+%3Ca%40b.org%3E"})
        EXPECT_EQ(post("/addresses/contact", std::string{"name=Bob&email="} + email).status, 400);
    EXPECT_EQ(post("/addresses/contact", "name=Eve&email=e%40example.org", form_type).status, 401);
    EXPECT_EQ(post("/addresses/group", "name=All&member=a%40example.org").status, 303);
    const std::string server = "name=Archive&server=10.0.0.5&port=21&user=ann&password=";
    EXPECT_EQ(post("/addresses/ftp", server + "hush").status, 303);
    // An index means a change of that entry. The password is empty because the page doesn't show
    // the stored one, and empty must mean "keep it", as the check for "hush" confirms. Index 1 has
    // no entry yet.
    EXPECT_EQ(post("/addresses/ftp", server + "&index=0").status, 303);
    EXPECT_EQ(post("/addresses/ftp", server + "&index=1").status, 400);
    EXPECT_EQ(ftp_addrbook_get_field(0, ftp_addrbook_password), "hush");
    EXPECT_THAT(page("/addresses.html"),
                AllOf(HasSubstr("value=\"a@example.org\" checked"),
                      HasSubstr("value=\"another@example.org\">"), HasSubstr("&lt;i&gt;"),
                      HasSubstr("Archive"), Not(HasSubstr("<i>")), Not(HasSubstr("hush")),
                      Not(HasSubstr("Eve"))));

    // An index that can't be read must not be taken for 0, which would delete the first contact.
    // 4294967296 is 2 to the power of 32 and would become 0 in 32 bits.
    for (const char *index : {"", "x", "-1", "4294967296"})
        EXPECT_EQ(post("/addresses/contact", std::string{"delete=1&index="} + index).status, 400);
    EXPECT_EQ(post("/addresses/contact", "index=0&delete=1").status, 303);
    // The contact was also a member of a group, so its address must have gone from there too.
    EXPECT_THAT(page("/addresses.html"), Not(HasSubstr("a@example.org")));
}

TEST_F(WebSite, changes_no_address_that_somebody_else_has_changed_meanwhile)
{
    const std::string friends = "name=Friends&member=a%40example.org",
                      server = "&server=10.0.0.5&port=21&user=ann&password=";
    post("/addresses/contact", "name=Ann&email=a%40example.org");
    post("/addresses/group", friends);
    post("/addresses/ftp", "name=Archive" + server);
    // Kept like a page left open in a browser, while the requests below change all three books:
    // one contact replaces another, the group loses its member, and the server gets a new name.
    const std::string old_page = page("/addresses.html");
    post("/addresses/contact", "index=0&delete=1");
    post("/addresses/contact", "name=Bob&email=b%40example.org");
    post("/addresses/ftp", "index=0&name=Scans" + server);
    const std::string new_page = page("/addresses.html");

    constexpr struct {
        const char *path, *old_name, *new_name;
    } entries[] = {{"/addresses/contact", "Ann", "Bob"},
                   {"/addresses/group", "Friends", "Friends"},
                   {"/addresses/ftp", "Archive", "Scans"}};
    for (const auto &[path, old_name, new_name] : entries) {
        auto remove = [&](const std::string &html, const char *name) {
            return post(path, hidden_fields(html, std::string{"Delete "} + name) + "delete=1");
        };
        // The stale page comes first: if it could delete the entry, the fresh page would find
        // nothing left to delete. The group has the same name on both pages, so comparing names
        // alone would not notice its change.
        EXPECT_EQ(remove(old_page, old_name).status, 400) << path;
        EXPECT_EQ(remove(new_page, new_name).status, 303) << path;
    }
    EXPECT_EQ(post("/addresses/group", friends).status, 400) << "Ann has gone";
}

TEST_F(WebSite, imports_a_certificate_only_with_its_key)
{
    // The tool prints the key and then the certificate, so the text is split where the certificate
    // begins. The subject contains a tag, to see later that the page escapes it.
    auto make_pair = [] {
        std::string both =
            run_host_tool("openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 "
                          "-nodes -keyout - -subj '/CN=<b>' 2>/dev/null");
        std::size_t middle = both.find("-----BEGIN CERTIFICATE");
        return http_pairs{{"certificate", both.substr(middle)}, {"key", both.substr(0, middle)}};
    };
    http_pairs first = make_pair(), second = make_pair();
    EXPECT_EQ(upload("/admin/certificate", first).status, 303);
    // Takes the certificate of one pair and the key of the other. Both have the same subject, so
    // just the keys can tell that they don't match.
    EXPECT_THAT(upload("/admin/certificate", {second[0], first[1]}).body,
                HasSubstr("doesn&#39;t belong"));
    // Still the first certificate, so the refused upload has replaced nothing.
    EXPECT_EQ(page("/certificate.pem"), first[0].value);
    EXPECT_THAT(page("/admin.html"), HasSubstr("CN=&lt;b&gt;"));
    EXPECT_THAT(post("/admin/signing-request", "common_name=printer.example").body,
                HasSubstr("CERTIFICATE REQUEST"));
}

TEST_F(WebSite, stores_uploaded_firmware_and_restarts)
{
    bool was_reset = false;
    board.on_reset([&] { was_reset = true; });
    std::string image = firmware_image(std::string(100'000, 'p'));
    EXPECT_THAT(upload("/admin/firmware", {{"firmware", std::string(300'000, 'x')}}).body,
                HasSubstr("no firmware image"));
    // The start of a real image passes for firmware, so it is the missing rest that must be
    // noticed.
    EXPECT_THAT(upload("/admin/firmware", {{"firmware", image.substr(0, 9000)}}).body,
                HasSubstr("incomplete"));
    // A restart would come some time after the answer, so the refused uploads get time to cause
    // one before the flag is checked.
    board.run_for(5s);
    EXPECT_FALSE(was_reset);
    EXPECT_THAT(upload("/admin/firmware", {{"firmware", image}}).body,
                HasSubstr("The printer restarts"));
    EXPECT_TRUE(wait_until([&] { return was_reset; }));
}

// Repeats the tests that need a real Wi-Fi module for each one supported. The password is set
// again here because this fixture doesn't derive from WebSite.
class WebSiteByWifi : public wps_module_test {
protected:
    void SetUp() override
    {
        wps_module_test::SetUp();
        http_set_password("secret", 6);
    }
};
INSTANTIATE_WITH_EACH_MODULE(WebSiteByWifi);

TEST_P(WebSiteByWifi, joins_a_network_although_the_wifi_key_was_pressed)
{
    order("press wifi long");
    // The key starts WPS. Were it not running yet, the form would meet an idle interface and the
    // test would prove nothing.
    ASSERT_TRUE(wait_until(wifi_intf_is_wps_running, 2s));
    post("/wifi.html", "OID_WIFI_INTF_SSID=home&OID_WIFI_INTF_WPA_PASSPHRASE=home-network");
    EXPECT_TRUE(wait_for_address());
}

TEST_P(WebSiteByWifi, joins_what_a_script_enters_after_the_wifi_key)
{
    order("press wifi long");
    ASSERT_TRUE(wait_until(wifi_intf_is_wps_running, 2s));
    // A script sends no hidden fields, so the name and passphrase alone must be enough to take
    // over from WPS.
    post("/settings.xml", settings_xml_write({{"OID_WIFI_INTF_SSID", "home"},
                                              {"OID_WIFI_INTF_WPA_PASSPHRASE", "home-network"}}));
    EXPECT_TRUE(wait_for_address());
}

TEST_P(WebSiteByWifi, goes_on_waiting_for_the_button_when_the_station_is_switched_on)
{
    run_command("wifi sta disable");
    board.run_for(5s);
    order("press wifi long");
    ASSERT_TRUE(wait_until(wifi_intf_is_wps_running, 2s));
    // Only switches the station on and names no network, so there is nothing to join in place of
    // the one that WPS is waiting for.
    post("/wifi.html", "OID_WIFI_INTF_ENABLED=1");
    board.run_for(5s);
    EXPECT_TRUE(wifi_intf_is_wps_running());
}

TEST_P(WebSiteByWifi, goes_on_waiting_for_a_guest_when_a_network_is_entered)
{
    board.run_for(30s);
    run_command("wifi uap wps start");
    board.run_for(5s);
    // This WPS waits for a guest of the printer's own network. Unlike after the key, the network
    // entered here must not end it.
    post("/wifi.html", "OID_WIFI_INTF_SSID=home&OID_WIFI_INTF_WPA_PASSPHRASE=home-network");
    board.run_for(5s);
    EXPECT_TRUE(wifi_intf_is_wps_running());
}
