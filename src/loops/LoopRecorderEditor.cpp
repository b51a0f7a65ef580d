// What editors see of the recorder: properties, news, and a view data source for its waveform
#include "loops/LoopRecorderShell.h"
#include "loops/LooperViewDataSource.h"
#include <algorithm>

// Gives an editor three ways to see the recorder. Properties are read on request, and news tells
// it when to read them again. A data source object serves a waveform view, and it puts its
// questions to the shell through Ask. Change codes from the shell become named notifications on
// that object, while NotificationHandler turns a buffer change into the shell's own waveform news.
// Positions and lengths go out in beats, so overviewData converts them to the seconds that the
// engine draws by.
inline namespace vxdsp {

// Each string holds its own variable's name. The extern gives the constant external linkage, which
// a const at namespace scope lacks by default.
#define EXPORTED_NAME(name) extern char const* const name = #name
EXPORTED_NAME(VXDSPWaveformDataSourceTransportChangedNotification);
EXPORTED_NAME(VXDSPWaveformDataSourceBufferChangedNotification);
EXPORTED_NAME(VXDSPWaveformDataSourceTimeSignatureChangedNotification);
EXPORTED_NAME(VXDSPFileMarkersDataSourceFileChangedNotification);
EXPORTED_NAME(VXDSPFileMarkersDataSourceMarkersChangedNotification);
EXPORTED_NAME(VXDSPFileMarkersDataSourceCurrentMarkerChangedNotification);

// Reads the engine without a null check, so it must exist by now. IDs not listed go to the base
// class.
void const* CLoopRecorderShell::OnGetProperty(void const* pID)
{
    const VXPropertyIDCpp id(pID);
    const auto number = [](double d) { return KolxLend(KolxNumberWithFloat(float(d))); };
    const auto truth = [](bool b) { return KolxLend(KolxNumberWithBool(b)); };
    CLoopRecorderFX const& engine = *m_pEngine;
    switch (id.GetMainID()) {
    case kPropWaveform: return KolxLend(GetDisplayData(id.GetCustomData()));
    case kPropDisplayLength: return number(GetDisplayLength());
    case kPropLength: return number(GetLength());
    case kPropPosition: return number(engine.PlaybackPositionInBeats());
    case kPropZero: return KolxLend(KolxNumberWithInt(0));
    case kPropAlwaysTrue:
    case kPropTrue: return truth(true);
    case kPropPlaying: return truth(engine.isPlaying());
    // Also true while a recording is armed or waits for its point, before any input is taken.
    case kPropRecording: return truth(engine.isRecording());
    case kPropFileHasBeats: return truth(engine.fileReallyHasBeats());
    case kPropEmpty: return truth(engine.isBufferEmpty());
    case kPropHasLength: return truth(engine.isLengthEstablished());
    case kPropSync: return KolxLend(KolxNumberWithInt(int(CtrlValue(kRecSync))));
    default: return CPlugInShell::OnGetProperty(pID);
    }
}

void const* CLoopRecorderShell::GetPropertyInfo(void const* pID)
{
    const long lID = VXPropertyIDCpp(pID).GetMainID();
    // Relies on the recorder's IDs lying between these two; one added outside the range would be
    // described by the base class instead.
    if (lID < kPropWaveform || lID > kPropSync)
        return CPlugInShell::GetPropertyInfo(pID);
    return VXPlugInUserDataCpp_PropertyInfo(false, true);
}

void CLoopRecorderShell::UserIdle()
{
    // The engine may not exist yet, or no longer. Only a running loop moves the position, so a
    // stopped one sends no news from here.
    if (m_pEngine && m_pEngine->isPlaying())
        BroadcastNotification(kNewsPositionMoved, nullptr, false);
}

void CLoopRecorderShell::PlugInUserDidConnect(long long, bool bIsUserInterface)
{
    if (bIsUserInterface && !m_bClosing)
        m_DataSources.Add(this, NotificationHandler);
}

// A plain callback without an object of its own: the shell comes back as the pointer that was
// given to Add.
void CLoopRecorderShell::NotificationHandler(void* pShell, unsigned uCode, void*)
{
    if (pShell && uCode == kBufferChanged)
        static_cast<CLoopRecorderShell*>(pShell)->BroadcastNotification(kNewsWaveformChanged, nullptr, false);
}

void CLoopRecorderShell::overviewData(float fStart, float fSpan, int iPoints, float* pPairs) const
{
    // With 8 beats in 4 seconds, a beat lasts 0.5 s; start 2 and span 4 then ask for 1.0 to 3.0 s.
    // The engine wants an end, not a span. The length must not be 0.
    const double dSecondsPerBeat = m_pEngine->totalSeconds() / double(GetLength());
    m_pEngine->GetWaveformArrayWithSeconds(float(double(fStart) * dSecondsPerBeat),
                                           float(double(fStart + fSpan) * dSecondsPerBeat), iPoints, pPairs);
}

namespace {
class VXDSPWaveformViewDataSource2 final : public TLooperViewDataSource<CLoopRecorderShell>,
                                           public VXDSPWaveformDataSource
{
public:
    explicit VXDSPWaveformViewDataSource2(VXBaseViewDataSourceConnection* p) : TLooperViewDataSource(p) {}

    void handleShellNotify_arguments(int iCode, void* pArgument) override
    {
        constexpr int kTransportChanged = 2, kUnused = 4;
        switch (iCode) {
        case kTransportChanged: postNotificationName(VXDSPWaveformDataSourceTransportChangedNotification); break;
        case CLoopRecorderShell::kBufferChanged:
            postNotificationName(VXDSPWaveformDataSourceBufferChangedNotification);
            break;
        // Swallowed here, so that the base class doesn't see it.
        case kUnused: break;
        case CLoopRecorderShell::kTimeSignatureChanged:
            postNotificationName(VXDSPWaveformDataSourceTimeSignatureChangedNotification);
            break;
        default: VXDSPViewDataSourceBase::handleShellNotify_arguments(iCode, pArgument);
        }
    }

    void overviewDataForInterval(float fStart, float fDuration, int iPoints, VXDSPWaveViewData* pData) override
    {
        // The engine writes largest and smallest samples in turn from m_fMax on, so the view's
        // struct must keep that layout, with room for iPoints pairs. The 0 gives the lambda a
        // value, as overviewData returns none.
        Ask([=](auto& shell) { return shell.overviewData(fStart, fDuration, iPoints, &pData->m_fMax), 0; }, 0);
    }
    float currentPlaybackPosition() override
    {
        return Ask([](auto& shell) { return float(shell.Engine().PlaybackPositionInBeats()); }, 0.0f);
    }
    bool isEmpty() override
    {
        // Doesn't look at the sound: a silent loop isn't empty here, unlike in kPropEmpty.
        return Ask([](auto&) { return false; }, true);
    }
    bool isUsingBeats() override { return true; }
    bool isPlaying() override
    {
        return Ask([](auto& shell) { return shell.Engine().isPlaying(); }, false);
    }
    bool isRecording() override
    {
        return Ask([](auto& shell) { return shell.Engine().isRecording(); }, false);
    }
    bool isUpdating() override
    {
        return Ask([](auto& shell) { return shell.Engine().isFadingOut(); }, false);
    }
    float length() override
    {
        return Ask([](auto& shell) { return shell.GetLength(); }, 0.0f);
    }
    int measureNumberForBeat(float fBeat) override
    {
        return Ask([=](auto& shell) { return int(shell.GetMeasureNumberAtBeat(fBeat)); }, 0);
    }
    int numerator() override
    {
        return Ask([](auto& shell) { return int(shell.Numerator()); }, 0);
    }
    int denominator() override
    {
        return Ask([](auto& shell) { return int(shell.CtrlValue(kRecDenominator)); }, 0);
    }
};
} // namespace

void* CLoopRecorderShell::MakeViewDataSource(VXDSPViewDataSourceType eType)
{
    // The cast comes before the conversion to void*: with two base classes, addresses may differ,
    // and the receiver must cast back to exactly KolxObject*. Other view types get null.
    return eType == kViewWaveform ? static_cast<KolxObject*>(new VXDSPWaveformViewDataSource2(this)) : nullptr;
}
}
