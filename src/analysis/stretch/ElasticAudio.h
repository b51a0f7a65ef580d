#pragma once
#include <memory>
#include <string>

inline namespace vxdsp {

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter" // their names say what an override gets

class CAudioDataProvider;
class CFileRef;
class CPliantManipulator;
class EAPitchProvider;
class FileData;
class WarpMarkerProvider;
struct CChunkData;

// Priority with which stretched copies of a loop are made in the background
enum eElasticPreRenderMode : int {
    PreRenderDefaultPriority,
    PreRenderLowPriority,
    PreRenderHighPriority,
    PreRenderBackground,
    PreRenderSynchronous, // at once, on the caller's thread
    PreRenderOff,         // never
    PreRenderUndecided    // means PreRenderDefaultPriority
};

// Plays a source at another tempo and pitch. Create it, tell it the sample rate, the source and the time map, reset it,
// then ask for blocks. One owner uses it and calls nothing else while a block is rendered.
class CElasticAudio
{
public:
    enum eElasticAudioType : int {
        eStretch = 1,       // slices, with loops in the gaps
        eResample = 2,      // as a tape: pitch follows tempo
        eSlice = 3,         // slices, with silence or echoes in the gaps
        eVozaruziz = 4,     // grains, for drums and noise: tones get wrong pitches
        ePhaseVocoder = 5,  // for all music
        eMonophonic = 6,    // one voice, whose pitch is known
        eSliceDice = 7,     // slices of loops, gaps also by phase vocoder
        ePliantPitch = 8,   // edited notes
        ePliantPitch_PV = 9 // edited notes, by phase vocoder
    };
    static constexpr int kMaxChannels = 128, kMaxFrames = 65536;

    // Null: unknown type. Throws std::logic_error beyond these limits. bFollowWarpMarkerProvider, for types with
    // slices: true: they follow the time map that they are given, false: a loop file's own transients.
    static CElasticAudio* CreateElasticAudioObject(eElasticAudioType eType, bool bFollowWarpMarkerProvider,
                                                   int iChannels, int iMaxFrames);
    static void DestroyElasticAudioObject(CElasticAudio* p) { delete p; }
    struct TDestroy
    {
        void operator()(CElasticAudio* p) const { DestroyElasticAudioObject(p); }
    };
    using TPtr = std::unique_ptr<CElasticAudio, TDestroy>;
    static TPtr CreateElasticAudioUniquePtr(eElasticAudioType eType, bool bFollowWarpMarkerProvider, int iChannels,
                                            int iMaxFrames)
    {
        return TPtr(CreateElasticAudioObject(eType, bFollowWarpMarkerProvider, iChannels, iMaxFrames));
    }

    // Makes the pitch data (tEAPliantData) that types 6, 8 and 9 need. ullFileToRegion is 0, also for a region: the
    // engine reads the whole file, and the time map says where in it the region lies.
    static void* CreatePliantDataFromPitchChunk(CChunkData& chunk, unsigned long long ullFileToRegion, float fFs);
    static void DestroyPliantData(void*& pData);

    virtual ~CElasticAudio() = default;
    virtual eElasticAudioType Type() const = 0;

    // What it plays
    virtual void SetFileData(FileData* pFile) {} // a loop, for types with slices
    virtual FileData* GetFileData() { return nullptr; }
    virtual void SetEAPliantDataAndFileToRegionOffset(void* pData, unsigned long long ullOffset) {}
    virtual void SetEAPitchProvider(EAPitchProvider* pProvider) {}
    virtual void SetSamplerate(double dFs) = 0;
    virtual void SetAudioDataProvider(CAudioDataProvider* pProvider) = 0;
    virtual void SetWarpMarkerProvider(WarpMarkerProvider* pProvider) = 0;

    // Pitch in semitones, and tempo; types with a time map take the tempo from there. eResample and ePliantPitch_PV
    // aren't transposed.
    virtual void SetTransposeAndTempo(double dTranspose, float fTempo, eElasticPreRenderMode eMode) = 0;
    virtual void SetTransposeAndStretchfactor(double dTranspose, double dFactor, eElasticPreRenderMode eMode) = 0;
    virtual void SetReverseAudio(bool bReverse) {}

    virtual void reset() = 0;
    // The position counts frames of the output, and only ever grows from block to block; after a jump, reset first. It
    // may be rounded, up or down. For a new tempo while it plays, let the time map go on from the current position with
    // a new range that begins at no transient: nothing clicks. For types 1, 3 and 7, do so where a slice begins.
    virtual int renderStretchedLoop(double dPosition, unsigned uFrames, float** ppOutputs) = 0;
    // Plays the position of a note that an editor holds, as long as it is held
    virtual void renderPreview(CPliantManipulator* pNotes, float** ppOutputs, int iChannels, int iFrames) {}
    virtual bool setPreviewPlayback(bool bOn) { return false; }

    // The parameters, by number; throws std::out_of_range for an unknown one
    virtual int numProperties() const = 0;
    virtual int propertyNumPositions(int i) const = 0;
    virtual std::string propertyValue(int i) const = 0;
    virtual void propertySetValue(int i, char const* pText) = 0;
    virtual std::string propertyValueForPosition(int i, int iPosition) const = 0;
    virtual std::string propertyName(int i) const = 0;
    virtual std::string propertyUnit(int i) const = 0;
    virtual int propertyType(int i) const = 0; // 1 fader, 2 menu, 3 switch
    virtual void propertySetPosition(int i, int iPosition) = 0;
    virtual int propertyPosition(int i) const = 0;
    virtual int propertyDefaultPosition(int i) const = 0;
    // Into a buffer: false when the text had to be cut
    virtual bool propertyValueForCharBuffer(int i, char* pTo, unsigned long uSize) const = 0;
    virtual bool propertyValueForPositionForCharBuffer(int i, int iPosition, char* pTo, unsigned long uSize) const = 0;
    virtual bool propertyNameForCharBuffer(int i, char* pTo, unsigned long uSize) const = 0;
    virtual bool propertyUnitForCharBuffer(int i, char* pTo, unsigned long uSize) const = 0;
    virtual bool propertyValueAndUnitForCharBuffer(int i, char* pTo, unsigned long uSize) const = 0;

    // Further settings, by keys that engines define; the value is a platform object
    virtual void SetValueForKey(char const* pKey, void const* pValue) = 0;
    // The caller owns it; null or kKolxNull: there is none
    virtual void const* GetValueForKey(char const* pKey) const = 0;
};

// The value is a text under which the engine prints its time map, for developers; null ends that
inline constexpr char kKey_PliantDebugEnable[] = "PliantDebugEnable";

namespace ElasticAudioUtils {
bool PitchChunkNeedsConversion(CFileRef& file); // true: its pitch has to be analysed
}
}

#pragma GCC diagnostic pop
