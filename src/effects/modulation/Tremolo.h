#pragma once
#include "dsp/glide/Glide.h"
#include "dsp/oscillators/modulation/TempoSync.h"
#include "effects/modulation/ChannelLanes.h"
#include "effects/modulation/SurroundPhase.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// Lowers the level for a part of every cycle, at a phase of its own for each of up to 16 channels. Two channels half a
// cycle apart take turns, however long that part is, which moves a sound from side to side.
class CTremolo final : public CBasicFXPlus
{
public:
    struct TSettings
    {
        float m_fDepth = 0.0f;                          // %
        float m_fRate = 0.0f;                           // Hz, to 20; below 0 the number of a note value, see CLfoSync
        float m_fSymmetry = 50.0f, m_fSmoothing = 0.0f; // %: the loud part of a cycle, and how much of each part fades
        float m_fStereoPhase = 0.0f, m_fOffset = 0.0f;  // degrees, -180 to 360; m_fOffset: against the song's beat
        long m_lPhaseMode = 0, m_lRandomSeed = 0;       // see CSurroundPhase; another mode keeps the last one
    };
    // A channel's phase against the others, and the part of the cycle in which it is loud; both in cycles
    struct TPart
    {
        float m_fOffset, m_fLoud;
    };
    static TPart PartOfChannel(const TSettings& settings, CSurroundPhase& phase, long lChannel, long lChannels);

    // Angles in degrees, one for every output; they may be null for up to two. Throws std::invalid_argument for layouts
    // that it can't serve.
    CTremolo(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames, float const* pfAzimuths,
             float const* pfElevations);

    long Coefficients(const TSettings& settings); // kOutOfRange: something had to be clamped
    long RegionGate() const { return 1000; }      // frames
    void Reset() override;
    // To be called after a reset. A tremolo in time with the song then begins at the level that it would have there in
    // a long run.
    void StartWithSong() { m_bSettles = true; }
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kPiece = 256; // frames that are processed at once
    struct TGroup                       // of four channels
    {
        TFloat4 m_vOffset = {}, m_vLoudPart = {}; // of the cycle
        TFloat4 m_vRise = {}, m_vFall = {};       // smoothing weights while the reduction rises and falls
        TFloat4 m_vGate = {}, m_vReduction = {};
    };
    void Core(float* pIn, float* pOut, long, long lChannel) override // notes the channel's buffers
    {
        m_Channels.SetInput(lChannel, pIn);
        m_Channels.SetOutput(lChannel, pOut);
    }
    void SetRate();
    void SetEdges(float fRate);
    void Settle(double dStep);

    CChannelLanes m_Channels;
    CSurroundPhase m_SurroundPhase;
    CLfoSync m_Sync;
    std::vector<TGroup> m_vGroups;
    double m_dPhase = 0.0; // cycles
    float m_fSoftening;    // weight of a low pass at 250 Hz, so that no edge clicks
    float m_fRate = 0.0f, m_fDepth = 0.0f, m_fSmoothing = 0.0f, m_fStart = 0.0f;
    CGlide m_DepthGlide;
    bool m_bSynced = false, m_bStarts = true, m_bSettles = false;
};
}
