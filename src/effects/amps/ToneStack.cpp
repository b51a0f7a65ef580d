/*
 * Turns the knobs and part values of a three-knob circuit into a third-order digital filter and
 * plays it. Design() works out the circuit's polynomials, carries them over to the z plane and
 * finds the three poles, so that Process() can run three one-pole sections in series. CalcCoeff()
 * starts a glide from m_From to m_Target, and the channels all follow it from the same m_lLeft,
 * which moves on after the last of them. Reset() goes to the knobs' filter at once.
 */
#include "effects/amps/ToneStack.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

CToneStack::CToneStack(CProcData& procData, long lChannels)
    : CGen(procData), m_lChannels(std::clamp(lChannels, 0L, kMaxChannels)), m_lGlide(long(procData.m_fFs * 0.02f))
{
    for (TChannel& channel : m_aChannels)
        channel.m_pOut = m_pDummyBuf;
    CToneStack::Reset();
}

void CToneStack::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && lChannel < m_lChannels)
        m_aChannels[lChannel].m_pIn = In(pBuffer);
}

void CToneStack::SetOutput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && lChannel < m_lChannels)
        m_aChannels[lChannel].m_pOut = Out(pBuffer);
}

void CToneStack::SetParameter(long lParam, float fValue, bool bCalc)
{
    if (lParam < 0 || lParam >= kNumParams)
        return;
    // The comparison is negated so that NaN, for which it is false, becomes 0.005 too.
    m_aParams[lParam] = lParam == kBass && !(fValue > 0.005f) ? 0.005f : fValue; // below, the circuit is singular
    // Pass false for all but the last of several knobs, so that the filter is designed once.
    if (bCalc)
        CalcCoeff();
}

// Starts a new glide from where the last one has come to
void CToneStack::CalcCoeff()
{
    // Has to come before m_Target changes. With 240 of 960 frames left the share is 0.25, and
    // m_From becomes the old target plus a quarter of the remaining difference; with none left it
    // is the old target itself.
    const double dShare = double(m_lLeft) / double(m_lGlide);
    // The poles are real, so each one stays between its old and new value, and the filter is
    // stable on the way if both ends are.
    for (int k = 0; k < 7; ++k)
        m_From.m_a[k] = m_Target.m_a[k] + dShare * (m_From.m_a[k] - m_Target.m_a[k]);
    m_Target = Design();
    m_lLeft = m_lGlide;
}

void CToneStack::Reset()
{
    for (TChannel& channel : m_aChannels) {
        std::fill_n(channel.m_aPast, 3, 0.0);
        std::fill_n(channel.m_aStates, 3, 0.0);
    }
    m_Target = Design();
    m_lLeft = 0;
}

// The real roots of z^3 + a z^2 + b z + c, of which there are three, the largest first
static void CubicRoots(double a, double b, double c, double* pRoots)
{
    // Example with the roots 3, 2 and 1: a = -6, b = 11, c = -6 give q = 1/3, r = 0, an angle of
    // pi/2 and dSize = -1.155, and the loop finds 1, 3, 2.
    const double q = (a * a - 3.0 * b) / 9.0, r = (2.0 * a * a * a - 9.0 * a * b + 27.0 * c) / 54.0;
    const double dAngle = std::acos(std::clamp(r / std::sqrt(q * q * q), -1.0, 1.0)), dSize = -2.0 * std::sqrt(q);
    for (int k = 0; k < 3; ++k)
        pRoots[k] = dSize * std::cos((dAngle + 2.0 * M_PI * double(k)) / 3.0) - a / 3.0;
    // The fixed order lets a glide blend each pole with its counterpart in the other design.
    std::sort(pRoots, pRoots + 3, [](double x, double y) { return x > y; });
    for (int k = 0; k < 3; ++k) { // one Newton step each, because the angle loses precision
        const double z = pRoots[k], dSlope = (3.0 * z + 2.0 * a) * z + b;
        if (dSlope != 0.0)
            pRoots[k] -= (((z + a) * z + b) * z + c) / dSlope;
    }
}

CToneStack::TCoeffs CToneStack::Design() const
{
    const double dBass = double(m_aParams[kBass]), dMiddle = double(m_aParams[kMiddle]);
    // Farad and ohm. The treble potentiometer is split by its wiper.
    double C1 = 250e-12, C2 = 20e-9, C3 = 20e-9, RT = 250e3, RB = dBass * 1e6 + (1.0 - dMiddle) * 25e3,
           M = dMiddle * 25e3, RA = 1e3, RS = 56e3;
    // Any other number keeps the parts above. There the middle knob moves resistance between RB
    // and M without changing their sum: at 0.3 they get 17.5e3 and 7.5e3, together 25e3.
    switch (long(m_aParams[kCircuit])) {
    case 1:
        C1 = m_aParams[kBright] > 0.0f ? 1e-9 : 750e-12, C2 = 47e-9, C3 = 100e-9;
        RB = dBass * 250e3, M = dMiddle * 10e3, RA = 50e3, RS = 100e3;
        break;
    case 2:
        C1 = 560e-12, C2 = 22e-9, C3 = 22e-9;
        RT = 220e3, RB = dBass * 1e6, M = dMiddle * 22e3, RA = 10e3, RS = 39e3;
        break;
    default: break;
    }
    // RT2 goes into b1 to b3 but not into a1 to a3, so the treble knob leaves the poles alone.
    const double RT2 = double(m_aParams[kTreble]) * RT;

    // (b1 s + b2 s^2 + b3 s^3) / (1 + a1 s + a2 s^2 + a3 s^3), and s = K (1 - 1/z) / (1 + 1/z)
    const double K = 2.0 * double(m_pProcData.m_fFs);
    const double a1 = K * (C1 * (RA + RB + RT + M) + C2 * (RA + RB + RS + M) + C3 * (RA + RS + M));
    const double a2 = K * K *
                      (C1 * C2 * ((RA + RB + M) * (RS + RT) + RS * RT) +
                       C1 * C3 * (RB * (RA + RS + M) + (RA + M) * (RS + RT) + RS * RT) + C2 * C3 * RB * (RA + RS + M));
    const double a3 = K * K * K * C1 * C2 * C3 * RB * ((RA + M) * (RS + RT) + RS * RT);
    const double b1 = K * (C1 * (RB + RT2) + C2 * RB + (C1 + C2 + C3) * M);
    const double b2 = K * K *
                      (C1 * C2 * (RB * (RS + RT) + RS * RT2 + M * (RS + RT)) +
                       C1 * C3 * (RB * RS + RS * RT2 + RB * M + M * (RS + RT)) + C2 * C3 * RB * M);
    const double b3 = K * K * K * C1 * C2 * C3 * RB * (RS * RT2 + M * (RS + RT));
    const double dNorm = 1.0 / (1.0 + a1 + a2 + a3);
    // These four add up to 0 whatever b1 to b3 are, so the filter passes no DC.
    TCoeffs c = { { (b1 + b2 + b3) * dNorm, (b1 - b2 - 3.0 * b3) * dNorm, (-b1 - b2 + 3.0 * b3) * dNorm,
                    (-b1 + b2 - b3) * dNorm } };
    CubicRoots((3.0 + a1 - a2 - 3.0 * a3) * dNorm, (3.0 - a1 - a2 + 3.0 * a3) * dNorm, (1.0 - a1 + a2 - a3) * dNorm,
               c.m_a + 4);
    return c;
}

void CToneStack::Process()
{
    const long lFrames = m_pProcData.m_lFrames;
    if (!m_lUsed || lFrames < 1)
        return;
    TCoeffs c = m_Target;
    for (long n = 0; n < m_lChannels; ++n) {
        TChannel& channel = m_aChannels[n];
        double *const x = channel.m_aPast, *const w = channel.m_aStates;
        for (long i = 0; i < lFrames; ++i) {
            // The first frame of a fresh glide of 960 has the share 959/960 and the last one 0, so
            // c is left at m_Target for the rest of the block.
            if (i <= m_lLeft) {
                const double dShare = double(std::max(m_lLeft - i - 1, 0L)) / double(m_lGlide);
                for (int k = 0; k < 7; ++k)
                    c.m_a[k] = m_Target.m_a[k] + dShare * (m_From.m_a[k] - m_Target.m_a[k]);
            }
            const double dIn = double(channel.m_pIn[i]);
            // The first section applies the whole numerator and has to read the past inputs before
            // they are shifted below; the other two add a pole each.
            w[0] = c.m_a[4] * w[0] + c.m_a[0] * dIn + c.m_a[1] * x[0] + c.m_a[2] * x[1] + c.m_a[3] * x[2];
            w[1] = c.m_a[5] * w[1] + w[0];
            w[2] = c.m_a[6] * w[2] + w[1];
            x[2] = x[1];
            x[1] = x[0];
            x[0] = dIn;
            channel.m_pOut[i] = float(w[2]);
        }
    }
    m_lLeft = std::max(m_lLeft - lFrames, 0L);
}
}
