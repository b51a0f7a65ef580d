#pragma once
#include "dsp/filters/Biquad.h"
#include "dsp/glide/GlideSet.h"
#include "framework/Gen.h"
#include "platform/AlignedBuffer.h"

inline namespace vxdsp {

// A tube with a source that moves and two microphones that don't. The source writes between the cells of the two waves
// that run away from it; each end of the tube reflects them through a filter. The sound is added to the outputs.
class CIntWriteWaveGuide : public CGen
{
public:
    static constexpr long kMaxLength = 1024;

    explicit CIntWriteWaveGuide(CProcData& procData);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override;
    void SetOutput(long lIndex, float* pBuffer) override;     // 0 and 1; null: nobody listens there
    void SetModulation(long lIndex, float* pBuffer) override; // 0 moves the source, both turn it
    void Reset() override;
    void Process() override;
    void TickleMemory() const;

    void SetLength(long lCells); // at most kMaxLength; source and microphones stay at their share of the length
    long GetLength() const { return m_lLength; }
    void SetInPosition(float fShare); // of the length, 0 to 1
    void SetOutPosition(long lIndex, float fShare);
    void SetPosModulation(float fCells) { m_Values.Set(kDepth, fCells); }
    void SetAmpModulation(float fDepth) { m_Values.Set(kAmpDepth, fDepth); }
    void SetAmpModAngle(float fDegrees);
    void SetLevel(long lIndex, float fGain);

    // The filters at the ends. lEnd: 0, 1, or any other number for both
    void SetType(long lEnd, long lType);
    void SetFrequency(long lEnd, float fHz); // at most 0.45 of the sample rate
    void SetQ(long lEnd, float fQ);
    void SetGain(long lEnd, float fGain);
    void SetGaindB(long lEnd, float fdB);
    void SetAiBi(long lEnd, float ai, float bi);

private:
    static constexpr long kPiece = 64;
    static constexpr long kRun = 512; // frames until the waves are moved back in their memory
    enum EValue : size_t {
        kPosition,
        kDepth,
        kAmpDepth,
        kSin,
        kCos,
        kLevel,
        kOctave = kLevel + 2, // the filters' frequency and gain, per end
        kGain = kOctave + 2,
        kNumValues = kGain + 2
    };

    struct TPiece;
    struct TPickUp
    {
        long m_lA = 1, m_lB = 1; // cells ahead of the ends
    };
    template <class F> void ChangeFilter(long lEnd, F&& change);
    void DesignFilters(long lFrames);
    TPickUp PickUp(long i) const;
    void Prepare(TPiece& piece, long lFirst);
    template <bool MOVES> void Run(TPiece& piece);
    void Rewind();

    CBiquad::Parameter m_aFilters[2];
    float* m_pInput = m_pNullBuf;
    float* m_apOutputs[2] = {};
    float* m_apModulations[2] = { m_pNullBuf, m_pNullBuf };

    long m_lLength = 0;
    float m_fInShare = 0.0f, m_afOutShares[2] = {};
    CGlideSet<kNumValues> m_Values;
    long m_lLineLeft = 0; // frames until the filters are designed anew, while they move
    std::array<float, 12> m_aCoeffs{}, m_aCoeffSteps{}, m_aCoeffTargets{};
    TPickUp m_aPickUps[2], m_aOldPickUps[2];

    // Each wave as a row of cells in the order in which they reach the tube's end, the next one at m_lTime
    CAlignedBuffer<float> m_aWaves[2];
    long m_lTime = 0;
    float m_afPast[2][2] = {}; // of the filters, per end
    float m_fLastPosition = 0.0f;
    bool m_bStarts = true;
};
}
