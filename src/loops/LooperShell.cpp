/*
 * Gives loop plug-ins their dealings with the host, their parameters, their settings and the
 * points for drawing a waveform. Wishes to start the song or to count in are kept in shared flags,
 * so that repeated calls lead to one request. NewLooperSetting() and ReadValues() carry the saved
 * controllers into a setting and back, and a file travels along as a record. Close() takes the
 * object out of its group before anything else is torn down.
 */
#include "loops/LooperShell.h"
#include "loops/LoopBaseFX.h"
#include "platform/Clocks.h"
#include "platform/FilePathStorage.h"
#include "platform/Host.h"
#include "platform/Preferences.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using C = CCTRLController;

const TParamEntry kNumerators[16] = {
    { "1", 1 }, { "2", 2 },   { "3", 3 },   { "4", 4 },   { "5", 5 },   { "6", 6 },   { "7", 7 },   { "8", 8 },
    { "9", 9 }, { "10", 10 }, { "11", 11 }, { "12", 12 }, { "13", 13 }, { "14", 14 }, { "15", 15 }, { "16", 16 },
};

static bool GetMetronomePref()
{
    bool bExists;
    // bExists is filled in by the call, so it has to be tested second. A missing preference counts
    // as off.
    return PrefsGetBool("metronomeEnabled", bExists) && bExists;
}

// The preference is read here once, so FollowMetronomePref() reacts to later changes and not to
// the state at creation.
CLooperShell::CLooperShell(char const* pName, EPlugInID eID, long lPlaces)
    : CPlugInShell(pName, pName, nullptr, 0), m_bLive(m_bLiveContext), m_lPlaces(lPlaces),
      m_bMetronomePref(GetMetronomePref())
{
    SetPluginInfo(eID, kHasEditor, s_pDelayPath, nullptr);
}

void CLooperShell::Close()
{
    // Comes first, because it returns when no other thread can still send this object a group
    // action.
    LeaveGroup();
    // Set before the data sources are told: a disconnection that follows must not remove entries
    // from m_DataSources while it is being iterated.
    m_bClosing = true;
    m_DataSources.Iterate(0, static_cast<VXBaseViewDataSourceConnection*>(this)); // data sources ask the engine
    EnsureCountInIsTurnOff();
    ClearDependencies();
}

// ---- The host

void CLooperShell::AskForStart(bool bHere)
{
    const double dNow = MonotonicSeconds();
    // The wish is used up even if the time limit then refuses it. After a start at 10.0 s, one at
    // 10.4 s is dropped and one at 10.6 s goes through.
    if (!m_bStartWanted.Take() || dNow - g_lastTimeTransportStarted <= 0.5)
        return;
    Request(bHere ? kStartTransportHere : kStartTransport);
    g_lastTimeTransportStarted = dNow;
}

void CLooperShell::AskForCountIn()
{
    // The flag stays set until EnsureCountInIsTurnOff() takes it, so each kCountInStarts is
    // matched by at most one kCountInEnds.
    if (!m_bCountInHeld.Exchange(true))
        Request(kCountInStarts);
}

void CLooperShell::EnsureCountInIsTurnOff()
{
    if (m_bCountInHeld.Take())
        Request(kCountInEnds);
}

void CLooperShell::SetProperty(void const* pID, void const* pValue)
{
    if (pValue)
        CPlugInShell::SetProperty(pID, pValue);
}

void CLooperShell::PlugInUserWillDisconnect(long long llUser, bool bIsUserInterface)
{
    if (bIsUserInterface && !m_bClosing)
        m_DataSources.Remove(this);
    CPlugInShell::PlugInUserWillDisconnect(llUser, bIsUserInterface);
}

// ---- Parameters

void CLooperShell::Set(long lIndex, float fValue, long lMode)
{
    if (C* const p = GetController(int(lIndex)))
        p->SetValue(fValue, lMode);
}

void CLooperShell::SetAndReport(long lIndex, float fValue, TAutoCallbackHint eHint)
{
    // The value is set before the callback, so that whoever reads it in response finds the new
    // one.
    Set(lIndex, fValue);
    AutomationCallback(lIndex, eHint, -1, kSourceLibrary);
}

void CLooperShell::FollowMetronomePref(long lIndex, TAutoCallbackHint eHint)
{
    // The preference is looked up at every third call. It is compared with its last known state,
    // not with the parameter, so a value that the user chose stays until the preference itself
    // changes.
    if (++m_lPrefCount % 3 != 0 || GetMetronomePref() == m_bMetronomePref)
        return;
    m_bMetronomePref = !m_bMetronomePref;
    SetAndReport(lIndex, m_bMetronomePref ? 1.0f : 0.0f, eHint);
    RememberControlChange(lIndex);
}

// ---- Settings

// The records are property lists, which have no byte order
void CLooperShell::SwapSettingsData(unsigned char* pTo, unsigned char const* pFrom, long lSize)
{
    // With 100 places, the header and 400 bytes go to the base class as words to swap. What
    // follows is treated as chunks, and the empty callback leaves their contents as they are.
    const long lValues = std::min(long(sizeof(tSetHeader)) + 4 * m_lPlaces, lSize);
    CPlugInShell::SwapSettingsData(pTo, pFrom, lValues);
    CopyAndSwapChunks(pTo + lValues, pFrom + lValues, lSize - lValues, [](CChunkSwapper&, unsigned, int) {});
}

bool CLooperShell::GetValueFromSetting(void const* pBlob, long lSize, long lIndex, float& fValue)
{
    // The length has to be checked first, since the header is read from the blob right after.
    if (!pBlob || lSize < long(sizeof(tSetHeader)))
        return false;
    const CLooperSetting setting(pBlob, lSize, m_lPlaces);
    if (!CheckCompatibility(setting.Header()) || long(setting.Header().size) > lSize || lIndex < 1 ||
        lIndex >= setting.NumValues())
        return false;
    fValue = setting.Value(lIndex);
    return true;
}

CStoredSetting CLooperShell::NewLooperSetting(__KolxData const* pFile)
{
    CStoredSetting setting = NewSetting(m_lPlaces);
    // Place 0 holds the bits of an integer, 1 or 0, and not the float 1.0.
    setting.Set(0, std::bit_cast<float>(pFile ? 1 : 0));
    for (long i = 1; i < GetNumSavedControllers(); ++i)
        setting.Set(i + 1, CtrlValue(i));
    // With 5 saved controllers, numbers 1 to 4 go to places 2 to 5. Controller 0 isn't saved.
    setting.SetCount(GetNumSavedControllers());
    if (pFile)
        setting.AddRecord(CLooperSetting::kFileRecord, pFile->Bytes(), size_t(pFile->Length()));
    return setting;
}

void CLooperShell::ReadValues(CLooperSetting const& setting, int iExcept)
{
    const long lValues = setting.NumValues();
    // Controllers that the setting doesn't cover get their defaults: with 10 values and 12 saved
    // controllers, 1 to 9 are loaded, 10 and 11 reset. iExcept holds for loading, not for this
    // reset. The maximum keeps controller 0 out if the setting is empty.
    for (long i = std::max(lValues, 1L); i < GetNumSavedControllers(); ++i)
        ResetControllerToDefaultValue(i);
    for (long i = 1; i < std::min(lValues, GetNumSavedControllers()); ++i)
        if (C* p = GetController(int(i)); p && !p->CheckFlag(iExcept))
            p->SetValue(setting.Value(i), C::kModeLoad);
}

bool CLooperShell::FindFileOf(void const* pSetting, CFileRef& file) const
{
    // The host passes no length, so the header's own size is the bound. A null pSetting gives an
    // empty header, which fails the test of the size.
    const tSetHeader header = pSetting ? ReadSetHeader(pSetting) : tSetHeader{};
    return header.plugInID == uint32_t(m_ePlugInID) && header.size >= sizeof header &&
           CLooperSetting(pSetting, long(header.size), m_lPlaces).FindFile(file);
}

bool CLooperShell::FindSampleFile(CFileRef& file, int iKind, __KolxDictionary* pDictionary)
{
    CFilePathStorage storage(file, file.GetPath());
    bool bHandled = false;
    // The host reports success as 0. Otherwise file keeps the path it had.
    if (!file.IsValid() || !GetHost() || GetHost()->FindSampleFile(iKind, storage, 1, &bHandled, pDictionary) != 0)
        return false;
    file.Set(storage);
    return true;
}

// ---- The waveform

__KolxData* CLooperShell::GetDisplayData(void const* pRequest) const
{
    constexpr long kMostPoints = 1 << 20;
    const VXPlugInUserDataCpp_Dictionary request(pRequest);
    const float fFrom = request.GetFloat("from"), fTo = request.GetFloat("to"), fLength = GetLength();
    // Written as negations so that NaN is refused too.
    if (!(fTo > fFrom) || !(fLength > 0.0f))
        return nullptr;
    // With a length of 8, a request from 6 to 10 becomes start 6 and end 2, and one from -1 starts
    // at 7.
    const float fStart = std::fmod(fFrom < 0.0f ? fFrom + fLength : fFrom, fLength);
    float fEnd = std::fmod(fStart + std::min(fTo - fFrom, fLength), fLength);
    // A span of the whole length ends where it starts. Moving the end below the start makes it
    // count as one that wraps, instead of an empty one.
    if (std::abs(fEnd - fStart) < 0.001f)
        fEnd = fStart - 0.001f;
    const bool bWraps = fEnd < fStart;
    const long lRoom = std::clamp(request.GetLong("numPointsToDisplay"), 0L, kMostPoints),
               lPoints = std::clamp(request.GetLong("numPoints"), 0L, lRoom);
    // The part up to the loop's end gets its share of the points: with room for 800, a display
    // length of 4, a length of 8 and a start at 6, that is 800 * 2 / 4 = 400. The limit keeps it
    // inside vPairs.
    const long lFirst =
        bWraps ? std::min(long(float(lRoom) * (fLength - fStart) / GetDisplayLength()), lRoom) : lPoints;
    // Zeros fill what isn't drawn, as the result covers the whole room and not just lPoints.
    std::vector<float> vPairs(2 * size_t(lRoom));
    if (lFirst > 0)
        overviewData(fStart, (bWraps ? fLength : fEnd) - fStart, int(lFirst), vPairs.data());
    if (lPoints > lFirst)
        overviewData(0.0f, fEnd, int(lPoints - lFirst), vPairs.data() + 2 * lFirst);
    return __KolxData::Create(vPairs.data(), long(vPairs.size() * sizeof(float)));
}
}
