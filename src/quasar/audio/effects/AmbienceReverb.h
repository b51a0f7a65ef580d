#pragma once
#include "dsp/blocks/delay/FadingDelay.h"
#include "dsp/glide/SoftGlide.h"
#include "quasar/audio/effects/KAEffect.h"
#include "quasar/audio/effects/ambience/ClickFreePlanner.h"
#include "quasar/audio/effects/ambience/Shelf.h"

namespace QuasarAudioLib2 {

// A room made by a network of delay lines. Behind the network: a gate that follows the input, the predelay, two shelves
class AmbienceReverb final : public KAEffect
{
public:
    struct TSettings
    {
        AmbienceSettings m_Room;
        float m_fPredelay = 0.0f; // seconds, up to 0.5
        float m_fWidth = 1.0f;    // 0: mono
        float m_fGate = 0.0f;     // how strongly the wet level follows the input's; 0: no gate
        float m_fGateAttack = 10.0f, m_fGateRelease = 10.0f;   // ms
        float m_fLowCorner = 100.0f, m_fHighCorner = 10000.0f; // of the shelves, Hz
        float m_fLowGain = 0.0f, m_fHighGain = 0.0f;           // dB
        float m_fMix = 0.5f;
    };

    void reset(float fSampleRate) override; // allocates the first time and for a new sample rate
    void process(float* pLeft, float* pRight, int iFrames, const SProcessParams& params, float fTempo,
                 double dSongPosition) override;
    void process(const TSettings& settings, int iFrames, float* pLeft, float* pRight);
    void rest() override;

private:
    // A shelf whose changes glide
    class GlidingShelf
    {
    public:
        enum EKind { kLow, kHigh };
        explicit GlidingShelf(EKind eKind) : m_eKind(eKind) {}
        void Set(float fCorner, float fGainDb, float fSampleRate, bool bAtOnce);
        void Reset() { m_fLeft = m_fRight = 0.0f; }
        void Process(float* pLeft, float* pRight, int iFrames);

    private:
        void Step();

        const EKind m_eKind;
        float m_fCorner = -1.0f, m_fGainDb = 0.0f; // the target while it glides
        Shelf<float> m_Now{};
        int m_aiValues[3], m_aiSteps[3]; // coefficients as bits of positive floats: equal steps are nearly equal ratios
        int m_iFrames = 0;               // until the glide ends
        float m_fLeft = 0.0f, m_fRight = 0.0f;
    };

    void Gate(const TSettings& settings, int iFrames, const float* pLeft, const float* pRight);

    struct Network
    {
        explicit Network(float fSampleRate);
        Worker m_Worker;
        ClickFreePlanner m_Planner;
        CFadingDelay m_PredelayLeft, m_PredelayRight;
    };
    std::unique_ptr<Network> m_pNetwork;
    bool m_bFresh = true;             // the first block takes its settings at once
    int m_iSilent = 0;                // frames without a sound going in or coming out
    TFloat4 m_vPeak{}, m_vEnvelope{}; // of the gate; left and right
    GlidingShelf m_LowShelf{ GlidingShelf::kLow }, m_HighShelf{ GlidingShelf::kHigh };
    CSoftGlide m_Dry, m_Direct, m_Cross, m_Gate;
    alignas(32) float m_aWet[2][kQuasarBlock];
};

} // namespace QuasarAudioLib2
