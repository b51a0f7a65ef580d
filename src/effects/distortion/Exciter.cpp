/*
 * Makes overtones from the upper part of a sound and adds them to the dry signal. For each
 * channel, OnProcess runs a high-pass, clips, lets Shape bend the sound at eight times the rate,
 * scales it and runs a second high-pass. Shape doesn't step its two low-passes eight times per
 * frame; it uses tables of weights that the constructor gets by running the real filter on unit
 * inputs. Blocks may have up to kMaxFrames frames.
 */
#include "effects/distortion/Exciter.h"
#include "dsp/RangeCheck.h"
#include "platform/VectorDSP.h"
#include <complex>

inline namespace vxdsp {

namespace {
// Critically damped, 10 kHz at the high rate
struct TLowPass
{
    explicit TLowPass(double dRate)
    {
        // 1.2872 squared is 4 * 0.4142, which gives two equal real poles, and the response at 10
        // kHz is 1 / 1.4142, or -3 dB. The limit of 0.45 keeps the tangent away from its pole at
        // very low rates.
        const double C = 1.0 / std::tan(M_PI * std::min(10000.0 / dRate, 0.45)), D = 1.0 + 1.2872 * C + 0.4142 * C * C;
        b0 = 1.0 / D;
        a1 = 2.0 * (1.0 - 0.4142 * C * C) / D;
        a2 = (1.0 - 1.2872 * C + 0.4142 * C * C) / D;
    }
    double Next(double* z, double x) const
    {
        const double v = b0 * x - a1 * z[0] - a2 * z[1], y = v + 2.0 * z[0] + z[1];
        z[1] = z[0];
        z[0] = v;
        return y;
    }
    double b0, a1, a2;
};
}

CExciter::CExciter(float fFs, long lInputs, long lOutputs)
    : CBasicFX(fFs, lInputs, lOutputs, nullptr, kMaxFrames), m_vChannels(size_t(lOutputs))
{
    for (CGlide* p : { &m_Weight, &m_Harmonics, &m_Dry })
        p->SetLength(CGlide::Frames(20.0f, fFs));
    const TLowPass filter(double(fFs) * kOver);
    // The filter is linear, so its answer to any states and inputs is the weighted sum of these
    // four answers. Places 0 and 1 are the states, 2 the last input and 3 the new one. Step 2 of
    // 8, for example, hears 0.75 of the last and 0.25 of the new input.
    for (int n = 0; n < 4; ++n) { // the response to a 1 in each place
        double z[2] = { double(n == 0), double(n == 1) };
        for (int k = 0; k < kOver; ++k) // a straight line between the inputs
            m_aaBefore[k][n] = float(filter.Next(z, (n == 2 ? kOver - k : n == 3 ? k : 0) / double(kOver)));
        for (int i = 0; i < 2; ++i)
            m_aaBeforeStates[i][n] = float(z[i]);
    }
    for (int n = 0; n < 2 + kOver; ++n) {
        double z[2] = { double(n == 0), double(n == 1) };
        for (int k = 0; k < kOver; ++k)
            m_aaBehind[0][n] = float(filter.Next(z, n == 2 + k));
        for (int i = 0; i < 2; ++i)
            m_aaBehind[1 + i][n] = float(z[i]);
    }
}

long CExciter::Coefficients(float fFrequency, float fColor, float fHarmonics, float fDry)
{
    CRangeCheck clamp;
    m_Weight.Set(COnePole::Weight(clamp(fFrequency, 20.0f, 20000.0f), m_fFs));
    m_bSymmetric = clamp(fColor, 0.0f, 1.0f) != 0.0f;
    // 100 % is a gain of 4.
    m_Harmonics.Set(0.04f * clamp(fHarmonics, 0.0f, 1000.0f));
    m_Dry.Set(clamp(fDry, 0.0f, 1.0f) > 0.0f ? 1.0f : 0.0f);
    return clamp.Status();
}

float CExciter::GetResponse(float fWeight, float fAngle)
{
    const std::complex<double> z = std::polar(1.0, double(fAngle));
    const double dLow = std::abs(double(fWeight) * (z + 1.0) / (z + 2.0 * double(fWeight) - 1.0));
    // At 0 Hz the low-pass passes everything and the difference is 0, so the floor gives -200 dB
    // instead of minus infinity.
    return float(20.0 * std::log10(std::max(1.0 - dLow, 1e-10)));
}

void CExciter::Reset()
{
    for (CGlide* p : { &m_Weight, &m_Harmonics, &m_Dry })
        p->Jump();
    std::fill(m_vChannels.begin(), m_vChannels.end(), TChannel());
}

template <class F> void CExciter::Shape(TChannel& channel, float* pSound, long lFrames, F&& curve) const
{
    float aInput[kMaxFrames + 1], aaStates[2][kMaxFrames], aaSums[3][kMaxFrames];
    // The line to the first new input starts at the last one of the block before, so this must be
    // read before m_fLast is overwritten.
    aInput[0] = channel.m_fLast;
    std::copy_n(pSound, lFrames, aInput + 1);
    channel.m_fLast = aInput[lFrames];
    float z0 = channel.m_aStates[0][0], z1 = channel.m_aStates[0][1];
    for (long i = 0; i < lFrames; ++i) {
        aaStates[0][i] = z0;
        aaStates[1][i] = z1;
        // Holds copies of z0 and z1, because the second call must still see the old z0 after the
        // first has replaced it. The same goes for the last loop.
        const auto next = [&, z0, z1](const float* p) {
            return p[2] * aInput[i] + p[3] * aInput[i + 1] + p[0] * z0 + p[1] * z1;
        };
        z0 = next(m_aaBeforeStates[0]);
        z1 = next(m_aaBeforeStates[1]);
    }
    channel.m_aStates[0][0] = z0;
    channel.m_aStates[0][1] = z1;

    // With the states stored for each frame, no frame here depends on another. Only the loops
    // before and after this one carry states along.
    for (long i = 0; i < lFrames; ++i) {
        float aSum[3] = {};
        for (int k = 0; k < kOver; ++k) {
            const float* p = m_aaBefore[k];
            const float y =
                curve(p[0] * aaStates[0][i] + p[1] * aaStates[1][i] + p[2] * aInput[i] + p[3] * aInput[i + 1]);
            for (int n = 0; n < 3; ++n)
                aSum[n] += m_aaBehind[n][2 + k] * y;
        }
        for (int n = 0; n < 3; ++n)
            aaSums[n][i] = aSum[n];
    }

    z0 = channel.m_aStates[1][0];
    z1 = channel.m_aStates[1][1];
    for (long i = 0; i < lFrames; ++i) {
        const auto next = [&, z0, z1](int n) { return aaSums[n][i] + m_aaBehind[n][0] * z0 + m_aaBehind[n][1] * z1; };
        pSound[i] = next(0);
        z0 = next(1);
        z1 = next(2);
    }
    channel.m_aStates[1][0] = z0;
    channel.m_aStates[1][1] = z1;
}

long CExciter::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    const Vec::TLen n = Vec::TLen(lFrames);
    // Each glide advances once per block, outside the loop, so that all channels get the same
    // ramp.
    const TRamp weight = m_Weight.Next(lFrames), harmonics = m_Harmonics.Next(lFrames), dry = m_Dry.Next(lFrames);
    float aHigh[kMaxFrames];
    for (long c = 0; c < m_lNumOutputs; ++c) {
        TChannel& channel = m_vChannels[c];
        const float* const pIn = pInfo->m_ppInputs[c];
        Vec::Copy(pIn, aHigh, n);
        channel.m_Input.HighPass(weight, aHigh, lFrames);
        // Both curves are meant for -1 to 1 and turn back outside: the symmetric one would make -1
        // of a 2.
        Vec::Clip(aHigh, -1.0f, 1.0f, aHigh, n);
        // The symmetric curve treats both signs alike and makes odd overtones. The other one
        // reaches its limit of 1 at about 0.414 but falls to -1 only at -1, which adds even ones.
        if (m_bSymmetric)
            Shape(channel, aHigh, lFrames, [](float y) { return y * (1.5f - 0.5f * y * y); });
        else
            Shape(channel, aHigh, lFrames, [](float y) { return std::min(y * (y + 2.0f), 1.0f); });
        harmonics.Scale(aHigh, aHigh, lFrames);
        channel.m_Output.HighPass(weight, aHigh, lFrames);
        dry.Scale(pIn, pInfo->m_ppOutputs[c], lFrames);
        Vec::Add(pInfo->m_ppOutputs[c], aHigh, pInfo->m_ppOutputs[c], n);
        if (!std::isfinite(channel.m_aStates[0][0] + channel.m_aStates[1][0])) // NaN and infinity don't stay
            channel = TChannel();
    }
    return lFrames;
}
}
