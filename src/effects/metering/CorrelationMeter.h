#pragma once
#include "framework/Gen.h"
#include "platform/Shared.h"

inline namespace vxdsp {

// Measures the correlation of two channels: 1 the same, 0 unrelated, -1 opposite; and the balance. With hold enabled it
// also keeps the correlation's extremes for a while, and its lowest value since the last reset. Set and read on any
// thread.
class CCorrelationMeter : public CGen
{
public:
    explicit CCorrelationMeter(CProcData& procData);

    using CGen::Process;
    using CGen::SetInput;
    void SetInput(long lChannel, float* pBuffer) override;
    void Reset() override;
    void Process() override;

    void SetRMSDecay(float fMilliseconds); // until a tenth of a sound's energy is left
    void SetHoldEnabled(bool bOn) { m_bHolds = bOn; }
    void SetHoldTime(float fMilliseconds); // below 0: for ever
    void SetHoldDecay(float fMilliseconds);
    void ResetHold() { m_bRestartHold.Exchange(true); }
    void ResetNoProcess(); // for the display, when no more blocks come

    float GetCorrelation() const { return Root(m_fNow); }
    float GetCorrHoldMin() const { return Root(m_bRestartHold ? m_fNow : m_fHoldMin); }
    float GetCorrHoldMax() const { return Root(m_bRestartHold ? m_fNow : m_fHoldMax); }
    float GetCorrLongTimeMin() const { return Root(m_bRestartHold ? m_fNow : m_fLongTimeMin); }
    float GetBalance() const; // -1 left only, 1 right only
    float GetEnergy() const { return m_fLeft + m_fRight; }
    float GetCorrForBalance() const; // goes to 1 when nearly all is on one side

private:
    // Values are kept as signed squares, so that no root is needed for each sample
    static float Root(float f);
    void TakeRestarts();

    float const *m_pLeft, *m_pRight;
    TShared<float> m_fDecay, m_fRelease; // weights per sample
    TShared<long> m_lHold;               // frames
    TShared<bool> m_bHolds{ false }, m_bRestart{ false }, m_bRestartHold{ false };
    TShared<float> m_fLeft{ 1.0f }, m_fRight{ 1.0f }, m_fCross{ 0.0f }, m_fNow{ 0.0f };
    TShared<float> m_fHoldMin{ 0.0f }, m_fHoldMax{ 0.0f }, m_fLongTimeMin{ 0.0f };
    long m_lLeftMin = 0, m_lLeftMax = 0; // frames that the extremes are still held
};
}
