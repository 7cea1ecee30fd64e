#include "common/network/email/email_cmd.h"

#include <algorithm>
#include <optional>
#include <strings.h>

#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/files/syscalls/gloss.h"
#include "common/network/email/email.h"
#include "common/system/platform/product.h"

namespace {

// The mail that the commands build, step by step.
struct command_session {
    email_message message;
    email_session_t mail;
    bool is_started = false;
};
std::optional<command_session> current;

// 0 for a text that is no number, which email_cmd_getset() has refused already.
std::uint32_t number_of(const char *text)
{
    std::uint32_t number;
    str_to_u32(text, &number);
    return number;
}

constexpr struct {
    const char *name;
    void (*set)(email_message &, const char *value);
    std::uint32_t largest = 0;  // of a number; 0 for a text
} parameters[] = {
    {"debug", [](email_message &to, const char *value) { to.debug = number_of(value) != 0; },
     UINT32_MAX},
    {"server", [](email_message &to, const char *value) { to.server = value; }},
    {"from", [](email_message &to, const char *value) { to.from = value; }},
    {"to", [](email_message &to, const char *value) { to.to.push_back(value); }},
    {"cc", [](email_message &to, const char *value) { to.cc.push_back(value); }},
    {"subject", [](email_message &to, const char *value) { to.subject = value; }},
    {"body", [](email_message &to, const char *value) { to.body = value; }},
    {"port",
     [](email_message &to, const char *value) {
         to.port = static_cast<std::uint16_t>(number_of(value));
     },
     UINT16_MAX},
    {"ssl", [](email_message &to, const char *value) { to.ssl = number_of(value) != 0; },
     UINT32_MAX},
    {"username", [](email_message &to, const char *value) { to.username = value; }},
    {"password", [](email_message &to, const char *value) { to.password = value; }},
};

int email_cmd_open(int, char **)
{
    if (current)
        cmd_printf("Cancelling previous email session\n");
    current.emplace();
    cmd_printf("Email session opened\n");
    return CMD_OK;
}

int email_cmd_close(int, char **)
{
    if (!current) {
        cmd_printf("No email session active\n");
        return CMD_OK;
    }
    int result = current->is_started ? current->mail.close() : 0;
    current.reset();
    if (result != 0) {
        cmd_printf("email failed to send (%d)\n", result);
        return CMD_ERROR;
    }
    cmd_printf("Active email session closed\n");
    return CMD_OK;
}

int email_cmd_cancel(int, char **)
{
    cmd_printf(current ? "Active email session cancelled\n" : "No email session active\n");
    current.reset();
    return CMD_OK;
}

int email_cmd_getset(int argc, char **argv)
{
    if (!current) {
        cmd_printf("Email session not available - must create email session first\n");
        return CMD_ERROR;
    }
    if (argc != 3)
        return CMD_USAGE_ERROR;
    const char *name = argv[1], *value = argv[2];
    auto chosen = std::ranges::find_if(
        parameters, [&](const auto &each) { return strcasecmp(each.name, name) == 0; });
    std::uint32_t number;
    if (chosen == std::end(parameters) ||
        (chosen->largest != 0 && (str_to_u32(value, &number) != 0 || number > chosen->largest)))
        return CMD_USAGE_ERROR;
    bool is_secret = chosen->name == std::string_view{"password"};
    const char *shown_value = is_secret ? "<hidden>" : value;
    if (current->is_started) {
        cmd_printf("Set %s to %s has failed (%d)\n", name, shown_value, EMAIL_NOT_SENDING);
        return CMD_ERROR;
    }
    chosen->set(current->message, value);
    cmd_printf("Set email %s to %s\n", name, shown_value);
    return CMD_OK;
}

int email_cmd_send(int, char **)
{
    if (!current) {
        cmd_printf("No active email session defined\n");
        return CMD_ERROR;
    }
    int result = current->is_started ? EMAIL_NOT_SENDING : current->mail.send(current->message);
    if (result != 0) {
        cmd_printf("Email message send failure (%d)\n", result);
        return CMD_ERROR;
    }
    current->is_started = true;
    cmd_printf("Email message started - attach and/or append data, then close\n");
    return CMD_OK;
}

std::string_view name_in(std::string_view path)
{
    return path.substr(path.rfind('/') + 1);
}

int email_cmd_attach(int argc, char **argv)
{
    std::uint32_t has_data = 1;
    if (argc < 2 || (argc > 2 && str_to_u32(argv[2], &has_data) != 0))
        return CMD_USAGE_ERROR;
    const char *path = argv[1];
    gloss_stat_t status;
    if (!current) {
        cmd_printf("No email session active\n");
        return CMD_OK;
    }
    if (gloss_stat(path, &status) < 0) {
        cmd_printf("Can't find attachment file (%s)\n", path);
        return CMD_OK;
    }
    std::string_view name = name_in(path);
    int result = has_data ? current->mail.attach(name, path)
                          : current->mail.attach(name, std::span<const std::byte>{});
    if (result != 0) {
        cmd_printf("Email message error detected (%d)\n", result);
        return CMD_ERROR;
    }
    cmd_printf(has_data ? "Attached (%s) with data\n" : "Attached (%s) without data\n", path);
    return CMD_OK;
}

// email test TO FROM SERVER [USER PASSWORD]. With a login it sends a plain text, else a text and an
// attachment.
int email_cmd_test(int argc, char **argv)
{
    if (argc < 4)
        return CMD_USAGE_ERROR;
    email_message message{.server = argv[3],
                          .from = argv[2],
                          .to = {argv[1]},
                          .subject = "email test subject",
                          .body = "email test body"};
    bool has_login = argc == 6;
    if (has_login) {
        message.username = argv[4];
        message.password = argv[5];
        message.subject = "Test message from cmd";
        message.body =
            std::string{"This is a message from "} + product.maker + " which from com cmd.";
    }
    email_session_t mail;
    mail.send(message);
    if (!has_login) {
        constexpr std::string_view text =
            "This is internally generated text for a simulated attached file.";
        mail.attach("attach.txt", std::as_bytes(std::span{text}));
    }
    if (int result = mail.close(); result != 0) {
        cmd_printf("email failed to send to (%s): %s\n", argv[1], email_result_text(result));
        return CMD_ERROR;
    }
    cmd_printf("Email message sent to (%s)\n", argv[1]);
    return CMD_OK;
}

// The texts also name a command "email append" and a parameter "filename", which don't exist.
constexpr cmd_definition commands[] = {
    {"email", "Configure and send an email message", nullptr, nullptr, nullptr},
    {"email open", "Open an email session handle", nullptr,
     "Opens an internal email session.  Must be followed by \"email getset\" sequence of commands "
     "to setup server, sender (from), recipient (to), subject, and body.  Use \"email send\" to "
     "send the message and close the email session.",
     email_cmd_open},
    {"email close", "Close an email session", nullptr,
     "Completes sending the email message, closes the active email session and frees all "
     "resources.",
     email_cmd_close},
    {"email cancel", "Cancels an email session", nullptr,
     "Cancels the currently active email session and frees all resources.", email_cmd_cancel},
    {"email getset", "Set an email parameter value",
     "debug|server|from|to|cc|subject|body|port|filename|ssl|username|password <value>",
     "Sets the respective email parameter value.", email_cmd_getset},
    {"email send", "Start sending the created email message", nullptr,
     "Sends the first part of the email message to the recipient(s).  Email parameters (server, "
     "from, to, cc, subject, and body must be previously initialized via \"email getset\".  Files "
     "may be attached using \"email attach\" and \"email append\" commands.  Complete message "
     "sending by closing the email session with \"email close\".",
     email_cmd_send},
    {"email attach", "adds an attachment file to an email session", "<filename> [<data>=1]",
     "Opens the file and adds it as an attached data stream to the email message.  File must "
     "exist. File will be closed when the email message is sent. File will NOT be automatically "
     "removed from the file system.  If data = 0, no data will be attached.  Use email append cmd "
     "to add attachment data.",
     email_cmd_attach},
    {"email test", "Send a quick internally generated email message", "<to> <from> <server>",
     "Sends an internally generated email message with a text attachment to the recipient <to>.  "
     "Sender <from> and mail server <server> must be supplied.",
     email_cmd_test},
};

}  // namespace

void email_cmd_register()
{
    cmd_register_all(commands);
}
