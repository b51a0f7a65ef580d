#pragma once
#include "analysis/services/vocal/VocalEngine.h"

inline namespace vxdsp {

// The vocal processor as a node, for hosts that run its steps themselves. Operations with a number of frames work on
// the input buffers, in place: stages need the buffers of all channels, the others leave out channels without one. One
// thread at a time; an analysis takes seconds.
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
    // Also silences the stored buffers and the copied piece of the capture, and returns to the first gain on the tape
    void Reset() override;
    void ResetProcessors();
    void Process() override;
    void SetPlaying(bool bPlaying); // the song: Process only captures while that plays
    void SetMacro(int iMacro, float fValue);
    float* GetGraphData(int iGraph);

    // Both answer the EMode that is now set. SetMode(kAnalyze) analyses at once; kApply needs a capture or an analysis.
    int SetMode(int iMode);
    int AnalyzeOffline();

    // The capture
    int Record(long long llFrames); // appends the inputs; 0 clears the capture
    void SetRecordingBuffer(CFileRef& file);
    // Answers where the loudest piece of llFrames begins; 0 or too many frames become the whole capture
    long long OptimizeRecordingBufferRange(long long& llFrames, int);
    // Copies a piece of the capture, with short fades at both ends, and makes the copy the inputs
    void ReInitAnalyzeBufferFromRecordingBuffer(long long llFrom, long long llFrames);

    // See CZaziVedFX
    int SetMatchEQReferenceId(int iReference);
    void SetMatchEQReferenceFile(CFileRef& file);
    static char const* MatchEQReferenceName(int iReference);
    void SetMatchEQMode(int iMode);
    void SetMatchEQFadeExtremes();
    void SetInternalPD(int iNumber, float fValue);

    // All stages; while analysing they learn from the inputs what they need, while applying they use it
    void ProcessMainMasteringChain(long long llFrames);

    // Single stages
    void ProcessOriginal(long long llFrames);        // to the outputs
    void ProcessEQ(int iFilter, long long llFrames); // 0: the low cut, 1: the tilt
    void ProcessMatchEQ(long long llFrames);         // while analysing it learns the inputs first
    void ProcessMatchEQCorrectionAmount(float fRangeDb, long long llFrames); // the tilt, with fRangeDb instead of 18 dB
    float ProcessCompressor(int iCompressor, long long llFrames);            // 0 to 2; answers the gain reduction in dB

    // Levels. Channels: 0 the first, 1 the second, 2 both
    float AnalyzeLoudness(int iChannels, long long llFrames); // LUFS
    // While analysing it measures and keeps the gain, while applying it uses the gains kept, one after the other
    void AmplifyTo(float fLoudness, int iChannels, long long llFrames);
    void AmplifyBy(float fDb, int iChannels, long long llFrames);
    float Peak(long long llFrames);
    float NormalizePeak(float fDb, long long llFrames); // answers the gain in dB
    void StoreBuffers(long long llFrames);
    void RestoreBuffers(long long llFrames); // copies the stored samples back

private:
    template <class F> void ForInputs(int iChannels, F&& f);
    template <class F> void WithInputs(long long llFrames, F&& f); // does nothing if one is missing

    CZaziVedFX m_Engine;
    size_t m_uTape = 0; // where the next gain is written or read
    float *m_apInputs[2] = {}, *m_apOutputs[2] = {};
    std::vector<float> m_avStored[2];
    CZaziVedFX::TSound m_Analysed;
};
}
