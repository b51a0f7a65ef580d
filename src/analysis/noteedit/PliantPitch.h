#pragma once
#include "analysis/stretch/EAPropertyCtrl.h"
#include "analysis/stretch/MappedSource.h"
#include "analysis/stretch/WarpMarkerProviders.h"
#include "dsp/blocks/SumBuffer.h"
#include "platform/Shared.h"

inline namespace vxdsp {

class CAudioDataProvider;

// Plays a recording of one voice with the edits of its notes: it cuts out a grain for each period and puts them
// together again at the notes' new pitches, levels and formants. Pitch and tempo are independent; formants only follow
// the notes' edits, as far as "Formant Track" says, and no transposition.
class CEAPliantPitch final : public CEAPropertyCtrl
{
public:
    CEAPliantPitch(eElasticAudioType eType, unsigned uChannels, unsigned uMaxFrames);

    void SetEAPliantDataAndFileToRegionOffset(void* pData, unsigned long long ullOffset) override;
    void SetEAPitchProvider(EAPitchProvider* pProvider) override; // in place of pliant data
    void SetSamplerate(double dFs) override { m_dFs = dFs; }
    void SetAudioDataProvider(CAudioDataProvider* pProvider) override;
    void SetWarpMarkerProvider(WarpMarkerProvider* pProvider) override;
    void SetTransposeAndTempo(double dTranspose, float fTempo, eElasticPreRenderMode eMode) override;
    void SetTransposeAndStretchfactor(double dTranspose, double dFactor, eElasticPreRenderMode eMode) override;
    void reset() override;
    void renderPreview(CPliantManipulator* pNotes, float** ppOutputs, int iChannels, int iFrames) override;
    bool setPreviewPlayback(bool) override { return true; }

private:
    enum EControl : int { kFormantTrack, kFormantShift, kFormants };
    static constexpr unsigned kPiece = 1024; // rendered at once

    struct TGrain
    {
        double m_dMark, m_dRise, m_dFall; // of the source: the period's mark, and how far its neighbours are
        bool m_bVoiced;
    };
    struct TPlaced : TGrain
    {
        tMarkerRange m_Range; // void: no grain yet, or none since the last rest
        int64_t m_iAhead;     // how far the cut recording is ahead of the source
        bool m_bJumped;       // the first grain behind a jump
    };
    struct TSound
    {
        double m_dPitch, m_dFormant; // ratios
        float m_fLevel;
    };
    // One of two voices: the song, and a note that an editor holds, which plays beside it
    struct TVoice
    {
        explicit TVoice(unsigned uChannels);
        CMappedSource m_Source{ CMappedSource::kAtJumpsAndRests };
        CSumBuffer m_Sums;
        std::vector<double> m_vMarks; // marks up to the voice's place, from the pitch provider
        unsigned m_uNextPart = 1;     // the next part of the source, and its first mark
        double m_dNextPart = 0.0;
        int64_t m_iPlayed = 0;
        double m_dNext = 0.0;  // where the next grain's mark is to sound
        float m_fShift = 0.0f; // formant shift, on its way to the one that is set
    };
    int Render(double dPosition, bool bStarts, unsigned uFrames, float** ppOutputs) override;
    void OnControlChange(long lIndex) override;
    void ForgetMarks();
    double PartLength() const;
    double FirstMark(unsigned uPart) const;
    void FollowPitch(TVoice& voice, double dSource) const;
    std::vector<double> const& Marks(TVoice const& voice) const { return m_pPitch ? voice.m_vMarks : *m_pMarks; }
    void Begin(tMarkerRange const& range);
    void PlaceGrain();
    TGrain GrainBehindJump(double dSource);
    double InStep(tMarkerRange const& range, double dTime);
    double BackInStep(tMarkerRange const& range, TGrain const& grain, double dDistance) const;
    double SourceAt(tMarkerRange const& range, double dTime);
    TGrain GrainAt(TVoice& voice, double dSource) const;
    TSound SoundAt(tMarkerRange const& range, double dSource);
    double FormantOf(TVoice& voice, float fOffset, float fFormant) const; // as a ratio, for the next grain
    void PutGrain(TVoice& voice, TGrain const& grain, TSound const& sound);
    void Read(TVoice& voice, float** ppOutputs, unsigned uFrames) const;
    double RateRatio() const;                       // source frames for each one of the output
    double Longest() const { return 0.05 * m_dFs; } // from a grain's mark to its ends, in the output

    const unsigned m_uChannels;
    TVoice m_Song, m_Held;
    CRealTimeWarpMarkerProvider m_RealTime;
    EAPitchProvider const* m_pPitch = nullptr;
    std::vector<double> const* m_pMarks = nullptr; // period marks of an analysis; null with a provider
    std::vector<CAlignedBuffer<float>> m_vGrain, m_vPlayed;
    std::vector<float*> m_vpGrain, m_vpPlayed, m_vpOut;

    double m_dFs = 44100.0, m_dTranspose = 1.0;
    TShared<float> m_fFormantTrack{ 0.0f }, m_fFormantShift{ 0.0f };
    TShared<bool> m_bKeepUnvoiced{ false };

    TPlaced m_Last{};
    long long m_llPreview = -1; // position of the held note
};
}
