#pragma once
#include "dsp/filters/BiquadChain.h"
#include <memory>
#include <vector>

inline namespace vxdsp {

// Interface of the tape path's last stage, saturation and compression. It is implemented among the compressors.
class CTapeCompressor : public CGen
{
public:
    using CGen::CGen;
    virtual void SetGain(float fGain) = 0;
    virtual void SetClipCoefs(float, float, float, float, float, float, float, float) = 0;
    virtual void SetCompCoefs(float, float, float, float, float, float, float, float, float, float, float, float) = 0;
    virtual void SetCompCoef(long lIndex, float fValue) = 0;
};

// The colour of a tape path: a soft clipper, a band-pass, and a compressor that can be bypassed. Works in the output
// buffers; the inputs are only read.
class CTrueTapeProc : public CGen
{
public:
    // pCompressor: for as many channels, works in place. Null: none; then SetDrive and the functions for coefficients
    // must not be called.
    CTrueTapeProc(CProcData& procData, long lChannels, std::unique_ptr<CTapeCompressor> pCompressor);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override { m_vIn[lChannel] = In(pBuffer); }
    void SetOutput(long lChannel, float* pBuffer) override { m_vOut[lChannel] = Out(pBuffer); }
    void Reset() override;
    void Process() override;

    virtual void SetDistScale(float fDB); // level at which the soft clipper is flat
    virtual void SetDrive(float fDrive) { m_pCompressor->SetGain(fDrive); }
    virtual void SetBandpass(float fLowHz, float fHighHz);
    virtual void SetCompBypass(bool bBypass) { m_bBypass = bBypass; }
    virtual bool GetCompBypass() { return m_bBypass; }
    // The compressor's eight and twelve coefficients
    template <class... T> void SetClipCoefs(T... coefs) { m_pCompressor->SetClipCoefs(coefs...); }
    template <class... T> void SetCompCoefs(T... coefs) { m_pCompressor->SetCompCoefs(coefs...); }
    void SetCompCoef(long lIndex, float fValue) { m_pCompressor->SetCompCoef(lIndex, fValue); }

private:
    std::vector<float*> m_vIn, m_vOut;
    std::unique_ptr<CTapeCompressor> m_pCompressor;
    CBiquadChain m_BandPass;
    TShared<float> m_fClipLevel{ 1.0f };
    TShared<bool> m_bBypass{ false };
};
}
