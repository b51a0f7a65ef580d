/*
 * Plays sound through a simulated bucket brigade with filters, saturation and a compander around
 * it. In each piece RunPiece reads the echo from the line, saturates, filters and expands it, then
 * mixes it with the driven input and sends that through low cut, compressor and anti-alias filter
 * back into the line. Reading comes before writing, so the feedback uses the echo of the same
 * frames. Set stores targets for glides and filters, which OnProcess then approaches, except in
 * the first block after Reset, which starts right at them. The filters work in place on the
 * channels' m_aFed and m_aWet.
 */
#include "effects/delay/BBDDelay.h"
#include "dsp/FastMath.h"
#include "dsp/Units.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// The transistors don't work around zero, hence the bias. kBiased, their answer to silence, is subtracted again, but
// the expander detects it.
static constexpr float kBias = 0.03f, kBiased = 0.029990973f;
// The level at which the compander has a gain of 1, and the compressor's lowest
static constexpr float kAtRest = 2.0f / float(M_PI), kLeast = 0.05f;
static constexpr float kGlideMs = 20.0f, kLevelGlideMs = 300.0f;

// About tanh(v)
static float Saturate(float v)
{
    // tanh(v) equals e / (e + 2) with e = exp(2v) - 1, here a polynomial of degree 5. The limit of
    // 64 keeps e finite: a huge v would overflow it, and infinity divided by infinity is not a
    // number. At 64 the result is all but 1.
    const float z = std::min(2.0f * std::abs(v), 64.0f);
    const float e = z * (1.0f + z * (0.5f + z * (0.1666667f + z * (0.04166667f + z * 0.0083f))));
    return std::copysign(e / (e + 2.0f), v);
}

// Compensates for the level that the drive adds
static float LevelFor(float fDrive)
{
    // Measures how far a swing of 0.05 around the bias gets through the saturation. At 0 dB f is
    // about 0.0998, so the level stays near 1; at 20 dB f is about 0.92 and the level about 0.26.
    // The exponent below 1 takes back only part of the gain. A drive of 0 would divide by 0.
    const float f = std::abs(Saturate(kBias + 0.05f * fDrive) - Saturate(kBias - 0.05f * fDrive));
    return f > 0.0f ? std::pow(0.1f / f, 0.6f) : 1.0f;
}

CBBDDelay::TChannel::TChannel(CProcData& procData, float fFs)
    : m_Lfo(procData, false), m_Position(CGlide::Frames(kGlideMs, fFs)),
      m_LevelDelay(long(2.0f * fFs), CGlide::Frames(kGlideMs, fFs))
{
    m_Lfo.SetOutput(0, m_aSway);
}

CBBDDelay::CBBDDelay(float fFs, long lInputs, long lOutputs)
    : CBasicFX(fFs, lInputs, lOutputs, nullptr, 0), m_ProcData(kPiece, fFs, 1L),
      m_LowCut(int(lOutputs), 1, m_ProcData, true, false), m_AntiAlias(int(lOutputs), 5, m_ProcData, true, false),
      m_Reconstruction(int(lOutputs), 4, m_ProcData, true, false)
{
    // The filters are given pointers into the channels, so each channel has its own allocation and
    // stays in place when the vector grows.
    for (long c = 0; c < lOutputs; ++c) {
        TChannel& channel = *m_vChannels.emplace_back(std::make_unique<TChannel>(m_ProcData, fFs));
        for (CBiquadChain* p : { &m_LowCut, &m_AntiAlias }) {
            p->SetInput(c, channel.m_aFed);
            p->SetOutput(c, channel.m_aFed);
        }
        m_Reconstruction.SetInput(c, channel.m_aWet);
        m_Reconstruction.SetOutput(c, channel.m_aWet);
    }
    static constexpr float kSections[] = { 1.9616f, 1.6629f, 1.1111f, 1.3902f };
    for (CBiquadChain* p : { &m_AntiAlias, &m_Reconstruction })
        for (int i = 0; i < 4; ++i) {
            p->SetType(-1, i, eBQLowPass, false);
            p->SetAiBi(-1, i, kSections[i], 1.0f, false);
        }
    // The biased saturation is asymmetrical and makes an offset from loud sound. This section
    // keeps it from going round with the feedback.
    m_AntiAlias.SetType(-1, 4, eBQHighPass, false);
    m_AntiAlias.SetFrequency(-1, 4, 40.0f, true);
    for (CBiquadChain* p : { &m_LowCut, &m_AntiAlias, &m_Reconstruction })
        for (int i = 0; i < p->NumBands(); ++i)
            p->SetGlideTime(-1, i, kGlideMs);
    for (CGlide* p : { &m_Dry, &m_Wet, &m_Feedback, &m_Depth })
        p->SetLength(CGlide::Frames(kGlideMs, fFs));
    for (CGlide* p : { &m_Drive, &m_Level })
        p->SetLength(CGlide::Frames(kLevelGlideMs, fFs));
    // Set reaches into the channels and filters, so it has to come after they are made.
    Set({});
    Reset();
}

void CBBDDelay::Set(const TSettings& s)
{
    m_Set = s;
    // Keeps the cutoffs below half the sample rate: at 44100 Hz the highest is 19845 Hz, less than
    // the 20000 Hz that can be asked for.
    const float fDrive = GainFromDb(s.m_fDrive), fHighest = 0.45f * m_fFs;
    m_Dry.Set(0.01f * s.m_fDry);
    m_Wet.Set(0.01f * s.m_fWet);
    m_Feedback.Set(0.01f * s.m_fFeedback);
    m_Drive.Set(fDrive);
    m_Level.Set(s.m_bLevelled ? LevelFor(fDrive) : 1.0f);
    // Half of the swing, on the scale of PositionOf. It must not pass 0.5, or the limits of the
    // clamp in RunClock would change places.
    m_Depth.Set(std::clamp(0.005f * s.m_fDepth, 0.0f, 0.49f));
    for (CBiquadChain* p : { &m_AntiAlias, &m_Reconstruction })
        for (int i = 0; i < 4; ++i)
            p->SetFrequency(-1, i, std::min(s.m_fHighCut, fHighest), true);
    m_LowCut.SetType(-1, 0, s.m_bHighPass ? eBQHighPass : eBQLowShelf2, false);
    m_LowCut.SetGaindB(-1, 0, s.m_bHighPass ? 0.0f : -15.0f, false);
    if (s.m_bHighPass)
        m_LowCut.SetAiBi(-1, 0, 1.4142135f, 0.99969798f, false); // Q 0.707
    else
        m_LowCut.SetQ(-1, 0, 1.3f, -3.0f, false);
    m_LowCut.SetFrequency(-1, 0, std::min(s.m_fLowCut, fHighest), true);
    // Resistance times capacity: 0.82 microfarads give 0.0082 s, which at 44100 Hz is a weight of
    // about 0.0028 per frame.
    const float fSeconds = s.m_fCapacity * 1e-6f * 10000.0f;
    m_fFollow = 1.0f / (fSeconds * m_fFs + 1.0f);
    for (long c = 0; c < m_lNumOutputs; ++c) {
        TChannel& channel = *m_vChannels[c];
        // Two stages make one bucket, so 8192 stages are 4096 buckets. Set comes with changes of
        // other settings too, which must leave the chain alone.
        if (const long lBuckets = std::clamp(s.m_lStages, 2L, 2 * CBBDDelayLine::kMaxBuckets) / 2;
            lBuckets != channel.m_Line.Buckets())
            channel.m_Line.SetBuckets(lBuckets);
        channel.m_Lfo.SetWave(s.m_eWave);
        channel.m_Lfo.SetRate(s.m_fRate);
    }
}

static void TurnTo(CPolyLfo& lfo, float fPhase)
{
    // Phases count in turns, so whole turns between them don't matter: 0.98 and 0.02 are 0.04
    // apart. Tiny differences are left, so that rounding doesn't set the phase again and again.
    const float f = fPhase - lfo.GetPhase();
    if (std::abs(f - std::round(f)) > 0.001f)
        lfo.SetPhase(fPhase);
}

void CBBDDelay::FollowSong(float fHertz, float fPhase)
{
    for (auto& pChannel : m_vChannels)
        pChannel->m_Lfo.SetRate(fHertz);
    // Only the first LFO follows the song; RunPiece turns the second one after it.
    TurnTo(m_vChannels[0]->m_Lfo, fPhase);
}

void CBBDDelay::Reset()
{
    for (CBiquadChain* p : { &m_LowCut, &m_AntiAlias, &m_Reconstruction })
        p->Reset();
    // Different seeds, so that the channels don't share the same noise.
    uint32_t uSeed = 1;
    for (auto& pChannel : m_vChannels) {
        pChannel->m_Line.Reset();
        pChannel->m_Lfo.Reset();
        pChannel->m_LevelDelay.Reset();
        // With both values at kAtRest the first frame passes with a gain of 1.
        pChannel->m_Compressor = { kAtRest, kAtRest };
        pChannel->m_fExpander = kAtRest;
        pChannel->m_Noise.m_uState = uSeed;
        uSeed += 0x9E3779B9u;
    }
    m_bFresh = true;
}

float CBBDDelay::TimeOf(long lChannel) const
{
    // A quarter note is 60000 ms at 1 beat a minute and thus 500 ms at 120. Since the tempo enters
    // here and not in Set, a new tempo moves the echo without new settings.
    return std::clamp(m_Set.m_afTime[lChannel] / (m_Set.m_bSynced ? m_fBPM : 1.0f), kShortest, kLongest);
}

float CBBDDelay::PositionOf(long lChannel) const
{
    // 15 ms is 0, 1000 ms is 1 and 35 ms about 0.2. Equal steps change the time by equal ratios.
    return std::log(TimeOf(lChannel) / kShortest) / std::log(kLongest / kShortest);
}

// Runs in pieces in which the line can't tick more often than it has buckets
long CBBDDelay::OnProcess(TProcessInfo* pInfo)
{
    if (m_bFresh) {
        for (CGlide* p : { &m_Dry, &m_Wet, &m_Feedback, &m_Drive, &m_Level, &m_Depth })
            p->Jump();
        for (long c = 0; c < m_lNumOutputs; ++c)
            m_vChannels[c]->m_Position.JumpTo(PositionOf(c));
        // Stays fixed until the next reset, because m_LevelDelay holds differences from it.
        m_fFirstLevel = m_Level.Value();
    }
    m_bFresh = false;
    // If the left echo comes after 35 ms and the right after 50, a setting of 35 ms gives the
    // right channel 50.
    for (long c = 0; c < m_lNumOutputs; ++c)
        m_vChannels[c]->m_LevelDelay.SetDelay(long(0.001f * (m_Set.m_fLevelDelay + TimeOf(c) - TimeOf(0)) * m_fFs));
    // 90 % of the time in which the fastest clock empties the chain: 297 of 330 frames at 22050
    // Hz. From about 38 kHz on kPiece is the limit. At least 1, or the loop would stand still.
    const long lPiece = std::clamp(long(0.0009f * kShortest * m_fFs), 1L, kPiece);
    for (long lDone = 0, n; lDone < pInfo->m_lFrames; lDone += n) {
        n = std::min(pInfo->m_lFrames - lDone, lPiece);
        RunPiece(*pInfo, lDone, n);
    }
    return pInfo->m_lFrames;
}

void CBBDDelay::RunClock(TChannel& channel, const TRamp& position, const TRamp& depth, float* pSteps,
                         long lFrames) const
{
    // Ticks per frame at the shortest time. 4096 buckets at 44100 Hz give about 6.2, and about
    // 0.093 at position 1. As the rate grows with the number of buckets, that number doesn't
    // change the delay time.
    const float fFastest = float(channel.m_Line.Buckets()) / (0.001f * kShortest * m_fFs);
    const float fOctaves = std::log2(kShortest / kLongest);
    if (depth.Is(0.0f) && !position.Moves()) {
        std::fill_n(pSteps, lFrames, fFastest * std::exp2(fOctaves * position.m_fTo));
        return;
    }
    for (long i = 0; i < lFrames; ++i) { // near the ends of the range the middle leaves room for the whole swing
        const float fDepth = depth.At(i), fMiddle = std::clamp(position.At(i), fDepth, 1.0f - fDepth);
        // At depth 0 the LFO isn't run and m_aSway holds old values, which must not be used.
        const float fSway = depth.Is(0.0f) ? 0.0f : fDepth * channel.m_aSway[i];
        pSteps[i] = fFastest * ExactExp2(fOctaves * std::clamp(fMiddle + fSway, 0.0f, 1.0f));
    }
}

// Both channels together, so that neither waits for the other
void CBBDDelay::Compress(long lFrames)
{
    // With one output both names mean the same channel. That works because both results are
    // computed before either is stored; otherwise the sound would be compressed twice.
    TChannel &first = *m_vChannels.front(), &second = *m_vChannels.back();
    const auto step = [fFollow = m_fFollow](float f, TCompressor& state) {
        // The detector follows the compressor's own output, so a steady level comes out as the
        // root of its product with kAtRest: 0.1 becomes about 0.25, and Expand makes it 0.1 again.
        // kLeast limits the gain to about 12.7, also in silence.
        state.m_fDetected += fFollow * (std::abs(state.m_fOutput) - state.m_fDetected);
        state.m_fDetected = std::max(state.m_fDetected, kLeast);
        return state.m_fOutput = f * kAtRest / state.m_fDetected;
    };
    TCompressor state1 = first.m_Compressor, state2 = second.m_Compressor;
    for (long i = 0; i < lFrames; ++i) {
        const float f1 = step(first.m_aFed[i], state1), f2 = step(second.m_aFed[i], state2);
        first.m_aFed[i] = f1;
        second.m_aFed[i] = f2;
    }
    first.m_Compressor = state1;
    second.m_Compressor = state2;
}

void CBBDDelay::Expand(long lFrames)
{
    TChannel &first = *m_vChannels.front(), &second = *m_vChannels.back();
    float fDetected1 = first.m_fExpander, fDetected2 = second.m_fExpander;
    for (long i = 0; i < lFrames; ++i) {
        const float f1 = first.m_aWet[i], f2 = second.m_aWet[i];
        // In silence the detector settles at the bias, for a gain of about 0.047, which pushes the
        // line's noise down by some 26 dB. As in Compress, both samples are read before one is
        // written, for the case of a single channel.
        fDetected1 += m_fFollow * (std::abs(f1 + kBiased) - fDetected1);
        fDetected2 += m_fFollow * (std::abs(f2 + kBiased) - fDetected2);
        first.m_aWet[i] = f1 * fDetected1 / kAtRest;
        second.m_aWet[i] = f2 * fDetected2 / kAtRest;
    }
    first.m_fExpander = fDetected1;
    second.m_fExpander = fDetected2;
}

void CBBDDelay::RunPiece(TProcessInfo& info, long lFrom, long lFrames)
{
    alignas(64) float aIn[2][kPiece], aSteps[kPiece], aLevel[kPiece];
    m_ProcData.BeginBlock(lFrames);
    // A copy, because the dry sound is needed after outputs have been written, and these may share
    // memory with the inputs. There is room for two inputs.
    for (long c = 0; c < m_lNumInputs; ++c)
        std::copy_n(info.m_ppInputs[c] + lFrom, lFrames, aIn[c]);

    const TRamp depth = m_Depth.Next(lFrames);
    // Done before either LFO runs, so that both phases belong to the same moment. 90 degrees are
    // 0.25 turns.
    if (m_lNumOutputs > 1)
        TurnTo(m_vChannels[1]->m_Lfo, m_vChannels[0]->m_Lfo.GetPhase() + m_Set.m_fPhase / 360.0f);
    for (long c = 0; c < m_lNumOutputs; ++c) {
        TChannel& channel = *m_vChannels[c];
        if (!depth.Is(0.0f))
            channel.m_Lfo.Process();
        RunClock(channel, channel.m_Position.To(PositionOf(c), lFrames), depth, aSteps, lFrames);
        channel.m_Line.Read(aSteps, channel.m_aWet, lFrames);
        for (long i = 0; i < lFrames; ++i)
            channel.m_aWet[i] = Saturate(channel.m_aWet[i] + kBias) - kBiased;
    }
    m_Reconstruction.Process();
    if (m_Set.m_bCompander)
        Expand(lFrames);

    // Next moves a glide on, so it is called once per piece and both channels share the ramp.
    const TRamp drive = m_Drive.Next(lFrames), feedback = m_Feedback.Next(lFrames);
    for (long c = 0; c < m_lNumOutputs; ++c) {
        TChannel& channel = *m_vChannels[c];
        // With a single input both channels take input 0.
        drive.Scale(aIn[std::min(c, m_lNumInputs - 1)], channel.m_aFed, lFrames);
        feedback.Add(channel.m_aWet, channel.m_aFed, lFrames);
        for (long i = 0; i < lFrames; ++i)
            channel.m_aFed[i] = BoundedSample(channel.m_aFed[i], 64.0f);
    }
    m_LowCut.Process();
    if (m_Set.m_bCompander)
        Compress(lFrames);
    // Comes after the compressor, so that it also removes what the changing gain adds above the
    // cutoff, before the clock samples the sound.
    m_AntiAlias.Process();

    const TRamp dry = m_Dry.Next(lFrames), wet = m_Wet.Next(lFrames), level = m_Level.Next(lFrames);
    const float fNoise = GainFromDb(m_Set.m_fNoise);
    for (long c = 0; c < m_lNumOutputs; ++c) {
        TChannel& channel = *m_vChannels[c];
        // The noise joins behind the compressor, so only the expander acts on it.
        for (long i = 0; i < lFrames; ++i)
            channel.m_aFed[i] += fNoise * channel.m_Noise();
        channel.m_Line.Write(channel.m_aFed, lFrames);

        level.Write(aLevel, lFrames); // is delayed like the sound that it belongs to
        // As a difference, the zeros of an empty delay mean the first level and not silence.
        for (long i = 0; i < lFrames; ++i)
            aLevel[i] -= m_fFirstLevel;
        channel.m_LevelDelay.Write(aLevel, lFrames);
        channel.m_LevelDelay.ReadWritten(aLevel, lFrames);
        // The feedback was taken before this, so the compensation doesn't add up from echo to
        // echo.
        for (long i = 0; i < lFrames; ++i)
            channel.m_aWet[i] *= m_fFirstLevel + aLevel[i];
        float* const pOut = info.m_ppOutputs[c] + lFrom;
        dry.Scale(aIn[std::min(c, m_lNumInputs - 1)], pOut, lFrames);
        wet.Add(channel.m_aWet, pOut, lFrames);
    }
}
}
