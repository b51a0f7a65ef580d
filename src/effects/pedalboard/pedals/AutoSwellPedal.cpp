// Every note swells in, as from a bow. The sound waits 50 ms, so that the last note is gone before the next one begins.
#include "dsp/Units.h"
#include "dsp/blocks/delay/SimpleDelay.h"
#include "effects/pedalboard/StompBoxBaseShell.h"
#include <array>
#include <cmath>

inline namespace vxdsp {

namespace {
// The numbers skip 4, which has no row in kParams.
enum EAutoSwellParam : int { kThreshold = 2, kAttack, kOutLevel = 5 };
} // namespace

static constexpr TParamRow kParams[] = {
    // index      kind                name         short        unit  min   max    positions preset format
    { kThreshold, EParamKind::Linear, "Threshold", "Threshold", "dB", -100, 0,     100,      -40 },
    { kAttack,    EParamKind::Poly,   "Attack",    "Attack",    "ms", 0,    10000, 100,      0.1f,  "#3.2f", { .digits = 2, .exponent = 4, .linearShare = 0.00125f } },
    { kOutLevel,  EParamKind::Linear, "Out Level", "Out Lv",    "dB", -12,  12,    100,      0 },
};

namespace {
// Works on the first input and copies the result to every output. The gain follows the input as it
// arrives but is applied to the delayed sound, so it can close before the new note comes out of
// the delay.
class CStompBoxAutoSwell final : public CStompBoxBaseShell
{
public:
    explicit CStompBoxAutoSwell(bool bStandAlone) : CStompBoxBaseShell(eSBBaseTypeAutoSwell, bStandAlone) {}

    long SubclassSetup() override
    {
        const float fFs = GetSampleRate();
        // At 48 kHz this is 2400 frames. It belongs together with m_fDuck below: the gain needs
        // the same 50 ms to fall to 0.1.
        m_lDelay = long(0.05f * fFs);
        m_pData = std::make_unique<CProcData>(GetMaxFrames(), fFs, 1L);
        m_pDelay = std::make_unique<CSimpleDelay>(*m_pData, m_lDelay, 1);
        m_pDelay->SetDelayTime(m_lDelay);
        m_pDelay->SetDry(0.0f);
        m_pDelay->SetWet(1.0f);
        m_Sound.Allocate(size_t(GetMaxFrames()));
        // At 48 kHz the exponent is -2300 / (48000 * 50), about -0.00096 per frame. After 2400
        // frames exp(-2.3), or a tenth of the way, is left.
        m_fDuck = Weight(50.0f);
        m_fRelease = Weight(100.0f);
        // 3 ms between two level measurements, 144 frames at 48 kHz, and at least one frame.
        m_lStep = std::max(1L, long(0.003f * fFs));
        AddPedalState();
        AddControllers(kParams);
        return 0;
    }
    long SubclassGetProcessDelay() override { return m_lDelay; }

    void PedalChange(long lIndex, float fValue) override
    {
        if (lIndex == kThreshold)
            m_fThreshold = GainFromDb(fValue);
        else if (lIndex == kAttack)
            m_fAttack = Weight(fValue);
        else
            SetWetScale(GainFromDb(fValue));
    }

    void SubclassExecute(TProcessInfo* pInfo) override
    {
        const long lFrames = pInfo->m_lFrames;
        const float* const pIn = pInfo->m_ppInputs[0];
        m_pData->BeginBlock(lFrames);
        // The outputs may be the input buffer, so the delayed sound goes into m_Sound, and pIn is
        // read to its end before the first output is written.
        m_pDelay->SetInput(0, pInfo->m_ppInputs[0]);
        m_pDelay->SetOutput(0, m_Sound.data());
        m_pDelay->Process();
        // The power makes the fade deeper than the gain itself: 0.1 becomes about 0.0018, or -55
        // dB, while 1 stays 1.
        for (long i = 0; i < lFrames; ++i)
            m_Sound[i] *= std::pow(Follow(pIn[i]), 2.737f);
        for (long c = 0; c < NumOutputChannels(); ++c)
            std::copy_n(m_Sound.data(), lFrames, pInfo->m_ppOutputs[c]);
    }
    void OnReset() override
    {
        m_pDelay->Reset();
        m_eState = kArmed;
        // The pedal starts open. m_fWeight may keep its old value, since gain and target are equal
        // and the next duck sets it.
        m_fGain = m_fTarget = 1.0f;
        m_fEnvelope = m_fPower = 0.0f;
        // The same -200 dB that Follow computes for silence, so a note right after a reset counts
        // as a rise.
        m_aLevels.fill(-200.0f);
        m_lCount = 0;
        m_bRises = false;
    }

private:
    // Armed waits for a note, ducking closes the gain, and swelling opens it at the speed of
    // Attack.
    enum EState { kArmed, kDucking, kSwelling };

    // Smoothing weight that covers 90 % of the way in fMs
    float Weight(float fMs) const { return fMs > 0.0f ? 1.0f - std::exp(-2300.0f / (m_fSampleRate * fMs)) : 1.0f; }

    // The gain for the next frame
    float Follow(float fIn)
    {
        // Huge values, infinities and NaN count as silence; once inside the envelope, a NaN would
        // never leave it.
        const float fLevel = std::abs(fIn) < 1e10f ? std::abs(fIn) : 0.0f;
        // The envelope jumps up to a peak at once and loses 90 % in 100 ms. The power below rises
        // gradually, at four times the weight with which it falls.
        m_fEnvelope += (fLevel - m_fEnvelope) * (fLevel > m_fEnvelope ? 1.0f : m_fRelease);
        m_fPower += (fLevel * fLevel - m_fPower) * (fLevel * fLevel > m_fPower ? 4.0f : 1.0f) * m_fRelease;
        if (++m_lCount >= m_lStep) { // a note begins where the level has risen by 3 dB within 12 ms
            m_lCount = 0;
            // The oldest level stands in front. Five levels span four steps of 3 ms, which gives
            // the 12 ms, and m_bRises keeps its answer until the next step.
            std::copy(m_aLevels.begin() + 1, m_aLevels.end(), m_aLevels.begin());
            m_aLevels.back() = 10.0f * std::log10(m_fPower + 1e-20f);
            m_bRises = m_aLevels.back() > m_aLevels.front() + 3.0f;
        }

        constexpr float kHysteresis = 0.5011872f; // 6 dB
        // Only an armed pedal needs the full threshold. At -40 dB a note starts above 0.01 and
        // then counts as loud until the envelope is down to about 0.005, so a wavering level does
        // not end the swell.
        const bool bLoud = m_fEnvelope > m_fThreshold * (m_eState == kArmed ? 1.0f : kHysteresis);
        if (bLoud && m_bRises) {
            // A new note during a swell closes the gain again; during a duck it changes nothing.
            if (m_eState != kDucking) {
                m_eState = kDucking;
                m_fTarget = 0.0f;
                m_fWeight = m_fDuck;
            }
        } else if (m_eState == kSwelling && (!bLoud || m_fGain > 0.9f)) {
            // Armed again once the note has faded or the gain has passed 0.9. The weight stays
            // that of the swell, so the rest of the way to 1 goes at the same speed.
            m_eState = kArmed;
            m_fTarget = 1.0f;
        }
        m_fGain += (m_fTarget - m_fGain) * m_fWeight;
        // The gain only approaches its target of 0, so the duck ends at 0.1 instead.
        if (m_eState == kDucking && m_fGain <= 0.1f) {
            m_eState = kSwelling;
            m_fTarget = 1.0f;
            // Attack is read here alone: turning the knob during a swell affects the next one.
            m_fWeight = m_fAttack;
        }
        return m_fGain;
    }

    std::unique_ptr<CProcData> m_pData;
    std::unique_ptr<CSimpleDelay> m_pDelay;
    CAlignedBuffer<float> m_Sound;
    long m_lDelay = 0, m_lStep = 1, m_lCount = 0;
    float m_fThreshold = 0.01f, m_fAttack = 1.0f, m_fDuck = 0.0f, m_fRelease = 0.0f;
    float m_fEnvelope = 0.0f, m_fPower = 0.0f, m_fGain = 1.0f, m_fTarget = 1.0f, m_fWeight = 1.0f;
    std::array<float, 5> m_aLevels{}; // dB, m_lStep frames apart
    bool m_bRises = false;
    EState m_eState = kArmed;
};
} // namespace
}

VXDSP_PEDAL_FOR_BOARDS(CStompBoxAutoSwell)
