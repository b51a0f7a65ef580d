#pragma once
#include "quasar/audio/effects/EnvelopeDetector.h"
#include <cstdint>

namespace QuasarAudioLib2 {

// Keeps both channels below a threshold. It looks ahead, and its output is late by as much (getLatency).
class SimpleLimit
{
public:
    SimpleLimit();

    void setThresh(double dDB);
    void setAttack(double dMilliseconds); // also sets how far it looks ahead, in frames of the present sample rate
    void setRelease(double dMilliseconds) { m_Release.setTc(dMilliseconds); }
    void setSampleRate(double dSampleRate); // looks ahead by as many frames as before
    void initRuntime();                     // clears the delay and forgets all peaks

    double getThresh() const { return m_dThresholdDB; }
    double getAttack() const { return m_Attack.getTc(); }
    double getRelease() const { return m_Release.getTc(); }
    double getSampleRate() const { return m_Attack.getSampleRate(); }
    int getLatency() const { return m_iHold; }

    void process(float* pLeft, float* pRight, int iFrames); // up to kMaxFrames, in place

    static constexpr int kMaxFrames = 1024;

private:
    class FastEnvelope final : public EnvelopeDetector // 99 % of a step within its time
    {
    public:
        using EnvelopeDetector::EnvelopeDetector;

    protected:
        void setCoef() override;
    };
    static constexpr uint32_t kRing = 2048; // the longest delay and a block

    template <class F> static void ForEachPiece(uint32_t uFrom, int iFrames, F&& f);
    void computeGains(const float* pLeft, const float* pRight, int iFrames, float* pGains);

    double m_dThresholdDB = 0.0, m_dThreshold = 1.0;
    int m_iHold = 1;      // frames of delay
    int m_iHoldTimer = 0; // since the present stretch began; each lasts m_iHold frames
    // Highest level in this stretch and the one before, so of all that is in the delay
    double m_dPeak = 1.0, m_dLastPeak = 1.0;
    double m_dEnvelope = 1.0;
    double m_dInTime = 0.0; // coefficient of an attack that is 99 % done when the peak comes out of the delay
    FastEnvelope m_Attack{ 1.0, 44100.0 }, m_Release{ 10.0, 44100.0 };
    int m_iSilence = 0; // silent frames that came last, up to m_iHold
    uint32_t m_uWrite = 0;
    float m_aRing[2][kRing] = {};
};
}
