#pragma once
#include "quasar/audio/effects/EnvelopeDetector.h"
#include <cstdint>

namespace QuasarAudioLib2 {

// Keeps both channels below a threshold. It hears peaks a little before they are put out, and comes late by as much.
class SimpleLimit
{
public:
    SimpleLimit();

    void setThresh(double dDB);
    void setAttack(double dMilliseconds); // also sets how far it looks ahead, in frames of the present sample rate
    void setRelease(double dMilliseconds) { m_Release.setTc(dMilliseconds); }
    void setSampleRate(double dSampleRate); // looks ahead by as many frames as before
    void initRuntime();                     // forgets what it has heard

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
    int m_iHold = 1;                         // frames of delay
    int m_iHoldTimer = 0;                    // frames of the present stretch, which is as long
    double m_dPeak = 1.0, m_dLastPeak = 1.0; // of this stretch and the one before: one that counts is still to be heard
    double m_dEnvelope = 1.0;
    double m_dInTime = 0.0; // the attack that is done when a peak comes out
    FastEnvelope m_Attack{ 1.0, 44100.0 }, m_Release{ 10.0, 44100.0 };
    int m_iSilence = 0; // frames of it that came last, up to m_iHold
    uint32_t m_uWrite = 0;
    float m_aRing[2][kRing] = {};
};
}
