#include "common/services/jobs/smjob_cmd.h"

#include <cstring>
#include <string_view>

#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/files/ufs/ufs.h"
#include "common/services/jobs/smjob.h"
#include "common/services/jobs/smjob_log.h"
#include "common/services/jobs/smjob_mgr.h"
#include "common/services/jobs/smjob_names.h"
#include "common/services/jobs/smjob_pif.h"
#include "common/services/jobs/smjob_table.h"
#include "common/services/jobs/values/smjob_values.h"

namespace {

constexpr std::int32_t scan_wait_ms = 25000;

std::uint32_t jobs_created = 0;

// A handler that wants exactly that many arguments. Its lines begin with the command's name.
template <int count, int (*run)(const char *name, char **arguments)>
int with_arguments(int argc, char **argv)
{
    return argc == count + 1 ? run(argv[0], argv + 1) : CMD_USAGE_ERROR;
}

// --- get_config

smjob_type_t parse_type(std::string_view word)
{
    if (word == "PRINT")
        return SMJOB_TYPE_PRINT;
    if (word == "SCAN")
        return SMJOB_TYPE_SCAN;
    if (word == "FAXIN")
        return SMJOB_TYPE_FAXIN;
    if (word == "FAXOUT")
        return SMJOB_TYPE_FAXOUT;
    return SMJOB_TYPE_UNSPECIFIED;
}

// Prints one supported value, and returns the getter's result.
using value_printer = int (*)(const char *name, smjob_type_t type, std::uint32_t index);

template <value_printer print>
int show_value(int argc, char **argv, smjob_type_t type)
{
    std::uint32_t index;
    if (str_to_u32(argv[argc - 1], &index) != 0) {
        cmd_printf("%s ERROR : Invalid index = %s \n", argv[0], argv[argc - 1]);
        return CMD_USAGE_ERROR;
    }
    if (int result = print(argv[0], type, index); result != SMJOB_OK)
        cmd_printf(result == SMJOB_INDEX_END ? "%s: ERROR: bad index \n" : "%s: ERROR: \n",
                   argv[0]);
    return CMD_OK;
}

template <value_printer print>
int by_type_and_index(int argc, char **argv)
{
    return argc == 3 ? show_value<print>(argc, argv, parse_type(argv[1])) : CMD_USAGE_ERROR;
}

template <value_printer print>
int by_index(int argc, char **argv)
{
    return argc == 2 ? show_value<print>(argc, argv, SMJOB_TYPE_PRINT) : CMD_USAGE_ERROR;
}

// Prints the value that a getter with this result has filled in. Returns the result.
template <typename Value>
int print_if_ok(int result, const char *format, const char *name, const Value &value)
{
    if (result != SMJOB_OK)
        return result;
    if constexpr (std::is_enum_v<Value>)
        cmd_printf(format, name, smjob_name(value));
    else
        cmd_printf(format, name, value);
    return result;
}

int print_compression(const char *name, smjob_type_t type, std::uint32_t index)
{
    const char *value;
    int result = smjob_get_supported_compression(type, index, &value);
    return print_if_ok(result, "%s: compression: %s \n", name, value);
}

int print_format(const char *name, smjob_type_t type, std::uint32_t index)
{
    const char *value;
    int result = smjob_get_supported_format(type, index, &value);
    return print_if_ok(result, "%s: format: %s \n", name, value);
}

int print_orientation(const char *name, smjob_type_t type, std::uint32_t index)
{
    smjob_orientation_t value;
    int result = smjob_get_supported_orientation(type, index, &value);
    return print_if_ok(result, "%s: orientation: %s \n", name, value);
}

int print_resolution(const char *name, smjob_type_t type, std::uint32_t index)
{
    smjob_resolution_t value;
    int result = smjob_get_supported_resolution(type, index, &value);
    print_if_ok(result, "%s: resolution width: %ld \n", name, value.x);
    print_if_ok(result, "%s: resolution height: %ld \n", name, value.y);
    return print_if_ok(result, "%s: resolution units: %s \n", name, value.units);
}

int print_input_source(const char *name, smjob_type_t, std::uint32_t index)
{
    smjob_input_source_t value;
    int result = smjob_get_supported_input_source(index, &value);
    return print_if_ok(result, "%s: input_source: %s \n", name, value);
}

int print_sides(const char *name, smjob_type_t type, std::uint32_t index)
{
    const char *value;
    int result = smjob_get_supported_sides(type, index, &value);
    return print_if_ok(result, "%s: sides: %s \n", name, value);
}

int print_quality(const char *name, smjob_type_t, std::uint32_t index)
{
    smjob_quality_t value;
    int result = smjob_get_supported_quality(index, &value);
    return print_if_ok(result, "%s: quality: %s \n", name, value);
}

int show_copies(const char *name, char **)
{
    std::uint32_t fewest, most;
    smjob_get_supported_copies(&fewest, &most);
    cmd_printf("%s: min copies = %ld, max copies = %ld \n", name, fewest, most);
    return CMD_OK;
}

int show_collate(const char *name, char **)
{
    bool collates;
    smjob_get_supported_sheet_collate(&collates);
    cmd_printf("%s: sheet collate is %s \n", name, collates ? "TRUE" : "FALSE");
    return CMD_OK;
}

// --- enable_print

int enable_print(const char *name, char **)
{
    smjob_mgr_enable_print();
    cmd_printf("%s: Printing has been turned ON \n", name);
    return CMD_OK;
}

int disable_print(const char *name, char **)
{
    smjob_mgr_disable_print();
    cmd_printf("%s: Printing has been turned OFF \n", name);
    return CMD_OK;
}

int query_print(const char *name, char **)
{
    cmd_printf("%s: Printing is %s \n", name, smjob_mgr_is_print_disabled() ? "OFF" : "ON");
    return CMD_OK;
}

// --- jobs

// The document of "smjob print test".
struct test_file {
    ~test_file()
    {
        int error;
        if (descriptor >= 0)
            ufs_close(&error, descriptor);
    }

    char path[SMJOB_MAX_NAME_LEN];
    int descriptor = -1;
};

int recv_func_CB_dbg(void *buffer, std::uint32_t length, std::uint32_t *timeout_ms, void *user)
{
    const test_file &file = *static_cast<test_file *>(user);
    int error;
    auto got = static_cast<int>(ufs_read(&error, file.descriptor, buffer, length));
    SMJOB_LOG(LOG_DEBUG, "SM JOB CMD: %s: read %ld bytes from file: %s\n", __func__, got,
              file.path);
    *timeout_ms = 1;  // a failure is never a time-out
    return got;
}

void status_func_CB_dbg(std::uint32_t job_id, std::uint32_t events, void *)
{
    SMJOB_LOG(LOG_NOTICE, "SM JOB CMD: %s: job_id = %d, job_events = %d \n", __func__, job_id,
              events);
    smjob_job_status status;
    smjob_get_status(job_id, &status);
    if (events & SMJOB_EVENT_STATE)
        SMJOB_LOG(LOG_NOTICE, "SM JOB CMD: %s: EVENT_STATE: state is %s \n", __func__,
                  smjob_name(status.state));
    if (events & SMJOB_EVENT_STATE_REASONS) {
        SMJOB_LOG(LOG_NOTICE, "SM JOB CMD: %s: EVENT_STATE_REASONS: num_reasons = %ld, ", __func__,
                  status.num_reasons);
        for (std::uint32_t i = 0; i < status.num_reasons; ++i)
            SMJOB_LOG(LOG_NOTICE, "SM JOB CMD: reason = %s \n", smjob_name(status.reasons[i]));
    }
    if (events & SMJOB_EVENT_KOCTETS_PROCESSED)
        SMJOB_LOG(LOG_NOTICE,
                  "SM JOB CMD: %s: EVENT_STATE_KOCTETS_PROCESSED: koctets_processed = %ld \n",
                  __func__, status.koctets_processed);
    if (events & SMJOB_EVENT_SHEETS_COMPLETED)
        SMJOB_LOG(LOG_NOTICE,
                  "SM JOB CMD: %s: EVENT_STATE_SHEETS_COMPLETED: sheets_completed = %ld \n",
                  __func__, status.sheets_completed);
}

// Prints the ticket. Returns the job's id, or 0.
std::uint32_t create_debug_job(smjob_type_t type, std::uint32_t event_mask)
{
    smjob_job_ticket ticket;
    smjob_get_default_ticket(type, &ticket);
    dbg_sprintf(ticket.job_name, "smjob_debug_job_%lu", jobs_created);
    dbg_sprintf(ticket.originating_user_name, "smjob_debug_user_%lu", jobs_created);
    ++jobs_created;
    smjob_cmd_dump_ticket(ticket);
    return smjob_create(&ticket, status_func_CB_dbg, event_mask, nullptr);
}

int report_no_job(const char *name)
{
    cmd_printf("%s ERROR : Invalid job_id returned from smjob_create \n", name);
    return CMD_ERROR;
}

void show_default_ticket()
{
    smjob_job_ticket ticket;
    smjob_get_default_ticket(SMJOB_TYPE_PRINT, &ticket);
    smjob_cmd_dump_ticket(ticket);
}

int show_default_doc_ticket(const char *name, char **)
{
    std::uint32_t job_id = create_debug_job(SMJOB_TYPE_PRINT, 0);
    smjob_doc_ticket ticket;
    if (job_id == 0 || smjob_get_default_doc_ticket(job_id, &ticket) != SMJOB_OK)
        return report_no_job(name);
    smjob_cmd_dump_doc_ticket(ticket);
    smjob_cancel(job_id);
    return CMD_OK;
}

int create_job(const char *name, char **)
{
    std::uint32_t job_id = create_debug_job(SMJOB_TYPE_PRINT, SMJOB_EVENT_STATE);
    cmd_printf(job_id != 0 ? "%s job_id = %ld returned from smjob_create \n"
                           : "%s ERROR : Invalid job_id = %ld returned from smjob_create \n",
               name, job_id);
    return job_id != 0 ? CMD_OK : CMD_ERROR;
}

bool cancel(std::uint32_t job_id)
{
    return smjob_cancel(job_id) != SMJOB_FAIL;
}

int cancel_current(const char *name, char **)
{
    std::uint32_t job_id = smjob_pif_get_cur_job_id();
    if (job_id == 0) {
        cmd_printf("%s ERROR : Invalid current jobid = 0 \n", name);
        return CMD_ERROR;
    }
    cmd_printf(cancel(job_id) ? "%s: Successfully cancelled current job \n"
                              : "%s: ERROR Could not cancel current job \n",
               name);
    return CMD_OK;
}

int cancel_by_id(const char *name, char **arguments)
{
    std::uint32_t job_id;
    bool is_number = str_to_u32(arguments[0], &job_id) == 0;  // else `job_id` is 0
    if (job_id == 0 || job_id > smjob_most_job_id) {
        cmd_printf(is_number ? "%s ERROR : Invalid jobid = %s \n" : "%s ERROR : Bad jobid = %s \n",
                   name, arguments[0]);
        return CMD_USAGE_ERROR;
    }
    cmd_printf(cancel(job_id) ? "%s: Successfully cancelled job with ID = %ld \n"
                              : "%s: ERROR Could not cancel job with ID = %ld \n",
               name, job_id);
    return CMD_OK;
}

bool is_jpeg_file(const char *name, const char *file_name)
{
    const char *dot = std::strrchr(file_name, '.');
    const char *suffix = dot ? dot + 1 : "";
    bool is_jpeg = str_equal_nocase(suffix, "jpeg") || str_equal_nocase(suffix, "jpg");
    cmd_printf("%s SUFFIX = %s \n", name, suffix);
    cmd_printf(is_jpeg ? "%s is_jpeg is TRUE \n" : "%s is_other is TRUE \n", name);
    return is_jpeg;
}

// Returns when the job has finished, or the command is stopped.
void wait_for_job(std::uint32_t job_id)
{
    constexpr std::uint32_t poll_ticks = 10;
    smjob_job_status status;
    while (smjob_get_status(job_id, &status) == SMJOB_OK && !smjob_is_finished(status.state) &&
           cmd_sleep(poll_ticks)) {
    }
}

int print_test(const char *name, char **arguments)
{
    test_file file;
    int error;
    dbg_snprintf(file.path, sizeof file.path, "/tmp/%s", arguments[0]);
    bool is_jpeg = is_jpeg_file(name, arguments[0]);
    file.descriptor = ufs_open(&error, file.path, UFS_READ_ONLY);
    if (file.descriptor < 0) {
        cmd_printf("%s ERROR : Could not open file: %s\n", name, file.path);
        SMJOB_LOG(LOG_INFO, "SM JOB CMD: %s ERROR : Could not open file: %s\n", name, file.path);
        return CMD_ERROR;
    }

    std::uint32_t job_id = create_debug_job(SMJOB_TYPE_PRINT, SMJOB_EVENT_STATE);
    smjob_doc_ticket ticket;
    if (job_id == 0 || smjob_get_default_doc_ticket(job_id, &ticket) != SMJOB_OK)
        return report_no_job(name);
    smjob_set_text(ticket.name, file.path);
    if (is_jpeg)
        smjob_set_text(ticket.format, "image/jpeg");
    ticket.recv_func = recv_func_CB_dbg;
    ticket.recv_user = &file;
    smjob_cmd_dump_doc_ticket(ticket);
    if (smjob_add_document(job_id, &ticket, true) == 0) {
        cmd_printf("%s ERROR : Invalid doc_id returned from smjob_create \n", name);
        return CMD_ERROR;
    }
    wait_for_job(job_id);
    smjob_detach(job_id);
    return CMD_OK;
}

int scan_test(const char *name, char **)
{
    std::uint32_t job_id =
        create_debug_job(SMJOB_TYPE_SCAN, SMJOB_EVENT_STATE | SMJOB_EVENT_SCAN_DATA_READY);
    if (job_id == 0) {
        cmd_printf("%s ERROR : smjob_create failed! \n", name);
        return CMD_ERROR;
    }
    cmd_printf("%s : smjob_create job_id=%d \n", name, job_id);
    std::int32_t total = 0;
    for (int count = 0;; ++count) {
        void *data;
        std::int32_t length;
        int result = smjob_retrieve_image(job_id, &data, &length, scan_wait_ms);
        if (length <= 0) {
            cmd_printf("%s : done retrieving image (size=%d, len=%d, sm_res=%d) \n", name, total,
                       length, result);
            return CMD_OK;
        }
        mem_free(data);
        total += length;
        cmd_printf("####%d: len=%d \n", count, length);
    }
}

void say_test()
{
    cmd_printf("This is a test, only a test\n");
}

constexpr char config_help[] = "Get the oem config settings";
constexpr char typed_usage[] = "<PRINT|SCAN|FAXIN|FAXOUT> <#>";
constexpr char typed_notes[] =
    "Must specify the job type (PRINT|SCAN|FAXIN|FAXOUT), and an index number";
constexpr char print_index_notes[] = "Must specify an index number, print only";

constexpr cmd_definition group(const char *path)
{
    return {.path = path, .access = cmd_harmless};
}

constexpr cmd_definition config(const char *path, const char *usage, const char *notes,
                                cmd_handler handler)
{
    return {.path = path,
            .help = config_help,
            .usage = usage,
            .notes = notes,
            .handler = handler,
            .access = cmd_harmless};
}

constexpr cmd_definition query(const char *path, const char *help, cmd_handler handler)
{
    return {.path = path, .help = help, .handler = handler, .access = cmd_harmless};
}

// What changes something is for the serial console only.
constexpr cmd_definition action(const char *path, const char *help, cmd_handler handler,
                                const char *usage = nullptr)
{
    return {.path = path, .help = help, .usage = usage, .handler = handler};
}

constexpr cmd_definition commands[] = {
    group("smjob"),
    query("smjob test", "Run the smjob test", cmd_without_arguments<say_test>),

    group("smjob ticket"),
    group("smjob ticket default"),
    query("smjob ticket default print", "Display the default print job ticket",
          cmd_without_arguments<show_default_ticket>),
    group("smjob doc"),
    group("smjob doc default"),
    action("smjob doc default print", "Display the default print document ticket",
           with_arguments<0, show_default_doc_ticket>),

    group("smjob get_config"),
    config("smjob get_config compression", typed_usage, typed_notes,
           by_type_and_index<print_compression>),
    config("smjob get_config format", typed_usage, typed_notes, by_type_and_index<print_format>),
    config("smjob get_config orientation", typed_usage, typed_notes,
           by_type_and_index<print_orientation>),
    config("smjob get_config resolution", typed_usage, typed_notes,
           by_type_and_index<print_resolution>),
    config("smjob get_config input_source", "<#>", "Must specify an index number, scan only",
           by_index<print_input_source>),
    config("smjob get_config copies", nullptr, "Print only", with_arguments<0, show_copies>),
    config("smjob get_config collate", nullptr, "Print only", with_arguments<0, show_collate>),
    config("smjob get_config sides", "<#>", print_index_notes, by_index<print_sides>),
    config("smjob get_config quality", "<#>", print_index_notes, by_index<print_quality>),

    group("smjob enable_print"),
    action("smjob enable_print on", "Turn printing on", with_arguments<0, enable_print>),
    action("smjob enable_print off", "Turn printing off", with_arguments<0, disable_print>),
    query("smjob enable_print query", "Query whether printing is on or off",
          with_arguments<0, query_print>),

    group("smjob create"),
    action("smjob create job", "Create a new job with a default job ticket",
           with_arguments<0, create_job>),
    group("smjob cancel"),
    action("smjob cancel current", "Cancel the current print job",
           with_arguments<0, cancel_current>),
    action("smjob cancel jobid", "Cancel a particular job by job ID",
           with_arguments<1, cancel_by_id>, "<job ID number>"),

    group("smjob dump"),
    query("smjob dump print", "Dump info on all jobs in the job print list",
          cmd_without_arguments<smjob_cmd_dump_print_list>),
    query("smjob dump complete", "Dump info on all jobs in the complete list of jobs",
          cmd_without_arguments<smjob_cmd_dump_complete_list>),
    query("smjob dump stack", "Dump info on all jobs in the job history stack",
          cmd_without_arguments<smjob_cmd_dump_stack>),
    query("smjob dump all", "Dump info on all jobs in all the lists",
          cmd_without_arguments<smjob_cmd_dump_print_list, smjob_cmd_dump_complete_list,
                                smjob_cmd_dump_stack>),

    group("smjob print"),
    action("smjob print test", "Step through the smjob api flow with a file on filesystem",
           with_arguments<1, print_test>, "<filename>"),
    action("smjob scan", nullptr, with_arguments<0, scan_test>),
};

}  // namespace

void smjob_cmd_init()
{
    cmd_register_all(commands);
}
