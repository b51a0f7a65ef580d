/*
 * Ties the drum engine to the host, the controls and the keyboard. OnSetup builds samples, engine,
 * controllers, a first kit and then the rules between controls. Control changes arrive through
 * EngineChange and ControllerChange, while OnExecute applies waiting pattern keys and then
 * renders. The way back goes through m_News: marks are left there during playing, and ShowNews,
 * called when catching up, moves the controls to match. Marks such as the new pattern are taken
 * out on reading, so they show once.
 */
#include "instruments/drumlin/DS1Shell.h"
#include "instruments/drumlin/DS1Places.h"
#include "instruments/drumlin/DEPNoteToHertz.h"
#include "instruments/drumlin/DrumSounds.h"
#include "params/CTRLMIDICtrlSelect.h"
#include "params/DEPMIDICtrlLearn.h"
#include "params/GroupRules.h"
#include "platform/Forever.h"
#include "platform/MidiControllers.h"
#include <algorithm>
#include <bit>
#include <cstdio>

inline namespace vxdsp {

using B = CDS1Backplane;
using C = CCTRLController;
using F = CDS1VoiceFaders;

static constexpr int kFirstPatternKey = 12;
static constexpr long kBassPreset = 9;

CDS1Shell::CDS1Shell() : CPlugInShell("Drumlin", "Drumln", "Drumlin (Drum Machine)", 0)
{
    SetPluginInfo(EPlugInID(DS1Setting::kDrumlin), kHasEditor | kInstrument, s_pDrumInstPath, s_pDrumInstLegacyPath);
    m_pWhat = "drum machine with its own sequencer";
}
// The dependencies go first, while the members of the shell still exist.
CDS1Shell::~CDS1Shell() { ClearDependencies(); }

tIOConfig const* const* CDS1Shell::GetIOConfigList() const
{
    static constexpr struct TConfigs
    {
        static constexpr tIOConfig Make(long lID, long lStereo, long lMono)
        {
            // The stereo busses come first, so m_Groups has 8 pairs and then 8 single channels, 24
            // in all.
            tIOConfig config = { lID, 2, { 0, 2 }, lStereo + lMono, {} };
            for (long b = 0; b < lStereo + lMono; ++b)
                config.outputs[b] = b < lStereo ? 2 : 1;
            return config;
        }
        tIOConfig m_Stereo = Make(11, 1, 0), m_Groups = Make(85, 8, 8), m_Drums = Make(87, 25, 0);
    } kConfigs;
    static constexpr tIOConfig const* kList[] = { &kConfigs.m_Stereo, &kConfigs.m_Groups, &kConfigs.m_Drums, nullptr };
    return kList;
}

long CDS1Shell::OnSetup()
{
    const long lGroups = GetNumOutputBusses();
    if (lGroups == 0)
        return kErrLayout;
    long lStereo = 0;
    for (long b = 0; b < lGroups; ++b)
        lStereo += GetNumChannelsOnOutputBus(b) == 2;
    const CSilence silence(*this);
    m_pBuiltIn = std::make_unique<CDS1SampleROM>();
    m_pFiles = std::make_unique<CDrumFiles>(GetHost());
    // A bus has one channel and the stereo ones a second, so lStereo + lGroups is the number of
    // channels: 8 + 16 = 24 for eight of either kind.
    m_pEngine = std::make_unique<CDS1>(GetSampleRate(), GetNumChannelsOnInputBus(1), lStereo + lGroups, this, lStereo,
                                       lGroups - lStereo);
    m_vUnheard.assign(size_t(GetMaxFrames()), 0.0f);
    m_Faders = F(this);
    m_Texts = {};
    m_lDrum = m_lStep = 0;

    for (long b = 0; b < F::kBlocks; ++b)
        m_Faders.Setup(b, true, false, false, false);
    AddDS1Params(*this, m_Texts, *m_pBuiltIn, lStereo, lGroups - lStereo);
    for (int i = 1; i < kNumDS1Params; ++i)
        if (C* const p = GetController(i); p && p->GetPosition() < 0)
            p->SetValue(p->GetPresetValue(), 0);
    for (long k = 0; k < CDS1Voice::kNumParams; ++k)
        if (C* const p = GetController(int(kStepOffsets + k)))
            p->SetFlag(C::kFlagHidden | C::kFlagTakenOver | C::kFlagNotSaved);
    NameDrumParams();

    {
        const CBulk bulk(*this);
        MakeFirstKit();
        EngineTakesParams();
    }
    // The rules look up controllers, so these have to exist by now. The first kit is in place too,
    // and its values didn't have to run through the rules one after another.
    AddRules();
    ShowAll(0);
    return 0;
}

void CDS1Shell::MakeFirstKit()
{
    for (long d = 0; d < kDrums; ++d) {
        // Drums below kStartDrums take the start drum of their own number, the key drum takes
        // number 9, and the rest take number 0 without its name.
        const long lPreset = d < kStartDrums ? d : d == B::kKeyDrum ? kBassPreset : 0;
        const std::span<float const> values = GetStartDrum(lPreset);
        // A start drum may have fewer values than a drum has words; the remaining words become 0.
        for (long k = 0; k < B::kVoiceWords; ++k)
            Drums().VoiceWord(d, k) = k < long(values.size()) ? values[k] : 0.0f;
        for (long p = 0; p < CDS1Seq::kPatterns; ++p)
            Drums().VoiceWord(d, CDS1Seq::kFirstFlagParam - F::kFirst + p) = float(CDS1Seq::kSwing);
        TakeWords(d, B::kVoiceWords);
        if (d < kStartDrums || d == B::kKeyDrum)
            SetVoiceName(d, GetStartDrumName(lPreset));
    }
}

// Gives drum parameters the group where they belong, and short names that begin with the number of the drum
void CDS1Shell::NameDrumParams()
{
    static constexpr struct
    {
        int m_iEnd;
        char const* m_pName;
    } kSections[] = { { 10, nullptr }, { 35, "Osc1" },    { 80, "Osc2" },    { 103, "Noise" }, { 111, "RingOsc" },
                      { 121, "Lfo1" }, { 130, "Lfo2" },   { 153, "Env1" },   { 174, "Env2" },  { 195, "Env3" },
                      { 216, "Env4" }, { 232, "Effect" }, { 252, "Filter" }, { 267, "EQ" },    { 283, "Level" } };
    struct TNames
    {
        TNames()
        {
            for (long d = 0; d < kDrums; ++d) {
                std::snprintf(m_aacPrefixes[d], sizeof m_aacPrefixes[d], "%02ld:", d + 1);
                for (size_t i = 1; i < std::size(kSections); ++i)
                    m_aasPaths[d][i] = std::string(m_aacPrefixes[d]) + kSections[i].m_pName;
            }
        }
        char m_aacPrefixes[kDrums][24];
        std::string m_aasPaths[kDrums][std::size(kSections)];
    };
    // Controllers keep bare pointers to these strings, so the strings can't be locals here; one
    // set serves every instance of the shell.
    static const TForever<TNames> s_Names;
    for (long k = 0, i = 0; k < CDS1Voice::kNumParams; ++k) {
        // The ends ascend, so one step is enough: at k = 10 section 1 begins, and the drum with d
        // = 2 gets the path 03:Osc1. The last end, 283, has to cover kNumParams.
        i += k >= kSections[i].m_iEnd;
        for (long d = 0; d < kDrums; ++d)
            if (C* const p = GetController(int(DrumParam(d, k)))) {
                p->m_pPath = i ? s_Names->m_aasPaths[d][i].c_str() : nullptr;
                p->m_pNamePrefix = "";
                p->m_pShortNamePrefix = s_Names->m_aacPrefixes[d];
            }
        if (C* const p = GetController(int(kMirror + k)))
            p->m_pPath = "GUI";
        if (C* const p = GetController(int(kStepOffsets + k)))
            p->m_pPath = "Pseudo";
    }
}

namespace {
// No envelope can be dragged to sustain for longer than it decays. Values that come from the drum are shown as they
// are.
class CDEPSustainLimit final : public CDEPDependency
{
public:
    CDEPSustainLimit(CPlugInShell* pShell, long lSustain, long lDecay) : CDEPDependency(Need(pShell))
    {
        Watch(Need(lSustain), C::kFilterRules, C::kFlagLed);
        m_iDecay = Watch(Need(lDecay), 0, 0);
    }
    long FilterRequest(long, long lPosition, long lMode) override
    {
        // With the decay at 50, a drag to 80 gives 50. Without kChange the position passes
        // unlimited.
        return lMode & C::kChange ? std::min(lPosition, WatchedPosition(m_iDecay)) : lPosition;
    }

private:
    int m_iDecay;
};
} // namespace

void CDS1Shell::AddRules()
{
    for (int iEnv = 1; iEnv <= 4; ++iEnv)
        NewDependency(std::make_unique<CDEPSustainLimit>(this, kMirror + Place::Env(iEnv, Place::kSustain),
                                                         kMirror + Place::Env(iEnv, Place::kDecay)));
    for (long b = 0; b < F::kBlocks; ++b)
        m_Faders.SetupDep(b);
    // lFirst is the parameter for selector value 0 and lStride the distance to the next one: 400
    // for the parameters inside drums, 1 where the values lie side by side.
    const auto follow = [this](long lSelector, long lShown, long lFirst, long lStride) {
        NewDependency(std::make_unique<CDEPVoiceSelect>(this, lSelector, lShown, lFirst, lStride));
    };
    for (long k = 0; k < CDS1Voice::kNumParams; ++k) {
        C const* const p = GetController(int(kMirror + k));
        if (p && GetController(int(DrumParam(0, k))) && !p->CheckFlag(C::kFlagPlaceholder | C::kFlagMomentary))
            follow(B::kVoiceSelect, kMirror + k, DrumParam(0, k), 400);
    }
    follow(B::kVoiceSelect, kMirror + Place::kPanning, B::kPanning, 1);
    follow(B::kPattern, kShownSwing, B::kSeqSwing, 1);
    follow(B::kPattern, kShownLength, B::kSeqLength, 1);
    follow(B::kPattern, kShownAccent, B::kSeqAccent, 1);
    follow(B::kPattern, kShownResolution, B::kSeqResolution, 1);
    NewDependency(std::make_unique<CDEPNoteToHertz>(this, kMirror + Place::kHertz1, kMirror + Place::kPitch1,
                                                    kMirror + Place::kDetune1));
    NewDependency(std::make_unique<CDEPNoteToHertz>(this, kMirror + Place::kHertz2, kMirror + Place::kPitch2,
                                                    kMirror + Place::kDetune2));
    auto pLearn = std::make_unique<CDEPMIDICtrlLearn>(this);
    for (int i = 0; i < 4; ++i)
        pLearn->RegisterMIDICtrlSelect(static_cast<CCTRLMIDICtrlSelect*>(GetController(B::kControllerA + i)));
    // The pointer has to be taken before the move. The dependency owns itself no longer through
    // pLearn from then on, and OnIdle and MidiEvent reach it through m_pLearn.
    m_pLearn = pLearn.get();
    NewDependency(std::move(pLearn));
}

// Parameters

void CDS1Shell::Set(long lIndex, float fValue, long lMode)
{
    if (C* const p = GetController(int(lIndex)))
        p->SetValue(fValue, lMode);
}

// Silences may nest: the count goes 0, 1, 2, 1, 0, and only the outermost one switches the reports
// off and on again.
CDS1Shell::CSilence::CSilence(CDS1Shell& shell) : m_Shell(shell)
{
    if (shell.m_iSilences++ == 0)
        shell.SetAutomationReports(false);
}
CDS1Shell::CSilence::~CSilence()
{
    if (--m_Shell.m_iSilences == 0)
        m_Shell.SetAutomationReports(true);
}

void CDS1Shell::EngineChange(long lIndex, float fValue)
{
    if (lIndex < B::kFirstGlobal || lIndex >= B::kEndGlobal)
        return; // changes of drums have reached the engine already
    Drums().SetDS1GlobalParam(lIndex, fValue);
    if (lIndex == kPatternTrigger)
        Seq().SetPatternTrigger(fValue != 0.0f);
}

void CDS1Shell::ControllerChange(CCTRLController*)
{
    // A wish is -1 for none, 0 for stop or 1 for play, and the exchange uses it up. PressPlay
    // toggles, so a wish calls it only if bit 0 of the state differs; a press and a wish together
    // still toggle once.
    const long lWanted = m_lPlayWanted.Exchange(-1);
    if (m_bPlayPressed.Take() || (lWanted >= 0 && lWanted != (Seq().GetState() & 1)))
        PressPlay();
    if (lWanted == 0)
        Seq().StayStopped();
}

void CDS1Shell::PressPlay()
{
    // The bit with value 2 has to be read before UpdateState changes the state. If it goes away,
    // ShowNews turns off the pattern trigger control.
    const bool bKeys = Seq().GetState() & 2;
    const long lState = Seq().UpdateState(true);
    if (lState == CDS1Seq::kRunning)
        Seq().Init(Seq().GetSelectedPattern(), -1);
    Drums().m_News.m_lState = lState;
    if (bKeys && !(lState & 2))
        m_bKeysLeft = true;
}

void CDS1Shell::OnExecute(TProcessInfo* pInfo)
{
    float* apOutputs[2 * kDrums];
    const long lOutputs = m_pEngine->GetNumOutputs();
    // Outputs that the host leaves null share one buffer that nobody hears, so the engine can
    // write to all of them. The array has room for the widest layout, a stereo bus for each drum.
    for (long c = 0; c < lOutputs; ++c)
        apOutputs[c] = pInfo->m_ppOutputs[c] ? pInfo->m_ppOutputs[c] : m_vUnheard.data();
    // Both steps come before Process, so that key changes count for this block.
    if (m_bLetsKeysGo.Take())
        ForgetPatternKeys();
    PressPatternKeys();
    TProcessInfo info(pInfo->m_lPosition, pInfo->m_lFrames, pInfo->m_ppInputs, apOutputs, pInfo->m_pEventSink);
    m_pEngine->Process(&info);
}

void CDS1Shell::OnReset()
{
    ForgetPatternKeys();
    m_pEngine->Reset();
}

void CDS1Shell::OnTickleMemory() { m_pEngine->TickleMemory(); }

// Idle calls

void CDS1Shell::OnCatchUp()
{
    const KolxReleaseScope scope;
    // The exchange takes 64 marks at once and u &= u - 1 drops the lowest, so bit 5 of word 2
    // gives index 133.
    if (m_bWaiting.Take())
        for (long i = 0; i < long(std::size(m_auWaiting)); ++i)
            for (uint64_t u = m_auWaiting[i].exchange(0, std::memory_order_acquire); u != 0; u &= u - 1)
                Follow(64 * i + std::countr_zero(u));
    ShowNews();
}

void CDS1Shell::OnIdle()
{
    for (uint32_t u = m_uUnmuted.Exchange(0); u != 0; u &= u - 1)
        AutomationCallback(B::kMute + std::countr_zero(u), kHintChanged, -1, kSourceLibrary);
    if (m_bSampleWindow.Take())
        Follow(kLoadSample);
    RebuildCopySeqMenu();
    m_pLearn->HandleIdle();
    Drums().DeleteReturnedSamples();
}

void CDS1Shell::ShowNews()
{
    TDS1News& news = Drums().m_News;
    for (uint32_t u = news.m_uMutes.Exchange(0); u != 0; u &= u - 1) {
        const long d = std::countr_zero(u);
        // The mixer is asked now, so several changes since the last call end in the present state.
        Set(B::kMute + d, Drums().GetMixerState(d) & B::kMuted ? 1.0f : 0.0f, kQuietly | kForHost);
    }
    if (const long d = news.m_lPlayedDrum.Exchange(-1); d >= 0)
        Set(B::kVoiceSelect, float(d), kIfMoved);
    if (m_bKeysLeft.Take())
        Set(kPatternTrigger, 0.0f, kForHost);
    if (const long p = news.m_lNewPattern.Exchange(-1); p >= 0 && p != long(CtrlValue(B::kPattern))) {
        Set(B::kPattern, float(p), kFully & ~C::kChange); // the user didn't choose it, and the engine plays it already
        ShowPattern(p);
    }
    // A wish to play or stop that hasn't been served yet holds this back, or the old state would
    // move the button back.
    if (const long lState = news.m_lState;
        m_lPlayWanted < 0 && (lState != m_lShownState || long(CtrlValue(kSeqStates)) != lState ||
                              long(CtrlValue(kSeqPlay)) != (lState & 1))) {
        m_lShownState = lState;
        Set(kSeqStates, float(lState), kQuietly);
        Set(kSeqPlay, float(lState & 1), kForHost);
        if (lState & 1)
            AutomationCallback(kSeqPlay, kHintTakeOver, -1, kSourceLibrary);
    }
}

void CDS1Shell::ForgetNews()
{
    TDS1News& news = Drums().m_News;
    news.m_uMutes = m_uUnmuted = 0;
    // -1 stands for nothing here because 0 is a valid drum, pattern and wish.
    news.m_lPlayedDrum = news.m_lNewPattern = m_lPlayWanted = -1;
    m_bKeysLeft = false;
}

// Notes

// Keys below the drums start and stop patterns
long CDS1Shell::MidiEvent(CMidiEvent<ZeroExtension>* pEvent)
{
    if (!IsSetUp())
        return -1;
    m_pEngine->MidiEvent(pEvent, false);
    const uint8_t uKind = pEvent->Kind();
    const int iKey = pEvent->GetData1(), iValue = pEvent->GetData2();
    const long p = iKey - kFirstPatternKey;
    // A note-on with velocity 0 is a release. Releases have the time -1, so times of presses are
    // raised to at least 0: key 14 pressed at -3 becomes pattern 2 at 0.
    if ((uKind == 0x80 || uKind == 0x90) && p >= 0 && p < CDS1Seq::kPatterns)
        TakePatternKey({ p, uKind == 0x80 || iValue == 0 ? -1 : std::max(pEvent->m_lTime, 0L) });
    else if (uKind == 0xB0 && (iKey == kCCAllSoundOff || iKey == kCCAllNotesOff))
        TakePatternKey({ kAllPatterns, -1 });
    return m_pLearn->HandleMidiEvent(uint8_t(uKind | pEvent->Channel()), uint8_t(iKey), uint8_t(iValue));
}

void CDS1Shell::TakePatternKey(TPatternKey key)
{
    // This comes before the new key is stored, since ForgetPatternKeys drops presses that wait in
    // the list.
    if (m_bLetsKeysGo.Take())
        ForgetPatternKeys();
    // A full list is applied early, so no key is lost and the order stays.
    if (m_lPatternKeys == long(std::size(m_aPatternKeys)))
        PressPatternKeys();
    m_aPatternKeys[m_lPatternKeys++] = key;
}

void CDS1Shell::ForgetPatternKeys()
{
    PressPatternKeys(true); // ends patterns whose keys were released before
    Seq().ForgetKeys();
}

void CDS1Shell::PressPatternKeys(bool bOnlyEnds)
{
    // The list is emptied in any case; with bOnlyEnds the presses in it are dropped.
    const long lKeys = std::exchange(m_lPatternKeys, 0);
    for (long i = 0; i < lKeys; ++i) {
        const auto& [p, lTime] = m_aPatternKeys[i];
        if (p == kAllPatterns)
            Seq().ForgetKeys();
        else if (lTime < 0)
            Seq().NotifyTriggerNoteOff(p);
        else if (!bOnlyEnds && Seq().Init(p, lTime) & CDS1Seq::kNewPattern)
            Drums().m_News.m_lNewPattern = p;
    }
}

bool CDS1Shell::GetKeyLabel(int iKey, char* pBuffer, unsigned long uSize) const
{
    const long d = iKey - CDS1::kFirstKey, p = iKey - kFirstPatternKey;
    // Below 3 the subtraction of 2 would leave no room or wrap round. The answer is true even
    // then, and for keys that are neither drum nor pattern the buffer stays untouched.
    if (!pBuffer || uSize < 3)
        return true;
    const size_t uRoom = std::min(uSize - 2, (unsigned long)TDS1Texts::kName);
    if (d >= 0 && d < kDrums)
        utf8_strlcpy(pBuffer, m_Texts.m_aacLabels[d], uRoom);
    else if (p >= 0 && p < CDS1Seq::kPatterns)
        std::snprintf(pBuffer, std::min<size_t>(uRoom, 16), "Pattern %2ld", p + 1);
    return true;
}

bool CDS1Shell::GetRespondsToNoteNr(int iKey) const
{
    if (iKey < kFirstPatternKey || iKey > 84)
        return false;
    // Pattern keys answer only with the sequencer and its trigger both on. Keys above the drums
    // belong to the key drum, so the index stops at kKeyDrum and the mute of that drum decides.
    return iKey < CDS1::kFirstKey ? IsOn(B::kSequencer) && IsOn(kPatternTrigger)
                                  : !IsOn(B::kMute + std::min<long>(iKey - CDS1::kFirstKey, B::kKeyDrum));
}
}

CPlugInShell* NewInstanceCDS1Shell() { return new CDS1Shell; }
