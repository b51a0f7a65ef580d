#pragma once

inline namespace vxdsp {

// A reverb for synthesizers outside the library. All settings are passed with each block.
class schroederReverb
{
public:
    static schroederReverb* CreateReverb(int iChannels, int iMaxFrames, float fFs); // channels of the equaliser: 1 or 2
    static void DestroyReverb(schroederReverb* pReverb);

    virtual ~schroederReverb() = default;
    virtual void reset() = 0;
    // Afterwards the inputs hold the reverb before the shelf filters, and the outputs the reverb after them
    virtual void process(int iFrames, float** ppIn, float** ppOut, float fDecaySeconds, float fPreDelaySeconds,
                         float fSize, float fWidth, float fDiffusion, float fLowMidHz, float fLowRatio,
                         float fMidHighHz, float fHighRatio, float fLowShelfHz, float fLowShelfDB, float fHighShelfHz,
                         float fHighShelfDB, float fDensity, float fSeed) = 0;
};
}
