/*
 * Connects the sample instrument to its host: it makes the preset, lets queued changes catch up,
 * passes live values to the editor and turns held displays into a preview note. OnRendered reads
 * positions from the engine and the preset into m_afDisplay and marks them in m_auFresh, and
 * OnExecute posts what is marked. OnCatchUp and OnIdle both need the preset's m_ChangeMutex and
 * give up when another thread keeps it. OnSetup has to run before the first OnExecute, because it
 * creates m_pDisplay.
 */
#include "quasar/sampleinstrument/SampleQuasarShell.h"
#include "platform/SystemServices.h"
#include "quasar/shell/EntryPoints.h"
#include <algorithm>
#include <bit>
#include <chrono>
#include <thread>

inline namespace vxdsp {

using namespace QuasarSharedLib2;

extern "C" CPlugInShell* CreateSampleQuasarInstance() { return new SampleQuasarShell; }

SampleQuasarShell::SampleQuasarShell()
    : QuasarBaseShell("Sample Quasar", "S-Quasar", "Sample Quasar", "Sampler", "", 366)
{
    m_pWhat = "turns one recording into an instrument";
}

// Released here and not left to the base, because the members of this class are gone by the time
// the base's destructor runs.
SampleQuasarShell::~SampleQuasarShell() { ReleaseEngine(); }

std::unique_ptr<QuasarPreset> SampleQuasarShell::CreatePreset() { return std::make_unique<SampleQuasarPreset>(this); }

tIOConfig const* const* SampleQuasarShell::GetIOConfigList() const { return s_aptStereoOut; }

long SampleQuasarShell::OnSetup()
{
    const long lResult = QuasarBaseShell::OnSetup();
    // The old display is destroyed before the new one is built. The assignment alone would build
    // the new one first, and two would exist for the same shell.
    m_pDisplay.reset();
    m_pDisplay = std::make_unique<CSyncValues>(this);
    UISyncManager* const pManager = UISyncManager::SharedInstance(0);
    const UISyncManager::Session session(pManager);
    const auto define = [&](unsigned uIndex, char const* pName, double dMin) {
        m_pDisplay->Define(uIndex, pName, dMin, 1.0, dMin, kSyncLatest);
        pManager->SetReturnLastKnownValueForParameterWithID(m_pDisplay->ID(uIndex), true);
    };
    for (unsigned s = 0; s < unsigned(kQuasarSources); ++s) {
        // Minus one stands for a source with nothing to show, so the range of these values begins
        // there and not at zero.
        define(kPlayPosition + s, "Play Position", -1.0);
        define(kMotionX + s, "Motion Position X", -1.0);
        define(kMotionY + s, "Motion Position Y", -1.0);
        define(kMotionVolume + s, "Motion Volume", -1.0);
    }
    for (unsigned i = 0; i < unsigned(SampleQuasarPreset::kNumModulatedParams); ++i)
        define(kModValue + i, "Modulation Value", 0.0);
    define(kPlayhead, "Motion Playhead Value", 0.0);

    m_pChangeGroups.reset(m_pHost ? m_pHost->CreateChangeGroupProvider() : nullptr);
    return lResult;
}

void SampleQuasarShell::OnReset()
{
    QuasarBaseShell::OnReset();
    // HoldNote passes over a source whose flag already has the wanted state, so a flag left over
    // from before the reset would swallow the next note.
    std::fill(std::begin(m_abHeld), std::end(m_abHeld), false);
}

void SampleQuasarShell::OnEngineReset()
{
    Preset()->releaseRecordMotion(); // the note-offs won't come any more
    Preset()->stopRecordMotion();
}

void SampleQuasarShell::OnCatchUp()
{
    QuasarBaseShell::OnCatchUp();
    // In a bounce the main thread may be in the middle of a change. One that takes long has a dialog: the song goes on,
    // and waits for it only once. Idle calls come again, so they don't wait
    std::unique_lock change(Preset()->m_ChangeMutex, std::try_to_lock);
    if (CRenderThread::IsOffline()) {
        // 2000 pauses of 100 microseconds make a wait of at least 0.2 seconds. If that isn't
        // enough, m_bChangeTakesLong skips the loop in later calls until a first try gets the
        // mutex.
        for (int i = 0; i < 2000 && !change && !m_bChangeTakesLong; ++i) {
            std::this_thread::sleep_for(std::chrono::microseconds(100));
            (void)change.try_lock();
        }
        m_bChangeTakesLong = !change;
    }
    if (!change)
        return;
    const CTellingLater later;
    const KolxReleaseScope scope;
    Preset()->catchUp();
}

void SampleQuasarShell::OnIdle()
{
    const CHold hold(this); // news for the host waits until this ends, so a bounce needn't wait for the host
    const std::unique_lock change(Preset()->m_ChangeMutex, std::try_to_lock);
    if (!change) // another thread is in the middle of a change, for which the host may save: next time
        return;
    QuasarBaseShell::OnIdle();
    Preset()->tellWhatFollowed();
}

// Live values for the editor

void SampleQuasarShell::Show(unsigned uIndex, float fValue)
{
    m_afDisplay[uIndex] = fValue;
    // Index 80 sets bit 16 of the second word. A value shown twice before it is posted keeps its
    // newest number.
    m_auFresh[uIndex / 64] |= uint64_t(1) << (uIndex % 64);
}

void SampleQuasarShell::OnRendered()
{
    if (std::exchange(m_bDisplayRead, true))
        return;
    SampleQuasarPreset& preset = *Preset();
    // Sources that take turns show their positions only in their turns
    const int iOn = preset.quick.PlayMode == kQuickArp ? preset.getNumActiveSources() : 0;
    // With two sources on and a phase of 0.35, 0.35 * 16 = 5.6 gives step 5, and 5 % 2 = 1 is the
    // second source that is on. Without turns iOn is 0, which mustn't reach the remainder.
    const int iTurn = iOn ? int(m_pAudio->getArpSequencerPhase(0) * float(8 * iOn)) % iOn : 0;
    for (int s = 0, iRank = 0; s < kQuasarSources; ++s) {
        const bool bOn = preset.isSourceOn(s), bShown = bOn && (!iOn || iRank == iTurn);
        // iRank counts the sources that are on: with A and C on, turn 1 belongs to C.
        iRank += bOn;
        const float fPosition = bShown ? m_pAudio->getCurrentVoiceTime(s) : -1.0f;
        const bool bPlays = fPosition != -1.0f;
        Show(kPlayPosition + unsigned(s), fPosition);
        Show(kMotionX + unsigned(s), bPlays ? preset.getMotionXPosForSource(s) : -1.0f);
        Show(kMotionY + unsigned(s), bPlays ? preset.getMotionYPosForSource(s) : -1.0f);
        Show(kMotionVolume + unsigned(s), bPlays ? preset.getMotionVolumeForSource(s) : -1.0f);
    }
    Show(kPlayhead, preset.getMotionDurationPos());
    for (int i = 0; i < SampleQuasarPreset::kNumModulatedParams; ++i) {
        const int id = preset.getModulatedParamID(i);
        if (id == kNoParam)
            continue;
        float fValue = preset.getParamModulatedDisplayValue(id, false);
        if (fValue == -1.0f)
            fValue = preset.getParamFloat(id, true);
        if (fValue != -1.0f)
            Show(kModValue + unsigned(i), fValue);
    }
}

void SampleQuasarShell::OnExecute(TProcessInfo* pInfo)
{
    m_bDisplayRead = false;
    QuasarBaseShell::OnExecute(pInfo);
    const long long llPosition = pInfo->m_lPosition + pInfo->m_lFrames;
    // Taking the word leaves it empty for the next block, and uFresh & (uFresh - 1) drops the
    // lowest bit: 1010 in binary posts values 1 and 3.
    for (unsigned u = 0; u < 2; ++u)
        for (uint64_t uFresh = std::exchange(m_auFresh[u], 0); uFresh != 0; uFresh &= uFresh - 1) {
            const unsigned uIndex = 64 * u + unsigned(std::countr_zero(uFresh));
            m_pDisplay->Post(uIndex, double(m_afDisplay[uIndex]), llPosition);
        }
}

// Notes

void SampleQuasarShell::handleNoteEvent(QuasarMidiEvent const& event, int iLow, int iHigh)
{
    if (event.status == 0x90 && (event.data1 < iLow || event.data1 >= iHigh))
        Preset()->notifyMIDINote();
}

int SampleQuasarShell::countTriggeredNotes() const
{
    return int(std::count(std::begin(m_abHeld), std::end(m_abHeld), true));
}

void SampleQuasarShell::HoldNote(int iSource, bool bOn)
{
    SampleQuasarPreset* const pPreset = Preset();
    if (!pPreset || iSource < 0 || iSource >= kQuasarSources || m_abHeld[iSource] == bOn ||
        (bOn && !pPreset->quick.Preview)) // a note that sounds ends all the same
        return;
    m_abHeld[iSource] = bOn;
    // The flag is set before the count. Holding A starts the note, holding B as well adds nothing,
    // releasing A leaves it sounding, and releasing B ends it.
    if (bOn && countTriggeredNotes() == 1)
        triggerMidiNote(kTriggerNoteOn, pPreset->quick.SamplePreviewRootKey, 127);
    else if (!bOn && countTriggeredNotes() == 0)
        triggerMidiNote(kTriggerNoteOff, -1, -1);
    pPreset->notifyTouchedNote(bOn, iSource);
}

// Editor

void* SampleQuasarShell::MakeEditorView(long lIndex, VXPlugInUserCommunicationChannel eChannel)
{
    return GlobalIsSkiffleMobix() ? nullptr : MakeEditorViewWithID(KolxLend(KolxNumberWithLong(lIndex)), eChannel);
}

bool SampleQuasarShell::CloseEditor(long lIndex)
{
    return !GlobalIsSkiffleMobix() && CloseEditorWithID(KolxLend(KolxNumberWithLong(lIndex)));
}
}
