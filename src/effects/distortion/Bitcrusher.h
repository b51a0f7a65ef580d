#pragma once
#include "dsp/blocks/HistoryBuffer.h"
#include "dsp/glide/Glide.h"
#include "dsp/spectral/Oversampler.h"
#include "framework/BasicFX.h"
#include <vector>

inline namespace vxdsp {

// Drives a sound into a limit that clips, wraps or folds it, rounds it to fewer bits and holds every value for several
// frames. On request it does so at up to eight times the sample rate.
class CBitcrusher : public CBasicFX
{
public:
    enum EClipMode : int { kClip = 1, kWrap, kFold };

    // The settings as the engine uses them
    struct TSettings
    {
        // dB (0 to 100), dB (-50 to 20), EClipMode, bits (1 to 24), factor (1 to 100). Values out of range are clamped
        // and reported.
        long Set(float fDrive, float fClipLevel, float fClipMode, float fBits, float fDownsampling);

        float m_fDrive = 1.9952624f, m_fLimit = 1.0f; // 6 and 0 dB
        int m_iMode = kClip;
        float m_fSteps = 2048.0f, m_fBias = 0.5f; // steps per unit; m_fBias: added before rounding down
        float m_fHold = 1.0f;                     // frames
        bool m_bCrushes = true;                   // false: neither bits nor frames are reduced
    };

    // Throws std::logic_error without frames
    CBitcrusher(float fFs, long lChannels, long lMaxFrames, bool bOversampling);

    // As TSettings::Set; fMix: share of the result, 0 to 1
    long Coefficients(float fDrive, float fClipLevel, float fClipMode, float fBits, float fDownsampling, float fMix);
    void SetMix(float fMix) { m_Mix.Set(fMix); }
    void SetClipLevel(float fDB);
    static long OversamplingAt(float fFs) { return fFs < 50000.0f ? 8 : fFs < 100000.0f ? 4 : fFs < 200000.0f ? 2 : 1; }
    long GetProcessDelay() override { return m_Oversampler.GetLatency(); }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

    // One period of a sine behind the effect, for editors
    static constexpr int kGraphPoints = 135;
    static void GetGraphic(TSettings const& settings, bool bOversampling, float* pOut, int iPoints);

private:
    struct TChannel // state of the hold
    {
        float m_fSum = 0.0f, m_fHeld = 0.0f;
        long m_lCount = 0;
        void Crush(TSettings const& settings, long lHold, bool bMean, float* p, long lFrames);
        void Follow(const float* p, long lFrames);
    };
    static void Limit(int iMode, TRamp const& drive, TRamp const& limit, float* p, long lFrames);

    const bool m_bOversampling;
    COversampler m_Oversampler;
    TSettings m_Settings;
    CGlide m_Drive, m_Limit, m_Mix;
    std::vector<TChannel> m_vChannels;
    std::vector<CHistoryBuffer> m_vDry; // the dry sound, delayed like the oversampled one
    CAlignedBuffer<float> m_Wet;
};
}
