#pragma once
#include "analysis/pitch/UnvDetector.h"
#include "dsp/glide/Glide.h"
#include "effects/vocoder/MurmurAnalysis.h"
#include "effects/vocoder/MurmurLfo.h"
#include "effects/vocoder/MurmurSynthesis.h"
#include "effects/vocoder/TrackOscillator.h"
#include "framework/BasicFX.h"
#include "platform/HandOver.h"

inline namespace vxdsp {

// A vocoder: gives a carrier the levels of a voice, band by band. The voice comes from the track or the side chain; the
// carrier, too, or from an oscillator that follows the voice, or from what the outputs already hold. The sound is the
// same in blocks of any length.
class CMurmur final : public CBasicFX
{
public:
    enum ECarrier : int { kTrack, kSideChain, kOscillator, kOutputs };
    enum EOut : int { kVocoder, kCarrier, kVoice, kNumOuts };
    enum EUnvoiced : int { kOff, kNoise, kNoiseAdded, kBlend };
    using TLevels = std::array<float, TMurmurBands::kMax>;

    struct TSettings
    {
        bool m_bVoiceFromSideChain = false;
        ECarrier m_eCarrier = kTrack;
        CMurmurSynthesis::TSettings m_Bands;         // Set replaces the centre
        bool m_bStereo = false;                      // left and right carriers stay apart
        float m_fShift = 0.0f;                       // of the formants: 1 is two and a half octaves up
        float m_fAttack = 20.0f, m_fRelease = 40.0f; // milliseconds
        bool m_bFreeze = false;
        EUnvoiced m_eUnvoiced = kOff;
        float m_fSensitivity = 40.0f, m_fUnvoicedLevel = 30.0f; // %
        float m_fLfoRate = 1.0f;                                // see CMurmurLfo
        long m_lLfoWave = 0;
        float m_fLfoToFormant = 0.0f, m_fVibrato = 0.0f;
        CTrackOscillator::TSettings m_Oscillator;
        EOut m_eOut = kVocoder;
        float m_fLevel = 0.0f; // dB
    };

    CMurmur(float fFs, long lInputs, long lKeys, long lOutputs, CBasicFXHost* pHost, long lMaxFrames);

    void Set(TSettings const& settings);
    void Reset() override;
    void JumpToLevel(); // only while nothing sounds
    long OnProcess(TProcessInfo* pInfo) override;

    // The voice's levels by band. Any thread. Given levels take effect with the next settings, if these freeze.
    TLevels GetLevels() const;
    void GiveLevels(TLevels const& levels);

private:
    struct TPair
    {
        float const *m_pLeft, *m_pRight;
    };
    TPair Source(TProcessInfo const& info, bool bSideChain) const;
    void BeginControlBlock();
    void Render(TPair voice, TPair carrier, float* const* ppOut, long lOffset, long lFrames);

    CProcData m_ControlBlock, m_Piece; // a whole one, and the part of it that is being rendered
    TSettings m_Settings;
    CMurmurAnalysis m_Analysis;
    std::array<CMurmurSynthesis, 2> m_aSynthesis; // left and right carrier
    CMurmurLfo m_Lfo;
    CTrackOscillator m_Oscillator;
    CUnvDetector m_Unvoiced;
    CSource m_Shift;
    std::array<CGlide, kNumOuts> m_aOut;
    bool m_bVocodes = true;               // false: only carrier or voice are heard
    long m_lDone = 0;                     // frames of the control block
    long m_lTime = 0;                     // where the next control block begins, since the reset
    float m_fShift = 0.0f;                // of this control block
    float const* m_pOscillator = nullptr; // this control block's; null: it begins with the next one
    // One control block long. m_Voice collects the voice of the whole block; the others hold the current piece.
    CAlignedBuffer<float> m_Voice, m_Levels, m_Buffers;
    std::array<float*, 6> m_apBuffers; // carriers, bright copies, sums

    std::array<TShared<float>, TMurmurBands::kMax> m_aShownLevels{};
    THandOver<TLevels> m_GivenLevels;
};
}
