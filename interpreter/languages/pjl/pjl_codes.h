// pjl_codes.h: the status codes that PJL reports to the host.
#pragma once

enum PJLcode : int {
    PJL_OK = 0,

    // Device status.
    PJL_READY = 10001,
    PJL_STARTING = 10999,
    PJL_TRAY1_REMOVED = 12001,
    PJL_TRAY2_REMOVED = 12201,
    PJL_PAPER_OUT = 4100,  // reported as " 4100"
    PJL_PRINT_OVERRUN = 30017,
    PJL_COVER_OPEN = 40021,
    PJL_PAPER_JAM = 40022,
    PJL_TONER_LOW = 40038,

    // Lines that don't parse.
    PJL_SYNTAX = 20001,  // too few or too many words, or a colon or equals sign out of place
    PJL_UNKNOWN_COMMAND = 20002,
    PJL_UNSUPPORTED_LANGUAGE = 20004,
    PJL_ILLEGAL_CHARACTER = 20006,
    PJL_BAD_WORD = 20008,  // also a CR without its LF
    PJL_BAD_NUMBER = 20009,
    PJL_OPEN_STRING = 20011,
    PJL_NUMBER_STARTS_WITH_POINT = 20012,
    PJL_NUMBER_WITHOUT_DIGIT = 20013,
    PJL_MODIFIER_WITHOUT_VALUE = 20014,
    PJL_OPTION_WITHOUT_VALUE = 20015,
    PJL_TWO_MODIFIERS = 20016,
    PJL_MODIFIER_AFTER_OPTION = 20017,
    PJL_COMMAND_IS_NO_WORD = 20018,
    PJL_UNSUPPORTED_MODIFIER = 20021,
    PJL_OPTION_MISSING = 20023,  // may follow the code of an option that was refused
    PJL_TOO_MANY_OPTIONS = 20024,
    PJL_TWO_POINTS = 20025,
    PJL_GENERAL = 20999,

    // Options and their values.
    PJL_BAD_PERIOD = 25001,
    PJL_TEXT_CUT = 25004,
    PJL_UNKNOWN_OPTION = 25006,
    PJL_NO_VALUE = 25007,
    PJL_WRONG_TYPE = 25008,
    PJL_WRONG_PASSWORD = 25011,
    PJL_ROUNDED = 25012,
    PJL_LIMITED = 25013,  // the nearest value that is allowed was taken
    PJL_OUT_OF_RANGE = 25014,
    PJL_NOT_ALLOWED = 25016,
    PJL_NO_FONTS_THERE = 27001,
    PJL_LOCKED = 27003,  // by the password
    PJL_READONLY = 27004,
    PJL_DEFAULT_ONLY = 27005,

    // Files. PJLisFileError() needs these to stay the highest.
    PJLFS_GENERAL = 32000,
    PJLFS_DISK_FULL = 32002,
    PJLFS_NOT_FOUND = 32003,
    PJLFS_NO_HANDLE = 32004,
    PJLFS_DATA_MISSING = 32005,  // a download ended early
    PJLFS_EXISTS = 32006,
    PJLFS_BAD_NAME = 32007,
    PJLFS_READ_ONLY = 32012,
    PJLFS_BAD_DISK = 32015,
    PJLFS_BAD_PARAMETER = 32017,
    PJLFS_STALE_HANDLE = 32020,
    PJLFS_INTERNAL = 32024,
    PJLFS_WRITE_PROTECTED = 32026,
    PJLFS_NO_MEMORY = 32053,
    PJLFS_UNKNOWN_VOLUME = 32054,
    PJLFS_HARDWARE = 32056
};

constexpr bool PJLisFileError(int code)
{
    return code >= PJLFS_GENERAL;
}
