#pragma once
#include "analysis/stretch/EAPropertyCtrl.h"
#include "analysis/stretch/LoopToWarpmarker.h"
#include "analysis/stretch/SFResampler.h"
#include "analysis/stretch/StretchInstruction.h"
#include "analysis/stretch/StretchStream.h"
#include "platform/Shared.h"

inline namespace vxdsp {

// Keys for settings; the first takes a number from 1 to 99, the others have no effect
inline constexpr char kKey_QuillonLoopNumberOfPreRenderedLoops[] = "QuillonLoopNumberOfPreRenderedLoops";
extern char const kKey_QuillonLoopURLforPreRenderFolder[];
extern char const kKey_QuillonLoopUsedFiles[];
extern char const kKey_QuillonLoopTempoTolerance[];

// The base of engines that play slices, from one transient to the next, each as it was recorded. They differ in how
// they fill a place that is longer than the slice. They follow the time map that they are given, or a loop file.
class CStretchFeeder : public CEAPropertyCtrl, private CSFResamplerClient
{
public:
    static float sfDecayMin, sfDecayMax; // seconds: the range of "Decay"; the longest means for ever

    CStretchFeeder(eElasticAudioType eType, bool bFollowWarpMarkerProvider, unsigned uChannels, unsigned uMaxFrames);

    void SetFileData(FileData* pFile) override;
    FileData* GetFileData() override { return m_Stream.File(); }
    void SetSamplerate(double dFs) override;
    void SetAudioDataProvider(CAudioDataProvider* pProvider) override;
    void SetWarpMarkerProvider(WarpMarkerProvider* pProvider) override { m_Resampler.SetWarpMarkerProvider(pProvider); }
    void SetTransposeAndTempo(double dTranspose, float fTempo, eElasticPreRenderMode eMode) override;
    void SetTransposeAndStretchfactor(double dTranspose, double dFactor, eElasticPreRenderMode eMode) override;
    void SetReverseAudio(bool bReverse) override { m_bReverseRequested = bReverse; }
    void reset() override;
    void SetValueForKey(char const* pKey, void const* pValue) override;
    void const* GetValueForKey(char const* pKey) const override;

protected:
    static constexpr int kDecay = 0; // in seconds; only engines that call NewDecayController have it
    void NewDecayController();
    void OnControlChange(long lIndex) override;

    // Fills the list for a slice; the rest of its length is silence
    virtual void MakeInstructions(TFeederSlot const& slot, float fDecay, CFeederInstructions& list) = 0;
    virtual void RenderByPhaseVocoder(int64_t iPosition, unsigned uFrames, float** ppTo) {}

    int Frames(double dSeconds) const { return int(m_dFs * dSeconds); }
    CAudioDataProvider* Source() const { return m_pSource; }
    eElasticPreRenderMode Mode() const { return m_eMode; }
    bool IsReversed() const { return m_bReversed; }

    static constexpr unsigned kPiece = 1024; // rendered at once
    const unsigned m_uChannels;
    CSFResampler m_Resampler;

private:
    int Render(double dPosition, bool bStarts, unsigned uFrames, float** ppOutputs) override;
    void getData(double dPosition, unsigned uFrames, float** ppTo) override;
    void MapChanged() override { m_iListEnd = m_iPosition; } // the list is made anew
    void SetTranspose(double dTranspose, eElasticPreRenderMode eMode, bool bSliceBegins = false);
    bool ForgetAhead();
    void MakeList(int64_t iPosition, unsigned uFrames);
    unsigned Play(TFeederInstruction const& piece, unsigned uFrames);
    void PlayFades(TFeederInstruction const& piece, unsigned uFrames);
    void ReadPlace(float** ppTo, int iPlace, bool bBackwards, unsigned uFrames);
    void ApplyDecay(TFeederInstruction const& piece, unsigned uFrames);

    const bool m_bFollowsProvider;
    CStretchStreamAudio m_Stream;
    CQuillonLoopToWarpmarker m_LoopMap;
    CAudioDataProvider* m_pSource = nullptr;
    double m_dFs = 44100.0, m_dTranspose = 0.0;
    eElasticPreRenderMode m_eMode = PreRenderOff;
    bool m_bReverseRequested = false, m_bReversed = false;
    TShared<float> m_fDecay{ 1.0f };

    CFeederInstructions m_List;
    size_t m_uPiece = 0;                      // in m_List
    int m_iDone = 0;                          // frames of that piece
    int64_t m_iPosition = -1, m_iListEnd = 0; // in the client's time; -1: none
    int64_t m_iListStart = 0;
    float m_fGain = 1.0f;
    std::vector<float*> m_vpOut, m_vpSecond;
    std::vector<CAlignedBuffer<float>> m_vSecond;
    CAlignedBuffer<float> m_FadeOut, m_FadeIn;
};
}
