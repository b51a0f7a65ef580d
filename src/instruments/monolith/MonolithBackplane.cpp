// Renders the voices, the sources that they share, and the effects on their sum
#include "instruments/monolith/MonolithBackplane.h"
#include "framework/ControlSteps.h"
#include "platform/Random.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

// Control runs from Process(): it adopts a pending render mode, measures how far shared sources
// lag behind their targets, renders shared modulation, then renders the voices one after another
// over one modulation bus. Render() rebuilds that bus for each voice, since a voice overwrites
// parts of it. Voices at host rate sum straight into the output lanes; those at double rate sum
// into their own lanes, are downsampled and added. The sum then passes expression, body EQ, delay
// and level. Start() only sets bits such as m_uStruck, which the next Process() uses and clears.
inline namespace vxdsp {

static constexpr float kRecordSeconds = 60.0f, kDelaySeconds = 4.0f;
// Glide time of the level, the expression and the delay's input. SetDelayUsed() also derives from
// it how long the delay runs on after being switched off.
static constexpr float kGainMs = 20.0f;
static constexpr long kRecordEvery = 8; // control blocks
static constexpr long kScanPoints = 1000;
static constexpr int kSamplerTaps = 63;
static constexpr float kDelayAngles[] = { -45.0f, 45.0f, -135.0f, 135.0f };

// The initializers rely on the members' declaration order: m_vCommon takes its size from m_vBus,
// which takes its own from m_lBusLines. In both audio buffers lanes 0 and 1 come before the output
// lanes, which start at 2. For stereo the first set has 4 lanes; the second has 5 of double
// length, the last for the upsampled side chain. There are at least two output lanes, even with
// one output.
CMonolithBackplane::CMonolithBackplane(CProcData& p, long lOutputs, long lInputs, float const* pfAngles)
    : CSynthBackplane(p, lOutputs, lInputs), m_lBusLines(lOutputs > 2 ? kNumLines : kDiversity),
      m_HighData(2 * p.m_lMaxFrames, 2.0f * p.m_fFs, 2 * p.m_lControlBlockSize),
      m_vBus(size_t(m_lBusLines * p.m_lNumControlBlocks)),
      m_vCommon(m_vBus.size()), m_avAudio{ CAlignedBuffer<float>(size_t((std::max(lOutputs, 2L) + 2) * p.m_lMaxFrames)),
                                           CAlignedBuffer<float>(
                                               size_t((std::max(lOutputs, 2L) + 3) * 2 * p.m_lMaxFrames)) },
      m_vGain(size_t(p.m_lMaxFrames)), m_Sampler(2, kSamplerTaps, 60.0f), m_Bend(p, 0), m_CtrlA(p, 0), m_CtrlB(p, 0),
      m_VibratoCtrl(p, 0), m_Pressure(p, 0), m_MorphX(p, 0), m_MorphY(p, 0), m_MorphScan(p, 0), m_EnvCtrl1(p, 0),
      m_EnvCtrl2(p, 0), m_aLfos{ CPolyLfo(p, false), CPolyLfo(p, false), CPolyLfo(p, false) },
      m_vRouters(kNumRouters, CRouter(p)),
      m_Morph(p, kMorphValues, kMorphPoints), m_aRecorders{ CModRecorder(p, 2, 8, kRecordEvery, kRecordSeconds),
                                                            CModRecorder(p, 1, 4, kRecordEvery, kRecordSeconds),
                                                            CModRecorder(p, 1, 4, kRecordEvery, kRecordSeconds) },
      m_Random{ PlatformRandom32() & 0x7FFFFFFF },
      m_ScanShaper(p, 2, kScanPoints), m_avScanPath{ CAlignedBuffer<float>(size_t(kScanPoints)),
                                                     CAlignedBuffer<float>(size_t(kScanPoints)) },
      m_BodyEQ(p, std::max(lOutputs, 2L)),
      m_Delay(p, long(kDelaySeconds * p.m_fFs), pfAngles ? 4 : 2, pfAngles ? kDelayAngles : nullptr,
              pfAngles ? lOutputs : 2, pfAngles, pfAngles ? lOutputs : 2, pfAngles),
      m_DelayInput(CGlide::Frames(kGainMs, p.m_fFs)), m_Level(CGlide::Frames(kGainMs, p.m_fFs), 1.0f)
{
    // Both sets work on the same bus. That fits because m_HighData doubles the frames and the
    // control block size together, so a block has the same number of control steps at either rate.
    for (long lSet : { 0, 1 })
        for (auto& pVoice : m_aavpVoices[lSet]) {
            pVoice = std::make_unique<V>(lSet == 0 ? p : m_HighData, kElements, 3, 2, lOutputs, pfAngles);
            pVoice->Setup(m_vBus.data(), m_avAudio[lSet].data());
            // m_lMode starts as kBasic and CheckRenderMode() returns early while the mode is
            // unchanged, so the limit for that mode has to be set here.
            if (lSet == 0)
                pVoice->SetNumElementsKeyScaleLimit(kBasicElements);
        }
    Wire();
}

void CMonolithBackplane::Wire()
{
    const struct
    {
        CSource* m_pSource;
        ELine m_eOut;
        float m_fMs;
    } aSources[] = {
        { &m_Bend, kBend, 50.0f },         { &m_CtrlA, kCtrlA, 20.0f },
        { &m_CtrlB, kCtrlB, 20.0f },       { &m_VibratoCtrl, kVibratoCtrl, 20.0f },
        { &m_Pressure, kPressure, 20.0f }, { &m_MorphX, kMorphX, 50.0f },
        { &m_MorphY, kMorphY, 50.0f },     { &m_MorphScan, kMorphScan, 20.0f },
        { &m_EnvCtrl1, kEnvCtrl1, 50.0f }, { &m_EnvCtrl2, kEnvCtrl2, 50.0f },
    };
    for (auto const& s : aSources) {
        s.m_pSource->SetOutput(0, Line(s.m_eOut));
        s.m_pSource->SetTime(s.m_fMs);
    }
    // These LFOs are started once here, not by notes. A note either follows them or derives the
    // start phase of its own LFO from them, see Start().
    for (long i = 0; i < kCommonLfos; ++i) {
        CPolyLfo& lfo = m_aLfos[i];
        lfo.SetOutput(0, Line(kLfo + i));
        lfo.SetModulation(3, Line(kCtrlA));
        lfo.SetStartPhase(-1.0f);
        lfo.SetPhase(0.0f);
        lfo.Start();
    }
    m_aRecorders[0].SetInput(0, Line(kMorphX));
    m_aRecorders[0].SetInput(1, Line(kMorphY));
    m_aRecorders[1].SetInput(0, Line(kEnvCtrl1));
    m_aRecorders[2].SetInput(0, Line(kEnvCtrl2));

    // In the order of ERouter
    static constexpr ELine kSources[kNumRouters] = { kVelocity,
                                                     kVelocity,
                                                     ELine(kLfo + 1),
                                                     ELine(kLfo + 1),
                                                     ELine(kLfo + 2),
                                                     ELine(kLfo + 2),
                                                     ELine(kLfo + 3),
                                                     ELine(kLfo + 3),
                                                     ELine(kLfo + 4),
                                                     ELine(kLfo + 4),
                                                     kRandomA,
                                                     kRandomB,
                                                     kLfo,
                                                     kCtrlA,
                                                     kCtrlA,
                                                     kCtrlB,
                                                     kCtrlB,
                                                     kEnvCtrl1,
                                                     kEnv1,
                                                     kEnv1,
                                                     kEnvCtrl2,
                                                     kEnv2,
                                                     kEnv2,
                                                     kMorphEnvX,
                                                     kMorphEnvY };
    // The index is the ERouter slot, so the table and the enum must change together. Accumulating
    // lets several slots add to the same target line.
    for (size_t i = 0; i < m_vRouters.size(); ++i) {
        m_vRouters[i].SetInput(0, Line(kSources[i]));
        m_vRouters[i].SetAddMode(CRouter::kAccumulate);
    }
    m_vRouters[kVibratoRouter].SetAmtMode(1);
    m_vRouters[kVibratoRouter].SetOutput(0, Line(kPitch));
    m_vRouters[kVibratoRouter].SetModulation(0, Line(kVibratoCtrl));
    // Slots run in index order, so slot 17 adds the controller to the kEnv1 line before slots 18
    // and 19 read that line as their source. Slots 20 to 22 do the same for kEnv2.
    m_vRouters[kEnv1Router].SetOutput(0, Line(kEnv1));
    m_vRouters[kEnv2Router].SetOutput(0, Line(kEnv2));
    for (size_t i : { kEnv1Router, kEnv2Router })
        m_vRouters[i].SetMin(1.0f);
    for (long i : { 0, 1 }) { // scale the morph envelope by its depth and add the pad's position
        CRouter& router = m_vRouters[kMorphRouters + i];
        router.SetOutput(0, Line(kMorphEnvX + i));
        router.SetModulation(1, Line(kMorphX + i));
        router.SetAddMode(CRouter::kAddSource);
        // Three objects work on the same two lines in turn: the scan shaper may overwrite the
        // envelope, the routers scale it and add the pad's position, and the morph reads the
        // result. Render() has to keep that order.
        m_ScanShaper.SetOutput(i, Line(kMorphEnvX + i));
        m_Morph.SetInput(i, Line(kMorphEnvX + i));
    }
    m_ScanShaper.SetInput(0, Line(kMorphScan));

    // The values' lines are not contiguous. Those below kMorphWaveShapeInScale follow kStiffness
    // directly, and kMorphWaveShapeInScale itself lands on kStiffness + (kWaveShape - kStiffness)
    // + 0 = kWaveShape.
    for (long i = 0; i < kMorphValues; ++i)
        m_Morph.SetOutput(i, Line(kStiffness + MorphTarget(i)));
    PlaceMorphPoints(m_Morph);

    // Effects work in place on the output lanes. With one output there are still two lanes, and
    // ProcessOutput() passes on just the first.
    for (long c = 0; c < std::max(m_lNumOutputs, 2L); ++c) {
        m_BodyEQ.SetInput(c, Audio(0, 2 + c));
        m_BodyEQ.SetOutput(c, Audio(0, 2 + c));
        m_Delay.SetInput(c, Audio(0, 2 + c));
        m_Delay.SetOutput(c, Audio(0, 2 + c));
    }
    m_BodyEQ.SetUsed(false);
    m_Delay.AddToOutputs(); // they hold the sound itself
    m_Delay.SetUsed(false);
}

void CMonolithBackplane::PlaceMorphPoints(C2DMorph& morph)
{
    morph.SetMorphPoint(0, 0.0f, 0.0f, 1.0f, false);
    // Odd points lie on the left and points 1 and 2 at the top, so 1 to 4 are (-1, 1), (1, 1),
    // (-1, -1) and (1, -1). 1.4142135 is the square root of 2, the distance from a corner to the
    // centre.
    for (long i = 1; i < kMorphPoints; ++i)
        morph.SetMorphPoint(i, i % 2 ? -1.0f : 1.0f, i < 3 ? 1.0f : -1.0f, 1.4142135f, true);
    morph.SetLimitMode(true);
}

void CMonolithBackplane::Reset()
{
    // Controllers A, B and vibrato keep their values for the whole instrument, but not those for single notes
    for (V::TCtrl e : { V::kCtrlASource, V::kCtrlBSource, V::kVibratoSource })
        All(&V::SetCtrlValue, e, false, 0.0f);
    All(&V::Reset);
    for (CSource* p : SharedSources())
        p->Reset();
    for (CPolyLfo& lfo : m_aLfos)
        lfo.Reset();
    for (CModRecorder& recorder : m_aRecorders)
        recorder.Reset();
    m_fPedal = 0.0f;
    // Back to channel pressure: the shared source writes the kPressure line itself, and Render()
    // no longer calls CopyVoicePressure().
    m_bPolyPressure = false;
    m_Pressure.SetOutput(0, Line(kPressure));
    Vec::Clear(Line(kChannelPressure), Vec::TLen(m_pProcData.m_lNumControlBlocks));
    m_BodyEQ.Reset();
    m_Delay.Reset();
    // Full input at once, since no note sounds that would need the fade-in of ProcessDelay().
    m_DelayInput.JumpTo(1.0f);
    m_Sampler.Reset();
    m_Expression.Reset();
    m_fExpression = 1.0f;
    m_Level.JumpTo(m_fLevel);
    m_lTail = m_lHighTail = 0;
    m_lLastVoice = -1;
    m_lNumVoicesInUse = 0;
    m_uSounding = 0;
    ResetVoiceUsed();
}

// ---- Notes

void CMonolithBackplane::CheckRenderMode()
{
    // SetRenderMode() only stores a wish. It is adopted here, on the next note or block, whichever
    // comes first.
    if (m_lWantedMode == m_lMode)
        return;
    m_lMode = m_lWantedMode;
    // A mode out of range is remembered but changes nothing: the playing set and its element limit
    // stay as they were.
    if (m_lMode < kBasic || m_lMode > kHighDefinition)
        return;
    // Basic and extended share the first set and differ only in this limit, so a change between
    // them fades no notes out.
    if (m_lMode != kHighDefinition)
        for (auto& pVoice : m_aavpVoices[0])
            pVoice->SetNumElementsKeyScaleLimit(m_lMode == kBasic ? kBasicElements : 0);
    const long lSet = m_lMode == kHighDefinition;
    if (lSet == m_lSet)
        return;
    for (auto& pVoice : m_aavpVoices[m_lSet]) // they are rendered until they have faded out
        pVoice->Shutdown(m_pSynth ? m_pSynth->m_lShutdownBlocks : 8);
    m_lSet = lSet;
    // The set now chosen has no note to continue, so Start() turns the first legato note of each
    // voice into an attack.
    m_uBegun = 0;
}

void CMonolithBackplane::Start(long lVoice, float fDetune, float fPitch, float fVelocity, long lMode)
{
    // Must come before GetVoice(), which picks the voice from the set that m_lSet names.
    CheckRenderMode();
    m_lLastVoice = lVoice;
    m_abVoiceInUse[lVoice] = true;
    V& voice = GetVoice(int(lVoice));
    const uint32_t uVoice = uint32_t(1) << lVoice;
    if (lMode == kStartLegato && !(m_uBegun & uVoice))
        lMode = kStartAttack; // the note to continue was played by the other set of voices
    m_uBegun |= uVoice;
    // Marks a fresh attack until the end of the next Process(). A legato note gets no bit, because
    // it goes on gliding with the shared sources.
    if (lMode != kStartLegato)
        m_uStruck |= uVoice;
    voice.SetVoicePan(GetGenericVoicePanOffset());
    SetNoteDetune(lVoice, fDetune, true);
    const float fRandomA = m_Random(), fRandomB = m_Random();
    voice.Start(fPitch, fVelocity, lMode, fRandomA, fRandomB, m_pSynth ? m_pSynth->m_fBendUp.Get() : 0.0f);
    // A legato note keeps the LFO phases of the note that it continues.
    if (lMode == kStartLegato)
        return;
    for (long i = 0; i < kCommonLfos; ++i) {
        const float f = m_afPhaseRnd[i];
        voice.SetLfoUsed(i, f != -1.0f);
        if (m_afSongPhase[i] >= 0.0f && m_aLfos[i].KeepsStep())
            m_aLfos[i].FollowPhase(m_afSongPhase[i]); // the song may have started or jumped since the last sync point
        // From 0 up, f narrows the spread around phase 0: f = 0.5 and a draw of 0.8 give 0.25 *
        // 0.8 = 0.2. Below 0 the spread lies around the common LFO's phase and shrinks towards -1:
        // f = -0.5, phase 0.9 and the same draw give 1.1, which floor() wraps to 0.1.
        const float fPhase =
            f >= 0.0f ? 0.5f * (1.0f - f) * m_Random() : m_aLfos[i].GetPhase() + 0.5f * (f + 1.0f) * m_Random();
        voice.SetLfoPhase(i, fPhase - std::floor(fPhase));
    }
}

long CMonolithBackplane::Shutdown(long lVoice, long lControlBlocks)
{
    bool bFades = false;
    // The same voice number may sound in both sets while the old one fades out. Shutdown() stands
    // before the || so that it runs for the second set even if the first has already reported a
    // fade.
    for (auto& avpVoices : m_aavpVoices)
        bFades = avpVoices[lVoice]->Shutdown(lControlBlocks) || bFades;
    return bFades;
}

bool CMonolithBackplane::SetNoteDetune(long lVoice, float fSemitones, bool bAtOnce)
{
    for (auto& avpVoices : m_aavpVoices)
        avpVoices[lVoice]->SetNoteDetune(fSemitones, bAtOnce);
    return true;
}

void CMonolithBackplane::SetVoicePitchbend(long lVoice, float fSemitones)
{
    for (auto& avpVoices : m_aavpVoices)
        avpVoices[lVoice]->SetPitchbend(fSemitones);
}

// ---- Rendering

void CMonolithBackplane::Process(float** ppIn, float** ppOut)
{
    // Here as well as in Start(), so that a new mode takes effect even if no note follows.
    CheckRenderMode();
    const long lFrames = m_pProcData.m_lFrames, lOutputs = std::max(m_lNumOutputs, 2L);
    m_HighData.BeginBlock(2 * lFrames, 2 * m_pProcData.m_lPosition);
    ForwardSyncPoints();
    TakeNewPaths();
    // Has to precede ProcessCommon(): AddHeadStart() lets the measured distance decay by this
    // block's steps, so it must be the distance from before the sources move.
    MeasureHeadStarts();
    ProcessCommon();

    float* const pInput = m_lAuxCount > 0 ? ppIn[0] : nullptr;
    for (long c = 0; c < lOutputs; ++c)
        Vec::Clear(Audio(0, 2 + c), Vec::TLen(lFrames));
    ResetVoiceUsed();
    m_uSounding = 0;
    long lRendered = RenderVoices(0, pInput);
    RenderHighDefinition(pInput, lRendered);
    // These three apply to a single block. They are cleared only now, after both sets have been
    // rendered with them.
    m_bSoften = false;
    m_uLeaping = 0;
    m_uStruck = 0;
    const bool bSounds = lRendered > 0;
    // m_lNumVoicesInUse still holds the previous block's count until it is overwritten below. The
    // recorders' trigger is therefore released once, in the first silent block, and expression is
    // reset in the first block that sounds again.
    if (!bSounds) {
        if (m_lNumVoicesInUse > 0)
            for (CModRecorder& recorder : m_aRecorders)
                recorder.SetRecordTrigger(false);
        m_lLastVoice = -1;
    }
    if (bSounds && m_lNumVoicesInUse == 0)
        m_Expression.Reset(); // expression may have moved during the silence: no glide
    m_lNumVoicesInUse = lRendered;
    PublishMorphPosition();
    ProcessOutput(ppOut, bSounds);
}

long CMonolithBackplane::RenderVoices(long lSet, float* pInput)
{
    long lRendered = 0;
    for (long v = 0; v < kNumVoices; ++v) {
        V& voice = *m_aavpVoices[lSet][v];
        if (!voice.GetSignal())
            continue;
        // Set for either set, so a voice number counts as in use while its old note still fades
        // out. m_uSounding covers the playing set alone, because GetStringGraphData() looks the
        // voices up there.
        m_abVoiceInUse[v] = true;
        if (lSet == m_lSet)
            m_uSounding |= uint32_t(1) << v;
        Render(voice, lSet == m_lSet ? v : -1, pInput);
        ++lRendered;
    }
    return lRendered;
}

// Renders the voices at double rate and brings their sum down to the host's rate, until the resampler's filters are
// empty
void CMonolithBackplane::RenderHighDefinition(float* pInput, long& lRendered)
{
    // While high definition is chosen this path runs even without notes. After a change to another
    // mode it runs on until the old voices and the resampler's tail have ended.
    if (m_lSet == 0 && m_lHighTail <= 0 && // the usual case
        std::none_of(m_aavpVoices[1].begin(), m_aavpVoices[1].end(), [](auto& p) { return p->GetSignal(); }))
        return;
    const long lFrames = m_pProcData.m_lFrames, lOutputs = std::max(m_lNumOutputs, 2L);
    for (long c = 0; c < lOutputs; ++c)
        Vec::Clear(Audio(1, 2 + c), Vec::TLen(2 * lFrames));
    float* pHighInput = nullptr;
    if (pInput) {
        // The lane behind the outputs, which only the double-rate buffer has.
        pHighInput = Audio(1, 2 + lOutputs);
        m_Sampler.UpSampleChannel(0, lFrames, pInput, pHighInput);
    }
    const long lHigh = RenderVoices(1, pHighInput);
    lRendered += lHigh;
    // Counted in frames at the host's rate: set anew while a voice sounds, then reduced by each
    // block's length.
    m_lHighTail = lHigh > 0 ? CBufferUpDownSampler::kMaxTaps : m_lHighTail - lFrames;
    for (long c = 0; c < lOutputs; ++c) {
        // Goes through scratch lane 0 and is added, because the output lanes may already hold
        // voices of the other set.
        m_Sampler.DownSampleChannel(c, 2 * lFrames, Audio(1, 2 + c), Audio(0, 0));
        Vec::Add(Audio(0, 0), Audio(0, 2 + c), Audio(0, 2 + c), Vec::TLen(lFrames));
    }
}

// Called as late as possible, because a wheel's event may follow the note's on the same frame
void CMonolithBackplane::MeasureHeadStarts()
{
    // Stores target minus current value for struck voices; a source at 0.5 on its way to 0.8 gives
    // 0.3. Other voices keep what is left of their earlier distance.
    const auto apSources = SharedSources();
    for (long v = 0; v < kNumVoices && m_uStruck != 0; ++v)
        for (long i = 0; i < kShared && m_uStruck >> v & 1; ++i)
            m_aafAhead[v][i] = apSources[i]->GetValue(true) - apSources[i]->GetValue(false);
}

bool CMonolithBackplane::AddHeadStart(long lVoice)
{
    float* const pfAhead = m_aafAhead[lVoice];
    if (std::all_of(pfAhead, pfAhead + kShared, [](float f) { return f == 0.0f; }))
        return false;
    const auto apSources = SharedSources();
    const TControlSteps steps(m_pProcData);
    for (long i = 0; i < kShared; ++i) {
        float& f = pfAhead[i];
        float* const p = apSources[i]->GetOutput(0);
        for (long j = 0; j < steps.m_lCount && f != 0.0f; ++j) {
            // The distance shrinks by the same weight as the source's glide, so their sum stays at
            // the target. With a weight of 0.25, a source going from 0.5 to 0.8 reaches 0.575
            // while f falls from 0.3 to 0.225: together 0.8.
            f -= WeightOfShare(apSources[i]->GetWeight(), steps.Share(j)) * f;
            // Ends the decay, which would otherwise only approach 0. Once all are 0, the check at
            // the top skips this voice.
            if (std::abs(f) < 1e-6f)
                f = 0.0f;
            // Changes the shared line itself for this one voice; Render() restores it from
            // m_vCommon before the next.
            p[j] += f;
        }
    }
    return true;
}

void CMonolithBackplane::Render(V& voice, long lVoice, float* pInput)
{
    // Restores the common lines that the previous voice has overwritten, and clears the modulation targets
    const size_t uSteps = size_t(m_pProcData.m_lNumControlBlocks);
    for (auto [lFirst, lCount] : { std::pair(long(kCtrlA), 10L), { kLfo, kCommonLfos }, { kEnvCtrl1, 4 } })
        Vec::Copy(m_vCommon.data() + size_t(lFirst) * uSteps, Line(lFirst), size_t(lCount) * uSteps);
    // The routers add to their targets, so anything left here by the previous voice would leak
    // into this one.
    Vec::Clear(Line(kStiffness), size_t(m_lBusLines - kStiffness) * uSteps);

    const bool bStruck = lVoice >= 0 && m_uStruck >> lVoice & 1;
    // AddHeadStart() stands first because it has to run in every block of a playing voice: the
    // distance goes on decaying after the block of the attack. Only that block counts as a leap.
    bool bLeaps = lVoice >= 0 && AddHeadStart(lVoice) && bStruck;
    // Here, too, the call comes before the ||, so a struck voice's head start is taken even if a
    // shared source has already caused a leap.
    bLeaps = (bStruck && voice.TakeHeadStart()) || bLeaps;
    voice.SetInput(0, pInput);
    voice.ProcessSrcNoMod();
    if (m_bPolyPressure)
        CopyVoicePressure();
    // Sources that need modulation follow those that don't. The routers then distribute the
    // finished sources, the morph reads the pad lines that the last two slots have written, and
    // ProcessDst() uses the completed targets.
    voice.ProcessSrcMod();
    if (m_bScan && m_bMorphEnv && !m_bSolo)
        m_ScanShaper.Process();
    for (CRouter& router : m_vRouters)
        router.Process();
    m_Morph.Process();
    voice.SoftenTargets(m_bSoften || bLeaps, bStruck, m_uLeaping);
    voice.ProcessDst();
}

void CMonolithBackplane::ProcessOutput(float** ppOut, bool bSounds)
{
    const long lFrames = m_pProcData.m_lFrames;
    // At 48 kHz this is 960 frames. With nothing audible to click, a new level applies without a
    // glide.
    if (m_lQuietFrames > long(0.02f * m_pProcData.m_fFs)) // longer than a low wave stays near 0
        m_Level.JumpTo(m_fLevel);
    const TRamp level = m_Level.To(m_fLevel, lFrames);
    if (bSounds && m_lTail == 0)
        m_BodyEQ.Reset(); // changes made during the silence apply at once
    if (bSounds || m_lTail > 0) {
        const float fWeight = SmoothingWeight(kGainMs, m_pProcData.m_fFs);
        const bool bMoves = m_Expression.Run(m_fExpression, fWeight, m_vGain.data(), lFrames);
        // Skipped at a steady gain of 1. A moving gain is applied frame by frame from m_vGain, a
        // steady one as a single factor.
        for (long c = 0; c < m_lNumOutputs && (bMoves || m_Expression.Value() != 1.0f); ++c)
            if (bMoves)
                Vec::Mul(Audio(0, 2 + c), m_vGain.data(), Audio(0, 2 + c), Vec::TLen(lFrames));
            else
                Vec::Scale(Audio(0, 2 + c), m_Expression.Value(), Audio(0, 2 + c), Vec::TLen(lFrames));
        m_BodyEQ.Process();
    } else if (!m_Delay.GetUsed()) {
        m_lQuietFrames += lFrames;
        return; // the outputs are silent already
    }
    // While voices sound the tail stays at its full length; afterwards it is counted down and
    // stops at 0. A tail of 100 frames with blocks of 64 goes to 36, then 0.
    m_lTail = bSounds ? m_BodyEQ.GetTail() : std::max(m_lTail - lFrames, 0L);
    ProcessDelay();
    float fPeak = 0.0f;
    for (long c = 0; c < m_lNumOutputs; ++c) {
        // Measured before the level is applied, so a level of 0 doesn't pass for silence. The
        // threshold of 3e-4 is about -70 dB.
        fPeak = std::max(fPeak, Vec::MaxMagnitude(Audio(0, 2 + c), Vec::TLen(lFrames)));
        level.Scale(Audio(0, 2 + c), ppOut[c], lFrames);
    }
    m_lQuietFrames = fPeak < 3e-4f ? m_lQuietFrames + lFrames : 0;
}

// ---- Delay

void CMonolithBackplane::SetDelayUsed(bool bOn)
{
    if (bOn == m_bDelay)
        return;
    m_bDelay = bOn;
    // If the delay is switched on again while it still runs out, it keeps its echoes and its input
    // gain.
    if (bOn && !m_Delay.GetUsed()) {
        m_Delay.Reset(); // no old echoes
        m_DelayInput.JumpTo(m_lNumVoicesInUse > 0 ? 0.0f : 1.0f);
        m_Delay.SetUsed(true);
    }
    // After being switched off the delay runs on for about 40 ms with its wet level set to 0; then
    // ProcessDelay() stops it.
    m_lDelayFade = 2 * CGlide::Frames(kGainMs, m_pProcData.m_fFs);
    SetDelayLevel(m_fDelayWet);
}

void CMonolithBackplane::SetDelayLevel(float fWet)
{
    // Kept even while the delay is off, so SetDelayUsed() can apply it when the delay is switched
    // on.
    m_fDelayWet = fWet;
    m_Delay.SetWet(m_bDelay ? fWet : 0.0f);
}

void CMonolithBackplane::ProcessDelay()
{
    // If the delay is switched on while a note sounds, its input fades in: a sudden start would come back as a click
    const long lFrames = m_pProcData.m_lFrames, lChannels = std::max(m_lNumOutputs, 2L);
    const TRamp input = m_Delay.GetUsed() ? m_DelayInput.To(1.0f, lFrames) : TRamp();
    for (long c = 0; c < lChannels && input.Moves(); ++c) {
        // Splits the sound into the part that enters the delay and the rest. At a gain of 0.25 a
        // sample of 0.8 becomes 0.2 and 0.6; adding the rest after Process() restores the full 0.8
        // beside the echoes. Mix() comes first because Scale() overwrites the sound. The
        // double-rate lanes are free as scratch by now, since their sum has already been brought
        // down.
        float *const pSound = Audio(0, 2 + c), *const pRest = Audio(1, 2 + c);
        input.Mix(pSound, CGen::m_pNullBuf, pRest, lFrames);
        input.Scale(pSound, pSound, lFrames);
    }
    m_Delay.Process();
    for (long c = 0; c < lChannels && input.Moves(); ++c)
        Vec::Add(Audio(1, 2 + c), Audio(0, 2 + c), Audio(0, 2 + c), Vec::TLen(lFrames));
    // The countdown runs only while the delay is switched off but still in use.
    if (!m_bDelay && m_Delay.GetUsed() && (m_lDelayFade -= m_pProcData.m_lFrames) <= 0)
        m_Delay.SetUsed(false);
}

void CMonolithBackplane::SetTempoData(float fBarMs, float fWholeNoteMs)
{
    All(&V::SetTempoData, fBarMs, fWholeNoteMs);
    // The delay takes the whole note first, the voices take the bar first.
    m_Delay.SetTempoData(fWholeNoteMs, fBarMs);
}

void CMonolithBackplane::UseLegacySurroundLevelMode(bool bLegacy)
{
    m_Delay.UseLegacySurroundLevelMode(bLegacy);
    All(&V::UseLegacySurroundLevelMode, bLegacy);
}

// ---- The string's picture

void CMonolithBackplane::SetGUIOpen(bool bOpen)
{
    m_bGUIOpen = bOpen;
    SetStringAnimation(m_bAnimation);
}
// The voices animate only while the animation is on and the GUI is open. Both flags are stored, so
// the two setters may be called in either order.
void CMonolithBackplane::SetStringAnimation(bool bOn)
{
    m_bAnimation = bOn;
    All(&V::SetStringAnimation, bOn && m_bGUIOpen);
}

long CMonolithBackplane::GetStringGraphData(long lVoice, float* pLow, float* pHigh, long lCapacity)
{
    // One copy for the whole call, because the audio thread may change the bits meanwhile.
    const uint32_t uSounding = m_uSounding;
    const auto voice = [this](long v) -> V& { return *m_aavpVoices[m_lSet][v]; };
    // If none sounds, kNumVoices fails the range check below and the result is 0.
    if (lVoice == -2) // the first one that sounds
        lVoice = uSounding ? std::countr_zero(uSounding) : kNumVoices;
    if (lVoice != -1)
        return lVoice >= 0 && lVoice < kNumVoices ? voice(lVoice).GetStringGraphData(pLow, pHigh, lCapacity) : 0;

    std::fill_n(pLow, std::max(lCapacity, 0L), 0.0f);
    std::fill_n(pHigh, std::max(lCapacity, 0L), 0.0f);
    std::vector<float> vLow(kElements), vHigh(kElements);
    for (long v = 0; v < kNumVoices; ++v) {
        const long lShown = uSounding >> v & 1 ? voice(v).GetStringGraphData(vLow.data(), vHigh.data(), kElements) : 0;
        // Interpolation needs two neighbouring points.
        if (lShown < 2)
            continue;
        for (long j = 0; j < lCapacity; ++j) { // each string is stretched over the whole graph
            // With 3 points shown on a graph of 5, j = 3 gives x = 3 * 2 / 4 = 1.5, halfway
            // between points 1 and 2. The last place, j = 4, gives x = 2; the limit keeps i at 1
            // and the fraction at 1, which yields point 2 without reading past it.
            const float x = lCapacity > 1 ? float(j * (lShown - 1)) / float(lCapacity - 1) : 0.0f;
            const long i = std::min(long(x), lShown - 2);
            const auto at = [=](std::vector<float> const& v) {
                return std::lerp(v[i], v[size_t(i) + 1], x - float(i));
            };
            pLow[j] += at(vLow);
            pHigh[j] += at(vHigh);
        }
    }
    return lCapacity;
}
}
