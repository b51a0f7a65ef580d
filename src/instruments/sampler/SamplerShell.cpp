/*
 * Presents the host's sampler as a plug-in that makes no sound: names, ranges, texts and values
 * come from the callbacks, and the shell turns them into parameters. CSamplerView owns both and
 * acts as the shell's host. A move in the sampler goes through SetFaderPos to Mirror, which keeps
 * it from being reported back; a move in the plug-in arrives at NotifyAutomation, which writes it
 * into the sampler. What no parameter reports, the instrument and the status, is polled by a timer
 * while editors are connected. Shells made for the menus have no callbacks and therefore create no
 * parameters.
 */
#include "instruments/sampler/SamplerShell.h"
#include "framework/PlugInShell.h"
#include "platform/MainLoop.h"
#include <string>

inline namespace vxdsp {

using C = CCTRLController;

using enum Corvex24::EProperty;
using enum Corvex24::ECommand;

// The parameters are 1 to 389. Index 0 gets no controller, so kNumParams is the size of the arrays
// and the end of the loops, not the number of parameters.
enum : long { kFirstParameter = 1, kNumParams = 390 };
namespace {
class CCTRLSampler;
} // namespace

class CSamplerShell final : public CPlugInShell
{
public:
    explicit CSamplerShell(long lCategory) : CSamplerShell(nullptr, 0, lCategory) {}
    CSamplerShell(CSamplerViewCallbacks* pCallbacks, long lVariant, long lCategory);
    ~CSamplerShell() override
    {
        // The timer knows this shell by a bare pointer and would otherwise call UserIdle on a
        // deleted object.
        if (m_pTimer)
            KolxTimerInvalidate(m_pTimer.Get());
    }

    tIOConfig const* const* GetIOConfigList() const override { return s_aptNoSound; }
    long GetNumControllers() const override { return kNumParams; }
    unsigned GetPeculiarities() const override { return kLeavesOutputs; }
    long OnSetup() override;
    void OnReset() override {}
    void OnExecute(TProcessInfo*) override {}
    // The sampler keeps its own settings
    long GetSettings(void*, __KolxDictionary*) override { return 0; }
    long SetSettings(void const*, long, long, __KolxDictionary*) override { return 0; }

    void const* OnGetProperty(void const* pID) override;
    void const* GetPropertyInfo(void const* pID) override
    {
        const long l = VXPropertyIDCpp(pID).GetMainID();
        return l == kPropStatus || l == kPropInstrument
                   ? static_cast<void const*>(VXPlugInUserDataCpp_PropertyInfo(false, true))
                   : CPlugInShell::GetPropertyInfo(pID);
    }
    void Notify(long lCode, void const* pData) override;
    void UserIdle() override;
    int ReservedG() override { return m_lPlugInSubID == 0 ? 4 : 1; } // the editor's style
    void* MakeEditorView(long lIndex, VXPlugInUserCommunicationChannel) override
    {
        return m_lVariant == 0
                   ? MakeEditorViewWithID(KolxLend(KolxNumberWithLong(lIndex)), VXPlugInUserCommunicationChannel(1))
                   : nullptr;
    }

    // The sampler moves a parameter, which must not come back to it
    void Mirror(long lIndex, long lPosition)
    {
        // A null controller covers indices out of range, index 0, and a shell without callbacks.
        // Parameter 1 is fixed by OnSetup, so a new instrument does not come in this way; UserIdle
        // notices it.
        CCTRLController* const p = lIndex >= 0 && lIndex < kNumParams ? GetController(int(lIndex)) : nullptr;
        if (!p || p->CheckFlag(C::kFlagFixed))
            return;
        // With reports on, the move would reach CSamplerView::NotifyAutomation, which writes
        // positions into the sampler.
        SetAutomationReports(false);
        p->SetFaderPosition(lPosition, C::kModeHost, nullptr, -1, kSourceMirror, false);
        SetAutomationReports(true);
    }
    CSamplerViewCallbacks* Callbacks() const { return m_pCallbacks; }
    bool IsSampler() const { return m_lVariant == 0; } // else an instrument that is built on it

private:
    static char const* NameOf(long lVariant, long lCategory);

    CSamplerViewCallbacks* m_pCallbacks;
    long m_lVariant;
    // The controllers are handed pointers into these strings, so an entry must not change once its
    // controller exists.
    std::string m_asNames[kNumParams], m_asShortNames[kNumParams];
    KolxRef<__KolxRunLoopTimer> m_pTimer;
    // Since -1 is no position, the first UserIdle announces the instrument even if it is at 0. A
    // status of 0 is what editors assume anyway and is not announced.
    long m_lStatus = 0, m_lInstrument = -1; // as editors were last told
};

namespace {
// A parameter whose texts the sampler makes
class CCTRLSampler final : public CCTRLController
{
public:
    CCTRLSampler(char const* pName, char const* pShortName, long lMaxPosition, CSamplerShell* pShell)
        : CCTRLController(pName, pShortName, "", lMaxPosition, pShell, false, "%f", 0), m_pShell(pShell)
    {
        // Can only switch the flag off, never on: a range up to 128 leaves it alone, 129 and more
        // clear it.
        m_bAutoDecimals = m_bAutoDecimals && lMaxPosition < 129;
    }

    using CCTRLController::GetUnitString;
    bool GetUnitString(char* pBuffer, unsigned long uSize) override
    {
        // Emptied first, so that the caller has a valid text when the sampler isn't asked for a
        // unit.
        if (uSize > 0)
            *pBuffer = 0;
        if (!m_pShell->IsSampler() || !IsSpecialPosition())
            m_pShell->Callbacks()->GetUnitString(GetIndex(), pBuffer, uSize);
        return true;
    }
    bool MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition) override
    {
        m_pShell->Callbacks()->GetValueString(GetIndex(), pBuffer, uSize, lPosition);
        return true;
    }
    char const* MapFaderPosToShortString(long lPosition) const override
    {
        if (GetIndex() == kFirstParameter)
            return nullptr;
        // Ten characters fit. The last byte is set to zero in case the callback fills the buffer
        // without ending the text.
        m_pShell->Callbacks()->GetValueString(GetIndex(), m_aShort, sizeof m_aShort, lPosition);
        m_aShort[sizeof m_aShort - 1] = 0;
        return m_aShort;
    }
    bool MapStringToFaderPos(char const* pText, long& lPosition) override
    {
        return m_pShell->Callbacks()->MapStringToFaderPos(GetIndex(), pText, lPosition);
    }

private:
    bool IsSpecialPosition() const // there the text is no number, and has no unit
    {
        // Parameter 58, for instance, shows a word at position 0 and a number with its unit from 1
        // on, while 5 and 63 never have a unit. GetUnitString asks this only for the sampler
        // itself.
        switch (GetIndex()) { // only the sampler has names for these parameters
        case 5:
        case 63: return true;
        case 38: return GetPosition() == 9999;
        case 39:
        case 42:
        case 62: return GetPosition() < 128;
        case 58: return GetPosition() < 1;
        default: return false;
        }
    }
    // Its callbacks are used without a test for null, because OnSetup makes these controllers only
    // if there are callbacks.
    CSamplerShell* m_pShell;
    mutable char m_aShort[11] = {}; // until the next text
};

// Two parameters whose names, ranges and texts depend on a third: the host reads them again when that has changed
class CDEPViaUpdate final : public CDEPDependency
{
public:
    CDEPViaUpdate(CPlugInShell* pShell, long lLeader, long lFirst, long lSecond) : CDEPDependency(Need(pShell))
    {
        CCTRLController *const pLeader = Need(lLeader), *const pFirst = Need(lFirst), *const pSecond = Need(lSecond);
        // Only the leader is watched with update rules. The followers are watched too, because the
        // number that Watch returns is what Watched needs to find them again.
        Watch(pLeader, CCTRLController::kUpdateRules, C::kFlagLeads);
        m_aFollowers[0] = Watch(pFirst, 0, C::kFlagLed);
        m_aFollowers[1] = Watch(pSecond, 0, C::kFlagLed);
    }
    void UpdateRequest(long, long, long, EventSource) override
    {
        for (int iFollower : m_aFollowers)
            if (CCTRLController* const p = Watched(iFollower)) {
                // A touch that begins and ends without a move: nothing about the value changes,
                // and neither hint is one of those on which NotifyAutomation writes a position
                // into the sampler. SetDirty stands between the two, so that the parameter is
                // already marked when the touch ends.
                m_pShell->AutomationCallback(p->GetIndex(), kHintTouchBegins, -1, kSourceLibrary);
                p->SetDirty(true);
                m_pShell->AutomationCallback(p->GetIndex(), kHintTouchEnds, -1, kSourceLibrary);
            }
    }

private:
    int m_aFollowers[2];
};
} // namespace

char const* CSamplerShell::NameOf(long lVariant, long lCategory)
{
    static constexpr char const* kCategories[] = {
        "Piano",    "Strings", "Voice", "Tuned Percussion", "Horns",
        "Woodwind", "Guitar",  "Bass",  "Drum Kits",        "Sound Effects"
    };
    // The variant goes before the category. Otherwise categories 7 to 16 lead to entries 0 to 9,
    // so 13 gives "Guitar", and any other category gives the sampler's own name.
    switch (lVariant) {
    case 1: return "Corvex24 Keys";
    case 2: return "Corvex24 Drums";
    case 4: return "Corvex24 Studio";
    default: return lCategory >= 7 && lCategory <= 16 ? kCategories[lCategory - 7] : "Corvex24 mkII";
    }
}

CSamplerShell::CSamplerShell(CSamplerViewCallbacks* pCallbacks, long lVariant, long lCategory)
    : CPlugInShell(NameOf(lVariant, lCategory), lCategory == 0 ? "Corvex24 mkII" : nullptr,
                   lCategory == 0 ? "Corvex24 mkII - Sampler" : nullptr, lCategory),
      m_pCallbacks(pCallbacks), m_lVariant(lVariant)
{
    SetPluginInfo(EPlugInID(234), kInstrument | kHasEditor, "", nullptr);
    m_pWhat = "sampled sounds, which the host plays";
}

long CSamplerShell::OnSetup()
{
    if (m_pCallbacks) {
        for (long i = kFirstParameter; i < kNumParams; ++i) {
            // The sampler's parameter 1 is the instrument. It gets a token range of 1, because its
            // real position is never kept here: kPropInstrument asks the callbacks for it.
            const long lMax = i == kFirstParameter && IsSampler() ? 1 : m_pCallbacks->GetMaxFaderPos(i);
            // Room for 49 and for 8 characters. GetName is called once with each size, which is
            // all that tells it whether the long or the short name is wanted.
            char aName[50] = "", aShortName[9] = "";
            m_pCallbacks->GetName(i, aName, sizeof aName);
            m_pCallbacks->GetName(i, aShortName, sizeof aShortName);
            m_asNames[i] = aName;
            m_asShortNames[i] = aShortName;
            auto pCtrl = std::make_unique<CCTRLSampler>(m_asNames[i].c_str(),
                                                        *aShortName ? m_asShortNames[i].c_str() : nullptr, lMax, this);
            // The sampler's own flags go on before the controller is handed over, since the move
            // leaves pCtrl empty.
            pCtrl->SetFlag(m_pCallbacks->GetFaderFlags(i));
            AddController(int(i), float(m_pCallbacks->GetDefaultFaderPos(i)), std::move(pCtrl));
        }
        // The defaults go in while there are no dependencies yet, so that they don't set off an
        // UpdateRequest for each leader.
        ResetAllControllersToDefaultValue();
        // Ten groups: 66 leads 69 and 70, 75 leads 78 and 79, and so on up to 147, which leads 150
        // and 151.
        for (long i = 66; i <= 147; i += 9)
            NewDependency(std::make_unique<CDEPViaUpdate>(this, i, i + 3, i + 4));
        // From here on Mirror passes over parameter 1. Its default is already in place by then.
        GetController(kFirstParameter)->SetFlag(C::kFlagFixed);
    }
    if (const long lCategory = GetPlugInSubID(); lCategory != 0) {
        // Parameter 50 stands last in kAllowed so that the count alone decides about it: strings,
        // voice, horns and woodwind (8, 9, 11, 12) get five entries, the others four.
        const bool bMore = lCategory == 8 || lCategory == 9 || lCategory == 11 || lCategory == 12;
        static constexpr long kAllowed[] = { 1, 4, 54, 389, 50 };
        ApplyFaderRestrictions({ bMore ? 5 : 4, kAllowed, 0, nullptr, nullptr });
    }
    return 0;
}

void const* CSamplerShell::OnGetProperty(void const* pID)
{
    const long lProperty = VXPropertyIDCpp(pID).GetMainID();
    // The status is the one UserIdle saw last, whereas the instrument below is read from the
    // sampler at each request.
    if (lProperty == kPropStatus)
        return KolxLend(KolxNumberWithLong(m_lStatus));
    if (lProperty != kPropInstrument)
        return CPlugInShell::OnGetProperty(pID);
    __KolxDictionary* const pAnswer = __KolxDictionary::CreateMutable();
    if (m_pCallbacks) {
        const long lInstrument = m_pCallbacks->GetFaderPos(kFirstParameter);
        char aName[256] = "";
        m_pCallbacks->GetValueString(kFirstParameter, aName, sizeof aName, lInstrument);
        pAnswer->Put("id", KolxNumberWithLong(lInstrument));
        pAnswer->Put("name", KolxStringCreate(aName));
    }
    return KolxLend(pAnswer);
}

void CSamplerShell::Notify(long lCode, void const* pData)
{
    if (lCode == kViewNews1 || lCode == kViewNews2) {
        __KolxDictionary const* const p = KolxCast<__KolxDictionary>(pData);
        // A message that lacks one of its three entries is dropped as a whole.
        if (!p || !m_pCallbacks || !p->Get("x") || !p->Get("y") || !p->Get("view"))
            return;
        (m_pCallbacks->*(lCode == kViewNews1 ? &CSamplerViewCallbacks::ViewNotification1000
                                             : &CSamplerViewCallbacks::ViewNotification1001))(
            LongFromKolxNumber(p->Get("x")), LongFromKolxNumber(p->Get("y")), p->Get("view"));
    } else if (lCode == kOpenInstrument) {
        // Goes straight to the sampler, past the plug-in's parameter 2, which follows when the
        // sampler reports the move through CSamplerView::SetFaderPos.
        if (m_pCallbacks)
            m_pCallbacks->SetFaderPos(2, 1);
    } else if (lCode == kNewsUserConnected) {
        // One timer serves all editors, so a second one that connects starts nothing.
        if (m_pTimer || NumPlugInUsers() < 1)
            return;
        m_pTimer = KolxAdopt(KolxTimerCreate(
            MainLoop::Now() + 1.0, 0.1, 0.0,
            [](__KolxRunLoopTimer*, void* pShell) { static_cast<CSamplerShell*>(pShell)->UserIdle(); }, this));
        KolxTimerAdd(m_pTimer.Get());
    } else if (lCode == kNewsUserLeaves) {
        // The editor that leaves is still counted here: 1 means that it is the last, and only then
        // does the polling stop.
        if (!m_pTimer || NumPlugInUsers() != 1)
            return;
        KolxTimerInvalidate(m_pTimer.Get());
        m_pTimer = {};
    } else {
        CPlugInShell::Notify(lCode, pData);
    }
}

void CSamplerShell::UserIdle()
{
    if (!IsSampler() || !m_pCallbacks)
        return;
    const auto Tell = [this](long& lKnown, long lNow, long lProperty) {
        if (lNow == lKnown)
            return;
        // Stored before the broadcast, because an editor may answer it at once by asking for the
        // status, and OnGetProperty replies with m_lStatus.
        lKnown = lNow;
        BroadcastPropertyChange(MakePropertyID(lProperty), nullptr, false);
    };
    Tell(m_lInstrument, m_pCallbacks->GetFaderPos(kFirstParameter), kPropInstrument);
    Tell(m_lStatus, m_pCallbacks->GetStatusValue(), kPropStatus);
}

// The host's side

CSamplerView::CSamplerView(CSamplerViewCallbacks* (*pFactory)(void*), void* pContext, long lCategory, long lVariant)
    : m_pCallbacks(pFactory ? pFactory(pContext) : nullptr)
{
    // Without callbacks there is no shell either, and the methods below answer with 0 or null.
    if (!m_pCallbacks)
        return;
    m_pShell = std::make_unique<CSamplerShell>(m_pCallbacks.get(), lVariant, lCategory);
    // The host is set before Setup, which creates the parameters, so that the shell already knows
    // where to report. OnExecute is empty, so no sound depends on the rate and block size given
    // here.
    m_pShell->SetHost(this);
    m_pShell->SelectIOConfiguration(0);
    static_cast<VXDSPPlugIn&>(*m_pShell).Setup(48000.0f, 512, 0, VXDSPPlugIn::kNormalQuality); // mirrors the parameters
}
// Defined here and not in the header, where CSamplerShell is incomplete and the unique_ptr could
// not delete it.
CSamplerView::~CSamplerView() = default;

void CSamplerView::SetFaderPos(long lIndex, long lPosition)
{
    // Blocks are counted, so nested ones have to be released as often as they were set before
    // moves get through again.
    if (m_pShell && m_llBlocks == 0)
        m_pShell->Mirror(lIndex, lPosition);
}
long CSamplerView::GetFaderFlags(long lIndex) { return m_pShell ? m_pShell->CtrlGetFlags(lIndex) : 0; }
void* CSamplerView::MakeEditorView(long lEditor)
{
    return m_pShell ? m_pShell->MakeEditorView(lEditor, VXPlugInUserCommunicationChannel(1)) : nullptr;
}
int CSamplerView::CloseEditor(long lEditor)
{
    if (m_pShell)
        m_pShell->CloseEditor(lEditor);
    return 0;
}

long CSamplerView::NotifyAutomation(long lIndex, TAutoCallbackHint eHint, long lValue, EventSource eSource)
{
    if (!m_pShell) // still being made
        return 0;
    if (eHint == kHintChanged || eHint == kHintChangedSilently) {
        // The position is read from the controller, not taken from lValue. A missing controller or
        // a negative position is passed on as 0.
        CCTRLController const* const p =
            lIndex >= 0 && lIndex < kNumParams ? m_pShell->GetController(int(lIndex)) : nullptr;
        m_pCallbacks->SetFaderPos(lIndex, p && p->GetPosition() > 0 ? p->GetPosition() : 0);
    }
    return m_pCallbacks->AutomationCallback(lIndex, eHint, lValue, eSource);
}
}

// Each kind of instrument stands in the menus by itself
CPlugInShell* NewInstanceCSamplerShell() { return new CSamplerShell(0); }
// The number is the category: less 7 it is the index into kCategories, so 11 leads to entry 4,
// "Horns". It also decides which parameters OnSetup leaves open.
CPlugInShell* NewInstanceCSamplerShelleDf_DSP_Corvex24_Piano() { return new CSamplerShell(7); }
CPlugInShell* NewInstanceCSamplerShelleDf_DSP_Corvex24_Strings() { return new CSamplerShell(8); }
CPlugInShell* NewInstanceCSamplerShelleDf_DSP_Corvex24_Voice() { return new CSamplerShell(9); }
CPlugInShell* NewInstanceCSamplerShelleDf_DSP_Corvex24_Percussion() { return new CSamplerShell(10); }
CPlugInShell* NewInstanceCSamplerShelleDf_DSP_Corvex24_Brass() { return new CSamplerShell(11); }
CPlugInShell* NewInstanceCSamplerShelleDf_DSP_Corvex24_Woodwind() { return new CSamplerShell(12); }
CPlugInShell* NewInstanceCSamplerShelleDf_DSP_Corvex24_Guitar() { return new CSamplerShell(13); }
CPlugInShell* NewInstanceCSamplerShelleDf_DSP_Corvex24_Bass() { return new CSamplerShell(14); }
CPlugInShell* NewInstanceCSamplerShelleDf_DSP_Corvex24_Drums() { return new CSamplerShell(15); }
CPlugInShell* NewInstanceCSamplerShelleDf_DSP_Corvex24_SoundFX() { return new CSamplerShell(16); }
