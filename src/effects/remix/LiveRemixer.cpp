/*
 * Runs thirteen effects in place on the output buffers, piece by piece. OnProcess cuts the host's
 * buffer where the song clock or a waiting effect asks for it, copies the input to the output and
 * lets the effects that are in work on it one after the other. Coefficients merely passes values
 * on: an effect that is switched on there isn't heard until BringIn lets it in at the start of a
 * piece. The effects share m_Stage, so its clock, piece length and m_pHeard have to be up to date
 * before one of them starts or runs.
 */
#include "effects/remix/LiveRemixer.h"
#include "effects/remix/RemixParams.h"
#include "platform/VectorDSP.h"

inline namespace vxdsp {

using namespace Tumble;

CLiveRemixer::CLiveRemixer(float fFs, TAudioBusFormat eFormat)
    : CBasicFX(fFs, NumChannelsForFormat(eFormat), NumChannelsForFormat(eFormat), nullptr, TRemixStage::kMaxFrames),
      m_Stage(fFs, eFormat), m_Filter(m_Stage), m_Gater(m_Stage), m_Flanger(m_Stage), m_Phaser(m_Stage),
      m_BitCrusher(m_Stage), m_TapeDelay(m_Stage), m_Repeater(m_Stage), m_TapeStop(m_Stage), m_FreezeReverb(m_Stage),
      m_AutoFilter(m_Stage), m_Reverse(m_Stage), m_Downsampler(m_Stage), m_Scratcher(m_Stage),
      m_vpSound(size_t(m_lNumOutputs))
{
    // An effect is in the list at most once, so with room for all of them push_back never
    // allocates while sound is processed.
    m_vpIn.reserve(std::size(m_apAll));
}

void CLiveRemixer::Coefficients(long lParameter, float f)
{
    const bool bOn = f > 0.0f;
    // The names count from 1, as the shell's controllers do, so the 1 that EngineChange takes off
    // is added again.
    switch (lParameter + 1) {
    case kFilterOn: return m_Filter.Activate(bOn);
    case kFilterCutoff: return m_Filter.SetCutoff(f);
    case kFilterQ: return m_Filter.SetResonance(f);
    case kGaterOn: return m_Gater.Activate(bOn);
    case kGaterRate: return m_Gater.SetRate(f);
    case kGaterDepth: return m_Gater.SetDepth(f);
    case kGaterPulsewidth: return m_Gater.SetPulsewidth(f);
    // Level and switch arrive separately, so both are kept and their product is sent when either
    // changes: at a level of 0.6, kGaterNoise at 0 sends 0, and back at 1 it sends 0.6 again.
    case kGaterNoiseLevel: m_fNoiseLevel = f; return m_Gater.SetNoiseLevel(m_fNoiseOn * m_fNoiseLevel);
    case kGaterNoiseCutoff: return m_Gater.SetNoiseCutoff(f);
    case kFlangerOn: return m_Flanger.Activate(bOn);
    case kFlangerFrequency: return m_Flanger.SetFrequency(f);
    case kFlangerDepth: return m_Flanger.SetDepth(f);
    case kFlangerRate: return m_Flanger.SetRate(f);
    case kFlangerMix: return m_Flanger.SetMix(f);
    case kFlangerFeedback: return m_Flanger.SetFeedback(f);
    case kPhaserOn: return m_Phaser.Activate(bOn);
    case kPhaserRate: return m_Phaser.SetRate(f);
    case kPhaserFeedback: return m_Phaser.SetFeedback(f);
    case kPhaserMix: return m_Phaser.SetMix(f);
    case kBitcrusherOn: return m_BitCrusher.Activate(bOn);
    case kBitcrusherCrush: return m_BitCrusher.SetCrush(f);
    case kBitcrusherCutoff: return m_BitCrusher.SetCutoff(f);
    case kBitcrusherQ: return m_BitCrusher.SetResonance(f);
    case kTapeDelayOn: return m_TapeDelay.Activate(bOn);
    case kTapeDelayFeedback: return m_TapeDelay.SetFeedback(f);
    case kTapeDelayLevel: return m_TapeDelay.SetMix(f);
    case kTapeDelayRate: return m_TapeDelay.SetRate(f);
    case kRepeaterOn: return m_Repeater.Activate(bOn);
    case kRepeatMix: return m_Repeater.SetMix(f);
    case kRepeatRate: return m_Repeater.SetRate(f);
    case kTapeStopOn: return m_TapeStop.Activate(bOn);
    case kTapeStopRate: return m_TapeStop.SetStopRate(f);
    case kFreezeReverbOn: return m_FreezeReverb.Activate(bOn);
    case kFreezeReverbMix: return m_FreezeReverb.SetMix(f);
    case kFreezeReverbTime: return m_FreezeReverb.SetReverbTime(f);
    case kAutofilterOn: return m_AutoFilter.Activate(bOn);
    case kAutofilterCutoff: return m_AutoFilter.SetCutoff(f);
    case kAutofilterQ: return m_AutoFilter.SetResonance(f);
    case kAutofilterRate: return m_AutoFilter.SetRate(f);
    case kAutofilterDepth: return m_AutoFilter.SetDepth(f);
    case kReverseOn: return m_Reverse.Activate(bOn);
    case kReverseMix: return m_Reverse.SetMix(f);
    case kReverseRate: return m_Reverse.SetRate(f);
    case kDownsamplerOn: return m_Downsampler.Activate(bOn);
    case kDownsamplerFrequency: return m_Downsampler.SetFrequency(f);
    case kScratcherOn: return m_Scratcher.Activate(bOn);
    case kScratcherMix: return m_Scratcher.SetMix(f);
    case kScratcherSlope: return m_Scratcher.SetSlope(f);
    case kScratcherRate: return m_Scratcher.SetRate(f);
    case kReverbTone: return m_FreezeReverb.SetTone(f == 0.0f ? 1 : f == 2.0f ? 2 : 0);
    case kDownsamplerMode: return m_Downsampler.SetRingModMode(bOn);
    case kFilterMode: return m_Filter.SetMode(bOn);
    case kGaterNoise: m_fNoiseOn = f; return m_Gater.SetNoiseLevel(m_fNoiseOn * m_fNoiseLevel);
    case kFilterDrive: return m_Filter.SetDrive(f);
    case kEngineBeatRatio: return m_Stage.m_Song.SetBeatRatio(f);
    default: return;
    }
}

// Effects that are on begin anew
void CLiveRemixer::Reset()
{
    // Leave drops an effect without a fade but doesn't touch its switch, so the next BringIn can
    // let in again those that are still on.
    for (CLiveRemixerFX* p : m_apAll)
        p->Leave();
    m_FreezeReverb.Forget();
    m_vpIn.clear();
    m_Stage.m_Song.Reset();
    m_bFresh = true;
}

void CLiveRemixer::TickleMemory()
{
    m_Stage.m_Before.TickleMemory();
    m_Stage.m_Behind.TickleMemory();
    for (CLiveRemixerFX* p : m_apAll)
        p->TickleMemory();
}

void CLiveRemixer::FollowTransport()
{
    // Only a change gets past this test. News that nobody has taken yet is overwritten by the
    // next: after a quick start and stop only kStopped is left.
    if (m_Stage.m_Song.IsPlaying() == m_bPlays)
        return;
    m_bPlays = !m_bPlays;
    m_Gater.SetNoiseMute(!m_bPlays);
    m_iTransportNews = m_bPlays ? kStarted : kStopped;
}

// Sound that follows the song's end without a pause still belongs to the song
void CLiveRemixer::ListenForSong()
{
    constexpr float kRest = 2.0f; // seconds
    TRemixStage& stage = m_Stage;
    // Once the song stands, sound prolongs its time only while m_bSongSounds is still set. Input
    // that begins after a longer rest therefore doesn't count as song until the transport starts
    // again.
    if (stage.m_Song.IsPlaying() || (stage.m_bSongSounds && stage.IsHeard(m_vpSound)))
        m_lSongHeard = stage.Now() + stage.Frames();
    // At 48000 Hz the song counts as sounding for 96000 frames after it was last heard. Without
    // the test for 0, the first two seconds after the set-up would count too, though no song was
    // heard. ComesIn reads the result in the next piece.
    stage.m_bSongSounds = m_lSongHeard > 0 && float(stage.Now() - m_lSongHeard) < kRest * stage.m_fFs;
}

long CLiveRemixer::OnProcess(TProcessInfo* pInfo)
{
    for (long lDone = 0, n; lDone < pInfo->m_lFrames; lDone += n) {
        // The length is settled only after both calls: if 512 frames are left and an effect can
        // come in after 200, this piece gets 200 and the loop asks again for the other 312.
        n = BringIn(m_Stage.m_Song.Begin(pInfo->m_lPosition + lDone, pInfo->m_lFrames - lDone));
        // Take needs the final length, because the next Begin moves Now() on by it.
        m_Stage.m_Song.Take(n);
        m_Stage.m_ProcData.BeginBlock(n);
        FollowTransport();
        for (long c = 0; c < m_lNumOutputs; ++c) {
            m_vpSound[c] = pInfo->m_ppOutputs[c] + lDone;
            Vec::Copy(pInfo->m_ppInputs[c] + lDone, m_vpSound[c], Vec::TLen(n));
        }
        // This belongs between the copy and the effects: m_vpSound still holds the bare input, so
        // an effect's echoes can't keep the song alive.
        ListenForSong();
        RunEffects(m_vpSound.data(), n);
    }
    return pInfo->m_lFrames;
}

// Answers how many frames may run before the next effect comes in
long CLiveRemixer::BringIn(long lFrames)
{
    TRemixStage& stage = m_Stage;
    if (m_bFresh) {
        stage.m_Before.Begin(stage.Now());
        stage.m_Behind.Begin(stage.Now());
    }
    // The song has just started. This must precede the erasing below: a silent effect that
    // BeginWithSong drops is then taken off the list and can come in again within this same call.
    if (stage.m_Song.Start() == stage.Now()) {
        for (CLiveRemixerFX* p : m_apHolding)
            p->BeginWithSong();
        m_lFirst = stage.Now();
    }
    std::erase_if(m_vpIn, [](CLiveRemixerFX* p) { return p->HasLeft(); });
    const bool bWereNone = m_vpIn.empty();
    // Chosen once per call, after the erasing. A newcomer behind others is fed by them, so its
    // past has to come from m_Behind; those that come in together when none was on all get
    // m_Before.
    stage.m_pHeard = bWereNone ? &stage.m_Before : &stage.m_Behind;
    // Moves along while no effect is in, and so stops at the frame where the first one enters.
    if (bWereNone)
        m_lFirst = stage.Now();
    // At 48000 Hz the fixed order holds for about 2400 frames after m_lFirst. It only ranks
    // effects that enter in the same call, since newcomers go to the end of m_vpIn.
    const bool bTogether = // some wait for a line of the song
        double(stage.Now() - m_lFirst) <= CLiveRemixerLFObank::kHandsEarly * double(stage.m_fFs);
    // Each effect may lower lFrames, so the shortest wait wins: waits of 300 and 120 frames leave
    // 120.
    for (CLiveRemixerFX* p : bTogether ? m_apTogether : m_apAll)
        if (p->ComesIn(m_bFresh, lFrames))
            m_vpIn.push_back(p);
    m_bFresh = false;
    return lFrames;
}

void CLiveRemixer::RunEffects(float* const* ppSound, long lFrames)
{
    // Has to be recorded before the loop, which overwrites ppSound; m_Behind then records the
    // result.
    m_Stage.m_Before.Write(ppSound, lFrames);
    m_FreezeReverb.Hear(CLiveRemixerFX_FreezeReverb::kBefore, ppSound, lFrames);
    for (CLiveRemixerFX* p : m_vpIn)
        p->Process(ppSound);
    m_Stage.m_Behind.Write(ppSound, lFrames);
    m_FreezeReverb.Hear(CLiveRemixerFX_FreezeReverb::kBehind, ppSound, lFrames);
}
}
