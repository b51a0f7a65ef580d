#include "framework/PlugInShell.h"
#include "framework/Gen.h"
#include "platform/Denormals.h"
#include "platform/Host.h"
#include "platform/MainLoop.h"
#include "platform/MusicalContext.h"
#include "platform/RenderThread.h"
#include "platform/SystemServices.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <bit>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>

inline namespace vxdsp {

namespace {
// An engine is used by one thread at a time: for a block, a reset or the set-up. A second thread does without it.
class CTurn
{
public:
    explicit CTurn(std::atomic<bool>& bTaken) : m_bTaken(bTaken), m_bMine(!bTaken.exchange(true)) {}
    ~CTurn()
    {
        if (m_bMine)
            m_bTaken.store(false, std::memory_order_release);
    }
    CTurn(CTurn const&) = delete;
    CTurn& operator=(CTurn const&) = delete;
    explicit operator bool() const { return m_bMine; }

private:
    std::atomic<bool>& m_bTaken;
    const bool m_bMine;
};

// Whether the last lLast frames of a block are louder than silence
bool EndsInSound(float const* const* pp, long lChannels, long lFrames, long lLast)
{
    constexpr float kSilence = 0.0003f;
    for (const long l : { std::min(lLast, 16L), lLast }) // the last 16 frames alone mostly decide
        for (long c = 0; c < lChannels && l > 0; ++c)
            if (Vec::MaxMagnitude(pp[c] + lFrames - l, Vec::TLen(l)) >= kSilence)
                return true;
    return false;
}

long AllChannels(TAudioBusFormat const* pBusses, long lBusses)
{
    long lChannels = 0;
    for (long b = 0; b < lBusses; ++b)
        lChannels += NumChannelsForFormat(pBusses[b]);
    return lChannels;
}
} // namespace

char const* const CPlugInShell::s_pDelayPath = "Delay";
char const* const CPlugInShell::s_pDistortionPath = "Distortion";
char const* const CPlugInShell::s_pDynamicPath = "Dynamics";
char const* const CPlugInShell::s_pEQPath = "EQ";
char const* const CPlugInShell::s_pVintageEQPath = "EQ:Vintage EQ Collection";
char const* const CPlugInShell::s_pFilterPath = "Filter";
char const* const CPlugInShell::s_pImagingPath = "Imaging";
char const* const CPlugInShell::s_pMeteringPath = "Metering";
char const* const CPlugInShell::s_pModulationPath = "Modulation";
char const* const CPlugInShell::s_pMultiEffectsPath = "Multi Effects";
char const* const CPlugInShell::s_pPitchPath = "Pitch";
char const* const CPlugInShell::s_pReverbPath = "Reverb";
char const* const CPlugInShell::s_pSpecialPath = "Specialized";
char const* const CPlugInShell::s_pUtilityPath = "Utility";
char const* const CPlugInShell::s_pAmpModelingPath = "Amps and Pedals";
char const* const CPlugInShell::s_pLegacyPath = "- Legacy -";
char const* const CPlugInShell::s_pLegacyEQPath = "- Legacy -:EQ";
char const* const CPlugInShell::s_pUnderDevelopmentPath = "- Test & Dev Stuff -";
char const* const CPlugInShell::s_pSynthesizerPath = "Synthesizer";
char const* const CPlugInShell::s_pAnalogInstPath = "Analog";
char const* const CPlugInShell::s_pDigitalInstPath = "Digital";
char const* const CPlugInShell::s_pHybridInstPath = "Hybrid";
char const* const CPlugInShell::s_pVintageInstPath = "Heirloom Keys";
char const* const CPlugInShell::s_pDrumInstPath = "Drums";
char const* const CPlugInShell::s_cStrDeg = "\u00B0";
char const* CPlugInShell::s_pSynthesizerLegacyPath = "";
char const* CPlugInShell::s_pVintageInstLegacyPath = "";
char const* CPlugInShell::s_pDrumInstLegacyPath = "";

CPlugInShell::CPlugInShell(char const* pName, char const* pShortName, char const* pMenuName, long lSubID)
    : m_pName(pName), m_pShortName(pShortName), m_pMenuName(pMenuName), m_lPlugInSubID(lSubID)
{
    std::fill_n(m_aRPNMSB, 16, -1);
    std::fill_n(m_aRPNLSB, 16, -1);
}

CPlugInShell::~CPlugInShell()
{
    CPlugInShell::CloseAllEditorViewControllers();
    m_bClosing = true;
    m_DataSources.Iterate(0, static_cast<VXBaseViewDataSourceConnection*>(this));
    m_bSetUp = false;
    ClearDependencies();
    while (!m_vControllers.empty())
        m_vControllers.pop_back();
}

void CPlugInShell::SetPluginInfo(EPlugInID eID, long lInfoFlags, char const* pCategoryPath,
                                 char const* pLegacyCategoryPath, char const* pSideChainMenuName,
                                 char const* pSideChainDefaultItemName)
{
    m_ePlugInID = eID;
    m_lInfoFlags = lInfoFlags & kHidesParameters ? (lInfoFlags & ~long(kHasEditor)) | kNotOffered : lInfoFlags;
    m_pCategoryPath = pCategoryPath;
    m_pLegacyCategoryPath = pLegacyCategoryPath;
    m_pSideChainMenuName = pSideChainMenuName;
    m_pSideChainDefaultItemName = pSideChainDefaultItemName;
}

void CPlugInShell::GetName(char* pBuffer, unsigned long uSize) const
{
    utf8_strlcpy(pBuffer, m_pShortName && std::strlen(m_pName) >= uSize ? m_pShortName : m_pName, uSize);
}

void CPlugInShell::GetMenuName(char* pBuffer, unsigned long uSize) const
{
    if (m_pMenuName && std::strlen(m_pMenuName) < uSize)
        utf8_strlcpy(pBuffer, m_pMenuName, uSize);
    else
        GetName(pBuffer, uSize);
}

DrvPlugInType CPlugInShell::GetPlugInType() const
{
    return m_lInfoFlags & kInstrument                    ? kPlugInInstrument
           : (m_lInfoFlags & kMidiEffect) == kMidiEffect ? kPlugInMidiEffect
                                                         : kPlugInEffect;
}

// A host that calls from the wrong thread gets away with it most of the time; a debug build doesn't let it.
void CPlugInShell::CheckThread(char const* pWhat) const
{
#ifdef VXDSP_DEBUG
    if (!IsMainThread()) {
        std::fprintf(stderr, "%s: %s belongs on the main thread\n", m_pName, pWhat);
        std::abort();
    }
#else
    (void)pWhat;
#endif
}

long CPlugInShell::Setup(float fFs, long lMaxFrames, long lMode, renderQuality eQuality)
{
    CheckThread("Setup");
    if (m_bSetUp)
        return 0;
    m_fSampleRate = fFs;
    m_lMaxFrames = lMaxFrames;
    m_lSetupMode = lMode;
    m_eRenderQuality = eQuality;
    BroadcastPropertyChange(MakePropertyID(kPropSampleRate), nullptr, false);
    return Setup();
}

long CPlugInShell::Setup()
{
    if (m_bSetUp)
        return kErrAlreadySetUp;
    m_lSetupStatus = TrySetup();
    return m_lSetupStatus;
}

long CPlugInShell::TrySetup()
{
    constexpr float kLowestRate = 1000.0f;
    if (!m_pHost)
        return kErrNoHost;
    if (!m_pSelectedConfig)
        return kErrLayout;
    if (!std::isfinite(m_fSampleRate) || m_fSampleRate < kLowestRate)
        return kErrSampleRate;
    if (m_lMaxFrames < 1 || m_lMaxFrames > CGen::kMaxFrames)
        return kErrMaxFrames;
    const CNoFloatExceptions noExceptions;
    try {
        // Remove what a failed set-up may have left behind
        ClearDependencies();
        while (!m_vControllers.empty())
            m_vControllers.pop_back();
        m_vControllers.resize(size_t(GetNumControllers()));
        m_vuChanged = std::vector<std::atomic<uint64_t>>(m_vControllers.size() / 64 + 1);
        for (auto& u : m_vuChanged)
            u = ~uint64_t(0); // the engine hasn't got any value yet
        m_bChanged = true;
        {
            const CSettingOperation operation(this);
            if (const long lStatus = OnSetup())
                return lStatus;
        }
        m_bDirty = false;
        const CTurn turn(m_bInExecute); // no block plays before the calls that wait and the reset
        m_bSetUp = true;
        if (m_bOfflineRender)
            OnOffline(true);
        m_pWaitingSetting = m_pWaitingDictionary = nullptr;
        for (auto const& call : std::exchange(m_vWaiting, {}))
            call();
        if (m_bBypass)
            OnSetBypass();
        Restart();
        return 0;
    } catch (const std::exception& e) {
        SystemLog(1, "%s can't be set up: %s", m_pName, e.what());
    } catch (...) {
        SystemLog(1, "%s can't be set up", m_pName);
    }
    m_bSetUp = false;
    return 1;
}

void CPlugInShell::SetIsOnBus(bool bOnBus)
{
    CheckThread("SetIsOnBus");
    m_bIsOnBus = bOnBus;
    if (m_bSetUp && bOnBus) {
        const CSettingOperation operation(this);
        SetControlsForBusUsage();
    }
}

void CPlugInShell::SetBPM(float fBPM)
{
    if (fBPM == m_fBPM)
        return;
    m_fBPM = fBPM;
    if (m_bSetUp) {
        OnBPMChange(fBPM);
        BroadcastPropertyChange(MakePropertyID(kPropTempo), nullptr, false);
    }
}

long CPlugInShell::NotifyTuningChanged(long lTime)
{
    CMIDINoteDetuneTarget* pTarget = GetMIDIDetuneTarget();
    return pTarget ? pTarget->NotifyTuningChanged(lTime) : 0;
}

void CPlugInShell::SetBypass()
{
    m_bBypass = true;
    BroadcastPropertyChange(MakePropertyID(kPropBypass), nullptr, false);
    OnSetBypass();
}

void CPlugInShell::ClrBypass()
{
    m_bBypass = false;
    BroadcastPropertyChange(MakePropertyID(kPropBypass), nullptr, false);
    OnClrBypass();
}

bool CPlugInShell::IsKey(void const* pKey, char const* pName)
{
    auto const* const pText = KolxCast<__KolxString>(pKey);
    return pText && pText->Text() == pName;
}

void CPlugInShell::SetValueForKey(void const* pKey, void const* pValue)
{
    if (!IsKey(pKey, kOfflineKey))
        return;
    m_bOfflineRender = pValue == kKolxTrue;
    if (m_bSetUp)
        OnOffline(m_bOfflineRender);
}

// Every channel of the first busses has a buffer
bool CPlugInShell::HasBus0(TProcessInfo const* pInfo) const
{
    const auto All = [](float** pp, long lCount) {
        return lCount == 0 || (pp && std::none_of(pp, pp + lCount, [](float* p) { return !p; }));
    };
    return All(pInfo->m_ppInputs, NumInputChannels()) && All(pInfo->m_ppOutputs, NumOutputChannels());
}

void CPlugInShell::Idle()
{
    if (!m_bSetUp)
        return;
    const uint32_t uBlocks = m_uBlocks;
    const bool bBlocksCome = m_bInBounce || std::exchange(m_uIdleBlocks, uBlocks) != uBlocks;
    if (!m_bOfflineRender || !bBlocksCome)
        CatchUp();
    if (m_bRulesWait.Take()) {
        const CHold hold(this);
        for (auto const& pRule : m_vDependencies)
            pRule->Idle();
    }
    OnIdle();
}

CPlugInShell::CHold::CHold(CPlugInShell* pShell, bool bForBlock)
    : m_pShell(pShell), m_Lock(pShell->m_CatchingUp, std::try_to_lock)
{
    using TClock = std::chrono::steady_clock;
    constexpr std::chrono::seconds kPatience(1);
    if (!m_Lock && !bForBlock)
        m_Lock.lock();
    for (const auto start = TClock::now(); !m_Lock && !pShell->m_bWaitedInVain && TClock::now() - start < kPatience;) {
        std::this_thread::sleep_for(std::chrono::microseconds(100));
        (void)m_Lock.try_lock();
    }
    if (bForBlock)
        pShell->m_bWaitedInVain = !m_Lock;
    if (m_Lock && ++pShell->m_lHolds == 1)
        pShell->m_Holder = std::this_thread::get_id();
}

CPlugInShell::CHold::~CHold()
{
    if (!m_Lock || --m_pShell->m_lHolds > 0)
        return;
    m_pShell->m_Holder = std::thread::id();
    const auto vNews = std::exchange(m_pShell->m_vNews, {});
    m_Lock.unlock();
    // So that the bounce's block gets the lock, however often the host saves
    if (m_pShell->m_bInBounce && !CRenderThread::IsOffline())
        std::this_thread::sleep_for(std::chrono::microseconds(200));
    for (auto const& tell : vNews)
        tell();
}

void CPlugInShell::CatchUp() { CatchUp(CHold(this)); }

void CPlugInShell::CatchUp(CHold const& hold)
{
    if (const CTurn turn(m_bCatchesUp); hold && turn)
        OnCatchUp();
}

long CPlugInShell::Execute(TProcessInfo* pInfo)
{
    if (!m_bSetUp || pInfo->m_lFrames < 0)
        return m_lSetupStatus;
    FollowTransport(pInfo->m_lPosition);
    // Longer blocks are cut, because engines have buffers for the length that the set-up was told. MIDI effects have
    // none, and a script has a whole block's time for its answer.
    if (pInfo->m_lFrames <= m_lMaxFrames || GetPlugInType() == kPlugInMidiEffect) {
        ExecutePiece(pInfo);
        return 0;
    }
    // The pieces are equally long, because one of a few frames would be too short for a fade
    const long lPieces = (pInfo->m_lFrames + m_lMaxFrames - 1) / m_lMaxFrames,
               lPiece = (pInfo->m_lFrames + lPieces - 1) / lPieces;
    tIOConfig const& c = *m_pSelectedConfig;
    CBlockPieces pieces(*pInfo, AllChannels(c.inputs, c.numInputs), AllChannels(c.outputs, c.numOutputs));
    while (TProcessInfo* const pPiece = pieces.Next(lPiece))
        ExecutePiece(pPiece);
    return 0;
}

void CPlugInShell::ExecutePiece(TProcessInfo* pInfo)
{
    const bool bOffline = m_bOfflineRender;
    const CFlushDenormals flush;
    const CRenderThread thread(bOffline ? CRenderThread::kRendersOffline : CRenderThread::kPlays);
    if (bOffline) {
        m_bInBounce = true;
        CatchUp(CHold(this, true)); // picks up what was automated for this block
    }
    if (const CTurn turn(m_bInExecute); turn)
        PlayBlock(pInfo);
    else
        ClearOutputs(pInfo);
    if (bOffline) {
        CatchUp(CHold(this, true)); // picks up what the engine has done by itself, before the next automation
        m_bInBounce = false;
    }
}

void CPlugInShell::ClearOutputs(TProcessInfo* pInfo) const
{
    const long lChannels = AllChannels(m_pSelectedConfig->outputs, m_pSelectedConfig->numOutputs);
    for (long c = 0; pInfo->m_ppOutputs && c < lChannels; ++c)
        if (pInfo->m_ppOutputs[c])
            Vec::Clear(pInfo->m_ppOutputs[c], (unsigned long)pInfo->m_lFrames);
}

void CPlugInShell::PlayBlock(TProcessInfo* pInfo)
{
    // Without an array nothing is connected: engines get one of null pointers
    static float* s_apNothing[std::size(tIOConfig().inputs) * kNumSpeakers];
    TProcessInfo unconnected(pInfo->m_lPosition, pInfo->m_lFrames, s_apNothing, pInfo->m_ppOutputs,
                             pInfo->m_pEventSink);
    if (!pInfo->m_ppInputs)
        pInfo = &unconnected;

    const long lExpected = m_lLastBlockPosition + m_lLastBlockFrames;
    const bool bBegins = m_lLastBlockFrames < 0;
    if (!bBegins || pInfo->m_lFrames > 0) { // after empty blocks the sound still begins
        m_lLastBlockPosition = pInfo->m_lPosition;
        m_lLastBlockFrames = pInfo->m_lFrames;
    }
    if (HasBus0(pInfo)) {
        // What the song sends with its first block comes behind the reset. Instruments have got their notes by now.
        if (bBegins && m_bChanged && GetPlugInType() == kPlugInEffect) {
            HandlePendingControls();
            OnBegin();
        }
        // After a jump or in silence there is nothing to fade out
        if (m_bSoftMutePending && (pInfo->m_lPosition != lExpected || Rests()) && !SettingOperation())
            HandlePendingControls();
        RunBlock(pInfo);
    } else {
        ClearOutputs(pInfo);
    }
    m_uBlocks.store(m_uBlocks.load(std::memory_order_relaxed) + 1, std::memory_order_release);
}

// A soft-muted change comes between a block that fades out and one that fades in. While a setting is being loaded it
// waits, and the output stays silent.
void CPlugInShell::RunBlock(TProcessInfo* pInfo)
{
    const bool bPending = m_bSoftMutePending, bMute = bPending && pInfo->m_lFrames > 0;
    if (bMute) {
        SoftMuteStart();
        OnFadeOut(pInfo->m_lFrames);
    }
    if (bMute || !bPending)
        DoControlChange(); // changes that need no mute apply to the notes of this block
    // An effect's input counts, too: an effect that lets nothing through may be opened in the middle of a sound
    const bool bFed = !IsInstrument() && EndsInSound(pInfo->m_ppInputs, m_lInputChannels, pInfo->m_lFrames,
                                                     std::min(pInfo->m_lFrames, FramesOfRest()));
    OnExecute(pInfo);
    ListenForRest(pInfo);
    if (bFed)
        m_lQuietFrames = 0;
    SoftFadeAndMuteOutput(NumOutputChannels(), pInfo);
    if (bMute) {
        DoControlChange(true);
        SoftMuteEnd();
    } else if (Rests()) {
        m_eGain = EGain::Begins; // in silence there is nothing to ramp
    }
}

// Any thread
void CPlugInShell::RememberControlChange(long lIndex)
{
    const long lLocal = LocalIndex(lIndex);
    if (lLocal >= 0 && size_t(lLocal) / 64 < m_vuChanged.size())
        m_vuChanged[size_t(lLocal) / 64].fetch_or(uint64_t(1) << (lLocal & 63), std::memory_order_release);
    m_bChanged.Exchange(true);
}

// Hands over only parameters that have changed, with their newest value. A soft-muted change that comes to a block
// without a mute goes on waiting: its mute is on the way.
void CPlugInShell::DoControlChange(bool bMuted)
{
    if (SettingOperation())
        return;
    // Taken first, so that a change that comes now asks for a mute again
    const bool bWaited = bMuted && m_bSoftMutePending.Take();
    if (!m_bChanged.Take() && !bWaited)
        return;
    for (size_t i = 0; i < m_vuChanged.size(); ++i) {
        if (m_vuChanged[i].load(std::memory_order_relaxed) == 0)
            continue;
        for (uint64_t u = m_vuChanged[i].exchange(0, std::memory_order_acq_rel); u != 0; u &= u - 1) {
            const long lIndex = long(i) * 64 + std::countr_zero(u);
            CCTRLController const* const pController = ControllerAt(lIndex);
            if (!pController)
                continue;
            if (pController->m_bSoftMute && !bMuted)
                m_vuChanged[i].fetch_or(u & -u, std::memory_order_release);
            else
                EngineChange(lIndex, pController->GetValue());
        }
    }
    if (bMuted || !m_bSoftMutePending) // else it is called after the mute, with the changes that wait
        ControllerChange(nullptr);
}

void CPlugInShell::HandlePendingControls()
{
    if (SettingOperation())
        return;
    if (m_bSoftMutePending)
        SoftMuteReset();
    DoControlChange(true);
}

// Measures silence before the output's gain, because the gain may rise
void CPlugInShell::ListenForRest(TProcessInfo const* pInfo)
{
    const long lLast = std::min(pInfo->m_lFrames, FramesOfRest());
    m_lQuietFrames = EndsInSound(pInfo->m_ppOutputs, m_lOutputChannels, pInfo->m_lFrames, lLast)
                         ? 0
                         : std::min(m_lQuietFrames + lLast, FramesOfRest());
}

void CPlugInShell::Reset()
{
    if (!m_bSetUp)
        return;
    if (const CTurn turn(m_bInExecute); turn)
        Restart();
}

void CPlugInShell::Restart()
{
    const CNoFloatExceptions noExceptions;
    const CRenderThread thread(m_bOfflineRender ? CRenderThread::kRendersOffline : CRenderThread::kPrepares);
    HandlePendingControls();
    // What effects make in the background is there from the first block on
    if (IsMainThread() && GetPlugInType() == kPlugInEffect)
        CatchUp();
    m_lLastBlockPosition = -1; // the next block doesn't continue the last one
    m_lLastBlockFrames = -1;
    m_lQuietFrames = FramesOfRest();
    SoftMuteReset(); // nor does its gain
    OnReset();
}

void CPlugInShell::SoftFadeAndMuteOutput(long lChannels, TProcessInfo* pInfo)
{
    const unsigned long uFrames = (unsigned long)pInfo->m_lFrames;
    const bool bFadesOut = m_eGain == EGain::FadesOut;
    const float fTarget = bFadesOut ? 0.0f : m_fOutputGain * m_fOutputGain2;
    if (m_eGain == EGain::Begins)
        m_fCurrentGain = fTarget;
    m_eGain = bFadesOut ? EGain::Muted : EGain::Follows;
    if (uFrames == 0)
        return;
    if (m_fCurrentGain != fTarget) {
        const float fStep = (fTarget - m_fCurrentGain) / float(uFrames);
        for (long c = 0; c < lChannels; ++c) {
            float fStart = m_fCurrentGain + fStep;
            Vec::RampMul(pInfo->m_ppOutputs[c], fStart, fStep, pInfo->m_ppOutputs[c], uFrames);
        }
        m_fCurrentGain = fTarget; // the target itself, so that unity is unity again
    } else if (fTarget == 0.0f) {
        for (long c = 0; c < lChannels; ++c)
            Vec::Clear(pInfo->m_ppOutputs[c], uFrames); // Scale would turn infinity into NaN
    } else if (fTarget != 1.0f) {
        for (long c = 0; c < lChannels; ++c)
            Vec::Scale(pInfo->m_ppOutputs[c], fTarget, pInfo->m_ppOutputs[c], uFrames);
    }
}

void CPlugInShell::SetHostNotificationCallback(void (*pCallback)(void*, long), void* pContext)
{
    m_pfnNotify = pCallback;
    m_pNotifyContext = pContext;
}

void CPlugInShell::NotifyHost(long lCode)
{
    if (m_pfnNotify)
        TellHost([=, this] { m_pfnNotify(m_pNotifyContext, lCode); });
}

void CPlugInShell::SetNeed(TShared<bool>& bFlag, bool b, long lCode)
{
    if (bFlag.Exchange(b) != b)
        NotifyHost(lCode);
}

void CPlugInShell::SetRegionGate(long lGate)
{
    if (m_lRegionGate.Exchange(lGate) != lGate)
        AutomationCallback(-1, kHintRegionGate, -1, kSourceLibrary);
}

void CPlugInShell::PendingTaskFinished(bool bAll)
{
    if (bAll)
        m_i32PendingTasks = 0;
    else
        --m_i32PendingTasks;
}

// The usual tuning if the host answers NaN
static float ValidCents(float fCents) { return std::isfinite(fCents) ? fCents : 0.0f; }
float CPlugInShell::GetTuningReference() { return m_pHost ? ValidCents(m_pHost->GetTuningReference()) : 0.0f; }
float CPlugInShell::GetNoteTuning(long lNote, long lTime)
{
    return m_pHost ? ValidCents(m_pHost->GetNoteTuning(lNote, lTime)) : 0.0f;
}
}
