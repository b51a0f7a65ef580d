#pragma once
#include "platform/FileRef.h"
#include <memory>

inline namespace vxdsp {

// Proposes how a sampler plays a sound file: its root key, where it begins and ends, and its loop. These are -1 until
// an analysis succeeds. The ranges of keys and velocities are only kept for the host. For callers outside the library.
class VXDSPSamplerZoneAnalyser
{
public:
    // Where the root key comes from: the analysis, the file, or C3 (60). If there is none, the one after "Or" takes its
    // place. Names with "Too" do the same as those before them. kFileOrC3Strictly: never changed to C3 for an unclear
    // pitch.
    enum RootNoteAlgorithm : int {
        kAnalysedOrFile = 0,
        kAnalysedOrFileToo,
        kFileOrAnalysed,
        kFileOrAnalysedToo,
        kFileOrC3,
        kFileOrC3Too,
        kAnalysedOrC3,
        kAlwaysC3,
        kFileOrC3Strictly
    };

    VXDSPSamplerZoneAnalyser();
    ~VXDSPSamplerZoneAnalyser();
    // iZoneStart, iZoneEnd: below 1 they stand for the file's start and end; otherwise the sound around them is read,
    // too, for fPreRollSeconds and fPostRollSeconds. New analyses are kept in the file, if it can be written to. False:
    // it can't be read or analysed.
    bool AnalyseZone(CFileRef& file, RootNoteAlgorithm eRoot, bool bUseEmbeddedLoop, float fLoudnessWindowSeconds,
                     int iZoneStart, int iZoneEnd, float fPreRollSeconds, float fPostRollSeconds);

    bool GetPitchAndDetune(int& iRootKey, float& fCents);
    bool GetSampleStartAndEnd(int& iStart, int& iEnd);
    bool GetLoopPoints(int& iStart, int& iEnd, int& iCrossfade);
    bool GetFadeInAndOut(int& iIn, int& iOut); // always -1, like the anchor: left to the host
    bool GetAnchor(int& iAnchor);
    bool GetLoopOn() const;
    int GetNumTransients() const;
    int GetNumDiffPitchedNotes() const;
    float GetLoudness() const;    // LUFS, the highest that the integrated loudness reached
    float GetHarmonicity() const; // 0 to 1
    float GetStdDevPitch() const; // semitones
    float GetDuration() const;    // seconds
    int GetMinKey() const;
    int GetMaxKey() const;
    int GetMinVel() const;
    int GetMaxVel() const;
    bool GetUsed() const;
    void SetMinKey(int i);
    void SetMaxKey(int i);
    void SetMinVel(int i);
    void SetMaxVel(int i);
    void SetUsed(bool b);
    void SetLoopOn(bool b);

private:
    struct TMaterial;

    void FindRootKey(TMaterial const& material, RootNoteAlgorithm eRoot);
    void DoubtRootKey(TMaterial const& material, RootNoteAlgorithm eRoot);
    void FindRange(TMaterial& material);
    void FindLoop(TMaterial& material, bool bUseEmbeddedLoop);
    void MeasureLoudness(TMaterial& material, float fWindowSeconds);

    int m_iRootKey = -1;
    float m_fDetune = -1.0f;                                                               // cents
    int m_iStart = -1, m_iEnd = -1, m_iLoopStart = -1, m_iLoopEnd = -1, m_iCrossfade = -1; // frames
    bool m_bLoopOn = false;
    int m_iTransients = -1, m_iPitches = 0;
    float m_fLoudness = 0.0f, m_fHarmonicity = 0.0f, m_fPitchSpread = 0.0f, m_fDuration = 0.0f;
    int m_iMinKey = 0, m_iMaxKey = 127, m_iMinVel = 0, m_iMaxVel = 127;
    bool m_bUsed = true;
};
}
