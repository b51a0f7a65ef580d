/*
 * The common shell around each pedal: it sets up the parameters, blends the pedal's sound with its
 * dry input, follows the host's tempo and stores settings. Set-up makes the mixer and the dry
 * buffers before the subclass adds its parts, because parameter changes may reach the levels at
 * once. For each block OnExecute saves the input if needed, runs the subclass and mixes over its
 * output; the pedal's switch merely changes the levels of that mix. Standing alone, the pedal ties
 * its switch to the host's bypass; on a board it shifts its parameter numbers and hands callbacks
 * to the parent.
 */
#include "effects/pedalboard/StompBoxBaseShell.h"
#include "effects/pedalboard/StompBoxFactory.h"
#include "params/CTRLMenu.h"
#include "params/LinkRules.h"
#include "params/SyncControllers.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cstring>
#include <stdexcept>

inline namespace vxdsp {

using C = CCTRLController;

// Stored settings carry these tags, so their values must stay.
static constexpr uint32_t kVisible = 0x56495349, kInvisible = 0x494E5649; // 'VISI', 'INVI'

CStompBoxBaseShell::CStompBoxBaseShell(ESBBaseStompBoxType eType, bool bStandAlone, float fRampTime_ms)
    : CPlugInShell(CStompBoxFactory::GetPedal(eType).m_pName, CStompBoxFactory::GetPedal(eType).m_pShortName,
                   CStompBoxFactory::GetPedal(eType).m_pName, eType),
      m_eStompBoxType(eType), m_lNumControllers(CStompBoxFactory::GetPedal(eType).m_lControllers),
      m_lDSPIndexOffset(bStandAlone ? 0 : -1), m_bStandAlone(bStandAlone), m_fRampTime_ms(fRampTime_ms)
{
    SetPluginInfo(EPlugInID(273), kHasEditor,
                  bStandAlone ? CStompBoxFactory::GetPlugInPathForStompBoxType(eType)
                              : CStompBoxFactory::s_pStompBoxUtilityPath,
                  nullptr);
    m_pWhat = CStompBoxFactory::GetPedal(eType).m_pWhat;
}

// The rules were given pointers to controllers, so they go before the base class is taken down.
CStompBoxBaseShell::~CStompBoxBaseShell() { ClearDependencies(); }

ESBBaseStompBoxType CStompBoxBaseShell::GetSecondaryStompBoxType(ESBBaseStompBoxType eType)
{
    // The two phaser types name each other; any other type is its own second, so callers can
    // compare with both without a special case.
    return eType == eSBBaseTypePhaserSecondary ? eSBBaseTypePhaser
           : eType == eSBBaseTypePhaser        ? eSBBaseTypePhaserSecondary
                                               : eType;
}

// Set-up

long CStompBoxBaseShell::OnSetup()
{
    m_pTimeSync = std::make_unique<CTimeSync>(GetSampleRate());
    m_pProcData = std::make_unique<CProcData>(GetMaxFrames(), GetSampleRate(), 1L);
    const long lChannels = NumOutputChannels();
    m_vDryBuffers.clear();
    m_pWetDryMixer = nullptr;
    // Without outputs there is no mixer. SetLevels then loops zero times and OnExecute leaves
    // before it would use one.
    if (lChannels > 0)
        m_pWetDryMixer = std::make_unique<CMixNtoM>(*m_pProcData, unsigned(2 * lChannels), unsigned(lChannels),
                                                    m_fRampTime_ms, false);
    // Enough for whichever side has more channels. Each buffer holds the maximum block, so a
    // longer block must not come in.
    for (long c = 0; c < std::max(lChannels, NumInputChannels()); ++c)
        m_vDryBuffers.emplace_back(size_t(GetMaxFrames()));
    SetLevels();
    // A status other than 0 ends the set-up here, with no numbers, defaults or reported values
    // set.
    if (const long lStatus = SubclassSetup())
        return lStatus;
    // Must follow SubclassSetup, which makes the controllers that get their numbers here.
    ConfigureForModuleSlot();
    ResetAllControllersToDefaultValue();
    m_lReportedDelay = GetProcessDelay(); // hosts and boards ask for both now
    m_lReportedTail = GetRegionGate();
    // Alone, the host's bypass does the job of the switch, so the switch is hidden; OnSetBypass
    // and OnClrBypass keep it in step.
    if (m_bStandAlone)
        if (C* const p = GetBypassController())
            p->SetFlag(C::kFlagHidden | C::kFlagNotInUse);
    return 0;
}

void CStompBoxBaseShell::AddPedalState()
{
    // Pedals that don't call this have no switch and count as active.
    AddController(kState, 1.0f, std::make_unique<CCTRLMenuToggle>("Pedal State", "State", this, "Bypassed", "Active"));
}

void CStompBoxBaseShell::AddSync(int iSync, int iSynced, int iSecond)
{
    AddController(iSync, 0.0f, std::make_unique<CCTRLMenuOnOff>("Sync", "Sync", this));
    // The rule takes the controllers themselves, so the pedal must have added iSynced and iSecond
    // before it calls this.
    auto pRule = std::make_unique<CDEPHandlePolySync>(this, GetController(iSync), GetController(iSynced));
    pRule->RegisterPolySync(GetController(iSecond));
    NewDependency(std::move(pRule));
}

void CStompBoxBaseShell::NeedEqualChannels(char const* pName) const
{
    if (NumInputChannels() != NumOutputChannels())
        throw std::logic_error(std::string(pName) + ": lInputChannels != lOutputChannels");
}

void CStompBoxBaseShell::SetControllerNamePathPrefix(char const* pPrefix)
{
    // A prefix "Slot 1" and a display name "Chorus" give "Slot 1 - Chorus". Before set-up it is
    // only kept, and OnSetup hands it out.
    m_sControllerPath = std::string(pPrefix) + " - " + GetDisplayName();
    if (IsSetUp())
        ConfigureForModuleSlot();
}

void CStompBoxBaseShell::ConfigureForModuleSlot()
{
    for (int i = 0; i < m_lNumControllers; ++i)
        if (C* const p = GetController(i)) {
            // The controllers point into this string, so after each change of it they have to be
            // given the pointer again.
            if (!m_sControllerPath.empty())
                p->m_pPath = m_sControllerPath.c_str();
            p->SetIndex(i + m_lDSPIndexOffset);
        }
}

long CStompBoxBaseShell::GetSpecialControl(TSpecialControl eControl) const
{
    return eControl == kControlOnOff && m_bStandAlone ? kState : -1;
}

tIOConfig const* const* CStompBoxBaseShell::GetIOConfigList() const
{
    // From mono to stereo is offered only to a pedal that stands alone, unless a subclass brings
    // its own list.
    return m_bStandAlone && SupportsMonoToStereo() ? s_aptMonoToStereo : s_aptMonoAndStereo;
}

// Knobs

bool CStompBoxBaseShell::IsActive() const
{
    C const* const p = GetBypassController();
    return !p || p->GetValue() != 0.0f;
}

void CStompBoxBaseShell::ControlChange(long)
{
    // During set-up there is nothing to compare with yet; OnSetup notes the first values at its
    // end.
    if (!IsSetUp())
        return;
    // Exchange stores the new delay and gives back the old one, so a change is told once: from 0
    // to 64 calls back, a second 64 doesn't.
    if (const long lDelay = GetProcessDelay(); m_lReportedDelay.Exchange(lDelay) != lDelay) {
        SetProcessDelayChanged();
        AutomationCallback(-1, kHintProcessDelay, -1, kSourceLibrary);
    }
    if (const long lTail = GetRegionGate(); m_lReportedTail.Exchange(lTail) != lTail)
        AutomationCallback(-1, kHintRegionGate, -1, kSourceLibrary);
}

void CStompBoxBaseShell::EngineChange(long lIndex, float fValue)
{
    // Without a switch this number is passed on to the subclass like any other.
    if (lIndex == kState && GetBypassController()) {
        m_bActive = fValue != 0.0f;
        SetLevels();
    } else
        PedalChange(lIndex, fValue);
}

void CStompBoxBaseShell::SetWetScale(float fScale)
{
    m_fWetScale = fScale;
    SetLevels();
}
void CStompBoxBaseShell::SetDryScale(float fScale)
{
    m_fDryScale = fScale;
    SetLevels();
}
void CStompBoxBaseShell::SetLevels()
{
    const unsigned n = unsigned(NumOutputChannels());
    for (unsigned c = 0; c < n; ++c) {
        // Switched off, wet is 0 and dry is 1, whatever the scales say. In stereo, output 1 is fed
        // by wet input 1 and dry input 2 + 1 = 3.
        m_pWetDryMixer->SetLevelForInOut(m_bActive ? m_fWetScale : 0.0f, c, c, 0.0f);
        m_pWetDryMixer->SetLevelForInOut(m_bActive ? m_fDryScale : 1.0f, n + c, c, 0.0f);
    }
}

float CStompBoxBaseShell::FollowSync(int iSynced, float fValue, float fPeriods)
{
    // A controller of another kind, or none, counts as not synced. So p can't be null once the
    // type is other than 0.
    auto const* const p = dynamic_cast<CCTRLPolySync const*>(GetController(iSynced));
    const long lType = p ? p->GetValueType(fValue) : 0;
    m_bTimeSyncEnabled = lType != 0;
    if (lType == 0)
        return fValue;
    // The factor applies to synced values only: 0.5 with 4 periods becomes 2. Type 1 goes into the
    // first argument, divided by the bar value, other types into the second; the unused one is 0.
    fValue *= fPeriods;
    m_pTimeSync->SetSyncPeriod(lType == 1 ? fValue / p->GetBarValue() : 0.0f, lType == 1 ? 0.0f : fValue);
    // 0 tells the caller that the time now comes from m_pTimeSync rather than from the knob.
    return 0.0f;
}

// The host's bypass also switches the pedal's own switch
long CStompBoxBaseShell::OnSetBypass()
{
    // Only alone: on a board the switch belongs to the user and isn't touched by a bypass.
    if (C* const p = GetBypassController(); p && m_bStandAlone)
        p->SetValue(0.0f, C::kModeHost, nullptr, -1, kSourceMirror);
    return CPlugInShell::OnSetBypass();
}
long CStompBoxBaseShell::OnClrBypass()
{
    if (C* const p = GetBypassController(); p && m_bStandAlone)
        p->SetValue(1.0f, C::kModeHost, nullptr, -1, kSourceMirror);
    return CPlugInShell::OnClrBypass();
}

// Sound

void CStompBoxBaseShell::SoftMuteReset()
{
    m_lNextBlockPosition = -1; // the next block doesn't continue the last one
    CPlugInShell::SoftMuteReset();
}

void CStompBoxBaseShell::Follow(TProcessInfo const& info, bool bGoesOn)
{
    // Stays negative if the block brings no sync position.
    long lSync = -1;
    float fPhase = CTimeSync::kNoJumps;
    if (m_pTimeSync->Process(info.m_lPosition, info.m_lFrames, lSync, fPhase))
        OnSyncDurationChange();
    if (lSync >= 0)
        OnSyncPositionReceived(lSync);
    // After a gap or a restart the subclass has to find its phase anew; this comes last, when the
    // new duration is already known.
    if (!bGoesOn)
        OnSyncPhaseInit(m_pTimeSync->GetBlockPhase());
}

void CStompBoxBaseShell::OnExecute(TProcessInfo* pInfo)
{
    const long lInputs = NumInputChannels(), lOutputs = NumOutputChannels(), lFrames = pInfo->m_lFrames;
    if (lInputs == 0 || lOutputs == 0 || lFrames == 0)
        return;
    // After a block at 0 with 512 frames only one at 512 goes on; a jump or a loop doesn't.
    bool bGoesOn = pInfo->m_lPosition == m_lNextBlockPosition;
    if (!bGoesOn)
        m_pWetDryMixer->Reset();
    float **ppIn = pInfo->m_ppInputs, **ppOut = pInfo->m_ppOutputs;
    // Mixed out, a pedal goes on, so that its echoes are there when they are opened
    const bool bRuns = m_bActive || IsHeard() || GetNeedsProcessingWhenInactive();
    // With the same array for input and output the dry sound is already in place. A running fade
    // must still be mixed to its end, so it keeps the block from being skipped.
    if (!bRuns && ppIn == ppOut && !m_pWetDryMixer->IsFading()) { // off, on a board: nothing to do
        m_bRan = false;
        m_lNextBlockPosition = pInfo->m_lPosition + lFrames;
        return;
    }
    // One shared buffer is enough to need copies of all inputs, since the pedal may write any
    // output before the dry sound is mixed in.
    const bool bInPlace = std::any_of(ppOut, ppOut + lOutputs,
                                      [&](float* p) { return std::find(ppIn, ppIn + lInputs, p) != ppIn + lInputs; });
    if (bInPlace)
        for (long c = 0; c < lInputs; ++c)
            Vec::Copy(ppIn[c], m_vDryBuffers[c].data(), Vec::TLen(lFrames));

    if (bRuns && !m_bRan) {
        OnReset(); // the pedal still holds an old sound
        // The reset also lost the phase, so Follow has to set it again even if the position went
        // on without a gap.
        bGoesOn = false;
    }
    m_bRan = bRuns;
    if (m_bTimeSyncEnabled)
        Follow(*pInfo, bGoesOn);
    if (bRuns)
        SubclassExecute(pInfo);

    for (long c = 0; c < lOutputs; ++c) {
        // From mono to stereo both outputs take dry input 0; from stereo to stereo each takes its
        // own. With more outputs than inputs all take input 0, so the index stays within the
        // inputs.
        const long lDry = lInputs != 1 && lOutputs <= lInputs ? c : 0;
        // The wet sound is read from the buffer the mix is written to, so the pedal's output is
        // replaced in place.
        m_pWetDryMixer->SetInput(c, ppOut[c]);
        m_pWetDryMixer->SetInput(lOutputs + c, bInPlace ? m_vDryBuffers[lDry].data() : ppIn[lDry]);
        m_pWetDryMixer->SetOutput(c, ppOut[c]);
    }
    // The mixer works on this data, so the block is announced before Process.
    m_pProcData->BeginBlock(lFrames, pInfo->m_lPosition);
    m_pWetDryMixer->Process();
    m_lNextBlockPosition = pInfo->m_lPosition + lFrames;
}

void CStompBoxBaseShell::MakeOutBuffersDualMono(TProcessInfo* pInfo, bool bCopy)
{
    // Needs a second output buffer whenever the flag is set.
    if (bCopy)
        Vec::Copy(pInfo->m_ppOutputs[0], pInfo->m_ppOutputs[1], Vec::TLen(pInfo->m_lFrames));
}

// A pedal on a board passes callbacks on to the board, and tells its own editors local parameter numbers

void CStompBoxBaseShell::AutomationCallback(long lIndex, TAutoCallbackHint eHint, long lValue, EventSource eSource)
{
    // The parent gets the index as it came in, without a further shift.
    if (m_pParentShell)
        m_pParentShell->AutomationCallback(lIndex, eHint, lValue, eSource);
    else
        CPlugInShell::AutomationCallback(lIndex, eHint, lValue, eSource);
}
void CStompBoxBaseShell::BroadcastParameterInfoChange(long lID, void const* pValue, bool bDelayed)
{
    VXProxyPlugIn::BroadcastParameterInfoChange(ToldIndex(lID), pValue, bDelayed);
}
void CStompBoxBaseShell::BroadcastParameterMenuItemsChange(long lID, void const* pValue, bool bDelayed)
{
    VXProxyPlugIn::BroadcastParameterMenuItemsChange(ToldIndex(lID), pValue, bDelayed);
}
void CStompBoxBaseShell::BroadcastParameterStateChange(long lID, void const* pValue, bool bDelayed)
{
    VXProxyPlugIn::BroadcastParameterStateChange(ToldIndex(lID), pValue, bDelayed);
}
void CStompBoxBaseShell::BroadcastParameterValueChange(long lID, void const* pValue, bool bDelayed)
{
    VXProxyPlugIn::BroadcastParameterValueChange(ToldIndex(lID), pValue, bDelayed);
}
void CStompBoxBaseShell::BroadcastParameterValueStringsChange(long lID, void const* pValue, bool bDelayed)
{
    VXProxyPlugIn::BroadcastParameterValueStringsChange(ToldIndex(lID), pValue, bDelayed);
}

// Settings: the version is the type. A pedal that can be hidden appends whether it is.

bool CStompBoxBaseShell::CheckCompatibility(tSetHeader const& header)
{
    tSetHeader own = header;
    // The base class compares the version, which here holds a type. The copy gets this pedal's
    // type, so that its other checks can be used while the types are compared below.
    own.version = uint16_t(m_eStompBoxType);
    const auto matches = [this](int i) {
        return i == m_eStompBoxType || i == GetSecondaryStompBoxType(m_eStompBoxType);
    };
    // Read as signed numbers. For a pedal of type 7, version 7 passes with sub-type 0 or 7, and
    // version 100 only with sub-type 7.
    const int iVersion = int16_t(header.version), iType = int8_t(header.subType);
    return CPlugInShell::CheckCompatibility(own) &&
           ((matches(iVersion) && (iType == 0 || matches(iType))) || (iVersion == 100 && matches(iType)));
}

CStoredSetting CStompBoxBaseShell::MakeSetting()
{
    CStoredSetting setting = PlainSetting();
    if (SupportsVisibility())
        setting.AddRecord(IsVisible() ? kVisible : kInvisible);
    return setting;
}

bool CStompBoxBaseShell::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    CStoredSetting setting(pBlob, lSize);
    tSetHeader header = setting.Header();
    // Checked with the header as stored; below, it is rewritten to this pedal's own type before
    // the base class loads it.
    if (!CheckCompatibility(header))
        return false;
    // The other type number of this pedal is accepted, too
    header.version = uint16_t(m_eStompBoxType);
    header.subType = uint8_t(m_eStompBoxType);
    setting.SetHeader(header);
    if (!CPlugInShell::OnSetSettings(setting.Data(), setting.Size(), lFlags))
        return false;
    // The loaded bypass is mirrored by the switch: bypassed gives 0, otherwise 1.
    if (C* const p = GetBypassController(); p && m_bStandAlone)
        p->SetValue(GetBypass() ? 0.0f : 1.0f, C::kModeLoad);
    // Comes after loading, so that hiding a splitter can put a loaded mode back to simple. A
    // setting without a record leaves the visibility alone; with both records, visible is applied
    // last and wins.
    for (bool bVisible : { false, true })
        if (SupportsVisibility() && setting.HasRecord(bVisible ? kVisible : kInvisible))
            SetVisibility(bVisible);
    return true;
}
}
