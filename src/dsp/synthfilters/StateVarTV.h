#pragma once
#include "framework/Gen.h"
#include <memory>

inline namespace vxdsp {

// State-variable filter whose cutoff, resonance, level and frequency-modulation depth may change with every control
// block. Cutoff 0 to 1 is 20 Hz to 20 kHz. Silent until SetMode has been called.
class CStateVarTV : public CGen
{
public:
    enum EMode : long {
        kLowPass, kHighPass, kPeak, kNotch, kBandPass, kPeakUN, kParEQ, kBandPassNorm, kLowPassNorm, kHighPassNorm,
        kLowPassNoQ, kHighPassNoQ, kBandPlusLow, kThrough, kParEQMod, kNumModes
    };

    CStateVarTV(CProcData& procData, long lIterations); // filter updates per sample

    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override
    {
        if (lIndex == 0)
            m_pInput = In(pBuffer);
    }
    void SetOutput(long lIndex, float* pBuffer) override
    {
        if (lIndex == 0)
            m_pOutput = pBuffer;
    }
    // 0 cutoff, 1 resonance, 2 level, 4 FM depth: one value per control block; 3 the FM signal: one per sample
    void SetModulation(long lIndex, float* pBuffer) override
    {
        if (lIndex >= 0 && lIndex < 5)
            m_apMod[lIndex] = In(pBuffer);
    }
    void Reset() override { Excite(0.0f, 0.0f); }
    void Start() override { Excite(0.7f, 0.7f); } // rings from its current settings
    virtual void SoftStart() { Excite(0.7f, 0.0f); }
    void Process() override { ProcessNonOpt(1, 0); }
    // A group may have up to eight nodes: two times four, where each four have buffers of their own
    void Process(long lStride, long lCount, ICGen** ppNodes) override;
    virtual void ProcessNonOpt(long lStride, long lOffset);

    // 0: input and modulation lie contiguous although the output is interleaved, 1: the input does, 2: modulation does
    void SetBufferMode(int iMode)
    {
        m_bPlainInput = iMode == 0 || iMode == 1;
        m_bPlainMod = iMode == 0 || iMode == 2;
    }
    void SetMode(long lMode); // cross-fades while it sounds
    void SetQ(float fQ)
    {
        m_fQ = fQ;
        CalcMode();
    }
    void CalcMode();
    // 0 quadratic, 1 proportional, 2 the reciprocal of Q, 3 linear. With frequency modulation it is always linear.
    void SetQMode(long lLaw) { m_lQMode = lLaw; }
    void SetGain(float fGain)
    {
        m_fGain = fGain;
        SetMode(m_lMode);
    }
    void SetGaindB(float fDB);
    void SetLevel(float f) { m_fLevel = f; }
    void SetCutoff(float f) { m_fCutoff = f; }
    void SetFMAmount(float f) { m_fFMAmount = f; }
    void SetFMModAmount(float f) { m_fFMModAmount = f; }
    void StabilityMargin(float f) { m_fMargin = f; }
    void StabilityMode(long lMode)
    {
        if (lMode == 0 || lMode == 1)
            m_fStability = lMode == 0 ? 0.0f : 0.207f;
    }
    bool GetSignal() const; // whether it still rings

private:
    static constexpr long kTableSteps = 127;
    struct TTable
    {
        float m_aCoeff[kTableSteps + 2];
    };
    template <class V> struct TStep;

    static std::shared_ptr<const TTable> TableFor(float fRate);
    void Keep(float fBand, float fLow, float fLevel); // for the next block
    void Excite(float fBand, float fLow)
    {
        m_fBand = fBand;
        m_fLow = fLow;
        m_fReachedCoeff = 0.0f;
        m_lSwitching = 0;
        m_bFirst = true;
    }
    bool HasFixedDamping() const { return m_lMode == kLowPassNoQ || m_lMode == kHighPassNoQ; }
    bool HasFM() const { return m_fFMAmount > 0.0f || (m_fFMModAmount != 0.0f && m_apMod[4] != m_pNullBuf); }
    bool IsSilentOutput() const { return !m_lUsed || !m_pOutput || m_pOutput == m_pDummyBuf; }
    bool CanShareLanes(ICGen** ppNodes, long lCount) const;
    template <class V> struct TNodes;
    template <class V> class TPlainSteps;
    template <class V> struct TLaneWeights;
    template <class V> static void ProcessLanes(ICGen** ppNodes, long lCount);
    float StartLevel(long lOffset) const;
    float Coefficient(float fPosition, float fLimit) const;
    TStep<float> Prepare(long lModIndex, long lFrames, float fLevel, bool bFM);
    void FadeWeights(TStep<float>& step, long lFrames);

    std::shared_ptr<const TTable> m_pTable;
    float* m_pInput = m_pNullBuf;
    float* m_pOutput = m_pDummyBuf;
    float* m_apMod[5] = { m_pNullBuf, m_pNullBuf, m_pNullBuf, m_pNullBuf, m_pNullBuf };
    long m_lIterations;
    float m_fFMLimit;                                       // limit of the coefficient with frequency modulation
    float m_fBand = 0.0f, m_fLow = 0.0f;                    // the integrators
    float m_fReachedDamping = 0.0f, m_fReachedCoeff = 0.0f; // at the end of the last control block; 0: there was none
    float m_fFMCoeff = 0.0f;                                // coefficient of the last sample with frequency modulation
    float m_fLevel = 1.0f, m_fCurrentLevel = 1.0f;
    float m_fCutoff = 0.0f, m_fDamping = 1.0f, m_fQ = 1.0f, m_fGain = 1.0f;
    // Factors of the signals in the output; those with "D" are also multiplied by the damping
    struct TWeights
    {
        float m_fHigh, m_fHighD, m_fBand, m_fBandD, m_fLow, m_fLowD, m_fInput;
        bool AreDamped() const { return m_fHigh == 0.0f && m_fBand == 0.0f && m_fLow == 0.0f; }
    } m_Weights = {}, m_Heard = {}; // m_Heard: while the mode changes
    long m_lSwitching = 0;          // frames left of that change
    float m_fStability = 0.207f, m_fMargin = 1.0f;
    float m_fFMAmount = 0.0f, m_fFMModAmount = 0.0f;
    long m_lMode = kLowPass, m_lQMode = 0;
    bool m_bPlainInput = false, m_bPlainMod = false;
    bool m_bFirst = true; // the level starts where it should be, without a glide
};

// One-pole section for single samples
struct SvFilterFirstOrder
{
    explicit SvFilterFirstOrder(bool bHighPass) : m_bHighPass(bHighPass) {}
    void Reset() { m_fState = 0.0f; }
    float Process(const float& fIn, const float& fCoeff)
    {
        const float fRest = fIn - m_fState;
        if (m_bHighPass) {
            m_fState += fCoeff * fRest;
            return fRest;
        }
        return m_fState += fCoeff * (fRest + 1e-10f);
    }

    float m_fState = 0.0f;
    bool m_bHighPass;
};
float SV1stOrderCoeff(float fSeconds, float fFs); // its coefficient for a time constant
}
