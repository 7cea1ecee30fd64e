#include "interpreter/runtime/options/option_tables.h"

#include <array>
#include <climits>
#include <string_view>

namespace {

// Value lists, each with the value id of its first name: in options.h, or here where no code
// compares with the values. The rows count the value ids up and the stored indexes down to 0.
template <std::size_t count>
consteval std::array<OMenumRow, count> value_list(int first, const char *const (&names)[count])
{
    std::array<OMenumRow, count> rows{};
    for (std::size_t i = 0; i < count; ++i)
        rows[i] = {first + static_cast<int>(i), {names[i]}, static_cast<int>(count - 1 - i)};
    return rows;
}

constexpr auto pcl_modes = value_list(OMpclMode::HEX, {"HEX", "PCL"});
constexpr auto flow_controls = value_list(7, {"BOTH", "SOFT", "HARD", "NONE"});
constexpr auto parities = value_list(11, {"ODD", "EVEN", "NONE"});
constexpr auto serial_interfaces = value_list(14, {"RS422", "RS232"});
constexpr auto data_protocols = value_list(16, {"TBCP", "RAW", "NORMAL"});
constexpr auto emulations =
    value_list(OMemulation::SNIFFER,
               {"SNIFFER", "APPL", "PJL", "QA", "IMG", "XPS", "PDFEM", "PS", "PCL5", "NONE"});
constexpr auto output_bins =
    value_list(OMoutputBin::OFFSETBIN, {"OFFSETBIN", "FACEUPBIN", "FACEDOWNBIN", "STANDARDBIN"});
constexpr auto symbol_sets = value_list(
    33,
    {"WINCYR",  "WINGRK",  "WINARB", "PC866U", "PC866",  "PC864",  "PC862",   "PC851", "HEBREW8",
     "HEBREW7", "PC8GR",   "GREEK8", "ISOCYR", "ISOHEB", "ISOGRK", "ARABIC8", "UCS2",  "MCTEXT",
     "WINBALT", "ISOL9",   "PC858",  "ROMAN9", "WIN30",  "ISO69",  "ISO60",   "ISO21", "ISO17",
     "ISO15",   "ISO11",   "ISO6",   "ISO4",   "LEGAL",  "PIFONT", "PSMATH",  "MATH8", "MSPUBL",
     "PSTEXT",  "DESKTOP", "WINL5",  "WINL2",  "WINL1",  "PC1004", "PC8TK",   "PC852", "PC850",
     "PC8DN",   "PC8",     "PC775",  "ISOL6",  "ISOL5",  "ISOL2",  "ISOL1",   "ROMAN8"});
constexpr auto paper_types =
    value_list(OMpaperType::LABELS,
               {"LABELS", "PREPRINTED", "CARDSTOCK", "TRANSPARENCY", "ENVELOPE", "TOUGH", "PLAIN"});
constexpr auto envelope_sizes = value_list(93, {"CUSTOM", "A6", "MONARCH", "DL", "C5", "COM10"});
constexpr auto tray_states =
    value_list(OMtrayInserted::INUNKNOWN, {"INUNKNOWN", "INEMPTY", "OUT", "IN"});
constexpr auto tray_locks = value_list(OMtrayLock::LOCKED, {"LOCKED", "UNLOCKED"});
constexpr auto paper_sources = value_list(
    OMpaperSource::TRAYPHOTO, {"TRAYPHOTO", "TRAY4", "TRAY3", "ENVELOPE", "OPTIONAL", "MANUALENV",
                               "MANUALFEED", "BOTH", "TRAY2", "TRAY1", "EJECT"});
constexpr auto personalities =
    value_list(OMpersonality::APPL,
               {"APPL", "PCLXL", "HEXTRACE", "DIRECTIMAGE", "PDFEM", "POSTSCRIPT", "PCL", "AUTO"});
constexpr auto densities =
    value_list(OMdensity::LEVEL4, {"LEVEL4", "LEVEL3", "LEVEL2", "LEVEL1", "LEVEL0"});
constexpr auto page_preferences = value_list(129, {"OFF", "A4", "LEGAL", "LETTER"});
constexpr auto clearable_warnings = value_list(133, {"ON", "JOB"});
constexpr auto binding_edges = value_list(OMbindingEdge::SHORTEDGE, {"SHORTEDGE", "LONGEDGE"});
constexpr auto render_models = value_list(OMrenderModel::G2, {"G2", "G1", "NONE"});
constexpr auto output_modes = value_list(OMoutputMode::FORCE, {"FORCE", "AUTO", "UNSPECIFIED"});
constexpr auto print_scalings = value_list(OMprintScaling::FIT, {"FIT", "FILL", "AUTO", "NONE"});
constexpr auto orientations =
    value_list(OMorientationRequested::REVERSEPORTRAIT,
               {"REVERSEPORTRAIT", "REVERSELANDSCAPE", "LANDSCAPE", "PORTRAIT", "AUTO"});
constexpr auto papers = value_list(OMpaper::UNKNOWN, {"UNKNOWN",
                                                      "A5L",
                                                      "B6",
                                                      "ZL",
                                                      "BIG32K",
                                                      "S32K",
                                                      "PCL5CUSTOM",
                                                      "SIXTEENK195X270",
                                                      "SIXTEENK184X260",
                                                      "OFICIO",
                                                      "FOLIO",
                                                      "STATEMENT",
                                                      "JPOST",
                                                      "CUSTOM",
                                                      "JISB5",
                                                      "C6",
                                                      "C5",
                                                      "DL",
                                                      "MONARCH",
                                                      "COM10",
                                                      "LEGAL",
                                                      "LETTER",
                                                      "EXECUTIVE",
                                                      "B5",
                                                      "A4",
                                                      "A6",
                                                      "A5",
                                                      "MONSTER"});
constexpr auto languages =
    value_list(180, {"RUSSIAN", "PORTUGUESE", "ITALIAN", "FRENCH", "SPANISH", "ENGLISH", "GERMAN"});

static_assert(papers.back().value == OMpaper::MONSTER);
static_assert(personalities.back().value == OMpersonality::AUTO);

consteval int index_of(std::span<const OMenumRow> values, std::string_view name)
{
    for (const OMenumRow &row : values)
        if (row.names[0] == name)
            return row.index;
    throw "the list has no value of this name";
}

// All integers from `low` to `high`. The store keeps the distance from `low`.
template <int low, int high>
constexpr OMintRow range[] = {
    {.r_low = low, .r_high = high, .r_by = 1, .r_ilow = 0, .r_ihigh = high - low, .r_iby = 1}};

// The only values that an option can take, from the highest to the lowest.
template <std::size_t count>
consteval std::array<OMintRow, count> values_down(const int (&values)[count])
{
    std::array<OMintRow, count> rows{};
    for (std::size_t i = 0; i < count; ++i) {
        int index = static_cast<int>(count - 1 - i);
        rows[i] = {.r_low = values[i],
                   .r_high = values[i],
                   .r_by = 0,
                   .r_ilow = index,
                   .r_ihigh = index,
                   .r_iby = 0};
    }
    return rows;
}

constexpr auto bauds = values_down({57600, 38400, 19200, 9600, 4800, 2400, 1200, 600, 300});
constexpr auto data_bits = values_down({8, 7});
constexpr auto stop_bits = values_down({2, 1});
constexpr auto resolutions = values_down({1200, 600, 300});
constexpr auto pixel_depths = values_down({2, 1, 0});
constexpr auto truths = values_down({1, 0});

// Where the values live.
template <int entity, int option>
int current_number;
template <int entity, int option>
int default_number;
template <int entity, int option, int size>
char current_string[size];
template <int entity, int option, int size>
char default_string[size];

// The records of one entity's options. Bit offsets and widths are those of the default in the
// store; factory values are given as numbers or names.
template <int entity>
struct options_of {
    template <int option>
    static consteval OMoption record(OMkind kind, int factory, int bitOffset, int bitWidth,
                                     std::span<const OMintRow> ranges,
                                     std::span<const OMenumRow> values)
    {
        return {.id = option,
                .kind = kind,
                .size = 0,
                .factory = factory,
                .factoryText = nullptr,
                .current = {.number = &current_number<entity, option>},
                .defaultPlace = {.number = &default_number<entity, option>},
                .bitOffset = bitOffset,
                .bitWidth = bitWidth,
                .ranges = ranges,
                .values = values};
    }

    template <int option>
    static consteval OMoption stored_int(int bitOffset, int bitWidth, int factory,
                                         std::span<const OMintRow> ranges)
    {
        return record<option>(OMSTORED_INT, factory, bitOffset, bitWidth, ranges, {});
    }

    template <int option>
    static consteval OMoption stored_bool(int bitOffset, int factory)
    {
        return stored_int<option>(bitOffset, 1, factory, truths);
    }

    template <int option>
    static consteval OMoption stored_enum(int bitOffset, int bitWidth, std::string_view factory,
                                          std::span<const OMenumRow> values)
    {
        return record<option>(OMSTORED_ENUM, index_of(values, factory), bitOffset, bitWidth, {},
                              values);
    }

    template <int option>
    static consteval OMoption volatile_int(int factory, std::span<const OMintRow> ranges)
    {
        return record<option>(OMVOLATILE_INT, factory, 0, 0, ranges, {});
    }

    template <int option>
    static consteval OMoption volatile_enum(std::string_view factory,
                                            std::span<const OMenumRow> values)
    {
        return record<option>(OMVOLATILE_ENUM, index_of(values, factory), 0, 0, {}, values);
    }

    template <int option, int size>
    static consteval OMoption string(OMkind kind, int bitOffset, const char *factory)
    {
        return {.id = option,
                .kind = kind,
                .size = size,
                .factory = 0,
                .factoryText = factory,
                .current = {.string = current_string<entity, option, size>},
                .defaultPlace = {.string = default_string<entity, option, size>},
                .bitOffset = bitOffset,
                .bitWidth = size * 8,
                .ranges = {},
                .values = {}};
    }

    template <int option, int size>
    static consteval OMoption volatile_string(const char *factory)
    {
        return string<option, size>(OMVOLATILE_STRING, 0, factory);
    }
};

// What every port has; its stored fields lie side by side from `first_bit` on.
template <int port>
consteval std::array<OMoption, 6> port_options(int first_bit)
{
    using options = options_of<port>;
    return {options::template volatile_int<OMEnabled>(1, truths),
            options::template volatile_int<OMOn>(1, truths),
            options::template stored_bool<OMSNIFFEnabled>(first_bit + 5, 1),
            options::template stored_bool<BINARYPS>(first_bit + 4, 0),
            options::template volatile_string<OMOutputDevice, 18>("()"),
            options::template stored_enum<OMEMULATION>(first_bit, 4, "PCL5", emulations)};
}

template <int port>
consteval OMoption data_protocol(int bitOffset)
{
    return options_of<port>::template stored_enum<OMDataProto>(bitOffset, 2, "TBCP",
                                                               data_protocols);
}

template <int port>
consteval std::array<OMoption, 8> serial_options(int protocol_offset)
{
    using options = options_of<port>;
    return {options::template volatile_int<OMCheckParity>(0, truths),
            data_protocol<port>(protocol_offset),
            options::template volatile_enum<OMSERIALIF>("RS232", serial_interfaces),
            options::template volatile_int<OMBAUD>(9600, bauds),
            options::template volatile_int<OMDATABITS>(8, data_bits),
            options::template volatile_int<OMSTOPBITS>(1, stop_bits),
            options::template volatile_enum<OMPARITY>("NONE", parities),
            options::template volatile_enum<OMFLOWCNTL>("HARD", flow_controls)};
}

template <std::size_t first, std::size_t second>
consteval std::array<OMoption, first + second> join(const std::array<OMoption, first> &head,
                                                    const std::array<OMoption, second> &tail)
{
    std::array<OMoption, first + second> all{};
    for (std::size_t i = 0; i < first; ++i)
        all[i] = head[i];
    for (std::size_t i = 0; i < second; ++i)
        all[first + i] = tail[i];
    return all;
}

constexpr auto local_talk = port_options<OMLOCALTALK>(168);
constexpr auto ether_talk = port_options<OMETHERTALK>(174);
constexpr auto laser_iii = port_options<OMLASERIII>(180);
constexpr auto usb = join(
    port_options<OMUSB>(189),
    std::array{data_protocol<OMUSB>(187), options_of<OMUSB>::stored_bool<OMENABLE1284>(186, 1)});
constexpr auto fax = port_options<OMFAX>(195);
constexpr auto parallel =
    join(port_options<OMPARALLEL>(206),
         std::array{options_of<OMPARALLEL>::stored_bool<OMHandshake>(205, 0),
                    data_protocol<OMPARALLEL>(203),
                    options_of<OMPARALLEL>::stored_bool<OMHIGHSPEED>(202, 1),
                    options_of<OMPARALLEL>::stored_bool<OMENABLE1284>(201, 1)});
constexpr auto serial_b = join(port_options<OMSERIALB>(214), serial_options<OMSERIALB>(212));
constexpr auto serial = join(port_options<OMSERIAL>(222), serial_options<OMSERIAL>(220));
constexpr auto io_web = port_options<OMIOWEB>(228);
constexpr auto io_fs = port_options<OMIOFS>(234);
constexpr auto socket = join(port_options<OMSOCKET>(242), std::array{data_protocol<OMSOCKET>(240)});
constexpr auto spool = join(port_options<OMSPOOL>(250), std::array{data_protocol<OMSPOOL>(248)});
constexpr auto sec_disk =
    join(port_options<OMSECDISK>(258), std::array{data_protocol<OMSECDISK>(256)});
constexpr auto direct = join(port_options<OMDIRECT>(266), std::array{data_protocol<OMDIRECT>(264)});
constexpr auto null = port_options<OMNULL>(272);

constexpr int pc8_symbol_set = 10 * 32 + 'U' - '@';  // "10U", as PCL codes it

using pcl = options_of<OMHPPCL4>;
constexpr OMoption pcl_options[] = {
    pcl::stored_enum<FPSYMSET>(412, 6, "PC8", symbol_sets),
    pcl::stored_int<OMORIENT>(410, 2, 0, range<0, 3>),
    pcl::stored_int<OMSYMSET>(395, 15, pc8_symbol_set, range<0, 32767>),
    pcl::stored_int<OMVMI>(364, 31, 1200, range<0, INT_MAX>),
    pcl::stored_int<OMFONTPITCH>(333, 31, 1000, range<0, INT_MAX>),
    pcl::stored_int<OMFONTSIZE>(302, 31, 1200, range<0, INT_MAX>),
    pcl::stored_bool<OMWIDEA4>(301, 0),
    pcl::stored_int<OMFONTSRC>(298, 3, 1, range<1, 6>),
    pcl::stored_int<OMFONTNUM>(280, 18, 23, range<0, 132767>),
    pcl::stored_bool<OMPCLFONTSMOOTH>(279, 1),
    pcl::stored_enum<OMPCLMODE>(278, 1, "PCL", pcl_modes),
};

using qa = options_of<OMQA>;
constexpr OMoption qa_options[] = {
    qa::volatile_int<OMDOTAGLINE>(0, truths),
    qa::volatile_int<OMSTRIPE>(0, range<0, INT_MAX>),
    qa::volatile_string<OMFILENAME, 129>(""),
    qa::volatile_string<OMTAGLINE, 129>(""),
    qa::volatile_int<OMFILTERPIXEL>(0, range<0, INT_MAX>),
    qa::volatile_int<OMBFALLOCDEBUG>(0, range<0, INT_MAX>),
};

using printer = options_of<OMPRINTER>;
constexpr OMoption printer_options[] = {
    printer::stored_enum<OMPAPERSIZE>(505, 5, "LETTER", papers),
    printer::stored_enum<OMORIENTATIONREQUESTED>(502, 3, "AUTO", orientations),
    printer::stored_enum<OMPRINTSCALING>(500, 2, "AUTO", print_scalings),
    printer::stored_int<OMCUSTOMWIDTH>(482, 18, 29718, range<1, 254000>),
    printer::stored_int<OMCUSTOMHEIGHT>(464, 18, 44958, range<1, 254000>),
    printer::stored_int<OMCUSTOMMARGIN>(452, 12, 635, range<0, 2540>),
    printer::volatile_enum<OMOUTPUTMODE>("UNSPECIFIED", output_modes),
    printer::volatile_int<OMSIZEREQUESTED>(1, truths),
    printer::volatile_string<OMJOBOWNER, 256>(""),
    printer::volatile_string<OMTONERMODULUS, 128>(""),
    printer::stored_enum<DENSITY>(449, 3, "LEVEL0", densities),
    printer::stored_enum<OMTRAY1>(448, 1, "UNLOCKED", tray_locks),
    printer::stored_enum<OMTRAY2>(447, 1, "UNLOCKED", tray_locks),
    printer::stored_enum<OMTRAY3>(446, 1, "UNLOCKED", tray_locks),
    printer::volatile_enum<OMTRAY1_INSERTED>("IN", tray_states),
    printer::volatile_enum<OMTRAY2_INSERTED>("IN", tray_states),
    printer::volatile_enum<OMTRAY3_INSERTED>("IN", tray_states),
    printer::volatile_enum<OMTRAY1_SIZE>("LETTER", papers),
    printer::volatile_enum<OMTRAY2_SIZE>("LEGAL", papers),
    printer::volatile_enum<OMTRAY3_SIZE>("A4", papers),
    printer::volatile_enum<OMTRAYPHOTO_SIZE>("LETTER", papers),
    printer::stored_enum<FEEDERSIZE>(441, 5, "LETTER", papers),
    printer::stored_enum<CUSTOMSIZE>(436, 5, "LETTER", papers),
    printer::stored_enum<PAPERTYPE>(433, 3, "PLAIN", paper_types),
    printer::stored_enum<ENVELOPESIZE>(430, 3, "COM10", envelope_sizes),
    printer::stored_enum<TRAY1TYPE>(427, 3, "PLAIN", paper_types),
    printer::stored_enum<TRAY2TYPE>(424, 3, "PLAIN", paper_types),
    printer::stored_enum<TRAY3TYPE>(421, 3, "PLAIN", paper_types),
    printer::stored_enum<ENVELOPETYPE>(418, 3, "PLAIN", paper_types),
};

using system_wide = options_of<OMSYSTEM>;
constexpr OMoption system_options[] = {
    system_wide::stored_enum<OMLANGUAGE>(973, 3, "ENGLISH", languages),
    system_wide::volatile_int<OMONLINE>(0, truths),
    system_wide::stored_int<OMNCOPIES>(963, 10, 1, range<1, 999>),
    system_wide::stored_int<OMQTY>(953, 10, 1, range<1, 999>),
    system_wide::stored_int<OMINPUTTIMEOUT>(922, 31, 300, range<0, INT_MAX>),
    system_wide::stored_int<OMOUTPUTTIMEOUT>(891, 31, 5, range<0, INT_MAX>),
    system_wide::stored_int<OMNPAGES>(860, 31, 0, range<0, INT_MAX>),
    system_wide::stored_int<XRESOLUTION>(858, 2, 600, resolutions),
    system_wide::stored_int<YRESOLUTION>(856, 2, 600, resolutions),
    system_wide::stored_enum<RENDERMODEL>(854, 2, "NONE", render_models),
    system_wide::stored_enum<PCLRENDERMODEL>(852, 2, "G1", render_models),
    system_wide::stored_enum<PJLRENDERMODEL>(850, 2, "NONE", render_models),
    system_wide::stored_int<OMPIXELDEPTH>(848, 2, 2, pixel_depths),
    system_wide::volatile_int<OMFOREVER>(1, truths),
    system_wide::stored_bool<OMMANUALFEED>(847, 0),
    system_wide::stored_int<OMPLANESINUSE>(845, 2, 0, range<0, 3>),
    system_wide::stored_int<OMPASSWORD>(829, 16, 0, range<0, 65535>),
    system_wide::stored_bool<OMCPLOCK>(828, 0),
    system_wide::stored_bool<OMDISKLOCK>(827, 0),
    system_wide::stored_bool<OMAUTOCONT>(826, 0),
    system_wide::volatile_int<OMDUPLEXERPRESENT>(1, truths),
    system_wide::stored_bool<OMDUPLEX>(825, 0),
    system_wide::stored_enum<OMBINDINGEDGE>(824, 1, "LONGEDGE", binding_edges),
    system_wide::stored_bool<OMJAMRECOVERY>(823, 1),
    system_wide::stored_bool<OMRESENHANCE>(822, 0),
    system_wide::stored_enum<OMCLRWARN>(821, 1, "ON", clearable_warnings),
    system_wide::stored_enum<OMPJLPAGEP>(819, 2, "OFF", page_preferences),
    system_wide::stored_enum<OMPERSONALITY>(816, 3, "AUTO", personalities),
    system_wide::volatile_enum<OMPAPERSRC>("TRAY1", paper_sources),
    system_wide::volatile_string<OMPIPELINE, 33>("PIPELINE"),
    system_wide::string<OMPrinterName, 33>(OMSTORED_STRING, 552, "Jux"),
    system_wide::stored_int<OMSerialNumber>(521, 31, 1, range<0, INT_MAX>),
    system_wide::stored_bool<OMDOPRINT>(520, 1),
    system_wide::stored_int<NCPU>(514, 6, -1, range<-1, 32>),
    system_wide::stored_bool<OMSTATEPRESERVATION>(513, 0),
    system_wide::stored_enum<OUTPUTDEST>(511, 2, "STANDARDBIN", output_bins),
    system_wide::stored_bool<OMBLANKSUPPRESS>(510, 0),
};

// By OMentityId, which begins at 1. OMSYSSERV has no options.
constexpr std::span<const OMoption> entities[] = {
    {},    {},       pcl_options, local_talk, ether_talk, laser_iii,       usb,
    fax,   parallel, serial_b,    serial,     io_web,     io_fs,           socket,
    spool, sec_disk, direct,      null,       qa_options, printer_options, system_options};
static_assert(std::size(entities) == OMMAXENTITY + 1);

// The options that PJL resets, in this order. Those of every port stand here once.
constexpr OMkey before_ports[] = {
    {OMFONTNUM, OMHPPCL4},  {OMFONTSRC, OMHPPCL4},      {OMWIDEA4, OMHPPCL4},
    {OMFONTSIZE, OMHPPCL4}, {OMFONTPITCH, OMHPPCL4},    {OMVMI, OMHPPCL4},
    {OMSYMSET, OMHPPCL4},   {OMORIENT, OMHPPCL4},       {OMBLANKSUPPRESS, OMSYSTEM},
    {OMENABLE1284, OMUSB},  {OMENABLE1284, OMPARALLEL}, {OMHIGHSPEED, OMPARALLEL},
};
constexpr int of_every_port[] = {OMEMULATION, BINARYPS, OMSNIFFEnabled};
constexpr OMkey after_ports[] = {
    {OMTRAY3, OMPRINTER},
    {OMTRAY2, OMPRINTER},
    {OMTRAY1, OMPRINTER},
    {OMSTATEPRESERVATION, OMSYSTEM},
    {OMPAPERSRC, OMSYSTEM},
    {OMPERSONALITY, OMSYSTEM},
    {OMPJLPAGEP, OMSYSTEM},
    {OMCLRWARN, OMSYSTEM},
    {OMDUPLEX, OMSYSTEM},
    {OMAUTOCONT, OMSYSTEM},
    {OMPLANESINUSE, OMSYSTEM},
    {OMMANUALFEED, OMSYSTEM},
    {OMPIXELDEPTH, OMSYSTEM},
    {PJLRENDERMODEL, OMSYSTEM},
    {PCLRENDERMODEL, OMSYSTEM},
    {RENDERMODEL, OMSYSTEM},
    {YRESOLUTION, OMSYSTEM},
    {XRESOLUTION, OMSYSTEM},
    {OMOUTPUTTIMEOUT, OMSYSTEM},
    {OMINPUTTIMEOUT, OMSYSTEM},
    {OMQTY, OMSYSTEM},
    {OMNCOPIES, OMSYSTEM},
    {OMPAPERSIZE, OMPRINTER},
    {OMBINDINGEDGE, OMSYSTEM},
    {PAPERTYPE, OMPRINTER},
    {DENSITY, OMPRINTER},
    {OMJOBOWNER, OMPRINTER},
    {OMTONERMODULUS, OMPRINTER},
    {OMOUTPUTMODE, OMPRINTER},
    {OMSIZEREQUESTED, OMPRINTER},
    {OMORIENTATIONREQUESTED, OMPRINTER},
    {OMCUSTOMWIDTH, OMPRINTER},
    {OMCUSTOMHEIGHT, OMPRINTER},
    {OMCUSTOMMARGIN, OMPRINTER},
};

constexpr int ports = OMNULL - OMLOCALTALK + 1;

consteval auto list_pjl_group()
{
    std::array<OMkey,
               std::size(before_ports) + std::size(of_every_port) * ports + std::size(after_ports)>
        group{};
    std::size_t next = 0;
    for (OMkey key : before_ports)
        group[next++] = key;
    for (int option : of_every_port)
        for (int port = OMLOCALTALK; port <= OMNULL; ++port)
            group[next++] = {option, port};
    for (OMkey key : after_ports)
        group[next++] = key;
    return group;
}

constexpr auto pjl_group = list_pjl_group();

}  // namespace

std::span<const OMoption> OMentityOptions(int entity)
{
    return entities[entity];
}

const OMoption *OMfindOption(int option, int entity)
{
    if (entity < 1 || entity > OMMAXENTITY)
        return nullptr;
    for (const OMoption &record : entities[entity])
        if (record.id == option)
            return &record;
    return nullptr;
}

std::span<const OMkey> OMpjlGroup()
{
    return pjl_group;
}
