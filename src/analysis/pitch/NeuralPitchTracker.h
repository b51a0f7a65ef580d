#pragma once
#include "analysis/pitch/FrameTransform.h"
#include "analysis/pitch/PitchHMM.h"
#include "dsp/blocks/SimpleBufferFiller.h"
#include "dsp/models/PitchModel.h"
#include "framework/ProcData.h"
#include "platform/Shared.h"
#include "platform/Worker.h"
#include <memory>
#include <vector>

inline namespace vxdsp {

// The pitch of a voice or an instrument, by a pitch model. Frequencies below 0 are guesses for frames without a pitch.
class INeuralPitchTracker
{
public:
    // How the pitch that the model finds is refined
    enum RefinementType : int { kRefineNot, kRefineAKF, kRefineHarmonics };

    virtual ~INeuralPitchTracker() = default;
    // True: no pitch just now. Before the first result it answers false, and the frequency is 0.
    virtual bool Analysis(float const* pSamples, unsigned uCount) = 0;
    virtual float GetLastNormalizedFrequency() const = 0; // cycles per sample; below 0: a guess
    virtual float GetLastFrequency() const = 0;           // Hz; below 0: a guess
    virtual float GetLastPeak() const = 0;                // confidence
    virtual float GetLastEnergy() const = 0;
    virtual void SetOfflineProcessing(bool bOffline) = 0;
    virtual void Reset() = 0; // forgets what was heard before

    static std::unique_ptr<INeuralPitchTracker> Create(CProcData& procData, int iChannels, RefinementType eType);
};

// In short live blocks the model runs on a thread of its own: a frame that it has no time for is left out
class CNeuralPitchTracker final : public INeuralPitchTracker
{
public:
    CNeuralPitchTracker(CProcData& procData, int iChannels, RefinementType eType);
    ~CNeuralPitchTracker() override;

    bool Analysis(float const* pSamples, unsigned uCount) override;
    float GetLastNormalizedFrequency() const override { return m_fHz / m_fFs; }
    float GetLastFrequency() const override { return m_fHz; }
    float GetLastPeak() const override { return m_fPeak; }
    float GetLastEnergy() const override { return m_fEnergy; }
    void SetOfflineProcessing(bool bOffline) override { m_bOffline = bOffline; }
    void Reset() override;

private:
    static constexpr long kModelFrames = 1024;
    static constexpr float kModelFs = 16000.0f;

    void Evaluate();
    float HzAround(long lBin) const;
    float RefineAKF(float fHz, bool& bSure);
    float RefineHarmonics(float fHz, bool& bSure);

    CProcData& m_ProcData;
    const float m_fFs;
    const RefinementType m_eType;
    const long m_lFrames; // length of the model's frame at the host's rate
    const long m_lHop;
    long m_lCollected = 0, m_lMargin = 0, m_lHostMargin = 0; // margins: samples that the converter needs around a frame
    std::vector<float> m_vWindow;                            // the newest sound

    // Owned by whoever evaluates: the caller, or the worker while it isn't idle
    CSimpleBufferFiller m_Filler;
    CWavekitSRC m_Converter;
    WrappedNeuralPitchTrackerRT m_Model;
    PitchTrackerRTForwardPath m_Path;
    CFrameTransform m_Transform;
    std::vector<float> m_vModelSound, m_vActivations, m_vFrame, m_vHann;

    TShared<float> m_fHz{ 0.0f }, m_fPeak{ 0.0f }, m_fEnergy{ 0.0f };
    TShared<bool> m_bOffline{ false }, m_bFresh{ false };
    CWorker m_Worker;
};
}
