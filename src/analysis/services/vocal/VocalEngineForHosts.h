#pragma once
#include "analysis/services/vocal/VocalEngine.h"

// The vocal processor as a node, for hosts that lead it themselves. Operations with a number of frames work on the
// input buffers, in place; a channel that has none is left out. One thread at a time; an analysis takes seconds.
class CZaziVed : public CGen
{
public:
    enum ERecord : int { kCleared, kWaiting, kEnough, kTooLittle, kFull };

    CZaziVed(CProcData& procData, int iChannels, int iMacros, int iPoints); // see CZaziVedFX
    ~CZaziVed() override;

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override;
    void SetOutput(long lChannel, float* pBuffer) override;
    void Reset() override;
    void Process() override;
    void SetPlaying(bool bPlaying); // the song: only then it captures
    void SetMacro(int iMacro, float fValue);
    float* GetGraphData(int iGraph);

    // Both answer the mode in force, an EMode. To analyse does so at once; what can't be applied changes nothing.
    int SetMode(int iMode);
    int AnalyzeOffline();

    // The capture
    int Record(long long llFrames); // appends the inputs; 0 clears it
    void SetRecordingBuffer(CFileRef& file);
    // Where the loudest piece of a length begins; 0 or too long becomes all of it
    long long OptimizeRecordingBufferRange(long long& llFrames, int);

    // See CZaziVedFX
    int SetMatchEQReferenceId(int iReference);
    void SetMatchEQReferenceFile(CFileRef& file);
    static char const* MatchEQReferenceName(int iReference);
    void SetMatchEQMode(int iMode);
    void SetMatchEQFadeExtremes();
    void SetInternalPD(int iNumber, float fValue);

    // Channels: 0 the first, 1 the second, 2 both
    void ProcessOriginal(long long llFrames);                 // to the outputs
    void ProcessEQ(int iFilter, long long llFrames);          // 0: the low cut, 1: the tilt
    float AnalyzeLoudness(int iChannels, long long llFrames); // LUFS
    void AmplifyBy(float fDb, int iChannels, long long llFrames);
    float Peak(long long llFrames);
    float NormalizePeak(float fDb, long long llFrames); // answers the gain in dB
    void StoreBuffers(long long llFrames);
    void RestoreBuffers(long long llFrames); // what was stored

private:
    template <class F> void ForInputs(int iChannels, F&& f);

    CZaziVedFX m_Engine;
    float *m_apInputs[2] = {}, *m_apOutputs[2] = {};
    std::vector<float> m_avStored[2];
};
