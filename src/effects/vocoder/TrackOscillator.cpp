#include "effects/vocoder/TrackOscillator.h"
#include "dsp/oscillators/RovuDuviGenerator.h"
#include "framework/ControlSteps.h"
#include <cmath>

inline namespace vxdsp {

static CDigiOscWavetable* StandardWaves() // for the whole process, as those of the oscillators
{
    static CDigiOscWavetable* const s_pTable = [] {
        CDigiOscWavetable* const p =
            CRovuDuviGenerator::CreateDigiOsc2WavetableWithDefaultLUTOrder(CRovuDuviGenerator::kStandard);
        p->Retain();
        return p;
    }();
    return s_pTable;
}

CTrackOscillator::CTrackOscillator(CProcData& controlBlock)
    : m_ControlBlock(controlBlock), m_Peaks(controlBlock), m_Cepstrum(controlBlock, 1),
      m_Autocorrelation(controlBlock, 1), m_Osc(controlBlock, 11), m_Carrier(controlBlock), m_FM(controlBlock, 0),
      m_Pitch(size_t(controlBlock.m_lControlBlockSize)), m_Out(size_t(controlBlock.m_lControlBlockSize))
{
    // Frames of about 180 ms, for low voices too, at every sample rate
    const int iOrder = 13 + int(std::lround(std::log2(controlBlock.m_fFs / 48000.0f)));
    for (CPitchTrackerBase* p : m_apTrackers) {
        p->SetOrder(std::max(iOrder, 10));
        p->SetOutput(0, m_Pitch.data());
        if (p != &m_Peaks)
            p->SetOutput(2, &m_fVoicing);
    }
    m_Autocorrelation.SetOutput(3, &m_fClarity);
    m_FM.SetTime(200.0f);
    m_FM.SetOutput(0, &m_fIndex);
    m_Osc.AllowStepCalc(false);
    m_Osc.SetStepBuffer(&m_fOscStep);
    m_Osc.SetStartPhase(0.0f);
    m_Osc.SetOutput(0, m_Out.data());
    m_Carrier.AllowStepCalc(false);
    m_Carrier.SetStepBuffer(&m_fCarrierStep);
    m_Carrier.SetStartPhase(0.0f);
    m_Carrier.SetModulation(1, &m_fIndex);
    m_Carrier.SetModulation(2, m_Out.data());
    m_Carrier.SetOutput(0, m_Out.data());
    StandardWaves();
    Set({});
    Reset();
}

void CTrackOscillator::Set(TSettings const& s)
{
    if (s.m_eTracker != m_Settings.m_eTracker)
        m_apTrackers[s.m_eTracker]->Reset(); // it still holds old sound
    const auto set = [&](auto& tracker) {    // a template, as CPitchTracker has its own SetQuantizeStrength
        tracker.SetMaxFrequency(s.m_fMaxFrequency);
        tracker.SetQuantizeStrength(s.m_fStrength);
        for (long n = 0; n < 12; ++n)
            tracker.SetQuantizeNote(n, s.m_uNotes >> n & 1);
        if (s.m_fTune != m_Settings.m_fTune)
            tracker.CreateQuantizeTable(s.m_fTune, nullptr);
    };
    set(m_Peaks);
    set(m_Cepstrum);
    set(m_Autocorrelation);
    m_Peaks.SetGlide(s.m_fGlide); // the two others glide in SungPitch
    m_fGlideWeight = WeightOfTime(m_ControlBlock, s.m_fGlide);
    m_Osc.SetWavetable(s.m_iWave > 0 ? StandardWaves() : nullptr);
    // Hosts offer one position more than there are waves. Songs that were saved with it open with the second wave, so
    // it always has that one.
    const bool bHasWave = s.m_iWave > 0 && s.m_iWave <= CRovuDuviGenerator::kStandardWaves;
    m_Osc.SetWaveform(s.m_fFM > 0.0f ? 0 : bHasWave ? s.m_iWave - 1 : 1);
    m_FM.SetValue(10.0f * s.m_fFM, false);
    m_Settings = s;
}

void CTrackOscillator::Reset()
{
    for (CPitchTrackerBase* p : m_apTrackers)
        p->Reset();
    m_Pitch.Clear();
    m_fVoicing = m_Settings.m_eTracker == kPeaks ? 1.0f : 0.0f;
    m_fSung = m_fGlided = m_fClarity = 0.0f;
    m_bSung = false;
    m_Osc.Start();
    m_Carrier.Start();
    m_dCycles = 0.0;
    m_FM.Reset();
}

// The timbre depends on the modulator's phase against the carrier. After the modulator has played alone, or at another
// ratio, this pulls it softly to the phase that it would have had otherwise.
void CTrackOscillator::DrawModulator()
{
    // kPart: of the distance, in each control block. kRatioSteps: ratios are multiples of 1/40.
    constexpr double kPart = 0.01, kRatioSteps = 40.0;
    const double dFrames = double(m_ControlBlock.m_lControlBlockSize);
    const double dAway = double(m_Settings.m_fRatio) * m_dCycles - double(m_Osc.GetPhase());
    m_fOscStep = std::max(m_fOscStep + float(kPart * (dAway - std::round(dAway)) / dFrames), 0.0f);
    m_dCycles = std::fmod(m_dCycles + double(m_fCarrierStep) * dFrames, kRatioSteps);
}

// A voice that pauses, or has no clear pitch for a while, stays on its note, and glides from there to the next one
float CTrackOscillator::SungPitch()
{
    if (m_Settings.m_eTracker == kPeaks) { // it gives a pitch for every frame
        m_fSung = m_fGlided = std::abs(m_Pitch[m_Pitch.size() - 1]);
        m_bSung = m_fSung > 0.0f;
        return m_fSung;
    }
    // The autocorrelation also follows clear notes above the highest frequency, but doesn't pull them to the scale
    constexpr float kClear = 0.45f;
    const bool bClear = m_fVoicing > 0.0f || (m_Settings.m_eTracker == kAutocorrelation && m_fClarity >= kClear);
    if (bClear || !m_bSung)
        m_fSung = std::abs(m_Pitch[0]);
    m_fGlided = m_bSung ? m_fGlided + m_fGlideWeight * (m_fSung - m_fGlided) : m_fSung;
    m_bSung = m_bSung || bClear;
    return m_fGlided;
}

float const* CTrackOscillator::Next(float* pVoice, float fBend)
{
    CPitchTrackerBase& tracker = Tracker();
    tracker.SetInput(0, pVoice);
    tracker.Process();
    float fPitch = SungPitch();
    if (m_Settings.m_iFixedNote > 0)
        fPitch = m_Settings.m_fTune * std::exp2(float(m_Settings.m_iFixedNote - 69) / 12.0f) * m_ControlBlock.m_fInvFs;
    fPitch *= std::exp2(m_Settings.m_fTranspose / 12.0f) * (1.0f + fBend);

    const bool bFM = m_Settings.m_fFM > 0.0f;
    m_fOscStep = bFM ? m_Settings.m_fRatio * fPitch : fPitch;
    m_fCarrierStep = std::min(fPitch, 0.5f);
    if (bFM)
        DrawModulator();
    m_FM.Process();
    m_Osc.Process();
    if (bFM)
        m_Carrier.Process();
    return m_Out.data();
}
}
