/*
 * Reference models in double precision of four nonlinear filter circuits. Each is built from
 * TKnobs, and its Process() has to see every sample in order, since the states in m_s and the
 * gains left by one sample serve the next. The states are updated last, after the second solution;
 * integrators are trapezoidal, which is where the factor 2 in the updates comes from. The output
 * is finally scaled to make up for the drive.
 */
#pragma once
#include <algorithm>
#include <cmath>

// The circuits with feedback, sample by sample and without a shortcut: each sample is solved with the last one's
// gains, which tells how far every stage saturates, and then again with the new gains.

struct TKnobs
{
    // m_dG is tan(pi * cutoff / rate), which puts the cutoff in its place at that rate; m_dDrive
    // is a factor, not a knob position.
    double m_dG, m_dResonance, m_dDrive, m_dRate;
    int m_iMode;
};

inline double Saturation(double x) // tanh(x) / x
{
    // Beyond |x| = 4.373126, whose square is the cap, the fraction stands still and the second
    // factor falls as 1 / |x|, so x * Saturation(x) stays near 0.9993. The 1e-9 avoids a division
    // by zero; x = 0 gives 1.
    const double s = std::min(x * x, 19.124232);
    return ((21.0 * s + 1260.0) * s + 10395.0) / (((s + 210.0) * s + 4725.0) * s + 10395.0) *
           std::min(4.373126 / std::max(std::abs(x), 1e-9), 1.0);
}

// Calls stages(y), which is linear, with the y that it returns itself
template <typename TStages> double SolveLoop(const TStages& stages)
{
    const double dAtZero = stages(0.0);
    // With stages(y) = a + b * y the solution is a / (1 - b), and b is stages(1) - a. For 2 - 3y:
    // a = 2, stages(1) = -1, y = 2 / 4 = 0.5.
    const double y = dAtZero / (1.0 + dAtZero - stages(1.0));
    // This call isn't just for the value: it leaves the variables that the lambda captures at the
    // solution, where Process() reads them.
    return stages(y);
}

// Four one-pole stages in a row, each saturating by the difference across it. Fed back is the
// output less a slow low-pass of it, so a constant level hardly is; m_s[0] is that low-pass's
// state, the others are the stages'.
struct OtaCircuit
{
    explicit OtaCircuit(const TKnobs& k)
        : m_dG(k.m_dG), m_dFeedback(4.4444447 * k.m_dResonance), m_dDrive(0.38461536 * k.m_dDrive),
          m_dSlow(1.0 / (0.12320004 * k.m_dRate))
    {}
    double Process(double in)
    {
        const double x = m_dDrive * in * Saturation(1.4492754 * m_dDrive * in);
        double y[5] = {}, dSlow = 0.0; // y[0] goes into the four stages
        const auto stages = [&](double dOut) {
            dSlow = (m_dSlow * dOut + m_s[0]) / (1.0 + m_dSlow);
            y[0] = x + m_k * (1.22 * x - dOut + dSlow);
            for (int i = 1; i < 5; ++i)
                y[i] = (m_g[i] * y[i - 1] + m_s[i]) / (1.0 + m_g[i]);
            return y[4];
        };
        SolveLoop(stages);
        m_k = m_dFeedback * Saturation(4.255319 * (1.22 * x - y[4] + dSlow));
        for (int i = 1; i < 5; ++i)
            m_g[i] = m_dG * Saturation(y[i - 1] - y[i]);
        SolveLoop(stages);
        for (int i = 1; i < 5; ++i)
            m_s[i] += 2.0 * m_g[i] * (y[i - 1] - y[i]);
        m_s[0] += 2.0 * m_dSlow * (y[4] - dSlow);
        // At a drive of 1 in TKnobs, m_dDrive is 0.3846 and quiet signals well below the cutoff
        // come out at 0.9333 of the input without resonance.
        return (y[4] - m_s[0]) * (6.3095737 * m_dDrive + 2.957856) / (5.7692304 * m_dDrive);
    }
    double m_dG, m_dFeedback, m_dDrive, m_dSlow;
    // The gains start as those of a silent circuit. These initialisers read members declared
    // before them, so the order of declaration matters.
    double m_k = m_dFeedback, m_g[5] = { 0.0, m_dG, m_dG, m_dG, m_dG }, m_s[5] = {};
};

// Here a stage saturates by a voltage, not by a difference: the current that charges stage i
// through m_g[i - 1] is the one that discharges stage i - 1. The last stage has no gain of its own
// and shares m_g[3].
struct LadderCircuit
{
    explicit LadderCircuit(const TKnobs& k)
        : m_dG(k.m_dG), m_dFeedback(4.4444447 * k.m_dResonance), m_dDrive(k.m_dDrive),
          m_dSlow(1.0 / (0.020680001 * k.m_dRate))
    {}
    double Process(double in)
    {
        double y[5] = {}, dFast = 0.0;
        const auto stages = [&](double dOut) {
            dFast = dOut - (m_dSlow * dOut + m_s[0]) / (1.0 + m_dSlow);
            y[0] = m_dDrive * in - m_dFeedback * dFast;
            for (int i = 1; i < 5; ++i)
                y[i] = (m_g[i - 1] * y[i - 1] + m_s[i]) / (1.0 + m_g[std::min(i, 3)]);
            return y[4];
        };
        SolveLoop(stages);
        for (int i = 0; i < 4; ++i)
            m_g[i] = m_dG * Saturation(y[i]);
        SolveLoop(stages);
        for (int i = 1; i < 5; ++i)
            m_s[i] += 2.0 * (m_g[i - 1] * y[i - 1] - m_g[std::min(i, 3)] * y[i]);
        m_s[0] += 2.0 * m_dSlow * dFast;
        // The drive's part is 1 at a drive of 1; the last factor makes up for the level that
        // feedback takes, 1.56 at a resonance of 0.5.
        return y[4] * (5.0118723 * m_dDrive + 9.988128) / (15.0 * m_dDrive) * (1.0 + 0.25 * m_dFeedback);
    }
    double m_dG, m_dFeedback, m_dDrive, m_dSlow;
    double m_g[4] = { m_dG, m_dG, m_dG, m_dG }, m_s[5] = {};
};

// Two stages whose response depends on where the input enters: the mode picks one of three nodes,
// and the circuit is otherwise the same. m_s[2] belongs to a slow high-pass at the output, inside
// the loop.
struct Ms20Circuit
{
    explicit Ms20Circuit(const TKnobs& k)
        : m_iMode(k.m_iMode), m_dG(1.0069879 * k.m_dG), m_dFeedback(2.2222223 / 1.0034878 * k.m_dResonance),
          m_dDrive(0.41 * k.m_dDrive), m_dSlow(15.707964 / k.m_dRate)
    {}
    double Process(double in)
    {
        const double x = m_dDrive * in, dLow = m_iMode == 0 ? x : 0.0, dBand = m_iMode == 1 ? x : 0.0,
                     dHigh = m_iMode == 2 ? x : 0.0;
        double aIn[2], aOut[2];
        const auto stages = [&](double dOut) {
            aIn[0] = dLow - dBand - m_k * dOut;
            aOut[0] = (m_g[0] * aIn[0] + m_s[0]) / (1.0 + m_g[0]);
            aIn[1] = m_k * dOut + dBand + aOut[0] - dHigh;
            aOut[1] = (m_g[1] * aIn[1] + m_s[1]) / (1.0 + m_g[1]);
            return (aOut[1] + dHigh + m_s[2]) / (1.0 + m_dSlow);
        };
        // Gains are the means of two samples'
        const auto follow = [](double& dMean, double& dLast, double dNew) {
            dMean = 0.5 * (dNew + dLast);
            dLast = dNew;
        };
        const double q = std::pow(0.69119996 * m_dFeedback * SolveLoop(stages), 2);
        // The 0.35 shifts the curve, so rises and falls saturate differently.
        for (int i = 0; i < 2; ++i)
            follow(m_g[i], m_aLastG[i], m_dG * Saturation(0.4139696 * (aIn[i] - aOut[i] + 0.35)));
        // Feedback has its full gain at q = 0, where the fraction is 1, and sinks towards 0.246 of
        // it for loud signals, where the fraction nears 1 / 15.
        follow(m_k, m_dLastK,
               m_dFeedback * (0.192 + 0.808 * ((q + 105.0) * q + 945.0) / ((15.0 * q + 420.0) * q + 945.0)));
        const double y = SolveLoop(stages);
        for (int i = 0; i < 2; ++i)
            m_s[i] += 2.0 * m_g[i] * (aIn[i] - aOut[i]);
        m_s[2] -= 2.0 * m_dSlow * y;
        return y * (2.1 * m_dDrive + 5.9374833) / (6.209544 * m_dDrive);
    }
    int m_iMode;
    double m_dG, m_dFeedback, m_dDrive, m_dSlow;
    double m_k = m_dFeedback, m_dLastK = m_k, m_g[2] = { m_dG, m_dG }, m_aLastG[2] = { m_dG, m_dG }, m_s[3] = {};
};

// "Smooth" and "Bee"
struct StateVariableCircuit
{
    // m_dR is the damping without signal: 2 at no resonance, 0.5 at 0.5, towards 0 at 1.
    StateVariableCircuit(const TKnobs& k, bool bBee)
        : m_bBee(bBee), m_iMode(k.m_iMode), m_dG(k.m_dG), m_dDrive(k.m_dDrive),
          m_dR(2.0 * std::pow(1.0 - k.m_dResonance, 2))
    {}
    double Process(double in)
    {
        double dHigh = 0.0, dBand = 0.0, dRise = 0.0, dLow = 0.0;
        const auto solve = [&] {
            const double dDamping = m_dLow * m_g[1] + m_dDamping;
            // Band and low outputs depend on dHigh within the same sample; the equation is solved
            // for it here, so SolveLoop isn't needed.
            dHigh =
                (m_dDrive * in - dDamping * m_dBand * m_s[0] - m_dLow * m_s[1]) / (1.0 + m_g[0] * m_dBand * dDamping);
            dBand = m_s[0] + m_g[0] * dHigh;
            dRise = m_g[1] * m_dBand * dBand;
            dLow = m_s[1] + dRise;
        };
        solve();
        const double q = std::pow(m_bBee ? 0.5 * dBand : dBand, 4), dScale = m_bBee ? 0.7541478 : 0.19040366;
        // A loud band adds up to 1 of damping, for the smooth one 0.5 at dBand = 1.
        m_dDamping = m_dR + q / (q + 1.0);
        m_g[0] = m_dG * Saturation(dScale * dHigh);
        m_g[1] = m_dG * Saturation(dScale * dBand);
        m_dBand = m_bBee ? Uneven(dBand) : Saturation(dBand / 15.0);
        m_dLow = m_bBee ? Uneven(dLow) : Saturation(dLow / 15.0);
        solve();
        const double dMost = m_bBee ? 4.5 : 14.0;
        // The clamps limit what carries over to the next sample, not this sample's output.
        m_s[0] = m_g[0] * dHigh + std::clamp(dBand, -dMost, dMost);
        m_s[1] = dRise + std::clamp(dLow, -dMost, dMost);
        return (m_iMode == 0   ? m_dLow * dLow
                : m_iMode == 1 ? m_dBand * dBand
                               : dHigh) /
               m_dDrive * (m_bBee ? (m_dDrive + 2.0) / 3.0 : (m_dDrive + 2.665651) * 0.70794576 / 2.8560548);
    }
    static double Uneven(double x)
    {
        // Highest at x = 0.25, not at 0: silence gives u = -0.5 and a gain of 0.9273.
        const double u = 2.0 * (x - 0.25), s = u * u;
        return std::abs(u) > 3.4732618
                   ? 1.2149272 / std::abs(u)
                   : ((231.0 * s + 1190.0) * s + 1155.0) / (((25.0 * s + 525.0) * s + 1575.0) * s + 1155.0);
    }
    bool m_bBee;
    int m_iMode;
    double m_dG, m_dDrive, m_dR, m_dDamping = m_dR;
    double m_dBand = 1.0, m_dLow = 1.0, m_g[2] = { m_dG, m_dG }, m_s[2] = {};
};
