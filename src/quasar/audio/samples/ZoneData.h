#pragma once
#include "quasar/audio/signals/Envelope.h"
#include <array>
#include <cstdint>
#include <cstring>
#include <vector>

namespace QuasarAudioLib2 {

// Bins above bin 0 in every frame of an analysis; the transform had twice as many points
constexpr int kSpectralBins = 1024;
constexpr float kAnalysisRate = 44100.0f; // of the sound behind spectra, partials and formants

// Short-time spectra, packed. A frame of a channel is one record: a 32-bit level for each bin, a byte for each bin's
// phase, then a byte for each peak with how far its frequency lies from its bin. All frames of the left channel come
// first. Records begin at odd places, so levels are read and written by the functions here.
class SpectralAmpsPhasesAndFreqs
{
public:
    explicit SpectralAmpsPhasesAndFreqs(int iBins)
        : halfFftSize(iBins), ampScale(float(iBins)), phaseOffset(4 * (iBins + 1)), freqDevOffset(5 * (iBins + 1)),
          frameBytes(5 * (iBins + 1) + iBins / 2), binHz(0.5f * kAnalysisRate / float(iBins))
    {}

    void setNumFrames(int iFrames); // existing frames stay, new ones are silent

    uint8_t* record(int iFrame, int iChannel) { return frameData.data() + RecordAt(iFrame, iChannel); }
    uint8_t const* record(int iFrame, int iChannel) const { return frameData.data() + RecordAt(iFrame, iChannel); }
    static uint32_t ampCode(uint8_t const* pRecord, int iBin)
    {
        uint32_t u;
        std::memcpy(&u, pRecord + 4 * iBin, sizeof u);
        return u;
    }
    float amp(uint8_t const* pRecord, int iBin) const { return float(ampCode(pRecord, iBin)) * (ampScale * 0x1p-32f); }
    void setAmp(uint8_t* pRecord, int iBin, float fAmp) const
    {
        const float f = fAmp / ampScale * 0x1p32f;
        const uint32_t u = f >= 0x1p32f ? ~0u : f > 0.0f ? uint32_t(f) : 0u;
        std::memcpy(pRecord + 4 * iBin, &u, sizeof u);
    }
    // As a fraction of pi, -1 to 1
    static float phase(uint8_t uCode) { return float(uCode) * (2.0f / 255.0f) - 1.0f; }
    static uint8_t phaseCode(float fPhase)
    {
        const float f = (fPhase + 1.0f) * 0.5f * 255.0f + 0.5f;
        return f > 0.0f ? uint8_t(f < 255.0f ? f : 255.0f) : uint8_t(0);
    }

    // The sum of a frame's levels but for the highest bin; getAmpsTotal also gives those of its two neighbours, which
    // have to exist
    float getAmpTotal(int iFrame, int iChannel) const;
    void getAmpsTotal(int iFrame, int iChannel, float& fBefore, float& fHere, float& fAfter) const;

    std::vector<uint8_t> frameData;
    int numFrames = 0, numChannels = 1;
    const int halfFftSize; // the highest bin
    float ampScale;        // the loudest level that fits. Louder sounds raise it before their levels are set
    const int phaseOffset, freqDevOffset, frameBytes;
    const float binHz;

private:
    size_t RecordAt(int iFrame, int iChannel) const
    {
        return (size_t(iChannel) * size_t(numFrames) + size_t(iFrame)) * size_t(frameBytes);
    }
};

// What spectral sources play: the spectra of a zone's sound, its onsets and which bins sound. It is filled before a
// voice sees it; after that, only a copy may be changed.
//
// Old sounds keep their frames in an envelope: at each frame's time, for each channel, levels, frequencies in Hz and
// phases (as fractions of pi) of all bins.
class ZoneSpectralData : public SpectralAmpsPhasesAndFreqs
{
public:
    static constexpr int kMaskBytes = 128; // for each frame and channel: a bit for each bin but the lowest

    explicit ZoneSpectralData(int iBins = kSpectralBins);
    ZoneSpectralData(ZoneSpectralData const&) = default;

    void clearData(int iBins, int iChannels, bool bLegacy); // leaves the other flags; stereo is set by the caller
    void setNumFrames(int iFrames, bool bKeepBinValues);    // old frames only get more
    int getNumFrames() const { return legacyMode ? legacyFrames.getNumPoints() : numFrames; }
    int getNumChannels() const { return stereo ? 2 : 1; }

    void clearPeakBins();
    void updateMaskAndPeaksLength(int iFrames); // -1: as many as there are
    void setupMaskData(int iFrames);
    void resizeMaskData(int iOldFrames, int iNewFrames);    // only grows; the right channel's part begins half-way
    bool isMasked(int iFrame, int iChannel, int iBin) const // the bin is silent; for bins above 0
    {
        const size_t u = size_t(iChannel) * mask.size() / 2 + size_t(iFrame) * kMaskBytes + size_t(iBin - 1) / 8;
        return !(mask[u] >> ((iBin - 1) & 7) & 1);
    }

    void switchOffLegacyMode(); // old frames become records; the caller then finds the peaks

    float getMaxAmpValueFloat() const;         // 1 when everything is silent
    float getTransientiness(int iFrame) const; // 0 to 1, how much it is an onset
    size_t allocatedMemory() const;
    void tickleMemory() const;

    Envelope legacyFrames{ 1 };
    Envelope onsetPhases{ 1 }; // at each onset, each channel's phases of all bins, as fractions of pi
    std::array<std::vector<std::vector<float>>, 2> frameBinValues; // each frame's autocorrelation, if it is kept
    std::array<std::vector<std::vector<uint16_t>>, 2> peakBins;    // ascending, for each frame; never none, once found
    std::vector<uint8_t> mask;
    bool legacyMode = false;
    bool stereo = false;
    bool analysisFileFlag = false; // the sound begins sharply
    bool hasMask = false;
};

// What additive sources play: a zone's sound as partials that change over time
class ZoneAdditiveData
{
public:
    static constexpr int kMaxPartials = 600;

    void clear();
    // Voices remember where they are in the data, so this is called when data that they may be playing has changed
    void changed() { version = newVersion(); }
    size_t allocatedMemory() const;
    void tickleMemory() const;

    // Over the time in seconds: level, how far the frequency is from its harmonic in multiples of the pitch, and pan
    std::array<Envelope, kMaxPartials> partialEnvelopes;
    std::array<float, kMaxPartials> initialPhases{}; // in cycles
    Envelope overallEnvelope;
    int numPartials = 0;
    uint64_t version = newVersion(); // another one after each call of changed; never 0

private:
    static uint64_t newVersion();
};
}
