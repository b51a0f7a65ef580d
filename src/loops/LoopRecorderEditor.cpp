// What editors see of the recorder: properties, news, and a view data source for its waveform
#include "framework/ViewDataSourceBase.h"
#include "loops/LoopRecorderShell.h"
#include "loops/WaveformDataSource.h"
#include <algorithm>
#include <cmath>

#define EXPORTED_NAME(name) extern char const* const name = #name
EXPORTED_NAME(VXDSPWaveformDataSourceTransportChangedNotification);
EXPORTED_NAME(VXDSPWaveformDataSourceBufferChangedNotification);
EXPORTED_NAME(VXDSPWaveformDataSourceTimeSignatureChangedNotification);
EXPORTED_NAME(VXDSPFileMarkersDataSourceFileChangedNotification);
EXPORTED_NAME(VXDSPFileMarkersDataSourceMarkersChangedNotification);
EXPORTED_NAME(VXDSPFileMarkersDataSourceCurrentMarkerChangedNotification);

void const* CLoopRecorderShell::GetProperty(void const* pID)
{
    const VXPropertyIDCpp id(pID);
    const auto number = [](double d) { return KolxLend(KolxNumberWithFloat(float(d))); };
    const auto truth = [](bool b) { return KolxLend(KolxNumberWithBool(b)); };
    CLoopRecorderFX const& engine = *m_pEngine;
    switch (id.GetMainID()) {
    case kPropWaveform: {
        const VXPlugInUserDataCpp_Dictionary request(id.GetCustomData());
        return KolxLend(GetDisplayData(request.GetFloat("from"), request.GetFloat("to"),
                                       (unsigned long)std::max(request.GetLong("numPoints"), 0L),
                                       (unsigned long)std::max(request.GetLong("numPointsToDisplay"), 0L)));
    }
    case kPropDisplayLength: return number(GetDisplayLength());
    case kPropLength: return number(GetLength());
    case kPropPosition: return number(engine.PlaybackPositionInBeats());
    case kPropZero: return KolxLend(KolxNumberWithInt(0));
    case kPropAlwaysTrue:
    case kPropTrue: return truth(true);
    case kPropPlaying: return truth(engine.isPlaying());
    case kPropRecording: return truth(engine.isRecording());
    case kPropFileHasBeats: return truth(engine.fileReallyHasBeats());
    case kPropEmpty: return truth(engine.isBufferEmpty());
    case kPropHasLength: return truth(engine.isLengthEstablished());
    case kPropSync: return KolxLend(KolxNumberWithInt(int(CtrlValue(kRecSync))));
    default: return CPlugInShell::GetProperty(pID);
    }
}

void const* CLoopRecorderShell::GetPropertyInfo(void const* pID)
{
    const long lID = VXPropertyIDCpp(pID).GetMainID();
    if (lID < kPropWaveform || lID > kPropSync)
        return CPlugInShell::GetPropertyInfo(pID);
    return VXPlugInUserDataCpp_PropertyInfo(false, true);
}

void CLoopRecorderShell::SetProperty(void const* pID, void const* pValue)
{
    if (pValue)
        CPlugInShell::SetProperty(pID, pValue);
}

void CLoopRecorderShell::UserIdle()
{
    if (m_pEngine && m_pEngine->isPlaying())
        BroadcastNotification(kNewsPositionMoved, nullptr, false);
}

void CLoopRecorderShell::PlugInUserDidConnect(long long, bool bIsUserInterface)
{
    if (bIsUserInterface && !m_bClosing)
        m_DataSources.Add(this, NotificationHandler);
}

void CLoopRecorderShell::PlugInUserWillDisconnect(long long llUser, bool bIsUserInterface)
{
    if (bIsUserInterface && !m_bClosing)
        m_DataSources.Remove(this);
    CPlugInShell::PlugInUserWillDisconnect(llUser, bIsUserInterface);
}

void CLoopRecorderShell::NotificationHandler(void* pShell, unsigned uCode, void*)
{
    if (pShell && uCode == kBufferChanged)
        static_cast<CLoopRecorderShell*>(pShell)->BroadcastNotification(kNewsWaveformChanged, nullptr, false);
}

void CLoopRecorderShell::overviewDataUsingBeats(float fFrom, float fSpan, int iPoints, float* pPairs) const
{
    const double dSecondsPerBeat = m_pEngine->totalSeconds() / double(GetLength());
    m_pEngine->GetWaveformArrayWithSeconds(float(double(fFrom) * dSecondsPerBeat),
                                           float(double(fFrom + fSpan) * dSecondsPerBeat), iPoints, pPairs);
}

// What goes past the loop's end goes on at its start
__KolxData* CLoopRecorderShell::GetDisplayData(float fFrom, float fTo, unsigned long uPoints,
                                               unsigned long uPointsToDisplay) const
{
    constexpr unsigned long kMostPoints = 1 << 20;
    if (!(fTo > fFrom))
        return nullptr;
    const float fLength = GetLength(), fSpan = std::min(fTo - fFrom, fLength);
    const float fStart = std::fmod(fFrom < 0.0f ? fFrom + fLength : fFrom, fLength);
    float fEnd = std::fmod(fStart + fSpan, fLength);
    if (std::abs(fEnd - fStart) < 0.001f)
        fEnd = fStart - 0.001f;
    const bool bWraps = fEnd < fStart;
    const long lRoom = long(std::min(uPointsToDisplay, kMostPoints)),
               lPoints = std::min(long(std::min(uPoints, kMostPoints)), lRoom);
    const long lFirst =
        std::min(bWraps ? long(float(lRoom) * (fLength - fStart) / GetDisplayLength()) : lPoints, lRoom);
    std::vector<float> vPairs(2 * size_t(lRoom));
    if (lFirst > 0)
        overviewDataUsingBeats(fStart, (bWraps ? fLength : fEnd) - fStart, int(lFirst), vPairs.data());
    if (lPoints > lFirst)
        overviewDataUsingBeats(0.0f, fEnd, int(lPoints - lFirst), vPairs.data() + 2 * lFirst);
    return __KolxData::Create(vPairs.data(), long(vPairs.size() * sizeof(float)));
}

class VXDSPWaveformViewDataSource2 final : public VXDSPViewDataSourceBase, public VXDSPWaveformDataSource
{
public:
    explicit VXDSPWaveformViewDataSource2(VXBaseViewDataSourceConnection* p) : VXDSPViewDataSourceBase(p) {}

    void handleShellNotify_arguments(int iCode, void* pArgument) override
    {
        constexpr int kTransportChanged = 2, kUnused = 4;
        switch (iCode) {
        case kTransportChanged: postNotificationName(VXDSPWaveformDataSourceTransportChangedNotification); break;
        case CLoopRecorderShell::kBufferChanged:
            postNotificationName(VXDSPWaveformDataSourceBufferChangedNotification);
            break;
        case kUnused: break;
        case CLoopRecorderShell::kTimeSignatureChanged:
            postNotificationName(VXDSPWaveformDataSourceTimeSignatureChangedNotification);
            break;
        default: VXDSPViewDataSourceBase::handleShellNotify_arguments(iCode, pArgument);
        }
    }

    void overviewDataForInterval(float fStart, float fDuration, int iPoints, VXDSPWaveViewData* pData) override
    {
        Ask([=](auto& shell) { return shell.overviewDataUsingBeats(fStart, fDuration, iPoints, &pData->m_fMax), 0; },
            0);
    }
    float currentPlaybackPosition() override
    {
        return Ask([](auto& shell) { return float(shell.Engine().PlaybackPositionInBeats()); }, 0.0f);
    }
    bool isEmpty() override
    {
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

private:
    template <class F, class T> T Ask(F&& question, T withoutPlugIn)
    {
        const std::shared_lock lock(m_rwPlugInLock);
        auto* const p = dynamic_cast<CLoopRecorderShell*>(providingPlugIn());
        return p ? question(*p) : withoutPlugIn;
    }
};

void* CLoopRecorderShell::MakeViewDataSource(VXDSPViewDataSourceType eType)
{
    return eType == kViewWaveform ? static_cast<KolxObject*>(new VXDSPWaveformViewDataSource2(this)) : nullptr;
}
