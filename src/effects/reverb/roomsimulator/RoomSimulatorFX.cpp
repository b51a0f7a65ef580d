/*
 * Turns blocks of input into first reflections and room reverb. OnProcess copies the inputs to
 * rows of its own, fades them in and taps them for the reflections. The rows then pass filters,
 * pre-delays and bass boost in place and are routed to feeds. What the loops make of those is
 * mixed, delayed and added to the reflections. Set stores the settings and hands each stage its
 * share, while Reset starts the stages anew. A clear mutes the loops through m_bFlushes, which
 * Set, Reset and OnProcess all update.
 */
#include "effects/reverb/roomsimulator/RoomSimulatorFX.h"
#include "dsp/FiniteSound.h"
#include "dsp/Units.h"
#include "effects/reverb/roomsimulator/RoomSimulatorLoop.h"
#include "effects/reverb/roomsimulator/RoomSimulatorLoopYS.h"
#include "effects/reverb/roomsimulator/RoomSimulatorPatterns.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr long kMostLoops = RoomSimulatorLoopsYS::kMaxLoops, kMostFeeds = 8;
static constexpr float kGlideMs = RoomSimulatorLoops::kGlideMs;
static constexpr float kHeadroomDb = 12.0f;                                                   // of the converters
static constexpr float kMostFirstDelay = 560.0f, kMostDelay = 460.0f, kMostPreDelay = 260.0f; // ms

RoomSimulatorFX::RoomSimulatorFX(float fFs, long lInputs, long lOutputs, bool bQRS)
    : CBasicFX(fFs, lInputs, lOutputs, nullptr, kFrames), m_FadeIn(CGlide::Frames(kGlideMs, fFs), 1.0f),
      m_FirstReflections(fFs, lInputs, lOutputs, kMostFirstDelay),
      m_PreDelay(fFs, HasInputStage() ? lInputs : 0, lInputs, kMostPreDelay), m_BassBoost(fFs, lInputs),
      m_Feeds(lInputs, lInputs > 2 ? kMostFeeds : lInputs, CGlide::Frames(kGlideMs, fFs)),
      m_LoopMixer(bQRS ? 16 : kMostLoops, lOutputs, CGlide::Frames(kGlideMs, fFs)),
      m_ReverbDelay(fFs, lOutputs, lOutputs, kMostDelay)
{
    // IsQRS tests m_pDrive, so that has to be made before the first Set below.
    if (bQRS) {
        m_pDrive = std::make_unique<RoomSimulatorNonLinear>(fFs);
        m_pADConverter = std::make_unique<CBitcrusher>(fFs, lInputs, kFrames, false);
        m_pDAConverter = std::make_unique<CBitcrusher>(fFs, lOutputs, kFrames, false);
        m_pLoops = std::make_unique<RoomSimulatorLoopsQRS>(fFs);
    } else {
        m_pLoops = std::make_unique<RoomSimulatorLoopsYS>(fFs);
        m_vOutputFilters.assign(size_t(lOutputs), RoomSimulatorBWFilter(fFs));
        m_Settings.m_eMode = kRoomComplex;
    }
    if (HasInputStage())
        m_vInputFilters.assign(size_t(lInputs), RoomSimulatorBWFilter(fFs));

    // Eight feeds and the largest number of loops get a row whatever the mode, so a later Set
    // needs no new memory for them.
    constexpr long kRow = kFrames + RoomSimulatorLoops::kPadding;
    m_Buffers.Allocate(size_t(kRow * (lInputs + kMostFeeds + kMostLoops + lOutputs)));
    float* p = m_Buffers.data();
    for (auto [pRows, lRows] : { std::pair(&m_vInputs, lInputs),
                                 { &m_vFeeds, kMostFeeds },
                                 { &m_vLoops, kMostLoops },
                                 { &m_vReverb, lOutputs } })
        for (long i = 0; i < lRows; ++i, p += kRow)
            pRows->push_back(p);
    Set(m_Settings);
    Reset();
}

RoomSimulatorFX::~RoomSimulatorFX() = default;

void RoomSimulatorFX::Set(const TRoomSettings& settings)
{
    // After a clear the loops stay silent until the longest one has come round
    static constexpr float kFlushTimes[] = { 0.05f, 0.1f, 0.1f, 0.2f, 0.2f, 0.4f, 0.8f };
    // The wait begins when the clear is released. Seeing that takes the old settings, so this and
    // the comparison below come before the assignment. Room size 6 at 48 kHz gives 0.8 * 48000 =
    // 38400 frames.
    if (m_Settings.m_bClear && !settings.m_bClear)
        m_lFlushLeft = long(kFlushTimes[settings.m_Loops.m_iRoomSize] * m_fFs);
    const bool bNewRoom = settings.m_eMode != m_Settings.m_eMode || !settings.m_Loops.SameRoom(m_Settings.m_Loops);
    m_Settings = settings;
    m_bFlushes = settings.m_bClear || m_lFlushLeft > 0;
    SetLoops();
    SetFeeds();
    SetInputs();
    SetOutputs();
    SetLoopMixer();
    if (IsQRS())
        SetConverters();
    else
        m_BassBoost.Set(settings.m_fBassGain, settings.m_fBassHz);
    // Comes last, because Restart resets the stages to what the setters have just given them. It
    // also cuts a running flush wait short.
    if (bNewRoom)
        Restart();
}

void RoomSimulatorFX::SetLoops()
{
    m_Settings.m_Loops.m_bFlush = m_bFlushes;
    m_pLoops->Set(m_Settings.m_Loops);
}

long RoomSimulatorFX::NumRoomInputs() const
{
    if (!HasInputStage())
        return m_lNumInputs;
    // OnProcess passes this many feeds to the loops. It must not be zero, as the QRS loops pick
    // their feed modulo this number. An input routed to feed 5 reaches no loop in a mode with
    // four.
    return m_Settings.m_eMode == kRoomComplex ? 8 : m_Settings.m_eMode == kRoomMedium ? 4 : 2;
}

void RoomSimulatorFX::SetFeeds()
{
    // A frozen room takes in no new sound unless m_bAdd is set. The first reflections don't pass
    // this matrix and go on sounding.
    const float fGain = m_Settings.m_Loops.m_bFreeze && !m_Settings.m_bAdd ? 0.0f : 1.0f;
    for (long c = 0; c < m_lNumInputs; ++c)
        for (long i = 0; i < (HasInputStage() ? kMostFeeds : m_lNumInputs); ++i) {
            const long lRoomInput = HasInputStage() ? m_Settings.m_aInputs[c].m_iRoomInput : c;
            m_Feeds.SetGain(c, i, lRoomInput == i ? fGain : 0.0f);
        }
}

void RoomSimulatorFX::SetInputs()
{
    for (long c = 0; c < long(m_vInputFilters.size()); ++c) {
        const TRoomInput& input = m_Settings.m_aInputs[c];
        m_vInputFilters[c].SetCutoff(input.m_fCutHz);
        m_PreDelay.SetTap(c, c, input.m_fDelay);
        m_PreDelay.SetLevel(c, input.m_fLevel);
    }
}

void RoomSimulatorFX::SetOutputs()
{
    // The input filters delay by two frames. Sound that doesn't pass them is delayed as much.
    const float fTwoFrames = 2000.0f / m_fFs;
    for (long o = 0; o < m_lNumOutputs; ++o) {
        const TRoomOutput& output = m_Settings.m_aOutputs[o];
        // A source beyond the last input falls back to that input: with two inputs, source 5 gives
        // min(5, 1) = 1. Reflections bypass the input filters and so get the two frames in any
        // case, 0.042 ms at 48 kHz.
        m_FirstReflections.SetTap(o, std::min(long(output.m_iFirstSource), m_lNumInputs - 1),
                                  output.m_fFirstDelay + fTwoFrames);
        m_FirstReflections.SetLevel(o, output.m_fFirstLevel);
        // The reverb needs the extra frames just when there are no input filters to add them.
        m_ReverbDelay.SetTap(o, o, output.m_fDelay + (HasInputStage() ? 0.0f : fTwoFrames));
        m_ReverbDelay.SetLevel(o, 1.0f);
        if (!IsQRS())
            m_vOutputFilters[o].SetCutoff(output.m_fCutHz);
    }
}

void RoomSimulatorFX::SetLoopMixer()
{
    // For the QRS, then for the YardStick's modes: the more loops, the less of each
    static constexpr float kModeGains[] = { 0.39810717f, 1.0f, 0.70710678f, 0.5f };
    // The steps from 1.0 to 0.707 to 0.5 each halve a loop's power. During a flush, what is left
    // in the loops is muted here.
    const float fGain = m_bFlushes ? 0.0f : kModeGains[m_Settings.m_eMode];
    const long lLoops = NumLoops();
    const auto patterns = DiscorValues(m_lNumInputs, m_Settings.m_eMode);
    const auto sign = [&](long lOutput, long lLoop) {
        const int iPattern = m_Settings.m_aOutputs[lOutput].m_iPattern;
        return PatternSign(lLoops, std::clamp(iPattern, int(patterns.front()), int(patterns.back())), lLoop);
    };
    for (long o = 0; o < m_lNumOutputs; ++o) {
        const TRoomOutput& output = m_Settings.m_aOutputs[o];
        for (long i = 0; i < lLoops; ++i) {
            float f = m_Settings.m_Loops.m_bEnhance ? EnhancedSign(o, i) : sign(o, i);
            if (output.m_iPartner >= 0 && !IsQRS())
                f *= CorrelationGain(output.m_fCorrelation, f == sign(output.m_iPartner, i));
            m_LoopMixer.SetGain(i, o, fGain * output.m_fLevel * f);
        }
        // With fewer loops than before, the others would keep their old gains. The QRS mixer has
        // 16 inputs and uses them all.
        for (long i = lLoops; i < kMostLoops && !IsQRS(); ++i)
            m_LoopMixer.SetGain(i, o, 0.0f);
    }
}

void RoomSimulatorFX::SetConverters()
{
    // More drive lowers the limit: 6 dB of drive leaves 12 - 6 = 6 dB, a gain of about 2. The
    // drive stage and the DA converter share it, while the AD converter keeps the full 12 dB.
    const float fLimitDb = kHeadroomDb - m_Settings.m_fDrive, fShare = m_Settings.m_bConverters ? 1.0f : 0.0f;
    m_pDrive->SetUsed(m_Settings.m_bConverters);
    m_pDrive->SetRange(GainFromDb(fLimitDb));
    m_pADConverter->Coefficients(0.0f, kHeadroomDb, CBitcrusher::kClip, 14.0f, 1.0f, fShare);
    m_pDAConverter->Coefficients(0.0f, fLimitDb, CBitcrusher::kFold, 14.0f, 1.0f, fShare);
}

void RoomSimulatorFX::Reset()
{
    m_lFlushLeft = 0;
    // If a flush wait was running, the loops and the mixer get their normal gains back before
    // their own Reset below. A clear that is still held stays in force.
    if (m_bFlushes != m_Settings.m_bClear) {
        m_bFlushes = m_Settings.m_bClear;
        SetLoops();
        SetLoopMixer();
    }
    m_FadeIn.JumpTo(1.0f);
    if (IsQRS()) {
        m_pDrive->Reset();
        m_pADConverter->Reset();
        m_pDAConverter->Reset();
    }
    for (DelayNtoM* p : { &m_FirstReflections, &m_PreDelay, &m_ReverbDelay })
        p->Reset();
    for (auto* pFilters : { &m_vInputFilters, &m_vOutputFilters })
        for (RoomSimulatorBWFilter& filter : *pFilters)
            filter.Reset();
    m_BassBoost.Reset();
    m_Feeds.Reset();
    m_pLoops->Reset();
    m_LoopMixer.Reset();
}

void RoomSimulatorFX::Restart()
{
    // Reset puts the fade at full level, so the jump to zero has to follow it.
    Reset();
    m_FadeIn.JumpTo(0.0f);
}

void RoomSimulatorFX::TickleMemory()
{
    m_pLoops->TickleMemory();
    for (const DelayNtoM* p : { &m_FirstReflections, &m_PreDelay, &m_ReverbDelay })
        p->TickleMemory();
}

void RoomSimulatorFX::RunConverter(CBitcrusher& converter, float** ppInOut, long lFrames)
{
    TProcessInfo info(0, lFrames, ppInOut, ppInOut);
    converter.Process(&info);
}

// Only surround inputs have filters and pre-delays
void RoomSimulatorFX::RunInputStage(long lFrames)
{
    if (!HasInputStage())
        return;
    for (size_t c = 0; c < m_vInputFilters.size(); ++c)
        m_vInputFilters[c].Process(m_vInputs[c], lFrames);
    m_PreDelay.Process(m_vInputs.data(), m_vInputs.data(), lFrames);
}

long RoomSimulatorFX::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    // The countdown goes by whole blocks: with 36 frames left, a block of 64 brings it to -28 and
    // ends the flush at the start of that block. A clear that is on again by then keeps it going.
    if (m_lFlushLeft > 0 && (m_lFlushLeft -= lFrames) <= 0 && !m_Settings.m_bClear) {
        m_bFlushes = false;
        SetLoops();
        SetLoopMixer();
    }

    const TRamp fadeIn = m_FadeIn.To(1.0f, lFrames);
    for (size_t c = 0; c < m_vInputs.size(); ++c) {
        // All inputs are copied before an output is written, so the caller may use the same
        // buffers for both.
        CopyFinite(pInfo->m_ppInputs[c], m_vInputs[c], lFrames);
        if (!fadeIn.Is(1.0f))
            fadeIn.Scale(m_vInputs[c], m_vInputs[c], lFrames);
    }
    const bool bConverters = IsQRS() && m_pDrive->Process(m_vInputs.data(), m_lNumInputs, lFrames);
    if (bConverters)
        RunConverter(*m_pADConverter, m_vInputs.data(), lFrames);
    // Has to come before the input stage, which filters and delays m_vInputs in place.
    m_FirstReflections.Process(m_vInputs.data(), pInfo->m_ppOutputs, lFrames);

    RunInputStage(lFrames);
    m_BassBoost.Process(m_vInputs.data(), lFrames);
    m_Feeds.Process(m_vInputs.data(), m_vFeeds.data(), lFrames);
    m_pLoops->Process({ m_vFeeds.data(), size_t(NumRoomInputs()) }, m_vLoops.data(), lFrames);
    m_LoopMixer.Process(m_vLoops.data(), m_vReverb.data(), lFrames);
    for (size_t o = 0; o < m_vOutputFilters.size(); ++o)
        m_vOutputFilters[o].Process(m_vReverb[o], lFrames);
    m_ReverbDelay.Process(m_vReverb.data(), m_vReverb.data(), lFrames);

    for (long o = 0; o < m_lNumOutputs; ++o)
        Vec::Add(m_vReverb[o], pInfo->m_ppOutputs[o], pInfo->m_ppOutputs[o], Vec::TLen(lFrames));
    if (bConverters)
        RunConverter(*m_pDAConverter, pInfo->m_ppOutputs, lFrames);
    return lFrames;
}
}
