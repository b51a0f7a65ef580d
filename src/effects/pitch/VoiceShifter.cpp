/*
 * Shifts the pitch and formants of a voice, piece by piece. Each piece is high-passed and copied
 * to a delay line as the dry sound. The cutter then runs with the analyser, MakePitches replaces
 * the measured pitch by the one to play, and the player writes its grains back into the same sound
 * buffers. A gliding mix of delayed dry sound and grains goes to the outputs. These stages share
 * m_ProcData and the buffers by control block, so their order within a piece is fixed.
 */
#include "effects/pitch/VoiceShifter.h"
#include "dsp/FiniteSound.h"
#include "framework/Smoothing.h"
#include <algorithm>
#include <cmath>
#include <stdexcept>

inline namespace vxdsp {

static constexpr float kControlTime = 0.0004f; // seconds

// Called among the arguments of the base class, so a bad channel count throws before any member is
// built: 2 inputs with 1 key channel are refused.
static long CheckedChannels(long lInputs, long lOutputs)
{
    if (lInputs >= 3)
        throw std::invalid_argument("configuration issue");
    return lOutputs;
}

// The delay line holds a whole piece beyond the latency, since ProcessPiece writes up to kPiece
// frames before it reads the delayed ones.
CVoiceShifter::TChannel::TChannel(CProcData& procData, long lLatency)
    : m_HighPass(procData, 0.0f), m_DryDelay(lLatency + kPiece, lLatency)
{
    m_HighPass.SetType(eBQHighPass);
    m_HighPass.SetFrequency(20.0f);
    m_HighPass.SetInput(0, m_Sound.data());
    m_HighPass.SetOutput(0, m_Sound.data());
}

CVoiceShifter::CVoiceShifter(float fFs, long lInputs, long lKeys, long lOutputs, CBasicFXHost* pHost, long lMaxFrames,
                             CAKF_Analyzer::akfMode eMode)
    : CBasicFX(fFs, CheckedChannels(lInputs + lKeys, lInputs + lKeys), lOutputs, pHost, lMaxFrames),
      m_ProcData(kPiece, fFs, kControlTime), m_Analyzer(m_ProcData, int(lOutputs), eMode),
      m_Cutter(m_ProcData, int(lOutputs), &m_Analyzer), m_Player(m_ProcData, m_Cutter, false)
{
    m_Analyzer.SetOrder(CAKF_PeriodicityAnalyzer::OrderForRate(fFs));
    m_Analyzer.SetOverlap(8);
    m_Analyzer.SetDiscrimination(0.6f);
    m_Analyzer.SetMaxFrequency(1000.0f);
    m_Analyzer.SetMinFrequency(40.0f);
    m_Analyzer.DoIdentifyNote(true);
    m_Analyzer.SetDelegate(&m_Cutter);
    m_lLatency = m_Player.GetGrainLatency() - m_Analyzer.GetOptOffset() + 2;

    // The analyser writes one value more when a hop begins
    const size_t uBlocks = size_t(m_ProcData.m_lNumControlBlocks) + 1;
    for (auto* p : { &m_Quantized, &m_Pitches, &m_States, &m_Formants, &m_Shifts })
        p->Allocate(uBlocks);
    m_Analyzer.SetOutput(0, m_Quantized.data());
    m_Analyzer.SetOutput(1, m_Pitches.data());
    m_Analyzer.SetOutput(2, m_States.data());
    m_Player.SetStepBuffer(m_Pitches.data());
    m_Player.SetModulation(1, m_Formants.data());
    m_Player.SetModulation(2, m_Shifts.data());
    m_Player.SetModulation(3, m_States.data());
    m_Player.m_bKeepUnvoiced = false;
    for (long c = 0; c < lOutputs; ++c) {
        m_vChannels.push_back(std::make_unique<TChannel>(m_ProcData, m_lLatency));
        m_Analyzer.SetInput(c, m_vChannels.back()->m_Sound.data());
        // The player overwrites the sound that the analyser reads, so it may run only after the
        // cutter has had the piece.
        m_Player.SetOutput(c, m_vChannels.back()->m_Sound.data());
    }
    m_Formant.SetLength(CGlide::Frames(100.0f, fFs));
    m_Mix.SetLength(CGlide::Frames(100.0f, fFs));
    // m_fTarget and m_fBase have no initialisers; these calls give both their first value, 220 Hz
    // in cycles a sample.
    SetPitch();
    Coefficients(kBasePitch, 0.0f);
}

// Cycles a sample; 0 semitones are A 2
static float PitchOf(float fSemitones, float fFs) { return 220.0f / fFs * std::exp2(fSemitones / 12.0f); }

void CVoiceShifter::SetPitch()
{
    // exp2(0) is exactly 1, which the comparison in SetMix relies on. 7 semitones and 50 cents
    // give 2^(7.5 / 12), about 1.54.
    m_fRatio = std::exp2((m_fSemitones + m_fFine) / 12.0f);
    m_fTarget = PitchOf(m_fSemitones + m_fFine, m_fFs);
    SetMix(m_fMix);
}

// A voice that isn't changed needs no grains: it is played dry
void CVoiceShifter::SetMix(float fShare)
{
    // Keeps the share that was asked for, not the one in use, so that SetPitch and SetShifts can
    // bring it back when the voice is no longer neutral.
    m_fMix = fShare;
    const bool bNeutral =
        !m_bShifts && m_ePitchMode == kTranspose && m_fRatio == 1.0f && m_fFormant == 1.0f && m_fGlideWeight == 1.0f;
    m_Mix.Set(bNeutral ? 0.0f : fShare);
}

long CVoiceShifter::Coefficients(long lIndex, float fValue)
{
    switch (lIndex) {
    case kPitch: m_fSemitones = fValue; break;
    case kFinePitch: m_fFine = 0.01f * fValue; break;
    case kFormant: m_Formant.Set(m_fFormant = std::exp2(fValue / 12.0f)); break;
    case kMix: SetMix(0.01f * fValue); break;
    // Values from 1 to below 3 are cut to a whole mode, so 2.9 is kQuantize; all others, NaN
    // included, are kTranspose.
    case kPitchMode: m_ePitchMode = fValue >= 1.0f && fValue < 3.0f ? EPitchMode(long(fValue)) : kTranspose; break;
    case kBasePitch: m_fBase = PitchOf(fValue, m_fFs); break;
    case kTracking: m_fTracking = 0.01f * fValue; break;
    // Glide takes one step per control block, so the weight is worked out for that rate and not
    // for the sample rate.
    case kGlide: m_fGlideWeight = SmoothingWeight(fValue, m_fFs / float(m_ProcData.m_lControlBlockSize)); break;
    case kGrainSize: m_Analyzer.SetGrainSize(fValue); break;
    case kKeepUnvoiced: m_Player.m_bKeepUnvoiced = fValue > 0.0f; break;
    }
    // Runs for every index, since the formant and the glide also decide whether the voice is
    // neutral.
    SetPitch();
    return 0;
}

void CVoiceShifter::Reset()
{
    m_ProcData.m_lTotalFrames = m_ProcData.m_lTotalBlocks = 0;
    m_Cutter.Reset(); // also resets the analyser
    m_Player.Reset();
    for (auto& pChannel : m_vChannels) {
        pChannel->m_HighPass.Reset();
        pChannel->m_DryDelay.Reset();
    }
    m_fGliding = 0.0f;
    m_lHeard = 0;
    // Makes the next OnProcess jump to the formant and mix set by then, instead of gliding to
    // them.
    m_bFresh = true;
}

// Pieces make the sound independent of the host's blocks: control blocks keep to a grid, and as the analyser cuts its
// grains at the end of a hop, before that piece is played, the last frame of a hop is a piece of its own.
long CVoiceShifter::NextPiece() const
{
    // With a hop of 1000 and control blocks of 16, the pieces are 512, 487 and 1 frames; the next
    // has 8, to complete the control block that frame 1000 splits.
    const auto left = [this](long lLength) { return lLength - long(m_ProcData.m_lTotalFrames % uint64_t(lLength)); };
    const long lHop = left(m_Analyzer.GetHop()), lBlock = left(m_ProcData.m_lControlBlockSize);
    const long lPiece = lBlock < m_ProcData.m_lControlBlockSize ? lBlock : kPiece;
    return lHop > 1 ? std::min(lHop - 1, lPiece) : 1;
}

long CVoiceShifter::OnProcess(TProcessInfo* pInfo)
{
    if (std::exchange(m_bFresh, false)) {
        m_Formant.Jump();
        m_Mix.Jump();
    }
    for (long lDone = 0, n; lDone < pInfo->m_lFrames; lDone += n) {
        n = std::min(NextPiece(), pInfo->m_lFrames - lDone);
        ProcessPiece(*pInfo, lDone, n);
    }
    m_LastNote = TPitchNote::Input(m_Analyzer);
    return pInfo->m_lFrames;
}

void CVoiceShifter::ProcessPiece(TProcessInfo const& info, long lFrom, long lFrames)
{
    m_ProcData.BeginBlock(lFrames, long(m_ProcData.m_lTotalFrames));
    for (size_t c = 0; c < m_vChannels.size(); ++c) {
        TChannel& channel = *m_vChannels[c];
        if (float const* const pIn = info.m_ppInputs[c])
            CopyFinite(pIn + lFrom, channel.m_Sound.data(), lFrames);
        else
            std::fill_n(channel.m_Sound.data(), lFrames, 0.0f);
        channel.m_HighPass.Process();
        // The dry copy is taken after the high-pass and before the player overwrites m_Sound; the
        // delay lines it up with the grains.
        channel.m_DryDelay.Write(channel.m_Sound.data(), lFrames);
        channel.m_DryDelay.Read(channel.m_Dry.data(), lFrames);
    }
    m_Cutter.Process();
    MakePitches();
    MakeShifts(m_Shifts.data(), m_ProcData.m_lNumSubBlocks);
    m_Player.Process();
    const TRamp mix = m_Mix.Next(lFrames);
    for (size_t c = 0; c < m_vChannels.size(); ++c)
        mix.Mix(m_vChannels[c]->m_Dry.data(), m_vChannels[c]->m_Sound.data(), info.m_ppOutputs[c] + lFrom, lFrames);
}

// Replaces the measured pitch, which is one for the whole piece, by the pitch that is played
void CVoiceShifter::MakePitches()
{
    const float fMeasured = m_Pitches[0];
    const bool bPitch = m_States[0] != 0.0f;
    float fPitch = fMeasured * m_fRatio;
    // With tracking at 0 a robot holds m_fTarget even when no pitch is measured. Otherwise
    // tracking scales the interval from the base: with base 220 Hz, target 110 Hz and 330 Hz sung,
    // 100 % plays 165 Hz and 50 % about 135 Hz. A measurement that isn't above 0 passes through,
    // as the power needs a positive ratio.
    if (m_ePitchMode == kQuantize)
        fPitch = m_Quantized[0];
    else if (m_ePitchMode == kRobotize)
        fPitch = m_fTracking == 0.0f || !(fMeasured > 0.0f) ? (m_fTracking == 0.0f ? m_fTarget : fMeasured)
                                                            : m_fTarget * std::pow(fMeasured / m_fBase, m_fTracking);
    fPitch = std::min(fPitch, 0.25f);

    const long lBlock = m_ProcData.m_lControlBlockSize;
    const TRamp formant = m_Formant.Next(m_ProcData.m_lFrames);
    // m_lTotalFrames already counts this piece, so its start is found by subtraction. A piece that
    // starts inside a control block keeps the values that block began with.
    const bool bBegun = (m_ProcData.m_lTotalFrames - uint64_t(m_ProcData.m_lFrames)) % uint64_t(lBlock) != 0;
    for (long j = 0; j < m_ProcData.m_lNumSubBlocks; ++j) {
        if (j > 0 || !bBegun) {
            m_fPlayedFormant = formant.At(j * lBlock);
            m_fPlayedPitch = Glide(fPitch, bPitch);
        }
        m_Formants[j] = m_fPlayedFormant;
        m_Pitches[j] = m_fPlayedPitch;
    }
}

float CVoiceShifter::Glide(float fPitch, bool bPitch)
{
    if (m_fGlideWeight == 1.0f)
        return fPitch;
    if (bPitch) { // without a pitch the last one is held for the next note
        // In a frame that isn't full yet, the analyser may hear the vowel instead of the voice: no glide begins there
        const bool bSure = m_lHeard >= m_Analyzer.FrameLength();
        m_lHeard += bSure ? 0 : m_ProcData.m_lControlBlockSize;
        // Goes a share of the way: weight 0.1 moves 0.004 towards 0.005 by 0.0001, to 0.0041. With
        // no held pitch, or before the frame is full, the new pitch is taken at once.
        m_fGliding = bSure && m_fGliding > 0.0f && fPitch > 0.0f ? m_fGliding + m_fGlideWeight * (fPitch - m_fGliding)
                                                                 : std::max(fPitch, 0.0f);
    }
    return m_fGliding;
}
}
