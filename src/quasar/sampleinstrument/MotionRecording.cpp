#include "quasar/AudioInterface.h"
#include "quasar/PlayingThread.h"
#include "quasar/ShellInterface.h"
#include "quasar/sampleinstrument/MotionRecorder.h"
#include "quasar/sampleinstrument/SampleQuasarPreset.h"

// From arming to the end of a take. Takes last until the notes are gone: the first one 64 beats at most, later ones at
// most as long as the motion that is there
namespace QuasarSharedLib2 {

static constexpr float kMostBeats = 64.0f;

bool SampleQuasarPreset::armMotionRecorder(bool bArm)
{
    MotionRecorder& m = *m_pMotion;
    if (bArm) {
        if (m.state == MotionRecorder::kRecording)
            return false;
        const float fBeatsPerSecond = getTempo() / 60.0f;
        const float fLongest = std::max(kMostBeats / fBeatsPerSecond, getMotionLength());
        std::vector<MotionFrame> vFrames(size_t(fLongest * MotionRecorder::kFramesPerSecond) + 2);
        for (auto& aOfSources : m.handles)
            for (MotionRecorder::Handle& handle : aOfSources) {
                handle.since = -1.0f;
                handle.held.clear();
            }
        m.heldWhenArmed = getShellInterface()->countTriggeredNotes() > 0;
        const CStoreLock lock(m_Mutex);
        m.frames.swap(vFrames);
        m.before = getMotionFrame();
        m.numFrames = 0;
        m.seconds = 0.0;
        m.time = m.lastRelease = 0.0f;
        m.beatsPerSecond = fBeatsPerSecond;
        m.triggers = 0;
        m.controlsMoved = 0;
        m.noteHeld = false;
        m.news = 0;
        m.state = MotionRecorder::kArmed;
        return false;
    }

    int iFrames;
    {
        const CStoreLock lock(m_Mutex);
        if (m.state.exchange(MotionRecorder::kIdle) == MotionRecorder::kIdle)
            return false;
        iFrames = m.numFrames;
    }
    m.heldWhenArmed = false;
    if (m.news.exchange(0) & MotionRecorder::kBegan) // the take's beginning hasn't been told yet
        beginEdit(-1);
    endEdit(-1);
    for (auto& aOfSources : m.handles)
        for (MotionRecorder::Handle& handle : aOfSources)
            handle.release(m.time);
    constexpr int kShortest = 4; // fewer points are no motion
    return iFrames >= kShortest && (quick.RecordMode == kRecordTouch || motionRecordDataExists());
}

// Does what the audio thread has left to the main thread
void SampleQuasarPreset::catchUpMotion()
{
    MotionRecorder& m = *m_pMotion;
    if (m.news.load(std::memory_order_relaxed) == 0)
        return;
    const unsigned uNews = m.news.exchange(0);
    if (uNews & MotionRecorder::kBegan)
        beginEdit(-1); // the whole take is one edit
    if (uNews & MotionRecorder::kLonger)
        notify(kQARecordDuration);
    if (uNews & MotionRecorder::kStopped)
        setAndNotify(kQARecordEnable, 0);
}

// Triggers of a take

void SampleQuasarPreset::startRecordMotion()
{
    if (quick.RecordEnable)
        m_pMotion->trigger();
}

void SampleQuasarPreset::notifyMIDINote()
{
    if (!quick.RecordEnable)
        return;
    ++m_pMotion->triggers;
    m_pMotion->trigger();
    m_pMotion->lastRelease = 0.0f; // this is the audio thread, with the mutex held
}

void SampleQuasarPreset::notifyTouchedNote(bool bTouched, int iSource)
{
    if (!quick.RecordEnable)
        return;
    MotionRecorder& m = *m_pMotion;
    MotionRecorder::Handle& handle = m.handles[0][iSource];
    if (!bTouched)
        return handle.release(m.time);
    ++m.triggers;
    m.trigger();
    handle.since = m.time.load();
}

void SampleQuasarPreset::notifyTouchedAmp(bool bTouched, int iSource)
{
    MotionRecorder& m = *m_pMotion;
    MotionRecorder::Handle& handle = m.handles[1][iSource];
    if (!bTouched)
        handle.release(m.time);
    else if (quick.RecordEnable)
        handle.since = m.time.load();
}

// When a handle was held before recording was switched on, its second move begins the take
void SampleQuasarPreset::notifyMotionControlMoved(int iControl)
{
    MotionRecorder& m = *m_pMotion;
    const unsigned uControl = 1u << iControl;
    if (!m.heldWhenArmed || !(m.controlsMoved.fetch_or(uControl) & uControl) || m.state != MotionRecorder::kArmed)
        return;
    m.trigger();
    m.handles[0][iControl % kQuasarSources].since = m.time.load();
}

// The audio thread, with the preset's mutex held

bool SampleQuasarPreset::isRecordingMotion() { return m_pMotion->state == MotionRecorder::kRecording; }

MotionFrame SampleQuasarPreset::getMotionFrame() const
{
    MotionFrame frame;
    for (int s = 0; s < kQuasarSources; ++s) {
        frame.values[kMotionX][s] = performValues[s].current;
        frame.values[kMotionY][s] = performValues[4 + s].current;
        frame.values[kMotionVolume][s] = sources[s].Amp.m_fValue;
    }
    return frame;
}

void SampleQuasarPreset::recordMotion()
{
    MotionRecorder& m = *m_pMotion;
    if (m.state != MotionRecorder::kRecording || !quick.RecordEnable)
        return;
    const bool bFirst = !motionRecordDataExists();
    const auto fTime = float(m.seconds);
    const float fBeats = fTime * m.beatsPerSecond;
    constexpr int kTriggersWithTouch = 2; // a note and a touch, or two of either
    if (quick.RecordTrigger == 0 || m.triggers >= kTriggersWithTouch) {
        if ((bFirst ? fBeats >= kMostBeats : fTime >= getMotionLength()) || m.numFrames == int(m.frames.size())) {
            m.noteHeld = false;
            m.lastRelease = fTime;
            return stopRecordMotion();
        }
        const MotionFrame frame = getMotionFrame();
        // Also fills the frames from before there were enough triggers
        while (m.numFrames < int(m.frames.size()) && m.numFrames <= fTime * MotionRecorder::kFramesPerSecond)
            m.frames[size_t(m.numFrames++)] = frame;
    }
    if (bFirst) {
        quick.RecordDuration = std::min(fBeats / kMostBeats, 1.0f);
        m.news |= MotionRecorder::kLonger;
    }
    QuasarShellInterface& shell = *getShellInterface();
    const float fTempo = shell.getBPM(), fRate = shell.getAudio() ? shell.getAudio()->getSampleRate() : 0.0f;
    m.seconds +=
        double(kQuasarBlock) / double(fRate > 0.0f ? fRate : 44100.0f) * (fTempo > 0.0f ? fTempo / 120.0f : 1.0);
    m.time = float(m.seconds);
}

void SampleQuasarPreset::releaseRecordMotion()
{
    if (QuasarAudioInterface* const pEngine = getShellInterface()->getAudio();
        pEngine && pEngine->getNumHeldNotes() + pEngine->getNumArpNotes() > 0)
        return; // other notes go on
    m_pMotion->lastRelease = m_pMotion->time.load();
    m_pMotion->noteHeld = false;
}

// Also called when the last sound has died away
void SampleQuasarPreset::stopRecordMotion()
{
    MotionRecorder& m = *m_pMotion;
    int iState = MotionRecorder::kRecording;
    if (!m.noteHeld && m.state.compare_exchange_strong(iState, MotionRecorder::kEnded))
        m.news |= MotionRecorder::kStopped;
}

} // namespace QuasarSharedLib2
