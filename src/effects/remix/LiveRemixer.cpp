#include "effects/remix/LiveRemixer.h"
#include "platform/VectorDSP.h"

CLiveRemixer::CLiveRemixer(float fFs, TAudioBusFormat eFormat)
    : CBasicFX(fFs, NumChannelsForFormat(eFormat), NumChannelsForFormat(eFormat), nullptr, TRemixStage::kMaxFrames),
      m_Stage(fFs, eFormat), m_Filter(m_Stage), m_Gater(m_Stage), m_Flanger(m_Stage), m_Phaser(m_Stage),
      m_BitCrusher(m_Stage), m_TapeDelay(m_Stage), m_Repeater(m_Stage), m_TapeStop(m_Stage), m_FreezeReverb(m_Stage),
      m_AutoFilter(m_Stage), m_Reverse(m_Stage), m_Downsampler(m_Stage), m_Scratcher(m_Stage),
      m_vpSound(size_t(m_lNumOutputs))
{
    m_vpIn.reserve(std::size(m_apAll));
}

void CLiveRemixer::Coefficients(long lParameter, float f)
{
    const bool bOn = f > 0.0f;
    switch (lParameter) {
    case 0: return m_Filter.Activate(bOn);
    case 1: return m_Filter.SetCutoff(f);
    case 2: return m_Filter.SetResonance(f);
    case 3: return m_Gater.Activate(bOn);
    case 4: return m_Gater.SetRate(f);
    case 5: return m_Gater.SetDepth(f);
    case 6: return m_Gater.SetPulsewidth(f);
    case 7: m_fNoiseLevel = f; return m_Gater.SetNoiseLevel(m_fNoiseOn * m_fNoiseLevel);
    case 8: return m_Gater.SetNoiseCutoff(f);
    case 9: return m_Flanger.Activate(bOn);
    case 10: return m_Flanger.SetFrequency(f);
    case 11: return m_Flanger.SetDepth(f);
    case 12: return m_Flanger.SetRate(f);
    case 13: return m_Flanger.SetMix(f);
    case 14: return m_Flanger.SetFeedback(f);
    case 15: return m_Phaser.Activate(bOn);
    case 16: return m_Phaser.SetRate(f);
    case 17: return m_Phaser.SetFeedback(f);
    case 18: return m_Phaser.SetMix(f);
    case 19: return m_BitCrusher.Activate(bOn);
    case 20: return m_BitCrusher.SetCrush(f);
    case 21: return m_BitCrusher.SetCutoff(f);
    case 22: return m_BitCrusher.SetResonance(f);
    case 23: return m_TapeDelay.Activate(bOn);
    case 24: return m_TapeDelay.SetFeedback(f);
    case 25: return m_TapeDelay.SetMix(f);
    case 26: return m_TapeDelay.SetRate(f);
    case 27: return m_Repeater.Activate(bOn);
    case 28: return m_Repeater.SetMix(f);
    case 29: return m_Repeater.SetRate(f);
    case 30: return m_TapeStop.Activate(bOn);
    case 31: return m_TapeStop.SetStopRate(f);
    case 32: return m_FreezeReverb.Activate(bOn);
    case 33: return m_FreezeReverb.SetMix(f);
    case 34: return m_FreezeReverb.SetReverbTime(f);
    case 35: return m_AutoFilter.Activate(bOn);
    case 36: return m_AutoFilter.SetCutoff(f);
    case 37: return m_AutoFilter.SetResonance(f);
    case 38: return m_AutoFilter.SetRate(f);
    case 39: return m_AutoFilter.SetDepth(f);
    case 40: return m_Reverse.Activate(bOn);
    case 41: return m_Reverse.SetMix(f);
    case 42: return m_Reverse.SetRate(f);
    case 43: return m_Downsampler.Activate(bOn);
    case 44: return m_Downsampler.SetFrequency(f);
    case 45: return m_Scratcher.Activate(bOn);
    case 46: return m_Scratcher.SetMix(f);
    case 47: return m_Scratcher.SetSlope(f);
    case 48: return m_Scratcher.SetRate(f);
    case 49: return m_FreezeReverb.SetTone(f == 0.0f ? 1 : f == 2.0f ? 2 : 0);
    case 50: return m_Downsampler.SetRingModMode(bOn);
    case 51: return m_Filter.SetMode(bOn);
    case 52: m_fNoiseOn = f; return m_Gater.SetNoiseLevel(m_fNoiseOn * m_fNoiseLevel);
    case 54: return m_Filter.SetDrive(f);
    case 55: return m_Stage.m_Song.SetBeatRatio(f);
    default: return;
    }
}

// Effects that are on begin anew
void CLiveRemixer::Reset()
{
    for (CLiveRemixerFX* p : m_apAll)
        p->Leave();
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
    if (m_Stage.m_Song.IsPlaying() == m_bPlays)
        return;
    m_bPlays = !m_bPlays;
    m_Gater.SetNoiseMute(!m_bPlays);
    m_iTransportNews = m_bPlays ? kStarted : kStopped;
}

long CLiveRemixer::OnProcess(TProcessInfo* pInfo)
{
    for (long lDone = 0, n; lDone < pInfo->m_lFrames; lDone += n) {
        n = BringIn(m_Stage.m_Song.Begin(pInfo->m_lPosition + lDone, pInfo->m_lFrames - lDone));
        m_Stage.m_Song.Take(n);
        m_Stage.m_ProcData.BeginBlock(n);
        FollowTransport();
        for (long c = 0; c < m_lNumOutputs; ++c) {
            m_vpSound[c] = pInfo->m_ppOutputs[c] + lDone;
            Vec::Copy(pInfo->m_ppInputs[c] + lDone, m_vpSound[c], Vec::TLen(n));
        }
        RunEffects(m_vpSound.data(), n);
    }
    return pInfo->m_lFrames;
}

// Answers how many frames may run before the next one comes in
long CLiveRemixer::BringIn(long lFrames)
{
    TRemixStage& stage = m_Stage;
    if (m_bFresh)
        stage.m_Before.Begin(stage.Now());
    std::erase_if(m_vpIn, [](CLiveRemixerFX* p) { return p->HasLeft(); });
    const bool bWereNone = m_vpIn.empty();
    stage.m_pHeard = bWereNone ? &stage.m_Before : &stage.m_Behind;
    for (CLiveRemixerFX* p : m_apAll)
        if (p->ComesIn(m_bFresh, lFrames))
            m_vpIn.push_back(p);
    m_bFresh = false;
    if (bWereNone && !m_vpIn.empty())
        stage.m_Behind.Begin(stage.Now(), stage.m_Before, stage.m_Before.KnowsFrom(), false);
    return lFrames;
}

void CLiveRemixer::RunEffects(float* const* ppSound, long lFrames)
{
    m_Stage.m_Before.Write(ppSound, lFrames);
    if (m_vpIn.empty())
        return;
    for (CLiveRemixerFX* p : m_vpIn)
        p->Process(ppSound);
    m_Stage.m_Behind.Write(ppSound, lFrames);
}
