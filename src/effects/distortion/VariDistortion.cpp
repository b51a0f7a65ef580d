/*
 * Distorts one channel in two stages, each a gliding gain, a tube curve and a 20 Hz high-pass,
 * between a tone shelf and its inverse. SetType and SetDrive fill the stages from a table and let
 * CalcGain find an output level to offset the drive; SetStage changes one stage until the next
 * SetDrive overwrites it. Process builds the wet sound in m_Wet, which leaves the input untouched
 * for the mix at the end.
 */
#include "effects/distortion/VariDistortion.h"
#include "dsp/Units.h"
#include "effects/distortion/WaveShaperCurves.h"
#include "platform/VectorDSP.h"

inline namespace vxdsp {

namespace {
struct TVariDistortionType
{
    // The drive runs linearly: the second stage of kBity goes from 3.0 at 0 to 3.0 - 2.05 = 0.95
    // at 1.
    float m_aBias[2], m_aDrive[2], m_aDrivePerUnit[2]; // by stage; the drive at 0, and what is added up to 1
};
} // namespace
static constexpr TVariDistortionType kTypes[] = {
    { { 0.165f,  0.155f },  { 0.08f, 0.15f },  { 0.22f, 0.0f } },
    { { 0.25f,   0.25f },   { 0.03f, 3.0f },   { 0.27f, -2.05f } },
    { { -0.055f, -0.105f }, { 0.14f, 0.094f }, { 0.0f,  0.856f } },
};

CVariDistortion::CVariDistortion(CProcData& procData)
    : CGen(procData), m_fHighPass(COnePole::Weight(20.0f, procData.m_fFs)), m_Wet(size_t(procData.m_lMaxFrames)),
      m_Work(size_t(procData.m_lMaxFrames))
{
    for (CGlide* p : { &m_aStages[0].m_Gain, &m_aStages[1].m_Gain, &m_Mix, &m_Level, &m_Emphasis.m_Lift,
                       &m_Emphasis.m_Weight, &m_DeEmphasis.m_Lift, &m_DeEmphasis.m_Weight })
        p->SetLength(CGlide::Frames(20.0f, procData.m_fFs));
    m_Mix.Set(1.0f);
    SetTone(0.0f);
}

void CVariDistortion::SetType(long lType)
{
    m_lType = lType >= kGrowl && lType <= kNasty ? lType : kGrowl;
    for (int i = 0; i < 2; ++i)
        m_aStages[i].m_fBias = kTypes[m_lType].m_aBias[i];
    // Needs the biases set above, since it measures the level through CalcGain. Reset comes last
    // so that the new gains and level jump instead of gliding.
    SetDrive(m_fDrive);
    Reset();
}

void CVariDistortion::SetDrive(float f)
{
    m_fDrive = Clamp(f, 0.0f, 1.0f);
    for (int i = 0; i < 2; ++i)
        m_aStages[i].m_fDrive = kTypes[m_lType].m_aDrive[i] + m_fDrive * kTypes[m_lType].m_aDrivePerUnit[i];
    CalcGain();
}

void CVariDistortion::SetStage(int i, float fDrive, float fBias)
{
    m_aStages[i].m_fDrive = fDrive;
    m_aStages[i].m_fBias = fBias;
    CalcGain();
}

void CVariDistortion::SetPreGain(float fDB) { m_fPreGain = GainFromDb(fDB); }
void CVariDistortion::SetLevel(float fDB) { m_Level.Set(GainFromDb(fDB)); }
void CVariDistortion::SetTone(float fDB)
{
    m_Emphasis.Set(GainFromDb(fDB), m_pProcData.m_fFs);
    m_DeEmphasis.Set(GainFromDb(-fDB), m_pProcData.m_fFs);
}

// A shelf with the inverse gain undoes this one
void CVariDistortion::TShelf::Set(float fGain, float fFs)
{
    m_Lift.Set(fGain - 1.0f);
    // For a cut the corner falls with the gain, as the inverse of a boost demands: gain 0.5 puts
    // it at 500 Hz.
    m_Weight.Set(COnePole::Weight(1000.0f * std::min(fGain, 1.0f), fFs));
}
void CVariDistortion::TShelf::Run(const float* pIn, float* pOut, float* pWork, long lFrames)
{
    // The copy is taken before pOut is written, which is what lets pIn and pOut be one buffer.
    std::copy_n(pIn, lFrames, pWork);
    m_HighPass.HighPass(m_Weight.Next(lFrames), pWork, lFrames);
    if (pOut != pIn)
        std::copy_n(pIn, lFrames, pOut);
    m_Lift.Next(lFrames).Add(pWork, pOut, lFrames);
}

float CVariDistortion::TStage::Bend(float x) const
{
    CWSCoreTube curve;
    curve.Set(1.0f, m_fBias);
    return curve(x) - curve(0.0f);
}

// Sets the level so that a swing of 0.05 either way keeps its size
void CVariDistortion::CalcGain()
{
    const auto play = [this](float x) { return m_aStages[1].Bend(m_aStages[1].m_fDrive * m_aStages[0].Bend(x)); };
    // The pre-gain is left out of the probe. A swing of 0.2 gives a level of 0.5; no swing, as
    // with a drive of 0, gives 0 and so a silent wet path.
    const float fProbe = 0.05f * m_aStages[0].m_fDrive, fSwing = play(fProbe) - play(-fProbe);
    m_Level.Set(fSwing != 0.0f ? 0.1f / fSwing : 0.0f);
}

void CVariDistortion::Reset()
{
    for (int i = 0; i < 2; ++i) {
        m_aStages[i].m_Gain.JumpTo(GainOf(i));
        m_aStages[i].m_HighPass.Reset();
    }
    m_Mix.Jump();
    m_Level.Jump();
    for (TShelf* p : { &m_Emphasis, &m_DeEmphasis }) {
        p->m_Lift.Jump();
        p->m_Weight.Jump();
        p->m_HighPass.Reset();
    }
}

void CVariDistortion::Process()
{
    if (!m_lUsed)
        return;
    const int n = int(m_pProcData.m_lFrames);
    float* const pWet = m_Wet.data();
    m_Emphasis.Run(m_pInput, pWet, m_Work.data(), n);
    for (int s = 0; s < 2; ++s) {
        TStage& stage = m_aStages[s];
        stage.m_Gain.To(GainOf(s), n).Scale(pWet, pWet, n);
        CWSCoreTube curve;
        curve.Set(1.0f, stage.m_fBias);
        // The curve's output for 0 is taken off, so silence stays silent; the high-pass then
        // removes the offset that an uneven curve gives to sound.
        const float fAtRest = curve(0.0f);
        for (int i = 0; i < n; ++i)
            pWet[i] = curve(pWet[i]) - fAtRest;
        stage.m_HighPass.HighPass(TRamp{ .m_fTo = m_fHighPass }, pWet, n);
    }
    m_DeEmphasis.Run(pWet, pWet, m_Work.data(), n);
    m_Level.Next(n).Scale(pWet, pWet, n);
    m_Mix.Next(n).Mix(m_pInput, pWet, m_pOutput, n);
}
}
