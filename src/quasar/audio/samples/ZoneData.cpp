/*
 * Keeps a zone's sound in two forms: short-time spectra, and partials that change over time.
 * Spectra lie in packed byte records or, in legacy mode, in an envelope with one point a frame;
 * switchOffLegacyMode turns the second kind into the first. The right channel's records begin
 * after all of the left's, so a new number of frames also moves them, and the mask is laid out in
 * the same way. stereo, legacyMode and hasMask decide which containers are resized and how, so
 * they have to be right before that.
 */
#include "quasar/audio/samples/ZoneData.h"
#include "platform/Memory.h"
#include <algorithm>
#include <atomic>
#include <cmath>

namespace QuasarAudioLib2 {

// Resizes two blocks of equal size, one after the other. The second one moves
static void ResizeHalves(std::vector<uint8_t>& v, size_t uOld, size_t uNew)
{
    // Shrinking moves the second block down before the resize cuts it off, while growing needs the
    // room first. From 4 to 6 bytes each, bytes 4 to 7 go to 6 to 9, then 4 and 5, which still
    // hold old data, are cleared; the resize has already zeroed 10 and 11.
    if (uNew < uOld)
        std::memmove(v.data() + uNew, v.data() + uOld, uNew);
    v.resize(2 * uNew);
    if (uNew > uOld && uOld > 0) {
        std::memmove(v.data() + uNew, v.data() + uOld, uOld);
        std::memset(v.data() + uOld, 0, uNew - uOld);
    }
}

void SpectralAmpsPhasesAndFreqs::setNumFrames(int iFrames)
{
    iFrames = std::max(iFrames, 0);
    const size_t uOld = size_t(numFrames) * size_t(frameBytes), uNew = size_t(iFrames) * size_t(frameBytes);
    if (numChannels == 2)
        ResizeHalves(frameData, uOld, uNew);
    else
        frameData.resize(uNew);
    // Set last: the old size above comes from it, and record finds the right channel with it.
    numFrames = iFrames;
}

float SpectralAmpsPhasesAndFreqs::getAmpTotal(int iFrame, int iChannel) const
{
    uint8_t const* p = record(iFrame, iChannel);
    // 64 bits hold the sum: 1024 codes of 32 bits need at most 42.
    uint64_t uSum = 0;
    for (int i = 0; i < halfFftSize; ++i)
        uSum += ampCode(p, i);
    return float(uSum) * (ampScale * 0x1p-32f);
}

void SpectralAmpsPhasesAndFreqs::getAmpsTotal(int iFrame, int iChannel, float& fBefore, float& fHere,
                                              float& fAfter) const
{
    fBefore = getAmpTotal(iFrame - 1, iChannel);
    fHere = getAmpTotal(iFrame, iChannel);
    fAfter = getAmpTotal(iFrame + 1, iChannel);
}

ZoneSpectralData::ZoneSpectralData(int iBins) : SpectralAmpsPhasesAndFreqs(iBins)
{
    clearData(iBins, 2, false);
    stereo = true;
}

// Empties the curve. Its memory goes when points get another size: they would fill it differently.
static void Shape(Envelope& envelope, int iValues)
{
    envelope.clear();
    if (envelope.getNumValuesPerPoint() != iValues)
        envelope.resize(0, iValues);
}

// iBins only shapes the envelopes; records keep the size fixed at construction. A legacy point
// holds three values per bin and channel: 6150 for 1024 bins above bin 0 in stereo.
void ZoneSpectralData::clearData(int iBins, int iChannels, bool bLegacy)
{
    numFrames = 0;
    numChannels = iChannels;
    frameData.clear();
    ampScale = float(halfFftSize);
    legacyMode = bLegacy;
    Shape(onsetPhases, iChannels * (iBins + 1));
    Shape(legacyFrames, bLegacy ? 3 * iChannels * (iBins + 1) : legacyFrames.getNumValuesPerPoint());
    for (int i = 0; i < 2; ++i) {
        frameBinValues[i].clear();
        peakBins[i].clear();
    }
    mask.clear();
}

// In legacy mode frames are only added: a smaller number leaves the envelope as it is. New frames
// are silent but carry each bin's own frequency, such as 11025 Hz for bin 512 of 1025.
void ZoneSpectralData::setNumFrames(int iFrames, bool bKeepBinValues)
{
    const int iOld = getNumFrames();
    if (legacyMode) {
        const int iValues = legacyFrames.getNumValuesPerPoint(), iBins = iValues / getNumChannels() / 3;
        std::vector<float> v(size_t(iValues), 0.0f);
        for (int c = 0; c < getNumChannels(); ++c)
            for (int i = 0; i < iBins && iBins > 1; ++i)
                v[size_t(c * (iValues / 2) + iBins + i)] = float(i) * (0.5f * kAnalysisRate / float(iBins - 1));
        // New frames continue the spacing of the first two. Without two frames at different times
        // it is one transform length: 2048 / 44100, about 46 ms, for 1025 bins.
        const float fStep = iOld > 1 && legacyFrames.getX(1) > legacyFrames.getX(0)
                                ? legacyFrames.getX(1) - legacyFrames.getX(0)
                                : float(2 * std::max(iBins, 1) - 2) / kAnalysisRate;
        for (int i = iOld; i < iFrames; ++i)
            legacyFrames.insert(fStep * float(i), v);
    } else {
        SpectralAmpsPhasesAndFreqs::setNumFrames(iFrames);
        if (bKeepBinValues)
            for (auto& vFrames : frameBinValues) {
                vFrames.resize(size_t(numFrames));
                for (auto& v : vFrames)
                    v.resize(size_t(halfFftSize) + 1);
            }
    }
    if (hasMask)
        resizeMaskData(iOld, iFrames);
}

void ZoneSpectralData::clearPeakBins()
{
    for (int c = 0; c < getNumChannels(); ++c)
        peakBins[c].assign(size_t(getNumFrames()), {});
}

void ZoneSpectralData::updateMaskAndPeaksLength(int iFrames)
{
    if (iFrames == -1)
        iFrames = getNumFrames();
    if (hasMask)
        setupMaskData(iFrames);
    for (int c = 0; c < 2; ++c)
        peakBins[c].assign(legacyMode || c >= getNumChannels() ? 0 : size_t(std::max(iFrames, 0)), {});
}

// Only sets the size. In stereo the right half then begins elsewhere, so the bits have to be
// written anew; added bytes are 0, which isMasked reads as silent.
void ZoneSpectralData::setupMaskData(int iFrames)
{
    mask.resize(size_t(std::max(iFrames, 0)) * kMaskBytes * size_t(getNumChannels()));
}

void ZoneSpectralData::resizeMaskData(int, int iNewFrames)
{
    // It may be longer than the frames were, since it doesn't shrink with them
    const size_t uOld = mask.size() / size_t(getNumChannels()), uNew = size_t(std::max(iNewFrames, 0)) * kMaskBytes;
    // Mono has no second block to move, so a plain resize is enough to grow. Fewer frames leave
    // the mask alone, except none at all, which empties it.
    if (uOld == 0 || uNew == 0 || (uNew > uOld && !stereo))
        setupMaskData(iNewFrames);
    else if (uNew > uOld)
        ResizeHalves(mask, uOld, uNew);
}

void ZoneSpectralData::switchOffLegacyMode()
{
    constexpr int kBins = kSpectralBins + 1;
    const int iValues = legacyFrames.getNumValuesPerPoint(), iPerChannel = iValues / getNumChannels();
    // Sounds with another number of bins stay in legacy mode, unchanged. Up to two surplus values
    // a channel are let through.
    if (!legacyMode || halfFftSize != kSpectralBins || iPerChannel < 3 * kBins || iPerChannel > 3 * kBins + 2)
        return;
    legacyMode = false;
    frameData.clear();
    numFrames = 0;
    numChannels = getNumChannels();
    SpectralAmpsPhasesAndFreqs::setNumFrames(legacyFrames.getNumPoints());
    for (int c = 0; c < numChannels; ++c)
        for (int f = 0; f < numFrames; ++f) {
            // Levels come first and phases last; the frequencies between them aren't carried over.
            float const* p = legacyFrames.getValuePtr(f) + c * (iValues / 2);
            uint8_t* pRecord = record(f, c);
            for (int i = 0; i < kBins; ++i) {
                setAmp(pRecord, i, p[i]);
                pRecord[phaseOffset + i] = phaseCode(p[2 * kBins + i]);
            }
        }
    legacyFrames.clear();
}

float ZoneSpectralData::getMaxAmpValueFloat() const
{
    float fMax = 0.0f;
    if (legacyMode) {
        const int iValues = legacyFrames.getNumValuesPerPoint(), iBins = iValues / getNumChannels() / 3;
        for (int f = 0; f < legacyFrames.getNumPoints(); ++f)
            for (int c = 0; c < getNumChannels(); ++c) {
                float const* p = legacyFrames.getValuePtr(f) + c * (iValues / 2);
                for (int i = 0; i < iBins; ++i)
                    fMax = std::max(fMax, p[i]);
            }
    } else {
        // Unlike getAmpTotal this includes the highest bin. All codes share one scale, so the
        // largest is found as an integer and converted once.
        uint32_t uMax = 0;
        for (int c = 0; c < numChannels; ++c)
            for (int f = 0; f < numFrames; ++f) {
                uint8_t const* p = record(f, c);
                for (int i = 0; i <= halfFftSize; ++i)
                    uMax = std::max(uMax, ampCode(p, i));
            }
        fMax = float(uMax) * (ampScale * 0x1p-32f);
    }
    return fMax > 0.0f ? fMax : 1.0f;
}

// Compares the left channel's total with those of the frames around it and cubes the result: equal
// totals give 0.75 cubed, about 0.42, and a rise by a third already reaches 1. The last frame has
// no successor and gives 0; the first is compared only with the second.
float ZoneSpectralData::getTransientiness(int iFrame) const
{
    if (iFrame + 1 >= numFrames)
        return 0.0f;
    // A rise out of complete silence counts as 0 instead of dividing by it.
    const auto ratio = [](float fFrom, float fTo) { return fFrom == 0.0f ? 0.0f : fTo / fFrom; };
    float f;
    if (iFrame > 0) {
        float fBefore, fHere, fAfter;
        getAmpsTotal(iFrame, 0, fBefore, fHere, fAfter);
        f = 0.75f * std::max(ratio(fBefore, fHere), ratio(fHere, fAfter));
    } else {
        f = getAmpTotal(1, 0) / std::max(getAmpTotal(0, 0), 1.0f);
    }
    return std::clamp(f * f * f, 0.0f, 1.0f);
}

template <class T> static size_t Allocated(std::array<std::vector<std::vector<T>>, 2> const& a)
{
    size_t u = 0;
    for (auto const& vFrames : a) {
        u += vFrames.capacity() * sizeof(std::vector<T>);
        for (auto const& v : vFrames)
            u += v.capacity() * sizeof(T);
    }
    return u;
}

size_t ZoneSpectralData::allocatedMemory() const
{
    return frameData.capacity() + legacyFrames.allocatedMemory() + onsetPhases.allocatedMemory() +
           Allocated(frameBinValues) + Allocated(peakBins) + mask.capacity();
}

void ZoneSpectralData::tickleMemory() const
{
    if (legacyMode)
        legacyFrames.tickleMemory();
    else
        TickleMemoryRange(frameData.data(), frameData.size());
    onsetPhases.tickleMemory();
    TickleMemoryRange(mask.data(), mask.size());
}

// One counter serves all objects and threads, so a number isn't handed out twice; counting up
// before returning makes the first one 1.
uint64_t ZoneAdditiveData::newVersion()
{
    static std::atomic<uint64_t> s_uLast{ 0 };
    return ++s_uLast;
}

void ZoneAdditiveData::clear()
{
    changed();
    numPartials = 0;
    for (Envelope& envelope : partialEnvelopes)
        envelope.clear();
    overallEnvelope.clear();
    initialPhases.fill(0.0f);
}

size_t ZoneAdditiveData::allocatedMemory() const
{
    size_t u = overallEnvelope.allocatedMemory();
    for (Envelope const& envelope : partialEnvelopes)
        u += envelope.allocatedMemory();
    return u;
}

// Without partials nothing is touched, not even the overall envelope.
void ZoneAdditiveData::tickleMemory() const
{
    if (numPartials < 1)
        return;
    TickleMemoryRange(initialPhases.data(), size_t(numPartials) * sizeof(float));
    overallEnvelope.tickleMemory();
    for (int i = 0; i < numPartials; ++i)
        partialEnvelopes[size_t(i)].tickleMemory();
}
}
