#pragma once
#include "platform/FileRef.h"
#include <memory>

// Proposes how a sampler plays a sound file: its root key, where it begins and ends, and its loop. Fields that nothing
// was found for stay -1. The ranges of keys and velocities are only kept for the host.
class VXDSPSamplerZoneAnalyser
{
public:
    // What decides on the root key: the sound or what the file says, and what stands in for it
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
    // A zone's start or end below 1 isn't given. Around a given one some seconds are read too. False: the file can't be
    // read, or has no pitch analysis. New analyses are kept in the file.
    bool AnalyseZone(CFileRef& file, RootNoteAlgorithm eRoot, bool bUseEmbeddedLoop, float fLoudnessWindowSeconds,
                     int iZoneStart, int iZoneEnd, float fPreRollSeconds, float fPostRollSeconds);

    bool GetPitchAndDetune(int& iRootKey, float& fCents);
    bool GetSampleStartAndEnd(int& iStart, int& iEnd);
    bool GetLoopPoints(int& iStart, int& iEnd, int& iCrossfade);
    bool GetFadeInAndOut(int& iIn, int& iOut); // left to the host, like the anchor
    bool GetAnchor(int& iAnchor);
    bool GetLoopOn() const;
    int GetNumTransients() const;
    int GetNumDiffPitchedNotes() const;
    float GetLoudness() const;    // LUFS, of the loudest window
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
