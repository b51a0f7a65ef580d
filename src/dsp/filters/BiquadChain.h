#pragma once
#include "dsp/filters/BiquadDesign.h"
#include "dsp/filters/BiquadPass.h"
#include "framework/Gen.h"
#include "platform/HandOver.h"
#include "platform/Shared.h"
#include <vector>

inline namespace vxdsp {

// Second-order sections ("bands") in series on every channel. Each band has one of the EBiquadType responses; the
// channels share the bands, or every channel has its own.
//
// Setters take a channel (-1: all; a shared chain ignores it) and a band, and with bCalc design the band at once;
// without, the value waits for the next design. They may be called on any thread, also while the chain runs: the audio
// thread takes whole designs at the start of a block. An interpolating chain then moves there over the block or over a
// set time, and fades bands that are switched. After a change of type the old response fades out and then the new one
// in; only the first- and second-order forms of a low- or high-pass move into each other.
class CBiquadChain : public CGen
{
public:
    CBiquadChain(int iChannels, int iBands, CProcData& procData, bool bInterpolate, bool bPerChannel);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override; // -1: all channels
    void SetOutput(long lChannel, float* pBuffer) override;
    void Reset() override { m_bResetPending = true; } // the next block clears the states
    void Process() override;
    bool IsIdle() const; // on the audio thread: whether the next block would only be copied

    void SetType(int iChannel, int iBand, long lType, bool bCalc);
    void SetFrequency(int iChannel, int iBand, float fHz, bool bCalc);
    // fAttenuation: dB at the corner for a Q up to 0.71, usually -3; from a Q of 1 on it has no effect
    void SetQ(int iChannel, int iBand, float fQ, float fAttenuation, bool bCalc);
    void SetQi(int iChannel, int iBand, float fQ, float fRatio, bool bCalc); // fRatio: see CBiquad::SetQi
    void SetAiBi(int iChannel, int iBand, float ai, float bi, bool bCalc);
    // One section, counted from 1, of a low or high pass of order 1, 2, 3, 4, 6 or 8; 0.7071 is the Butterworth shape
    void SetQ_VariButtN(int iChannel, int iBand, float fResonance, int iOrder, int iSection, bool bCalc);
    void SetGain(int iChannel, int iBand, float fGain, bool bCalc); // linear, of the whole band
    void SetGaindB(int iChannel, int iBand, float fdB, bool bCalc); // for peaks and shelves
    void SetActive(int iChannel, int iBand, bool bOn, bool bCalc);  // at once, even without bCalc
    // How long an interpolating chain takes for the band's next changes: at least the block
    void SetGlideTime(int iChannel, int iBand, float fMilliseconds);
    void CalcCoeffs(int iChannel, int iBand);
    void ForceCalcAllCoeffs();

    // Resets the chain. A second-order high pass then starts as if the constant fValue had been there for ever; in a
    // shared chain only its first channel does.
    void Prime(float fValue, int iChannel, int iBand);
    void SetTransposed(bool bTransposed); // a change clears the states; the response is the same
    void SetDoublePrecision(bool bDouble) { m_bDouble = bDouble; } // single is usually within -130 dB of it
    void SetNumChannels(int iChannels);                            // processes only the first ones
    void Bypass();                                                 // copies inputs to outputs
    void TickleMemory();

    double GetFrequency(int iChannel, int iBand);
    bool Active(int iChannel, int iBand);
    long NumActive() const;                          // bands that are on, with a dB gain other than 0
    float GortzelMagnitude(int iChannel, int iBand); // of an eBQResonator band, on the audio thread
    // Turns a prototype section into band-pass sections of relative bandwidth fBandwidth; answers how many, 1 or 2
    int GetAiBiLP2BP(float ai, float bi, float fBandwidth, float& ai1, float& bi1, float& ai2, float& bi2,
                     float& fGain) const;
    long NumBands() const { return m_lNumBands; }
    float SampleRate() const { return m_pProcData.m_fFs; }

    // Magnitude responses, of the last designs. A look-up table holds for n frequencies n sines and n cosines of the
    // angle per sample, then n sines and n cosines of twice the angle. Nothing is cached: 14 bands at 480 points take 7
    // us.
    long FillResponseLUT(long lCount, float* pfFreqs, double* pdLUT); // answers 4 lCount
    // pOut = pIn times the magnitude; pIn null stands for ones. 0 is success.
    long FrequencyResponse(int iChannel, int iBand, float* pIn, float* pOut, double* pdLUT, long lCount);
    long FrequencyResponse(float* pIn, float* pOut, double* pdLUT, long lCount); // all bands of channel 0
    // For GetGraphData; the table stays the caller's
    void SetSineTable(double* pdLUT)
    {
        if (pdLUT)
            m_pSineTable = pdLUT;
    }
    // Level in dB, divided by 2 * lScale. lBand = NumBands(): all bands of channel 0. 1 is success.
    long GetGraphData(float* pOut, long lCount, int iChannel, long lBand, long lScale);
    long GetGraphData(float* pOut, long lCount, long lBand, long lScale)
    {
        return GetGraphData(pOut, lCount, 0, lBand, lScale);
    }

private:
    struct TDesign
    {
        TCoreCoeffs m_Coeffs;
        long m_lType = eBQLowPass;
        bool m_bIdentity = false; // a peak or shelf that does nothing
    };
    // A block's first or last coefficients in the form and order of TBiquadPass
    struct TRunCoeffs
    {
        double m_a[6] = { 1.0, 0.0, 0.0, 0.0, 0.0, 1.0 };
    };
    // The same as an analog filter: log2 of corner and damping, gains of its low-, band- and high-pass parts
    struct TShape
    {
        double m_dCorner = 0.0, m_dDamping = 0.0, m_dLow = 1.0, m_dBand = 1.0, m_dHigh = 1.0;
    };
    static TShape ShapeOf(const TRunCoeffs& coeffs);
    static TRunCoeffs CoeffsOf(const TShape& shape);
    static bool AreFar(const TRunCoeffs& a, const TRunCoeffs& b, double dRatio);
    enum EMode { kOff, kOn, kSilent }; // kSilent: faded out because the type changed

    struct TBand
    {
        // Any thread
        TShared<bool> m_bActive{ true };
        TShared<long> m_lType{ eBQLowPass }, m_lGlide{ 0 }; // m_lGlide: frames
        TShared<double> m_dFreq{ 1000.0 }, m_dFreqScale{ 1.0 }, m_dQ{ 1.0 }, m_dGain{ 1.0 }, m_dGaindB{ 0.0 };
        TShared<double> m_dAi{ 1.2872f }, m_dBi{ 0.4142f };
        TShared<double> m_dPrime1{ 0.0 }, m_dPrime2{ 0.0 }; // the first channel's states after the next reset
        THandOver<TDesign> m_Design;
        TShared<double> m_dDirect, m_dA1, m_dA2, m_dB0, m_dB1, m_dB2; // the last design, for all but Process
        // The audio thread's
        EMode m_eMode = kOff;
        long m_lRunningType = eBQLowPass;
        bool m_bWasActive = false, m_bMoves = false, m_bFades = false;
        // Moves from shape to shape, since a straight line of coefficients would lead through a resonance
        bool m_bFar = false;
        TRunCoeffs m_From, m_To, m_Goal;
        TShape m_Shape, m_GoalShape;
        long m_lLeft = 0;                 // frames from here to the goal
        std::vector<double> m_vZ1, m_vZ2; // per channel

        TCoreCoeffs Designed() const { return { m_dDirect, m_dA1, m_dA2, m_dB0, m_dB1, m_dB2 }; }
        void ClearStates();
        void Advance(long lFrames); // towards the goal
        bool IsChanged() const { return m_bActive != m_bWasActive || m_Design.HasNew(); }
        bool Rests() const { return !m_bMoves && !m_bFades && !IsChanged(); } // does what it did in the last block
    };

    template <class F> void ForEach(int iChannel, int iBand, F&& change);
    TBand* Find(int iChannel, int iBand); // the last one of several; null without such a band
    void Calc(TBand& band);
    bool Prepare(TBand& band, bool bReset);
    TBand* Running(long lChannel, long lBand) const;
    long PassesPerChannel() const { return (m_lNumBands + 7) / 8; }
    long Column(long lChannel) const { return m_lNumColumns > 1 ? lChannel : 0; }
    template <class T> void SetUpPass(TBiquadPass<T>& pass, long lChannel, long lChannels, long lFirst, long lCount);
    template <class T> void RunBands(TBiquadPass<T>& pass, long lChannel, long lChannels, long lFirst, long lCount);
    void RunChannels(long lChannel, long lChannels, bool bDouble, bool bSettled);
    void RunPiece(bool bReset);

    long m_lNumChannels, m_lNumBands, m_lNumColumns; // a column of bands for every channel, or one for all
    long m_lFirst = 0, m_lPiece = 0;                 // frames of the block that are run at once
    bool m_bInterpolate;
    TShared<long> m_lNumActiveChannels;
    TShared<bool> m_bDouble{ false }, m_bResetPending{ true }, m_bTransposed{ true };
    std::vector<float*> m_vInputs, m_vOutputs;
    std::vector<TBand> m_vBands;    // column by column
    std::vector<TBand*> m_vRunning; // bands that run in the present block, column by column
    std::vector<long> m_vNumRunning;
    std::vector<TBiquadPass<float>> m_vPasses; // by channel and eight bands: they stay as they are while all bands rest
    long m_lPassChannels = -1;                 // channels for which m_vPasses is set up; -1: it is out of date
    double* m_pSineTable = nullptr;
};
}
