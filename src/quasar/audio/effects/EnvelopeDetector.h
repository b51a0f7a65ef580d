/*
 * Keeps the numbers of one-pole smoothers: a time constant in milliseconds and a sample rate go
 * in, the weight of the old value comes out. A pair of them gives an envelope separate times for
 * attack and release, while both halves run at one sample rate.
 */
#pragma once

namespace QuasarAudioLib2 {

// A one-pole smoother's coefficient from its time constant
class EnvelopeDetector
{
public:
    EnvelopeDetector(double dMilliseconds, double dSampleRate);
    virtual ~EnvelopeDetector() = default;

    void setTc(double dMilliseconds);
    void setSampleRate(double dSampleRate);
    double getTc() const { return m_dMilliseconds; }
    double getSampleRate() const { return m_dSampleRate; }
    double getCoef() const { return m_dCoef; } // weight of the old value

protected:
    virtual void setCoef();

    double m_dSampleRate, m_dMilliseconds, m_dCoef;
};

class AttRelEnvelope
{
public:
    AttRelEnvelope(double dAttackMs, double dReleaseMs, double dSampleRate)
        : m_Attack(dAttackMs, dSampleRate), m_Release(dReleaseMs, dSampleRate)
    {}

    void setAttack(double dMilliseconds) { m_Attack.setTc(dMilliseconds); }
    void setRelease(double dMilliseconds) { m_Release.setTc(dMilliseconds); }
    void setSampleRate(double dSampleRate)
    {
        m_Attack.setSampleRate(dSampleRate);
        m_Release.setSampleRate(dSampleRate);
    }
    double getAttack() const { return m_Attack.getTc(); }
    double getRelease() const { return m_Release.getTc(); }
    // Either half could answer, since the constructor and setSampleRate() give both the same rate.
    double getSampleRate() const { return m_Attack.getSampleRate(); }

private:
    EnvelopeDetector m_Attack, m_Release;
};
}
