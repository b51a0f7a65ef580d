#pragma once
#include "quasar/ProgressBar.h"
#include "quasar/Types.h"
#include "quasar/audio/samples/AudioFile.h"
#include "quasar/audio/samples/PartialTracker.h"
#include "quasar/audio/samples/WarpPoints.h"
#include "quasar/audio/samples/ZoneData.h"
#include <memory>
#include <utility>
#include <vector>

inline namespace vxdsp {
class CFloatMatrix;
class CTransients;
class VXDSPTransientService;
}

namespace QuasarAudioLib2 {

// Analyses a region of a sample for an import. Tempo and onsets are analysed once, when they are first asked for. One
// thread at a time. Operations that answer false were cancelled, unless they say something else.
class AudioAnalyser
{
public:
    // Frames [first, second) of the file. fRate: sample rate of the analysis, 0: the file's; spectra, partials,
    // formants and alignment need 44100 Hz. Uses the left channel alone, unless stereo is asked for, or the right one
    // if nothing is on the left.
    AudioAnalyser(AudioFile const& file, std::pair<long, long> const& region, float fRate, bool bStereo,
                  QuasarJob const& job);
    ~AudioAnalyser();

    void initKeyMarkers(AudioFile const& file, std::pair<long, long> const& region);
    ZoneKeyMarkers& getKeyMarkers() { return m_Markers; }

    int getNumSamples() const { return int(m_vLeft.size()); }
    float getSampleRate() const { return m_fRate; }
    CTransients& getOnsets();
    int getOnsetsLists(std::vector<float>& vPositions, std::vector<int64_t>& vStarts); // starts: where to cut best
    float getTempo(float& fBeats); // beats per minute, 0: none; fBeats: confidence in it
    bool analysePitch(bool& bPitched, int& iRootKey, float& fCents);
    // The key at which a recording of that pitch is to be played as it is: its note, if it is one note for sure, the
    // lowest note of a chord, and middle C if it is a loop in which more is heard than one note again and again
    int findRootKey(int iNote, float fCents, bool bLoop);
    std::vector<float> const& getPitchCurve() const { return m_vPitchCurve; } // notes, one for every 441 samples

    // bNoiseOnly: with partials taken out, because another source plays them. The pitch then says where noise begins
    bool analyseSpectral(ZoneSpectralData& data, Envelope const& pitch, float fTranspose, bool bNoiseOnly);
    bool analyseAdditive(ZoneAdditiveData& data, PartialTracker::TSettings const& settings, Envelope const& pitch);
    bool extractFormants(Envelope& formants); // 58 line spectral frequencies for every 512 samples

    // The level over time, in steps of fStep seconds. bAdd: it is added to the nearest points, and there are no new
    // ones. False: all is silent.
    static bool setEnvShapeFromAudioFile(Envelope& envelope, AudioFile const& file, float fStep, bool bAdd,
                                         int iChannel, unsigned uStart, unsigned uEnd);
    static void computeAmpEnvFromSpectralData(Envelope& envelope, ZoneSpectralData const& data, int iBins);
    // The attack's peak; false: there is none
    static bool findPeakAmpInEnvelope(Envelope const& amplitude, float fMax, int iLookAhead, float& fPeak, float& fTime,
                                      int& iIndex);
    // Keeps the file's loop. Else, if bFindSustain, looks for the place at which a sound can be held. False: there is
    // neither, but the loop's markers are set all the same.
    bool analyseLoopMarkers(LoopMode& eMode, Envelope const& amplitude, float fMax, bool bFindSustain);
    // Moves the loop's end to where the level is steady. Not for loops that came with the file: their length may be in
    // time with a song
    void adjustLoopMarkers(Envelope const& amplitude);

    // Aligns two recordings of the same: first the features of both are computed, then B gets A's markers where the
    // same is heard. False: no way was found from one to the other, and B keeps its markers. Lengths are in the
    // markers' unit.
    bool computeTimeAlignFeatures(CFloatMatrix& features, std::shared_ptr<VXDSPTransientService>& pTransients);
    static bool timeAlignWarpMarkers(CFloatMatrix const& featuresA, VXDSPTransientService& transientsA,
                                     WarpPoints const& markersA, double dLengthA, CFloatMatrix const& featuresB,
                                     VXDSPTransientService& transientsB, WarpPoints& markersB, double dLengthB);

private:
    struct Pitches;
    Pitches findPitches(int iOctaves);
    std::vector<float>& side() { return m_bOnRight ? m_vRight : m_vLeft; } // for analyses of a single channel

    std::vector<float> m_vLeft, m_vRight; // right is empty for one channel
    bool m_bOnRight = false;              // nothing is on the left
    float m_fRate;
    QuasarJob m_Job;
    std::shared_ptr<VXDSPTransientService> m_pTransients;
    bool m_bOnsets = false;
    ZoneKeyMarkers m_Markers;
    std::vector<float> m_vPitchCurve;
    float m_fTempo = -1.0f, m_fBeats = 0.0f; // -1: not analysed yet
};
}
