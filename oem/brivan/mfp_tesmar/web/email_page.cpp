// email_page.cpp: the test mail, beside the e-mail settings, which are ordinary values.
#include "common/network/email/email.h"
#include "common/services/alerts/alerts.h"
#include "common/settings/oid/oid_names.h"
#include "oem/brivan/mfp_tesmar/web/site_request.h"

http_pairs site_email_variables()
{
    int result = email_get_test_result();
    return {{"is_testing", email_get_testing() ? "1" : ""},
            {"is_tested", email_was_tested(email_from_settings()) ? "1" : ""},
            {"test_fault", result == 0 ? "" : email_result_text(result)}};
}

void site_send_test_mail(const site_request &request)
{
    if (!site_read_form(request))
        return;
    constexpr char with_stored_settings[] = "{}";  // see test_mail.h
    if (oid_set_string(OID_ADDRBOOK_SEND_TEST_EMAIL, 0, with_stored_settings) == 0)
        site_show_done(request, "test");
    else
        site_show_fault(request, {"", "Too many e-mails are waiting. Try again later."});
}
