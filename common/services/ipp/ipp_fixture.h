// ipp_fixture.h: the whole printer, and IPP clients on its loopback.
#pragma once

#include "common/network/http/client_fixture.h"
#include "common/services/channels/document_fixture.h"
#include "common/services/ipp/message/message_fixture.h"
#include "common/services/jobs/smjob.h"
#include "testing/printer_fixture.h"

// One connection to the printer that wraps IPP messages in HTTP. ask() is begin() and finish() in
// one; a test calls them separately to let time pass, or other clients ask, before it reads the
// answer.
class ipp_client : public test_client {
public:
    explicit ipp_client(std::uint16_t port = http_ipp_port) : test_client{port} {}

    std::string http_header(std::size_t content_length) const
    {
        return "POST /ipp/print HTTP/1.1\r\nHost: " + host + "\r\nUser-Agent: " + agent +
               "\r\nContent-Type: application/ipp\r\nContent-Length: " +
               std::to_string(content_length) + "\r\n\r\n";
    }

    // Promises `missing` bytes more than it sends.
    void begin(const std::string &body, std::size_t missing = 0)
    {
        // The server goes on waiting for the missing bytes until write() brings them or the socket
        // is closed.
        write(http_header(body.size() + missing) + body);
    }

    // When the connection was reset without an answer, the status is ipp_answer::none.
    ipp_answer finish() { return ipp_answer{read_answer().body}; }

    ipp_answer ask(const std::string &body)
    {
        begin(body);
        return finish();
    }

    // The printer holds back some answers to CUPS that others get at once, so a test may put
    // another name here.
    std::string agent = "CUPS/2.4.2";
};

// Each call opens a connection of its own, so to the printer it is another one than that of any
// ipp_client still open.
inline ipp_answer ask(ipp_operation operation, const std::string &more = {},
                      const std::string &document = {})
{
    return ipp_client{}.ask(ipp_message(operation, more) + document);
}

// Names a job by its number since power-on, from 0.
inline std::string job_id(std::uint32_t number)
{
    return integer("job-id", smjob_first_job_id() + number);
}

inline ipp_answer ask_about_job(std::uint32_t number)
{
    return ask(ipp_operation::GET_JOB_ATTR, job_id(number));
}

inline std::string requested(std::initializer_list<const char *> names)
{
    std::string values;
    // Only the first value carries the attribute's name. An empty name marks a further value of
    // the same attribute.
    for (const char *name : names)
        values += keyword(values.empty() ? "requested-attributes" : "", name);
    return values;
}

// Values of "job-state".
const std::string job_pending = "3", job_held = "4", job_processing = "5", job_stopped = "6",
                  job_canceled = "7", job_aborted = "8", job_completed = "9";

class ipp_test : public printer_test {
protected:
    // For two and a half minutes at most.
    [[nodiscard]] bool wait_for_job_state(std::uint32_t number, const std::string &state)
    {
        // 600 rounds of 250 ms make 150 s. Each round asks about the job as CUPS, which can
        // release a held answer, so tests that depend on who has asked wait for the panel's status
        // or for idle instead.
        for (int i = 0; i < 600 && ask_about_job(number)["job-state"] != state; ++i)
            board.run_for(250ms);
        return ask_about_job(number)["job-state"] == state;
    }
};
