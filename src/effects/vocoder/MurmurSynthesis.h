#pragma once
#include "dsp/filters/TwoPole.h"
#include "effects/vocoder/MurmurBands.h"
#include "platform/Lanes.h"
#include <array>
#include <vector>

inline namespace vxdsp {

// Gives a carrier the levels of a voice, band by band: a resonance, the level, a second resonance that smooths it, and
// a place in the stereo image. Whatever changes does so within some milliseconds.
class CMurmurSynthesis
{
public:
    struct TSettings
    {
        long m_lBands = 10;
        float m_fLow = 80.0f, m_fHigh = 8000.0f; // Hz
        float m_fStretch = 1.0f;                 // of the range: below 1 in octaves, above 1 a factor for both ends
        float m_fResonance = 1.0f;
        float m_fSpread = 1.0f, m_fCentre = 0.5f; // 0 left, 1 right; bands turn back at the edges
        bool m_bTwoStages = true;
        bool m_bLowPass = false, m_bHighPass = false; // makes a low pass of the lowest band, a high pass of the highest
        bool m_bDistorts = false;
        bool operator==(TSettings const&) const = default;
    };

    CMurmurSynthesis(float fFs, long lControlBlock);

    void Set(TSettings const& settings);
    void Reset();

    // To be called before every control block. fShift: how far up the bands are at its end, 1 for three decades.
    void Aim(float fShift);
    // Adds the sound to pLeft and pRight. pLevels: as CMurmurAnalysis writes them.
    void Process(float const* pCarrier, float const* pLevels, long lFrames, float* pLeft, float* pRight);

private:
    // The values of a band. While they change, all of them go in straight lines through the control block.
    enum EValue {
        kCoeff1, kDamping1, kHigh1, kBand1, kLow1,      // a state-variable filter before the level
        kCoeff2, kDamping2, kHigh2, kBand2, kLow2,      // and one behind it
        kIn,                                            // input gain of both, lower for strong resonances
        kLeft, kRight, kSecond, kShape,                 // gains, and the shares of the second filter and the distortion
        kNumValues
    };
    using TValues = std::array<TFloat8, kNumValues>;
    struct TGroup
    {
        TValues m_Target{};        // from the settings; coefficients as half the angle of a frame
        TValues m_Reached{};       // on the way to m_Target
        TValues m_Now{}, m_Step{}; // frame by frame
        TValues m_End{};           // at the control block's end
        TFloat8 m_aBand[2]{}, m_aLow[2]{};
        void Clear() { m_aBand[0] = m_aBand[1] = m_aLow[0] = m_aLow[1] = TFloat8{}; }
    };
    template <bool kMoves, bool kShapes> void Render(TGroup& group, float const* pLevels, long lFrames);
    void PlaceBands(long lBands);
    void AimGroup(TGroup& group, float fPart, float fRatio);

    const float m_fFs;
    const long m_lControlBlock;
    TSettings m_Settings;
    std::array<TGroup, TMurmurBands::kGroups> m_aGroups;
    long m_lGroups = 0, m_lGlideLeft = 0; // groups that are heard; control blocks until m_Target
    float m_fShift = 0.0f;
    bool m_bSet = false, m_bJumps = true, m_bMoves = false, m_bShapes = false;
    std::array<CTwoPole, 2> m_aLowPass; // removes what is above 10 kHz from the carrier
    std::vector<float> m_vCarrier;
    std::vector<TFloat8> m_vLeft, m_vRight; // sums over the groups
};
}
