// Turns a host's blocks into calls of the engine, and fades it out or restarts it for other threads
#include "platform/Denormals.h"
#include "platform/MainLoop.h"
#include "platform/MusicalContext.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/PlayingThread.h"
#include "quasar/shell/QuasarBaseShell.h"
#include <algorithm>
#include <chrono>
#include <cmath>

inline namespace vxdsp {

using QuasarSharedLib2::QuasarPreset;

// Some hosts tell a new tempo somewhat late, or never. So the song's own tempo counts while it runs, and until the host
// tells another one. The song's tempo is rounded, so small differences don't count. A song without a tempo doesn't move
bool QuasarBaseShell::FollowSong(TProcessInfo const& info)
{
    constexpr float kRounding = 0.002f;
    const CMusicalContext context(info.m_lPosition, info.m_lFrames, m_fSampleRate);
    if (!context.bPlaying || context.lTempo <= 1)
        return false;
    m_dSongPosition = double(context.lBlockStart) / kSongUnitsPerQuarter;
    if (const float fTempo = 0.001f * float(context.lTempo); std::abs(fTempo - getBPM()) > kRounding)
        m_fSongTempo = fTempo;
    return true;
}

// A bounce has the recording that was chosen before it. But the import may be asking the host, whose answer may have to
// wait for this block's end: then it goes on after a while
void QuasarBaseShell::AwaitImport()
{
    for (; m_ImportThread.isRunning(); std::this_thread::sleep_for(std::chrono::milliseconds(1)))
        if (m_pPreset->m_bImportAsksHost && --m_iPatience < 0)
            return;
    m_iPatience = kPatience;
}

void QuasarBaseShell::OnExecute(TProcessInfo* pInfo)
{
    if (m_bReady && CRenderThread::IsOffline())
        AwaitImport();
    const CPlayingThread playing;
    m_AudioThread = std::this_thread::get_id();
    const int iFrames = int(pInfo->m_lFrames);
    if (!m_bReady || iFrames < 1)
        return;
    if (int iWanted = kFadeWanted; m_iFade == kFadeWanted && m_iFade.compare_exchange_strong(iWanted, kFading))
        m_iFadedFrames = 0;
    if (m_bRestart && m_bRestart.exchange(false)) {
        if (m_Tail.IsHeard())
            m_Stream.TakeRest([this](auto... rest) { m_Tail.Precede(rest...); });
        m_Stream.Reset(m_bReducedRate);
        m_bRepeatControllers = true;
    }

    const bool bRuns = FollowSong(*pInfo);
    const double dBeatsPerFrame = double(PlayedTempo()) / (60.0 * double(m_fSampleRate));
    EngineStream::THostBlock host = { pInfo->m_lPosition, iFrames, m_dSongPosition, dBeatsPerFrame, bRuns, {}, {} };
    const bool bInputs = pInfo->m_ppInputs && GetNumInputBusses() > 0; // the side chain; not every layout has one
    for (int c = 0; c < 2; ++c) {
        host.m_apInputs[c] = bInputs ? pInfo->m_ppInputs[c] : nullptr;
        host.m_apOutputs[c] = pInfo->m_ppOutputs[c];
    }
    m_iHostFrames = m_bReducedRate ? 3 * iFrames / 4 : iFrames;
    m_pHostBlock = pInfo;
    m_Stream.Process(host, *this);
    m_dSongPosition += double(iFrames) * dBeatsPerFrame;
    if (m_iFade == kFading)
        FadeOut(pInfo);
}

bool QuasarBaseShell::RenderBlock(EngineStream::TBlock& block)
{
    const bool bPlayed = m_iFade != kFaded && PlayBlock(block);
    if (m_bResetDue)
        m_Tail.Drop(); // another thread has just made it, of notes that end with the reset
    else
        m_Tail.AddTo(block.m_pLeft, block.m_pRight);
    return bPlayed;
}

bool QuasarBaseShell::PlayBlock(EngineStream::TBlock& block)
{
    std::unique_lock<std::recursive_mutex> lock(m_pPreset->m_Mutex, std::defer_lock);
    if (!CPlayingThread::TryForAMoment(lock))
        return false;
    if (m_bResetDue)
        FinishReset();
    if (m_Tuning.HasNew())
        m_pPreset->setTuning(m_Tuning.Latest().data());
    for (const bool bOfNotes : { false, true })
        if (const int i = Take(m_aiBendRanges[bOfNotes]); i != -1)
            SetBendRanges(i, bOfNotes);
    const int iRepeated = m_bRepeatControllers.Take() ? m_Controllers.PutBefore(block.m_pEvents, block.m_iEvents) : 0;
    block.m_iEvents += iRepeated;
    for (int i = iRepeated; i < block.m_iEvents; ++i)
        ActOnEvent(block.m_pEvents[i]);
    AddTriggeredNote(block);
    if (const int i = Take(m_iPendingSnapshot); i != -1)
        block.m_pEvents[block.m_iEvents++] = { 0, 0.0f, 0xF0, 0, 125, uint8_t(i) }; // a message of the shell's own
    m_pAudio->process(*m_pPreset, m_iHostFrames, block.m_iEvents, block.m_pEvents, getBPM(), block.m_bRunning,
                      block.m_dSongPosition, canChangeMIDIMonoMode(), block.m_apInputs[0], block.m_apInputs[1],
                      block.m_pLeft, block.m_pRight);
    const auto sounds = [](float const* p) { return std::any_of(p, p + kQuasarBlock, [](float f) { return f != 0; }); };
    m_bSounds = sounds(block.m_pLeft) || sounds(block.m_pRight);
    m_bRunning = block.m_bRunning;
    m_dNextBlock = block.m_dSongPosition + BeatsPerBlock();
    OnRendered();
    return true;
}

double QuasarBaseShell::BeatsPerBlock()
{
    return double(kQuasarBlock) * double(PlayedTempo()) / (60.0 * double(m_pAudio->getSampleRate()));
}

// Renders the end of the notes that sound. The preset's mutex is held, so the audio thread doesn't use the engine
void QuasarBaseShell::MakeTail()
{
    if (!m_bSounds || m_bResetDue)
        return;
    const CPlayingThread playing;
    const CFlushDenormals flush;
    m_Tail.Make(m_pAudio->getSampleRate(), [&](float* pLeft, float* pRight) {
        m_pAudio->process(*m_pPreset, kQuasarBlock, 0, nullptr, getBPM(), m_bRunning, m_dNextBlock,
                          canChangeMIDIMonoMode(), nullptr, nullptr, pLeft, pRight);
        m_dNextBlock += BeatsPerBlock();
    });
}

// After the fade, clears the notes if the preset is free; otherwise the thread that asked for the fade does it
void QuasarBaseShell::FadeOut(TProcessInfo* pInfo)
{
    const float fStep = 1.0f / (NoteTail::kSeconds * m_fSampleRate);
    for (int c = 0; c < 2; ++c)
        for (long i = 0; i < pInfo->m_lFrames && pInfo->m_ppOutputs[c]; ++i)
            pInfo->m_ppOutputs[c][i] *= NoteTail::Gain(std::min(fStep * float(m_iFadedFrames + int(i)), 1.0f));
    m_iFadedFrames += int(pInfo->m_lFrames);
    if (fStep * float(m_iFadedFrames) < 1.0f)
        return; // the next block goes on
    const std::unique_lock<std::recursive_mutex> lock(m_pPreset->m_Mutex, std::try_to_lock);
    if (lock) {
        m_pAudio->clearNotes(m_pPreset.get());
        m_bSounds = false;
    }
    m_bRestart = true;
    int iFading = kFading; // unless the other thread has stopped waiting
    m_iFade.compare_exchange_strong(iFading, lock ? kFadedAndCleared : kFaded);
}

// Waits until the fade has left a state. False: it hasn't, since no block came; then there is no fade any more
bool QuasarBaseShell::HasLeft(EFade eState, int iMilliseconds)
{
    using TClock = std::chrono::steady_clock;
    for (const auto end = TClock::now() + std::chrono::milliseconds(iMilliseconds);
         m_iFade == eState && TClock::now() < end;)
        std::this_thread::sleep_for(std::chrono::microseconds(200));
    int iState = eState;
    return !m_iFade.compare_exchange_strong(iState, kNoFade);
}

void QuasarBaseShell::clearNotes()
{
    const std::thread::id audio = m_AudioThread;
    if (!m_pAudio || audio == std::thread::id()) // nothing has been played
        return;
    bool bFaded = false;
    if (audio != std::this_thread::get_id()) {
        m_iFade = kFadeWanted;
        bFaded = HasLeft(kFadeWanted, 30) && HasLeft(kFading, 100);
        if (m_iFade == kFadedAndCleared) {
            m_iFade = kNoFade;
            return;
        }
    }
    const std::lock_guard<std::recursive_mutex> lock(m_pPreset->m_Mutex);
    if (!bFaded)
        MakeTail();
    m_pAudio->clearNotes(m_pPreset.get());
    m_bSounds = false;
    m_bRepeatControllers = true;
    m_iFade = kNoFade;
}

void QuasarBaseShell::clearFade()
{
    int iWanted = kFadeWanted;
    m_iFade.compare_exchange_strong(iWanted, kNoFade);
}

// Waits for the preset's mutex, except on a live audio thread. There the lock may be empty: the next block that finds
// the preset free then does the work.
std::unique_lock<std::recursive_mutex> QuasarBaseShell::LockPreset()
{
    std::unique_lock<std::recursive_mutex> lock(m_pPreset->m_Mutex, std::defer_lock);
    if (IsMainThread() || CRenderThread::IsOffline())
        lock.lock();
    else
        (void)lock.try_lock();
    return lock;
}

void QuasarBaseShell::OnReset()
{
    if (!m_bReady)
        return;
    m_Stream.TakeEvents([this](QuasarMidiEvent const& event) { m_EventsBeforeReset.push_back(event); });
    m_dSongPosition = 0.0;
    if (m_SystemFeatures.m_reproducibleOutput)
        clearFade();
    m_bRestart = true;
    m_bResetDue = true;
    if (const auto lock = LockPreset())
        FinishReset();
    NotifyTuningChanged(-1);                            // songs may have been tuned before the instrument came
    QuasarSystemFeatures::pageInMemory(this, this + 1); // so that the first block finds it in memory
    m_bChangeReported = false;
}

// The part of a reset that needs the preset, whose mutex is held. If the preset has a new sample rate, the thread that
// changed it resets the engine once more
void QuasarBaseShell::FinishReset()
{
    const CPlayingThread playing;
    for (QuasarMidiEvent const& event : m_EventsBeforeReset) // they are noted, but not played
        ActOnEvent(event);
    m_EventsBeforeReset.clear();
    m_pAudio->reset(m_pAudio->getSampleRate(), m_pPreset.get());
    m_bSounds = false;
    m_iPendingSnapshot = -1;
    m_Tail.Drop();
    m_bResetDue = false;
    OnEngineReset();
}

void QuasarBaseShell::reset(bool bForce)
{
    if (!m_pAudio)
        return;
    QuasarPreset* const pPreset = m_pPreset.get(); // null while it is being created
    const bool bReduced = pPreset && pPreset->isMobixThreeQuarterSR();
    const float fRate = bReduced ? 0.75f * m_fSampleRate : m_fSampleRate;
    const bool bNewRate = fRate != m_pAudio->getSampleRate();
    if (!bForce && !bNewRate)
        return;
    if (!bForce && pPreset)
        clearNotes();
    if (m_SystemFeatures.m_reproducibleOutput)
        clearFade();
    {
        std::unique_lock<std::recursive_mutex> lock;
        if (pPreset)
            lock = std::unique_lock<std::recursive_mutex>(pPreset->m_Mutex);
        m_pAudio->reset(fRate, pPreset);
        m_bSounds = false;
        m_iPendingSnapshot = -1;
        m_bReducedRate = bReduced;
        m_bRestart = true;
    }
    if (bNewRate && pPreset) {
        pPreset->resampleNoiseShapes();
        SetProcessDelayChanged();
    }
    if (!bForce)
        clearFade();
}
}
