#pragma once
#include "dsp/filters/BiquadChain.h"
#include "instruments/sampler/SamplerFilter.h"
#include "platform/ObjectHandOver.h"
#include <array>
#include <mutex>
#include <string>

inline namespace vxdsp {

// Plays a sampled bass note as if it had been plucked elsewhere on its string, and heard by another pickup. Models and
// pickups are files in the user's documents folder. For callers outside the library.
class CBrambleFilter final : public ContentControlledFilter
{
public:
    struct BassModel
    {
        bool m_bPlayingPos = true;
        // Lengths are all in the same unit, whichever it is
        float m_fStringLength = 84.2f, m_fRefPlayingPos = 14.0f, m_fMinPlayingPos = 2.0f, m_fMaxPlayingPos = 26.0f;
        float m_fCorrectQ = 6.0f, m_fCorrectGain = 6.0f, m_fApplyQ = 6.0f, m_fApplyGain = 6.0f;
        float m_fLSFreq = 330.0f, m_fLSQ = 0.21f, m_fLSGainPos = 6.0f, m_fLSGainNeg = 6.0f;
        float m_fHSFreq = 2500.0f, m_fHSQ = 0.36f, m_fHSGainPos = 9.0f, m_fHSGainNeg = 9.0f;
        float m_fGainD0 = 0.0f; // milliseconds in which the position's colour fades; 0: one block
        bool m_bPickupSim = true;
        float m_fRefPUPos = 0.0f, m_fSimPUPos = 0.0f;
        // Kept for the pickup's own corrections; nothing uses them
        float m_aPickup[10] = {};
    };
    struct EQParam
    {
        bool m_bEnabled;
        float m_fFrequency, m_fGain, m_fQ;
        long m_lType; // an EBiquadType
    };

    explicit CBrambleFilter(CProcData& procData);

    // The second byte says where the note was played: 16 + 29 * string + fret
    void SetNoteInfo(unsigned char, unsigned char uCode, unsigned char, unsigned char) override { m_uCode = uCode; }
    void SetUp(float fPosition, bool bFlag) override { SetupBrambleFilter(fPosition, bFlag); }
    void SetupBrambleFilter(float fPosition, bool); // 0 to 1 along the string; only the first call after a Reset counts
    void Reset() override;
    void Process(double dDryShare, long lFrames) override; // dDryShare: of the signal before the pickup
    bool SelectModel(char const* pName) override { return SelectBassModel(pName); }
    bool SelectBassModel(char const* pName);
    void SetBassModel(BassModel const& model) { m_Selected = model; }
    void NotifyModelChanged() override { LoadBassModels(); }
    void NotifyFilterParamChanged() override { ImportCsvFile(); }
    void LoadBassModels();
    long ImportCsvFile(); // answers how many places on the strings it describes

private:
    static constexpr int kStrings = 4, kFrets = 29, kPositionBands = 18, kPickupBands = 20, kFirstPickupBand = 8;
    struct TNamedModel
    {
        std::string m_sName;
        BassModel m_Model;
    };
    using TModels = std::vector<TNamedModel>;
    using TPickups = std::array<std::vector<EQParam>, kStrings * kFrets>; // all bands of a place, or none

    void SetBand(CBiquadChain& chain, int iBand, EQParam const& band);
    void TakeModels();

    CProcData& m_ProcData;
    CBiquadChain m_Position, m_Pickup;
    bool m_bSetUpPending = true;
    BassModel m_Active, m_Selected;
    TObjectHandOver<TModels> m_Models;
    TObjectHandOver<TPickups> m_Pickups;
    std::mutex m_Reload; // news from several programs may come at once
    unsigned char m_uCode = 60;
    float m_aGain[kPositionBands] = {}; // dB, as they are now
    float m_fDecay = 1.0f;
};
}
