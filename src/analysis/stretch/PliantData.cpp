/*
 * Turns a pitch chunk into a list of period marks that steps through the recording, with negative
 * marks where there is no pitch. The result leaves as an untyped pointer that the caller owns
 * until DestroyPliantData. NextPeriodMark finds a following mark from pitch data alone, by the
 * same distances.
 */
#include "analysis/stretch/PliantData.h"
#include "analysis/stretch/ElasticAudio.h"
#include "platform/AudioChunks.h"
#include "platform/FileRef.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr float kShortest = 0.002f, kLongest = 0.01f; // periods where there is no pitch, in seconds

static float MarkDistance(float fPeriod, float fFs)
{
    if (fPeriod > 0.0f)
        return std::max(fPeriod, 2.0f);
    float f = -fPeriod;
    if (!(f > 0.0f) || !std::isfinite(f))
        return kShortest * fFs;
    // Doubling or halving brings the period into range, which spans more than an octave, so
    // neither loop can overshoot. At 48000 Hz the range is 96 to 480 frames: 30 becomes 120, and
    // 1000 becomes 250.
    while (f < kShortest * fFs)
        f *= 2.0f;
    while (f > kLongest * fFs)
        f *= 0.5f;
    return f;
}

void* CElasticAudio::CreatePliantDataFromPitchChunk(CChunkData& chunk, unsigned long long ullFileToRegion, float fFs)
{
    auto pData = std::make_unique<tEAPliantData>();
    pData->pPitchChunk = CEAPitchChunk::Create(chunk);
    if (!pData->pPitchChunk || !(fFs > 0.0f))
        return nullptr;
    CEAPitchChunk const& pitch = *pData->pPitchChunk;
    unsigned long uHop = 0;
    const std::vector<float> vPeriods = pitch.CreatePitchBuffer(uHop);
    const double dStart = double(ullFileToRegion), dFrames = double(pitch.HopSize()) * double(pitch.NumDates());

    std::vector<double>& vMarks = pData->vMarks;
    vMarks.push_back(dStart);
    double dPhase = 0.0; // of a period, at the start of each step
    for (size_t i = 0; i < vPeriods.size() && uHop; ++i) {
        const double dPeriod = double(MarkDistance(vPeriods[i], fFs)), dFrom = double(i) * double(uHop);
        const double dTo = std::min(dFrom + double(uHop), dFrames);
        // The part of a period that has passed carries over when the period changes. With steps of
        // 100 and periods of 80 and then 40, the first step marks 80 and ends at phase 0.25, so
        // the next mark is 100 + 0.75 * 40 = 130.
        double dMark = dFrom + (1.0 - dPhase) * dPeriod;
        for (; dMark < dTo; dMark += dPeriod)
            vMarks.push_back(vPeriods[i] < 0.0f ? -(dStart + dMark) : dStart + dMark);
        dPhase = 1.0 - (dMark - dTo) / dPeriod;
    }
    vMarks.push_back(dStart + dFrames - 1.0);
    return pData.release();
}

double NextPeriodMark(EAPitchProvider const& pitch, double dMark, unsigned uFrames, float fFs)
{
    // The sign of dMark only tells of missing pitch, so its magnitude is the position. Behind the
    // end, the last frame's period goes on: the caller has to stop by itself.
    const float fPeriod = pitch.PeriodForFrame(std::min(unsigned(std::abs(dMark)), std::max(uFrames, 1u) - 1));
    const double dNext = std::abs(dMark) + double(std::max(MarkDistance(fPeriod, fFs), 2.0f));
    return fPeriod < 0.0f ? -dNext : dNext;
}

void CElasticAudio::DestroyPliantData(void*& pData)
{
    delete static_cast<tEAPliantData*>(pData);
    pData = nullptr;
}

bool ElasticAudioUtils::PitchChunkNeedsConversion(CFileRef& file) { return !CEAPitchChunk::CreateFromFile(file); }
}
