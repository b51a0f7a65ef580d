/*
 * Plays a sound through a turning horn and a turning drum, heard by one or two microphones.
 * Process first runs the rotors, whose sine and cosine move the sources; then PlayTubes or
 * PlayResponses fills the outputs, and MixDry fades to the plain input while IsDry holds. The
 * units hand their sound on in shared buffers and in the outputs themselves, as connected by Wire,
 * so the order of their calls counts. m_eProcess is the wanted way of playing and m_ePlayed the
 * one that sounds; SwitchProcess makes them equal once the old sound has faded out.
 */
#include "instruments/organ/rotary/Leslie.h"
#include "datagen/Recipes.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr float kSpeedOfSound = 334.0f; // m/s
static constexpr float kGlideMs = 20.0f;

CLeslie::CLeslie(CProcData& procData, long lOutputs, bool bResponses)
    : CGen(procData), m_lOutputs(std::clamp(lOutputs, 1L, 2L)), m_Horn(procData), m_Drum(procData), m_UW(procData),
      m_UD(procData), m_LW(procData),
      m_LD(procData), m_aMics{ CIntWriteDelay(procData, 512), CIntWriteDelay(procData, 512) },
      m_HornFilter(1, 2, procData, true, false), m_DrumFilter(int(m_lOutputs), 1, procData, true, false),
      m_HornResonance(procData), m_InputEQ(1, 3, procData, false, false),
      m_Wet(CGlide::Frames(10.0f, procData.m_fFs), 1.0f), m_HornGain(CGlide::Frames(kGlideMs, procData.m_fFs)),
      m_DryGain(CGlide::Frames(kGlideMs, procData.m_fFs), 0.63f), m_lDryWait(long(procData.m_fFs))
{
    // Has to come first, as the steps below hand out pointers into these buffers. No block may be
    // longer than m_lMaxFrames.
    for (CAlignedBuffer<float>& buffer : m_aBuffers)
        buffer.Allocate(size_t(procData.m_lMaxFrames));
    if (bResponses) {
        SetUpHornResponse();
        SetUpResponses();
    }
    Setup();
    SetCabinetType(kWood);
    Wire();
}

void CLeslie::Setup()
{
    const float fFs = m_pProcData.m_fFs;
    // Metres to cells, one cell per frame of travel: at 44.1 kHz, 0.67 m gives 88 cells and 0.49 m
    // gives 64.
    const auto length = [=](float fMetres) { return long(fFs * fMetres / kSpeedOfSound); };
    const auto turn = [this](CGen& node, EBuffer eFirst, EBuffer eSecond) {
        node.SetModulation(0, Buffer(eFirst));
        node.SetModulation(1, Buffer(eSecond));
    };
    m_UW.SetLength(length(0.67f));
    m_LW.SetLength(length(0.67f));
    for (CIntWriteWaveGuide* pTube : { &m_UD, &m_LD }) {
        pTube->SetLength(length(0.49f));
        pTube->SetInPosition(0.5f);
        pTube->SetOutPosition(-1, 1.0f);
    }
    // The two tubes of a rotor get its sine and cosine in opposite order, so they are a quarter
    // turn apart: where the source turns back in one, it moves fastest in the other.
    turn(m_UW, kHornSine, kHornCosine);
    turn(m_UD, kHornCosine, kHornSine);
    turn(m_LW, kDrumCosine, kDrumSine);
    turn(m_LD, kDrumSine, kDrumCosine);
    for (CIntWriteDelay& mic : m_aMics) {
        turn(mic, kHornSine, kHornCosine);
        mic.SetInPosition(fFs / kSpeedOfSound); // 1 m
        mic.SetInput(0, Buffer(kMicSound));
    }
    const EBuffer aBuffers[2][3] = { { kHornSine, kHornCosine, kHornAngle }, { kDrumSine, kDrumCosine, kDrumAngle } };
    for (long i = 0; i < 3; ++i) {
        m_Horn.SetOutput(i, Buffer(aBuffers[0][i]));
        m_Drum.SetOutput(i, Buffer(aBuffers[1][i]));
    }

    m_HornFilter.SetType(0, 0, eBQHighPass, false);
    m_HornFilter.SetType(0, 1, eBQBandPass, false);
    m_HornFilter.SetFrequency(0, 1, 2500.0f, false);
    m_HornFilter.SetQ(0, 1, 0.9f, -3.0f, false);
    m_DrumFilter.SetType(0, 0, eBQLowPass, false);
    for (CBiquadChain* pFilter : { &m_HornFilter, &m_DrumFilter }) {
        pFilter->SetAiBi(0, 0, 1.2720196f, 1.618034f, false); // Q 1
        pFilter->SetFrequency(0, 0, 800.0f, false);
        pFilter->SetGlideTime(0, 0, kGlideMs);
        pFilter->ForceCalcAllCoeffs();
    }
    m_HornResonance.SetInput(0, Buffer(kHornSound));
    m_HornResonance.SetOutput(0, Buffer(kMicSound));
    SetHornFrequency(m_fHornFrequency);

    SetUpperSlowRate(0.65f);
    SetUpperFastRate(6.28f);
    SetLowerSlowRate(0.6f);
    SetLowerFastRate(6.16f);
}

// A horn from the front and, much softer, from the side
void CLeslie::SetUpHornResponse()
{
    // The angle, then the frame and the height of the response's peak, then a gain. The side's
    // 0.05623 is -25 dB. With one output just the front is built.
    static constexpr struct
    {
        double m_dAway;
        long m_lPeakAt;
        float m_fPeak, m_fGain;
    } kSides[2] = { { 0.0, 26, -0.958f, 1.0f }, { 90.0, 14, -1.408f, 0.05623f } };

    const float fStretch = m_pProcData.m_fFs / 44100.0f; // all times are those at 44.1 kHz
    const long lFrames = long(512.0f * fStretch);
    m_pHornResponse = std::make_unique<CFIRFilter>(m_pProcData, CFIRFilter::kMatrix, 1, m_lOutputs, lFrames);
    m_pHornResponse->SetAutoScaleMode(CFIRFilter::kNone);
    m_pHornResponse->SetRelWindowWidth(0.0f);
    for (long i = 0; i < m_lOutputs; ++i) {
        const auto& side = kSides[i];
        const datagen::TSignal vHorn = datagen::Horn(double(m_pProcData.m_fFs), side.m_dAway);
        const auto quieter = [](double a, double b) { return std::abs(a) < std::abs(b); };
        const long lPeak = std::max_element(vHorn.begin(), vHorn.end(), quieter) - vHorn.begin(),
                   lPeakAt = long(float(side.m_lPeakAt) * fStretch);
        // Brings the largest swing to m_fPeak, with its sign. A higher sample rate puts more
        // frames under the same curve, so the height is divided by the stretch to keep the
        // loudness: at 48 kHz -0.958 becomes about -0.88.
        const float fScale = side.m_fPeak / fStretch / float(vHorn[lPeak]);
        std::vector<float> v(static_cast<size_t>(lFrames));
        // Shifts the response so that its peak lands on lPeakAt: with a peak at frame 100 and
        // lPeakAt 26, frame 0 takes frame 74. Frames outside the signal stay 0.
        for (long k = 0; k < lFrames; ++k)
            if (const long j = k - lPeakAt + lPeak; j >= 0 && j < long(vHorn.size()))
                v[k] = fScale * float(vHorn[j]);
        m_pHornResponse->SetIR(0, i, lFrames, lPeakAt, v.data(), side.m_fGain);
    }
    m_pHornResponse->SetInput(0, Buffer(kEqualised));
    m_pHornResponse->SetOutput(0, Buffer(kMicSound));
    if (m_lOutputs > 1)
        m_pHornResponse->SetOutput(1, Buffer(kHornSound));
}

void CLeslie::SetInput(long lIndex, float* pBuffer)
{
    if (lIndex != 0)
        return;
    m_pInput = In(pBuffer);
    Wire();
}

void CLeslie::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex < 0 || lIndex >= m_lOutputs)
        return;
    m_apOutputs[lIndex] = pBuffer;
    Wire();
}

// Has to run after each change of the input, an output or m_ePlayed, since the units keep plain
// pointers. An output that isn't connected goes to kUnheard, so that the units still have
// somewhere to write. m_DrumFilter reads and writes the same buffer, the output.
void CLeslie::Wire()
{
    const bool bMeasured = m_ePlayed >= kMeasured;
    m_LW.SetInput(0, m_pInput);
    m_LD.SetInput(0, m_pInput);
    m_UW.SetInput(0, Buffer(kHornSound));
    m_UD.SetInput(0, Buffer(kHornSound));
    m_InputEQ.SetInput(0, m_pInput);
    m_InputEQ.SetOutput(0, Buffer(kEqualised));
    m_HornFilter.SetInput(0, bMeasured ? Buffer(kEqualised) : m_pInput);
    m_HornFilter.SetOutput(0, Buffer(kHornSound));
    for (long i = 0; i < m_lOutputs; ++i) {
        float* const p = m_apOutputs[i] ? m_apOutputs[i] : Buffer(kUnheard);
        for (CIntWriteWaveGuide* pTube : { &m_UW, &m_UD, &m_LW, &m_LD })
            pTube->SetOutput(i, p);
        m_aMics[i].SetOutput(0, p);
        m_DrumFilter.SetInput(i, p);
        m_DrumFilter.SetOutput(i, p);
        if (m_pHornIR) {
            m_pHornIR->SetOutput(i, p);
            m_pDrumIR->SetOutput(i, p);
        }
    }
}

void CLeslie::TickleMemory()
{
    for (const CIntWriteWaveGuide* pTube : { &m_UW, &m_UD, &m_LW, &m_LD })
        pTube->TickleMemory();
    for (const CIntWriteDelay& mic : m_aMics)
        mic.TickleMemory();
    if (m_pHornIR) {
        m_pHornIR->TickleMemory();
        m_pDrumIR->TickleMemory();
    }
}

// Rotors

void CLeslie::Choose(CSinCos& rotor, const TTimes& times, long lSpeed)
{
    rotor.SetAcceleration(times.m_fUp);
    rotor.SetDeceleration(times.m_fDown);
    rotor.ChooseSpeed(lSpeed);
}

// The speed is stored even if the rotor mode is out of range; the rotors then go on as they are,
// and SetRotorMode applies it later. In kInverse the drum gets kFast minus the speed, in kOnlyFast
// it brakes unless the speed is kFast, and in kSync the horn takes the drum's times so that both
// change speed alike.
void CLeslie::SetSpeed(float fSpeed)
{
    m_lSpeed = long(fSpeed);
    if (m_lRotorMode < kNormal || m_lRotorMode > kSync)
        return;
    const long lDrum = m_lRotorMode == kInverse                         ? kFast - m_lSpeed
                       : m_lRotorMode == kOnlyFast && m_lSpeed != kFast ? long(kBrake)
                                                                        : m_lSpeed;
    Choose(m_Horn, m_lRotorMode == kSync ? m_DrumTimes : m_HornTimes, m_lSpeed);
    Choose(m_Drum, m_DrumTimes, lDrum);
}

void CLeslie::SetRotorMode(long lMode)
{
    m_lRotorMode = lMode;
    SetSpeed(float(m_lSpeed));
}

void CLeslie::SetAccDecScale(float fScale)
{
    m_Horn.SetAccDecScale(fScale);
    m_Drum.SetAccDecScale(fScale);
}

// A position of 0 switches the stop at a position off, so it can't be asked for as a place.
void CLeslie::SetStopPosition(CSinCos& rotor, float fTurn)
{
    rotor.SetStopPosition(fTurn);
    rotor.SetStopAtPosition(fTurn != 0.0f);
}

// Balance and microphones

void CLeslie::SetXoverFrequency(float fHz, float fGap)
{
    if (fGap == 0.0f)
        return;
    // The gap parts the two filters or makes them overlap: 800 Hz with a gap of 1.25 gives 1000 Hz
    // for the horn and 640 Hz for the drum. A gap of 0 would divide by zero and is ignored above.
    m_HornFilter.SetFrequency(0, 0, fHz * fGap, true);
    m_DrumFilter.SetFrequency(0, 0, fHz / fGap, true);
}

void CLeslie::SetBalance(float fPercent)
{
    const float fHorn = 0.01f * fPercent, fDrum = 1.0f - fHorn;
    m_fHornWeight = (1.0f - fDrum * fDrum) * 4.0f / 3.0f;
    m_fDrumWeight = (1.0f - fHorn * fHorn) * 4.0f / 3.0f;
    CalcBalance();
}

void CLeslie::SetPresetBalance(float fHorn, float fHornGain)
{
    m_fHornPreset = fHorn * fHornGain;
    m_fDrumPreset = 1.0f - fHorn;
    CalcBalance();
}

void CLeslie::CalcBalance()
{
    // The gains still belong to the sound that fades out, so a new balance waits.
    if (m_ePlayed != m_eProcess)
        return;                                    // SwitchProcess calls this again when the old sound has faded out
    const bool bMeasured = m_ePlayed >= kMeasured; // there the levels of the responses set the balance
    const float fHorn = bMeasured ? 1.0f : m_fHornPreset * m_fHornWeight;
    // The same gain goes to two places: PlayTubes applies m_HornGain when the horn's response
    // takes the place of m_HornFilter.
    m_HornGain.Set(fHorn);
    m_HornFilter.SetGain(0, 0, fHorn, true);
    m_DrumFilter.SetGain(0, 0, bMeasured ? m_fDrumPreset : m_fDrumPreset * m_fDrumWeight, true);
}

void CLeslie::SetLeslieOnOff(bool bOn)
{
    m_bOn = bOn;
    // As if the whole wait had passed, so that MixDry starts its fade with the next block. If the
    // sound isn't dry by then, MixDry sets the count back to 0.
    m_lWaited = m_lDryWait; // no need to wait
}

void CLeslie::SetMicLevels()
{
    for (long i = 0; i < 2; ++i)
        SetHornLevel(i, 0.23f * (1.0f - m_fMicDistance) * m_afMicFactors[i]);
}

void CLeslie::SetMicDistance(float fDistance)
{
    m_fMicDistance = fDistance;
    SetMicLevels();
}

// The two microphones move apart by the same amount to either side. At 0 degrees both are at 110 /
// 180 = 0.61 of the tube and at 90 degrees to the horn; at 90 the shares are 0.47 and 0.75, the
// horn's angles 49.5 and 130.5.
void CLeslie::SetMicAngle(float fDegrees)
{
    for (long i = 0; i < 2; ++i) {
        const float fSide = i ? fDegrees : -fDegrees, fShare = (110.0f + 0.2833f * fSide) / 180.0f;
        SetHornAngle(i, 90.0f + 0.45f * fSide);
        SetUW_OutPosition(i, fShare);
        SetLW_OutPosition(i, fShare);
    }
}

// The two tubes share a level of 1: a mix of 0.7 leaves 0.3 for m_UD. That tube takes the
// microphones' factors in exchanged order.
void CLeslie::SetUpperWDMix(float fMix)
{
    for (long i = 0; i < 2; ++i) {
        m_UW.SetLevel(i, m_afMicFactors[i] * fMix);
        m_UD.SetLevel(i, m_afMicFactors[1 - i] * (1.0f - fMix));
    }
}

void CLeslie::SetLowerWDMix(float fMix)
{
    for (long i = 0; i < 2; ++i) {
        m_LW.SetLevel(i, m_afMicFactors[1 - i] * fMix);
        m_LD.SetLevel(i, m_afMicFactors[1 - i] * (1.0f - fMix));
    }
}

// The horn

void CLeslie::SetHornType(long lType)
{
    if (lType != 0 && lType != 1)
        return;
    SetUpperAmpMod(lType ? 0.65f : 0.25f);
    SetUpperAmpModAngle(lType ? 0.0f : 90.0f);
    for (long i = 0; i < 2; ++i) {
        SetHornAmpMod(i, lType ? 0.6f : 0.29f);
        SetHornAmpForm(i, lType ? 1.0f : 0.0f);
    }
}

void CLeslie::SetHornFrequency(float fHz)
{
    m_fHornFrequency = std::clamp(fHz, 0.0f, 20000.0f);
    m_HornResonance.SetParameter(m_fHornFrequency, m_fHornPeak, m_fHornQ, CStateVarFilter::kBandPassNorm);
}

void CLeslie::SetHornQ(float fQ)
{
    m_fHornQ = std::clamp(fQ, 0.5f, 1000.0f);
    SetHornFrequency(m_fHornFrequency);
}

void CLeslie::SetHornPeak(float fGain)
{
    m_fHornPeak = fGain;
    m_HornResonance.SetParameter(m_fHornFrequency, m_fHornPeak, m_fHornQ, CStateVarFilter::kBell);
}

void CLeslie::SetUpperDepth(float fMetres)
{
    // A distance as cells, 0.1 m being about 13 at 44.1 kHz. Tubes and microphones get the same,
    // as they hear the same horn.
    const float fCells = m_pProcData.m_fFs * fMetres / kSpeedOfSound;
    ForUpper([=](auto& tube) { tube.SetPosModulation(fCells); });
    for (CIntWriteDelay& mic : m_aMics)
        mic.SetPosModulation(fCells);
}

void CLeslie::SetLowerDepth(float fMetres)
{
    const float fCells = m_pProcData.m_fFs * fMetres / kSpeedOfSound;
    ForLower([=](auto& tube) { tube.SetPosModulation(fCells); });
}

// Sound

// Settings that are made until the next block count at once there
void CLeslie::Reset()
{
    // Just leaves notes for the audio thread's next block: ProcessModulation resets the rotors
    // there, and Start the rest.
    m_bStarts = m_bRotorsStart = true;
    WaitOffline();
}

void CLeslie::WaitOffline() const
{
    for (CDynIR const* p : { m_pHornIR.get(), m_pDrumIR.get() })
        if (p)
            p->WaitOffline();
}

// Glides jump to their ends, and the dry fade takes its final value without the wait, so that the
// first block doesn't begin with a transition.
void CLeslie::Start()
{
    m_bStarts = false;
    m_Wet.JumpTo(1.0f);
    m_DryGain.Jump();
    m_lWaited = 0;
    m_fDryFade = IsDry() ? 1.0f : 0.0f;
    SwitchProcess();
}

// Clears the tails of the units but leaves the rotors alone, which turn on through a switch.
// Responses that don't exist are null in the list and are passed over.
void CLeslie::ResetSound()
{
    m_bAsleep = false;
    for (CGen* p : std::initializer_list<CGen*>{ &m_UW, &m_UD, &m_LW, &m_LD, &m_aMics[0], &m_aMics[1], &m_HornFilter,
                                                 &m_DrumFilter, &m_HornResonance, &m_InputEQ, m_pHornResponse.get(),
                                                 m_pHornIR.get(), m_pDrumIR.get() })
        if (p)
            p->Reset();
    m_HornGain.Jump();
}

// m_ePlayed goes first, because CalcBalance and Wire depend on it. CalcBalance comes before
// ResetSound, whose Jump then takes m_HornGain to its new value. The sound is cut off here, so it
// must be inaudible when this is called.
void CLeslie::SwitchProcess()
{
    m_ePlayed = m_eProcess;
    m_HornFilter.SetActive(0, 1, m_ePlayed == kTubes, true);
    CalcBalance();
    Wire();
    ResetSound();
}

// Runs in dry blocks too, so that the rotors are at the right angle when the sound returns. Needs
// at least one frame, as the phases are read from the last one.
void CLeslie::ProcessModulation()
{
    if (m_bRotorsStart) {
        m_Horn.Reset();
        m_Drum.Reset();
        m_bRotorsStart = false;
    }
    m_Horn.Process();
    m_Drum.Process();
    const long lLast = m_pProcData.m_lFrames - 1;
    m_fHornPhase = Buffer(kHornAngle)[lLast];
    m_fDrumPhase = Buffer(kDrumAngle)[lLast];
}

void CLeslie::Process()
{
    const long lFrames = m_pProcData.m_lFrames;
    if (lFrames < 1)
        return;
    ProcessModulation();
    if (m_bStarts)
        Start();
    // Fully dry: the input with its gain is all that is heard, and the tubes and responses rest.
    if (IsDry() && m_fDryFade == 1.0f) {
        const TRamp gain = m_DryGain.Next(lFrames);
        for (float* pOut : m_apOutputs)
            if (pOut)
                gain.Scale(m_pInput, pOut, lFrames);
        m_bAsleep = true;
        return;
    }
    // The units still hold the sound from before the rest; this clears it and takes over a way of
    // playing that was chosen meanwhile.
    if (m_bAsleep)
        SwitchProcess();
    // The tubes add to what they find, so their targets start from 0. Even kUnheard would grow
    // from block to block without this. The input is read after the outputs are cleared, so it
    // must not share a buffer with them.
    Vec::Clear(Buffer(kUnheard), Vec::TLen(lFrames));
    for (float* pOut : m_apOutputs)
        if (pOut)
            Vec::Clear(pOut, Vec::TLen(lFrames));
    if (m_ePlayed < kMeasured)
        PlayTubes(m_ePlayed == kHornResponse && m_pHornResponse);
    else if (m_bResponses)
        PlayResponses(m_ePlayed == kMeasured);

    // A switch fades the old sound out, which may take several blocks, and changes over at 0; the
    // next block then fades the new one in. If the old way is chosen again before that, the level
    // simply rises.
    const TRamp wet = m_Wet.To(m_ePlayed == m_eProcess ? 1.0f : 0.0f, lFrames);
    for (float* pOut : m_apOutputs)
        if (pOut && !wet.Is(1.0f))
            wet.Scale(pOut, pOut, lFrames);
    if (m_ePlayed != m_eProcess && m_Wet.Value() == 0.0f)
        SwitchProcess();
    MixDry(lFrames);
}

// The drum's tubes add to the outputs and m_DrumFilter filters these in place, so it has to run
// before the horn joins in; later it would dull the horn as well. kHornSound and kMicSound must be
// filled before the upper tubes and the microphones read them.
void CLeslie::PlayTubes(bool bHornResponse)
{
    m_LW.Process();
    m_LD.Process();
    m_DrumFilter.Process();
    if (bHornResponse) {
        m_HornGain.Next(m_pProcData.m_lFrames).Scale(m_pInput, Buffer(kEqualised), m_pProcData.m_lFrames);
        m_pHornResponse->Process();
        if (m_lOutputs == 1) // nothing comes from the side
            Vec::Clear(Buffer(kHornSound), Vec::TLen(m_pProcData.m_lFrames));
    } else {
        m_HornFilter.Process();
        m_HornResonance.Process();
    }
    m_UW.Process();
    m_UD.Process();
    for (long i = 0; i < m_lOutputs; ++i)
        m_aMics[i].Process();
}

// The same order as in PlayTubes: the drum's filter works on the outputs before the horn's
// response reaches them. Without bHorn just the drum plays.
void CLeslie::PlayResponses(bool bHorn)
{
    m_InputEQ.Process();
    m_pDrumIR->Process();
    m_DrumFilter.Process();
    if (bHorn) {
        m_HornFilter.Process();
        m_pHornIR->Process();
    }
}

void CLeslie::MixDry(long lFrames)
{
    const bool bDry = IsDry();
    const TRamp gain = m_DryGain.Next(lFrames);
    // Frames of this block that still belong to the wait of one second. At 48 kHz, with 47900
    // frames waited and a block of 256, the wait takes 100 and the fade has 156 left.
    const long lWait = bDry ? std::min(std::max(m_lDryWait - m_lWaited, 0L), lFrames) : 0; // frames of this block
    m_lWaited = bDry ? m_lWaited + lWait : 0;
    // The gain's glide and the count of waited frames have moved on above, so they stay in step
    // although nothing is mixed.
    if (m_fDryFade == 0.0f && (!bDry || lWait == lFrames))
        return;
    const float fStep = (bDry ? 10.0f : -10.0f) * m_pProcData.m_fInvFs; // a whole fade takes 0.1 s
    float* const pFade = Buffer(kFade);
    // During the wait the factor of the step is 0 and the fade keeps its value. The clamp makes it
    // end at exactly 0 or 1, which the comparisons here and in Process rely on.
    for (long i = 0; i < lFrames; ++i)
        pFade[i] = std::clamp(m_fDryFade + fStep * float(std::max(i + 1 - lWait, 0L)), 0.0f, 1.0f);
    m_fDryFade = pFade[lFrames - 1];
    for (float* pOut : m_apOutputs)
        for (long i = 0; pOut && i < lFrames; ++i)
            pOut[i] += pFade[i] * (gain.At(i) * m_pInput[i] - pOut[i]);
}
}
