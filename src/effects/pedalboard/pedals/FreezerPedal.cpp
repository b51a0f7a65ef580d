// Diduduz: holds the sound of the last moment for as long as it is frozen
#include "analysis/stretch/PhaseVocoderProcessor.h"
#include "dsp/blocks/SumBuffer.h"
#include "dsp/glide/Glide.h"
#include "effects/pedalboard/PedalStages.h"
#include <algorithm>

inline namespace vxdsp {

namespace {
enum EFreezerPedalParam : int { kFreeze = 2 };

// A phase vocoder with overlapping frames. While it is frozen it repeats the last frame, whose partials go on in phase.
// The sound is a frame late.
class CFreezerFX final : public CBasicFX
{
public:
    CFreezerFX(float fFs, long lChannels, long lMaxFrames)
        : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_Vocoder(unsigned(lChannels)),
          m_Sums(unsigned(lChannels), kFrame)
    {
        unsigned uSize = kFrame;
        m_Vocoder.SetFFTSizeAndSamplerate(uSize, double(fFs));
        m_Vocoder.SetWindowType(CEAPhaseVocoderProcessor::kHann);
        m_Vocoder.SetEnableWindowOutput(true);
        m_Vocoder.SetHopFraction(float(kHop) / float(kFrame));
        m_vHeard.resize(size_t(lChannels), std::vector<float>(kFrame));
        m_vMissed.resize(size_t(lChannels), std::vector<float>(kHop));
        m_vFrame = m_vHeard;
        for (auto& v : m_vFrame)
            m_vpFrame.push_back(v.data());
    }
    void SetFreeze(bool bFreeze) { m_bWanted = bFreeze; } // from the next frame on
    void Reset() override
    {
        for (auto* p : { &m_vHeard, &m_vMissed })
            for (auto& v : *p)
                std::fill(v.begin(), v.end(), 0.0f);
        m_lOldest = m_lHeard = 0;
        m_Sums.Clear();
        m_Vocoder.Clear();
    }
    long OnProcess(TProcessInfo* pInfo) override
    {
        const long lFrames = pInfo->m_lFrames;
        for (long lDone = 0, n; lDone < lFrames; lDone += n) {
            n = std::min(lFrames - lDone, kHop - m_lHeard);
            for (size_t c = 0; c < m_vHeard.size(); ++c) {
                float* const pTo = m_bFrozen ? m_vMissed[c].data() : m_vHeard[c].data() + m_lOldest;
                std::copy_n(pInfo->m_ppInputs[c] + lDone, n, pTo + m_lHeard);
                m_apOut[c] = pInfo->m_ppOutputs[c] + lDone;
            }
            m_Sums.Read(m_apOut, unsigned(m_vHeard.size()), unsigned(n));
            m_lHeard += n;
            if (m_lHeard == kHop)
                AddFrame();
        }
        return lFrames;
    }

private:
    static constexpr long kFrame = 16384, kHop = kFrame / 4;

    void AddFrame()
    {
        const bool bReleased = m_bFrozen && !m_bWanted;
        m_lHeard = 0;
        if (!m_bFrozen)
            m_lOldest = (m_lOldest + kHop) % kFrame;
        m_bFrozen = m_bWanted;
        if (bReleased)
            Rejoin();
        for (size_t c = 0; c < m_vHeard.size(); ++c)
            std::rotate_copy(m_vHeard[c].begin(), m_vHeard[c].begin() + m_lOldest, m_vHeard[c].end(),
                             m_vFrame[c].begin());
        m_Vocoder.PhaseAdjust(m_vpFrame.data(), m_bFrozen ? 0.0 : double(kHop), double(kHop), unsigned(m_vHeard.size()),
                              bReleased ? 1.0f : 0.0f);
        m_Sums.Sum(m_vpFrame.data(), unsigned(m_vHeard.size()), kFrame, 0);
    }

    // New input doesn't continue the held sound, so the end of the held sound fades into the input of the last hop
    void Rejoin()
    {
        const long lNewest = (m_lOldest + kFrame - kHop) % kFrame;
        for (size_t c = 0; c < m_vHeard.size(); ++c)
            TRamp{ 0.0f, 1.0f / float(kHop), 1.0f, kHop }.Mix(m_vHeard[c].data() + lNewest, m_vMissed[c].data(),
                                                              m_vHeard[c].data() + lNewest, kHop);
    }

    CEAPhaseVocoderProcessor m_Vocoder;
    CSumBuffer m_Sums;
    std::vector<std::vector<float>> m_vHeard, m_vFrame; // ring buffers, and the current frame in order
    std::vector<std::vector<float>> m_vMissed;          // the last hop's input while the sound is frozen
    std::vector<float*> m_vpFrame;
    float* m_apOut[2] = {};
    long m_lOldest = 0, m_lHeard = 0; // where the rings begin; frames since the last transform
    bool m_bWanted = false, m_bFrozen = false;
};
} // namespace

static constexpr TParamRow kParams[] = { { kFreeze, EParamKind::OnOff, "Freeze", "Freeze", "", 0, 0, 0, 0 } };

namespace {
class CStompBoxFreezer final : public CStompBoxBaseShell
{
public:
    explicit CStompBoxFreezer(bool bStandAlone) : CStompBoxBaseShell(eSBBaseTypeFreezer, bStandAlone) {}
    std::vector<int> GetMostImportantParameterIDs() override { return { kFreeze }; }
    bool SupportsEditorViewControllers() override { return false; }

    long SubclassSetup() override // it is always on
    {
        m_pFX = std::make_unique<CFreezerFX>(GetSampleRate(), NumOutputChannels(), GetMaxFrames());
        AddControllers(kParams);
        return 0;
    }
    void PedalChange(long, float fValue) override { m_pFX->SetFreeze(fValue != 0.0f); }
    void SubclassExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<CFreezerFX> m_pFX;
};
} // namespace
}

VXDSP_PEDAL_FOR_BOARDS(CStompBoxFreezer)
