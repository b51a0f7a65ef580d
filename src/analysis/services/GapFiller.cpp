/*
 * Fills missing blocks channel by channel, by linear prediction or with a marker, and smooths the
 * return of the sound. Process takes a channel's blocks in order: good blocks teach its predictor,
 * which continues them in a gap, and the first good block after a gap fades in. Each channel has
 * its own predictor and gap flag, while the mode is shared.
 */
#include "analysis/services/GapFiller.h"
#include "platform/VectorDSP.h"
#include <cmath>
#include <exception>
#include <vector>

inline namespace vxdsp {

namespace {
class VXDSPGapFiller final : public VXDSPGapFillerService
{
public:
    VXDSPGapFiller(unsigned long uMaxFrames, unsigned long uChannels) : m_vPredicted(uMaxFrames), m_vLearnt(uMaxFrames)
    {
        for (unsigned long c = 0; c < uChannels; ++c)
            m_vChannels.push_back({ CLinearPrediction(uMaxFrames, kOrder), false });
    }

    bool SetMode(eFillMode eMode) override
    {
        if (eMode > kFillModeMarker)
            return false;
        m_eMode = eMode;
        return true;
    }
    eFillMode Mode() override { return m_eMode; }
    void Reset() override {}
    void Process(float* pBlock, unsigned long uFrames, unsigned long uChannel, bool bGap) override;

private:
    static constexpr int kOrder = 5;
    struct TChannel
    {
        CLinearPrediction m_Predictor;
        bool m_bGap; // the last block was missing
    };

    eFillMode m_eMode = kFillModePredict;
    std::vector<TChannel> m_vChannels;
    std::vector<float> m_vPredicted, m_vLearnt;
};
} // namespace

void VXDSPGapFiller::Process(float* pBlock, unsigned long uFrames, unsigned long uChannel, bool bGap)
{
    if (uFrames == 0 || uFrames > m_vPredicted.size() || uChannel >= m_vChannels.size())
        return;
    auto& [predictor, bAfterGap] = m_vChannels[uChannel];
    // Only the first good block after a gap fades in, so the old flag is read before it is
    // overwritten.
    const bool bFadesIn = bAfterGap && !bGap;
    bAfterGap = bGap;
    // The marker has four humps: with 800 frames, i = 100 gives sin(pi / 2) and so the peak of
    // 0.5.
    if (bGap) {
        if (m_eMode == kFillModePredict)
            predictor.Predict(pBlock, uFrames);
        else if (m_eMode == kFillModeMarker)
            for (unsigned long i = 0; i < uFrames; ++i)
                pBlock[i] = 0.5f * std::abs(std::sin(4.0f * float(M_PI) * float(i) / float(uFrames)));
        return;
    }
    // The predictor learns the sound as it came: the fade below changes pBlock and mixes predicted
    // samples into it.
    Vec::Copy(pBlock, m_vLearnt.data(), uFrames);
    if (bFadesIn && uFrames > 1) {
        if (m_eMode == kFillModePredict)
            predictor.Predict(m_vPredicted.data(), uFrames);
        else
            Vec::Clear(m_vPredicted.data(), uFrames);
        // The weight runs from 0 to 1: of 5 frames, the third gets 2 / 4, half of each. A single
        // frame would divide by 0.
        for (unsigned long i = 0; i < uFrames; ++i)
            pBlock[i] = m_vPredicted[i] + float(i) / float(uFrames - 1) * (pBlock[i] - m_vPredicted[i]);
    }
    predictor.Learn(m_vLearnt.data(), uFrames, kOrder); // the next gap may follow at once
}

VXDSPGapFillerService* VXDSPGapFillerService::Create(unsigned long uMaxFrames, unsigned long uChannels)
{
    try {
        return new VXDSPGapFiller(uMaxFrames, uChannels);
    } catch (std::exception const&) {
        return nullptr;
    }
}

void VXDSPGapFillerService::Destroy(VXDSPGapFillerService* pService) { delete pService; }
VXDSPGapFillerService::~VXDSPGapFillerService() = default;
}
