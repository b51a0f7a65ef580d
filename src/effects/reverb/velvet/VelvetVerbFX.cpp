/*
 * Turns blocks of input into a room's reverb and adds the dry sound. Set translates the settings
 * into glide targets, engine parameters and the next delays; OnProcess picks the delays up and
 * cuts the block into pieces that RunPiece handles. Each piece is stored in the input lines, goes
 * through the pre-delay into the tanks or the network, then through the equaliser and the stereo
 * stages. Changes of room or quality crossfade between engines, and an engine that isn't heard is
 * skipped and starts afresh when it returns. The work buffers are shared between these steps, so
 * their order matters.
 */
#include "effects/reverb/velvet/VelvetVerbFX.h"
#include "dsp/FiniteSound.h"
#include <cmath>
#include <stdexcept>

inline namespace vxdsp {

const long CVelvetVerbFX::kEQTypes[kEQBands] = {
    eBQHighPass, eBQLowShelf2, eBQPeak, eBQPeak, eBQHighShelf2, eBQLowPass
};

static constexpr float kMaxPreDelay = 4.0f; // s: a half note at 30 beats a minute

// Called from the initialiser list, so a bad configuration throws before the base class and the
// members are built. One input with two outputs passes; two inputs with one output don't.
static long CheckedOutputs(long lInputs, long lOutputs)
{
    if (lInputs > lOutputs || lOutputs > 2)
        throw std::invalid_argument("configuration issue");
    return lOutputs;
}

CVelvetVerbFX::CVelvetVerbFX(float fFs, long lInputs, long lOutputs)
    : CBasicFX(fFs, lInputs, CheckedOutputs(lInputs, lOutputs), nullptr, kMaxFrames), m_ProcData(kMaxFrames, fFs, 1L),
      m_Tank(fFs), m_LowTank(fFs), m_Network(m_ProcData, 2, { .m_fPreDelay = 0.0f }),
      m_OutputEQ(2, kEQBands, m_ProcData, true, false), m_SideEQ(1, 1, m_ProcData, true, false),
      m_Analyzer(m_ProcData, 2, kSpectrumPoints, 12)
{
    for (size_t c = 0; c < 2; ++c) {
        // RunPiece writes a whole piece before ReadInputs reads from it, so the line must reach
        // back by the longest delay and one more piece.
        m_aInputs[c].Allocate(long(kMaxPreDelay * fFs) + kMaxFrames, c);
        m_aPreDelays[c].Allocate(long(kMaxPreDelay * fFs), kMaxFrames);
    }
    m_DelayFade.SetLength(CGlide::Frames(30.0f, fFs));
    m_Open.SetLength(CGlide::Frames(200.0f, fFs));
    for (CGlide* p : { &m_Joins, &m_TankShare, &m_LowShare, &m_TankInput, &m_LowInput, &m_NetworkInput, &m_Dry, &m_Wet,
                       &m_EQShare })
        p->SetLength(CGlide::Frames(20.0f, fFs));
    // The network's own pre-delay stays at 0 because m_aPreDelays already delays the input of all
    // engines.
    m_Network.SetDiffusion(0.0f);
    m_Network.SetPreDelay(0.0f);
    for (long c = 0; c < 2; ++c) {
        // The equaliser works in place, so RunPiece keeps a copy of its input for the crossfade.
        // The analyser reads m_aaOther, which the engines and that copy use later in the same
        // piece.
        m_OutputEQ.SetInput(c, m_aaWet[c]);
        m_OutputEQ.SetOutput(c, m_aaWet[c]);
        m_Analyzer.SetInput(c, m_aaOther[c]);
    }
    for (int i = 0; i < kEQBands; ++i) {
        m_OutputEQ.SetType(-1, i, kEQTypes[i], true);
        m_OutputEQ.SetActive(-1, i, false, false);
        m_OutputEQ.SetGlideTime(-1, i, 20.0f);
    }
    // One very broad peak for the side signal; Set changes just its gain. It is tied to
    // m_aaWet[1], which holds the side signal only between the two turns in RunPiece.
    m_SideEQ.SetType(-1, 0, eBQPeak, false);
    m_SideEQ.SetFrequency(-1, 0, 500.0f, false);
    m_SideEQ.SetQ(-1, 0, 0.1f, -3.0f, true);
    m_SideEQ.SetGlideTime(-1, 0, 20.0f);
    m_SideEQ.SetInput(0, m_aaWet[1]);
    m_SideEQ.SetOutput(0, m_aaWet[1]);
    if (lOutputs > 1)
        m_pMonoMaker = std::make_unique<CMonoMaker>(m_ProcData);
    m_Analyzer.SetOrder(12);
    m_Analyzer.SetOverlap(4);
    m_Analyzer.SetPeakDecay(1000.0f);
}

static const TRoomType& RoomType(long lRoom) { return kRoomTypes[std::clamp(lRoom, 0L, kNumVelvetRooms - 1)]; }

// Negative: the reverb can't be that early
long CVelvetVerbFX::WetDelay(float fPreDelay, bool bMonoLows, long lRoom, EQuality eQuality, float fFs)
{
    // These stages make the wet sound late by themselves, so their frames are taken off the
    // pre-delay. At 48 kHz a pre-delay of 8 ms is 384 frames; if the stages took 500 frames, the
    // result would be -116. The shell reports its latency from the same function, so both callers
    // must pass matching arguments.
    const bool bLowTank = RoomType(lRoom).m_bTank && eQuality == kLow;
    return long(std::clamp(0.001f * fPreDelay, 0.0f, kMaxPreDelay) * fFs) -
           (bMonoLows ? CMonoMaker::DelayWhenOn(fFs) : 0) - (bLowTank ? CLowRateVerb::LatencyAt(fFs) : 0);
}

void CVelvetVerbFX::Set(const TSettings& s)
{
    const TRoomType& room = RoomType(s.m_lRoom);
    const TRoomSound sound = room.Sound(s.m_Macros);
    m_TankShare.Set(room.m_bTank ? 1.0f : 0.0f);
    m_Open.Set(room.m_bTank && s.m_bFreeze ? 0.0f : 1.0f);
    // Just the engines of the chosen room get the new settings. One that is fading out keeps its
    // old sound until it is gone.
    if (room.m_bTank)
        SetTank(s, room, sound);
    else
        SetNetwork(s, room, sound);

    // Without a mono maker, which means with one output, the setting is dropped here so that its
    // delay isn't counted either.
    const bool bMonoLows = s.m_bMonoLows && m_pMonoMaker;
    const long lWet = WetDelay(s.m_fPreDelay, bMonoLows, s.m_lRoom, s.m_eQuality, m_fFs);
    // At most one of the first two delays is above 0: 384 delays the reverb by 384 frames, -116
    // delays the dry sound by 116. The analyser listens 20 ms before the reverb does; at 48 kHz a
    // wet delay of 4800 gives 3840. OnProcess takes these values over when no delay fade is
    // running.
    m_NextDelays = { std::max(lWet, 0L), std::max(-lWet, 0L), std::max(lWet - long(0.02f * m_fFs), 0L) };
    // A frozen tail doesn't decay: sound that is still in the pre-delay would pile up in it. So this sound is lowered
    // to the level that it would have in a decaying tail.
    const float fOnTheWay = float(m_NextDelays.m_lWet) / m_fFs, fHeld = s.m_Macros[EMacro::Decay] / 13.8f; // s
    // With a decay of 1.38 s, fHeld is 0.1 s. A pre-delay of 0.4 s then gives the square root of
    // 0.25, so what is left in the pre-delay joins the tail at half its level. Pre-delays up to
    // 0.1 s join at full level.
    m_Joins.Set(room.m_bTank && s.m_bFreeze && fOnTheWay > fHeld ? std::sqrt(fHeld / fOnTheWay) : 1.0f);
    if (m_pMonoMaker)
        m_pMonoMaker->Set(bMonoLows, s.m_fMonoHz);
    // CVelvetVerb treats widths above 100 like 100, so the rest is made here by lifting the side
    // signal: a width of 150 gives 3 dB, and anything up to 100 gives 0 dB.
    const float fWider = std::max(sound.m_fLateWidth - 100.0f, 0.0f);
    m_SideEQ.SetGaindB(-1, 0, 0.06f * fWider, true);

    // With two outputs the wet level falls off faster below 30 %
    m_Dry.Set(s.m_fDry);
    // With two outputs a level of 0.5 gives a gain of 1, 0.3 gives 0.6 and 0.1 gives 0.16. With
    // one output the factor of 2 is left out, since RunPiece adds both wet channels together
    // there.
    m_Wet.Set(m_lNumOutputs == 1 ? s.m_fWet : 2.0f * s.m_fWet * std::min(s.m_fWet + 0.7f, 1.0f));
}

void CVelvetVerbFX::SetTank(const TSettings& s, const TRoomType& room, const TRoomSound& sound)
{
    CVelvetVerb::TSettings t;
    t.m_Early.m_Pattern = { .m_fSeed = room.m_fPattern,
                            .m_fSize = sound.m_fEarlySize,
                            .m_fDistance = sound.m_fEarlyMinDistance,
                            .m_fDensity = sound.m_fEarlyDensity,
                            .m_fDecay = sound.m_fEarlyDecay,
                            .m_fAttack = sound.m_fEarlyAttack };
    t.m_Early.m_fCrossfeed = sound.m_fEarlyCrossfeed;
    t.m_Early.m_fDiffusion = sound.m_fEarlyDiffusion;
    t.m_Early.m_fLowCut = sound.m_fEarlyLowCut;
    t.m_Early.m_fHighCut = sound.m_fEarlyHighCut;
    t.m_Early.m_fReversed = sound.m_fFxMix;
    t.m_Early.m_fReversedTime = std::max(sound.m_fFxTime, 100.0f);
    t.m_Early.m_Swing = { long(sound.m_fEarlyModWave), sound.m_fEarlyModAmount, sound.m_fEarlyModFreq, 0.5f };

    CReverbTank::TSettings& tank = t.m_Late.m_Tank;
    tank.m_lPaths = long(sound.m_fLateNumTankPaths);
    tank.m_fDecay = s.m_Macros[EMacro::Decay];
    tank.m_fDelayFactor = sound.m_fLateDelayFactor;
    tank.m_fAttack = sound.m_fLateAttack;
    tank.m_fOffset = sound.m_fLatePredelayOffset;
    tank.m_fFront = sound.m_fDecayDiff1;
    tank.m_fBack = sound.m_fDecayDiff2;
    std::copy_n(s.m_aDamping, CReverbTank::kBands, tank.m_aBands);
    t.m_Late.m_lAllpasses = long(sound.m_fLateNumInputAllpass);
    t.m_Late.m_fFirstHalf = sound.m_fInputDiff1;
    t.m_Late.m_fSecondHalf = sound.m_fInputDiff2;
    t.m_Late.m_fLowCut = sound.m_fLateLowCut;
    t.m_Late.m_fHighCut = sound.m_fLateHighCut;
    t.m_Late.m_Swing = s.m_Swing;

    t.m_fEarlyLevel = sound.m_fEarlyLevel;
    t.m_fLateLevel = sound.m_fLateLevel;
    t.m_fEarlyWidth = sound.m_fEarlyWidth;
    t.m_fLateWidth = sound.m_fLateWidth;
    t.m_fEarlyIntoLate = sound.m_fEarlyIntoLate;
    t.m_fBalance = s.m_fBalance;
    // Both tanks get the same settings, whichever is playing, so that a change of quality needs no
    // more than a move of m_LowShare.
    m_Tank.Set(t);
    m_Tank.SetDoubleRate(s.m_eQuality == kUltra);
    m_Tank.SetFreeze(s.m_bFreeze);
    m_LowTank.Set(t);
    m_LowTank.SetFreeze(s.m_bFreeze);
    m_LowShare.Set(s.m_eQuality == kLow ? 1.0f : 0.0f);
}

void CVelvetVerbFX::SetNetwork(const TSettings& s, const TRoomType& room, const TRoomSound& sound)
{
    m_Network.SetQuality(s.m_eQuality);
    // For rooms of the network the pattern is a room number; for rooms of the tank the same field
    // is a seed.
    m_Network.SetRoomType(int(room.m_fPattern));
    m_Network.SetDecayTime(sound.m_fNetDecayTime);
    m_Network.SetRoomSize(sound.m_fNetRoomSize);
    m_Network.SetAttack(sound.m_fNetAttack);
    m_Network.SetSpread(sound.m_fNetSpread);
    m_Network.SetDensity(sound.m_fNetDensity);
    m_Network.SetRoomWidth(sound.m_fNetRoomWidth);
    m_Network.SetEchoIntensity(sound.m_fNetEchoIntensity);
    m_Network.SetEchoSize(sound.m_fNetEchoSize);
    m_Network.SetEarlyLevel(sound.m_fEarlyLevel);
    m_Network.SetLateLevel(sound.m_fLateLevel);
    m_Network.SetEarlyLateMix(s.m_fBalance);
    m_Network.SetEarlyLowCutFreq(sound.m_fEarlyLowCut);
    m_Network.SetEarlyHighCutFreq(sound.m_fEarlyHighCut);
    m_Network.SetLateLowCutFreq(sound.m_fLateLowCut);
    m_Network.SetLateHighCutFreq(sound.m_fLateHighCut);
    m_Network.SetModulationAmount(s.m_Swing.m_fAmount);
    m_Network.SetModulationFreq(s.m_Swing.m_fHz);
    // The network takes two crossovers and two ratios, so it uses the first and the last damping
    // band and ignores the two in the middle and all Qs. The shell hides the parameters that have
    // no effect here; keep both in step.
    m_Network.SetCrossLoMidFreq(s.m_aDamping[0].m_fHz);
    m_Network.SetDampingLoRatio(s.m_aDamping[0].m_fRatio);
    m_Network.SetCrossMidHiFreq(s.m_aDamping[3].m_fHz);
    m_Network.SetDampingHiRatio(s.m_aDamping[3].m_fRatio);
}

void CVelvetVerbFX::Reset()
{
    for (long c = 0; c < 2; ++c) {
        // The frame counter runs on over a reset, so the lines are told at which count they begin.
        m_aInputs[c].Begin(m_uNow);
        m_aPreDelays[c].Reset();
    }
    m_Tank.Reset();
    m_LowTank.Reset();
    m_Network.Reset();
    m_OutputEQ.Reset();
    m_SideEQ.Reset();
    if (m_pMonoMaker)
        m_pMonoMaker->Reset();
    m_Analyzer.Reset();
    for (CGlide* p : { &m_Open, &m_Joins, &m_TankShare, &m_LowShare, &m_Dry, &m_Wet, &m_EQShare })
        p->Jump();
    // The engines were just cleared, so their inputs open at once. A value of 0 would make FadeIn
    // reset them a second time.
    for (CGlide* p : { &m_TankInput, &m_LowInput, &m_NetworkInput })
        p->JumpTo(1.0f);
    m_DelayFade.Stop();
    m_bFresh = true;
}

long CVelvetVerbFX::OnProcess(TProcessInfo* pInfo)
{
    if (m_bFresh) {
        Reset(); // settings made since the last reset apply from the first frame on
        // With all three equal, the first block starts at the new delays without a crossfade.
        m_OldDelays = m_Delays = m_NextDelays;
        // Cleared last, because Reset sets the flag again.
        m_bFresh = false;
    }
    for (long lDone = 0, n; lDone < pInfo->m_lFrames; lDone += n) {
        // A running fade is finished before the next one starts. Delays set in the meantime
        // replace each other, and the latest ones are taken then.
        if (!m_DelayFade.Moves() && m_Delays != m_NextDelays) {
            m_Delays = m_NextDelays;
            m_DelayFade.Start();
        }
        // A piece must not be longer than kMaxFrames, which is all that the buffers of RunPiece
        // hold.
        n = m_DelayFade.Next(pInfo->m_lFrames - lDone);
        RunPiece(pInfo, lDone, n);
        m_uNow += size_t(n);
        // At the end of the fade both read positions are the same again, until the next change.
        if (m_DelayFade.Advance(n))
            m_OldDelays = m_Delays;
    }
    return pInfo->m_lFrames;
}

// Reads the stored input at one of the delays, chosen by pDelay, and crossfades from its old to
// its new value. The current piece must already be in the lines.
void CVelvetVerbFX::ReadInputs(long TDelays::*pDelay, const TPlanShare<float>& share, float* const (&apOut)[2],
                               long lFrames)
{
    for (long c = 0; c < 2; ++c)
        for (long lDone = 0, n; lDone < lFrames; lDone += n) {
            n = std::min(lFrames - lDone, CReverbLine<float>::kMaxFrames);
            float aRead[CReverbLine<float>::kMaxFrames];
            // The samples are taken from the returned pointer, which need not be aRead.
            const float* const p = m_aInputs[c].Read(m_uNow + size_t(lDone), m_OldDelays.*pDelay, m_Delays.*pDelay,
                                                     share.From(lDone), aRead, n);
            std::copy_n(p, n, apOut[c] + lDone);
        }
}

void CVelvetVerbFX::RunPiece(TProcessInfo* pInfo, long lFrom, long lFrames)
{
    // The equalisers, the network and the analyser are run without a frame count, so the length of
    // the piece has to be set here first.
    m_ProcData.BeginBlock(lFrames);
    for (long c = 0; c < 2; ++c) {
        // With one input, both channels read it. The input is copied before any output of this
        // piece is written, so both may share memory.
        CopyFinite(pInfo->m_ppInputs[std::min(c, m_lNumInputs - 1)] + lFrom, m_aaIn[c], lFrames);
        for (long lDone = 0, n; lDone < lFrames; lDone += n) {
            n = std::min(lFrames - lDone, CReverbLine<float>::kMaxFrames);
            m_aInputs[c].Write(m_uNow + size_t(lDone), m_aaIn[c] + lDone, n);
        }
    }
    const TPlanShare<float> share = m_DelayFade.Share<float>();
    // Has to come before the rooms, because it uses m_aaOther as its buffer and they overwrite it.
    if (m_bAnalyses)
        Analyse(share, lFrames);
    const TRamp open = m_Open.Next(lFrames), joins = m_Joins.Next(lFrames);
    for (long c = 0; c < 2; ++c) {
        // Closing the input ahead of the pre-delay keeps new sound out of a frozen tail. What is
        // already in the pre-delay still comes out and is lowered by m_Joins.
        open.Scale(m_aaIn[c], m_aaIn[c], lFrames);
        m_aPreDelays[c].Process(m_aaIn[c], m_aaIn[c], m_OldDelays.m_lWet, m_Delays.m_lWet, share, lFrames);
        joins.Scale(m_aaIn[c], m_aaIn[c], lFrames);
    }
    RunRooms({ m_aaIn[0], m_aaIn[1] }, { m_aaWet[0], m_aaWet[1] }, lFrames);
    // The engines are done with m_aaIn, so it now takes the dry sound, read from the untouched
    // input at its own delay.
    ReadInputs(&TDelays::m_lDry, share, { m_aaIn[0], m_aaIn[1] }, lFrames);

    if (const TRamp eq = m_EQShare.Next(lFrames); !eq.Is(0.0f)) {
        for (long c = 0; c < 2; ++c)
            std::copy_n(m_aaWet[c], lFrames, m_aaOther[c]);
        m_OutputEQ.Process();
        // The copy is needed only while the equaliser fades in or out. At a steady share of 1 its
        // output stays as it is.
        for (long c = 0; eq.Moves() && c < 2; ++c)
            eq.Mix(m_aaOther[c], m_aaWet[c], m_aaWet[c], lFrames);
    } else {
        m_OutputEQ.Reset(); // starts from silence when it is switched on again
    }
    const TRamp dry = m_Dry.Next(lFrames), wet = m_Wet.Next(lFrames);
    if (m_lNumOutputs == 1) {
        for (long i = 0; i < lFrames; ++i)
            m_aaWet[0][i] += m_aaWet[1][i];
    } else {
        m_pMonoMaker->Process({ m_aaWet[0], m_aaWet[1] }, lFrames);
        // The same step undoes itself, since the factor applied twice gives a half and the sums
        // double: 1 and 0 become 0.707 and 0.707, then 1 and 0 again.
        const auto turn = [&] { // left and right into middle and side, and back
            for (long i = 0; i < lFrames; ++i) {
                const float fLeft = m_aaWet[0][i], fRight = m_aaWet[1][i];
                m_aaWet[0][i] = 0.70710677f * (fLeft + fRight);
                m_aaWet[1][i] = 0.70710677f * (fLeft - fRight);
            }
        };
        if (!m_SideEQ.IsIdle()) {
            turn();
            m_SideEQ.Process();
            turn();
        }
    }
    for (long c = 0; c < m_lNumOutputs; ++c) {
        float* const pOut = pInfo->m_ppOutputs[c] + lFrom;
        dry.Scale(m_aaIn[c], pOut, lFrames);
        wet.Add(m_aaWet[c], pOut, lFrames);
    }
}

// The input of an engine, which fades in when the engine begins to play
template <class T>
static void FadeIn(T& engine, CGlide& input, const float* const (&apIn)[2], float* const (&apOut)[2], long lFrames)
{
    if (input.Value() == 0.0f) // the engine was off, and holds an old tail
        engine.Reset();
    const TRamp fade = input.To(1.0f, lFrames); // a sudden start would go round as a click
    for (long c = 0; c < 2; ++c)
        fade.Scale(apIn[c], apOut[c], lFrames);
}

void CVelvetVerbFX::RunTank(float* const (&apIn)[2], float* const (&apOut)[2], long lFrames)
{
    const TRamp low = m_LowShare.Next(lFrames);
    float aaIn[2][kMaxFrames];
    // An input value of 0 marks an engine as off, and FadeIn takes that as the sign to clear its
    // old tail. While the share moves, both tanks run and are mixed.
    if (low.Is(1.0f)) {
        m_TankInput.JumpTo(0.0f);
    } else {
        FadeIn(m_Tank, m_TankInput, { apIn[0], apIn[1] }, { aaIn[0], aaIn[1] }, lFrames);
        m_Tank.Process({ aaIn[0], aaIn[1] }, apOut, lFrames);
    }
    if (low.Is(0.0f)) {
        m_LowInput.JumpTo(0.0f);
        return;
    }
    FadeIn(m_LowTank, m_LowInput, { apIn[0], apIn[1] }, { aaIn[0], aaIn[1] }, lFrames);
    m_LowTank.Process({ aaIn[0], aaIn[1] }, { m_aaOther[0], m_aaOther[1] }, lFrames);
    for (long c = 0; c < 2; ++c)
        low.Mix(apOut[c], m_aaOther[c], apOut[c], lFrames);
}

void CVelvetVerbFX::RunRooms(float* const (&apIn)[2], float* const (&apOut)[2], long lFrames)
{
    const TRamp tank = m_TankShare.Next(lFrames);
    if (tank.Is(0.0f)) {
        m_TankInput.JumpTo(0.0f);
        m_LowInput.JumpTo(0.0f);
        // No tank is heard, so the share can go straight to its target. The next room with a tank
        // then starts in the right one instead of crossfading from the other.
        m_LowShare.Jump();
    } else {
        RunTank(apIn, apOut, lFrames);
    }
    if (tank.Is(1.0f)) {
        m_NetworkInput.JumpTo(0.0f);
        return;
    }
    float aaIn[2][kMaxFrames];
    // RunTank has finished with m_aaOther by now, so the network may write to it.
    FadeIn(m_Network, m_NetworkInput, { apIn[0], apIn[1] }, { aaIn[0], aaIn[1] }, lFrames);
    for (long c = 0; c < 2; ++c) {
        m_Network.SetInput(c, aaIn[c]);
        m_Network.SetOutput(c, m_aaOther[c]);
    }
    m_Network.Process();
    for (long c = 0; c < 2; ++c)
        tank.Mix(m_aaOther[c], apOut[c], apOut[c], lFrames);
}

void CVelvetVerbFX::Analyse(const TPlanShare<float>& share, long lFrames)
{
    ReadInputs(&TDelays::m_lAnalyzer, share, { m_aaOther[0], m_aaOther[1] }, lFrames);
    m_Analyzer.Process();
    if (m_Analyzer.HasAnalysed())
        m_bNewSpectrum = true;
}

float const* CVelvetVerbFX::TakeSpectrum(float const* pHz)
{
    // Cleared before the spectrum is read: one that is finished in the meantime raises the flag
    // again and isn't missed.
    m_bNewSpectrum = false;
    m_Analyzer.SetFrequencyTable(pHz);
    return m_Analyzer.GetSpectrumGraph(kSpectrumPoints, -1);
}
}
