#include "quasar/audio/filters/CircuitFilters.h"
#include <algorithm>
#include <bit>
#include <cmath>

namespace QuasarAudioLib2 {

namespace {

template <class V> struct TLaneControls
{
    V m_fCutoff, m_fResonance, m_fDrive, m_fLevel;
};

// Coefficients of the high-passes within the circuits
float OTAHighPass(float fs) { return 1.0f / (0.12320004f * fs); }
float LadderHighPass(float fs) { return 1.0f / (0.020680001f * fs); }
float MS20HighPass(float fs) { return 15.707964f / fs; }

// Shares of the input and the stages in the output of a cascade
struct TCascadeMix
{
    float x, y1, y2, y3, y4;
};
constexpr TCascadeMix kCascadeMixes[6] = {
    { 0.0f, 0.0f, 0.0f, 0.0f, 1.0f }, { 0.0f, 0.0f, 3.0f, -6.0f, 3.0f }, { 1.0f, -4.0f, 6.0f, -4.0f, 1.0f },
    { 0.0f, 0.0f, 1.0f, 0.0f, 0.0f }, { 0.0f, 1.5f, -1.5f, 0.0f, 0.0f }, { 1.0f, -2.0f, 1.0f, 0.0f, 0.0f },
};
auto CascadeTap(unsigned uMode)
{
    return [m = kCascadeMixes[uMode]](auto x, auto y1, auto y2, auto y3, auto y4) {
        return (m.x * x + m.y1 * y1) + (m.y2 * y2 + m.y3 * y3) + m.y4 * y4;
    };
}

// Each circuit: its state, and the step for one sample
struct TOTA
{
    template <class V> using TState = TOTAState<V>;
    static auto Step(unsigned uMode, float fs)
    {
        const float w = OTAHighPass(fs), hw = 1.0f / (1.0f + w);
        const float fFeedback = uMode == 0 ? 1.0f : 0.0f; // which high-pass takes the offset away
        return [=, tap = CascadeTap(uMode)](auto x, auto& s, const auto& c) {
            const auto v = OTASample(x, s, c, w, hw, tap);
            s.dc += 2.0f * w * (v - s.dc);
            return v - fFeedback * c.m_fLevel * s.z - (1.0f - fFeedback) * s.dc;
        };
    }
};
struct TLadder
{
    template <class V> using TState = TLadderState<V>;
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
    static auto Step(unsigned uMode, float fs)
    {
        const float a = MS20HighPass(fs), fLow = uMode == 0, fBand = uMode == 1, fHigh = uMode == 2;
        return [=](auto x, auto& s, const auto& c) { return MS20Sample(x, s, c, a, fLow, fBand, fHigh); };
    }
};
template <bool bGritty, unsigned kMode> struct TStateVar
{
    template <class V> using TState = TStateVarState<V>;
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
    static auto Step(unsigned, float)
    {
        return [](auto x, auto& s, const auto& c) { return SteepSample<bHighPass>(x, s, c); };
    }
};

// Four frames of as many channels as a vector has lanes, and back
void LoadFrames(const CCircuitFilter::TChannel* const* ap, int i, TFloat4* p)
{
    for (int j = 0; j < 4; ++j)
        p[j] = Load4(ap[j]->m_buffer + i);
    Transpose4(p);
}
void LoadFrames(const CCircuitFilter::TChannel* const* ap, int i, TFloat8* p)
{
    for (int j = 0; j < 4; ++j)
        p[j] = Join8(Load4(ap[j]->m_buffer + i), Load4(ap[j + 4]->m_buffer + i));
    Transpose4(p);
}
void StoreFrames(const CCircuitFilter::TChannel* const* ap, int iCount, int i, TFloat4* p)
{
    Transpose4(p);
    for (int j = 0; j < std::min(iCount, 4); ++j)
        Store4(ap[j]->m_buffer + i, p[j]);
}
void StoreFrames(const CCircuitFilter::TChannel* const* ap, int iCount, int i, TFloat8* p)
{
    Transpose4(p);
    for (int j = 0; j < std::min(iCount, 4); ++j)
        Store4(ap[j]->m_buffer + i, __builtin_shufflevector(p[j], p[j], 0, 1, 2, 3));
    for (int j = 4; j < std::min(iCount, 8); ++j)
        Store4(ap[j]->m_buffer + i, __builtin_shufflevector(p[j - 4], p[j - 4], 4, 5, 6, 7));
}

// Runs up to kVectors vectors full of channels. A sample waits for the one before; two vectors wait at the same time.
template <class TCircuit, class V, int kVectors>
void RunLanes(const CCircuitFilter::TChannel* pChannels, int iCount, int n, int iRepeat, unsigned uMode, float fs)
{
    constexpr int kLanes = int(sizeof(V) / sizeof(float));
    using TState = typename TCircuit::template TState<V>;
    constexpr size_t kValues = sizeof(TState) / sizeof(V);
    using TValues = std::array<V, kValues>;

    const CCircuitFilter::TChannel* ap[kVectors * kLanes]; // the last one again where there are fewer
    TState aState[kVectors];
    TLaneControls<V> aAt[kVectors], aStep[kVectors];
    const float fInvSteps = 1.0f / float(n * iRepeat);
    for (int g = 0; g < kVectors; ++g) {
        TValues values;
        for (int j = 0; j < kLanes; ++j) {
            const CCircuitFilter::TChannel& c = pChannels[std::min(g * kLanes + j, iCount - 1)];
            ap[g * kLanes + j] = &c;
            for (size_t k = 0; k < kValues; ++k)
                values[k][j] = c.m_state[k];
            const auto set = [&](V TLaneControls<V>::*pTo, float TCircuitControls::*pFrom) {
                (aAt[g].*pTo)[j] = c.m_from.*pFrom;
                (aStep[g].*pTo)[j] = (c.m_to.*pFrom - c.m_from.*pFrom) * fInvSteps;
            };
            set(&TLaneControls<V>::m_fCutoff, &TCircuitControls::m_fCutoff);
            set(&TLaneControls<V>::m_fResonance, &TCircuitControls::m_fResonance);
            set(&TLaneControls<V>::m_fDrive, &TCircuitControls::m_fDrive);
            set(&TLaneControls<V>::m_fLevel, &TCircuitControls::m_fLevel);
        }
        aState[g] = std::bit_cast<TState>(values);
    }

    const auto step = TCircuit::Step(uMode, fs);
    const float fShare = 1.0f / float(iRepeat);
    for (int i = 0; i + 3 < n; i += 4) {
        V aFrames[kVectors][4];
        for (int g = 0; g < kVectors; ++g)
            LoadFrames(ap + g * kLanes, i, aFrames[g]);
        for (int k = 0; k < 4; ++k) {
            V aSum[kVectors] = {};
            for (int r = 0; r < iRepeat; ++r)
                for (int g = 0; g < kVectors; ++g) {
                    aSum[g] += step(aFrames[g][k], aState[g], aAt[g]);
                    aAt[g].m_fCutoff += aStep[g].m_fCutoff;
                    aAt[g].m_fResonance += aStep[g].m_fResonance;
                    aAt[g].m_fDrive += aStep[g].m_fDrive;
                    aAt[g].m_fLevel += aStep[g].m_fLevel;
                }
            for (int g = 0; g < kVectors; ++g)
                aFrames[g][k] = fShare * aSum[g];
        }
        for (int g = 0; g < kVectors; ++g)
            StoreFrames(ap + g * kLanes, iCount - g * kLanes, i, aFrames[g]);
    }

    for (int g = 0; g < kVectors; ++g) {
        const TValues values = std::bit_cast<TValues>(aState[g]);
        for (int j = 0; j < std::min(kLanes, iCount - g * kLanes); ++j)
            for (size_t k = 0; k < kValues; ++k)
                ap[g * kLanes + j]->m_state[k] = values[k][j];
    }
}

template <class TCircuit>
void RunCircuit(const CCircuitFilter::TChannel* pChannels, int iCount, int n, int iRepeat, unsigned uMode, float fs)
{
    if (iCount <= 4)
        RunLanes<TCircuit, TFloat4, 1>(pChannels, iCount, n, iRepeat, uMode, fs);
    else if (iCount <= 8)
        RunLanes<TCircuit, TFloat8, 1>(pChannels, iCount, n, iRepeat, uMode, fs);
    else
        RunLanes<TCircuit, TFloat8, 2>(pChannels, iCount, n, iRepeat, uMode, fs);
}

// One channel's state, from a circuit's whose lanes are all alike
template <class TState, size_t N> void KeepState(const TState& state, std::array<float, N>* pChannels)
{
    static_assert(sizeof(TState) <= N * sizeof(TFloat4));
    const auto values = std::bit_cast<std::array<TFloat4, sizeof(TState) / sizeof(TFloat4)>>(state);
    for (int c = 0; c < 2; ++c)
        for (size_t i = 0; i < values.size(); ++i)
            pChannels[c][i] = values[i][0];
}

} // namespace

void CCircuitFilter::RunChannels(const TChannel* channels, int count, int n, int repeat, const CCircuitFilter& like)
{
    const unsigned uMode = like.m_mode;
    const auto run = [&](auto circuit) {
        RunCircuit<decltype(circuit)>(channels, count, n, repeat, uMode, like.m_sampleRate);
    };
    const auto runStateVar = [&]<bool bGritty>(std::bool_constant<bGritty>) {
        if (uMode == 0)
            run(TStateVar<bGritty, 0>());
        else if (uMode == 1)
            run(TStateVar<bGritty, 1>());
        else
            run(TStateVar<bGritty, 2>());
    };
    static constexpr unsigned kModes[] = { 6, 6, 3, 3, 3, 2 }; // unknown ones leave the signal alone
    if (uMode >= kModes[like.m_circuit])
        return;
    switch (like.m_circuit) {
    case kOTA: run(TOTA()); break;
    case kLadder: run(TLadder()); break;
    case kMS20: run(TMS20()); break;
    case kStateVar: runStateVar(std::false_type()); break;
    case kBee: runStateVar(std::true_type()); break;
    case kSteep:
        if (uMode == 0)
            run(TSteep<false>());
        else
            run(TSteep<true>());
        break;
    }
}

void CCircuitFilter::processTogether(const TJob* jobs, int count, int n, int repeat)
{
    TChannel aChannels[kMaxLanes];
    int iChannels = 0;
    for (int i = 0; i < count; ++i) {
        CCircuitFilter& filter = *jobs[i].m_filter;
        const TCircuitControls from = filter.m_reached;
        if (filter.m_pending)
            filter.m_reached = filter.Target();
        filter.m_pending = false;
        float* const apBuffers[2] = { jobs[i].m_left, jobs[i].m_right };
        for (int c = 0; c < 2 && apBuffers[c]; ++c)
            aChannels[iChannels++] = { apBuffers[c], filter.m_state[c].data(), from, filter.m_reached };
        if (iChannels > kMaxLanes - 2 || i + 1 == count) {
            RunChannels(aChannels, iChannels, n, repeat, filter);
            iChannels = 0;
        }
    }
}

void CCircuitFilter::process(float* buffer, int n)
{
    const TJob job = { this, buffer, nullptr };
    processTogether(&job, 1, n, 1);
}

void CCircuitFilter::process2(float* a, float* b, int n, KAFilter*)
{
    const TJob job = { this, a, b };
    processTogether(&job, 1, n, 1);
}

float CCircuitFilter::CutoffCoefficient(float fMaximum) const
{
    const float f = 440.0f * std::exp2(m_note / 12.0f - 5.75f);
    return std::tan(3.1415927f * std::min(f / m_sampleRate, fMaximum));
}

TCircuitControls OTATFilter::Target() const
{
    const float p = 0.38461536f * m_drive;
    return { CutoffCoefficient(0.45f), 4.4444447f * m_resonance, p, (6.3095737f * p + 2.957856f) / (5.7692304f * p) };
}

void OTATFilter::clearHistory()
{
    m_reached = Target();
    m_pending = true;
    TOTAState<TFloat4> s{};
    const float g = m_reached.m_fCutoff;
    s.d4 = Splat4(1.0f / (1.0f + g));
    s.r1 = s.r2 = s.r3 = g * s.d4;
    s.p1 = s.p4 = Splat4(g);
    s.k = Splat4(m_reached.m_fResonance);
    KeepState(s, m_state);
}

TCircuitControls MoogTFilter::Target() const
{
    const float k = 4.4444447f * m_resonance, p = m_drive;
    return { CutoffCoefficient(0.45f), k, p, (1.0f + 0.25f * k) * (5.0118723f * p + 9.988128f) / (15.0f * p) };
}

void MoogTFilter::clearHistory()
{
    m_reached = Target();
    m_pending = true;
    TLadderState<TFloat4> s{};
    const float g = m_reached.m_fCutoff;
    s.d4 = Splat4(1.0f / (1.0f + g));
    s.r1 = s.r2 = s.r3 = g * s.d4;
    s.t0 = Splat4(1.0f);
    KeepState(s, m_state);
}

TCircuitControls MS20TFilter::Target() const
{
    const float p = 0.41f * m_drive;
    return { 1.0069879f * CutoffCoefficient(0.48f), 2.2222223f * m_resonance / 1.0034878f, p,
             (2.1f * p + 5.9374833f) / (6.209544f * p) };
}

void MS20TFilter::clearHistory()
{
    m_reached = Target();
    m_pending = true;
    TMS20State<TFloat4> s{};
    ClearMS20(s, m_reached.m_fCutoff, m_reached.m_fResonance, MS20HighPass(m_sampleRate));
    KeepState(s, m_state);
}

static float Damping(float fResonance) { return 2.0f * (1.0f - fResonance) * (1.0f - fResonance); }

static TStateVarState<TFloat4> StateVarStart(const TCircuitControls& c)
{
    TStateVarState<TFloat4> s{};
    ClearStateVar(s, c.m_fCutoff, c.m_fResonance);
    return s;
}

TCircuitControls SVFTFilter::Target() const
{
    const float p = m_drive;
    return { CutoffCoefficient(0.48f), Damping(m_resonance), p, (p + 2.665651f) * 0.70794576f / (2.8560548f * p) };
}

void SVFTFilter::clearHistory()
{
    m_reached = Target();
    m_pending = true;
    KeepState(StateVarStart(m_reached), m_state);
}

TCircuitControls BeeFilter::Target() const
{
    return { CutoffCoefficient(0.48f), Damping(m_resonance), m_drive, (m_drive + 2.0f) / (3.0f * m_drive) };
}

void BeeFilter::clearHistory()
{
    m_reached = Target();
    m_pending = true;
    KeepState(StateVarStart(m_reached), m_state);
}

TCircuitControls SteepFilter::Target() const
{
    return { CutoffCoefficient(0.48f), 1.4142135f * (1.0f - m_resonance), m_drive, 1.0f };
}

void SteepFilter::clearHistory()
{
    m_reached = {};
    m_pending = true;
    m_state[0] = m_state[1] = {};
}

} // namespace QuasarAudioLib2
