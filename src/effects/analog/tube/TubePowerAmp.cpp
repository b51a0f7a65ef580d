/*
 * Models a tube power amplifier with two opposed sides, working in place in one buffer per
 * channel. Process applies the drive, tilts the sound with a shelf, runs the stages at the
 * oversampled rate, tilts it back and mixes it with the dry input. Capacitor voltages and a
 * smoothed bias live on between blocks. CalcResetValues looks for the state in which silence
 * changes nothing: resets start from it, its output is subtracted from the sound, and silent
 * blocks near it skip the model. So it has to run before the first Reset.
 */
#include "effects/analog/tube/TubePowerAmp.h"
#include "dsp/Units.h"
#include "effects/analog/tube/TubeTables.h"
#include "platform/VectorDSP.h"
#include <stdexcept>
#include <utility>

inline namespace vxdsp {

static constexpr float kTiny = 1e-10f; // keeps recursions away from denormals
static constexpr float kPlateGain = 1.169f;

// Everything that follows from the sample rate, and the curves
struct CTubePowerAmp::TStages
{
    explicit TStages(CProcData& highData);

    float Splitter(float x) const
    {
        // Maps -1, 0 and 1 to the positions 0, 29 and 58; beyond its ends the curve holds its last
        // value.
        return m_SplitterCurve.At((x * m_fSplitterScale + m_fSplitterOffset) * 29.0f + 29.0f);
    }
    float Output(float x, float fSelector) const;

    CCubicCurve m_SplitterCurve, m_BiasCurve;
    std::vector<CCubicCurve> m_vOutputs;
    // For the grids: by how much a coupling capacitor's voltage changes in a frame
    CLineCurve m_SplitterGrid, m_PushGrid, m_PullGrid, m_PushPlate, m_PullPlate;
    float m_fSplitterScale, m_fSplitterOffset, m_fSplitterLeak, m_fPowerLeak, m_fInvRange, m_fPushBias, m_fPullBias;
    float m_f15ms, m_f25ms; // shares that a smoother takes over each frame

private:
    // Needed only during construction, as the curves copy what they use from these tables.
    struct TTables
    {
        explicit TTables(CProcData& p)
            : m_Splitter(p), m_Bias(p), m_Output(p), m_SplitterGrid(p), m_PushGrid(p, 20.0f), m_PullGrid(p, 35.0f),
              m_PushPlate(p, 1.35f, 4.3f, 20.0f, 0.69f), m_PullPlate(p, 1.35f, 6.5f, 35.0f, 0.68f)
        {}
        CPhaseSplitterTable m_Splitter;
        CBiasTable m_Bias;
        CTubeAmpOutput m_Output;
        C12AU7GridCurrent m_SplitterGrid;
        C6550GridCurrent m_PushGrid, m_PullGrid;
        C6550GridToPlate m_PushPlate, m_PullPlate;
    };
    static CLineCurve Curve(CLinearTableLookUp& table, float fFactor = 1.0f)
    {
        int iSize;
        const float* const p = table.Table(iSize);
        return CLineCurve(p, iSize, fFactor);
    }
    static CCubicCurve Curve(CHermiteTableLookUp& table, int iTable = 0)
    {
        int iSize;
        const float* const p = table.Table(iSize, iTable);
        // The cells have to begin with the guard entry, which lies just before the table's first
        // one.
        return CCubicCurve(p - 1, iSize);
    }
    TStages(TTables&& tables, float fFs);
};

CTubePowerAmp::TStages::TStages(CProcData& highData) : TStages(TTables(highData), highData.m_fFs) {}

// The rate is the oversampled one, since the stages run once per high frame. CurrentStep is
// multiplied into the grid curves, so that a lookup directly gives the change of a capacitor's
// voltage. At 192 kHz, m_f15ms is about 1 / 2880.
CTubePowerAmp::TStages::TStages(TTables&& t, float fFs)
    : m_SplitterCurve(Curve(t.m_Splitter)), m_BiasCurve(Curve(t.m_Bias)),
      m_SplitterGrid(Curve(t.m_SplitterGrid, t.m_SplitterGrid.CurrentStep())),
      m_PushGrid(Curve(t.m_PushGrid, t.m_PushGrid.CurrentStep())),
      m_PullGrid(Curve(t.m_PullGrid, t.m_PullGrid.CurrentStep())), m_PushPlate(Curve(t.m_PushPlate)),
      m_PullPlate(Curve(t.m_PullPlate)), m_fSplitterScale(t.m_Splitter.Scale()),
      m_fSplitterOffset(t.m_Splitter.Offset()), m_fSplitterLeak(t.m_SplitterGrid.ResistorStep()),
      m_fPowerLeak(t.m_PushGrid.ResistorStep()), m_fInvRange(t.m_PushPlate.InvRange()),
      m_fPushBias(t.m_PushPlate.BiasPoint()), m_fPullBias(t.m_PullPlate.BiasPoint()),
      m_f15ms(1.0f - std::exp(-1.0f / (0.015f * fFs))), m_f25ms(1.0f - std::exp(-1.0f / (0.0248f * fFs)))
{
    for (int i = 0; i < CTubeAmpOutput::kTables; ++i)
        m_vOutputs.push_back(Curve(t.m_Output, i));
}

// Interpolates between the two curves next to the selector, which goes from 0 to 1
inline float CTubePowerAmp::TStages::Output(float x, float fSelector) const
{
    // With five curves, a selector of 0.6 gives t = 2.4, which is 60 % of curve 2 and 40 % of
    // curve 3. At selector 1 the upper neighbour would lie past the end, hence the std::min below;
    // its weight is 0 there.
    const float t = CLineCurve::HoldInside(fSelector * float(m_vOutputs.size() - 1), float(m_vOutputs.size() - 1));
    const size_t u = size_t(t);
    const float p = x * 37.0f + 37.0f, y = m_vOutputs[u].At(p);
    return y + (t - float(u)) * (m_vOutputs[std::min(u + 1, m_vOutputs.size() - 1)].At(p) - y);
}

// A coupling capacitor whose grid holds the signal above -fLimit: the part below charges the capacitor at once
static inline float Couple(float x, float& fVoltage, float fLimit, float fShare)
{
    // With a limit of 1, an uncharged capacitor and x = -1.5, d is -1.5 and fBelow is -0.5. The
    // voltage takes over that -0.5 at once and only a share of the remaining -1, and the grid gets
    // -1.
    const float d = x - fVoltage, fBelow = std::min(d + fLimit, 0.0f);
    fVoltage += fBelow + (d - fBelow) * fShare;
    return d - fBelow;
}

// The modes are template arguments, so that the loop contains no decisions about them. Needs at
// least one frame. The knobs glide from where the last call left them towards the settings and are
// handed back for the next piece.
template <int SPLITTER, int POWER>
void CTubePowerAmp::RunStages(TState& state, TKnobs& knobs, float fRest, float* pSound, long lFrames) const
{
    const TStages& s = *m_pStages;
    const TKnobs target = Knobs();
    TKnobs now = knobs;
    const float fInjection = m_Settings.m_fBiasInjection;
    // Where the power tubes' grids begin to conduct, on the curves' scale, and how far the level moves that point
    const float fOffset = m_Settings.m_fBiasOffset - (POWER == eV3 ? 0.1f : 0.0f);
    // Position 250 is the middle of the plate curves. The bias point and the offset are turned
    // into entries here once, so that each frame only has to add the signal and the moving bias.
    const float fPushGrid = 250.0f * (1.0f - s.m_fInvRange * (s.m_fPushBias + fOffset));
    const float fPullGrid =
        250.0f * (1.0f - s.m_fInvRange * ((POWER == eV3 ? s.m_fPullBias : s.m_fPushBias) + fOffset));
    const float fGridShift = 250.0f * s.m_fInvRange * (POWER == eV3 ? 0.4f : m_Settings.m_fBiasScale);
    float a = state.m_aSplitter[0], b = state.m_aSplitter[1], c = state.m_aPower[0], d = state.m_aPower[1];
    float fBias = state.m_fBias;

    struct TSides
    {
        float m_fSum, m_fPush, m_fPull;
    };
    // May touch only a, b and the drive, because it runs one sample ahead of amplify, which owns
    // c, d, the bias and the other knobs. Anything shared between the two would be read too early.
    const auto split = [&](float fIn) -> TSides {
        float fPush = fIn, fPull = -fIn;
        if constexpr (SPLITTER == eOff) {
            return { fIn, fPush, fPull };
        } else if constexpr (SPLITTER == eV1) {
            fPush = Couple(fPush, a, 1.0f, s.m_f15ms);
            fPull = Couple(fPull, b, 1.0f, s.m_f15ms);
        } else if constexpr (SPLITTER == eV2) {
            fPush += kTiny - a;
            fPull += kTiny - b;
            // The table starts at an input of -2, so -1 falls on position 250. The second argument
            // is the old voltage plus the resistor's share; the curve adds the grid current's
            // part.
            a = s.m_SplitterGrid.At(fPush * 250.0f + 500.0f, a + fPush * s.m_fSplitterLeak); // conducts below -1
            b = s.m_SplitterGrid.At(fPull * 250.0f + 500.0f, b + fPull * s.m_fSplitterLeak);
        }
        now.m_fDrive += (target.m_fDrive - now.m_fDrive) * s.m_f15ms;
        fPush = now.m_fDrive * s.Splitter(fPush);
        fPull = now.m_fDrive * s.Splitter(fPull);
        // The sum always drives the bias. Only with both stages at eV3 do the two sides go on as
        // they are; otherwise the power stage gets the sum and its exact opposite.
        const float fSum = (fPush - fPull) * (SPLITTER == eV3 ? fInjection : 1.0f);
        if constexpr (SPLITTER == eV3 && POWER == eV3)
            return { fSum, fPush, fPull };
        return { fSum, fSum, -fSum };
    };
    const auto amplify = [&](TSides in) -> float {
        if constexpr (POWER == eOff)
            return in.m_fSum;
        fBias += (s.m_BiasCurve.At(in.m_fSum * 100.0f + 100.0f) - fBias + kTiny) * s.m_f15ms;
        if constexpr (POWER == eV1) {
            // The limit is 0.565 at a bias of 0 and about 0.905 at 1, so a higher bias lets the
            // grids swing further down before they are held.
            const float fLimit = 0.189f * 1.8f * fBias + 0.565f;
            const float fPush = Couple(in.m_fPush, c, fLimit, s.m_f25ms),
                        fPull = Couple(in.m_fPull, d, fLimit, s.m_f25ms);
            // Opposite signs, so that the two cancel in c + d below.
            c += kTiny;
            d -= kTiny;
            now.m_fBias += (target.m_fBias - now.m_fBias) * s.m_f15ms;
            now.m_fFollows += (target.m_fFollows - now.m_fFollows) * s.m_f15ms;
            // Signal below the limit drives c and d negative, which raises the detected value. The
            // selector goes from the fixed bias to the detected one: with 0.4, 0.8 and m_fFollows
            // at 0.5 it is 0.6.
            const float fDetected = 1.8f * fBias - 1.2f * (c + d);
            return s.Output(0.5f * (fPush - fPull), now.m_fBias + now.m_fFollows * (fDetected - now.m_fBias));
        }
        // The differences are taken before c and d are charged, and the plates use these same
        // values.
        const float fShift = fGridShift * fBias, fPush = in.m_fPush - c, fPull = in.m_fPull - d;
        c = s.m_PushGrid.At(fPush * 250.0f + (fPushGrid - fShift), c + kTiny + fPush * s.m_fPowerLeak);
        d = s.m_PullGrid.At(fPull * 250.0f + (fPullGrid - fShift), d + kTiny + fPull * s.m_fPowerLeak);
        return kPlateGain * (s.m_PushPlate.At(fPush * 250.0f + 250.0f) - s.m_PullPlate.At(fPull * 250.0f + 250.0f));
    };

    // The splitter is one sample ahead: the processor then works on both stages, which each wait for their last result
    TSides sides = split(pSound[0]);
    for (long i = 0; i < lFrames; ++i) {
        // Read before pSound[i] is overwritten, which never touches a later sample. After the last
        // frame nothing is split, so a and b end exactly at the block's end.
        const TSides next = i + 1 < lFrames ? split(pSound[i + 1]) : TSides{};
        pSound[i] = amplify(sides) - fRest;
        sides = next;
    }
    state = { { a, b }, { c, d }, fBias };
    knobs = now;
}

void CTubePowerAmp::AmpProcess(TState& state, TKnobs& knobs, float fRest, float* pSound, long lFrames) const
{
    using TRun = void (CTubePowerAmp::*)(TState&, TKnobs&, float, float*, long) const;
    // Rows are splitter modes and columns are power modes, which requires eOff to eV3 to count
    // from 0 to 3. Other values run as eOff and so stay inside the table.
    static constexpr TRun kRuns[4][4] = {
        { &CTubePowerAmp::RunStages<0, 0>, &CTubePowerAmp::RunStages<0, 1>, &CTubePowerAmp::RunStages<0, 2>, &CTubePowerAmp::RunStages<0, 3> },
        { &CTubePowerAmp::RunStages<1, 0>, &CTubePowerAmp::RunStages<1, 1>, &CTubePowerAmp::RunStages<1, 2>, &CTubePowerAmp::RunStages<1, 3> },
        { &CTubePowerAmp::RunStages<2, 0>, &CTubePowerAmp::RunStages<2, 1>, &CTubePowerAmp::RunStages<2, 2>, &CTubePowerAmp::RunStages<2, 3> },
        { &CTubePowerAmp::RunStages<3, 0>, &CTubePowerAmp::RunStages<3, 1>, &CTubePowerAmp::RunStages<3, 2>, &CTubePowerAmp::RunStages<3, 3> },
    };
    const auto known = [](eMode e) { return e >= eV1 && e <= eV3 ? e : eOff; };
    (this->*kRuns[known(m_Settings.m_eSplitter)][known(m_Settings.m_ePower)])(state, knobs, fRest, pSound, lFrames);
}

bool CTubePowerAmp::TState::IsNear(const TState& other) const
{
    const auto near = [](float a, float b) { return std::abs(a - b) < 3e-5f; }; // rounding keeps them apart
    return near(m_aSplitter[0], other.m_aSplitter[0]) && near(m_aSplitter[1], other.m_aSplitter[1]) &&
           near(m_aPower[0], other.m_aPower[0]) && near(m_aPower[1], other.m_aPower[1]) && near(m_fBias, other.m_fBias);
}

void CTubePowerAmp::AmpProcess(TChannel& channel, TKnobs& knobs, float* pSound, long lFrames) const
{
    const TState& rest = channel.m_Rest.m_State;
    // Cheap tests come first, and the whole block is scanned only if they hold. The rest state
    // must belong to the current settings: after a change the model has to run even on silence. A
    // state with NaN is near nothing and does not pass either.
    if (std::abs(pSound[0]) < kTiny && channel.m_Rest.m_For == m_Settings && channel.m_State.IsNear(rest) &&
        std::all_of(pSound, pSound + lFrames, [](float f) { return std::abs(f) < kTiny; })) { // nothing would change
        std::fill_n(pSound, lFrames, 0.0f);
        // Nothing is heard, so the knobs may jump to their targets.
        knobs = Knobs();
        return;
    }
    AmpProcess(channel.m_State, knobs, channel.m_Rest.m_fOutput, pSound, lFrames);
    if (!std::isfinite(channel.m_State.Sum())) [[unlikely]] // NaN would stay for ever
        channel.m_State = rest;
}

// The stages take their sample rate from HighData, so m_Oversampling has to be built before them.
// The output mixer has two inputs per channel: first all dry ones, then all processed ones.
CTubePowerAmp::CTubePowerAmp(CProcData& procData, int iChannels, int iOversampling, int iSizeExponent)
    : CGen(procData), m_lChannels(iChannels), m_Oversampling(procData, iChannels, iOversampling, iSizeExponent),
      m_pStages(std::make_unique<TStages>(m_Oversampling.HighData())),
      m_InputMixer(procData, unsigned(iChannels), unsigned(iChannels), 20.0f, false),
      m_OutputMixer(procData, 2 * unsigned(iChannels), unsigned(iChannels), 50.0f, false),
      m_InputFilter(iChannels, 1, procData, true, false), m_OutputFilter(iChannels, 2, procData, true, false),
      m_vChannels(size_t(iChannels))
{
    for (int c = 0; c < iChannels; ++c) {
        TChannel& channel = m_vChannels[c];
        channel.m_Buffer.Allocate(size_t(procData.m_lMaxFrames));
        float* const pBuffer = channel.m_Buffer.data();
        m_InputMixer.SetOutput(c, pBuffer);
        m_InputFilter.SetInput(c, pBuffer);
        m_InputFilter.SetOutput(c, pBuffer);
        m_OutputFilter.SetInput(c, pBuffer);
        m_OutputFilter.SetOutput(c, pBuffer);
        m_OutputMixer.SetInput(iChannels + c, pBuffer);
    }
    // The same corner in both filters, so that SetTone can undo after the stages what it does
    // before them.
    for (CBiquadChain* p : { &m_InputFilter, &m_OutputFilter }) {
        p->SetType(-1, 0, eBQHighShelf1, false);
        p->SetFrequency(-1, 0, 200.0f, true);
    }
    m_OutputFilter.SetType(-1, 1, eBQHighPass1, false);
    m_OutputFilter.SetFrequency(-1, 1, 20.0f, true);
    SetMix(m_fMix);
    // Reset copies the rest state into the channels, so it has to be calculated first.
    CalcResetValues(0);
    Reset();
}

// Defined here because the unique_ptr can delete TStages only where that type is complete.
CTubePowerAmp::~CTubePowerAmp() = default;

void CTubePowerAmp::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel < 0 || lChannel >= m_lChannels)
        return;
    // The same buffer feeds the driven path and the dry one.
    m_InputMixer.SetInput(lChannel, pBuffer);
    m_OutputMixer.SetInput(lChannel, pBuffer);
}

void CTubePowerAmp::SetOutput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && lChannel < m_lChannels)
        m_OutputMixer.SetOutput(lChannel, pBuffer);
}

void CTubePowerAmp::Reset()
{
    ResetStages();
    m_InputMixer.Reset();
    m_OutputMixer.Reset();
}

// Leaves the mixers alone: Process calls this in the middle of sound, when their levels may still
// be gliding. The channels start from rest and not from zero, as the capacitors would otherwise
// have to settle audibly.
void CTubePowerAmp::ResetStages()
{
    m_Oversampling.Reset();
    m_Played = Knobs();
    for (TChannel& channel : m_vChannels)
        channel.m_State = channel.m_Rest.m_State;
    m_InputFilter.Reset();
    m_OutputFilter.Reset();
}

void CTubePowerAmp::Process()
{
    // Asking for the first channel is enough, since SetMix gives all channels the same levels.
    if (!m_OutputMixer.ActiveForInOut(unsigned(m_lChannels), 0)) { // no processed sound is heard
        m_bRests = true;
        m_InputMixer.SetAllLevelsToTargetLevel(); // jumps to silence, and glides in from there later
        return m_OutputMixer.Process();
    }
    if (std::exchange(m_bRests, false))
        ResetStages(); // they still hold old sound

    m_InputMixer.Process();
    m_InputFilter.Process();
    TKnobs knobs = m_Played;
    for (long c = 0; c < m_lChannels; ++c) {
        TChannel& channel = m_vChannels[c];
        // Within one channel the knobs run on from piece to piece; the next channel starts again
        // from the block's beginning.
        knobs = m_Played; // all channels glide the same way
        m_Oversampling.Process(c, channel.m_Buffer.data(),
                               [&](float* pSound, long lFrames) { AmpProcess(channel, knobs, pSound, lFrames); });
    }
    m_Played = knobs;
    m_OutputFilter.Process();
    m_OutputMixer.Process();
}

void CTubePowerAmp::SetDrive(float fdB)
{
    m_fDriveGain = GainFromDb(fdB);
    CalcDrive();
}

void CTubePowerAmp::CalcDrive()
{
    for (unsigned c = 0; c < unsigned(m_lChannels); ++c)
        m_InputMixer.SetLevelForInOut(m_fMix > 0.0f ? m_fDriveGain : 0.0f, c, c, 0.0f);
}

void CTubePowerAmp::SetMix(float fMix)
{
    m_fMix = std::clamp(fMix, 0.0f, 1.0f);
    CalcDrive();
    for (unsigned c = 0; c < unsigned(m_lChannels); ++c) {
        // The post gain acts on the processed share only: a mix of 0.25 and a gain of 2 give
        // levels of 0.5 processed and 0.75 dry.
        m_OutputMixer.SetLevelForInOut(m_fMix * m_fPostGain, unsigned(m_lChannels) + c, c, 0.0f);
        m_OutputMixer.SetLevelForInOut(1.0f - m_fMix, c, c, 0.0f);
    }
}

void CTubePowerAmp::SetPostDrive(float fdB)
{
    m_fPostGain = GainFromDb(fdB);
    SetMix(m_fMix);
}

void CTubePowerAmp::SetTone(float fdB)
{
    const float f = std::abs(fdB) < 0.001f ? 0.0f : fdB;
    // At 6 dB the highs are raised before the stages and lowered by as much after them. The tone
    // thus changes mainly what the stages add, and hardly the sound they leave as it is.
    m_InputFilter.SetGaindB(-1, 0, f, true);
    m_OutputFilter.SetGaindB(-1, 0, -f, true);
}

// Runs the model on silence until it stands still
bool CTubePowerAmp::CalcResetValues(int iKey)
{
    constexpr long kFrames = 256, kRuns = 1000;
    TState state;
    TKnobs knobs = Knobs();
    // A key that is already there is not calculated again but recalled below as it was stored.
    for (int i = 0; i < kRuns && !m_Rests.count(iKey); ++i) {
        // Must be silent again for each run, as the model overwrites it with its output.
        float aSound[kFrames] = {};
        const TState before = state;
        AmpProcess(state, knobs, 0.0f, aSound, kFrames);
        // Asks for exact equality over a whole block. With 0 passed as the rest output, aSound[0]
        // is the stages' own constant offset, which later calls subtract.
        if (state == before)
            m_Rests[iKey] = { m_Settings, state, aSound[0] };
    }
    // The state has not settled within 256000 frames; the channels keep the rest values they had.
    if (!m_Rests.count(iKey))
        return false;
    RecallResetValues(iKey);
    return true;
}

void CTubePowerAmp::RecallResetValues(int iKey)
{
    const auto it = m_Rests.find(iKey);
    if (it == m_Rests.end()) {
        // Comes back here only once the entry exists, so the two functions cannot call each other
        // endlessly.
        CalcResetValues(iKey);
        return;
    }
    // Only the rest values change. The running state stays, so that sound continues without a jump
    // in the capacitors' voltages until the next reset.
    for (TChannel& channel : m_vChannels)
        channel.m_Rest = it->second;
}
}
