/*
 * Shifts a voice by reading a delay line at a changed speed. OnProcess cuts each block into
 * pieces, and ProcessPiece filters and stores each channel, lets the active tracker hear their sum
 * and passes its rate and period to Shift. Shift moves the taps and crossfades between them when
 * TakeTurns has changed the active one. The tap positions are shared by the channels, which
 * therefore stay aligned. Settings go to both trackers, so switching detection needs no resending.
 * A new tuning is published by NotifyTuningChanged and taken up at the next OnProcess.
 */
#include "effects/pitch/DezodArirection.h"
#include "analysis/pitch/AKFPeriodicityAnalyzer.h"
#include "dsp/FiniteSound.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr double kNearest = 4.0;          // frames that a tap keeps away from the newest sample
// At 48 kHz this is about 2045 frames, the length of a wave of some 23.5 Hz.
static constexpr float kUnknownPeriod = 0.0426f; // seconds; used where there is no pitch

CDezodArirection::TChannel::TChannel(CProcData& procData, long lLineLength)
    : m_HighPass(procData, 0.0f), m_Line(lLineLength)
{
    m_Line.m_iInterpolation = CInterpolatedDelayLine::kSixPoints;
    m_HighPass.SetType(eBQHighPass);
    m_HighPass.SetFrequency(20.0f);
    // The filter works in place: ProcessPiece fills m_Sound, runs the filter and reads the result
    // from the same buffer.
    m_HighPass.SetInput(0, m_Sound.data());
    m_HighPass.SetOutput(0, m_Sound.data());
}

// One control value a piece: within a hop the trackers' answer stays the same
CDezodArirection::CDezodArirection(float fFs, long lChannels, CBasicFXHost* pHost, long lMaxFrames)
    : CBasicFX(fFs, lChannels, lChannels, pHost, lMaxFrames), m_ProcData(kPiece, fFs, kPiece),
      m_Autocorrelation(m_ProcData, 1), m_Neural(m_ProcData, 1, CAKF_Analyzer::kNeural)
{
    // A whole piece is written before the taps read it, so the line is one piece longer than its
    // 0.2 seconds: at 48 kHz, 9600 + 512 frames.
    for (long c = 0; c < lChannels; ++c)
        m_vChannels.push_back(std::make_unique<TChannel>(m_ProcData, long(0.2f * fFs) + kPiece));
    // Both trackers share the input and the answer buffers. This works because ProcessPiece runs
    // only the active one.
    ForTrackers([&](CAKF_Analyzer& tracker) {
        tracker.SetOrder(CAKF_PeriodicityAnalyzer::OrderForRate(fFs));
        tracker.SetQuantizeStrength(1.0f);
        tracker.SetRetuneSpeed(0.0f);
        tracker.SetDiscrimination(1.0f);
        tracker.m_fSilenceThreshold = 0.01f;
        tracker.m_fDeviationThreshold = 1.0f;
        tracker.m_bRatioOutput = true;
        tracker.SetInput(0, m_Heard.data());
        tracker.SetOutput(0, m_afRate.data());
        tracker.SetOutput(1, m_afPitch.data());
        tracker.SetOutput(2, m_afState.data());
    });
    Coefficients(kLowRange, 0.0f);
}

long CDezodArirection::LatencyOf(bool bNeural, float fFs)
{
    // At 48 kHz the neural tracker takes about 1596 frames. The other takes half of two to the
    // power of its order: order 11 would give 1024.
    return bNeural ? long(0.03325f * fFs) : 1L << (CAKF_PeriodicityAnalyzer::OrderForRate(fFs) - 1);
}

long CDezodArirection::Coefficients(long lIndex, float fValue)
{
    const bool bOn = fValue != 0.0f;
    // Sending the same value again must not reset the tracker, as that would drop the sound it has
    // gathered.
    if (lIndex == kNeural && bOn != m_bNeural) {
        m_bNeural = bOn;
        Tracker().Reset(); // it still holds old sound
    }
    // This is an extra reading speed, added to the tracker's rate in ProcessPiece: 50 cents give
    // about 0.0293 frames per frame, and 0 cents give none.
    if (lIndex == kDetune)
        m_fDetuneRate = std::exp2(fValue / 1200.0f) - 1.0f;
    // The reference is part of the trackers' note tables, so these are made anew: -100 cents give
    // about 415.3 Hz.
    if (lIndex == kReference) {
        m_fReference = 440.0f * std::exp2(fValue / 1200.0f);
        MakeNotes();
    }
    ForTrackers([=, this](CAKF_Analyzer& tracker) {
        if (lIndex >= kUse && lIndex < kUse + 12)
            tracker.SetQuantizeNote(lIndex - kUse, bOn);
        if (lIndex >= kBypass && lIndex < kBypass + 12)
            tracker.SetQuantizeBypass(lIndex - kBypass, bOn);
        switch (lIndex) {
        case kStrength: tracker.SetQuantizeStrength(0.01f * fValue); break;
        case kMaxFrequency: tracker.SetMaxFrequency(fValue); break;
        case kMinFrequency: tracker.SetMinFrequency(fValue); break;
        case kResponse: tracker.SetRetuneSpeed(fValue); break;
        case kMedianLength: tracker.SetMedianFilterLength(int(fValue)); break;
        case kBypassAll: tracker.m_bCorrectionOff = bOn; break;
        case kTolerance: tracker.SetDeadzone(fValue); break;
        case kLowRange: // neural detection hears high notes in both ranges
            tracker.SetMinFrequency(bOn ? 20.0f : 50.0f);
            tracker.SetMaxFrequency(bOn && &tracker != &m_Neural ? 700.0f : 2000.0f);
            break;
        }
    });
    return 0;
}

long CDezodArirection::NotifyTuningChanged(long lTime)
{
    if (m_pHost) {
        TTuning tuning;
        // The tables are not touched here, because this may run on a thread other than the audio
        // thread. The finished set is published whole, and MakeNotes reads it later.
        for (size_t i = 0; i < tuning.size(); ++i)
            tuning[i] = m_pHost->GetNoteTuning(long(i), lTime);
        m_Tuning.Publish(tuning);
    }
    return 1;
}

void CDezodArirection::MakeNotes()
{
    TTuning const& tuning = m_Tuning.Latest();
    ForTrackers([&](CAKF_Analyzer& tracker) { tracker.CreateQuantizeTable(m_fReference, tuning.data()); });
}

void CDezodArirection::Reset()
{
    NotifyTuningChanged(-1);
    MakeNotes();
    ForTrackers([](CAKF_Analyzer& tracker) { tracker.Reset(); });
    for (auto& pChannel : m_vChannels) {
        pChannel->m_HighPass.Reset();
        pChannel->m_Line.Clear();
    }
    // OnProcess derives the place within a hop from this count, so it has to start again together
    // with the trackers.
    m_ProcData.m_lTotalFrames = 0;
    m_adAhead[0] = m_adAhead[1] = m_dFade = 0.0;
    m_iActive = 0;
    m_lWrite = 0;
}

long CDezodArirection::OnProcess(TProcessInfo* pInfo)
{
    if (m_Tuning.HasNew())
        MakeNotes();
    const long lHop = Tracker().GetHop();
    for (long lDone = 0, n; lDone < pInfo->m_lFrames; lDone += n) {
        // With a hop of 256 and 600 frames done, 88 lie in the current hop and 168 are left.
        const long lLeft = lHop - long(m_ProcData.m_lTotalFrames % uint64_t(lHop)); // a piece lies within one hop
        n = std::min({ lLeft, kPiece, pInfo->m_lFrames - lDone });
        ProcessPiece(*pInfo, lDone, n);
        // The hop is full, so the tracker may have a new answer; the notes shown are renewed only
        // at this point.
        if (n == lLeft) {
            m_InputNote = TPitchNote::Input(Tracker());
            m_OutputNote = TPitchNote::Output(Tracker());
        }
    }
    return pInfo->m_lFrames;
}

void CDezodArirection::ProcessPiece(TProcessInfo const& info, long lFrom, long lFrames)
{
    const auto uFrames = Vec::TLen(lFrames);
    m_ProcData.BeginBlock(lFrames, long(m_ProcData.m_lTotalFrames));
    for (size_t c = 0; c < m_vChannels.size(); ++c) {
        TChannel& channel = *m_vChannels[c];
        CopyFinite(info.m_ppInputs[c] + lFrom, channel.m_Sound.data(), lFrames);
        channel.m_HighPass.Process();
        channel.m_Line.WriteAtPosition(m_lWrite, channel.m_Sound.data(), lFrames);
        // The trackers hear the channels added up, so there is one answer for all of them.
        if (c == 0)
            Vec::Copy(channel.m_Sound.data(), m_Heard.data(), uFrames);
        else
            Vec::Add(m_Heard.data(), channel.m_Sound.data(), m_Heard.data(), uFrames);
    }
    Tracker().Process();
    const bool bPitch = m_afState[0] != float(CPitchTrackerBase::kNoPitch);
    if (bPitch)
        m_bHeardPitch = true;
    // The detune is left out where there is no pitch. The tracker gives its pitch in cycles per
    // frame, so the reciprocal is the period in frames; zero would have none, and the fixed period
    // steps in.
    Shift(double(m_afRate[0] + (bPitch ? m_fDetuneRate : 0.0f)),
          m_afPitch[0] > 0.0f ? 1.0 / double(m_afPitch[0]) : double(kUnknownPeriod * m_fFs), info, lFrom, lFrames);
    // Read counts from the start of the piece, so the position moves on only after Shift is done.
    m_lWrite += lFrames;
}

// The tap that has run half a period ahead or behind hands over to the other, whole periods away
void CDezodArirection::TakeTurns(double dRate, double dPeriod)
{
    const double dAhead = m_adAhead[m_iActive];
    // While a crossfade runs, m_dFade lies between 0 and 1 and no new turn is taken. For a period
    // of 100 and a positive rate, the active tap hands over once it is 50 frames ahead, and the
    // other starts 50 behind.
    if (m_dFade != double(m_iActive) || dRate == 0.0 || (dRate > 0.0 ? dAhead : -dAhead) < 0.5 * dPeriod)
        return;
    m_iActive ^= 1;
    m_adAhead[m_iActive] = dAhead - dPeriod * std::floor(dAhead / dPeriod + (dRate > 0.0 ? 0.5 : 0.5 + 1e-9));
}

void CDezodArirection::Shift(double dRate, double dPeriod, TProcessInfo const& info, long lFrom, long lFrames)
{
    // At least one frame, so that the loop in Shift moves on, and at most a million, so that a
    // tiny rate cannot overflow the cast.
    const auto framesFor = [](double d) { return std::max(long(std::ceil(std::min(d, 1e6))), 1L); };
    const double dNearest = double(GetProcessDelay()) - kNearest; // taps go no further ahead
    alignas(64) float aLeaving[kPiece];
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        TakeTurns(dRate, dPeriod);
        double& dActive = m_adAhead[m_iActive];
        double& dLeaving = m_adAhead[m_iActive ^ 1];
        const double dTo = m_iActive, dLeft = std::abs(dTo - m_dFade);
        n = lFrames - lDone;
        double dStep = 1.0 / dPeriod;
        if (dLeft > 0.0) { // the tap that is left must not reach the newest sample while it is heard
            // A crossfade normally lasts one period. If the tap that is left would reach dNearest
            // sooner, the step grows: with 40 frames of room and a rate of 0.5, the fade has to
            // end within 80 frames.
            if (dRate > 0.0)
                dStep = std::max(dStep, dLeft * dRate / std::max(dNearest - dLeaving, dRate));
            n = std::min(n, framesFor(dLeft / dStep));
        } else if (dRate != 0.0) {
            // Without a crossfade, the run ends where the active tap will have gone half a period,
            // so that TakeTurns can act there.
            const double dRoom = 0.5 * dPeriod - (dRate > 0.0 ? dActive : -dActive);
            n = std::min(n, framesFor(dRoom / std::abs(dRate)));
        }
        for (size_t c = 0; c < m_vChannels.size(); ++c) {
            CInterpolatedDelayLine& line = m_vChannels[c]->m_Line;
            float* const pOut = info.m_ppOutputs[c] + lFrom + lDone;
            Read(line, std::min(dActive, dNearest), dRate, lDone, pOut, n);
            if (dLeft == 0.0)
                continue;
            Read(line, std::min(dLeaving, dNearest), dRate, lDone, aLeaving, n);
            // The tap that is left fades out in a straight line. The gain stops at 0, as the last
            // step may overshoot.
            for (long i = 0; i < n; ++i)
                pOut[i] += float(std::max(dLeft - dStep * double(i + 1), 0.0)) * (aLeaving[i] - pOut[i]);
        }
        // Clamping to exactly 0 makes m_dFade exactly 0 or 1 at the end, which TakeTurns tests
        // for.
        const double dRest = std::max(dLeft - dStep * double(n), 0.0);
        m_dFade = m_iActive ? 1.0 - dRest : dRest;
        dActive += dRate * double(n);
        dLeaving += dRate * double(n);
    }
}

void CDezodArirection::Read(CInterpolatedDelayLine& line, double dAhead, double dRate, long lFrom, float* pOut,
                            long lFrames) const
{
    const double dWhole = std::floor(dAhead);
    const auto fRest = float(dAhead - dWhole), fRate = float(dRate);
    // Split into a whole position and a rest below one frame, so that the float shifts stay small
    // and exact however long the sound has run.
    const long lPosition = m_lWrite + lFrom - LatencyOf(m_bNeural, m_fFs) + long(dWhole);
    if (fRate == 0.0f && fRest == 0.0f)
        return line.ReadAtPosition(lPosition, pOut, lFrames);
    alignas(64) float aShifts[kPiece];
    for (long i = 0; i < lFrames; ++i)
        aShifts[i] = fRest + fRate * float(i + 1);
    line.ReadMoving(lPosition, aShifts, 1.0f, pOut, lFrames);
}
}
