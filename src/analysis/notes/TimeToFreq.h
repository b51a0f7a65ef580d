#pragma once
#include "framework/Gen.h"
#include "platform/AlignedBuffer.h"
#include "platform/FFT.h"
#include <array>
#include <memory>

inline namespace vxdsp {

class CCZT;
class CLibFFT;

struct CTimeToFreqSetup
{
    enum ETransform : long { kFFT, kChirpZ };
    enum EWindow : long { kRectangle, kHann, kKaiser };

    explicit CTimeToFreqSetup(const CProcData& procData);

    long m_lTransformType = kFFT;
    long m_lLog2Size = 11; // of a frame
    long m_lWindowType = kHann;
    long m_lZeroPadLog2 = 1; // the window covers the frame's length shifted down by this
    long m_lOverlap = 8;     // spectra per frame length; 0: none
    // For the chirp-z transform only, in Hz
    float m_fFreqMin = 0.0f, m_fFreqMax, m_fFreqRes;
};

// Turns up to 16 channels into overlapping, windowed spectra. The first one comes after one hop.
class CTimeToFreq : public CGen
{
public:
    struct TTimeToFreqSpectrum
    {
        DSPSplitComplex m_tSpectrum{}; // in the node's own memory; the next transform writes over it
        long m_lNumBins = 0;
        float m_fFreqMin = 0.0f, m_fFreqRes = 0.0f; // Hz
    };
    static constexpr long kMaxChannels = 16;

    // Throws std::invalid_argument for a set-up that CheckSettings refuses
    CTimeToFreq(CProcData& procData, long lChannels, CTimeToFreqSetup const& setup);
    ~CTimeToFreq() override;

    using CGen::Process;
    using CGen::SetInput;
    void SetInput(long lChannel, float* pBuffer) override;
    void Reset() override;
    void Process() override;

    // Takes the block's frames from an offset on, up to the next spectrum or the end; answers how many
    long ProcessToNextSpectrum(long lOffset);
    bool HasNewData() const { return m_bDataAvailable; } // a spectrum came in the last call
    long FramesToNextSpectrum() const;                   // 0: none will come

    static bool CheckSettings(CTimeToFreqSetup const& setup, float fFs);
    bool GetSpectrum(long lChannel, TTimeToFreqSpectrum& spectrum) const;
    float Get6dBMainLobeBandwidth() const; // bins
    CTimeToFreqSetup const& Setup() const { return m_Setup; }
    long FrameLength() const { return m_lLength; }
    long GetHop() const { return m_Setup.m_lOverlap > 0 ? m_lLength / m_Setup.m_lOverlap : 0; }
    long GetNumBins() const { return m_lNumBins; }

private:
    struct TChannel
    {
        float* m_pInput = m_pNullBuf;
        CAlignedBuffer<float> m_Ring, m_Spectrum; // the spectrum's real parts, then the imaginary ones
    };

    void MakeWindow();
    void Transform(TChannel& channel);

    CTimeToFreqSetup m_Setup;
    const long m_lLength;
    long m_lWindowLength, m_lNumBins, m_lSpectrumSize;
    long m_lWritePos = 0;
    bool m_bDataAvailable = false;
    std::unique_ptr<CLibFFT> m_pFFT;
    std::unique_ptr<CCZT> m_pCZT;
    CAlignedBuffer<float> m_Window, m_Frame;
    const long m_lChannels;
    std::array<TChannel, kMaxChannels> m_aChannels;
};
}
