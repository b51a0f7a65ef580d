/*
 * Works on stereo sound in place, in stages that are called one by one: width, channel gains, two
 * compressors, a clipper and two limiters. BeginBlock must come first in a block, as the stages
 * take the number of frames from m_ProcData, and Clip and Limit need the glided loudness. One
 * loudness setting drives input gain, clipper share and limiter gain together, while SetGains adds
 * gains found by an analysis.
 */
#include "effects/mastering/MasteringStages.h"
#include "dsp/Units.h"
#include "effects/eq/match/SpectrumRecord.h"
#include "framework/BundleTools.h"
#include "framework/ChunkStreams.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

static constexpr float kGlideTime = 50.0f; // ms

// Width 0 leaves both gains at 1. At -0.5 the middle gets 1 dB and the sides -14 dB, at 1 they get
// -2.5 and 5.5 dB. From -1 down the result is mono, with a side gain of exactly 0, which no finite
// value in dB would give.
TWidthGains::TWidthGains(float fWidth)
{
    if (fWidth <= -1.0f) {
        m_fMid = 1.0f;
        m_fSide = 0.0f;
    } else if (fWidth < 0.0f) { // the middle makes up for a part of what is lost
        m_fMid = GainFromDb(-2.0f * fWidth);
        m_fSide = GainFromDb(28.0f * fWidth);
    } else {
        m_fMid = GainFromDb(-2.5f * fWidth);
        m_fSide = GainFromDb(5.5f * fWidth);
    }
}

CMasteringStages::CMasteringStages(float fFs, long lMaxFrames)
    : m_ProcData(lMaxFrames, fFs, 16L), m_Match(fFs, 2, nullptr), m_Compressor(fFs, 0, 2, nullptr, lMaxFrames, false),
      m_Compressor2(fFs, 0, 2, nullptr, lMaxFrames, false), m_Clipper(m_ProcData), m_Limiter(m_ProcData, 2, true),
      m_Limiter2(m_ProcData, 2, true)
{
    for (CGlide* p : { &m_Mid, &m_Side, &m_aGains[0], &m_aGains[1], &m_Loudness })
        p->SetLength(CGlide::Frames(kGlideTime, fFs));

    using M = CMatchEQFX;
    static constexpr struct { M::EParam m_eParam; float m_fValue; } kMatch[] = {
        { M::kAnalyzer, 0 },      { M::kAnalyzerBehind, 0 },   { M::kLink, 0.8f },      { M::kSmoothing, 6 },
        { M::kAmount, 50 },       { M::kSelectedChannel, -1 }, { M::kPhase, M::kLinear }, { M::kModify, 0 },
        { M::kLimitBoost, 1 },    { M::kBoostMax, 3 },         { M::kLimitCut, 1 },     { M::kCutMax, 4 },
        { M::kFadeExtremes, 1 },  { M::kEaseInLow, 30 },       { M::kEaseInHigh, 50 },  { M::kEaseOutLow, 7500 },
        { M::kEaseOutHigh, 15000 },
    };
    m_Match.Suspend(true);
    for (auto const& row : kMatch)
        m_Match.Coefficients(row.m_eParam, row.m_fValue);
    LoadReference();
    m_Match.Suspend(false);

    // A row sets the same parameter in both compressors, with the first value for m_Compressor and
    // the second for m_Compressor2: parameter 5 is 20 in one and 15 in the other.
    static constexpr struct { long m_lParam; float m_fFirst, m_fSecond; } kCompressors[] = {
        { 2, -26, -26.5f }, { 4, 0.1176f, 0.2f }, { 3, 1.5f, 2 }, { 5, 20, 15 }, { 6, 220, 77 },
        { 8, 0, 18.5f },    { 9, 0.7f, 0.7f },    { 10, 1, 1 },   { 11, 1, 1 },  { 13, 0, 0 },
        { 24, 0, 0 },       { 25, 0, 0 },         { 7, 0.5f, 0.5f }, { 14, 0, 0 },
    };
    m_Compressor.SetType(-1, CCompressor::eClassA0);
    m_Compressor2.SetType(-1, CCompressor::eLP);
    for (CCompressor* p : { &m_Compressor, &m_Compressor2 }) {
        p->SetLink(0, 1, false);
        for (long c = 0; c < 2; ++c)
            p->SetLinkMode(c, CCompressor::kLinkMaximum);
        p->CompileLinkage();
        for (auto const& row : kCompressors)
            p->Coefficients(-1, row.m_lParam, p == &m_Compressor ? row.m_fFirst : row.m_fSecond);
    }

    m_Clipper.SetType(CWaveShaper::k5thSoftClip);
    m_Clipper.SetOversampling(2);
    m_Clipper.SetInputScale(-0.32f);
    m_Clipper.SetReferenceLevel(0.05f);

    const auto setUp = [](CLimiter& limiter, float fGain, float fAttack, float fRelease) {
        limiter.Coefficients(CLimiter::eCoeffInputGain, fGain);
        limiter.Coefficients(CLimiter::eCoeffLookahead, fAttack);
        limiter.Coefficients(CLimiter::eCoeffRelease, fRelease);
        limiter.Coefficients(CLimiter::eCoeffOutputCeiling, -1.0f);
    };
    // Limit sets this limiter's input gain anew at each call, so the 0 is just a start; the second
    // limiter keeps its 1.
    setUp(m_Limiter, 0.0f, 0.8f, 2.0f);
    setUp(m_Limiter2, 1.0f, 5.0f, 100.0f);
    Reset();
}

// Loads the balance of a mastered song, as the reference spectrum
void CMasteringStages::LoadReference()
{
    constexpr uint32_t kMatchEQ = 246; // the file is one of its settings
    CFileRef file;
    // A missing or unfit file just ends the loading, and the equalizer goes without this
    // reference.
    if (!SetFileRefToDataFileInBundle(file, "AM_Curve_1", "pst", nullptr))
        return;
    const std::vector<unsigned char> v = ReadWholeFile(file);
    if (v.size() < sizeof(tSetHeader))
        return;
    const CStoredSetting setting(v.data(), long(v.size()));
    if (setting.Header().plugInID != kMatchEQ)
        return;
    CChunkReader reader = setting.Records();
    if (const auto pSpectrum = ReadSpectrumRecord(reader, kSpectrumTags[CMatchEQFX::kReference]))
        m_Match.SetSpecData(CMatchEQFX::kReference, *pSpectrum);
}

void CMasteringStages::SetGains(const TMasteringFindings& findings)
{
    m_afGains[0] = findings.m_afGains[TMasteringFindings::kLeftGain];
    m_afGains[1] = findings.m_afGains[TMasteringFindings::kRightGain];
    m_fLimiterGain = findings.m_afGains[TMasteringFindings::kLimiterGain];
}

// A loudness of 1 gives 12 dB and -1 gives -13.1 dB; both slopes meet at 0 dB.
static float InputGain(float fLoudness) { return (fLoudness > 0.0f ? 12.0f : 13.1f) * fLoudness; } // dB

void CMasteringStages::Reset()
{
    const TWidthGains width(m_fWidth);
    m_Mid.JumpTo(width.m_fMid);
    m_Side.JumpTo(width.m_fSide);
    for (int c = 0; c < 2; ++c)
        m_aGains[c].JumpTo(GainFromDb(m_afGains[c] + InputGain(m_fLoudness)));
    m_Loudness.JumpTo(m_fLoudness);
    m_Match.Reset();
    m_Compressor.Reset();
    m_Compressor2.Reset();
    m_Clipper.Reset();
    m_Limiter.Reset();
    m_Limiter2.Reset();
}

void CMasteringStages::BeginBlock(long lFrames, long lPosition)
{
    m_ProcData.BeginBlock(lFrames, lPosition);
    m_Loudness.To(m_fLoudness, lFrames);
    // One value for the whole block, read after the glide has moved, so Clip and Limit follow a
    // change of loudness block by block.
    m_fHeardLoudness = m_Loudness.Value();
}

void CMasteringStages::Run(CBasicFX& fx, float** pp)
{
    TProcessInfo block(m_ProcData.m_lPosition, m_ProcData.m_lFrames, pp, pp);
    fx.Process(&block);
}

void CMasteringStages::Run(CGen& node, float** pp)
{
    for (long c = 0; c < 2; ++c) {
        node.SetInput(c, pp[c]);
        node.SetOutput(c, pp[c]);
    }
    node.Process();
}

void CMasteringStages::Widen(float** pp)
{
    const long n = m_ProcData.m_lFrames;
    const TWidthGains width(m_fWidth);
    const TRamp mid = m_Mid.To(width.m_fMid, n), side = m_Side.To(width.m_fSide, n);
    // With both gains at 1 the sums below would just give back the input. The glides have already
    // moved on by then, so skipping doesn't hold them up.
    if (mid.Is(1.0f) && side.Is(1.0f))
        return;
    for (long i = 0; i < n; ++i) {
        // Both parts are worked out before either channel is overwritten. Samples of 0.8 and 0.2
        // give 0.5 and 0.3, which make 0.8 and 0.2 again at gains of 1, or 0.5 in both channels
        // with a side gain of 0.
        const float fMid = 0.5f * mid.At(i) * (pp[0][i] + pp[1][i]), fSide = 0.5f * side.At(i) * (pp[0][i] - pp[1][i]);
        pp[0][i] = fMid + fSide;
        pp[1][i] = fMid - fSide;
    }
}

void CMasteringStages::Balance(float** pp)
{
    const long n = m_ProcData.m_lFrames;
    // Gains add up in dB before they are converted: 2 dB found for a channel and 6 dB for a
    // loudness of 0.5 make 8 dB, a factor of about 2.51.
    for (int c = 0; c < 2; ++c)
        m_aGains[c].To(GainFromDb(m_afGains[c] + InputGain(m_fLoudness)), n).Scale(pp[c], pp[c], n);
}

void CMasteringStages::Compress(float** pp)
{
    Run(m_Compressor, pp);
    Run(m_Compressor2, pp);
}

void CMasteringStages::Clip(float** pp)
{
    // The wet share is 0 up to a loudness of 0.4, 0.5 at 0.7 and 1 at 1; the dry share makes up
    // the rest.
    const float fWet = m_fHeardLoudness < 0.4f ? 0.0f : (m_fHeardLoudness - 0.4f) / 0.6f;
    m_Clipper.SetDryScale(1.0f - fWet);
    m_Clipper.SetWetScale(fWet);
    Run(m_Clipper, pp);
}

void CMasteringStages::Limit(float** pp)
{
    // Stays at 2.8 up to a loudness of 0.6 and reaches 4.1 at 1, before the gain from SetGains is
    // added.
    const float fGain = 2.8f + (m_fHeardLoudness < 0.6f ? 0.0f : (m_fHeardLoudness - 0.6f) * 3.25f);
    m_Limiter.Coefficients(CLimiter::eCoeffInputGain, fGain + m_fLimiterGain);
    Run(m_Limiter, pp);
    Run(m_Limiter2, pp);
}
}
