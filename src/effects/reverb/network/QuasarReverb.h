#pragma once

// A reverb for synthesizers outside the library. Everything is told with each block.
class schroederReverb
{
public:
    static schroederReverb* CreateReverb(int iChannels, int iMaxFrames, float fFs); // channels of the equaliser: 1 or 2
    static void DestroyReverb(schroederReverb* pReverb);

    virtual ~schroederReverb() = default;
    virtual void reset() = 0;
    // The inputs hold the reverb afterwards, the outputs the reverb with its shelves
    virtual void process(int iFrames, float** ppIn, float** ppOut, float fDecaySeconds, float fPreDelaySeconds,
                         float fSize, float fWidth, float fDiffusion, float fLowMidHz, float fLowRatio,
                         float fMidHighHz, float fHighRatio, float fLowShelfHz, float fLowShelfDB, float fHighShelfHz,
                         float fHighShelfDB, float fDensity, float fSeed) = 0;
};
