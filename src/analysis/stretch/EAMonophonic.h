#pragma once
#include "analysis/stretch/EATransposed.h"
#include "platform/Shared.h"

inline namespace vxdsp {

class EAPitchProvider;

// Stretches one voice, whose pitch is known: it plays the source at its own speed, and whenever it is a whole period
// away from the place that the time map gives, it repeats or skips one
class CEAMonophonic final : public CEATransposed
{
public:
    CEAMonophonic(eElasticAudioType eType, int iChannels, int iMaxFrames);
    void SetEAPliantDataAndFileToRegionOffset(void* pData, unsigned long long ullOffset) override;
    void SetEAPitchProvider(EAPitchProvider* pProvider) override { m_pPitch = pProvider; }

private:
    static constexpr unsigned kStep = 64;                 // frames between two checks of the place in the source
    enum EMode : int { kNormal, kTone, kToneAndVoicing }; // for developers: the last two play a tone at the known pitch

    int Render(double dPosition, bool bStarts, unsigned uFrames, float** ppOutputs) override;
    void OnControlChange(long lIndex) override;
    void getData(double dPosition, unsigned uFrames, float** ppTo) override;
    void EnterRange(tMarkerRange const& range, int64_t iPosition);
    unsigned StepLength(tMarkerRange const& range, int64_t iPosition, unsigned uFrames) const;
    void FollowPlace(tMarkerRange const& range, int64_t iPosition);
    void StartFade(int64_t iTo, unsigned uFrames);
    void Play(float** ppTo, unsigned uFrames);
    void PlayTone(tMarkerRange const& range, int64_t iPosition, float** ppTo, unsigned uFrames);
    unsigned TailLength(tMarkerRange const& range) const; // the last frames before a transient, which play unstretched

    EAPitchProvider const* m_pPitch = nullptr;
    TShared<int> m_iMode{ kNormal };
    std::vector<CAlignedBuffer<float>> m_vFade;
    std::vector<float*> m_vpFade, m_vpOut;

    // Positions in the source as if it had been played in one go
    int64_t m_iHead = 0, m_iOldHead = 0; // what is heard, and what fades out
    unsigned m_uFade = 0, m_uFadeLeft = 0;
    double m_dRounded = 0.0; // fractions that moves by whole frames have left out
    tMarkerRange m_Range;
    double m_dTonePhase = 0.0;
};
}
