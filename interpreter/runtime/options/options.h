// options.h: the names of the interpreter's settings, of the entities that own them and of the
// values that the code compares with.
//
// An option is addressed by its id and its entity: the same id in two entities is two options. Its
// name is the text by which the host and the start-up switches know it. All ids stay as they are:
// the host gets the paper source as a value id, and traces name options and entities by number.
#pragma once

enum OMentityId : int {
    OMSYSSERV = 1,
    OMHPPCL4,     // the PCL 5 environment
    OMLOCALTALK,  // the first of the ports, which all have the same basic options
    OMETHERTALK,
    OMLASERIII,
    OMUSB,
    OMFAX,
    OMPARALLEL,
    OMSERIALB,
    OMSERIAL,
    OMIOWEB,
    OMIOFS,
    OMSOCKET,
    OMSPOOL,
    OMSECDISK,
    OMDIRECT,
    OMNULL,     // the last port
    OMQA,       // test aids
    OMPRINTER,  // trays and paper
    OMSYSTEM,
    OMMAXENTITY = OMSYSTEM
};

// Every option, in the order of its id, from 1.
#define OM_OPTIONS(X)                                                                              \
    X(OMPCLMODE) /* 1 */                                                                           \
    X(OMPCLFONTSMOOTH)                                                                             \
    X(OMFONTNUM) /* a font's ID (font_numbers.h) */                                                \
    X(OMFONTSRC) /* a FontOrigin */                                                                \
    X(OMWIDEA4)                                                                                    \
    X(OMFONTSIZE)  /* points x 100 */                                                              \
    X(OMFONTPITCH) /* characters per inch x 100 */                                                 \
    X(OMVMI)       /* line spacing in 1/7200 inch */                                               \
    X(OMSYMSET)    /* as PCL codes it: 341 for 10U */                                              \
    X(OMORIENT)    /* 10; from 0: portrait, landscape, and the same reversed */                    \
    X(OMBLANKSUPPRESS)                                                                             \
    X(OMENABLE1284)                                                                                \
    X(OMHIGHSPEED)                                                                                 \
    X(OMFLOWCNTL)                                                                                  \
    X(OMPARITY)                                                                                    \
    X(OMSTOPBITS)                                                                                  \
    X(OMDATABITS)                                                                                  \
    X(OMBAUD)                                                                                      \
    X(OMSERIALIF)                                                                                  \
    X(OMDataProto) /* 20 */                                                                        \
    X(OMCheckParity)                                                                               \
    X(OMHandshake)                                                                                 \
    X(OMEMULATION)                                                                                 \
    X(OMOutputDevice)                                                                              \
    X(BINARYPS)                                                                                    \
    X(OMSNIFFEnabled)                                                                              \
    X(OMOn)                                                                                        \
    X(OMEnabled)                                                                                   \
    X(OUTPUTDEST)                                                                                  \
    X(FPSYMSET) /* 30 */                                                                           \
    X(ENVELOPETYPE)                                                                                \
    X(TRAY3TYPE)                                                                                   \
    X(TRAY2TYPE)                                                                                   \
    X(TRAY1TYPE)                                                                                   \
    X(ENVELOPESIZE)                                                                                \
    X(PAPERTYPE)                                                                                   \
    X(CUSTOMSIZE)                                                                                  \
    X(FEEDERSIZE)                                                                                  \
    X(OMTRAYPHOTO_SIZE)                                                                            \
    X(OMTRAY3_SIZE) /* 40 */                                                                       \
    X(OMTRAY2_SIZE)                                                                                \
    X(OMTRAY1_SIZE)                                                                                \
    X(OMTRAY3_INSERTED)                                                                            \
    X(OMTRAY2_INSERTED)                                                                            \
    X(OMTRAY1_INSERTED)                                                                            \
    X(OMTRAY3)                                                                                     \
    X(OMTRAY2)                                                                                     \
    X(OMTRAY1)                                                                                     \
    X(OMSTATEPRESERVATION)                                                                         \
    X(OMBFALLOCDEBUG) /* 50 */                                                                     \
    X(OMFILTERPIXEL)                                                                               \
    X(OMTAGLINE)                                                                                   \
    X(OMFILENAME)                                                                                  \
    X(OMSTRIPE)                                                                                    \
    X(OMDOTAGLINE)                                                                                 \
    X(NCPU)                                                                                        \
    X(OMDOPRINT)                                                                                   \
    X(OMSerialNumber)                                                                              \
    X(OMPrinterName)                                                                               \
    X(OMPIPELINE) /* 60 */                                                                         \
    X(OMPAPERSRC)                                                                                  \
    X(OMPERSONALITY)                                                                               \
    X(DENSITY)                                                                                     \
    X(OMTONERMODULUS)                                                                              \
    X(OMJOBOWNER)                                                                                  \
    X(OMPJLPAGEP)                                                                                  \
    X(OMCLRWARN)                                                                                   \
    X(OMRESENHANCE)                                                                                \
    X(OMJAMRECOVERY)                                                                               \
    X(OMBINDINGEDGE) /* 70 */                                                                      \
    X(OMDUPLEX)                                                                                    \
    X(OMDUPLEXERPRESENT)                                                                           \
    X(OMAUTOCONT)                                                                                  \
    X(OMDISKLOCK)                                                                                  \
    X(OMCPLOCK)                                                                                    \
    X(OMPASSWORD)                                                                                  \
    X(OMPLANESINUSE)                                                                               \
    X(OMMANUALFEED)                                                                                \
    X(OMFOREVER)                                                                                   \
    X(OMPIXELDEPTH) /* 80 */                                                                       \
    X(PJLRENDERMODEL)                                                                              \
    X(PCLRENDERMODEL)                                                                              \
    X(RENDERMODEL)                                                                                 \
    X(YRESOLUTION)                                                                                 \
    X(XRESOLUTION)                                                                                 \
    X(OMNPAGES)                                                                                    \
    X(OMOUTPUTTIMEOUT) /* seconds */                                                               \
    X(OMINPUTTIMEOUT)  /* seconds */                                                               \
    X(OMQTY)                                                                                       \
    X(OMNCOPIES) /* 90 */                                                                          \
    X(OMSIZEREQUESTED)                                                                             \
    X(OMOUTPUTMODE)                                                                                \
    X(OMCUSTOMMARGIN) /* hundredths of a millimetre, as the next two */                            \
    X(OMCUSTOMHEIGHT)                                                                              \
    X(OMCUSTOMWIDTH)                                                                               \
    X(OMPRINTSCALING)                                                                              \
    X(OMORIENTATIONREQUESTED)                                                                      \
    X(OMPAPERSIZE)                                                                                 \
    X(OMONLINE)                                                                                    \
    X(OMLANGUAGE) /* 100 */

enum OMoptionId : int {
    OMNOOPTION = 0,
#define OM_OPTION_ID(name) name,
    OM_OPTIONS(OM_OPTION_ID)
#undef OM_OPTION_ID
};

// Value ids of the enumerated options. They count through all lists, so a value id names its list
// too. The lists that no code looks into stand in option_tables.cpp only.
namespace OMpclMode {
enum : int { HEX = 1, PCL };
}
namespace OMemulation {
enum : int { SNIFFER = 19, APPL, PJL, QA, IMG, XPS, PDFEM, PS, PCL5, NONE };
}
namespace OMoutputBin {
enum : int { OFFSETBIN = 29, FACEUPBIN, FACEDOWNBIN, STANDARDBIN };
}
namespace OMpaperType {
enum : int { LABELS = 86, PREPRINTED, CARDSTOCK, TRANSPARENCY, ENVELOPE, TOUGH, PLAIN };
}
namespace OMtrayInserted {
enum : int { INUNKNOWN = 99, INEMPTY, OUT, IN };
}
namespace OMtrayLock {
enum : int { LOCKED = 103, UNLOCKED };
}
namespace OMpaperSource {
enum : int {
    TRAYPHOTO = 105,
    TRAY4,
    TRAY3,
    ENVELOPE,
    OPTIONAL,
    MANUALENV,
    MANUALFEED,
    BOTH,
    TRAY2,
    TRAY1,
    EJECT
};
}
namespace OMpersonality {
enum : int { APPL = 116, PCLXL, HEXTRACE, DIRECTIMAGE, PDFEM, POSTSCRIPT, PCL, AUTO };
}
namespace OMdensity {
enum : int { LEVEL4 = 124, LEVEL3, LEVEL2, LEVEL1, LEVEL0 };
}
namespace OMbindingEdge {
enum : int { SHORTEDGE = 135, LONGEDGE };
}
namespace OMrenderModel {
enum : int { G2 = 137, G1, NONE };
}
namespace OMoutputMode {
enum : int { FORCE = 140, AUTO, UNSPECIFIED };
}
namespace OMprintScaling {
enum : int { FIT = 143, FILL, AUTO, NONE };
}
namespace OMorientationRequested {
enum : int { REVERSEPORTRAIT = 147, REVERSELANDSCAPE, LANDSCAPE, PORTRAIT, AUTO };
}
namespace OMpaper {
enum : int {
    UNKNOWN = 152,
    A5L,
    B6,
    ZL,
    BIG32K,
    S32K,
    PCL5CUSTOM,
    SIXTEENK195X270,
    SIXTEENK184X260,
    OFICIO,
    FOLIO,
    STATEMENT,
    JPOST,
    CUSTOM,
    JISB5,
    C6,
    C5,
    DL,
    MONARCH,
    COM10,
    LEGAL,
    LETTER,
    EXECUTIVE,
    B5,
    A4,
    A6,
    A5,
    MONSTER
};
}
