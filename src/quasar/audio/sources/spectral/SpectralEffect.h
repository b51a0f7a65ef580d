#pragma once
#include "platform/Random.h"
#include "quasar/audio/sources/spectral/Spectrum.h"

namespace QuasarAudioLib2 {

// An effect on the spectra of one channel of a note, frame by frame. SpectralEffectManager makes them, in memory that
// may hold anything: what isn't set in reset has to be written before it is read. Audio thread only.
class SpectralEffect
{
public:
    virtual ~SpectralEffect() = default;

    void reset(int iBins); // the next frame is the first one. iBins: number of bins above bin 0
    // pParams: wet share of the mix, then three settings of the effect, all 0 to 1
    void process(Spectrum& frame, float const* pParams, float fPitchHz, float fTempo);

protected:
    // Called for the first frame, before the settings come
    virtual void reset() = 0;
    // pParams: as above. pChanged[1] to [3]: which settings have changed; with the first frame, all have
    virtual void parametersChanged(bool const* pChanged, float const* pParams, bool bPitch, float fPitchHz) = 0;
    // Bins 0 to m_iBins, all complex. Tempo in beats a minute
    virtual void process(Spectrum& x, float fTempo) = 0;
    virtual float getOutputScalar() const { return 2.0f; }

    int m_iBins = 0;

private:
    bool m_bFirst = true;
    float m_aLastParams[4], m_fLastPitchHz;
};

// A random number from 0 to iMost. iMost itself is very rare
inline int RandomUpTo(VXRandomnessSource& random, int iMost)
{
    return int((random.Next() & 0xffffu) * unsigned(iMost) / 65535u);
}

// Random phases for all bins. With each frame they move on by some bins.
class RandomPhases
{
public:
    void fill(int iBins, VXRandomnessSource& random);
    void turn(Spectrum& x, VXRandomnessSource& random);

private:
    int m_iCount, m_iFirst;
    float m_aRe[Spectrum::kSize], m_aIm[Spectrum::kSize];
};
}
