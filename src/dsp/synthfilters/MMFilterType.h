#pragma once
#include "framework/Gen.h"
#include <algorithm>
#include <memory>

inline namespace vxdsp {

// Base of the synth filter models. Cutoff and resonance are normalised; the cutoff is a position in a table of
// prewarped gains that all filters of the same rate, range and mapping share.
class CMMFilterType : public CGen
{
public:
    enum Type : uint32_t {
        kBee, kOTA, kLadder, kMS20, kBiquad, kSteep, kComb, kWaveShaper, kQuasarWaveShaper, kRingMod, kBandPassPair,
        kDownsample, kFM, kFourPole, kStateVariable, kCompressor, kNumTypes
    };
    static constexpr long kLUTSize = 1025;
    static constexpr long kMaxChannels = 2;

    CMMFilterType(CProcData& procData, long lChannels, float fFreqMin, float fFreqMax, bool bLinearCutoff,
                  long lCompatMode);

    // A new model that the caller owns; null for an unknown type. Control threads only.
    static CMMFilterType* createFilter(Type eType, CProcData& procData, long lChannels, float fFreqMin, float fFreqMax,
                                       bool bLinearCutoff, long lCompatMode);
    // Whether a type's input wants a tiny bias, so that its recursion never reaches denormals
    static bool NeedsBias(Type eType) { return eType < kNumTypes && eType != kFourPole && eType != kStateVariable; }

    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override { m_pfIn[lChannel & 1] = In(pBuffer); }
    void SetOutput(long lChannel, float* pBuffer) override { m_pfOut[lChannel & 1] = Out(pBuffer); }
    // One value per control block, added to 0 cutoff, 1 resonance, 2 drive; null disconnects
    void SetModulation(long lIndex, float* pBuffer) override
    {
        if (lIndex >= 0 && lIndex < 3)
            m_pfMod[lIndex] = pBuffer;
    }
    void Reset() override = 0;

    virtual void SetCutoff(float f) { m_fCutoff = f; }
    virtual void SetResonance(float f) { m_fResonance = f; }
    virtual void SetDrive(float f) { m_fDrive = f; }
    virtual void SetResonanceGainComp(float f) { m_fResonanceGainComp = f; }
    virtual void SetResonanceClamp(float f) { m_fResonanceClamp = f; }
    virtual void SetCompatMode(long l) { m_lCompatMode = l; }
    virtual void SetMode(long l) { m_lMode = l; }

    // tan(pi f / fs) at a cutoff position from 0 to 1
    float GetLUTFreq(float fPosition) const
    {
        float p = fPosition * float(kLUTSize - 2);
        if (p > float(kLUTSize - 2))
            p = float(kLUTSize - 2) - 0.01f;
        else if (!(p >= 0.0f))
            p = 0.0f;
        const long i = long(p);
        return m_pfCutoffLUT[i] + (p - float(i)) * (m_pfCutoffLUT[i + 1] - m_pfCutoffLUT[i]);
    }

protected:
    // A setting with its modulation, which may take it up to fMost
    float Modulated(int iMod, float fValue, float fMost, long lIndex) const
    {
        return m_pfMod[iMod] ? std::clamp(fValue + m_pfMod[iMod][lIndex], 0.0f, fMost) : fValue;
    }

    long m_lMode = 0;
    long m_lCompatMode;
    float m_fCutoff = 0.0f, m_fResonance = 0.0f, m_fResonanceGainComp = 0.0f;
    float m_fResonanceClamp = 1.0f; // the most that resonance and a connected modulation add up to
    float m_fDrive = 0.0f;
    float* m_pfIn[kMaxChannels];
    float* m_pfOut[kMaxChannels];
    float* m_pfMod[3] = {};
    long m_lNumChannels;
    float m_fLogFreqRatio, m_fFreqMin, m_fFreqMax; // Hz
    bool m_bLinearCutoff;
    std::shared_ptr<const float[]> m_pCutoffLUT;
    const float* m_pfCutoffLUT;
    bool m_bReset = true; // the next block starts from the parameters as they are, without a glide
};

// The note of a cutoff in the older mapping, whose top four semitones are stretched to reach 20 kHz
template <class T> T NoteOfCutoff(T cutoff)
{
    const T note = T(12) + T(120) * cutoff;
    return note > T(128) ? T(128) + T(1.769058) * (note - T(128)) : note;
}

// False for zero, subnormal numbers, infinity and NaN
bool isNormal(float f);

struct TMMFilterArgs
{
    CProcData& m_ProcData;
    long m_lChannels;
    float m_fFreqMin, m_fFreqMax;
    bool m_bLinearCutoff;
    long m_lCompatMode;
};

// Each model's file defines one of these
#define VXDSP_FILTER_MODEL(Name) CMMFilterType* NewFilterModel##Name(const TMMFilterArgs& args)
VXDSP_FILTER_MODEL(Bee);
VXDSP_FILTER_MODEL(OTA);
VXDSP_FILTER_MODEL(Ladder);
VXDSP_FILTER_MODEL(MS20);
VXDSP_FILTER_MODEL(Biquad);
VXDSP_FILTER_MODEL(Steep);
VXDSP_FILTER_MODEL(Comb);
VXDSP_FILTER_MODEL(WaveShaper);
VXDSP_FILTER_MODEL(QuasarWaveShaper);
VXDSP_FILTER_MODEL(RingMod);
VXDSP_FILTER_MODEL(BandPassPair);
VXDSP_FILTER_MODEL(Downsample);
VXDSP_FILTER_MODEL(FM);
VXDSP_FILTER_MODEL(FourPole);
VXDSP_FILTER_MODEL(StateVariable);
VXDSP_FILTER_MODEL(Compressor);
}

#undef VXDSP_FILTER_MODEL
