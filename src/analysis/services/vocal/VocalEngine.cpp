/*
 * Captures a voice, works out on the main thread how to process it, and applies that to the sound.
 * OnProcess fills the capture; Analyze sends its loudest part through the same processors that
 * later run live and writes the gains, thresholds and spectrum on m_aTape. TakeTape turns the tape
 * into settings, both after an analysis and when RestoreTape brings back an older one. An analysis
 * holds m_Mutex, which the audio thread only tries to get, passing the sound through if it fails.
 * Requests to the audio thread are flags that TakeMarks carries out at the start of a block.
 */
#include "analysis/services/vocal/VocalEngine.h"
#include "dsp/RandomSequence.h"
#include "dsp/Units.h"
#include "effects/metering/LoudnessMeter.h"
#include "framework/BundleTools.h"
#include "platform/AudioFileIO.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <span>

inline namespace vxdsp {

// 0.01 is -40 dB below full scale.
static constexpr float kLeastLevel = 0.01f;                 // peak at which a capture begins
static constexpr float kLongest = 120.0f, kShortest = 5.0f; // seconds of a capture
static constexpr float kLoudness = -23.0f;                  // LUFS before each compressor
// Fixed thresholds work for loud and quiet voices alike because the sound is first brought to
// kLoudness: they lie 0.5 and 1.5 below it.
static constexpr float kThreshold1 = -23.5f, kThreshold2 = -24.5f, kMix2 = 54.0f;
static constexpr float kTiltLow = 90.0f, kTiltHigh = 6500.0f; // Hz

using M = CMatchEQFX;
using C = CCompressor;
using P = CCompressorBase;

namespace {
// One parameter and its setting. The tables are sent to the processors from top to bottom.
struct TValue
{
    long m_lParam;
    float m_fValue;
};
} // namespace
// clang-format off
static constexpr TValue kMatchEQ[] = {
    { M::kAnalyzer, 0.0f },     { M::kLink, 0.8f },          { M::kSmoothing, 6.0f },       { M::kAmount, 50.0f },
    { M::kPhase, M::kLinear },  { M::kSelectedChannel, -1 }, { M::kLimitBoost, 1.0f },      { M::kBoostMax, 3.0f },
    { M::kLimitCut, 1.0f },     { M::kCutMax, 4.0f },        { M::kFadeExtremes, 1.0f },    { M::kEaseInLow, 30.0f },
    { M::kEaseInHigh, 50.0f },  { M::kEaseOutLow, 7500.0f }, { M::kEaseOutHigh, 15000.0f },
};
static constexpr TValue kFirstCompressor[] = {
    { P::kThresholdDb, kThreshold1 }, { P::kRatio, 1.5f },        { P::kRatioPosition, 0.1176f }, { P::kAttackMs, 20.0f },
    { P::kReleaseMs, 220.0f },        { P::kReleaseFactor, 0.5f }, { P::kMakeUpDb, -1.0f },       { P::kKnee, 0.7f },
    { P::kDetector, 1.0f },           { P::kAutoGainPointDb, -12.0f },
};
static constexpr TValue kSecondCompressor[] = {
    { P::kThresholdDb, kThreshold2 }, { P::kRatio, 2.1f },        { P::kRatioPosition, 0.2118f }, { P::kAttackMs, 15.0f },
    { P::kReleaseMs, 51.0f },         { P::kReleaseFactor, 0.5f }, { P::kMakeUpDb, 0.0f },        { P::kKnee, 0.7f },
    { P::kDetector, 1.0f },           { P::kAutoGainPointDb, 1.0f }, { C::kMixPercent, kMix2 },
    { C::kFilterType, eBQHighPass },  { C::kFilterFrequency, 110.0f }, { C::kFilterState, C::kFilterOn },
};
static constexpr TValue kThirdCompressor[] = {
    { P::kThresholdDb, -30.5f },      { P::kRatio, 1.5f },        { P::kRatioPosition, 0.1176f }, { P::kAttackMs, 10.0f },
    { P::kReleaseMs, 48.0f },         { P::kReleaseFactor, 1.0f }, { P::kMakeUpDb, -1.0f },       { P::kKnee, 0.7f },
    { P::kDetector, 1.0f },           { P::kAutoGainPointDb, -12.0f },
};
// clang-format on

static void SetUp(CCompressor& compressor, CCompressor::eCompType eType, std::span<TValue const> values)
{
    // The type comes before the values, so that the table has the last word.
    compressor.SetType(-1, eType);
    compressor.SetLinkMode(-1, CCompressor::kLinkMaximum);
    if (compressor.GetNumOutputs() == 2)
        compressor.SetLink(0, 1, true);
    for (TValue const& value : values)
        compressor.Coefficients(-1, value.m_lParam, value.m_fValue);
}

// The host's blocks are limited to kMaxFrames, the size of the work buffers. The graph has at
// least 2 points, as DrawTiltCurve divides by their number less one.
CZaziVedFX::CZaziVedFX(float fFs, long lChannels, long lMaxFrames, int, int iPoints)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, std::clamp(lMaxFrames, 1L, kMaxFrames)),
      m_ProcData(kMaxFrames, fFs, 16L), m_LowCut(int(lChannels), 4, m_ProcData, false, false),
      m_Tilt(int(lChannels), 2, m_ProcData, true, false), m_MatchEQ(fFs, lChannels, nullptr),
      m_Compressor1(fFs, 0, lChannels, nullptr, kMaxFrames, false),
      m_Compressor2(fFs, 0, lChannels, nullptr, kMaxFrames, false), m_vGraph(size_t(std::max(iPoints, 2))),
      m_lLeastCapture(long(kShortest * fFs)), m_Applied(CGlide::Frames(20.0f, fFs))
{
    for (TShared<bool>& bStage : m_abStages)
        bStage = true;
    for (long c = 0; c < lChannels; ++c) {
        // Reserved here for the full 120 seconds, so that the audio thread needn't allocate:
        // 5,760,000 floats a channel at 48 kHz.
        m_vCapture.emplace_back(size_t(kLongest * fFs));
        m_aWork[c].Allocate(kMaxFrames);
    }
    // Two high passes in a row at 32 Hz make the low cut, and the tilt is a low shelf with a high
    // shelf.
    for (int s = 0; s < 2; ++s) {
        m_LowCut.SetType(-1, s, eBQHighPass, false);
        m_LowCut.SetFrequency(-1, s, 32.0f, false);
        // The Q follows from the square root of the second coefficient divided by the first:
        // 0.98865 / 1.41236 = 0.7.
        m_LowCut.SetAiBi(-1, s, 1.4123572f, 0.9774289f, true); // Q 0.7
        m_LowCut.SetActive(-1, s + 2, false, true);            // for hosts, which may switch them on
        m_Tilt.SetType(-1, s, s == 0 ? eBQLowShelf1 : eBQHighShelf1, false);
        m_Tilt.SetFrequency(-1, s, s == 0 ? kTiltLow : kTiltHigh, true);
    }

    for (TValue const& value : kMatchEQ)
        m_MatchEQ.Coefficients(value.m_lParam, value.m_fValue);
    SetUp(m_Compressor1, C::eLP, kFirstCompressor);
    SetUp(m_Compressor2, C::eClassA0, kSecondCompressor);
}

CZaziVedFX::~CZaziVedFX() = default;

// Sets a mark only, because the processors may be running on another thread. The next block that
// gets m_Mutex takes it up.
void CZaziVedFX::Reset() { m_bReset = true; }

// Callers hold m_Mutex. The third compressor exists only after RunCompressor has been asked for
// it.
void CZaziVedFX::ResetProcessors()
{
    m_LowCut.Reset();
    m_Tilt.Reset();
    m_MatchEQ.Reset();
    m_Compressor1.Reset();
    m_Compressor2.Reset();
    if (m_pCompressor3)
        m_pCompressor3->Reset();
}

void CZaziVedFX::SetMode(int iMode)
{
    // Numbers outside the range leave the mode as it was.
    if (iMode >= kOriginal && iMode <= kApply)
        m_lMode = iMode;
}

// While blocks are coming in, applying anew lets the old sound fade out before the processors are
// reset. After a pause the reset takes effect at once, without a fade.
void CZaziVedFX::Begin(int iMode)
{
    static constexpr double kStands = 0.2; // seconds without a block, after which there is no sound to fade out
    if (iMode == kCapture)
        m_bNewCapture = true;
    else if (iMode == kApply)
        (SecondsSinceProcess() > kStands ? m_bReset : m_bApplyAnew) = true;
}

void CZaziVedFX::SetMacro(int iMacro, float f)
{
    if (iMacro == kBalance)
        SetTilt(f, kTiltRange);
}

void CZaziVedFX::SetTilt(float fBalance, float fRangeDb)
{
    // Saves calculating the shelves again when the same values are sent repeatedly.
    if (fBalance == m_fBalance && fRangeDb == m_fTiltRange)
        return;
    m_fBalance = fBalance;
    m_fTiltRange = fRangeDb;
    // Up to half the range one shelf is raised; beyond that it stays there and the other is
    // lowered by half of the rest. With a range of 6 dB, a balance of 0.25 raises the high shelf
    // by 1.5 dB, and 1 gives +3 dB high and -1.5 dB low. Negative values swap the shelves.
    const float fDb = std::abs(fBalance) * fRangeDb, fMost = 0.5f * fRangeDb;
    const float fBoost = std::min(fDb, fMost), fCut = -0.5f * std::max(fDb - fMost, 0.0f);
    m_Tilt.SetGaindB(-1, 0, fBalance < 0.0f ? fBoost : fCut, true);
    m_Tilt.SetGaindB(-1, 1, fBalance < 0.0f ? fCut : fBoost, true);
}

long CZaziVedFX::OnProcess(TProcessInfo* pInfo)
{
    // The audio thread must not wait for an analysis, which can take far longer than a block.
    const std::unique_lock<std::mutex> lock(m_Mutex, std::try_to_lock);
    const long lMode = m_lMode;
    if (!lock.owns_lock()) { // the main thread is using the processors
        Bypass(pInfo, m_lNumOutputs);
        // From 0 the effect fades in again once the lock is free, and TakeMarks can carry out a
        // new start in the next block without fading out first.
        m_Applied.JumpTo(0.0f);
        return pInfo->m_lFrames;
    }
    const bool bApplied = lMode == kApply && m_bAnalysed;
    // Must precede the ramp below, since a reset moves m_Applied and a new start sets m_lToFill.
    TakeMarks(bApplied);
    if (lMode == kCapture && m_bPlaying) {
        Capture(pInfo);
        if (HasCapture()) // the analysis was made for an earlier capture
            m_bAnalysed = false;
    }
    // After a new start the processors run unheard until their delay is filled, or the fade would
    // lead into the silence they begin with. With a delay of 1000 frames and blocks of 512, two
    // blocks fill it and the third fades in.
    const bool bFills = bApplied && m_lToFill > 0;
    // A pending new start also leads to 0, which is what TakeMarks waits for.
    const TRamp applied = m_Applied.To(bApplied && !bFills && !m_bApplyAnew ? 1.0f : 0.0f, pInfo->m_lFrames);
    if (applied.Is(0.0f) && !bFills) {
        Bypass(pInfo, m_lNumOutputs);
        return pInfo->m_lFrames;
    }
    if (bFills)
        m_lToFill -= pInfo->m_lFrames;
    // The processors work in their own buffers because the mix below still needs the unprocessed
    // input.
    float* apWork[2] = { m_aWork[0].data(), m_aWork[1].data() };
    for (long c = 0; c < m_lNumOutputs; ++c)
        std::copy_n(pInfo->m_ppInputs[c], pInfo->m_lFrames, apWork[c]);
    Apply(apWork, pInfo->m_lFrames);
    for (long c = 0; c < m_lNumOutputs; ++c)
        applied.Mix(pInfo->m_ppInputs[c], m_aWork[c].data(), pInfo->m_ppOutputs[c], pInfo->m_lFrames);
    return pInfo->m_lFrames;
}

void CZaziVedFX::TakeMarks(bool bApplied)
{
    if (m_bNewCapture) {
        m_lCaptured = 0;
        m_bNewCapture = false;
    }
    if (m_Applied.Value() == 0.0f && m_bApplyAnew.Take()) { // otherwise the old sound fades out first
        ResetProcessors();
        m_lToFill = GetDelay();
    }
    // Comes last because it overrides the steps above: no fade, no filling, and a new start that
    // was still waiting is dropped.
    if (m_bReset.Take()) {
        ResetProcessors();
        m_bApplyAnew = false;
        m_Applied.JumpTo(bApplied ? 1.0f : 0.0f);
        m_lToFill = 0;
    }
}

void CZaziVedFX::Capture(TProcessInfo* pInfo)
{
    // A full capture leaves no room, and further blocks are ignored.
    const long lCaptured = m_lCaptured, lRoom = long(m_vCapture[0].size()) - lCaptured,
               lFrames = std::min<long>(pInfo->m_lFrames, lRoom);
    float const* const pFirst = pInfo->m_ppInputs[0];
    // Waits for the first channel to reach kLeastLevel. The block in which that happens is kept
    // whole, and after it quiet blocks are kept as well, so pauses in the voice survive.
    if (lFrames < 1 || (lCaptured == 0 && (!pFirst || Vec::MaxMagnitude(pFirst, (unsigned long)lFrames) < kLeastLevel)))
        return;
    for (size_t c = 0; c < m_vCapture.size(); ++c) {
        float* const pTo = m_vCapture[c].data() + lCaptured;
        if (float const* const p = pInfo->m_ppInputs[c])
            std::copy_n(p, lFrames, pTo);
        else
            std::fill_n(pTo, lFrames, 0.0f);
    }
    // Raised after the copying, so that the count covers only frames that are already there.
    m_lCaptured = lCaptured + lFrames;
}

void CZaziVedFX::RunFilter(CBiquadChain& filter, float** ppSound, long lFrames)
{
    for (long c = 0; c < m_lNumOutputs; ++c) {
        filter.SetInput(c, ppSound[c]);
        filter.SetOutput(c, ppSound[c]);
    }
    m_ProcData.BeginBlock(lFrames);
    filter.Process();
}

// Works in place, in the order of AnalyzeStages: a different order would make the gains on the
// tape wrong for the compressors they precede. The tilt is no part of the analysis, so a new
// balance doesn't call for another one.
void CZaziVedFX::Apply(float** ppSound, long lFrames)
{
    TProcessInfo sound(0, lFrames, ppSound, ppSound);
    const auto scale = [&](float fGain) {
        for (long c = 0; c < m_lNumOutputs; ++c)
            Vec::Scale(ppSound[c], fGain, ppSound[c], Vec::TLen(lFrames));
    };
    if (m_abHeardStages[kLowCut])
        RunFilter(m_LowCut, ppSound, lFrames);
    if (m_abHeardStages[kMatch])
        m_MatchEQ.Process(&sound);
    if (m_abHeardStages[kCompressor1]) {
        scale(m_afGains[0]);
        m_Compressor1.Process(&sound);
    }
    if (m_abHeardStages[kCompressor2]) {
        scale(m_afGains[1]);
        m_Compressor2.Process(&sound);
    }
    RunFilter(m_Tilt, ppSound, lFrames);
    scale(m_fLastGain);
}

// ---- Analysis, on the main thread

CZaziVedFX::TBuffers CZaziVedFX::BuffersOf(TSound& sound)
{
    // Only pointers into the sound, which must outlive them. The second is null for mono.
    return { { sound[0].data(), sound.size() > 1 ? sound[1].data() : nullptr }, sound[0].size() };
}

void CZaziVedFX::RunFilter(CBiquadChain& filter, TBuffers const& sound)
{
    ForPieces(sound, [&](float** ppSound, long lFrames) { RunFilter(filter, ppSound, lFrames); });
}

void CZaziVedFX::RunInPlace(CBasicFX& fx, TBuffers const& sound)
{
    ForPieces(sound, [&](float** ppSound, long lFrames) {
        TProcessInfo info(0, lFrames, ppSound, ppSound);
        fx.Process(&info);
    });
}

// Sends the sound through one compressor and returns the strongest gain reduction of its channels
// as a positive number: readings of -3 and -5 give 5. Without frames it is 0.
float CZaziVedFX::RunCompressor(int iCompressor, TBuffers const& sound)
{
    if (iCompressor == 2 && !m_pCompressor3) {
        m_pCompressor3 = std::make_unique<CCompressor>(m_fFs, 0, m_lNumOutputs, nullptr, kMaxFrames, false);
        SetUp(*m_pCompressor3, C::eSSL, kThirdCompressor);
        m_pCompressor3->Reset();
    }
    C& compressor = iCompressor == 0 ? m_Compressor1 : iCompressor == 1 ? m_Compressor2 : *m_pCompressor3;
    // Sets the analysis values again, as SetInternalPD or a restored tape may have changed them.
    if (iCompressor == 0)
        compressor.Coefficients(-1, P::kThresholdDb, kThreshold1);
    if (iCompressor == 1) {
        compressor.Coefficients(-1, P::kThresholdDb, kThreshold2);
        compressor.Coefficients(-1, C::kMixPercent, kMix2);
    }
    for (long c = 0; c < m_lNumOutputs; ++c)
        compressor.GetGainReduction(c); // starts a new measurement
    RunInPlace(compressor, sound);
    float fReduction = 0.0f;
    for (long c = 0; c < m_lNumOutputs && sound.m_uFrames > 0; ++c)
        fReduction = std::max(fReduction, -compressor.GetGainReduction(c));
    return fReduction;
}

float CZaziVedFX::MeasureLoudness(TBuffers const& sound) const
{
    // A new meter for each call, so that no earlier sound counts towards the integrated loudness
    // and the live processors stay untouched.
    CProcData procData(kMaxFrames, m_fFs, 16L);
    CLoudnessMeter meter(procData, TAudioBusFormat(size_t(m_lNumInputs)));
    ForPieces(sound, [&](float** ppSound, long lFrames) {
        for (long c = 0; c < m_lNumInputs; ++c)
            meter.SetInput(c, ppSound[c]);
        procData.BeginBlock(lFrames);
        meter.Process();
    });
    return meter.GetIntegrated();
}

float CZaziVedFX::GainTo(float fTarget, float fLoudness)
{
    // A voice at -31 LUFS needs +8 dB to reach -23.
    return fLoudness > kNoLoudness ? fTarget - fLoudness : 0.0f; // silence stays what it is
}

CZaziVedFX::TSound CZaziVedFX::CopyCapture(size_t uFrom, size_t uFrames) const
{
    // The caller must keep uFrom + uFrames within the captured frames; it isn't checked here.
    TSound sound;
    for (auto& capture : m_vCapture)
        sound.emplace_back(capture.begin() + uFrom, capture.begin() + uFrom + uFrames);
    return sound;
}

// Returns where the loudest stretch of uFrames begins. If 0 or more than the capture is asked for,
// it is the whole capture, and uFrames is changed to its length, which the caller must use from
// then on.
size_t CZaziVedFX::FindLoudest(size_t& uFrames) const
{
    const size_t uCaptured = size_t(Captured());
    size_t uBest = 0;
    if (uFrames == 0 || uFrames >= uCaptured) {
        uFrames = uCaptured;
        return uBest;
    }
    float fLoudest = -1000.0f;
    // Moves on by one second at a time: for 10 seconds out of 12 it tries the starts 0, 1 and 2.
    // Of equally loud stretches the first wins.
    for (size_t u = 0; u + uFrames <= uCaptured; u += size_t(m_fFs)) {
        TSound sound = CopyCapture(u, uFrames);
        if (const float f = MeasureLoudness(BuffersOf(sound)); f > fLoudest) {
            fLoudest = f;
            uBest = u;
        }
    }
    return uBest;
}

CZaziVedFX::TSound CZaziVedFX::CopyForAnalysis(size_t uFrom, size_t uFrames) const
{
    TSound sound = CopyCapture(uFrom, uFrames);
    // Fades of 10 ms, about 480 frames at 48 kHz. The stretch may be cut out in the middle of a
    // word, and a hard edge would add a click to the spectrum and the peak.
    const size_t uFade = std::min(size_t(0.01f * m_fFs), uFrames);
    for (auto& v : sound)
        for (size_t i = 0; i < uFade; ++i) {
            v[i] *= float(i) / float(uFade);
            v[uFrames - 1 - i] *= float(i) / float(uFade);
        }
    return sound;
}

void CZaziVedFX::Learn(CMatchEQFX::ELearn eLearn, TBuffers const& sound)
{
    // Learning runs through a copy, since the processor writes its output over the input and the
    // caller still needs the sound.
    TSound copy;
    for (long c = 0; c < m_lNumInputs; ++c)
        copy.emplace_back(sound.m_apChannels[c], sound.m_apChannels[c] + sound.m_uFrames);
    // Matching is switched off first, so that no correction gets into the spectrum being learnt.
    m_MatchEQ.Coefficients(CMatchEQFX::kMatch, 0.0f);
    m_MatchEQ.Coefficients(CMatchEQFX::kLearn, float(eLearn));
    RunInPlace(m_MatchEQ, BuffersOf(copy));
    m_MatchEQ.Coefficients(CMatchEQFX::kLearn, CMatchEQFX::kLearnNothing);
}

// Both spectra must be known before matching is switched on. The reset then clears what learning
// left in the processor, and the last run changes the sound itself, so that the compressors are
// measured with the corrected voice.
void CZaziVedFX::LearnAndMatch(TBuffers const& sound)
{
    LearnReference();
    Learn(CMatchEQFX::kLearnCurrent, sound);
    m_MatchEQ.Coefficients(CMatchEQFX::kMatch, 1.0f);
    m_MatchEQ.Reset();
    RunInPlace(m_MatchEQ, sound);
}

static std::vector<float> MakeNoise(size_t uFrames, bool bPink)
{
    std::vector<float> v(uFrames);
    // A fixed seed gives the same noise each time, and with it the same reference.
    TRandomSequence random{ 1 };
    float a = 0.0f, b = 0.0f, c = 0.0f;
    for (float& f : v) {
        f = 0.25f * random();
        if (bPink) { // three low passes, within 0.5 dB of -3 dB an octave
            a = 0.99765f * a + 0.0990460f * f;
            b = 0.96300f * b + 0.2965164f * f;
            c = 0.57000f * c + 1.0526913f * f;
            f = 0.25f * (a + b + c + 0.1848f * f);
        }
    }
    return v;
}

void CZaziVedFX::LearnReference()
{
    // Loading and learning take time, so they are skipped while the chosen reference is the one
    // learnt last.
    if (m_lReference == m_lLearntReference)
        return;
    // Noted before loading, so that a file that can't be opened isn't tried again with each
    // analysis.
    m_lLearntReference = m_lReference;
    std::vector<float> vReference;
    // The two noises have the highest numbers and need no file.
    if (m_lReference >= kWhiteNoise) {
        vReference = MakeNoise(size_t(5.0f * m_fFs), m_lReference == kPinkNoise);
    } else {
        CFileRef file = m_UserReference;
        if (m_lReference != kUserFile)
            SetFileRefToDataFileInBundle(file, MatchEQReferenceName(int(m_lReference)), "wav", nullptr);
        CAudioFileIO io(file, 0);
        if (io.IsOpen() && io.GetNumChannels() > 0) {
            std::vector<float> vRead(size_t(io.GetNumFrames() * io.GetNumChannels()));
            vReference.resize(size_t(io.GetNumFrames()));
            if (io.Read(vRead.data(), 0, io.GetNumFrames()) == 0) // only the left channel
                Vec::Copy(vRead.data(), io.GetNumChannels(), vReference.data(), 1, vReference.size());
        }
    }
    // Cleared first, or the previous reference would stay in use when there is no new one.
    m_MatchEQ.ClearSpecData(CMatchEQFX::kReference);
    // The same mono reference serves both channels.
    if (!vReference.empty())
        Learn(CMatchEQFX::kLearnReference, { { vReference.data(), vReference.data() }, vReference.size() });
}

// ---- Settings that hosts know by number

char const* CZaziVedFX::MatchEQReferenceName(int iReference)
{
    // LearnReference uses these as file names in the bundle, so they must match the files and
    // follow the order of the reference numbers. Numbers outside the list give null.
    static constexpr char const* kNames[] = { "20210908_Standard", "20210908_EDM",      "20210908_Vintage",
                                              "20210915_Rock",     "20210518_Standard", "Custom Load" };
    return iReference >= 0 && size_t(iReference) < std::size(kNames) ? kNames[iReference] : nullptr;
}

int CZaziVedFX::SetMatchEQReferenceId(int iReference)
{
    const std::lock_guard lock(m_SettingMutex);
    // Only stores the choice; LearnReference loads it at the next analysis or when a tape is
    // restored.
    m_lReference = std::clamp(long(iReference), long(kStandard), long(kPinkNoise));
    return 1;
}

void CZaziVedFX::SetMatchEQReferenceFile(CFileRef& file)
{
    const std::lock_guard lock(m_SettingMutex);
    if (!file.IsFile())
        return;
    m_UserReference = file;
    // Forgets what was learnt from the previous user file. Otherwise LearnReference would see the
    // same number and keep the old spectrum.
    if (m_lLearntReference == kUserFile)
        m_lLearntReference = -1;
}

void CZaziVedFX::SetMatchEQMode(int iMode)
{
    const std::lock_guard lock(m_SettingMutex);
    // 0 and 1 both stop learning and matching, 2 learns the current sound, and 3 matches. Other
    // numbers change nothing.
    if (iMode < 0 || iMode > 3)
        return;
    m_MatchEQ.Coefficients(M::kLearn, float(iMode == 2 ? M::kLearnCurrent : M::kLearnNothing));
    m_MatchEQ.Coefficients(M::kMatch, iMode == 3 ? 1.0f : 0.0f);
}

void CZaziVedFX::SetMatchEQFadeExtremes()
{
    const std::lock_guard lock(m_SettingMutex);
    float aHz[4];
    m_MatchEQ.FadeExtremesFromCurrent(-50.0f, aHz, 12.0f, 6.0f);
    // Relies on the four ease parameters having consecutive numbers in the order of aHz.
    for (long l = 0; l < 4; ++l)
        m_MatchEQ.Coefficients(M::kEaseInLow + l, aHz[l]);
}

// Translates the numbers into parameters by their place in the lists below: 170 is the second of
// the match EQ, kSmoothing. 187 is 6 places after 181; with 5 parameters for each compressor that
// is the ratio of the second. Reordering a list would change what a host's number means.
void CZaziVedFX::SetInternalPD(int iNumber, float fValue)
{
    enum : int {
        kLowCutOn = 164,
        kLowCutHz,
        kHighCutOn,
        kHighCutHz,
        kMatchEQFirst = 169,
        kCompressorsFirst = 181,
        kEnd = 191
    };
    static constexpr long kMatchEQParams[] = { M::kAmount,     M::kSmoothing,  M::kLink,       M::kFadeExtremes,
                                               M::kEaseInLow,  M::kEaseInHigh, M::kEaseOutLow, M::kEaseOutHigh,
                                               M::kLimitBoost, M::kBoostMax,   M::kLimitCut,   M::kCutMax };
    static constexpr long kCompressorParams[] = { P::kThresholdDb, P::kRatio, P::kAttackMs, P::kReleaseMs,
                                                  C::kMixPercent };
    // The ranges must join without gaps: 169 + 12 = 181 and 181 + 2 * 5 = 191.
    static_assert(kMatchEQFirst + std::size(kMatchEQParams) == kCompressorsFirst);
    static_assert(kCompressorsFirst + 2 * std::size(kCompressorParams) == kEnd);
    // Before the lock, because the called method takes m_SettingMutex itself. None of the branches
    // below handles this number.
    if (iNumber == kReferenceId)
        SetMatchEQReferenceId(int(fValue));
    const std::lock_guard lock(m_SettingMutex);
    if (iNumber >= kLowCutOn && iNumber < kReferenceId) {
        // The low cut uses sections 0 and 1 of the chain, the high cut 2 and 3. Both sections of a
        // pair get the same value.
        const int iFirst = iNumber < kHighCutOn ? 0 : 2;
        for (int s = iFirst; s < iFirst + 2; ++s)
            if (iNumber == kLowCutOn || iNumber == kHighCutOn)
                m_LowCut.SetActive(-1, s, fValue > 0.0f, true);
            else
                m_LowCut.SetFrequency(-1, s, fValue, true);
    } else if (iNumber >= kMatchEQFirst && iNumber < kCompressorsFirst) {
        m_MatchEQ.Coefficients(kMatchEQParams[iNumber - kMatchEQFirst], fValue);
    } else if (iNumber >= kCompressorsFirst && iNumber < kEnd) {
        const size_t u = size_t(iNumber - kCompressorsFirst), uParams = std::size(kCompressorParams);
        (u < uParams ? m_Compressor1 : m_Compressor2).Coefficients(-1, kCompressorParams[u % uParams], fValue);
    }
}

bool CZaziVedFX::Analyze()
{
    // Takes both locks together, which rules out a deadlock over their order. Until they are
    // released, OnProcess passes the sound through.
    const std::scoped_lock lock(m_SettingMutex, m_Mutex);
    if (!HasCapture()) // an analysis that came with settings stays
        return false;
    m_bAnalysed = false;
    ResetProcessors();
    // The range counts in steps of 10 seconds, so 2 means 20; 0 makes FindLoudest take the whole
    // capture.
    auto uFrames = size_t(m_fFs * 10.0f * float(m_lRange));
    const size_t uFrom = FindLoudest(uFrames);
    TSound sound = CopyForAnalysis(uFrom, uFrames);
    AnalyzeStages(BuffersOf(sound));
    return true;
}

// Sends the sound through the stages as they will process the voice, and writes on the tape what each stage needs
void CZaziVedFX::AnalyzeStages(TBuffers const& sound)
{
    // Clears old values, as KeepSpectrum adds to what is there. The stages write one after another
    // without gaps, so places depend on which are on: with both compressors and the normalizer
    // there are six values, but without the first compressor the second one's gain comes first.
    m_aTape.fill(0.0f);
    auto pTape = m_aTape.begin();
    const auto scale = [&](float fDb) {
        for (long c = 0; c < m_lNumInputs; ++c)
            Vec::Scale(sound.m_apChannels[c], GainFromDb(fDb), sound.m_apChannels[c], sound.m_uFrames);
        *pTape++ = fDb;
    };
    if (m_abStages[kLowCut])
        RunFilter(m_LowCut, sound);
    if (m_abStages[kMatch]) {
        LearnAndMatch(sound);
        KeepSpectrum();
    }
    if (m_abStages[kCompressor1]) {
        // Measured here and not at the start, because the stages before it have changed the
        // loudness.
        scale(GainTo(kLoudness, MeasureLoudness(sound)));
        *pTape++ = kThreshold1;
        RunCompressor(0, sound);
    }
    if (m_abStages[kCompressor2]) {
        scale(GainTo(kLoudness, MeasureLoudness(sound)));
        *pTape++ = kThreshold2;
        *pTape++ = kMix2;
        RunCompressor(1, sound);
    }
    if (m_abStages[kNormalizer]) {
        float fPeak = 0.0f;
        for (long c = 0; c < m_lNumInputs; ++c)
            fPeak = std::max(fPeak, Vec::MaxMagnitude(sound.m_apChannels[c], sound.m_uFrames));
        // Brings the highest peak to full scale: a peak of 0.5 gives about +6 dB. Near silence the
        // gain stays 0 dB, as the logarithm would run towards infinity.
        scale(fPeak > 1e-10f ? -DbFromGain(fPeak) : 0.0f);
    }
    TakeTape();
}

// The stages must be switched as they were when the tape was written, since they decide how its
// values are read.
void CZaziVedFX::RestoreTape(TTape const& aTape)
{
    const std::scoped_lock lock(m_SettingMutex, m_Mutex);
    m_aTape = aTape;
    RestoreSpectrum();
    TakeTape();
}

void CZaziVedFX::TakeTape()
{
    // The audio thread uses this copy, so that switching a stage has no effect until there is a
    // tape to fit it.
    for (size_t s = 0; s < kNumStages; ++s)
        m_abHeardStages[s] = m_abStages[s];
    // Reads in exactly the order in which AnalyzeStages wrote. A value added there must be read
    // here, too.
    auto pTape = m_aTape.begin();
    if (m_abHeardStages[kCompressor1]) {
        m_afGains[0] = GainFromDb(*pTape++);
        m_Compressor1.Coefficients(-1, CCompressorBase::kThresholdDb, *pTape++);
    }
    if (m_abHeardStages[kCompressor2]) {
        m_afGains[1] = GainFromDb(*pTape++);
        m_Compressor2.Coefficients(-1, CCompressorBase::kThresholdDb, *pTape++);
        m_Compressor2.Coefficients(-1, CCompressor::kMixPercent, *pTape++);
    }
    m_fLastGain = m_abHeardStages[kNormalizer] ? GainFromDb(*pTape) : 1.0f;
    m_bAnalysed = true;
    ResetProcessors();
    // Makes OnProcess fill the processors' delay before the new sound fades in.
    m_bApplyAnew = true;
}

// Position in the tape's spectrum, whose points lie evenly in octaves from 20 Hz to 20 kHz
static float SpectrumPlaceOf(float fHz, size_t uPoints)
{
    // With 31 points, 20 Hz lies at 0, 200 Hz at 10 and 20 kHz at 30. Frequencies outside are
    // moved to the nearer end.
    return std::log10(std::clamp(fHz, 20.0f, 20000.0f) / 20.0f) / 3.0f * float(uPoints - 1);
}

void CZaziVedFX::KeepSpectrum()
{
    const auto pSpectrum = m_MatchEQ.GetSpecData(CMatchEQFX::kCurrent, true);
    if (!pSpectrum)
        return;
    const std::span<float> points(m_aTape.begin() + kSpectrumPlace, m_aTape.end());
    std::vector<float> vCounts(points.size());
    for (long i = 1; i < pSpectrum->m_lPoints; ++i) { // each point is the mean of the bins nearest to it
        // Adding 0.5 rounds to the nearest point: 10.6 becomes 11.
        const size_t u = size_t(SpectrumPlaceOf(pSpectrum->m_vHz[i], points.size()) + 0.5f);
        // Counts each channel separately, so that the mean is taken over the channels as well.
        for (long c = 0; c < pSpectrum->m_lChannels; ++c, ++vCounts[u])
            points[u] += pSpectrum->m_avSpectra[c][i];
    }
    // A point without bins stays 0; the 1 only prevents a division by 0.
    for (size_t u = 0; u < points.size(); ++u)
        points[u] /= std::max(vCounts[u], 1.0f);
}

void CZaziVedFX::RestoreSpectrum()
{
    m_MatchEQ.Coefficients(CMatchEQFX::kMatch, 0.0f); // no correction for another voice
    const std::span<float const> points(m_aTape.begin() + kSpectrumPlace, m_aTape.end());
    if (!m_abStages[kMatch] || points[points.size() / 2] == 0.0f) // older settings have no spectrum
        return;
    LearnReference();
    const auto pReference = m_MatchEQ.GetSpecData(CMatchEQFX::kReference, true);
    if (!pReference)
        return;
    std::vector<float> vCurve;
    // Reads the stored points at the frequencies of the reference, so that both spectra share one
    // axis.
    for (const float fHz : pReference->m_vHz) {
        const float fPlace = SpectrumPlaceOf(fHz, points.size());
        // Stops one short of the last point, so that u + 1 exists. At 20 kHz with 31 points, u is
        // 29 and the fraction 1, which gives the last point exactly.
        const size_t u = std::min(size_t(fPlace), points.size() - 2);
        vCurve.push_back(std::lerp(points[u], points[u + 1], fPlace - float(u)));
    }
    const float* const pCurve = vCurve.data();
    m_MatchEQ.SetSpecData(CMatchEQFX::kCurrent, 1, long(vCurve.size()), pReference->m_vHz.data(), &pCurve);
    m_MatchEQ.UpdateCoeffAndCaches();
    m_MatchEQ.Coefficients(CMatchEQFX::kMatch, 1.0f);
}

bool CZaziVedFX::LoadCapture(CFileRef const& file)
{
    static constexpr long kPiece = 8192;
    CAudioFileIO io(file, 0);
    const long lChannels = io.IsOpen() ? io.GetNumChannels() : 0;
    const std::lock_guard lock(m_Mutex);
    // Emptied before reading, so that a failure leaves neither half a capture nor an analysis of
    // the old one. Dropping the mark keeps the next block from discarding the loaded sound.
    m_lCaptured = 0;
    m_bNewCapture = false;
    m_bAnalysed = false;
    if (lChannels < 1)
        return false;
    // What goes beyond the 120 seconds of the buffers is left out.
    const long lFrames = std::min(io.GetNumFrames(), long(m_vCapture[0].size()));
    std::vector<float> vPiece(size_t(kPiece * lChannels));
    for (long l = 0; l < lFrames; l += kPiece) {
        const size_t uFrames = size_t(std::min(kPiece, lFrames - l));
        if (io.Read(vPiece.data(), l, long(uFrames)) != 0)
            return false;
        // A mono effect takes the mean of a file's first two channels. In the other direction, a
        // mono file fills both channels of a stereo effect.
        const bool bMix = m_vCapture.size() == 1 && lChannels > 1;
        for (size_t c = 0; c < m_vCapture.size(); ++c) {
            float* const pTo = &m_vCapture[c][l];
            Vec::Copy(&vPiece[std::min(c, size_t(lChannels - 1))], lChannels, pTo, 1, uFrames);
            for (size_t i = 0; bMix && i < uFrames; ++i)
                pTo[i] = 0.5f * (pTo[i] + vPiece[i * size_t(lChannels) + 1]);
        }
    }
    m_lCaptured = lFrames;
    return true;
}

// Both graphs share one buffer, so the next call overwrites it. For other numbers its last content
// is returned.
float* CZaziVedFX::GetGraphData(int iGraph)
{
    if (iGraph == kOverview)
        DrawOverview();
    else if (iGraph == kTiltCurve)
        DrawTiltCurve();
    return m_vGraph.data();
}

void CZaziVedFX::DrawOverview()
{
    // The graph's width stands for the longest capture, not the current one: 5,760,000 frames on
    // 600 points are 9600 a point, and 30 seconds at 48 kHz fill 150 of them.
    const size_t uPerPoint = std::max<size_t>(m_vCapture[0].size() / m_vGraph.size(), 1);
    const size_t uPoints = std::min(size_t(Captured()) / uPerPoint, m_vGraph.size());
    std::fill(m_vGraph.begin(), m_vGraph.end(), 0.0f);
    for (size_t i = 0; i < uPoints; ++i) // gaps show that there is enough for an analysis
        m_vGraph[i] = i % 2 && HasCapture() ? 0.0f : Vec::MaxMagnitude(&m_vCapture[0][i * uPerPoint], uPerPoint);
}

void CZaziVedFX::DrawTiltCurve()
{
    const auto lPoints = long(m_vGraph.size());
    // Made once, because the frequencies stay the same while the gains change. It holds four
    // values for each point.
    if (m_vSineTable.empty()) {
        std::vector<float> vHz(m_vGraph.size());
        // Spaces the points evenly in octaves, from 20 Hz at the first to 20 kHz at the last.
        for (size_t i = 0; i < vHz.size(); ++i)
            vHz[i] = 20.0f * float(std::pow(10.0, 3.0 * double(i) / double(vHz.size() - 1)));
        m_vSineTable.resize(4 * vHz.size());
        m_Tilt.FillResponseLUT(lPoints, vHz.data(), m_vSineTable.data());
        m_Tilt.SetSineTable(m_vSineTable.data());
    }
    m_Tilt.GetGraphData(m_vGraph.data(), lPoints, 2, 1); // there is no band 2: the curve of all bands
    for (float& f : m_vGraph)
        f *= 2.0f;
}
}
