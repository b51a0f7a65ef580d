#pragma once
#include "analysis/stretch/AudioDataProvider.h"
#include "analysis/stretch/PreRenders.h"
#include "platform/SampleFormats.h"
#include "platform/Snapshot.h"
#include "platform/TaskQueue.h"
#include <algorithm>
#include <atomic>
#include <cmath>
#include <shared_mutex>

inline namespace vxdsp {

class CAudioFileIO;
class CFileRef;
class CMappedFile;
struct AudioFileInfo;

// How a loop file is to be loaded
struct FileDataUserInfo
{
    float fBeats = 0.0f;       // twice the number of beats; 0: as the file says
    bool bLoadAlways = false;  // also files that are no loops
    int nReadMode = 0;         // 0 at once, 1 in the background
    int nStorage = 0;          // 0 floats in memory, 1 16-bit samples in memory, 2 played from the file if possible:
                               // not if others may write it, because the process crashes when it gets shorter
    int nRootKey = 0;          // 0: as the file says
    int nTargetKey = -1;       // the key it will play in, for nReadMode 1; -1: by the transposition
    float fTranspose = 0.0f;   // semitones
    float fTargetTempo = 0.0f; // at which it will play; 0: not known. If that makes the loop longer, a copy is made.
    std::vector<long> Transients{}; // none: the file's
    void* pContext = nullptr;
    // Called on the worker's thread after loading in the background, even if it failed; not if nothing had to be loaded
    void (*pfnDone)(void*) = nullptr;
};

// A loop: its sound, tempo, key and transients, and stretched copies of it. Always owned by a std::shared_ptr. Set up
// and changed by one owner, read by any thread.
class FileData : public CAudioDataProvider, public std::enable_shared_from_this<FileData>
{
public:
    FileData();
    ~FileData() override;
    FileData(const FileData&) = delete;
    FileData& operator=(const FileData&) = delete;

    // Once there is sound, it stays until Init, whatever the file. 0 when done or begun, also when nothing had to be
    // loaded; -50 for a file without sound, -108 without memory
    short ReadFromFile(CFileRef const& file, FileDataUserInfo const* pRequest);
    void Init(); // empties it, but the transients stay

    unsigned numFrames() const override { return unsigned(std::max(m_nFrames, 0)); }
    double samplerate() const override { return double(m_nSampleRate); }
    unsigned numChannels() const override { return unsigned(std::max(m_nChannels, 0)); }
    using CAudioDataProvider::read;
    bool read(float** ppTo, unsigned uChannels, unsigned uStart, unsigned uFrames, bool bReverse, bool b,
              unsigned* puTransient) override;
    virtual bool IsAudioInRAM() const; // it can be read
    virtual bool IntegrityCheck();     // also: transients in order, 44.1 kHz or more
    bool SimpleIntegrityCheck() const;
    bool IsEmpty() const;
    void PrefetchMemoryMappedAudio(long lStart, long lFrames) const;

    // Sorts the transients, adds 0 and the end, and removes those within 30 ms of another
    virtual void SetTransientVector(std::vector<long>& vTransients);
    std::vector<long> const& Transients() const { return m_vTransients; } // only for the owner's thread
    long TransientPosForIndex(unsigned uIndex, bool bReverse) const;
    long IndexForTransientPos(long lPosition, bool bReverse) const;
    // Calls f with the transients; these don't change meanwhile, even if the owner sets others
    template <class F> void ReadTransients(F&& f) const
    {
        m_ReadTransients.Read([&](std::vector<long> const* p) {
            if (p)
                f(*p);
        });
    }
    static long TransientPosForIndex(std::vector<long> const& v, unsigned uIndex, bool bReverse);
    static long IndexForTransientPos(std::vector<long> const& v, long lPosition, bool bReverse);

    double FileTempo() const { return m_dFileTempo; } // beats per minute; 0: not known
    void SetFileTempo(double dTempo);                 // of its clips as well
    double BeatsToTempo(double dBeats) const;
    double TempoToBeats(double dTempo) const;
    double StretchFactorForTempo(double dTempo) const; // above 1: longer
    double StretchFactorForTempoAndTranspose(double dTempo, double dTranspose) const;
    int RootKey() const { return m_nRootKey; }

    bool AddChild(FileData* pChild);
    bool RemoveChild(FileData* pChild);
    bool TestForChild(FileData* pChild) const; // true: it is a clip of this file

    // Makes a copy stretched by dFactor, unless there is one whose factor lies from dFrom to dFrom + dWidth. Not on the
    // audio thread.
    void PreRender(double dFactor, double dFrom, double dWidth, eElasticPreRenderMode eMode, void* pContext = nullptr,
                   void (*pfnDone)(void*) = nullptr);
    void PreRenderWithTempoAndTranspose(double dTempo, double dTranspose, eElasticPreRenderMode eMode);
    void PreRenderWithStretchFactorAndTranspose(double dFactor, double dTranspose, eElasticPreRenderMode eMode);
    void JettisonUnusedPrerenderings();
    CPreRenderCache& PreRenders() { return m_PreRenders; }

protected:
    void CopyDescription(FileData const& other);
    void DropCopies(); // also those that are being made: waits until that has stopped
    void FinishWork(); // waits for the background; every destructor calls it first

    int m_nFrames = 0;

private:
    // The sound in one of its forms
    struct TSound
    {
        std::vector<float> m_vInterleaved;
        std::vector<std::vector<int16_t>> m_vChannels;
        std::shared_ptr<const CMappedFile> m_pFile;
        unsigned char const* m_pSamples = nullptr; // in the file
        TConvertToFloat m_pConvert = nullptr;
        int m_nBytesPerFrame = 0;
        bool m_bFloats = false;
    };
    void PutTransients(std::vector<long> v);
    double Seconds() const { return std::max(double(numFrames()), 1.0) / std::max(samplerate(), 1.0); }
    void TakeTransients(CFileRef const& file, AudioFileInfo const& info, FileDataUserInfo const& request);
    short Load(CFileRef const& file, int nStorage);
    static bool MapFile(CFileRef const& file, AudioFileInfo const& info, TSound& sound);
    void SetSound(std::unique_ptr<TSound> pSound);
    void RunAside(eElasticPreRenderMode eMode, std::function<void()> work);
    void MakeCopy(double dFactor, std::vector<long> const& vTransients);

    int m_nSampleRate = 0, m_nChannels = 0, m_nRootKey = 0;
    bool m_bNoStretch = false;
    double m_dFileTempo = 0.0;
    std::vector<long> m_vTransients;
    TSnapshot<std::vector<long>> m_ReadTransients; // a copy for engines

    mutable std::shared_mutex m_ReadMutex; // locked exclusively only to replace the sound
    std::unique_ptr<TSound> m_pSound;

    CPreRenderCache m_PreRenders;
    std::atomic<bool> m_bCancelled{ false };
    TaskGroup m_Work;
    std::vector<FileData*> m_vChildren;
};

// A part of a file
class FileDataClip final : public FileData
{
public:
    ~FileDataClip() override;
    bool SetParent(FileData* pParent);     // a std::shared_ptr has to own it
    bool SetBias(int nLength, int nStart); // in frames of the parent
    FileData* Parent() const { return m_pParent.get(); }

    using CAudioDataProvider::read;
    bool read(float** ppTo, unsigned uChannels, unsigned uStart, unsigned uFrames, bool bReverse, bool b,
              unsigned* puTransient) override;
    bool IsAudioInRAM() const override { return m_pParent && m_pParent->IsAudioInRAM(); }
    bool IntegrityCheck() override { return m_pParent != nullptr; }
    void SetTransientVector(std::vector<long>& vTransients) override;

private:
    std::shared_ptr<FileData> m_pParent;
    int m_nClipLength = 0, m_nClipStart = 0;
};
}
