#pragma once
#include "dsp/oscillators/Oscillator.h"
#include "dsp/spectral/SRConvert.h"
#include <vector>

inline namespace vxdsp {

// Plays samples at any pitch, in up to 16 layers that the velocity chooses and cross-fades. The caller keeps the
// samples alive.
class CSampleOsc : public COscillator
{
public:
    static constexpr long kMaxLayers = 16;
    enum ELayerType : long { kMono, kNone, kStereo };   // stereo: two interleaved floats a frame

    struct TLayer
    {
        const float* m_pBuffer = nullptr;
        long m_lLength = 0; // frames
        long m_lType = kNone;
        bool m_bValid = false;                             // has a buffer that can be played
        float m_aGain[2] = { 1.0f, 1.0f };                 // on output 0 and 1
        float m_fVelLow = 0.0f, m_fVelHigh = 1.0f;         // velocities that play the layer
        float m_fXFade = 0.0f;                             // width of the fade outside this range: gain m_fXFade to 0
        float m_fPitchFactor = 1.0f, m_fRateFactor = 1.0f; // both multiply the speed

        // State of the note that sounds
        bool m_bPlaying = false;
        float m_fVelGain = 1.0f;
        long m_lPosition = 0, m_lProduced = 0; // next frame to read, frames resampled so far
        CSRConvert m_Convert;

        bool Sounds() const { return m_bPlaying && m_fVelGain != 0.0f && (m_aGain[0] != 0.0f || m_aGain[1] != 0.0f); }
    };

    CSampleOsc(CProcData& procData, long lLayers);

    using COscillator::SetOutput;
    void SetOutput(long lIndex, float* pBuffer) override; // 1: right channel of stereo layers
    void Reset() override { m_bStopped = true; }
    void Process() override
    {
        if (GetUsed())
            Render();
    }
    void Process(long lStride, long lCount, ICGen** ppOscs) override;

    void ClearAllLayerInfo();
    void SetLayerSampleBuffer(long lType, long lLayer, const float* pBuffer, long lFrames);
    void SetLayerVelRange(long lLayer, float fLow, float fHigh);
    void GetLayerVelRange(long lLayer, float& fLow, float& fHigh) const;
    // lLayers: how many take part. bCloseGaps: extends their velocity ranges so that they meet.
    void SetLayerMax(long lLayers, bool bCloseGaps);
    void SetLayerPitch(long lLayer, float fSemitones);
    void SetLayerSampleRate(long lLayer, float fHz);
    void SetSampleRate(float fHz);              // of all layers
    void CheckForCommonLayerSampleRateFactor(); // call it after writing to a layer's factors directly

    void SetPitch(float fSemitones);
    void SetCents(float fCents);
    void SetReverse(bool bReverse); // a change ends the note
    // Where in the sample the softest note starts, 0 to 1
    void SetStartPosVelMin(float fPart) { m_aStartPos[0] = fPart; }
    void SetStartPosVelMax(float fPart) { m_aStartPos[1] = fPart; } // the same for the loudest note
    // Velocities by which the softest and the loudest note choose their layers
    void SetLayerVelocities(float fAtMin, float fAtMax)
    {
        m_aLayerVel[0] = fAtMin;
        m_aLayerVel[1] = fAtMax;
    }
    void SetRepeat(bool bRepeat) { m_bRepeat = bRepeat; } // a second after its end the note starts again
    void SetXFadeType(long) {}                            // there is only one type
    void SetSampleLoop(long, long) {}                     // samples play to their end

    // fVelocity: 0 to 1, where 0 repeats the last one of all instances; fDelay: milliseconds
    virtual void StartWithVelAndDelay(float fVelocity, float fDelay);

    // For editors: the first layer's maxima (lKind 0) or minima (lKind 1), of both channels together
    bool GetGraphData(float* pPoints, long lPoints, long lKind) const;

    std::vector<TLayer> m_vLayers;

private:
    static constexpr float kMaxSpeed = 30.0f; // limit when layers are mixed before resampling
    static constexpr long kMargin = 4;        // frames that the converter reads ahead

    float Speed(float fSemitones) const;
    bool IsLayer(long lLayer) const { return lLayer >= 0 && lLayer < long(m_vLayers.size()); }

    void Render();
    // These render lFrames frames and answer whether the note goes on
    bool RenderMixed(float* pOut, float* pOut2, long lFrames, float fSpeed);
    bool MixLayers(float* pOut, float* pOut2, long lStride, long lFrames);
    bool RenderLayers(float* pOut, float* pOut2, long lFrames, float fSpeed);
    bool RenderReverse(float* pOut, float* pOut2, long lFrames, float fSpeed);

    static TShared<float> s_fLastVelocity;

    float* m_pOutput2 = nullptr;
    long m_lActive = 0;  // layers that take part
    long m_lLongest = 0; // frames
    bool m_bHasSample = false, m_bAllMono = true, m_bAllStereo = true;
    float m_fCommonFactor = 1.0f;          // speed factor that all layers share, or 0
    float m_fPitch = 0.0f, m_fFine = 0.0f; // semitones
    float m_aStartPos[2] = { 0.0f, 0.0f }, m_aLayerVel[2] = { 0.0f, 1.0f };
    bool m_bReverse = false, m_bRepeat = false;

    // State of the note that sounds
    bool m_bStopped = true;
    float m_fVelocity = 0.0f;
    long m_lPosition = 0;      // next frame of the mixed layers; in reverse, the frames that are left
    float m_fLastSpeed = 0.0f; // speed of the mixed layers in the last block
    long m_lReverseLayer = -1;
    long m_lDelay = 0;                             // frames until it sounds
    CAlignedBuffer<float> m_vSource, m_vResampled; // mixed layers before resampling; one layer after it
};
}
