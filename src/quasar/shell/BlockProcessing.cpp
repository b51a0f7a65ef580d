// How a host's block becomes calls of the engine, and how others make it fade out and begin anew
#include "platform/Denormals.h"
#include "platform/MusicalContext.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/PlayingThread.h"
#include "quasar/shell/QuasarBaseShell.h"
#include <chrono>

using QuasarSharedLib2::QuasarPreset;

void QuasarBaseShell::OnExecute(TProcessInfo* pInfo)
{
    const CPlayingThread playing;
    m_AudioThread = std::this_thread::get_id();
    const int iFrames = int(pInfo->m_lFrames);
    if (!m_bReady || iFrames < 1)
        return;
    int iWanted = kFadeWanted;
    const bool bFade = m_iFade == kFadeWanted && m_iFade.compare_exchange_strong(iWanted, kFading);
    if (m_bRestart && m_bRestart.exchange(false)) {
        m_Stream.Reset(m_bReducedRate);
        m_bRepeatControllers = true;
    }

    const CMusicalContext context(pInfo->m_lPosition, pInfo->m_lFrames, m_fSampleRate);
    if (context.bPlaying)
        m_dSongPosition = double(context.lBlockStart) / kSongUnitsPerQuarter;
    const double dBeatsPerFrame = double(m_fBPM) / (60.0 * double(m_fSampleRate));
    EngineStream::THostBlock host = {
        pInfo->m_lPosition, iFrames, m_dSongPosition, dBeatsPerFrame, context.bPlaying, {}, {}
    };
    for (int c = 0; c < 2; ++c) {
        host.m_apInputs[c] = pInfo->m_ppInputs ? pInfo->m_ppInputs[c] : nullptr;
        host.m_apOutputs[c] = pInfo->m_ppOutputs[c];
    }
    m_iHostFrames = m_bReducedRate ? 3 * iFrames / 4 : iFrames;
    m_pHostBlock = pInfo;
    m_Stream.Process(host, *this);
    m_dSongPosition += double(iFrames) * dBeatsPerFrame;
    if (bFade)
        FadeOut(pInfo);
}

bool QuasarBaseShell::RenderBlock(EngineStream::TBlock& block)
{
    std::unique_lock<std::recursive_mutex> lock(m_pPreset->m_Mutex, std::defer_lock);
    if (!CPlayingThread::TryForAMoment(lock))
        return false;
    if (const int i = Take(m_iBendRange); i != -1)
        SetBendRanges(i >> 1, i & 1);
    const int iRepeated =
        std::exchange(m_bRepeatControllers, false) ? m_Controllers.PutBefore(block.m_pEvents, block.m_iEvents) : 0;
    block.m_iEvents += iRepeated;
    for (int i = iRepeated; i < block.m_iEvents; ++i)
        ActOnEvent(block.m_pEvents[i]);
    AddTriggeredNote(block);
    if (const int i = Take(m_iPendingSnapshot); i != -1)
        block.m_pEvents[block.m_iEvents++] = { 0, 0.0f, 0xF0, 0, 125, uint8_t(i) }; // the shell's own
    m_pAudio->process(*m_pPreset, m_iHostFrames, block.m_iEvents, block.m_pEvents, m_fBPM, block.m_bRunning,
                      block.m_dSongPosition, canChangeMIDIMonoMode(), block.m_apInputs[0], block.m_apInputs[1],
                      block.m_pLeft, block.m_pRight);
    OnRendered();
    return true;
}

// Over the whole block. Then the notes are gone, if the preset is free; whoever asked sees to them otherwise.
void QuasarBaseShell::FadeOut(TProcessInfo* pInfo)
{
    const float fStep = 1.0f / float(pInfo->m_lFrames);
    for (int c = 0; c < 2; ++c)
        for (long i = 0; i < pInfo->m_lFrames && pInfo->m_ppOutputs[c]; ++i)
            pInfo->m_ppOutputs[c][i] *= 1.0f - fStep * float(i);
    const std::unique_lock<std::recursive_mutex> lock(m_pPreset->m_Mutex, std::try_to_lock);
    if (lock)
        m_pAudio->clearNotes(m_pPreset.get());
    m_bRestart = true;
    m_iFade = lock ? kFadedAndCleared : kFaded;
}

static void SleepAMoment() { std::this_thread::sleep_for(std::chrono::microseconds(200)); }

void QuasarBaseShell::clearNotes()
{
    const std::thread::id audio = m_AudioThread;
    if (!m_pAudio || audio == std::thread::id()) // nothing has been played
        return;
    bool bCleared = false;
    if (audio != std::this_thread::get_id()) {
        using TClock = std::chrono::steady_clock;
        m_iFade = kFadeWanted;
        for (const auto end = TClock::now() + std::chrono::milliseconds(30);
             m_iFade == kFadeWanted && TClock::now() < end;)
            SleepAMoment();
        int iState = kFadeWanted;
        if (!m_iFade.compare_exchange_strong(iState, kNoFade)) { // a block has taken it
            while ((iState = m_iFade) == kFading)
                SleepAMoment();
            bCleared = iState == kFadedAndCleared;
            m_iFade = kNoFade;
        }
    }
    if (bCleared)
        return;
    const std::lock_guard<std::recursive_mutex> lock(m_pPreset->m_Mutex);
    m_pAudio->clearNotes(m_pPreset.get());
    m_bRestart = true;
}

void QuasarBaseShell::clearFade()
{
    int iWanted = kFadeWanted;
    m_iFade.compare_exchange_strong(iWanted, kNoFade);
}

void QuasarBaseShell::OnReset()
{
    if (!m_bReady)
        return;
    m_Stream.TakeEvents([this](QuasarMidiEvent const& event) { ActOnEvent(event); }); // but nobody hears them
    m_dSongPosition = 0.0;
    reset(true);
    NotifyTuningChanged(-1);                            // songs may have been tuned before the instrument came
    QuasarSystemFeatures::pageInMemory(this, this + 1); // the first block then finds it
    m_bChangeReported = false;
}

void QuasarBaseShell::reset(bool bForce)
{
    if (!m_pAudio)
        return;
    QuasarPreset* const pPreset = m_pPreset.get(); // null while it is made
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
