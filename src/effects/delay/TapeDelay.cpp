/*
 * Plays echoes from one delay line per channel and feeds them back into it. Set turns settings
 * into glide targets, and OnProcess works in pieces of up to 512 frames. For a piece, MoveHead
 * plans where the head reads; then shorter runs go through ReadTape, RunBandPass and WriteTape in
 * this order, since a run is read before its own frames are written. The channels share the head,
 * the write position and the ramps, so their echoes stay in time. Reset sets m_bFresh, which makes
 * the next block start at the settings instead of gliding to them.
 */
#include "effects/delay/TapeDelay.h"
#include "dsp/RangeCheck.h"
#include "dsp/Units.h"
#include "dsp/filters/OnePole.h"
#include "platform/VectorDSP.h"
#include <cmath>
#include <utility>

inline namespace vxdsp {

// kLongest is in seconds and sizes the tape. RegionGate has the same 5 seconds as a number of its
// own, so both have to change together.
static constexpr float kLongest = 5.0f, kGlideMs = 50.0f, kJumpMs = 20.0f;
static constexpr long kBandStep = 8; // frames between designs of a moving filter
static constexpr double kDiffuserLate = 1105.0 / 44100.0, kDiffuserRings = 0.3; // seconds

CTapeDelay::CTapeDelay(float fFs, long lChannels, long lMaxFrames, EFeedbackLaw eLaw)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_eLaw(eLaw),
      m_vChannels(size_t(lChannels), TChannel(long(kLongest * fFs) + kPiece)),
      m_Diffuser(fFs, lChannels, lChannels, true), m_fDepthFactor(std::max(std::round(fFs / 48000.0f), 1.0f))
{
    for (CGlide* p : { &m_Dry, &m_Wet, &m_Feedback, &m_Freeze, &m_Spread, &m_Diffuse, &m_Clip, &m_HighCut, &m_LowCut })
        p->SetLength(CGlide::Frames(kGlideMs, fFs));
    for (TChannel& channel : m_vChannels)
        channel.m_Allpass.SetLength(CGlide::Frames(kGlideMs, fFs));
    m_Jump = CGlide(CGlide::Frames(kJumpMs, fFs), 1.0f);
    m_Diffuser.SetDualMono(true);
    m_Diffuser.Coefficients(CVovorVerb::kPreDelay, 0.0f);
    m_Diffuser.Coefficients(CVovorVerb::kRoomSize, 10.0f);
    m_Diffuser.Coefficients(CVovorVerb::kDensity, 30.0f);
    Set({});
}

// Clamps a copy and stores it. Gains and cuts then glide to their targets within 50 ms; time,
// smoothing, flutter and LFO have no glide here, as MoveHead and Flutter read them from
// m_Settings.
long CTapeDelay::Set(const TSettings& settings)
{
    CRangeCheck clamp;
    TSettings s = settings;
    const float fMostFeedback = m_eLaw == EFeedbackLaw::Soft ? 99.0f : 600.0f;
    s.m_fFeedback = clamp(s.m_fFeedback, -fMostFeedback, fMostFeedback);
    for (float* p : { &s.m_fDry, &s.m_fWet, &s.m_fFlutterRate, &s.m_fFlutter, &s.m_fLfoRate, &s.m_fLfo })
        *p = clamp(*p, 0.0f, 100.0f);
    s.m_fSmoothing = clamp(s.m_fSmoothing, 0.0f, 1000.0f);
    s.m_fSpread = clamp(s.m_fSpread, -100.0f, 100.0f);
    s.m_fHighCut = clamp(s.m_fHighCut, 20.0f, 20000.0f);
    s.m_fLowCut = clamp(s.m_fLowCut, 20.0f, 20000.0f);
    m_Dry.Set(0.01f * s.m_fDry);
    m_Wet.Set(0.01f * s.m_fWet);
    m_Freeze.Set(float(s.m_bFreeze));
    m_Diffuse.Set(float(s.m_bDiffuse));
    m_Spread.Set(std::min(0.1f * std::abs(s.m_fSpread), 1.0f));
    m_HighCut.Set(std::log2(std::min(s.m_fHighCut, 0.46f * m_fFs)));
    m_LowCut.Set(std::log2(std::min(s.m_fLowCut, 0.46f * m_fFs)));
    const float f = s.m_fFeedback;
    // Straight 100 % gives 0.667 here and, times the 1.5 that ReadTape gives to soft sound, 1 for
    // the whole round.
    m_Feedback.Set(m_eLaw == EFeedbackLaw::Soft ? f * f * f * 0.000004f : 0.01f * f / 1.5f); // ReadTape makes up for it
    m_Clip.Set(GainFromDb(s.m_fClip));
    if (s.m_fSpread != 0.0f) { // the corners of the allpasses go apart from 1 kHz on
        // The square keeps its sign: 100 % is one decade, so the corners are 10 kHz and 100 Hz; 50
        // % is a quarter, 1778 and 562 Hz. At 0 % the corners stay where they are while the share
        // fades out.
        float fDecades = 0.0001f * s.m_fSpread * std::abs(s.m_fSpread);
        for (TChannel& channel : m_vChannels) {
            channel.m_Allpass.Set(1.0f - COnePole::Weight(1000.0f * std::pow(10.0f, fDecades), m_fFs));
            fDecades = -fDecades;
        }
    }
    m_bBandMoves = true;
    m_Settings = s;
    return clamp.Status();
}

void CTapeDelay::EraseTape() { m_lErased = m_lWrite; }

// The write position goes on, since m_lErased is counted on the same scale. With m_lDiffuses at 0,
// OnProcess clears the diffuser before it is used again.
void CTapeDelay::Reset()
{
    if (!m_Settings.m_bFreeze)
        EraseTape();
    for (TChannel& channel : m_vChannels) {
        channel.m_BandPass.Reset();
        channel.m_fAllpass1 = channel.m_fAllpass2 = 0.0f;
    }
    m_uSeed = 0;
    m_lFlutterCount = 0;
    m_fFlutterTarget = m_fFlutter = m_fFlutterStep = 0.0f;
    m_dLfoPhase = 0.0;
    m_lDiffuses = 0;
    m_bFresh = true;
}

// Writes how far flutter and LFO move the head. The flutter takes a new random turn every period, the same ones after
// every reset. Answers false when neither moves it.
bool CTapeDelay::Flutter(float* pShifts, long lFrames)
{
    const bool bFlutters = m_Settings.m_fFlutter > 0.0f && m_Settings.m_fFlutterRate > 0.0f;
    if (bFlutters) {
        const long lPeriod = long(m_fFs / m_Settings.m_fFlutterRate);
        // 100 % is up to 200 samples either way at 48 kHz and 400 at 96 kHz, which is the same
        // time.
        const float fScale = 2.0f * m_fDepthFactor * m_Settings.m_fFlutter / 2147483648.0f;
        const float fWeight = SmoothingWeight(20.0f, m_fFs);
        for (long i = 0; i < lFrames; ++i) {
            if (m_lFlutterCount++ >= lPeriod) {
                m_lFlutterCount = 0;
                m_uSeed = m_uSeed * 1664525u + 1013904223u;
                m_fFlutterTarget = fScale * float(int32_t(m_uSeed));
                m_fFlutterStep = (m_fFlutterTarget - m_fFlutter) / float(lPeriod);
            }
            m_fFlutter += m_Settings.m_bStraightFlutter ? m_fFlutterStep : fWeight * (m_fFlutterTarget - m_fFlutter);
            pShifts[i] = m_fFlutter;
        }
    } else {
        std::fill_n(pShifts, lFrames, 0.0f);
    }
    if (m_Settings.m_fLfo == 0.0f)
        return bFlutters;
    const float fDepth = 5.0f * m_fDepthFactor * m_Settings.m_fLfo;
    const double dStep = 2.0 * double(m_Settings.m_fLfoRate) / double(m_fFs);
    // The phase runs from -1 to 1 once a cycle, and abs folds it into a triangle from 0 to fDepth,
    // so the wrap makes no step. 100 % is 500 samples at 48 kHz, to one side only.
    for (long i = 0; i < lFrames; ++i) {
        m_dLfoPhase += dStep;
        if (m_dLfoPhase > 1.0)
            m_dLfoPhase -= 2.0;
        pShifts[i] += std::abs(fDepth * float(m_dLfoPhase));
    }
    return true;
}

void CTapeDelay::MoveHead(float* pWay, float* pOldWay, long lFrames)
{
    constexpr float kNearMs = 0.3f; // up to here a glide changes the pitch a little, beyond it chirps
    const double dTime = 0.001 * double(m_Settings.m_fTime) / double(m_Settings.m_bSynced ? m_fBPM : 1.0f);
    const double dLongest = std::floor(double(kLongest * m_fFs));
    // While diffusing, the head makes up for the lateness of the diffuser: at 44.1 kHz, 500 ms
    // become 22050 - 1105 = 20945 samples.
    double dTarget = std::round((dTime - (m_Settings.m_bDiffuse ? kDiffuserLate : 0.0)) * double(m_fFs));
    const bool bJumps = std::exchange(m_bJumpsNow, false) || m_Settings.m_bJumps;
    if (m_bFresh) {
        m_Head.JumpTo(dTarget);
        m_Jump.JumpTo(1.0f);
    } else if (bJumps && std::abs(dTarget - m_Head.Delay()) > double(0.001f * kNearMs * m_fFs)) {
        if (m_Jump.Value() < 1.0f) { // one at a time
            // The running cross-fade still needs m_OldHead, so the head waits where it is, and the
            // request is set again for the next piece.
            dTarget = m_Head.Delay();
            m_bJumpsNow = true;
        } else {
            m_OldHead = m_Head;
            m_Head.JumpTo(dTarget);
            m_Jump.JumpTo(0.0f);
        }
    }
    m_bFresh = false;
    m_Head.Move(dTarget, Flutter(pWay, lFrames) ? pWay : nullptr, pWay,
                double(SmoothingWeight(m_Settings.m_fSmoothing, m_fFs)), double(m_Settings.m_fFastest), dLongest,
                lFrames);
    if (m_Jump.Value() < 1.0f) {
        std::fill_n(pOldWay, lFrames, 0.0f); // it stays where it is, also between samples
        m_OldHead.Move(m_OldHead.Delay(), pOldWay, pOldWay, 0.0, 0.0, dLongest, lFrames);
    }
}

long CTapeDelay::OnProcess(TProcessInfo* pInfo)
{
    if (m_Settings.m_bDiffuse && m_lDiffuses == 0)
        m_Diffuser.Reset();
    if (m_bFresh) { // settings from before the first sound hold from its beginning
        for (CGlide* p :
             { &m_Dry, &m_Wet, &m_Feedback, &m_Freeze, &m_Spread, &m_Diffuse, &m_Clip, &m_HighCut, &m_LowCut })
            p->Jump();
        for (TChannel& channel : m_vChannels)
            channel.m_Allpass.Jump();
        DesignBand(0);
    }
    alignas(64) float aWay[kPiece], aOldWay[kPiece];
    for (long lDone = 0, n; lDone < pInfo->m_lFrames; lDone += n) {
        n = std::min(pInfo->m_lFrames - lDone, kPiece);
        TPiece piece;
        MoveHead(aWay, aOldWay, n);
        for (long lFrom = 0, m; lFrom < n; lFrom += m) {
            // The whole run is read before it is written, so it has to end where a head would need
            // a frame of the same run. During a cross-fade that goes for both heads.
            m = m_Head.Ahead(lFrom, n - lFrom);
            if (m_Jump.Value() < 1.0f)
                m = m_OldHead.Ahead(lFrom, m);
            // DesignBand moves the glides by m, so m must be final here. It also has to come
            // before RunBandPass uses the poles.
            if (m_bBandMoves)
                DesignBand(m = std::min(m, kBandStep));
            piece.m_lFrom = lFrom;
            piece.m_Jump = m_Jump.To(1.0f, m);
            piece.m_Dry = m_Dry.Next(m);
            piece.m_Wet = m_Wet.Next(m);
            piece.m_Feedback = m_Feedback.Next(m);
            piece.m_Freeze = m_Freeze.Next(m);
            piece.m_Spread = m_Spread.Next(m);
            piece.m_Diffuse = m_Diffuse.Next(m);
            piece.m_Clip = m_Clip.Next(m);
            // Has to be set before ReadTape, which skips the diffuser at 0. Once the input of the
            // diffuser has faded out, 0.3 s are counted down, 14400 frames at 48 kHz.
            m_lDiffuses = piece.m_Diffuse.Is(0.0f) ? std::max(m_lDiffuses - m, 0L) : long(kDiffuserRings * m_fFs);
            for (size_t c = 0; c < m_vChannels.size(); ++c)
                ReadTape(long(c), piece, m);
            RunBandPass(m);
            for (size_t c = 0; c < m_vChannels.size(); ++c)
                WriteTape(m_vChannels[c], piece, pInfo->m_ppInputs[c] + lDone + lFrom,
                          pInfo->m_ppOutputs[c] + lDone + lFrom, m);
            m_lWrite += m;
        }
    }
    return pInfo->m_lFrames;
}

// Reads the tape's sound, and makes the echo from it: clipped and diffused
void CTapeDelay::ReadTape(long lChannel, const TPiece& piece, long lFrames)
{
    TChannel& channel = m_vChannels[lChannel];
    m_Head.ReadSince(m_lErased, channel.m_Line, m_lWrite, piece.m_lFrom, channel.m_aTape, lFrames);
    if (!piece.m_Jump.Is(1.0f)) {
        alignas(64) float aOld[kPiece];
        m_OldHead.ReadSince(m_lErased, channel.m_Line, m_lWrite, piece.m_lFrom, aOld, lFrames);
        piece.m_Jump.Mix(aOld, channel.m_aTape, channel.m_aTape, lFrames);
    }
    // With the threshold at 1, 0.5 becomes 0.6875; at the threshold the curve is flat and gives
    // fClip. m_aTape itself stays unclipped, because WriteTape puts it back onto a frozen tape.
    for (long i = 0; i < lFrames; ++i) {
        const float fClip = piece.m_Clip.At(i), f = std::clamp(channel.m_aTape[i] / fClip, -1.0f, 1.0f);
        channel.m_aEcho[i] = fClip * f * (1.5f - 0.5f * f * f); // soft echoes get 3.5 dB louder: songs rely on it
    }
    if (m_lDiffuses == 0)
        return;
    alignas(64) float aDiffuse[kPiece];
    piece.m_Diffuse.Scale(channel.m_aEcho, aDiffuse, lFrames); // the input fades, so that the diffuser rings out
    for (long i = 0; i < lFrames; ++i)
        channel.m_aEcho[i] -= aDiffuse[i];
    m_Diffuser.Diffuse(aDiffuse, lFrames, lChannel);
    for (long i = 0; i < lFrames; ++i)
        channel.m_aEcho[i] += aDiffuse[i];
}

// Two channels together, so that neither waits for the other
void CTapeDelay::RunBandPass(long lFrames)
{
    for (size_t c = 0; c < m_vChannels.size(); c += 2) {
        TChannel &first = m_vChannels[c], &second = m_vChannels[std::min(c + 1, m_vChannels.size() - 1)];
        CTwoPole filter1 = first.m_BandPass, filter2 = second.m_BandPass; // in registers
        // Both samples are read before either is stored. With an odd number of channels, first and
        // second are the same channel at the end: both filters then get the same input, and the
        // sound is filtered once, not twice.
        for (long i = 0; i < lFrames; ++i) {
            const float f1 = filter1.BandPass(first.m_aEcho[i]), f2 = filter2.BandPass(second.m_aEcho[i]);
            first.m_aEcho[i] = f1;
            second.m_aEcho[i] = f2;
        }
        first.m_BandPass = filter1;
        second.m_BandPass = filter2;
    }
}

void CTapeDelay::WriteTape(TChannel& channel, const TPiece& piece, const float* pIn, float* pOut, long lFrames)
{
    alignas(64) float aFed[kPiece];
    float* const pEcho = channel.m_aEcho;
    std::copy_n(pIn, lFrames, aFed);
    // Takes the echo before RunSpread changes it in place, so that the phases are turned in the
    // output and not again with every round.
    piece.m_Feedback.Add(pEcho, aFed, lFrames);
    piece.m_Freeze.Mix(aFed, channel.m_aTape, aFed, lFrames);
    for (long i = 0; i < lFrames; ++i)
        aFed[i] = BoundedSample(aFed[i], 64.0f); // above the loudest clip and feedback
    channel.m_Line.WriteAtPosition(m_lWrite, aFed, lFrames);

    RunSpread(channel, piece.m_Spread, pEcho, lFrames);
    piece.m_Dry.Scale(pIn, pOut, lFrames);
    piece.m_Wet.Add(pEcho, pOut, lFrames);
}

// A band between the two corners, at least 10 Hz wide, and no wider than the filter can be: beyond, its pole radius
// would be negative
void CTapeDelay::DesignBand(long lFrames)
{
    // The glides move before the design, so the last one, after which m_bBandMoves is false, has
    // the final cuts.
    m_HighCut.Next(lFrames);
    m_LowCut.Next(lFrames);
    m_bBandMoves = m_HighCut.Moves() || m_LowCut.Moves();
    const float fLow = std::min(m_HighCut.Value(), m_LowCut.Value()),
                fHigh = std::max(m_HighCut.Value(), m_LowCut.Value());
    const double dLow = std::exp2(double(fLow)),
                 dHigh = std::min(std::exp2(double(fHigh)), dLow + double(m_fFs) / M_PI);
    // Cuts of 400 and 4000 Hz at 48 kHz give a radius of 1 - pi * 3600 / 48000 = 0.764 and a
    // centre at their geometric mean, 1265 Hz.
    const double dRadius = 1.0 - M_PI * std::max(dHigh - dLow, 10.0) / double(m_fFs);
    for (TChannel& channel : m_vChannels)
        channel.m_BandPass.SetPoles(dRadius, 2.0 * M_PI * std::sqrt(dHigh * dLow) / double(m_fFs));
}

// Two first-order allpasses in a row keep the level and turn the phase by half a turn around the
// corner. At a share of 0 their states and glide rest; the share rises from there, so an old state
// fades in and does not click.
void CTapeDelay::RunSpread(TChannel& channel, const TRamp& spread, float* p, long lFrames) const
{
    if (spread.Is(0.0f))
        return;
    const TRamp coeff = channel.m_Allpass.Next(lFrames);
    float s1 = channel.m_fAllpass1, s2 = channel.m_fAllpass2;
    for (long i = 0; i < lFrames; ++i) {
        const float a = coeff.At(i), f = p[i], t1 = a * f - s1, t2 = a * t1 - s2;
        s1 = f - a * t1;
        s2 = t1 - a * t2;
        p[i] = f + spread.At(i) * (t2 - f);
    }
    channel.m_fAllpass1 = s1;
    channel.m_fAllpass2 = s2;
}
}
