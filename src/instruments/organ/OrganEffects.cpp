/*
 * Turns a mono block of organ sound into the output channels. Process works in place: the
 * expression comes first, then three effects in the order that the chain number picks, then the
 * front reverb; a separate pedal signal joins before the speaker, and a rear reverb works on the
 * finished outputs. Flags hold the reverb's switch, its place and whether there is a cabinet, and
 * ShareReverb must run after a change to one of them to choose again between air and a room. Drive
 * and tone go to both distortions and room settings to both rooms, so that switching between them
 * keeps the settings.
 */
#include "instruments/organ/OrganEffects.h"
#include "dsp/Units.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <utility>

inline namespace vxdsp {

COrganEffects::COrganEffects(CProcData& procData, long lOutputs, bool bSimple)
    : m_Expression(procData), m_Wah(procData, 1), m_Rotary(procData, lOutputs, !bSimple), m_ProcData(procData),
      m_lOutputs(lOutputs), m_EQ(1, 3, procData, true, false), m_Distortion(procData), m_Tubes(procData, 1, 4, 7),
      m_ReverbBefore(procData.m_fFs, 1, 1), m_ReverbBehind(procData.m_fFs, lOutputs, lOutputs), m_Air(procData)
{
    static constexpr struct
    {
        long m_lType;
        float m_fHz, m_fQ;
    } kBands[] = { { eBQPeak, 100.0f, 2.0f }, { eBQPeak, 1400.0f, 1.0f }, { eBQHighShelf2, 2500.0f, 1.0f } };
    for (int i = 0; i < 3; ++i) {
        m_EQ.SetType(0, i, kBands[i].m_lType, false);
        m_EQ.SetFrequency(0, i, kBands[i].m_fHz, false);
        m_EQ.SetQ(0, i, kBands[i].m_fQ, -3.0f, false);
        m_EQ.SetGlideTime(0, i, 20.0f);
        SetEQ(i, 0.0f);
    }
    m_Wah.SetFxLeveldB(0.0f);
    m_Wah.SetAutoGainDepth(0.4f);
    for (const long lType : { 4L, long(kHardTubes), long(kSoftTubes) })
        SetDistortionType(lType); // finds the tubes' operating points
    // Back to a type below kVariTypes, or m_lDistortion would stay at the last tube type of the
    // loop.
    SetDistortionType(0);
    SetDrive(0.0f);
}

// The rooms and the air aren't touched here, so a change of chain leaves their tails alone; Reset
// clears them as well.
void COrganEffects::JumpToLevels()
{
    m_Expression.Reset();
    for (CGen* p : std::initializer_list<CGen*>{ &m_EQ, &m_Wah, &m_Distortion, &m_Tubes })
        p->Reset();
    m_Wah.Start();
    m_Rotary.Restart();
}

void COrganEffects::Reset()
{
    JumpToLevels();
    m_Rotary.Reset();
    m_ReverbBefore.Reset();
    m_ReverbBehind.Reset();
    m_Air.Reset();
}

// Settings

// The lows are 4 dB up when the equaliser is off, too: songs rely on it
void COrganEffects::SetEQ(int iBand, float fdB) { m_EQ.SetGaindB(0, iBand, iBand == 0 ? fdB + 4.0f : fdB, true); }
void COrganEffects::SetEQLevel(float fdB) { m_EQ.SetGain(0, 0, GainFromDb(fdB), true); }

void COrganEffects::SetDistortionType(long lType)
{
    m_lDistortion = lType;
    if (lType < kVariTypes) {
        m_Distortion.SetType(lType);
        return;
    }
    static constexpr struct
    {
        CTubePowerAmp::eMode m_eMode;
        float m_fDrive;
    } kStages[] = { { CTubePowerAmp::eV3, 4.0f }, { CTubePowerAmp::eV2, 2.0f }, { CTubePowerAmp::eV1, 2.0f } };
    // Types 3, 4 and 5 pick rows 0, 1 and 2. A higher number, such as 7, gets the last row instead
    // of reading past the table.
    const auto& stage = kStages[std::min(lType, long(kHardTubes)) - kSoftTubes];
    m_Tubes.SetPhaseSplitter(stage.m_eMode);
    m_Tubes.SetPowerStage(stage.m_eMode);
    m_Tubes.SetInterstageDrive(stage.m_fDrive);
    m_Tubes.CalcResetValues(int(lType)); // values that were found before are only recalled
    m_Tubes.Reset();
}

void COrganEffects::SetChain(long lChain)
{
    // The exchange stores the new number and compares the old one, so choosing the same chain
    // again doesn't interrupt the sound.
    if (std::exchange(m_lChain, lChain) != lChain)
        JumpToLevels(); // effects that stood still would ring on
}

void COrganEffects::SetDrive(float f)
{
    m_Distortion.SetDrive(f);
    m_Distortion.SetMix(f > 0.0f ? 1.0f : 0.0f);
    // Drive and post-drive move against each other: they are -9 and 3.5 at half drive, 0 and 1 at
    // full drive.
    m_Tubes.SetDrive(18.0f * f - 18.0f);
    m_Tubes.SetPostDrive(6.0f - 5.0f * f);
    m_Tubes.SetMix(f > 0.0f ? 1.0f : 0.0f);
}

void COrganEffects::SetTone(float fdB)
{
    m_Distortion.SetTone(fdB);
    m_Tubes.SetTone(fdB);
}

void COrganEffects::SetReverb(bool bOn, long lMode, float fIntensity)
{
    using R = CVovorVerb;
    static constexpr struct
    {
        float m_fPreDelay, m_fReflectivity, m_fRoomSize, m_fDamping, m_fLowCut, m_fDensity;
    } kModes[] = { { 0, 51, 10, 1600, 500, 33 },   { 15, 33, 50, 1600, 500, 50 },  { 24, 17, 100, 1600, 500, 71 },
                   { 33, 47, 130, 1600, 500, 60 }, { 64, 73, 200, 1600, 500, 77 }, { 10, 64, 32, 5800, 410, 77 } };
    // The rows follow EReverb from kBox to kSpring. Numbers outside them, kAir among them, take
    // the row of kBig, which is the room that ShareReverb falls back on when air can't be used.
    const auto& mode = kModes[lMode < 0 || lMode > kSpring ? long(kBig) : lMode];
    m_bReverb = bOn;
    m_lReverb = lMode;
    m_fReverb = fIntensity;
    const std::pair<long, float> aValues[] = { { R::kDry, 100.0f },
                                               { R::kPreDelay, mode.m_fPreDelay },
                                               { R::kReflectivity, mode.m_fReflectivity },
                                               { R::kRoomSize, mode.m_fRoomSize },
                                               { R::kDamping, mode.m_fDamping },
                                               { R::kLowCut, mode.m_fLowCut },
                                               { R::kDensity, mode.m_fDensity } };
    for (const auto& [lID, fValue] : aValues) {
        m_ReverbBefore.Coefficients(lID, fValue);
        m_ReverbBehind.Coefficients(lID, fValue);
    }
    ShareReverb();
}

// Chooses air or a room. Without a cabinet there is no air behind it, but a big room.
void COrganEffects::ShareReverb()
{
    // With kAir chosen and no cabinet, a reverb in front still uses air, but one behind gives
    // false here and the rooms take over.
    const bool bAir = m_lReverb == kAir && (m_bRotary || !m_bReverbBehind);
    // Per cent become a factor: 50 gives 0.5. The level is 0 whenever a room is used, because
    // Reverberate runs the air after the room in any case.
    m_Air.SetReverbLevel(m_bReverb && bAir ? 0.01f * m_fReverb : 0.0f);
    for (CVovorVerb* p : { &m_ReverbBefore, &m_ReverbBehind }) {
        p->Coefficients(CVovorVerb::kWet, m_fReverb);
        p->SetUsed(m_bReverb && !bAir);
    }
}

void COrganEffects::SetReverbBehind(bool b)
{
    // Compared before the flag is overwritten, so that setting the same place again doesn't cut
    // the tail.
    const bool bMoved = b != m_bReverbBehind;
    m_bReverbBehind = b;
    ShareReverb();
    // Only the room that is about to be heard needs clearing; the other is cleared when its turn
    // comes. The air serves both places, so it is cleared either way.
    if (bMoved) { // the reverbs still hold the last sound that they heard
        (b ? m_ReverbBehind : m_ReverbBefore).Reset();
        m_Air.Reset();
    }
}

void COrganEffects::SetCabinet(long lType)
{
    // Has to be set before ShareReverb, which reads it to decide whether air is possible behind
    // the speaker.
    m_bRotary = lType != 0;
    ShareReverb();
    m_Rotary.SetCabinetType(lType);
}

// Sound

void COrganEffects::Run(EEffect e, float* pInOut)
{
    // The casts give the branches one common type. A kDistortion reaches the last two, where the
    // chosen type decides between CVariDistortion and the tubes.
    CGen* const p = e == kEQ                     ? static_cast<CGen*>(&m_EQ)
                    : e == kWah                  ? static_cast<CGen*>(&m_Wah)
                    : m_lDistortion < kVariTypes ? static_cast<CGen*>(&m_Distortion)
                                                 : &m_Tubes;
    p->SetInput(0, pInOut);
    p->SetOutput(0, pInOut);
    p->Process();
}

void COrganEffects::Reverberate(CVovorVerb& room, float** ppInOut, long lChannels)
{
    // Input and output are the same buffers, so the air below picks up what the room has left in
    // them.
    TProcessInfo info(m_ProcData.m_lPosition, m_ProcData.m_lFrames, ppInOut, ppInOut);
    room.Process(&info);
    for (long c = 0; c < lChannels; ++c) {
        m_Air.SetInput(c, ppInOut[c]);
        m_Air.SetOutput(c, ppInOut[c]);
    }
    m_Air.AirProcess(0, int(lChannels));
}

void COrganEffects::Process(float* pSound, const float* pPedal, float** ppOut)
{
    // Indexed by the chain number. The empty row is filled with zeros, which read as kEQ three
    // times, so Process has to skip it by its number.
    static constexpr EEffect kChains[][3] = { { kEQ, kWah, kDistortion }, { kEQ, kDistortion, kWah },
                                              { kWah, kDistortion, kEQ }, { kDistortion, kEQ, kWah },
                                              {}, // bypass
                                              { kWah, kEQ, kDistortion }, { kDistortion, kWah, kEQ } };
    constexpr long kBypass = 4;
    const auto uFrames = Vec::TLen(m_ProcData.m_lFrames);

    // Comes before the chain, so the swell pedal also changes how hard the distortion is driven.
    // It still works when the chain is bypassed.
    m_Expression.Process(pSound);
    // A number outside the table acts like the bypass.
    if (m_lChain >= 0 && m_lChain < std::ssize(kChains) && m_lChain != kBypass)
        for (const EEffect e : kChains[m_lChain])
            Run(e, pSound);
    // Still mono here, and the separate pedal sound isn't in it yet: that gets no front reverb,
    // but does get the speaker and the rear reverb.
    if (!m_bReverbBehind)
        Reverberate(m_ReverbBefore, &pSound, 1);
    if (pPedal)
        Vec::Add(pSound, pPedal, pSound, uFrames);

    if (m_bRotary) {
        m_Rotary.SetInput(0, pSound);
        for (long c = 0; c < m_lOutputs; ++c)
            m_Rotary.SetOutput(c, ppOut[c]);
        m_Rotary.Process();
    } else {
        // Keeps the rotors turning while no cabinet is heard, so they haven't stood still when one
        // is chosen again.
        m_Rotary.ProcessModulation();
        // Without a cabinet each output gets the same mono signal, at 0.8 of its level if the
        // reverb is in front.
        for (long c = 0; c < m_lOutputs; ++c)
            Vec::Scale(pSound, m_bReverbBehind ? 1.0f : 0.8f, ppOut[c], uFrames);
    }
    if (m_bReverbBehind)
        Reverberate(m_ReverbBehind, ppOut, m_lOutputs);
}
}
