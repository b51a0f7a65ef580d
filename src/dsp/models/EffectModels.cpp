/*
 * Turns rows of the effect table into playable models: filters, an optional compressor, gain and
 * an oversampled curve. createModelData looks the row up, has its loudness measured with noise,
 * and returns a model that needs Allocate before Process yields any frames. Process cuts a block
 * into pieces and Run takes each one through the whole chain, while the filters and the power
 * follower carry their state from piece to piece. Measurements use the same model class and stay
 * in a cache behind a mutex, so a model is measured again only after the cache was cleared.
 */
#include "dsp/models/EffectModels.h"
#include "dsp/FastMath.h"
#include "dsp/filters/BiquadDesign.h"
#include "dsp/filters/BiquadPass.h"
#include "dsp/models/EffectModelTable.h"
#include "dsp/spectral/Oversampler.h"
#include "platform/Forever.h"
#include <algorithm>
#include <cmath>
#include <map>
#include <mutex>

inline namespace vxdsp {

using namespace VAVozivuzOvuzadov;

// kPiece also bounds aPower in Compress and the blocks the oversampler is built for, so Run must
// never get more frames than that.
static constexpr int kMaxFrames = 8192, kPiece = 256;    // frames that go through the whole chain at once
static constexpr float kMaxInput = 100.0f;               // the input is clipped to it, so that the filters stay finite
static constexpr double kAttack = 0.003, kRelease = 0.1; // seconds
// dB; mastering models get music that is softer than the noise below
static constexpr float kMasteringTrim = -1.2f;
static constexpr float kDBPerOctave = 6.0206f; // in the sense of doubled amplitudes

namespace {
// Two sections in series: a cut and a peak
class CToneStage
{
public:
    // Both sections first become a plain pass, with kThrough and kGain at 1 and the rest at 0;
    // then those in use are overwritten.
    void Set(double dRate, EBiquadType eCut, float fCut, float fPeak, float fPeakGain)
    {
        m_Pass.m_lChannels = 1;
        m_Pass.m_lSections = 2;
        m_Pass.m_eRamp = TBiquadPass<float>::kSettled;
        for (int i = 0; i < m_Pass.kNumCoeffs; ++i) {
            const bool bOne = i == m_Pass.kThrough || i == m_Pass.kGain;
            std::fill(std::begin(m_Pass.m_aTo[i]), std::end(m_Pass.m_aTo[i]), bOne ? 1.0f : 0.0f);
            std::fill(std::begin(m_Pass.m_aStep[i]), std::end(m_Pass.m_aStep[i]), 0.0f);
        }
        const auto set = [&](long lSection, TBiquadParams params, float fHz) {
            // The section stays a plain pass when its frequency is 0 or too close to half the
            // sample rate. At 44100 Hz the limit is 19845 Hz; at 32000 Hz it is 14400 Hz, so a
            // high cut at 15000 Hz drops out there.
            if (fHz <= 0.0f || fHz > 0.45 * dRate)
                return;
            params.m_dFreq = fHz / dRate;
            const TCoreCoeffs c = DesignBiquad(params);
            const long l = m_Pass.Lane(1, 0, lSection);
            m_Pass.m_aTo[m_Pass.kThrough][l] = float(c.direct + c.b0);
            m_Pass.m_aTo[m_Pass.kIn1][l] = float(c.b1 - c.a1 * c.b0);
            m_Pass.m_aTo[m_Pass.kInSum][l] = float(c.b1 + c.b2 - (c.a1 + c.a2) * c.b0);
            // For low corners a1 is close to -2 and a2 to 1. Adding before the cast to float keeps
            // the digits of the small remainder: for a cut at 20 Hz and 44100 Hz, kBackSum is
            // about 0.000008, while floats just below 2 lie 0.00000012 apart.
            m_Pass.m_aTo[m_Pass.kBack1][l] = float(2.0 + c.a1);
            m_Pass.m_aTo[m_Pass.kBackSum][l] = float(1.0 + c.a1 + c.a2);
        };
        TBiquadParams cut, peak;
        cut.m_lType = eCut;
        cut.m_Proto = { M_SQRT2, 1.0 }; // flat up to its corner
        peak.m_lType = eBQPeak;
        peak.m_dQ = 0.7;
        peak.m_dGaindB = fPeakGain;
        set(0, cut, fCut);
        set(1, peak, fPeak);
        Reset();
    }
    void Reset()
    {
        std::fill(std::begin(m_Pass.m_aZ1), std::end(m_Pass.m_aZ1), 0.0f);
        std::fill(std::begin(m_Pass.m_aSum), std::end(m_Pass.m_aSum), 0.0f);
    }
    void Process(float* p, long lFrames)
    {
        m_Pass.m_lFrames = lFrames;
        m_Pass.m_apIn[0] = m_Pass.m_apIn[1] = p;
        m_Pass.m_apOut[0] = m_Pass.m_apOut[1] = p;
        m_Pass.Run();
    }

private:
    TBiquadPass<float> m_Pass;
};
} // namespace

template <EModelCurve eCurve> static float Curve(float x)
{
    if constexpr (eCurve == EModelCurve::Soft) { // close to a hyperbolic tangent
        // At 3 the formula gives 3 * 36 / 108 = 1 with a slope of 0, so the clamp joins on without
        // a corner. Unclamped, the curve would go on rising.
        x = std::clamp(x, -3.0f, 3.0f);
        return x * (27.0f + x * x) / (27.0f + 9.0f * x * x);
    } else if constexpr (eCurve == EModelCurve::Firm) {
        return x / std::sqrt(1.0f + x * x);
    } else if constexpr (eCurve == EModelCurve::Hard) {
        return x / std::sqrt(std::sqrt(1.0f + x * x * x * x));
    } else { // mostly the magnitude, so that the fundamental gives way to its octave
        // 1 stays 1 but -1 becomes 0.5, so both half waves point upwards.
        const float y = 0.25f * x + 0.75f * std::abs(x);
        return y / std::sqrt(1.0f + y * y);
    }
}
// The bias shifts the limits: Soft with 0.2 rests at about 0.198, so its output stays between
// about -1.198 and 0.802.
template <EModelCurve eCurve> static void Shape(float* p, long lFrames, float fBias)
{
    const float fRest = Curve<eCurve>(fBias); // output without input, subtracted so that silence stays silent
    for (long i = 0; i < lFrames; ++i)
        p[i] = Curve<eCurve>(p[i] + fBias) - fRest;
}

namespace {
class CEffectModel final : public IRealtimeModel
{
public:
    // The row is kept by reference and has to outlive the model, as the static table's rows do.
    // The weights are for one-pole smoothing: at 44100 Hz about 0.0075 for the attack and 0.00023
    // for the release.
    CEffectModel(const TEffectModelRow& row, double dRate, float fLevel)
        : m_Row(row), m_fLevel(fLevel), m_fAttack(float(1.0 - std::exp(-1.0 / (kAttack * dRate)))),
          m_fRelease(float(1.0 - std::exp(-1.0 / (kRelease * dRate))))
    {
        m_Before.Set(dRate, eBQHighPass, row.m_fLowCut, row.m_fPeak, row.m_fPeakGain);
        m_After.Set(dRate, eBQLowPass, row.m_fHighCut, row.m_fBody, row.m_fBodyGain);
    }

    // Handles at most as many frames as m_vOut holds. Before Allocate and after Free that is 0, so
    // Run never meets a null oversampler. The result lies in m_vOut and is overwritten by the next
    // call.
    float* Process(float const* pIn, float const* pControl, int iFrames) override
    {
        iFrames = std::min(iFrames, int(m_vOut.size()));
        for (int i = 0, n; i < iFrames; i += n) {
            n = std::min(iFrames - i, kPiece);
            Run(pIn + i, pControl ? pControl + i : nullptr, &m_vOut[i], n);
        }
        return m_vOut.data();
    }
    float* Process(float const* pIn, int iFrames) override { return Process(pIn, nullptr, iFrames); }

    void Allocate() override
    {
        m_vOut.assign(kMaxFrames, 0.0f);
        m_pOversampler = std::make_unique<COversampler>(Factor(), 1, kPiece);
    }
    void Clear() override
    {
        m_Before.Reset();
        m_After.Reset();
        m_fPower = 0.0f;
        if (m_pOversampler)
            m_pOversampler->Reset();
    }
    void Free() override
    {
        m_vOut = {};
        m_pOversampler.reset();
    }
    // Needs the row alone, so createModelData can ask before Allocate.
    long Query() const override { return COversampler::LatencyOf(Factor()); }

private:
    // Oversampling. Pedals and amplifiers distort more. All models of a family have the same factor, as their latencies
    // have to be equal.
    long Factor() const { return m_Row.m_iModel >= 24 ? 8 : 2; }

    void Run(float const* pIn, float const* pControl, float* p, int iFrames)
    {
        // NaN fails the first comparison and becomes -100; otherwise it would stay in the filters'
        // memory.
        for (int i = 0; i < iFrames; ++i)
            p[i] = pIn[i] > -kMaxInput ? pIn[i] < kMaxInput ? pIn[i] : kMaxInput : -kMaxInput;
        m_Before.Process(p, iFrames);
        const bool bCompress = m_Row.m_fSlope > 0.0f;
        if (bCompress)
            Compress(pControl, p, iFrames);
        // Without a compressor the control drives the gain frame by frame: model 1 at 0.5 gets 3 +
        // 25 * 0.5 = 15.5 dB, a factor of about 5.96. With one, the control acts in Compress and
        // the gain stays fixed.
        if (pControl && !bCompress) {
            for (int i = 0; i < iFrames; ++i)
                p[i] *= ExactExp2((m_Row.m_fGain + m_Row.m_fGainRange * pControl[i]) * (1.0f / kDBPerOctave));
        } else {
            const float fGain = std::exp2(m_Row.m_fGain / kDBPerOctave);
            for (int i = 0; i < iFrames; ++i)
                p[i] *= fGain;
        }
        // The curve makes new harmonics. At the higher rate there is room for them, and Down
        // removes those above the normal range before they can fold back into it.
        float* const pHigh = m_pOversampler->Up(0, p, iFrames);
        const long lHigh = Factor() * iFrames;
        switch (m_Row.m_eCurve) {
        case EModelCurve::Soft: Shape<EModelCurve::Soft>(pHigh, lHigh, m_Row.m_fBias); break;
        case EModelCurve::Firm: Shape<EModelCurve::Firm>(pHigh, lHigh, m_Row.m_fBias); break;
        case EModelCurve::Hard: Shape<EModelCurve::Hard>(pHigh, lHigh, m_Row.m_fBias); break;
        case EModelCurve::Octave: Shape<EModelCurve::Octave>(pHigh, lHigh, m_Row.m_fBias); break;
        }
        m_pOversampler->Down(0, p, iFrames);
        m_After.Process(p, iFrames);
        for (int i = 0; i < iFrames; ++i)
            p[i] *= m_fLevel;
    }

    // Follows the power and compresses what exceeds the threshold, with a soft knee. A control lowers the threshold and
    // steepens the slope.
    void Compress(float const* pControl, float* p, int iFrames)
    {
        float aPower[kPiece];
        float fPower = m_fPower;
        for (int i = 0; i < iFrames; ++i) {
            const float fNew = p[i] * p[i];
            // A rise in power is followed with the fast weight, a fall with the slow one.
            fPower += (fNew > fPower ? m_fAttack : m_fRelease) * (fNew - fPower);
            aPower[i] = fPower;
        }
        m_fPower = fPower;
        constexpr float kPowerDB = 0.5f * kDBPerOctave;
        // The gain is (1 + power / threshold) to the power of -slope / 2. With slope 0.67, a sound
        // at the threshold loses about 2 dB and one 20 dB above it about 13.4 dB; far below it,
        // the bracket is close to 1 and nothing happens.
        const auto hold = [&](int i, float fOver, float fSlope) {
            p[i] *= ExactExp2(-0.5f * fSlope * ExactLog2(1.0f + aPower[i] * fOver));
        };
        // Model 6 at 0.5: the threshold falls from -14 to -22 dB and the slope is 0.7 * 0.75 =
        // 0.525. At 0 the slope is half the row's.
        if (pControl) {
            for (int i = 0; i < iFrames; ++i)
                hold(i, ExactExp2((m_Row.m_fGainRange * pControl[i] - m_Row.m_fThreshold) * (1.0f / kPowerDB)),
                     m_Row.m_fSlope * (0.5f + 0.5f * pControl[i]));
        } else {
            const float fOver = std::exp2(-m_Row.m_fThreshold / kPowerDB);
            for (int i = 0; i < iFrames; ++i)
                hold(i, fOver, m_Row.m_fSlope);
        }
    }

    const TEffectModelRow& m_Row;
    // m_fLevel is 1 during a measurement and for models with a control, whose loudness values go
    // to the caller instead.
    const float m_fLevel, m_fAttack, m_fRelease;
    CToneStage m_Before, m_After;
    std::unique_ptr<COversampler> m_pOversampler;
    std::vector<float> m_vOut;
    float m_fPower = 0.0f;
};
} // namespace

// The gain in dB that brings noise at the level of music back to that level behind the model
static float MeasureLoudnessGain(const TEffectModelRow& row, float fControl)
{
    // kFrames has to be a multiple of kSettle, and kSettle at most kMaxFrames, as the loop below
    // passes blocks of kSettle to Process.
    constexpr int kSettle = 6144, kFrames = kSettle + 12288;
    constexpr float kLevel = 0.125f; // -18 dBFS
    std::vector<float> vNoise(kFrames), vControl(kFrames, fControl);
    uint32_t uSeed = 1;
    float aSlow[3] = {}, fPower = 0.0f;
    for (float& f : vNoise) { // three filters, a decade apart, come close to 3 dB an octave
        // Wraps around at 32 bits. The fixed seed gives every model the same noise, so results can
        // be compared and repeated.
        uSeed = uSeed * 1664525u + 1013904223u;
        const float fWhite = float(int32_t(uSeed)) * 0x1p-31f;
        aSlow[0] += 0.003f * (fWhite - aSlow[0]);
        aSlow[1] += 0.03f * (fWhite - aSlow[1]);
        aSlow[2] += 0.3f * (fWhite - aSlow[2]);
        f = 10.0f * aSlow[0] + 3.2f * aSlow[1] + aSlow[2];
        fPower += f * f / float(kFrames);
    }
    for (float& f : vNoise)
        f *= kLevel / std::sqrt(fPower);
    CEffectModel model(row, 44100.0, 1.0f);
    model.Allocate();
    double dIn = 0.0, dOut = 0.0;
    // Three blocks: the first one lets the filters and the compressor settle and isn't counted.
    // The rate is fixed, so one result serves all sample rates.
    for (int i = 0; i < kFrames; i += kSettle) {
        float const* const p = model.Process(&vNoise[i], &vControl[i], kSettle);
        for (int k = 0; i >= kSettle && k < kSettle; ++k) {
            dIn += vNoise[i + k] * vNoise[i + k];
            dOut += p[k] * p[k];
        }
    }
    return float(10.0 * std::log10(dIn / dOut));
}

static std::mutex s_CacheMutex;
static std::map<int, std::vector<ModelLoudnessPair>>& LoudnessCache()
{
    static TForever<std::map<int, std::vector<ModelLoudnessPair>>> s_Cache;
    return *s_Cache;
}
// Measures under the lock, so a second caller waits instead of measuring the same model again. It
// returns a copy, which a later clearing of the cache can't touch.
static std::vector<ModelLoudnessPair> GetLoudness(const TEffectModelRow& row)
{
    const std::lock_guard<std::mutex> lock(s_CacheMutex);
    std::vector<ModelLoudnessPair>& v = LoudnessCache()[row.m_iModel];
    // An empty list means not measured yet. A model without a control gets one value, one with a
    // control gets 11, for 0, 0.1 and so on up to 1.
    if (v.empty())
        for (int i = 0; i <= 10 * Helpers::numConditioningValues(RealtimeFXModel(row.m_iModel)); ++i)
            v.push_back({ 0.1f * float(i), MeasureLoudnessGain(row, 0.1f * float(i)) });
    return v;
}
void VAVozivuzOvuzadov::clearModelCache()
{
    const std::lock_guard<std::mutex> lock(s_CacheMutex);
    LoudnessCache().clear();
}

// Has to agree with the table: the rows with a gain range other than 0 are those of models 0 to 9.
int Helpers::numConditioningValues(RealtimeFXModel eModel) { return eModel >= 0 && eModel <= 9 ? 1 : 0; }

std::unique_ptr<ModelData> ModelFactory::createModelData(RealtimeFXModel eModel, double dRate, int)
{
    auto pData = std::make_unique<ModelData>();
    // These numbers have no row in the table, so they must branch off before the lookup, which
    // would answer null.
    if (eModel >= 16 && eModel <= 23) {
        pData->model = CreatePickupModel(eModel - 16);
        return pData;
    }
    const TEffectModelRow* const pRow = FindEffectModelRow(eModel);
    // Written as a negation so that a NaN rate is refused too.
    if (!pRow || !(dRate > 0.0 && dRate <= 96000.0))
        return nullptr;
    pData->loudness = GetLoudness(*pRow);
    float fLevel = 1.0f;
    // The measured gain moves into the model and the list is emptied, so it isn't also handed to
    // the caller. A mastering model measured at -20 dB gets -21.2 dB, a factor of about 0.087.
    if (Helpers::numConditioningValues(eModel) == 0) { // without a control the model evens its loudness out itself
        const float fTrim = eModel >= 10 && eModel <= 15 ? kMasteringTrim : 0.0f;
        fLevel = std::exp2((pData->loudness[0].dB + fTrim) / kDBPerOctave);
        pData->loudness.clear();
    }
    pData->model = std::make_unique<CEffectModel>(*pRow, dRate, fLevel);
    pData->latency = unsigned(pData->model->Query());
    return pData;
}
}
