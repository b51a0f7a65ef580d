// Builds the chain that the board's controllers describe, and plays it
#include "effects/pedalboard/PedalBoardShell.h"
#include "effects/pedalboard/SplitterAndMixer.h"
#include "params/CTRLMenu.h"
#include "platform/MainLoop.h"
#include "platform/Preferences.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <atomic>
#include <cmath>
#include <limits>

inline namespace vxdsp {

using C = CCTRLController;

// Building the chain: on the main thread, or in a bounce on the thread that renders

std::unique_ptr<CStompBoxBaseShell> CPedalBoardShell::NewPedal(long lOffset, ESBBaseStompBoxType eType) const
{
    // Returns a pedal that still needs Setup, or null if the type can't be made or refuses the
    // layout. The preference counts only if it exists, which is known after the call that fills
    // bExists, so the order in the condition matters.
    bool bExists = false;
    std::unique_ptr<CStompBoxBaseShell> pPedal(CStompBoxFactory::CreateStompBox(eType, false));
    if (!pPedal && PrefsGetBool("RoutingTest", bExists) && bExists)
        pPedal.reset(CStompBoxFactory::CreateTestStompBox(eType, false));
    if (!pPedal || !pPedal->SelectIOConfigurationByID(NumOutputChannels() == 2 ? 10 : 3))
        return nullptr;
    pPedal->SetHost(GetHost());
    pPedal->SetDSPIndexOffset(lOffset);
    return pPedal;
}

void CPedalBoardShell::PrepareSplitterDefaultSettings()
{
    // A splitter made just for this yields one setting for the hidden and one for the visible
    // state, indexed by the flag. If it can't be set up, the stored settings stay as they are.
    const auto pSplitter = NewPedal(0, eSBBaseTypeSplitter);
    if (!pSplitter || pSplitter->Setup(m_fSampleRate, m_lMaxFrames, m_lSetupMode, m_eRenderQuality) != 0)
        return;
    for (bool bVisible : { false, true }) {
        pSplitter->SetVisibility(bVisible);
        m_apSplitterSettings[bVisible] = SettingOf(*pSplitter);
    }
}

bool CPedalBoardShell::CreateAndConfigureStompBox(long lModule, ESBBaseStompBoxType eType, bool bAnnounce)
{
    // The new pedal is completed before the module sees it, so a failure returns false with the
    // old pedal still in place. Type -1 empties the module.
    TModule& module = m_aModules[lModule];
    std::unique_ptr<CStompBoxBaseShell> pPedal;
    if (eType == -1) {
        m_lPreferredModule = lModule;
    } else {
        pPedal = NewPedal(Module(kFirstPedalParam, lModule), eType);
        if (!pPedal)
            return false;
        pPedal->SetParentShell(this);
        // A provisional name after the module; IdleUpdateStompBoxConfig renames the pedals by
        // their place in the chain.
        pPedal->SetControllerNamePathPrefix((std::string("Slot ") + char('A' + lModule)).c_str());
        if (pPedal->Setup(m_fSampleRate, m_lMaxFrames, m_lSetupMode, m_eRenderQuality) != 0)
            return false;
        for (CDEPRemote* const pMacro : m_apMacros)
            pMacro->Meet(*pPedal);
        if (C* const pState = pPedal->GetBypassController())
            m_pPedalStates->Meet(*pState);
    }
    // The module holds a bare pointer, while m_vPedals owns the pedal. The old one may still be
    // playing, so it only gets the time of its leaving, and HandleDeletionQueue deletes it later.
    CStompBoxBaseShell const* const pOld = module.m_pPedal.exchange(pPedal.get());
    for (TPedal& pedal : m_vPedals)
        if (pedal.m_pPedal.get() == pOld)
            pedal.m_dLeft = MainLoop::Now();
    if (pPedal)
        m_vPedals.push_back({ std::move(pPedal) });
    module.m_eType = eType;
    // Putting back the type announced last changes nothing for the host. When a module is emptied
    // the automation is kept, and it is dropped once a different pedal moves in.
    if (module.m_eAnnounced != eType) // the host hears that the old parameters are gone
        for (long i = 0; i < module.m_lAnnounced; ++i) {
            if (eType != -1)
                AutomationCallback(Module(kFirstPedalParam, lModule) + i, kHintDropAutomation, -1, kSourceLibrary);
            if (bAnnounce)
                AutomationCallback(Module(kFirstPedalParam, lModule) + i, kHintReadAutomation, -1, kSourceLibrary);
        }
    // An emptied module keeps the count and type of its last pedal, which the comparison above and
    // ForgetMacrosOf depend on.
    if (CStompBoxBaseShell const* const p = module.m_pPedal) {
        module.m_lAnnounced = p->GetNumControllers();
        module.m_eAnnounced = eType;
    }
    return true;
}

void CPedalBoardShell::ForgetMacrosOf(long lModule)
{
    for (int k = 0; k < kMacros; ++k) {
        const int iMenu = kMacroTarget + 2 * k;
        // The target relative to the module's first parameter: from 0 up to the announced count it
        // belongs to the pedal that leaves. This has to run before the new pedal overwrites that
        // count.
        const long lTarget = std::lround(CtrlValue(iMenu)) - Module(kFirstPedalParam, lModule);
        if (CtrlValue(iMenu) == -2.0f || (lTarget >= 0 && lTarget < m_aModules[lModule].m_lAnnounced))
            SetParam(iMenu, -1.0f);
    }
}

void CPedalBoardShell::EnqueueSetting(long lModule, TSetting pSetting, bool bSwitchOn)
{
    // The request flag is set last, when the setting is in place. A setting still waiting for this
    // module is replaced.
    m_aModules[lModule].m_pPending = std::move(pSetting);
    m_aModules[lModule].m_bSwitchOn = bSwitchOn;
    m_bRequested = true;
}

bool CPedalBoardShell::IdleUpdateStompBoxConfig(bool bAnnounce)
{
    // Returns false while edits are open or another build runs. The edits are asked first, so that
    // a refusal on their account leaves m_bBuilds untouched.
    if (m_lEdits > 0 || m_bBuilds.Exchange(true))
        return false;
    // Clears the flag on every way out. It is created after the check, so a refused call can't
    // clear the flag of the build that is running.
    const struct TEnd
    {
        ~TEnd() { m_bBuilds = false; }
        TShared<bool>& m_bBuilds;
    } end{ m_bBuilds };
    // Runs without a request, too, because pedals that wait for their deletion become free later
    // on.
    HandleDeletionQueue();
    // Cleared before the controllers are read: a request that arrives during the build leads to
    // another one at the next call.
    if (m_bRequested.Exchange(false)) {
        m_pPedalStates->UnlinkAll();
        bool bTypesChanged = false;
        std::array<bool, kMaxSlots> abNew{};
        for (long m = 0; m < m_lSlots; ++m) {
            const long lType = std::max(std::lround(CtrlValue(Module(kModuleType, m))), -1L);
            TModule& module = m_aModules[m];
            if (lType == module.m_eType)
                continue;
            if (module.m_pPedal)
                ForgetMacrosOf(m);
            // If the pedal can't be made, the type controller goes back to the type that is still
            // in the module.
            if (CreateAndConfigureStompBox(m, ESBBaseStompBoxType(lType), bAnnounce))
                abNew[m] = true;
            else
                SetParam(Module(kModuleType, m), float(module.m_eType), C::kSnap | C::kFilter);
            bTypesChanged = true;
        }
        for (long s = 0; s < m_lSlots; ++s)
            if (CStompBoxBaseShell* const p = GetStompBoxForProcessSlot(s))
                p->SetControllerNamePathPrefix(("Slot " + std::to_string(s + 1)).c_str());
        if (IsMonoToStereo())
            UpdateSlotModes();

        // Settings are applied once all pedals exist and the slot modes are known. A waiting
        // setting is used up here even if its module has no pedal.
        for (size_t m = 0; m < size_t(m_lSlots); ++m) {
            const TSetting pSetting = std::move(m_aModules[m].m_pPending);
            const bool bSwitchOn = std::exchange(m_aModules[m].m_bSwitchOn, false);
            CStompBoxBaseShell* const p = m_aModules[m].m_pPedal;
            m_aModules[m].m_pPending = nullptr;
            if (!p || !pSetting)
                continue;
            p->SetSettings(pSetting->data(), long(pSetting->size()), 0, nullptr);
            // Only after the settings, and only for new pedals; the others may be playing and
            // would lose their sound.
            if (abNew[m])
                p->Reset();
            if (C* const pState = p->GetBypassController(); pState && bSwitchOn)
                pState->SetValue(1.0f);
        }
        // The chain reads the slot modes worked out above, so it can't be handed over earlier.
        HandOverChain();
        UpdateProcessDelayForCompensation();
        ShowSlots();
        // The exchange stands on the left so that the flag is cleared even when types have
        // changed.
        if (m_bRouted.Exchange(false) || bTypesChanged) {
            for (int k = 0; k < kMacros; ++k)
                RefreshFavouriteControlSelectMenu(kMacroTarget + 2 * k);
            if (m_bSimplifyPlugInsForSXMobix || m_bSimplifyPlugInsForSXdeskoOS)
                LinkExpressionPedal();
            CPlugInShell::AutomationCallback(-1, bTypesChanged ? kHintDescriptionsChanged : kHintTakeOver, -1,
                                             kSourceLibrary);
            BroadcastNotification(kBoardChanged, nullptr, false);
            m_DataSources.Iterate(1, nullptr);
        }
    }
    if (m_bTellsLayout.Exchange(false))
        BroadcastNotification(kLayoutChanged, nullptr, false);
    return true;
}

// Finds out where the sound turns stereo, on a board with mono input and stereo output
void CPedalBoardShell::UpdateSlotModes()
{
    const auto menu = [this](long lSlot) { return static_cast<CCTRLMenu*>(GetController(Slot(kSlotIO, lSlot))); };
    for (long s = 0; s < m_lSlots; ++s) {
        CStompBoxBaseShell const* const p = GetStompBoxForProcessSlot(s);
        // A pedal that can't turn mono into stereo loses that choice before the configurator gets
        // to see it.
        if (p && !p->SupportsMonoToStereo() && menu(s)->GetPosition() == kMonoStereo)
            menu(s)->SetValue(0.0f, C::kReport);
        const long lMode = std::max(menu(s)->GetPosition(), 0L);
        // Type -2 stands for a slot without a pedal. The configurator needs all slots before
        // UpdateIoConfig, because the mode of one slot depends on the others.
        m_IOConfigurator.SetProcessSlotSBType(s, p ? p->GetStompBoxType() : ESBBaseStompBoxType(-2));
        m_IOConfigurator.SetProcessSlotBus(s, CtrlValue(Slot(kSlotBus, s)) != 0.0f);
        m_IOConfigurator.SetProcessSlotIoConfig(s, EPBSlotIOConfig(lMode));
    }
    m_IOConfigurator.UpdateIoConfig();
    // Marks the menu changes below as made by this method.
    m_bUpdatesIO = true;
    for (long s = 0; s < m_lSlots; ++s) {
        CStompBoxBaseShell* const p = GetStompBoxForProcessSlot(s);
        const EPBSlotIOConfig eMode = m_IOConfigurator.GetIOConfiguration(s);
        if (!p || eMode == kSlotNotSet)
            continue;
        // Where the sound is stereo already, neither choice is open; the menu then just shows the
        // mode.
        menu(s)->EnableSelection(kMonoMono, eMode != kStereoStereo, true);
        menu(s)->EnableSelection(kMonoStereo, eMode != kStereoStereo && p->SupportsMonoToStereo(), true);
        menu(s)->SetFaderPosition(eMode, C::kReport);
        BroadcastParameterValueChange(Slot(kSlotIO, s), nullptr, false);
        p->IOConfigChanged(eMode);
    }
    m_bUpdatesIO = false;
}

namespace {
// Adds up the latencies or the tails of pedals; between splitter and mixer the longer bus counts
class CLongestWay
{
public:
    // Bus 0 also collects what lies before a splitter and after a mixer. A latency of 10, then 30
    // on one bus against 50 on the other, then 5 after the mixer gives 10 + 50 + 5 = 65. Sums are
    // kept as double, since adding up very long tails could overflow a long.
    void Add(bool bBusB, long l) { m_adBus[bBusB] += double(l); }
    void Split() { m_dTotal += std::exchange(m_adBus[0], 0.0); }
    void Mix()
    {
        m_dTotal += std::max(m_adBus[0], m_adBus[1]);
        m_adBus[0] = m_adBus[1] = 0.0;
    }
    long OnBus(int i) const { return long(m_adBus[i]); }
    long Total() const // limited, because some pedals ring for ever
    {
        // Bus B counts only once a mixer has closed it. From 2 to the power of 63 on, the value
        // doesn't fit a 64-bit long, and converting it would be undefined.
        const double d = m_dTotal + m_adBus[0];
        return d < 0x1p63 ? long(d) : std::numeric_limits<long>::max();
    }

private:
    double m_adBus[2] = {}, m_dTotal = 0.0;
};
} // namespace

// Makes both busses arrive at their mixer at the same time, and tells the host how late the board is and how long it
// sounds on
void CPedalBoardShell::UpdateProcessDelayForCompensation()
{
    CLongestWay delay, tail;
    for (long s = 0; s < m_lSlots; ++s) {
        CStompBoxBaseShell* const p = GetStompBoxForProcessSlot(s);
        if (!p)
            continue;
        if (auto* const pMixer = dynamic_cast<CStompBoxMixer*>(p)) {
            // The mixer needs the sums of both busses since the splitter, and Mix clears them, so
            // this comes first.
            pMixer->SetDelayForCompensation(delay.OnBus(0), delay.OnBus(1));
            delay.Mix();
            tail.Mix();
        } else if (p->GetStompBoxType() == eSBBaseTypeSplitter) {
            delay.Split();
            tail.Split();
        } else {
            const bool bBusB = CtrlValue(Slot(kSlotBus, s)) != 0.0f;
            delay.Add(bBusB, p->GetProcessDelay());
            tail.Add(bBusB, p->GetRegionGate());
        }
    }
    // The exchange returns the old value, so the host is told only of a real change.
    if (m_lProcessDelay.Exchange(delay.Total()) != delay.Total())
        SetProcessDelayChanged();
    SetRegionGate(tail.Total());
}

// Updates the read-outs, and hides the parameters of slots without a pedal
void CPedalBoardShell::ShowSlots()
{
    // A slot without a module has m = -1: its type reads -1 and its controllers are hidden.
    // IdleUpdateStompBoxConfig has cut all links to the bypass states before, and they are made
    // anew here.
    for (long s = 0; s < m_lSlots; ++s) {
        const long m = ModuleAt(s);
        CStompBoxBaseShell const* const pPedal = GetStompBoxForModuleSlot(m);
        if (C const* const pState = pPedal ? pPedal->GetBypassController() : nullptr)
            m_pPedalStates->Link(s, *pState);
        SetParam(kSlotType + int(s), m >= 0 ? float(GetStompboxTypeForModuleSlot(m)) : -1.0f);
        for (int i : { kSlotState + int(s), Slot(kSlotModule, s), Slot(kSlotBus, s), Slot(kSlotIO, s) })
            if (C* const p = GetController(i))
                m >= 0 ? p->ClrFlag(C::kFlagHidden) : p->SetFlag(C::kFlagHidden);
    }
}

// In simple hosts an expression pedal moves macro A, which is linked to the first pedal with a position, such as a wah
void CPedalBoardShell::LinkExpressionPedal()
{
    // The search ends at the first slot without a pedal. If no pedal has a position, -1 takes the
    // target away from macro A.
    float fTarget = -1.0f;
    for (long s = 0; s < m_lSlots && fTarget < 0.0f && GetStompBoxForProcessSlot(s); ++s)
        if (C const* const p = GetStompBoxForProcessSlot(s)->GetPedalPositionController())
            fTarget = float(p->GetIndex());
    SetParam(kMacroTarget, fTarget);
}

bool CPedalBoardShell::TChain::Plays(CStompBoxBaseShell const* pPedal) const
{
    // Looks at the used places only; those from m_lCount on belong to no pedal.
    return std::any_of(m_aPlaces.begin(), m_aPlaces.begin() + m_lCount,
                       [pPedal](const TPlace& place) { return place.m_pPedal == pPedal; });
}

void CPedalBoardShell::HandOverChain()
{
    TChain chain;
    for (long s = 0; s < m_lSlots; ++s) {
        CStompBoxBaseShell* const p = GetStompBoxForProcessSlot(s);
        if (!p || chain.Plays(p))
            continue;
        const ESBBaseStompBoxType eType = p->GetStompBoxType();
        // Splitter and mixer are entered on bus A, whatever their bus controller says, since
        // RunChain gives them the pointers of both busses from there.
        const bool bBox = eType == eSBBaseTypeSplitter || eType == eSBBaseTypeMixer,
                   bBusB = !bBox && CtrlValue(Slot(kSlotBus, s)) != 0.0f, // a box gets both busses, beginning with A
            bMono = IsMonoToStereo() && m_IOConfigurator.GetIOConfiguration(s) == kMonoMono;
        chain.m_aPlaces[chain.m_lCount++] = { p, bBusB, bMono, bMono && m_IOConfigurator.IsLastMonoSbOnBusForSlot(s) };
        chain.m_bUsesBusB = chain.m_bUsesBusB || bBusB || bBox;
    }
    const auto same = [](const TPlace& a, const TPlace& b) {
        return a.m_pPedal == b.m_pPedal && a.m_bBusB == b.m_bBusB && a.m_bMono == b.m_bMono &&
               a.m_bLastMono == b.m_bLastMono;
    };
    // The list must never be empty. HandleDeletionQueue keeps the last chain for this reason.
    TChain const& last = m_vHandedOver.back();
    if (last.m_lCount == chain.m_lCount &&
        std::equal(chain.m_aPlaces.begin(), chain.m_aPlaces.end(), last.m_aPlaces.begin(), same))
        return;
    chain.m_uNumber = last.m_uNumber + 1;
    // Recorded before it is published, so that its pedals already count as used when the audio
    // thread can take it.
    m_vHandedOver.push_back(chain);
    m_Chain.Publish(chain);
    SetMute(); // the old chain fades out, the new one in
}

// Deletes pedals that neither the board nor the playing chain nor the next one contains. They stay for a moment,
// because a song may just be turning one of their knobs.
void CPedalBoardShell::HandleDeletionQueue()
{
    // Counterpart of the fence in TakeChain. If a chain is just being taken, its number isn't
    // known yet, and deletion waits for the next call.
    std::atomic_thread_fence(std::memory_order_seq_cst);
    if (m_bTaking)
        return;
    const unsigned uPlaying = m_uPlaying, uLast = m_vHandedOver.back().m_uNumber;
    // Chains that were replaced before they ever played go, too: the audio thread takes the latest
    // one.
    std::erase_if(m_vHandedOver, [=](const TChain& c) { return c.m_uNumber != uPlaying && c.m_uNumber != uLast; });
    std::erase_if(m_vPedals, [this, dNow = MainLoop::Now()](TPedal const& pedal) {
        // A pedal goes when it left at least 0.1 ago by the clock of MainLoop and is in no module
        // and no remembered chain. Its editors are closed first, while it still exists.
        CStompBoxBaseShell* const p = pedal.m_pPedal.get();
        if (dNow - pedal.m_dLeft < 0.1 ||
            std::any_of(m_aModules.begin(), m_aModules.end(), [p](TModule const& m) { return m.m_pPedal == p; }) ||
            std::any_of(m_vHandedOver.begin(), m_vHandedOver.end(), [p](TChain const& c) { return c.Plays(p); }))
            return false;
        p->CloseAllEditorViewControllers();
        return true;
    });
}

void CPedalBoardShell::OnTickleMemory()
{
    for (const TModule& module : m_aModules)
        if (CStompBoxBaseShell* const p = module.m_pPedal)
            p->TickleMemory();
}

// Playing the chain, on the audio thread

void CPedalBoardShell::SetPassThrough(bool bPass)
{
    // Only a real change mutes. The audio thread copies the flag in TakeChain, so the switch
    // happens together with that of the chain.
    if (m_bPassThrough.Exchange(bPass) != bPass)
        SetMute();
}

void CPedalBoardShell::TakeChain()
{
    m_bPasses = m_bPassThrough;
    if (!m_Chain.HasNew())
        return;
    // The order protects the pedals: raise the flag, take the chain, make its number known, lower
    // the flag. HandleDeletionQueue sees either the flag or the new number.
    m_bTaking = true; // no pedal may be deleted until m_uPlaying is known
    std::atomic_thread_fence(std::memory_order_seq_cst);
    m_Playing = m_Chain.Latest();
    m_uPlaying = m_Playing.m_uNumber;
    m_bTaking = false;
}

void CPedalBoardShell::SoftMuteReset()
{
    CPlugInShell::SoftMuteReset();
    // Allows the next ControllerChange to take a chain even if the mute is over by then.
    m_bMayTake = true;
}
void CPedalBoardShell::ControllerChange(C*)
{
    // The exchange comes first, so the permission is used up in any case. Without it, a chain is
    // taken only while the board is muted, where the change can't click.
    if (std::exchange(m_bMayTake, false) || IsSoftMuted())
        TakeChain();
}
void CPedalBoardShell::OnReset()
{
    // Taken first, so that the reset reaches the pedals that will play next.
    TakeChain();
    m_pDCBlocker->Reset();
    for (long i = 0; i < m_Playing.m_lCount; ++i)
        m_Playing.m_aPlaces[i].m_pPedal->Reset();
}

void CPedalBoardShell::OnExecute(TProcessInfo* pInfo)
{
    // Pedals that don't play are told to rest, and m_bRested remembers the pause. The DC blocker
    // is reset afterwards, because its state belongs to sound from before the pause.
    if (m_bPasses || m_Playing.m_lCount == 0) {
        PassThrough(pInfo);
        for (long i = 0; i < m_Playing.m_lCount; ++i)
            m_Playing.m_aPlaces[i].m_pPedal->Rest();
        m_bRested = true;
        return;
    }
    if (std::exchange(m_bRested, false))
        m_pDCBlocker->Reset();
    // Carries the sound from the inputs to the outputs, where RunChain expects it.
    m_pDCBlocker->Process(pInfo);
    RunChain(pInfo);
}

void CPedalBoardShell::PassThrough(TProcessInfo* pInfo) const
{
    // A mono input goes to every output. Where input and output are the same buffer there is
    // nothing to copy.
    for (long c = NumOutputChannels(); c-- > 0;)
        if (float const* const pIn = pInfo->m_ppInputs[NumInputChannels() == 1 ? 0 : c]; pIn != pInfo->m_ppOutputs[c])
            Vec::Copy(pIn, pInfo->m_ppOutputs[c], Vec::TLen(pInfo->m_lFrames));
}

// Every pedal works in place: on the host's outputs, or on the buffers of bus B. Splitter and mixer get both.
void CPedalBoardShell::RunChain(TProcessInfo* pInfo)
{
    // Bus A comes first and bus B from lOutputs on: with two outputs, A has 0 and 1 and B has 2
    // and 3. Four pointers suffice for two outputs at most.
    float* apBusses[4] = {};
    const long lOutputs = NumOutputChannels();
    for (long c = 0; c < lOutputs; ++c) {
        apBusses[c] = pInfo->m_ppOutputs[c];
        apBusses[lOutputs + c] = m_vBusB[c].data();
        if (m_Playing.m_bUsesBusB)
            Vec::Clear(apBusses[lOutputs + c], Vec::TLen(pInfo->m_lFrames));
    }
    // Gives both channels the same sound at the start, which is why the first pedal below needs no
    // MakeInBuffersDualMono.
    if (IsMonoToStereo())
        Vec::Copy(apBusses[0], apBusses[1], Vec::TLen(pInfo->m_lFrames));
    for (long i = 0; i < m_Playing.m_lCount; ++i) {
        const TPlace& place = m_Playing.m_aPlaces[i];
        // The pointer may start in the middle of the array: a pedal on bus B sees that bus as its
        // first channels, while splitter and mixer start at A and find B behind it.
        float** const ppBus = apBusses + (place.m_bBusB ? lOutputs : 0);
        TProcessInfo info(pInfo->m_lPosition, pInfo->m_lFrames, ppBus, ppBus);
        if (place.m_bMono && i > 0)
            place.m_pPedal->MakeInBuffersDualMono(&info);
        place.m_pPedal->Execute(&info);
        if (place.m_bMono)
            place.m_pPedal->MakeOutBuffersDualMono(&info, place.m_bLastMono);
    }
}
}
