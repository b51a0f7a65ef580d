/*
 * Draws two cycles of a tremolo's level for the speakers of a bus, without the LFE, and returns
 * the curves and handle places in one dictionary. MakeTremoloGraph takes each channel's offset and
 * loud share from CTremolo::PartOfChannel, then steps a phase through the points and lets a
 * smoothed gate follow it. Each channel gets its curve and the ends of its loud parts, while the
 * handles for offset and symmetry come from the first channel alone.
 */
#include "effects/modulation/TremoloGraph.h"
#include "framework/Smoothing.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr long kMostPoints = 10000;

// The speakers without the LFE: the lower ones first, each layer from left to right with the rear speaker at the end
static std::vector<long> ShownChannels(TAudioBusFormat eFormat)
{
    int const* const pIDs = ChannelIDsForFormat(eFormat);
    std::vector<long> v;
    for (long c = 0; pIDs[c] >= 0; ++c)
        if (pIDs[c] != kSpeakerLFE)
            v.push_back(c);
    // Elevation is compared first and the angle second; speakers at the same place keep their bus
    // order. The sorted values are positions in the bus, not speaker IDs, because PartOfChannel is
    // asked by position.
    std::stable_sort(v.begin(), v.end(), [=](long a, long b) {
        const auto place = [=](long c) {
            return std::pair(GetElevationAngleForChannel(eFormat, pIDs[c]), GetAngleForChannel(eFormat, pIDs[c]));
        };
        return place(a) < place(b);
    });
    return v;
}

static void Append(KolxRef<__KolxArray>& array, float f) { array->Append(KolxAdopt(KolxNumberWithFloat(f)).Get()); }

KolxRef<__KolxDictionary> MakeTremoloGraph(const CTremolo::TSettings& s, TAudioBusFormat eFormat, long lPoints)
{
    lPoints = std::min(lPoints, kMostPoints);
    if (lPoints < 1)
        return {};
    const auto pGraph = KolxAdopt(__KolxDictionary::CreateMutable());
    auto pChannels = KolxAdopt(__KolxArray::CreateMutable()), pStarts = KolxAdopt(__KolxArray::CreateMutable()),
         pPeaks = KolxAdopt(__KolxArray::CreateMutable());
    CSurroundPhase phase(eFormat);
    std::vector<float> vX(static_cast<size_t>(lPoints)), vY(vX.size());
    for (size_t i = 0; i < vX.size(); ++i)
        vX[i] = float(i) / float(lPoints);
    float fLastPeak = 0.0f;
    bool bFirst = true;
    for (const long c : ShownChannels(eFormat)) {
        const auto [fOffset, fLoud] = CTremolo::PartOfChannel(s, phase, c, NumChannelsForFormat(eFormat));
        const float fSteps = 5.0f * s.m_fSmoothing * float(lPoints), fDepth = 0.01f * s.m_fDepth;
        const float fFall = SmoothingWeight(fSteps * fLoud, 1.0f),
                    fRise = SmoothingWeight(fSteps * (1.0f - fLoud), 1.0f);
        auto pEdges = KolxAdopt(__KolxArray::CreateMutable());
        // With no channel offset, -90 degrees gives -0.25 cycles, and taking off the floor turns
        // that into 0.75. The wrap in the loop takes off one cycle at most, so the phase has to
        // start below 1.
        float fPhase = s.m_fOffset / 360.0f + fOffset, fGate = 0.0f;
        fPhase -= std::floor(fPhase);
        bool bWasLoud = false;                      // so that a loud part at the very start counts as one that begins
        for (long i = -lPoints; i < lPoints; ++i) { // the first half only settles the level
            // With 200 points a step is 0.01 cycles, so the drawn points span two cycles.
            fPhase += 2.0f / float(lPoints);
            fPhase -= fPhase > 1.0f ? 1.0f : 0.0f;
            const bool bLoud = fPhase <= fLoud;
            fGate += bLoud ? -fFall * fGate : fRise * (fDepth - fGate);
            if (i >= 0)
                vY[i] = 1.0f - fGate;
            if (i > 0) {
                const float fX = vX[size_t(i) - 1];
                if (!bLoud && bWasLoud)
                    Append(pEdges, fX);
                if (bLoud && !bWasLoud && bFirst)
                    Append(pStarts, fX);
                // A peak shows only once the level falls again, so it is placed one point back. A
                // flat curve has none, which leaves fLastPeak at 0.
                if (bFirst && i > 1 && vY[size_t(i) - 2] <= vY[size_t(i) - 1] && vY[size_t(i) - 1] > vY[i]) {
                    Append(pPeaks, fX);
                    fLastPeak = vY[size_t(i) - 1];
                }
                bWasLoud = bLoud;
            }
        }
        const auto pChannel = KolxAdopt(__KolxDictionary::CreateMutable());
        pChannel->Put("x", __KolxData::Create(vX.data(), long(vX.size() * sizeof(float))));
        pChannel->Put("y", __KolxData::Create(vY.data(), long(vY.size() * sizeof(float))));
        pChannel->Set("phaseX", pEdges.Get());
        pChannels->Append(pChannel.Get());
        bFirst = false;
    }
    pGraph->Set("channels", pChannels.Get());
    pGraph->Set("offsetX", pStarts.Get());
    pGraph->Set("symmetryX", pPeaks.Get());
    pGraph->Put("symmetryY", KolxNumberWithFloat(fLastPeak));
    return pGraph;
}
}
