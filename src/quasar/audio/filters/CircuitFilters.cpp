/*
 * Runs the circuit filters on up to 16 channels at once, with one channel in each lane of a
 * vector. processTogether collects the channels of several filters, WithCircuit turns circuit and
 * mode into a type, and RunCircuit picks a vector size for RunLanes, which loads the states,
 * filters the buffers in place and stores the states again. Each circuit type supplies Controls
 * (coefficients from settings), Start (the state after a reset) and Step (one sample). Between
 * blocks a filter keeps its state and the coefficients it has reached, from which the next block
 * glides on. clearHistory derives both from the mode, sample rate and settings of that moment, so
 * these have to be set first.
 */
#include "quasar/audio/filters/CircuitFilters.h"
#include "dsp/FastMath.h"
#include "dsp/synthfilters/circuits/LadderCircuit.h"
#include "dsp/synthfilters/circuits/MS20Circuit.h"
#include "dsp/synthfilters/circuits/OTACircuit.h"
#include "dsp/synthfilters/circuits/StateVarCircuit.h"
#include "dsp/synthfilters/circuits/SteepCircuit.h"
#include <algorithm>
#include <bit>
#include <cstring>

namespace QuasarAudioLib2 {

namespace {

using TChannel = CCircuitFilter::TChannel;

// The order of the members is that of TControls, because RunLanes loads and stores them as four
// floats in a row.
template <class V> struct TLaneControls
{
    V m_fCutoff, m_fResonance, m_fDrive, m_fLevel;
};

inline TFloat8 ExactExp2(TFloat8 v)
{
    return Join8(::ExactExp2(__builtin_shufflevector(v, v, 0, 1, 2, 3)),
                 ::ExactExp2(__builtin_shufflevector(v, v, 4, 5, 6, 7)));
}
// Without the :: this would call itself.
inline TFloat4 ExactExp2(TFloat4 v) { return ::ExactExp2(v); }

// tan(pi f / fs) for a note's frequency f; f / fs is fMaximum at most
template <class V> V CutoffCoefficient(V vNote, float fs, float fMaximum)
{
    // Note 69 gives 69 / 12 - 5.75 = 0 and thus 440 Hz; 12 notes more double it.
    const V f = 440.0f / fs * ExactExp2(vNote * (1.0f / 12.0f) - 5.75f);
    // The tangent has its pole at half the sample rate and is negative beyond. A limit of 0.45
    // keeps it at 6.3 or less, 0.48 at 15.9 or less.
    const V x = 3.1415927f * MinLanes(f, Splat<V>(fMaximum)), x2 = x * x;
    const V vSin =
        x * (1.0f + x2 * (-1.6666667e-1f +
                          x2 * (8.3333333e-3f + x2 * (-1.9841270e-4f + x2 * (2.7557319e-6f + x2 * -2.5052108e-8f)))));
    const V vCos =
        1.0f +
        x2 * (-0.5f + x2 * (4.1666667e-2f +
                            x2 * (-1.3888889e-3f + x2 * (2.4801587e-5f + x2 * (-2.7557319e-7f + x2 * 2.0876757e-9f)))));
    return vSin / vCos;
}

// Coefficients of the high-passes within the circuits, which are at 2.6, 15 and 5 Hz
float OTAHighPass(float fs) { return 1.0f / (0.12320004f * fs); }
float LadderHighPass(float fs) { return 1.0f / (0.020680001f * fs); }
// pi f / fs for 5 Hz; at such small angles the tangent isn't needed.
float MS20HighPass(float fs) { return 15.707964f / fs; }

// Shares of the input and the stages in the output of a cascade
struct TCascadeMix
{
    float x, y1, y2, y3, y4;
};
// With G for one low-pass stage, the rows are G^4, 3 G^2 (1 - G)^2 and (1 - G)^4, then G^2, 1.5 G
// (1 - G) and (1 - G)^2. At the cutoff G and 1 - G both have a magnitude of 0.707, so the factors
// 3 and 1.5 bring both band-passes to 0.75 there.
constexpr TCascadeMix kCascadeMixes[6] = {
    { 0.0f, 0.0f, 0.0f, 0.0f, 1.0f }, { 0.0f, 0.0f, 3.0f, -6.0f, 3.0f }, { 1.0f, -4.0f, 6.0f, -4.0f, 1.0f },
    { 0.0f, 0.0f, 1.0f, 0.0f, 0.0f }, { 0.0f, 1.5f, -1.5f, 0.0f, 0.0f }, { 1.0f, -2.0f, 1.0f, 0.0f, 0.0f },
};
// The row is copied into the lambda, which works for vectors of any width. uMode must be below 6;
// WithCircuit sees to that.
auto CascadeTap(unsigned uMode)
{
    return [m = kCascadeMixes[uMode]](auto x, auto y1, auto y2, auto y3, auto y4) {
        return (m.x * x + m.y1 * y1) + (m.y2 * y2 + m.y3 * y3) + m.y4 * y4;
    };
}

// Each circuit: its state and how it starts, its controls for note, resonance and drive, and the step for one sample.
// The first three oscillate above a resonance of 0.9.
struct TOTA
{
    template <class V> using TState = TOTAState<V>;
    template <class V> static TLaneControls<V> Controls(V n, V r, V d, float fs)
    {
        const V p = 0.38461536f * d;
        // The feedback gets to 4 at a resonance of 0.9. Four equal stages pass a quarter of the
        // signal at the frequency where they turn it by half a cycle, so a loop gain of 4 sustains
        // itself. The level is divided by the drive, which therefore can't be 0.
        return { CutoffCoefficient(n, fs, 0.45f), 4.0f / 0.9f * r, p, (6.3095737f * p + 2.957856f) / (5.7692304f * p) };
    }
    static TOTAState<TFloat4> Start(const TLaneControls<TFloat4>& c, float)
    {
        TOTAState<TFloat4> s{};
        // These follow from the cutoff alone: at a quarter of the sample rate its coefficient is
        // 1, and d4 and r1 to r3 start at 0.5.
        s.d4 = 1.0f / (1.0f + c.m_fCutoff);
        s.r1 = s.r2 = s.r3 = c.m_fCutoff * s.d4;
        s.p1 = s.p4 = c.m_fCutoff;
        s.k = c.m_fResonance;
        return s;
    }
    static auto Step(unsigned uMode, float fs)
    {
        const float w = OTAHighPass(fs), hw = 1.0f / (1.0f + w);
        // The offset that is subtracted comes from the high-pass in the feedback (mode 0) or from one at the output
        const float fFeedback = uMode == 0 ? 1.0f : 0.0f;
        return [=, tap = CascadeTap(uMode)](auto x, auto& s, const auto& c) {
            const auto v = OTASample(x, s, c, w, hw, tap);
            // A low-pass at about 2.6 Hz that follows the offset of the output; subtracting it
            // makes the high-pass.
            s.dc += 2.0f * w * (v - s.dc);
            return v - fFeedback * c.m_fLevel * s.z - (1.0f - fFeedback) * s.dc;
        };
    }
};

struct TLadder
{
    template <class V> using TState = TLadderState<V>;
    template <class V> static TLaneControls<V> Controls(V n, V r, V d, float fs)
    {
        const V k = 4.0f / 0.9f * r;
        // The factor 1 + k / 4 raises the level with the resonance, as the feedback of a ladder
        // takes away bass. It is 2 where k is 4.
        return { CutoffCoefficient(n, fs, 0.45f), k, d,
                 (1.0f + 0.25f * k) * (5.0118723f * d + 9.988128f) / (15.0f * d) };
    }
    static TLadderState<TFloat4> Start(const TLaneControls<TFloat4>& c, float)
    {
        TLadderState<TFloat4> s{};
        s.d4 = 1.0f / (1.0f + c.m_fCutoff);
        s.r1 = s.r2 = s.r3 = c.m_fCutoff * s.d4;
        s.t0 = Splat4(1.0f);
        return s;
    }
    static auto Step(unsigned uMode, float fs)
    {
        const float w = LadderHighPass(fs), hw = 1.0f / (1.0f + w);
        return [=, tap = CascadeTap(uMode)](auto x, auto& s, const auto& c) {
            return LadderSample<true>(x, s, c, w, hw, tap);
        };
    }
};

struct TMS20
{
    template <class V> using TState = TMS20State<V>;
    template <class V> static TLaneControls<V> Controls(V n, V r, V d, float fs)
    {
        const V p = 0.41f * d;
        // The two correction factors belong together: 1.0069879 is the square of 1.0034878. The
        // feedback gets to about 2 at a resonance of 0.9.
        return { 1.0069879f * CutoffCoefficient(n, fs, 0.48f), 2.0f / 0.9f / 1.0034878f * r, p,
                 (2.1f * p + 5.9374833f) / (6.209544f * p) };
    }
    static TMS20State<TFloat4> Start(const TLaneControls<TFloat4>& c, float fs)
    {
        TMS20State<TFloat4> s;
        // One lane is enough, because clearHistory fills all lanes with the same settings.
        ClearMS20(s, c.m_fCutoff[0], c.m_fResonance[0], MS20HighPass(fs));
        return s;
    }
    static auto Step(unsigned uMode, float fs)
    {
        // These are weights of 1 or 0, so all modes share one loop without a branch for each
        // sample.
        const float a = MS20HighPass(fs), fLow = uMode == 0, fBand = uMode == 1, fHigh = uMode == 2;
        return [=](auto x, auto& s, const auto& c) { return MS20Sample(x, s, c, a, fLow, fBand, fHigh); };
    }
};

// The mode is a template argument, so that each mode has a loop of its own, which asks only for
// the output it needs.
template <bool bGritty, unsigned kMode> struct TStateVar
{
    template <class V> using TState = TStateVarState<V>;
    template <class V> static TLaneControls<V> Controls(V n, V r, V d, float fs)
    {
        // The second value falls as the resonance rises: 2 at 0, 0.5 at one half and 0 at 1. The
        // gritty level is 1 at a drive of 1 and 0.5 at a drive of 4.
        return { CutoffCoefficient(n, fs, 0.48f), 2.0f * (1.0f - r) * (1.0f - r), d,
                 bGritty ? (d + 2.0f) / (3.0f * d) : (d + 2.665651f) * 0.70794576f / (2.8560548f * d) };
    }
    static TStateVarState<TFloat4> Start(const TLaneControls<TFloat4>& c, float)
    {
        TStateVarState<TFloat4> s;
        ClearStateVar(s, c.m_fCutoff[0], c.m_fResonance[0]);
        return s;
    }
    static auto Step(unsigned, float)
    {
        return [](auto x, auto& s, const auto& c) {
            return StateVarSample<bGritty>(x, s, c, [](auto high, auto band, auto low) {
                if constexpr (kMode == 0)
                    return low();
                else if constexpr (kMode == 1)
                    return band();
                else
                    return high();
            });
        };
    }
};

template <bool bHighPass> struct TSteep
{
    template <class V> using TState = TSteepState<V>;
    template <class V> static TLaneControls<V> Controls(V n, V r, V d, float fs)
    {
        return { CutoffCoefficient(n, fs, 0.48f), 1.4142135f * (1.0f - r), d, V{} };
    }
    static TSteepState<TFloat4> Start(TLaneControls<TFloat4>& c, float)
    {
        // This changes the caller's controls, which clearHistory then keeps as the ones reached.
        // That is why the first block glides up from a cutoff of 0.
        c = TLaneControls<TFloat4>{ Splat4(0.0f), Splat4(0.0f), Splat4(1.0f), Splat4(1.0f) };
        return {};
    }
    static auto Step(unsigned, float)
    {
        return [](auto x, auto& s, const auto& c) { return SteepSample<bHighPass>(x, s, c); };
    }
};

// Load and store four values (frames, states or controls) of as many channels as a vector has lanes. place(channel):
// address of the first value
template <class F> void LoadFour(const TChannel* const* ap, TFloat4* p, F&& place)
{
    for (int j = 0; j < 4; ++j)
        p[j] = Load4(place(*ap[j]));
    // Before this, p[j] has four values of channel j; afterwards p[k] has value k of all channels.
    Transpose4(p);
}
template <class F> void LoadFour(const TChannel* const* ap, TFloat8* p, F&& place)
{
    for (int j = 0; j < 4; ++j)
        p[j] = Join8(Load4(place(*ap[j])), Load4(place(*ap[j + 4])));
    // Channels j and j + 4 share a vector, and each half is transposed for itself, so lane j still
    // belongs to channel j.
    Transpose4(p);
}
template <class F> void StoreFour(const TChannel* const* ap, int iCount, TFloat4* p, F&& place)
{
    // This works in place: p no longer holds its values by lane afterwards.
    Transpose4(p);
    // iCount also counts the channels of a following vector, so it can exceed the lanes here. If
    // it is smaller, the other lanes are repeats and aren't stored.
    for (int j = 0; j < std::min(iCount, 4); ++j)
        Store4(place(*ap[j]), p[j]);
}
template <class F> void StoreFour(const TChannel* const* ap, int iCount, TFloat8* p, F&& place)
{
    Transpose4(p);
    for (int j = 0; j < std::min(iCount, 4); ++j)
        Store4(place(*ap[j]), __builtin_shufflevector(p[j], p[j], 0, 1, 2, 3));
    for (int j = 4; j < std::min(iCount, 8); ++j)
        Store4(place(*ap[j]), __builtin_shufflevector(p[j - 4], p[j - 4], 4, 5, 6, 7));
}

struct TRun
{
    const TChannel* m_pChannels;
    int m_iCount, m_iParts, m_iFrames, m_iRepeat;
    unsigned m_uMode;
    float m_fRate;
};

// A vector full of channels on its way through a block
template <class TState, class V> struct TLanes
{
    void Glide()
    {
        m_At.m_fCutoff += m_Step.m_fCutoff;
        m_At.m_fResonance += m_Step.m_fResonance;
        m_At.m_fDrive += m_Step.m_fDrive;
        m_At.m_fLevel += m_Step.m_fLevel;
    }
    TState m_State;
    TLaneControls<V> m_At, m_Step, m_Target;
};

// Up to kVectors vectors full of channels. Each sample depends on the one before, so two vectors are processed in
// parallel. All is inlined, so that the state stays in registers.
template <class TCircuit, class V, int kVectors> [[gnu::flatten]] void RunLanes(const TRun& run)
{
    constexpr int kLanes = int(sizeof(V) / sizeof(float));
    using TState = typename TCircuit::template TState<V>;
    // The state is treated as an array of vectors, one float of m_state for each. It moves in
    // groups of four, rounded up: 13 values would take four groups, 16 floats, which is all that
    // m_state has.
    constexpr size_t kValues = sizeof(TState) / sizeof(V), kFours = (kValues + 3) / 4;
    const auto state = [](size_t k) { return [k](const TChannel& c) { return c.m_state->data() + 4 * k; }; };
    const auto reached = [](const TChannel& c) { return &c.m_reached->m_fCutoff; };

    const TChannel* ap[kVectors * kLanes]; // if there are fewer, the last one is repeated
    // Repeating a channel gives the spare lanes valid addresses to load from.
    for (int j = 0; j < kVectors * kLanes; ++j)
        ap[j] = run.m_pChannels + std::min(j, run.m_iCount - 1);
    TLanes<TState, V> aLanes[kVectors];
    for (int g = 0; g < kVectors; ++g) {
        V aValues[4 * kFours], aControls[4];
        for (size_t k = 0; k < kFours; ++k)
            LoadFour(ap + g * kLanes, aValues + 4 * k, state(k));
        // The members' order in TState decides which float of m_state each one gets. clearHistory
        // writes them in the same order.
        std::memcpy(&aLanes[g].m_State, aValues, sizeof(TState));
        LoadFour(ap + g * kLanes, aControls, reached);
        aLanes[g].m_At = { aControls[0], aControls[1], aControls[2], aControls[3] };
    }

    const auto step = TCircuit::Step(run.m_uMode, run.m_fRate);
    const int iRepeat = run.m_iRepeat, n = run.m_iFrames / run.m_iParts;
    const float fShare = 1.0f / float(iRepeat), fInvSteps = 1.0f / float(n);
    for (int p = 0; p < run.m_iParts; ++p) {
        for (int g = 0; g < kVectors; ++g) {
            TLaneControls<V>&at = aLanes[g].m_At, &to = aLanes[g].m_Target;
            V aSettings[4];
            // Four floats are read, though a part has three settings. The alignment of TSettings
            // pads it to 16 bytes, and the fourth value is ignored.
            LoadFour(ap + g * kLanes, aSettings, [p](const TChannel& c) { return &c.m_parts[p].m_note; });
            to = TCircuit::Controls(aSettings[0], aSettings[1], aSettings[2], run.m_fRate);
            // The coefficients glide in a straight line, not the settings, so the exponential and
            // the tangent are needed only once for each part. From 0.1 to 0.2 in 64 frames, the
            // cutoff moves by 0.0015625 a frame.
            aLanes[g].m_Step = { (to.m_fCutoff - at.m_fCutoff) * fInvSteps,
                                 (to.m_fResonance - at.m_fResonance) * fInvSteps,
                                 (to.m_fDrive - at.m_fDrive) * fInvSteps, (to.m_fLevel - at.m_fLevel) * fInvSteps };
        }
        // Not in an array, so that they stay in registers
        TLanes<TState, V> first = aLanes[0], second = aLanes[kVectors - 1];
        // Only whole groups of four frames are processed, which is why the length of a part must
        // be a multiple of four.
        for (int i = p * n; i + 3 < (p + 1) * n; i += 4) {
            V aFrames[kVectors][4];
            for (int g = 0; g < kVectors; ++g)
                LoadFour(ap + g * kLanes, aFrames[g], [i](const TChannel& c) { return c.m_buffer + i; });
            for (int k = 0; k < 4; ++k) {
                V vFirst{}, vSecond{};
                for (int r = 0; r < iRepeat; ++r) {
                    vFirst += step(aFrames[0][k], first.m_State, first.m_At);
                    if constexpr (kVectors > 1)
                        vSecond += step(aFrames[1][k], second.m_State, second.m_At);
                }
                // Once for each frame and not for each repeat, since fInvSteps counts the frames
                // of the buffer.
                first.Glide();
                if constexpr (kVectors > 1)
                    second.Glide();
                aFrames[0][k] = fShare * vFirst;
                if constexpr (kVectors > 1)
                    aFrames[1][k] = fShare * vSecond;
            }
            for (int g = 0; g < kVectors; ++g)
                StoreFour(ap + g * kLanes, run.m_iCount - g * kLanes, aFrames[g],
                          [i](const TChannel& c) { return c.m_buffer + i; });
        }
        aLanes[0] = first;
        if constexpr (kVectors > 1)
            aLanes[1] = second;
        // The added steps carry rounding errors. Starting the next part from the exact target
        // keeps these from piling up, and the same values are stored as the ones reached.
        for (int g = 0; g < kVectors; ++g)
            aLanes[g].m_At = aLanes[g].m_Target;
    }

    for (int g = 0; g < kVectors; ++g) {
        V aValues[4 * kFours];
        std::memcpy(aValues, &aLanes[g].m_State, sizeof(TState));
        // The last group may have room beyond the state. It is zeroed because it is stored too,
        // and AreSidesAlike compares all floats of both channels.
        for (size_t k = kValues; k < 4 * kFours; ++k)
            aValues[k] = V{};
        const int iCount = run.m_iCount - g * kLanes;
        for (size_t k = 0; k < kFours; ++k)
            StoreFour(ap + g * kLanes, iCount, aValues + 4 * k, state(k));
        const TLaneControls<V>& at = aLanes[g].m_At;
        V aControls[4] = { at.m_fCutoff, at.m_fResonance, at.m_fDrive, at.m_fLevel };
        StoreFour(ap + g * kLanes, iCount, aControls, reached);
    }
}

constexpr int kMaxLanes = 16;

// Spare lanes cost as much as used ones: 5 channels run in 8 lanes, and 9 channels take 16.
// kMaxLanes is the most that the last case can hold.
template <class TCircuit> void RunCircuit(const TRun& run)
{
    if (run.m_iCount <= 4)
        RunLanes<TCircuit, TFloat4, 1>(run);
    else if (run.m_iCount <= 8)
        RunLanes<TCircuit, TFloat8, 1>(run);
    else
        RunLanes<TCircuit, TFloat8, 2>(run);
}

} // namespace

// Calls f with the circuit of this mode; not for an unknown mode, which leaves the signal alone
template <class F> void CCircuitFilter::WithCircuit(ECircuit circuit, unsigned int mode, F&& f)
{
    // The bool_constant carries bGritty as a type, so both circuits can share this switch.
    const auto withStateVar = [&]<bool bGritty>(std::bool_constant<bGritty>) {
        switch (mode) {
        case 0: f(TStateVar<bGritty, 0>()); break;
        case 1: f(TStateVar<bGritty, 1>()); break;
        case 2: f(TStateVar<bGritty, 2>()); break;
        default: break;
        }
    };
    switch (circuit) {
    case kOTA:
        if (mode < 6)
            f(TOTA());
        break;
    case kLadder:
        if (mode < 6)
            f(TLadder());
        break;
    case kMS20:
        if (mode < 3)
            f(TMS20());
        break;
    case kStateVar: withStateVar(std::false_type()); break;
    case kBee: withStateVar(std::true_type()); break;
    case kSteep:
        if (mode == 0)
            f(TSteep<false>());
        else if (mode == 1)
            f(TSteep<true>());
        break;
    }
}

void CCircuitFilter::clearHistory()
{
    // For an unknown mode the lambda isn't called, and the state and the reached controls stay as
    // they were.
    WithCircuit(m_circuit, m_mode, [this](auto circuit) {
        using TCircuit = decltype(circuit);
        // Not const, because Start may replace the controls.
        TLaneControls<TFloat4> c = TCircuit::Controls(Splat4(m_settings.m_note), Splat4(m_settings.m_resonance),
                                                      Splat4(m_settings.m_drive), m_sampleRate);
        const auto state = TCircuit::Start(c, m_sampleRate);
        constexpr size_t kValues = sizeof(state) / sizeof(TFloat4);
        static_assert(kValues <= kMaxStateValues);
        const auto values = std::bit_cast<std::array<TFloat4, kValues>>(state);
        // Both channels get the same state, so the sides count as alike until their input differs.
        for (auto& channel : m_state)
            for (size_t i = 0; i < kValues; ++i)
                channel[i] = values[i][0];
        m_reached = { c.m_fCutoff[0], c.m_fResonance[0], c.m_fDrive[0], c.m_fLevel[0] };
    });
}

void CCircuitFilter::processTogether(const TJob* jobs, int count, int parts, int n, int repeat)
{
    TChannel aChannels[kMaxLanes];
    TControls aReached[kMaxLanes]; // both channels start where the last block ended
    // There must be at least one job. The first one sets circuit, mode and sample rate for all, so
    // the others have to pass CanRunWith; this isn't checked here.
    const CCircuitFilter& like = *jobs[0].m_filter;
    int iChannels = 0;
    for (int i = 0, iFirst = 0; i < count; ++i) {
        CCircuitFilter& filter = *jobs[i].m_filter;
        float* const apBuffers[2] = { jobs[i].m_left, jobs[i].m_right };
        for (int c = 0; c < 2 && apBuffers[c]; ++c, ++iChannels) {
            aReached[iChannels] = filter.m_reached;
            aChannels[iChannels] = { apBuffers[c], &filter.m_state[c], jobs[i].m_parts, &aReached[iChannels] };
        }
        // Collects further jobs while the next one still fits, and never splits a stereo pair.
        // Eight stereo jobs fill the 16 lanes and a ninth starts a new group; with 15 channels
        // collected, a stereo job has to wait.
        if (i + 1 < count && iChannels + (jobs[i + 1].m_right ? 2 : 1) <= kMaxLanes)
            continue;
        const TRun run = { aChannels, iChannels, parts, n, repeat, like.m_mode, like.m_sampleRate };
        WithCircuit(like.m_circuit, like.m_mode, [&](auto circuit) { RunCircuit<decltype(circuit)>(run); });
        // c is the first channel of each job. Its reached controls stand for both sides, as these
        // share settings and starting point. iFirst ends at i + 1, where the next group begins.
        for (int c = 0; iFirst <= i; ++iFirst) {
            jobs[iFirst].m_filter->m_reached = aReached[c];
            c += jobs[iFirst].m_right ? 2 : 1;
        }
        iChannels = 0;
    }
}

void CCircuitFilter::process(float* buffer, int n)
{
    // The block is one part, with the current settings as its target. Without a right buffer only
    // the state of the first channel moves on.
    const TJob job = { this, buffer, nullptr, &m_settings };
    processTogether(&job, 1, 1, n, 1);
}

void CCircuitFilter::process2(float* a, float* b, int n, KAFilter*)
{
    // Both sides run in one call, each with its own state in this filter.
    const TJob job = { this, a, b, &m_settings };
    processTogether(&job, 1, 1, n, 1);
}

} // namespace QuasarAudioLib2
