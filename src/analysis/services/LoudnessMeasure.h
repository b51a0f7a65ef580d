#pragma once
#include "effects/metering/LoudnessMeter.h"
#include <memory>

inline namespace vxdsp {

class CBasicFX;
class CCompressor;

// Measures how loud a recording is, and brings it to another loudness by gain or compression
class VXDSPLoudnessMeasure
{
public:
    enum ELayout : long { kMono, kStereo, kInterleaved };

    VXDSPLoudnessMeasure(float fFs, long lLayout, long lMaxFrames); // works in blocks of at most 1024
    ~VXDSPLoudnessMeasure();

    void Reset();
    void Analyze(float* pLeft, float* pRight, long long llFrames); // may be called for piece after piece
    void Analyze(float* pSound, long long llFrames);
    float Loudness() const; // LUFS; -70 when nothing was loud enough

    void Amplify(float* pLeft, float* pRight, long long llFrames, float fDB) const;
    void Amplify(float* pSound, long long llFrames, float fDB) const;

    // Two compressors in a row, the first a soft one, with thresholds 26.5 dB below fLoudness. Call SetupCompressors
    // first. Not for interleaved sound.
    void SetupCompressors(bool bStereo);
    void ApplyCompression(float* pLeft, float* pRight, long long llFrames, float fLoudness);
    static void ProcessBasicFXInplace(CBasicFX& fx, float* pLeft, float* pRight, long long llFrames);

private:
    static constexpr long kMaxFrames = 1024;

    const long m_lLayout;
    const float m_fFs;
    CProcData m_ProcData;
    CLoudnessMeter m_Meter;
    std::unique_ptr<CCompressor> m_apCompressors[2];
};
}
