#pragma once
#include <cstdint>
#include <vector>

inline namespace vxdsp {

// Small types that host and library share

enum EPlugInID : int32_t {};

// Where a change of a parameter comes from. Unknown values are passed on as they are.
enum EventSource : int32_t {
    kSourceMirror = 0,                                  // follows something else, such as tempo or bypass
    kSourceRule = 3,
    kSourceUser = 5,                                    // the user; this and the next two mark the setting changed
    kSourceAutomation = 7,                              // the host plays recorded automation
    kSourceLibrary = 8
};

// What a plug-in reports to the host (CHost::NotifyAutomation). Most reports come with a parameter's index, those
// marked * with -1.
enum TAutoCallbackHint : int32_t {
    kHintTouchBegins = 0,
    kHintTouchEnds = 1,
    kHintChanged = 2, // the host records the new position, unless the source is kSourceAutomation
    // The host doesn't record it; for instance it turned the knob itself (CtrlSetFaderPosition with kSourceUser)
    kHintChangedSilently = 3,
    kHintLatency = 4,    // *
    kHintRegionGate = 5, // *
    kHintTakeOver = 6, // comes with an index, -1, or a looper's ELooperHostRequest
    kHintAllMayHaveChanged = 7,    // *
    kHintSettingDirty = 8,         // * the first change since the last GetSettings or SetSettings
    kHintDescriptionsChanged = 11, // names, texts, menus or states of one parameter have changed; -1: of all
    kHintDropAutomation = 13,
    kHintReadAutomation = 14, // the index now stands for another parameter
    kHintProcessDelay = 16,   // *
    kHintUndoStep = 22        // * comes before or during a change beyond single parameters
};

enum DrvPlugInType : int32_t { kPlugInEffect = 0, kPlugInInstrument = 1, kPlugInMidiEffect = 2 };
enum VXPlugInUserCommunicationChannel : int32_t { kChannelNone = 0, kChannelEditor = 1 };
enum VXDSPViewDataSourceType : int32_t {
    kViewWaveform = 3, kViewFileMarkers = 4, kViewGuitarAmp = 7, kViewPedalboard = 8, kViewBassAmp = 11,
    kViewDrumSynth = 12
};

struct TConvertAutoParam
{
    long index = 0;
    long formerMaxPosition = 0;
    bool a = false;
    bool b = false;
};
// Bit 0 of flags: most plug-ins leave the event out of what they convert
struct TConvertAutoEvent
{
    long index = 0;
    long position = 0;
    long time = 0;
    uint8_t u8 = 0;
    uint8_t flags = 0;
    uint32_t u32 = 0;
    uint16_t u16 = 0;
};
}
