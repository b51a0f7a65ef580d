/*
 * Keeps a smoothing coefficient in step with a time in milliseconds and a sample rate,
 * recalculating it whenever either is set.
 */
#include "quasar/audio/effects/EnvelopeDetector.h"
#include <cmath>

namespace QuasarAudioLib2 {

EnvelopeDetector::EnvelopeDetector(double dMilliseconds, double dSampleRate)
    : m_dSampleRate(dSampleRate), m_dMilliseconds(dMilliseconds)
{
    EnvelopeDetector::setCoef();
}

void EnvelopeDetector::setTc(double dMilliseconds)
{
    m_dMilliseconds = dMilliseconds;
    setCoef();
}

void EnvelopeDetector::setSampleRate(double dSampleRate)
{
    m_dSampleRate = dSampleRate;
    setCoef();
}

// After the set time, the coefficient's powers have fallen to 1/e: 10 ms at 44100 Hz are 441
// frames, giving exp(-1/441), about 0.9977.
void EnvelopeDetector::setCoef() { m_dCoef = std::exp(-1000.0 / (m_dMilliseconds * m_dSampleRate)); }
}
