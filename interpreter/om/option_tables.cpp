#include "interpreter/om/option_tables.h"

#include <array>
#include <string_view>

namespace {

// Value lists. The rows count the value ids up and the stored indexes down to 0.
template <std::size_t count>
consteval std::array<OMenumRow, count> valueList(int first, const char *const (&names)[count])
{
    std::array<OMenumRow, count> rows{};
    for (std::size_t i = 0; i < count; ++i)
        rows[i] = {first + static_cast<int>(i), {names[i]}, static_cast<int>(count - 1 - i)};
    return rows;
}

constexpr auto pclModes = valueList(OMpclMode::HEX, {"HEX", "PCL"});
constexpr auto flowControls = valueList(7, {"BOTH", "SOFT", "HARD", "NONE"});
constexpr auto parities = valueList(11, {"ODD", "EVEN", "NONE"});
constexpr auto serialInterfaces = valueList(14, {"RS422", "RS232"});
constexpr auto dataProtocols = valueList(16, {"TBCP", "RAW", "NORMAL"});
constexpr auto emulations = valueList(OMemulation::SNIFFER, {"SNIFFER", "APPL", "PJL", "QA", "IMG",
                                                             "XPS", "PDFEM", "PS", "PCL5", "NONE"});
constexpr auto outputBins =
    valueList(OMoutputBin::OFFSETBIN, {"OFFSETBIN", "FACEUPBIN", "FACEDOWNBIN", "STANDARDBIN"});
constexpr auto symbolSets = valueList(
    33,
    {"WINCYR",  "WINGRK",  "WINARB", "PC866U", "PC866",  "PC864",  "PC862",   "PC851", "HEBREW8",
     "HEBREW7", "PC8GR",   "GREEK8", "ISOCYR", "ISOHEB", "ISOGRK", "ARABIC8", "UCS2",  "MCTEXT",
     "WINBALT", "ISOL9",   "PC858",  "ROMAN9", "WIN30",  "ISO69",  "ISO60",   "ISO21", "ISO17",
     "ISO15",   "ISO11",   "ISO6",   "ISO4",   "LEGAL",  "PIFONT", "PSMATH",  "MATH8", "MSPUBL",
     "PSTEXT",  "DESKTOP", "WINL5",  "WINL2",  "WINL1",  "PC1004", "PC8TK",   "PC852", "PC850",
     "PC8DN",   "PC8",     "PC775",  "ISOL6",  "ISOL5",  "ISOL2",  "ISOL1",   "ROMAN8"});
constexpr auto paperTypes =
    valueList(OMpaperType::LABELS,
              {"LABELS", "PREPRINTED", "CARDSTOCK", "TRANSPARENCY", "ENVELOPE", "TOUGH", "PLAIN"});
constexpr auto envelopeSizes = valueList(93, {"CUSTOM", "A6", "MONARCH", "DL", "C5", "COM10"});
constexpr auto trayStates =
    valueList(OMtrayInserted::INUNKNOWN, {"INUNKNOWN", "INEMPTY", "OUT", "IN"});
constexpr auto trayLocks = valueList(OMtrayLock::LOCKED, {"LOCKED", "UNLOCKED"});
constexpr auto paperSources = valueList(
    OMpaperSource::TRAYPHOTO, {"TRAYPHOTO", "TRAY4", "TRAY3", "ENVELOPE", "OPTIONAL", "MANUALENV",
                               "MANUALFEED", "BOTH", "TRAY2", "TRAY1", "EJECT"});
constexpr auto personalities =
    valueList(OMpersonality::APPL,
              {"APPL", "PCLXL", "HEXTRACE", "DIRECTIMAGE", "PDFEM", "POSTSCRIPT", "PCL", "AUTO"});
constexpr auto densities =
    valueList(OMdensity::LEVEL4, {"LEVEL4", "LEVEL3", "LEVEL2", "LEVEL1", "LEVEL0"});
constexpr auto pagePreferences = valueList(129, {"OFF", "A4", "LEGAL", "LETTER"});
constexpr auto clearableWarnings = valueList(133, {"ON", "JOB"});
constexpr auto bindingEdges = valueList(OMbindingEdge::SHORTEDGE, {"SHORTEDGE", "LONGEDGE"});
constexpr auto renderModels = valueList(OMrenderModel::G2, {"G2", "G1", "NONE"});
constexpr auto outputModes = valueList(OMoutputMode::FORCE, {"FORCE", "AUTO", "UNSPECIFIED"});
constexpr auto printScalings = valueList(OMprintScaling::FIT, {"FIT", "FILL", "AUTO", "NONE"});
constexpr auto orientations =
    valueList(OMorientationRequested::REVERSEPORTRAIT,
              {"REVERSEPORTRAIT", "REVERSELANDSCAPE", "LANDSCAPE", "PORTRAIT", "AUTO"});
constexpr auto papers = valueList(OMpaper::UNKNOWN, {"UNKNOWN",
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
    valueList(180, {"RUSSIAN", "PORTUGUESE", "ITALIAN", "FRENCH", "SPANISH", "ENGLISH", "GERMAN"});

static_assert(papers.back().value == OMpaper::MONSTER);
static_assert(personalities.back().value == OMpersonality::AUTO);

consteval int indexOf(std::span<const OMenumRow> values, std::string_view name)
{
    for (const OMenumRow &row : values)
        if (row.names[0] == name)
            return row.index;
    throw "the list has no value of this name";
}

// Integer ranges.
template <int low, int high>
constexpr OMintRow range[] = {{low, high, 1, 0, high - low, 1}};

constexpr int anyNumber = 2147483647;

template <std::size_t count>
consteval std::array<OMintRow, count> valuesDown(const int (&values)[count])
{
    std::array<OMintRow, count> rows{};
    for (std::size_t i = 0; i < count; ++i) {
        int index = static_cast<int>(count - 1 - i);
        rows[i] = {values[i], values[i], 0, index, index, 0};
    }
    return rows;
}

constexpr auto bauds = valuesDown({57600, 38400, 19200, 9600, 4800, 2400, 1200, 600, 300});
constexpr auto dataBits = valuesDown({8, 7});
constexpr auto stopBits = valuesDown({2, 1});
constexpr auto resolutions = valuesDown({1200, 600, 300});
constexpr auto pixelDepths = valuesDown({2, 1, 0});
constexpr auto truths = valuesDown({1, 0});

// Where the values live.
template <int entity, int option>
int currentNumber;
template <int entity, int option>
int defaultNumber;
template <int entity, int option, int size>
char currentString[size + 1];
template <int entity, int option, int size>
char defaultString[size + 1];

// The records of one entity's options.
template <int entity>
struct of {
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
                .current = {.number = &currentNumber<entity, option>},
                .defaultPlace = {.number = &defaultNumber<entity, option>},
                .bitOffset = bitOffset,
                .bitWidth = bitWidth,
                .ranges = ranges,
                .values = values};
    }

    template <int option>
    static consteval OMoption storedInt(int bitOffset, int bitWidth, int factory,
                                        std::span<const OMintRow> ranges)
    {
        return record<option>(OMSTORED_INT, factory, bitOffset, bitWidth, ranges, {});
    }

    template <int option>
    static consteval OMoption storedBool(int bitOffset, int factory)
    {
        return storedInt<option>(bitOffset, 1, factory, truths);
    }

    template <int option>
    static consteval OMoption storedEnum(int bitOffset, int bitWidth, std::string_view factory,
                                         std::span<const OMenumRow> values)
    {
        return record<option>(OMSTORED_ENUM, indexOf(values, factory), bitOffset, bitWidth, {},
                              values);
    }

    template <int option>
    static consteval OMoption volatileInt(int factory, std::span<const OMintRow> ranges)
    {
        return record<option>(OMVOLATILE_INT, factory, 0, 0, ranges, {});
    }

    template <int option>
    static consteval OMoption volatileEnum(std::string_view factory,
                                           std::span<const OMenumRow> values)
    {
        return record<option>(OMVOLATILE_ENUM, indexOf(values, factory), 0, 0, {}, values);
    }

    template <int option, int size>
    static consteval OMoption string(OMkind kind, int bitOffset, const char *factory)
    {
        return {.id = option,
                .kind = kind,
                .size = size,
                .factory = 0,
                .factoryText = factory,
                .current = {.string = currentString<entity, option, size>},
                .defaultPlace = {.string = defaultString<entity, option, size>},
                .bitOffset = bitOffset,
                .bitWidth = size * 8,
                .ranges = {},
                .values = {}};
    }

    template <int option, int size>
    static consteval OMoption volatileString(const char *factory)
    {
        return string<option, size>(OMVOLATILE_STRING, 0, factory);
    }
};

// What every port has; its stored fields lie side by side from `bits` on.
template <int port>
consteval std::array<OMoption, 6> portOptions(int bits)
{
    using options = of<port>;
    return {options::template volatileInt<OMEnabled>(1, truths),
            options::template volatileInt<OMOn>(1, truths),
            options::template storedBool<OMSNIFFEnabled>(bits + 5, 1),
            options::template storedBool<BINARYPS>(bits + 4, 0),
            options::template volatileString<OMOutputDevice, 18>("()"),
            options::template storedEnum<OMEMULATION>(bits, 4, "PCL5", emulations)};
}

template <int port>
consteval OMoption dataProtocol(int bits)
{
    return of<port>::template storedEnum<OMDataProto>(bits, 2, "TBCP", dataProtocols);
}

template <int port>
consteval std::array<OMoption, 8> serialOptions(int protocolBits)
{
    using options = of<port>;
    return {options::template volatileInt<OMCheckParity>(0, truths),
            dataProtocol<port>(protocolBits),
            options::template volatileEnum<OMSERIALIF>("RS232", serialInterfaces),
            options::template volatileInt<OMBAUD>(9600, bauds),
            options::template volatileInt<OMDATABITS>(8, dataBits),
            options::template volatileInt<OMSTOPBITS>(1, stopBits),
            options::template volatileEnum<OMPARITY>("NONE", parities),
            options::template volatileEnum<OMFLOWCNTL>("HARD", flowControls)};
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

constexpr auto localTalk = portOptions<OMLOCALTALK>(168);
constexpr auto etherTalk = portOptions<OMETHERTALK>(174);
constexpr auto laserIII = portOptions<OMLASERIII>(180);
constexpr auto usb =
    join(portOptions<OMUSB>(189),
         std::array{dataProtocol<OMUSB>(187), of<OMUSB>::storedBool<OMENABLE1284>(186, 1)});
constexpr auto fax = portOptions<OMFAX>(195);
constexpr auto parallel =
    join(portOptions<OMPARALLEL>(206),
         std::array{of<OMPARALLEL>::storedBool<OMHandshake>(205, 0), dataProtocol<OMPARALLEL>(203),
                    of<OMPARALLEL>::storedBool<OMHIGHSPEED>(202, 1),
                    of<OMPARALLEL>::storedBool<OMENABLE1284>(201, 1)});
constexpr auto serialB = join(portOptions<OMSERIALB>(214), serialOptions<OMSERIALB>(212));
constexpr auto serial = join(portOptions<OMSERIAL>(222), serialOptions<OMSERIAL>(220));
constexpr auto ioWeb = portOptions<OMIOWEB>(228);
constexpr auto ioFs = portOptions<OMIOFS>(234);
constexpr auto socket = join(portOptions<OMSOCKET>(242), std::array{dataProtocol<OMSOCKET>(240)});
constexpr auto spool = join(portOptions<OMSPOOL>(250), std::array{dataProtocol<OMSPOOL>(248)});
constexpr auto secDisk =
    join(portOptions<OMSECDISK>(258), std::array{dataProtocol<OMSECDISK>(256)});
constexpr auto direct = join(portOptions<OMDIRECT>(266), std::array{dataProtocol<OMDIRECT>(264)});
constexpr auto null = portOptions<OMNULL>(272);

using pcl = of<OMHPPCL4>;
constexpr OMoption pclOptions[] = {
    pcl::storedEnum<FPSYMSET>(412, 6, "PC8", symbolSets),
    pcl::storedInt<OMORIENT>(410, 2, 0, range<0, 3>),
    pcl::storedInt<OMSYMSET>(395, 15, 341, range<0, 32767>),
    pcl::storedInt<OMVMI>(364, 31, 1200, range<0, anyNumber>),
    pcl::storedInt<OMFONTPITCH>(333, 31, 1000, range<0, anyNumber>),
    pcl::storedInt<OMFONTSIZE>(302, 31, 1200, range<0, anyNumber>),
    pcl::storedBool<OMWIDEA4>(301, 0),
    pcl::storedInt<OMFONTSRC>(298, 3, 1, range<1, 6>),
    pcl::storedInt<OMFONTNUM>(280, 18, 23, range<0, 132767>),
    pcl::storedBool<OMPCLFONTSMOOTH>(279, 1),
    pcl::storedEnum<OMPCLMODE>(278, 1, "PCL", pclModes),
};

using qa = of<OMQA>;
constexpr OMoption qaOptions[] = {
    qa::volatileInt<OMDOTAGLINE>(0, truths),
    qa::volatileInt<OMSTRIPE>(0, range<0, anyNumber>),
    qa::volatileString<OMFILENAME, 129>(""),
    qa::volatileString<OMTAGLINE, 129>(""),
    qa::volatileInt<OMFILTERPIXEL>(0, range<0, anyNumber>),
    qa::volatileInt<OMBFALLOCDEBUG>(0, range<0, anyNumber>),
};

using printer = of<OMPRINTER>;
constexpr OMoption printerOptions[] = {
    printer::storedEnum<OMPAPERSIZE>(505, 5, "LETTER", papers),
    printer::storedEnum<OMORIENTATIONREQUESTED>(502, 3, "AUTO", orientations),
    printer::storedEnum<OMPRINTSCALING>(500, 2, "AUTO", printScalings),
    printer::storedInt<OMCUSTOMWIDTH>(482, 18, 29718, range<1, 254000>),
    printer::storedInt<OMCUSTOMHEIGHT>(464, 18, 44958, range<1, 254000>),
    printer::storedInt<OMCUSTOMMARGIN>(452, 12, 635, range<0, 2540>),
    printer::volatileEnum<OMOUTPUTMODE>("UNSPECIFIED", outputModes),
    printer::volatileInt<OMSIZEREQUESTED>(1, truths),
    printer::volatileString<OMJOBOWNER, 256>(""),
    printer::volatileString<OMTONERMODULUS, 128>(""),
    printer::storedEnum<DENSITY>(449, 3, "LEVEL0", densities),
    printer::storedEnum<OMTRAY1>(448, 1, "UNLOCKED", trayLocks),
    printer::storedEnum<OMTRAY2>(447, 1, "UNLOCKED", trayLocks),
    printer::storedEnum<OMTRAY3>(446, 1, "UNLOCKED", trayLocks),
    printer::volatileEnum<OMTRAY1_INSERTED>("IN", trayStates),
    printer::volatileEnum<OMTRAY2_INSERTED>("IN", trayStates),
    printer::volatileEnum<OMTRAY3_INSERTED>("IN", trayStates),
    printer::volatileEnum<OMTRAY1_SIZE>("LETTER", papers),
    printer::volatileEnum<OMTRAY2_SIZE>("LEGAL", papers),
    printer::volatileEnum<OMTRAY3_SIZE>("A4", papers),
    printer::volatileEnum<OMTRAYPHOTO_SIZE>("LETTER", papers),
    printer::storedEnum<FEEDERSIZE>(441, 5, "LETTER", papers),
    printer::storedEnum<CUSTOMSIZE>(436, 5, "LETTER", papers),
    printer::storedEnum<PAPERTYPE>(433, 3, "PLAIN", paperTypes),
    printer::storedEnum<ENVELOPESIZE>(430, 3, "COM10", envelopeSizes),
    printer::storedEnum<TRAY1TYPE>(427, 3, "PLAIN", paperTypes),
    printer::storedEnum<TRAY2TYPE>(424, 3, "PLAIN", paperTypes),
    printer::storedEnum<TRAY3TYPE>(421, 3, "PLAIN", paperTypes),
    printer::storedEnum<ENVELOPETYPE>(418, 3, "PLAIN", paperTypes),
};

using systemWide = of<OMSYSTEM>;
constexpr OMoption systemOptions[] = {
    systemWide::storedEnum<OMLANGUAGE>(973, 3, "ENGLISH", languages),
    systemWide::volatileInt<OMONLINE>(0, truths),
    systemWide::storedInt<OMNCOPIES>(963, 10, 1, range<1, 999>),
    systemWide::storedInt<OMQTY>(953, 10, 1, range<1, 999>),
    systemWide::storedInt<OMINPUTTIMEOUT>(922, 31, 300, range<0, anyNumber>),
    systemWide::storedInt<OMOUTPUTTIMEOUT>(891, 31, 5, range<0, anyNumber>),
    systemWide::storedInt<OMNPAGES>(860, 31, 0, range<0, anyNumber>),
    systemWide::storedInt<XRESOLUTION>(858, 2, 600, resolutions),
    systemWide::storedInt<YRESOLUTION>(856, 2, 600, resolutions),
    systemWide::storedEnum<RENDERMODEL>(854, 2, "NONE", renderModels),
    systemWide::storedEnum<PCLRENDERMODEL>(852, 2, "G1", renderModels),
    systemWide::storedEnum<PJLRENDERMODEL>(850, 2, "NONE", renderModels),
    systemWide::storedInt<OMPIXELDEPTH>(848, 2, 2, pixelDepths),
    systemWide::volatileInt<OMFOREVER>(1, truths),
    systemWide::storedBool<OMMANUALFEED>(847, 0),
    systemWide::storedInt<OMPLANESINUSE>(845, 2, 0, range<0, 3>),
    systemWide::storedInt<OMPASSWORD>(829, 16, 0, range<0, 65535>),
    systemWide::storedBool<OMCPLOCK>(828, 0),
    systemWide::storedBool<OMDISKLOCK>(827, 0),
    systemWide::storedBool<OMAUTOCONT>(826, 0),
    systemWide::volatileInt<OMDUPLEXERPRESENT>(1, truths),
    systemWide::storedBool<OMDUPLEX>(825, 0),
    systemWide::storedEnum<OMBINDINGEDGE>(824, 1, "LONGEDGE", bindingEdges),
    systemWide::storedBool<OMJAMRECOVERY>(823, 1),
    systemWide::storedBool<OMRESENHANCE>(822, 0),
    systemWide::storedEnum<OMCLRWARN>(821, 1, "ON", clearableWarnings),
    systemWide::storedEnum<OMPJLPAGEP>(819, 2, "OFF", pagePreferences),
    systemWide::storedEnum<OMPERSONALITY>(816, 3, "AUTO", personalities),
    systemWide::volatileEnum<OMPAPERSRC>("TRAY1", paperSources),
    systemWide::volatileString<OMPIPELINE, 33>("PIPELINE"),
    systemWide::string<OMPrinterName, 33>(OMSTORED_STRING, 552, "Jux"),
    systemWide::storedInt<OMSerialNumber>(521, 31, 1, range<0, anyNumber>),
    systemWide::storedBool<OMDOPRINT>(520, 1),
    systemWide::storedInt<NCPU>(514, 6, -1, range<-1, 32>),
    systemWide::storedBool<OMSTATEPRESERVATION>(513, 0),
    systemWide::storedEnum<OUTPUTDEST>(511, 2, "STANDARDBIN", outputBins),
    systemWide::storedBool<OMBLANKSUPPRESS>(510, 0),
};

constexpr std::span<const OMoption> entities[] = {
    {},    {},       pclOptions, localTalk, etherTalk, laserIII,       usb,
    fax,   parallel, serialB,    serial,    ioWeb,     ioFs,           socket,
    spool, secDisk,  direct,     null,      qaOptions, printerOptions, systemOptions};
static_assert(std::size(entities) == OMMAXENTITY + 1);

// The options that PJL resets: those of the languages and the system around one option of all
// ports.
constexpr OMkey beforePorts[] = {
    {OMFONTNUM, OMHPPCL4},  {OMFONTSRC, OMHPPCL4},      {OMWIDEA4, OMHPPCL4},
    {OMFONTSIZE, OMHPPCL4}, {OMFONTPITCH, OMHPPCL4},    {OMVMI, OMHPPCL4},
    {OMSYMSET, OMHPPCL4},   {OMORIENT, OMHPPCL4},       {OMBLANKSUPPRESS, OMSYSTEM},
    {OMENABLE1284, OMUSB},  {OMENABLE1284, OMPARALLEL}, {OMHIGHSPEED, OMPARALLEL},
};
constexpr int ofEveryPort[] = {OMEMULATION, BINARYPS, OMSNIFFEnabled};
constexpr OMkey afterPorts[] = {
    {OMTRAY3, OMPRINTER},        {OMTRAY2, OMPRINTER},
    {OMTRAY1, OMPRINTER},        {OMSTATEPRESERVATION, OMSYSTEM},
    {OMPAPERSRC, OMSYSTEM},      {OMPERSONALITY, OMSYSTEM},
    {OMPJLPAGEP, OMSYSTEM},      {OMCLRWARN, OMSYSTEM},
    {OMDUPLEX, OMSYSTEM},        {OMAUTOCONT, OMSYSTEM},
    {OMPLANESINUSE, OMSYSTEM},   {OMMANUALFEED, OMSYSTEM},
    {OMPIXELDEPTH, OMSYSTEM},    {PJLRENDERMODEL, OMSYSTEM},
    {PCLRENDERMODEL, OMSYSTEM},  {RENDERMODEL, OMSYSTEM},
    {YRESOLUTION, OMSYSTEM},     {XRESOLUTION, OMSYSTEM},
    {OMOUTPUTTIMEOUT, OMSYSTEM}, {OMINPUTTIMEOUT, OMSYSTEM},
    {OMQTY, OMSYSTEM},           {OMNCOPIES, OMSYSTEM},
    {OMPAPERSIZE, OMPRINTER},
};

constexpr int ports = OMNULL - OMLOCALTALK + 1;

consteval auto listPjlGroup()
{
    std::array<OMkey,
               std::size(beforePorts) + std::size(ofEveryPort) * ports + std::size(afterPorts)>
        group{};
    std::size_t next = 0;
    for (OMkey key : beforePorts)
        group[next++] = key;
    for (int option : ofEveryPort)
        for (int port = OMLOCALTALK; port <= OMNULL; ++port)
            group[next++] = {option, port};
    for (OMkey key : afterPorts)
        group[next++] = key;
    return group;
}

constexpr auto pjlGroup = listPjlGroup();
static_assert(pjlGroup.size() == 80);

}  // namespace

std::span<const OMoption> OMentityOptions(int entity)
{
    return entities[entity];
}

const OMoption *OMfindOption(int entity, int option)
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
    return pjlGroup;
}
