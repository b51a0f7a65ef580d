/*
 * Sends each channel through a simulated preamplifier: a high-pass, two triode stages read from
 * measured curves at four times the sample rate, a second high-pass and the output level. Each
 * stage's grid current charges a coupling capacitor, whose voltage lives on from block to block,
 * so the response depends on what was played before. Both plate curves fall, so the two inversions
 * cancel. The constructor finds the capacitors' resting voltages, Reset loads them and works out
 * the output at rest, and processing subtracts it. A curve given by the caller replaces both
 * stages and has no such state.
 */
#include "effects/analog/tube/TubeProc.h"
#include "dsp/Units.h"
#include "platform/Forever.h"
#include <stdexcept>

inline namespace vxdsp {

// Measured curves of the two stages, in volts and, for the coupling capacitors, in the current that charges them
static constexpr float kPlate1[][2] = {
    { -10, 11.98f }, { -1, 11.97f }, { -0.9f, 11.95f }, { -0.8f, 11.92f }, { -0.7f, 11.85f }, { -0.6f, 11.74f },
    { -0.5f, 11.54f }, { -0.4f, 11.21f }, { -0.3f, 10.72f }, { -0.2f, 10.07f }, { -0.1f, 9.3f }, { 0, 8.5f },
    { 0.1f, 7.7f }, { 0.2f, 6.97f }, { 0.3f, 6.3f }, { 0.4f, 5.71f }, { 0.5f, 5.19f }, { 0.6f, 4.71f },
    { 0.7f, 4.28f }, { 0.8f, 3.86f }, { 0.9f, 3.48f }, { 1, 3.12f }, { 1.1f, 2.8f }, { 1.2f, 2.5f }, { 1.3f, 2.23f },
    { 1.4f, 1.99f }, { 1.5f, 1.786f }, { 1.6f, 1.612f }, { 1.7f, 1.47f }, { 1.8f, 1.354f }, { 1.9f, 1.246f },
    { 2, 1.189f }, { 2.25f, 1.05f }, { 2.57f, 0.939f }, { 2.95f, 0.854f }, { 3.17f, 0.818f }, { 3.46f, 0.78f },
    { 3.81f, 0.743f }, { 4.04f, 0.722f }, { 4.33f, 0.7f }, { 4.58f, 0.684f }, { 5.06f, 0.657f }, { 5.55f, 0.635f },
    { 5.95f, 0.62f }, { 6.27f, 0.61f }, { 6.64f, 0.6f }, { 7.13f, 0.59f }, { 7.47f, 0.585f }, { 7.6f, 0.582f },
    { 10, 0.582f },
};
// The points must rise in volts, as Table searches them in order. The current crosses zero at
// about -0.09 V, and there the first grid rests.
static constexpr float kCurrent1[][2] = {
    { -8, -1.5f }, { -1, -0.209333f }, { -0.919f, -0.192f }, { -0.802f, -0.167333f }, { -0.702f, -0.146667f },
    { -0.6f, -0.124f }, { -0.508f, -0.105333f }, { -0.401f, -0.0813333f }, { -0.372f, -0.0746667f },
    { -0.315f, -0.0606667f }, { -0.234f, -0.0406667f }, { -0.1719f, -0.0239333f }, { -0.1462f, -0.0167333f },
    { -0.1255f, -0.0107333f }, { -0.114f, -0.0073333f }, { -0.1009f, -0.0034f }, { -0.091f, -0.0004f },
    { -0.08f, 0.0029333f }, { -0.0753f, 0.0044f }, { -0.0666f, 0.0070667f }, { -0.0435f, 0.0142667f },
    { -0.0303f, 0.0184667f }, { -0.0143f, 0.0236f }, { 0, 0.0280667f }, { 0.0104f, 0.0316f }, { 0.0227f, 0.0358f },
    { 0.0294f, 0.0381333f }, { 0.0622f, 0.0492667f }, { 0.0748f, 0.0536667f }, { 0.0874f, 0.0581333f },
    { 0.1006f, 0.063f }, { 0.1275f, 0.0728667f }, { 0.1545f, 0.0828667f }, { 0.179f, 0.0920667f },
    { 0.1847f, 0.0943333f }, { 0.1946f, 0.0980667f }, { 0.304f, 0.1412f }, { 0.505f, 0.225933f }, { 0.758f, 0.338f },
    { 1.004f, 0.450667f }, { 1.212f, 0.547333f }, { 1.512f, 0.688667f }, { 1.761f, 0.806f }, { 1.99f, 0.915333f },
    { 2.28f, 1.05467f }, { 2.63f, 1.22533f }, { 3.11f, 1.46267f }, { 3.56f, 1.68933f }, { 4.06f, 1.94467f },
    { 4.51f, 2.17533f }, { 5.14f, 2.50333f }, { 6.12f, 3.01867f }, { 7.03f, 3.504f }, { 8.03f, 4.04f },
};
static constexpr float kPlate2[][2] = {
    { -10, 11.88f }, { -0.83f, 11.88f }, { -0.69f, 11.87f }, { -0.6f, 11.85f }, { -0.5f, 11.79f }, { -0.449f, 11.74f },
    { -0.401f, 11.66f }, { -0.353f, 11.55f }, { -0.299f, 11.36f }, { -0.249f, 11.11f }, { -0.207f, 10.86f },
    { -0.148f, 10.43f }, { -0.0948f, 10 }, { -0.0485f, 9.61f }, { 0, 9.21f }, { 0.1012f, 8.39f }, { 0.1979f, 7.68f },
    { 0.251f, 7.32f }, { 0.304f, 6.98f }, { 0.357f, 6.66f }, { 0.407f, 6.38f }, { 0.45f, 6.14f }, { 0.502f, 5.87f },
    { 0.549f, 5.63f }, { 0.598f, 5.39f }, { 0.654f, 5.13f }, { 0.707f, 4.89f }, { 0.756f, 4.67f }, { 0.803f, 4.47f },
    { 0.851f, 4.28f }, { 0.909f, 4.04f }, { 0.95f, 3.88f }, { 0.998f, 3.7f }, { 1.056f, 3.49f }, { 1.099f, 3.34f },
    { 1.148f, 3.17f }, { 1.207f, 2.98f }, { 1.251f, 2.84f }, { 1.303f, 2.68f }, { 1.351f, 2.53f }, { 1.403f, 2.39f },
    { 1.449f, 2.26f }, { 1.503f, 2.12f }, { 1.55f, 2 }, { 1.603f, 1.879f }, { 1.653f, 1.768f }, { 1.711f, 1.646f },
    { 1.751f, 1.566f }, { 1.799f, 1.474f }, { 1.853f, 1.379f }, { 1.905f, 1.295f }, { 1.953f, 1.224f }, { 2, 1.166f },
    { 2.05f, 1.096f }, { 2.11f, 1.035f }, { 2.2f, 0.959f }, { 2.3f, 0.894f }, { 2.4f, 0.838f }, { 2.5f, 0.794f },
    { 2.6f, 0.757f }, { 2.7f, 0.728f }, { 2.8f, 0.688f }, { 2.9f, 0.675f }, { 3, 0.655f }, { 3.25f, 0.612f },
    { 3.5f, 0.579f }, { 3.75f, 0.552f }, { 4, 0.53f }, { 4.26f, 0.51f }, { 4.5f, 0.494f }, { 4.77f, 0.48f },
    { 5, 0.47f }, { 5.25f, 0.461f }, { 5.52f, 0.452f }, { 5.77f, 0.446f }, { 6.01f, 0.441f }, { 6.54f, 0.436f },
    { 9.98f, 0.446f },
};
static constexpr float kCurrent2[][2] = {
    { -10, -0.0466667f }, { -9.2f, -0.0466667f }, { -8.7f, -0.0466667f }, { -8.05f, -0.04f }, { -7.65f, -0.04f },
    { -7.16f, -0.04f }, { -6.62f, -0.04f }, { -6.13f, -0.0333333f }, { -5.63f, -0.0333333f }, { -5.02f, -0.0333333f },
    { -4.55f, -0.0333333f }, { -4.09f, -0.0333333f }, { -3.52f, -0.0333333f }, { -2.99f, -0.0333333f },
    { -2.43f, -0.0266667f }, { -1.961f, -0.0293333f }, { -1.53f, -0.0286667f }, { -1.309f, -0.028f },
    { -0.972f, -0.0273333f }, { -0.609f, -0.0266667f }, { -0.1659f, -0.0119333f }, { -0.0487f, 0.00626667f },
    { 0, 0.0162f }, { 0.0373f, 0.0249333f }, { 0.09f, 0.0382667f }, { 0.24f, 0.0833333f }, { 0.54f, 0.194f },
    { 0.79f, 0.296667f }, { 1.03f, 0.397333f }, { 1.18f, 0.462667f }, { 1.32f, 0.523333f }, { 1.53f, 0.612667f },
    { 1.68f, 0.680667f }, { 1.92f, 0.786f }, { 2.05f, 0.842667f }, { 2.22f, 0.918f }, { 2.41f, 1.00333f },
    { 2.77f, 1.16667f }, { 3.11f, 1.32533f }, { 3.48f, 1.5f }, { 3.82f, 1.66267f }, { 4.04f, 1.77067f },
    { 4.28f, 1.88733f }, { 4.59f, 2.04067f }, { 4.78f, 2.13533f }, { 5.12f, 2.30533f }, { 5.43f, 2.462f },
    { 5.88f, 2.69133f }, { 6.14f, 2.82533f }, { 6.44f, 2.98f }, { 6.89f, 3.21333f }, { 7.21f, 3.38f },
    { 7.62f, 3.59333f }, { 8.04f, 3.81333f }, { 8.43f, 4.01333f }, { 8.8f, 4.20667f }, { 9.12f, 4.37333f },
    { 9.46f, 4.54667f }, { 10, 4.82667f },
};

// The second plate's highest 11.88 V less its floor of 0.446 V; divided by this, the second
// stage's whole swing is 1.
static constexpr float kVolts = 11.434f; // range of a plate's voltage
static constexpr long kMaxChannels = 8;

namespace {
// A measured curve at even steps from -10 to 10 V: its few corners are rounded by less than 4 mV
class CMeasuredCurve
{
public:
    template <long POINTS>
    explicit CMeasuredCurve(const float (&aPoints)[POINTS][2], float fLowest = -100.0f)
        : m_Curve(Table(aPoints, POINTS, fLowest).data(), kSize, 1.0f)
    {}
    float At(float fVolts, float fAdd = 0.0f) const { return m_Curve.At(fVolts * kScale + 10.0f * kScale, fAdd); }

private:
    // 2048 steps over 20 V make 102.4 cells per volt, so -10 V lies at cell 0, 0 V at 1024 and 10
    // V at 2048.
    static constexpr int kSize = 2049;
    static constexpr float kScale = (kSize - 1) / 20.0f;
    static std::vector<float> Table(const float (*pPoints)[2], long lPoints, float fLowest);

    CLineCurve m_Curve;
};

// Interpolates linearly between the points and holds the end values outside them: kCurrent1 stays
// at 4.04 from 8.03 V upwards.
std::vector<float> CMeasuredCurve::Table(const float (*pPoints)[2], long lPoints, float fLowest)
{
    std::vector<float> vTable(kSize);
    for (int i = 0; i < kSize; ++i) {
        const float x = float(i) / kScale - 10.0f;
        long k = 0;
        while (k < lPoints && pPoints[k][0] < x)
            ++k;
        // The pairs lie flat in memory, so p[-2] and p[-1] are the volts and value of the point
        // before. For kPlate1 at 0.15 V this gives 6.97 - 0.05 * (6.97 - 7.7) / 0.1 = 7.335. The
        // search leaves x above p[-2] and not above p[0], so the divisor is positive.
        const float* const p = pPoints[std::min(k, lPoints - 1)];
        float y = p[1];
        if (k > 0 && k < lPoints)
            y += (x - p[0]) * (p[1] - p[-1]) / (p[0] - p[-2]);
        vTable[i] = std::max(y, fLowest);
    }
    return vTable;
}

struct TTriodes
{
    // The floor of 0.446 removes the dip of kPlate2 to 0.436 near 6.5 V, so that the curve falls
    // and then stays level instead of rising again.
    CMeasuredCurve m_Plate1{ kPlate1 }, m_Current1{ kCurrent1 }, m_Plate2{ kPlate2, 0.446f }, m_Current2{ kCurrent2 };
};

// Built on the first call and shared by all instances. A CTubeProc without a curve makes that call
// in its constructor, so processing finds the tables ready.
const TTriodes& Triodes()
{
    static const TForever<TTriodes> s_Triodes;
    return *s_Triodes;
}
}

// The exponentials keep both weights between 0 and 1 at any sample rate; at 48 kHz they are about
// 0.042 for the capacitors and 0.0006 for the controls.
CTubeProc::CTubeProc(CProcData& procData, long lChannels, std::span<const float> curve)
    : CGen(procData), m_Oversampling(procData, lChannels, 4, 7),
      m_fCoupling(1.0f - std::exp(-2.0f * float(M_PI) * 331.0f / procData.m_fFs)),
      m_fSmoothing(1.0f - std::exp(-2300.0f / (80.0f * procData.m_fFs)))
{
    if (lChannels > kMaxChannels)
        throw std::invalid_argument("CTubeProc: more than eight channels");
    for (long c = 0; c < lChannels; ++c) {
        m_vChannels.push_back(std::make_unique<TChannel>(procData));
        TChannel& channel = *m_vChannels.back();
        const float aHz[2] = { 10.0f, 5.0f };
        CBiquad* const apFilters[2] = { &channel.m_HighPassIn, &channel.m_HighPassOut };
        for (int i = 0; i < 2; ++i) {
            apFilters[i]->SetType(eBQHighPass1);
            apFilters[i]->SetFrequency(std::min(0.45f * procData.m_fFs, aHz[i]));
        }
        SetOutput(c, nullptr);
    }
    if (!curve.empty()) {
        // Extra cells at the ends, one before and two behind, give the cubic its neighbours there:
        // three points become six cells, while the size passed on stays 3.
        std::vector<float> vCells(curve.begin(), curve.end());
        vCells.insert(vCells.begin(), curve.front());
        vCells.insert(vCells.end(), 2, curve.back());
        m_vCurve.emplace_back(vCells.data(), int(curve.size()));
        m_fRestOutput = m_vCurve[0].At(0.5f * m_vCurve[0].Last());
    } else {
        // The capacitors settle here without a signal, so that silence gives silence
        const TTriodes& triodes = Triodes();
        // The same capacitor steps as in RunTubes with an input of 0, repeated until hardly any
        // current flows. The first capacitor ends near 0.09 V; its plate then stands at about 9.22
        // V, and the second capacitor ends near 9.31 V, which leaves the second grid at about
        // -0.09 V.
        for (int i = 0; i < 5000; ++i) {
            const float fPlate = triodes.m_Plate1.At(-m_Rest.m_fFirst);
            m_Rest.m_fFirst += m_fCoupling * triodes.m_Current1.At(-m_Rest.m_fFirst);
            m_Rest.m_fSecond += m_fCoupling * triodes.m_Current2.At(fPlate - m_Rest.m_fSecond);
        }
    }
    Reset();
}

void CTubeProc::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && lChannel < long(m_vChannels.size()))
        m_vChannels[lChannel]->m_HighPassIn.SetInput(0, pBuffer);
}

void CTubeProc::SetOutput(long lChannel, float* pBuffer)
{
    if (lChannel < 0 || lChannel >= long(m_vChannels.size()))
        return;
    TChannel& channel = *m_vChannels[lChannel];
    // The first filter writes here, and the stages and the second filter then work in place.
    channel.m_pOutput = Out(pBuffer);
    channel.m_HighPassIn.SetOutput(0, channel.m_pOutput);
    channel.m_HighPassOut.SetInput(0, channel.m_pOutput);
    channel.m_HighPassOut.SetOutput(0, channel.m_pOutput);
}

void CTubeProc::SetDrive(float fdB, bool bAtOnce) { m_Drive.Set(GainFromDb(fdB), bAtOnce); }

// A bias of 0 still adds 0.1 * 0.5 * 11.434 = 0.57 V to the second grid; 1 adds 6.29 V.
void CTubeProc::SetBias(float fBias, bool bAtOnce) { m_Bias.Set((std::abs(fBias) + 0.1f) * 0.5f * kVolts, bAtOnce); }

void CTubeProc::SetLevel(float fdB, bool bAtOnce) { m_Level.Set(GainFromDb(fdB), bAtOnce); }

void CTubeProc::Reset()
{
    // The controls arrive at their targets first, because the output at rest below is worked out
    // from the bias value.
    for (TControl* p : { &m_Drive, &m_Bias, &m_Level })
        p->m_fValue = p->m_fTarget;
    m_Oversampling.Reset();
    for (auto& pChannel : m_vChannels) {
        pChannel->m_HighPassIn.Reset();
        pChannel->m_HighPassOut.Reset();
        pChannel->m_State = m_Rest;
    }
    if (m_vCurve.empty()) {
        const TTriodes& triodes = Triodes();
        // A bias that glides on later shifts the output at rest, but this value stays until the
        // next reset; the output's high-pass takes out the constant difference.
        m_fRestOutput = triodes.m_Plate2.At(m_Bias.m_fValue + triodes.m_Plate1.At(-m_Rest.m_fFirst) - m_Rest.m_fSecond);
    }
}

void CTubeProc::RunTubes(TState& state, TControl& drive, TControl& bias, float* pSound, long lFrames) const
{
    const TTriodes& triodes = Triodes();
    const float fCoupling = m_fCoupling, fSmoothing = m_fSmoothing, fRest = m_fRestOutput;
    float fFirst = state.m_fFirst, fSecond = state.m_fSecond;
    const auto first = [&](float fIn) {
        // The grid sees the signal less the capacitor's voltage. It draws about 0.45 at 1 V but
        // only -0.21 at -1 V, so loud sound charges the capacitor and pushes the grid down until
        // it has discharged again.
        const float fGrid = drive.Move(fSmoothing) * fIn - fFirst;
        fFirst += fCoupling * triodes.m_Current1.At(fGrid);
        return triodes.m_Plate1.At(fGrid);
    };
    // The first stage is one sample ahead, so that neither waits for the other
    float fPlate = first(pSound[0]);
    for (long i = 0; i < lFrames; ++i) {
        // The last frame has no next sample, and its 0 is not used: the next call computes its own
        // first value. lFrames must be at least 1, as pSound[0] is read before the loop.
        const float fNext = i + 1 < lFrames ? first(pSound[i + 1]) : 0.0f, fGrid = fPlate - fSecond;
        fSecond += fCoupling * triodes.m_Current2.At(fGrid);
        // The bias reaches the plate curve but not the grid current, so the capacitors' resting
        // voltages don't depend on it and m_Rest holds for every bias.
        pSound[i] = (triodes.m_Plate2.At(bias.Move(fSmoothing) + fGrid) - fRest) * (1.0f / kVolts);
        fPlate = fNext;
    }
    // A NaN or an infinity would stay in the capacitors for good, so the next block starts from
    // rest instead. The sum tests both at once, since infinities of opposite sign add up to NaN.
    state = std::isfinite(fFirst + fSecond) ? TState{ fFirst, fSecond } : m_Rest;
}

void CTubeProc::RunCurve(TControl& drive, TControl& bias, float* pSound, long lFrames) const
{
    const CCubicCurve& curve = m_vCurve[0];
    const float fHalf = 0.5f * curve.Last();
    for (long i = 0; i < lFrames; ++i) {
        const float fIn = bias.Move(m_fSmoothing) + drive.Move(m_fSmoothing) * pSound[i];
        // Inputs from -1 to 1 cover the curve from 0 to Last(), with 0 in its middle.
        pSound[i] = curve.At(fIn * fHalf + fHalf) - m_fRestOutput;
    }
}

void CTubeProc::Process()
{
    const long lFrames = long(m_pProcData.m_lFrames);
    TControl drive = m_Drive, bias = m_Bias, level = m_Level;
    for (long c = 0; c < long(m_vChannels.size()); ++c) {
        TChannel& channel = *m_vChannels[c];
        drive = m_Drive; // all channels glide the same way
        bias = m_Bias;
        level = m_Level;
        channel.m_HighPassIn.Process();
        m_Oversampling.Process(c, channel.m_pOutput, [&](float* pSound, long lHighFrames) {
            if (m_vCurve.empty())
                RunTubes(channel.m_State, drive, bias, pSound, lHighFrames);
            else
                RunCurve(drive, bias, pSound, lHighFrames);
        });
        channel.m_HighPassOut.Process();
        for (long i = 0; i < lFrames; ++i)
            channel.m_pOutput[i] *= level.Move(m_fSmoothing);
    }
    // Stored only after the last channel; stored inside the loop, the second channel would begin
    // its glide where the first one ended.
    m_Drive = drive;
    m_Bias = bias;
    m_Level = level;
}

// m_Data is declared before m_Proc and so is complete when m_Proc takes it. The exception for more
// than eight channels passes through here.
CTubeProcFX::CTubeProcFX(float fFs, long lChannels, long lMaxFrames, std::span<const float> curve)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_Data(lMaxFrames, fFs, 0.0004f),
      m_Proc(m_Data, lChannels, curve)
{}

long CTubeProcFX::OnProcess(TProcessInfo* pInfo)
{
    Node_Processing(pInfo, m_Data, m_Proc);
    return pInfo->m_lFrames;
}
}
