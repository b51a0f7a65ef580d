/*
 * Turns seeded noise into a reverb response, block by block. The constructor settles the length,
 * paths, buffers, generators and delays that the fill methods rely on. In each block generator 0
 * makes the treble that the paths share, then bass from the paths' own generators and filters is
 * added; a lone path takes the raw noise instead. What paths cut short at the split lack is
 * gathered in one common buffer. Generators and filters carry their state from block to block, so
 * blocks must run in order from the start.
 */
#include "effects/reverb/convolution/ResponseSynthesis.h"
#include "dsp/RandomSequence.h"
#include "dsp/filters/OnePole.h"
#include "effects/reverb/convolution/EnergyCompensation.h"
#include "effects/reverb/convolution/ResponseSettings.h"
#include "effects/reverb/convolution/ReverbSpeakers.h"
#include "platform/SpeakerLayouts.h"
#include "platform/SystemServices.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <iterator>
#include <new>

inline namespace vxdsp {

// Stored sounds rely on them
static constexpr uint32_t kSeeds[] = { 4031238955u, 3546207083u, 961418155u, 2855165643u,
                                       3774069227u, 2179343627u, 894279723u, 2809277259u };

// Generator 0 is the treble, the paths follow from 1, and one more serves the unheard part. Up to
// six paths thus need just the table: 6 + 2 = 8. Changing either branch changes the noise of
// stored sounds.
static uint32_t SeedOf(size_t uGenerator)
{
    if (uGenerator < std::size(kSeeds))
        return kSeeds[uGenerator];
    uint64_t u = uint64_t(uGenerator) * 0x9E3779B97F4A7C15u; // neighbours get unrelated seeds
    u = (u ^ (u >> 30)) * 0xBF58476D1CE4E5B9u;
    u = (u ^ (u >> 27)) * 0x94D049BB133111EBu;
    return uint32_t(u >> 32);
}

namespace {
// How reflections follow each other, in samples
struct TReflections
{
    TReflections(TResponseSettings const& s, float fFs)
        : m_bOn(s.m_bReflections), m_fFirst(0.001f * s.m_fFirstSpacing * fFs), m_fLast(0.001f * s.m_fLastSpacing * fFs)
    {
        // Compares milliseconds with samples: stored sounds rely on it
        const float fLonger = s.m_fFirstSpacing > m_fLast ? s.m_fFirstSpacing : s.m_fLastSpacing;
        m_fFade = Weight(0.005f * s.m_fReflectionShape * fLonger, fFs);
        m_fPace = Weight(5.0f * s.m_fRampTime * s.m_fSeconds, fFs);
    }
    static float Weight(float fMilliseconds, float fFs) // of a step: 90 % of the way in this time
    {
        // 2300 is about 1000 times ln 10. At 48000 Hz, 10 ms are 480 samples: the weight is 1 -
        // exp(-2300 / 480000), about 0.0048, and after 480 steps about a tenth of the distance is
        // left. A time of 0 gives 1, a jump in one step, and avoids dividing by zero.
        return fMilliseconds > 0.0f ? 1.0f - std::exp(-2300.0f / (fFs * fMilliseconds)) : 1.0f;
    }

    bool m_bOn;
    float m_fFirst, m_fLast, m_fFade, m_fPace;
};

// Keeps a reference to the reflections, so their owner must outlive it and stay in place.
class CReflectionNoise
{
public:
    CReflectionNoise(uint32_t uSeed, TReflections const& r)
        : m_Noise{ uSeed }, m_Gaps{ uSeed }, m_Reflections(r), m_fSpacing(r.m_fFirst)
    {}
    void Skip(long lFrames)
    {
        // Closed form of the step that Fill takes per frame: the distance to the last spacing
        // shrinks by the factor 1 - pace. Generators, level and gap stay as they are. A path that
        // begins late thus starts with the spacing that belongs to its place in the response.
        m_fSpacing = m_Reflections.m_fLast +
                     (m_fSpacing - m_Reflections.m_fLast) * std::pow(1.0f - m_Reflections.m_fPace, float(lFrames));
    }
    void Fill(float* pOut, long lFrames)
    {
        for (long i = 0; i < lFrames; ++i) {
            // The gap starts at 0, so the very first frame begins a burst. With a spacing of 100
            // and a random value of -0.3 the next burst follows 30 frames later. A gap of 0 or 1
            // restarts the level at the next frame.
            if (--m_lGap <= 0) {
                m_lGap = long(m_fSpacing * std::abs(m_Gaps()) + 0.5f);
                m_fLevel = 1.0f;
            }
            const float fNoise = 0.01f * m_Noise();
            pOut[i] = m_Reflections.m_bOn ? fNoise * m_fLevel : fNoise;
            // Falls towards 1e-10 rather than 0, which keeps the level out of the slow denormal
            // numbers.
            m_fLevel += (1e-10f - m_fLevel) * m_Reflections.m_fFade;
            m_fSpacing += (m_Reflections.m_fLast - m_fSpacing) * m_Reflections.m_fPace;
        }
    }

private:
    TRandomSequence m_Noise, m_Gaps;
    TReflections const& m_Reflections;
    float m_fSpacing, m_fLevel = 1.0f;
    long m_lGap = 0;
};
}

// Empty paths from every source to every speaker. LFE channels have none.
static std::vector<TResponsePath> MakePaths(TReverbSpeakers const& speakers)
{
    std::vector<TResponsePath> vPaths;
    const auto isLFE = [](TReverbSpeakers::TSpeaker const& s) { return s.m_iID == kSpeakerLFE; };
    for (long i = 0; i < speakers.Inputs(); ++i)
        for (long j = 0; j < speakers.Outputs(); ++j)
            if (!isLFE(speakers.m_vIn[i]) && !isLFE(speakers.m_vOut[j]))
                vPaths.push_back({ i, j, {} });
    // The source number Inputs() stands for the sum of both inputs. Two inputs and six outputs,
    // one of them LFE and one C but none Cs, give 2 * 5 + 1 = 11 paths.
    if (speakers.IsUpmix())
        for (int iID : { kSpeakerC, kSpeakerCs })
            if (const long lSink = speakers.FindOutput(iID); lSink >= 0)
                vPaths.push_back({ speakers.Inputs(), lSink, {} });
    return vPaths;
}

// Sources stand where their speakers do, on a circle around the listener
static std::vector<long> DelaysOf(std::vector<TResponsePath> const& vPaths, TReverbSpeakers const& speakers,
                                  float fFramesPerUnit)
{
    std::vector<long> vDelays;
    for (TResponsePath const& path : vPaths) {
        const bool bSum = path.m_lSource == speakers.Inputs();
        const float fSource = bSum ? 0.0f : speakers.m_vIn[path.m_lSource].m_fAngle;
        // Half the angle between both, for the length of the chord: on a circle of radius 3 it is
        // 6 * sin(half). A source at -30 and a speaker at 30 degrees are 6 * sin(30) = 3 units
        // apart. The sum counts as standing in front, at 0.
        const float fHalf = 0.5f * float(M_PI) / 180.0f * (fSource - speakers.m_vOut[path.m_lSink].m_fAngle);
        vDelays.push_back(long(fFramesPerUnit * 6.0f * std::abs(std::sin(fHalf)) + 0.5f));
    }
    // Needs at least one path. Taking off the shortest delay lets the nearest path begin at frame
    // 0.
    const long lShortest = *std::min_element(vDelays.begin(), vDelays.end());
    for (long& l : vDelays)
        l -= lShortest;
    return vDelays;
}

namespace {
class CSynthesis
{
public:
    CSynthesis(TResponseSettings const& settings, TReverbSpeakers const& speakers, float fFs);
    TResponse Run();

private:
    static constexpr long kBlock = 2048;

    void Allocate(TResponseSettings const& s, TReverbSpeakers const& speakers, float fFs);
    // Generator and filter 0 belong to the treble, hence the shift by one. A uPath equal to the
    // number of paths picks the last pair, which belongs to the unheard part.
    void Bass(size_t uPath, float* pOut, long lFrames)
    {
        m_vNoises[uPath + 1].Fill(pOut, lFrames);
        m_vFilters[uPath + 1].LowPass(m_Weight, pOut, lFrames);
    }
    void FillPair(long lStart, long lFrames);
    void FillPaths(long lStart, long lFrames);
    void FillUnheard(long lStart, long lFrames);

    TResponse m_Response;
    const long m_lLength;
    long m_lShort;       // length of the paths that end at the split; of a reversed response they keep the end
    long m_lUnheard = 0; // start of the part that they leave out
    float m_fSpread;
    TReflections m_Reflections;
    TRamp m_Weight;
    std::vector<CReflectionNoise> m_vNoises; // for the treble, for each path, and for the part that paths leave out
    std::vector<COnePole> m_vFilters;
    std::vector<long> m_vDelays;
    float m_aTreble[kBlock], m_aBass[kBlock], m_aOther[kBlock];
};
}

// The length is at least one frame: 48000 Hz, 2 s, size 0.5 and decay 1 give 48000. Allocate reads
// the split and the paths, so both must be set before it. Up to two paths get no delays.
CSynthesis::CSynthesis(TResponseSettings const& s, TReverbSpeakers const& speakers, float fFs)
    : m_lLength(std::max(long(double(fFs) * s.m_fSeconds * s.m_fSize * s.m_Volume.m_fDecay + 0.5), 1L)),
      m_lShort(m_lLength), m_fSpread(s.m_fSpread), m_Reflections(s, fFs)
{
    m_Response.m_bPerSource = speakers.Inputs() > 1;
    m_Response.m_fSeconds = s.m_fSeconds;
    m_Response.m_lSplit = long(s.m_fDefinition * float(m_lLength));
    m_Response.m_vPaths = MakePaths(speakers);
    Allocate(s, speakers, fFs);
    const size_t uPaths = m_Response.m_vPaths.size();
    for (size_t i = 0; i < uPaths + 2; ++i)
        m_vNoises.emplace_back(SeedOf(i) + uint32_t(s.m_iSeed), m_Reflections);
    m_vFilters.resize(uPaths + 2);
    const float fWeight = COnePole::Weight(s.m_fCrossover, fFs);
    m_Weight = { fWeight, 0.0f, fWeight, 0 };
    if (uPaths > 2)
        m_vDelays = DelaysOf(m_Response.m_vPaths, speakers, 0.1f * s.m_fSpread * fFs);
}

// With many speakers nearly all paths end at the split: there is no need to make the rest of them
void CSynthesis::Allocate(TResponseSettings const& s, TReverbSpeakers const& speakers, float fFs)
{
    if (m_Response.m_bPerSource)
        m_lShort = std::min(m_Response.m_lSplit + SumWindow(fFs), m_lLength);
    size_t uSamples = 0;
    // A path stays whole if its source is the one that its speaker belongs to; the others end at
    // the split, plus the window in which they pass into the sum.
    const auto length = [&](TResponsePath const& path) {
        return size_t(speakers.SourceOf(path.m_lSink) == path.m_lSource ? m_lLength : m_lShort);
    };
    for (TResponsePath const& path : m_Response.m_vPaths)
        uSamples += length(path);
    // Asked before the first buffer is made, so that a response too large fails early. The extra
    // m_lLength is room for the unheard part, counted even if there is none.
    if (!HVHardwareUtilities_HasEnoughMemoryFor(sizeof(float) * (uSamples + size_t(m_lLength))))
        throw std::bad_alloc();
    for (TResponsePath& path : m_Response.m_vPaths) {
        path.m_vSamples.resize(length(path));
        // With 96000 frames in all and 20000 in a short path, a reversed response keeps frames
        // 76000 to 95999 of it and leaves out the first 76000. Otherwise it keeps the first 20000.
        path.m_lStart = s.m_bReverse ? m_lLength - long(path.m_vSamples.size()) : 0;
    }
    if (m_lShort < m_lLength)
        m_Response.m_Unheard.m_vSamples.resize(size_t(m_lLength));
    m_lUnheard = s.m_bReverse ? 0 : m_lShort;
}

// Two paths spread by subtracting the sum of both basses from each
void CSynthesis::FillPair(long lStart, long lFrames)
{
    Bass(0, m_aBass, lFrames);
    Bass(1, m_aOther, lFrames);
    // With a spread of 0 the basses stay independent. With 0.5 they become opposites: the gain is
    // 1.2071, and the paths get 0.5 * (a - b) and 0.5 * (b - a) times it.
    const float fGain = 1.0f + 0.4142f * m_fSpread;
    float *const pFirst = m_Response.m_vPaths[0].m_vSamples.data() + lStart,
                 *const pSecond = m_Response.m_vPaths[1].m_vSamples.data() + lStart;
    for (long i = 0; i < lFrames; ++i) {
        const float fMiddle = m_fSpread * (m_aBass[i] + m_aOther[i]);
        pFirst[i] = m_aTreble[i] + fGain * (m_aBass[i] - fMiddle);
        pSecond[i] = m_aTreble[i] + fGain * (m_aOther[i] - fMiddle);
    }
}

void CSynthesis::FillPaths(long lStart, long lFrames)
{
    for (size_t i = 0; i < m_vDelays.size(); ++i) {
        // The part of the block that falls into the path, as block indices, and where it goes.
        // Treble and bass are delayed together, by writing them later.
        const auto [lFirst, lLast, pTo] = m_Response.m_vPaths[i].Meet(lStart + m_vDelays[i], lFrames);
        if (lFirst == lLast) {
            m_vNoises[i + 1].Skip(lFrames);
            continue;
        }
        Bass(i, m_aBass, lFrames);
        Vec::Add(m_aTreble + lFirst, m_aBass + lFirst, pTo, Vec::TLen(lLast - lFirst));
    }
}

// Adds the part that the shorter paths leave out: the treble of each, and noise as loud as the bass of them all
void CSynthesis::FillUnheard(long lStart, long lFrames)
{
    const long lEnd = m_lUnheard + m_lLength - m_lShort;
    long lPaths = 0;
    // Clips a block placed at lPlace to the range left out. If that begins at 20000, a block of
    // 2048 frames at 19000 adds its frames from 1000 on. The lower bound lFirst keeps the count
    // from going negative, and the minimum keeps the pointer within the buffer.
    const auto add = [&](float const* pFrom, float fGain, long lPlace) {
        const long lFirst = std::clamp(m_lUnheard - lPlace, 0L, lFrames),
                   lLast = std::clamp(lEnd - lPlace, lFirst, lFrames);
        float* const pTo = m_Response.m_Unheard.m_vSamples.data() + std::min(lPlace + lFirst, m_lLength);
        Vec::ScaleAdd(pFrom + lFirst, fGain, pTo, pTo, Vec::TLen(lLast - lFirst));
    };
    for (size_t i = 0; i < m_vDelays.size(); ++i)
        if (long(m_Response.m_vPaths[i].m_vSamples.size()) < m_lLength) {
            add(m_aTreble, 1.0f, lStart + m_vDelays[i]);
            ++lPaths;
        }
    Bass(m_vDelays.size(), m_aBass, lFrames);
    // Independent noises add up in power: nine paths sound as loud as one noise times 3.
    add(m_aBass, std::sqrt(float(lPaths)), lStart);
}

TResponse CSynthesis::Run()
{
    const size_t uPaths = m_Response.m_vPaths.size();
    for (long lDone = 0, n; lDone < m_lLength; lDone += n) {
        n = std::min(m_lLength - lDone, kBlock);
        m_vNoises[0].Fill(m_aTreble, n);
        if (uPaths == 1) {
            Vec::Copy(m_aTreble, m_Response.m_vPaths[0].m_vSamples.data() + lDone, Vec::TLen(n));
            continue;
        }
        m_vFilters[0].HighPass(m_Weight, m_aTreble, n);
        if (uPaths == 2)
            FillPair(lDone, n);
        else
            FillPaths(lDone, n);
        if (m_lShort < m_lLength)
            FillUnheard(lDone, n);
    }
    // Hands the buffers over, so an object can run just once.
    return std::move(m_Response);
}

TResponse SynthesizeResponse(TResponseSettings const& settings, TReverbSpeakers const& speakers, float fFs)
{
    return CSynthesis(settings, speakers, fFs).Run();
}
}
