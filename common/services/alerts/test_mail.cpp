#include "common/services/alerts/test_mail.h"

#include <memory>
#include <optional>

#include <cjson/cJSON.h>

#include "common/base/debug/dbg.h"
#include "common/base/text/str.h"
#include "common/network/email/email.h"
#include "common/services/alerts/alerts.h"
#include "common/settings/oid/oid_names.h"
#include "common/system/platform/platform.h"

namespace {

using json_owner = std::unique_ptr<cJSON, decltype(&cJSON_Delete)>;

// A text, or a number as a text. Nothing when the object has no such member.
std::optional<std::string> member(const cJSON *object, const char *name)
{
    const cJSON *value = cJSON_GetObjectItem(object, name);
    if (cJSON_IsString(value))
        return value->valuestring;
    if (cJSON_IsNumber(value))
        return std::to_string(value->valueint);
    dbg_printf(" !!!! Json ERROR: %s\n", name);
    return std::nullopt;
}

// The account that the text names.
std::optional<email_message> read_account(const char *text)
{
    json_owner object{cJSON_Parse(text), cJSON_Delete};
    if (!cJSON_IsObject(object.get()))
        return std::nullopt;
    if (cJSON_GetArraySize(object.get()) == 0)
        return email_from_settings();
    auto server = member(object.get(), "server"), port = member(object.get(), "port"),
         user = member(object.get(), "user"), password = member(object.get(), "psw");
    if (!server || !port || !user || !password)
        return std::nullopt;
    std::uint32_t port_number;
    if (str_to_u32(port->c_str(), &port_number) != 0 || port_number < 1 || port_number > 0xFFFF)
        return std::nullopt;
    return email_message{.server = *server,
                         .port = static_cast<std::uint16_t>(port_number),
                         .username = *user,
                         .password = *password,
                         .from = *user};
}

int send_test_mail(oid_t, std::uint32_t, const oid_value &value)
{
    std::optional<email_message> message = read_account(value.text);
    if (!message)
        return OID_ERROR;
    const char *model;
    plat_get_model_name(&model);
    message->to = {message->from};
    message->subject = std::string{"Test mail from "} + model;
    message->body = "This mail was sent by " + oid_text(OID_NETWORK_HOST_NAME) + '(' + model +
                    ") while testing your SMTP setting.";
    return email_post_test_mail(*message) ? 0 : OID_ERROR;
}

int get_test_result(oid_t, std::uint32_t, oid_reply &reply)
{
    char text[64];
    dbg_snprintf(text, sizeof text, "{\"testing\":%s,\"result\":%d}",
                 email_get_testing() ? "true" : "false", email_get_test_result());
    return reply.put(std::string_view{text});
}

constexpr oid_callback_entry_t oids[] = {
    {OID_ADDRBOOK_SEND_TEST_EMAIL, get_test_result, send_test_mail},
};

}  // namespace

void email_test_mail_init()
{
    oid_register(oids);
}
