/*
 * Turns a recording at 16 kHz into pitch, voicing and level for each hop of 160 samples. The model
 * hears the sound in long sequences and gives activations per pitch and frame; the hidden Markov
 * model picks a path through them, and the neighbours of each chosen bin refine it to a frequency.
 * Voicing is smoothed only after the path is found, and its sign is then put on the frequencies.
 * The overload for hosts wraps this with progress, cancelling and a coarser hop.
 */
#include "analysis/pitch/PitchInference.h"
#include "analysis/pitch/AKFAnalysisService.h"
#include "analysis/pitch/PitchHMM.h"
#include "dsp/models/PitchModel.h"
#include "platform/Clocks.h"
#include "platform/Progress.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <array>
#include <cmath>

inline namespace vxdsp {

static constexpr long kSequence = 16224; // samples that the model hears at once
// (16224 - 1024) / 160 + 1 = 96 frames. The next sequence starts 96 hops or 15360 samples later,
// so the two overlap by 864 samples and no frame is lost between them.
static constexpr long kFramesOfSequence = (kSequence - kInferenceFrame) / kInferenceHop + 1;
static constexpr float kVoiced = 0.2f; // confidence

void TPitchTrack::Append(TPitchTrack const& other, size_t uFrom)
{
    const auto AppendOne = [=](std::vector<float>& to, std::vector<float> const& from) {
        to.insert(to.end(), from.begin() + long(std::min(uFrom, from.size())), from.end());
    };
    AppendOne(m_vHz, other.m_vHz);
    AppendOne(m_vVoicing, other.m_vVoicing);
    AppendOne(m_vLevels, other.m_vLevels);
}

// Replaces each value by the median of it and its neighbours, with zeros beyond the ends. A short track stays as it is.
template <size_t N> static void MedianFilter(std::vector<float>& v)
{
    if (v.size() <= N)
        return;
    // The medians are taken from a copy, since v is overwritten on the way. N / 2 zeros on either
    // side give the first and last values a full window.
    std::vector<float> vPadded(N / 2);
    vPadded.insert(vPadded.end(), v.begin(), v.end());
    vPadded.resize(v.size() + N - 1);
    for (size_t i = 0; i < v.size(); ++i) {
        std::array<float, N> a;
        std::copy_n(vPadded.begin() + long(i), N, a.begin());
        std::nth_element(a.begin(), a.begin() + N / 2, a.end());
        v[i] = a[N / 2];
    }
}

// The pitch around the decoded one, weighted by how likely its neighbours are
static float HzAround(float const* pActivations, long lBin)
{
    float fWeights = 0.0f, fSum = 0.0f;
    // Up to four bins on either side count, without the last bin, 359. Activations of 0.6 at bin
    // 100 and 0.3 at bin 101 give 90.3 / 0.9 = 100.33; with hardly any weight the decoded bin
    // itself is used.
    for (long l = std::max(lBin - 4, 0L); l < std::min(lBin + 5, long(kNumPitches) - 1); ++l) {
        fWeights += pActivations[l];
        fSum += pActivations[l] * float(l);
    }
    return PitchOfBin(fWeights >= 1e-7f ? fSum / fWeights : float(lBin));
}

// Every frame's activations; empty when that was stopped or failed
static std::vector<float> Activations(std::vector<float> const& vSound, size_t uFrames,
                                      std::function<bool(float)> const& fnProgress)
{
    PT model({});
    const auto pInput = MLArray::Create({ 1, 1, kSequence, 1 });
    const auto pOutput = MLArray::Create({ kFramesOfSequence, long(kNumPitches) });
    if (!pInput || !pOutput) // too little memory
        return {};
    MLPredictOptions options;
    options.m_Outputs["Identity"] = pOutput.get();
    std::vector<float> vActivations(uFrames * kNumPitches);
    for (size_t u = 0; u < uFrames; u += size_t(kFramesOfSequence)) {
        if (fnProgress && fnProgress(float(u) / float(uFrames)))
            return {};
        // This cannot wrap around: each frame below uFrames has its 1024 samples within the sound.
        const size_t uFrom = u * size_t(kInferenceHop), uCount = std::min(vSound.size() - uFrom, size_t(kSequence));
        std::copy_n(vSound.begin() + long(uFrom), uCount, pInput->Data());
        // The input still holds the sequence before, so the rest of a short last one has to be
        // cleared.
        std::fill(pInput->Data() + uCount, pInput->Data() + kSequence, 0.0f);
        if (!model.Predict(*pInput, options))
            return {};
        std::copy_n(pOutput->Data(), std::min(size_t(kFramesOfSequence), uFrames - u) * kNumPitches,
                    vActivations.begin() + long(u * kNumPitches));
    }
    return vActivations;
}

static constexpr size_t kLeastFrames = 10; // shortest track: its users need some frames
static constexpr float kNoHz = 32.7f, kNoLevel = -360.0f;

static TPitchTrack FilledUp(TPitchTrack track)
{
    const size_t uFrames = std::max(track.Frames(), kLeastFrames);
    track.m_vHz.resize(uFrames, kNoHz);
    track.m_vVoicing.resize(uFrames, 0.0f);
    track.m_vLevels.resize(uFrames, kNoLevel);
    return track;
}

TPitchTrack pitchInferenceFixedSequenceLength(std::vector<float> const& vSound,
                                              std::function<bool(float)> const& fnProgress)
{
    static constexpr float kQuiet = 0.001f; // mean magnitude
    TPitchTrack track;
    // Only whole frames count: 1183 samples make one, 1184 make two.
    const size_t uFrames =
        vSound.size() < size_t(kInferenceFrame) ? 0 : (vSound.size() - kInferenceFrame) / kInferenceHop + 1;
    // Too short a sound gives a track of ten filler frames, while a stopped or failed analysis
    // gives an empty one. Callers can tell them apart by that.
    if (uFrames == 0)
        return FilledUp(track);
    const std::vector<float> vActivations = Activations(vSound, uFrames, fnProgress);
    if (vActivations.empty())
        return track;
    const auto ActivationsOf = [&](size_t u) { return vActivations.data() + u * kNumPitches; };

    std::vector<float>& vVoicing = track.m_vVoicing;
    for (size_t u = 0; u < uFrames; ++u)
        vVoicing.push_back(Vec::MaxValue(ActivationsOf(u), kNumPitches));
    // The path is decoded with the raw confidences; silence is taken out of the voicing only in
    // the loop below.
    const std::vector<uint32_t> vPath = CREPEHMM().ViterbiDirect(vActivations, vVoicing, 1);
    for (size_t u = 0; u < uFrames; ++u) {
        float const* const pSound = vSound.data() + u * size_t(kInferenceHop);
        const float fMean =
            Vec::SumOf<float>(kInferenceFrame, [=](size_t i) { return std::abs(pSound[i]); }) / float(kInferenceFrame);
        // A mean magnitude of 0.001 is -60 dB. The addend in the level keeps digital silence at
        // -200 dB instead of minus infinity.
        vVoicing[u] = fMean < kQuiet ? 0.0f : vVoicing[u];
        track.m_vLevels.push_back(20.0f * std::log10(fMean + 1e-10f));
        track.m_vHz.push_back(HzAround(ActivationsOf(u), long(vPath[u])));
    }
    MedianFilter<5>(vVoicing);
    for (float& f : vVoicing)
        f = f >= kVoiced ? 1.0f : -1.0f;
    // Voiced or unvoiced runs of up to six frames vanish inside a longer run of the other kind.
    // The zeros beyond the ends can win there: if one of the first seven frames is -1 and six are
    // 1, frame 0 becomes 0, undecided, and its frequency 0 as well.
    MedianFilter<13>(vVoicing);
    for (size_t u = 0; u < uFrames; ++u)
        track.m_vHz[u] *= vVoicing[u];
    return FilledUp(std::move(track));
}

std::vector<float> pitchInferenceFixedSequenceLength(std::vector<float>& vSound, std::vector<float>& vVoicing,
                                                     std::vector<float>& vLevels, unsigned, unsigned uHop,
                                                     bool& bCancelled, unsigned long* puIndicator,
                                                     HVTimeMarker* pMarker, bool, int iChunks, int iChunk, int)
{
    const TPitchTrack track = pitchInferenceFixedSequenceLength(vSound, [&](float fShare) {
        if (pMarker)
            pMarker->m_dSeconds = MonotonicSeconds();
        if (!puIndicator)
            return false;
        // Halfway through chunk 1 of 4, counted from 0, the indicator shows (1 + 0.5) / 4 = 0.375.
        const float fDone = iChunks > 1 ? (float(iChunk) + fShare) / float(iChunks) : fShare;
        // The assignment both tells the host and stops the analysis. Without an indicator nothing
        // stops it.
        return bCancelled = VXSetProgressIndicatorValue(*puIndicator, fDone) != 0;
    });
    const size_t uStep = std::max(size_t(uHop) / size_t(kInferenceHop), size_t(1));
    std::vector<float> vHz;
    for (size_t u = 0; u < track.Frames(); u += uStep) {
        vHz.push_back(track.m_vHz[u]);
        vVoicing.push_back(track.m_vVoicing[u]);
        vLevels.push_back(track.m_vLevels[u]);
    }
    // Thinning can undercut the least length again: ten frames at a hop of 480 leave four, and six
    // fillers follow.
    while (!vHz.empty() && vHz.size() < kLeastFrames) { // a cancelled analysis has no frames
        vHz.push_back(kNoHz);
        vVoicing.push_back(0.0f);
        vLevels.push_back(kNoLevel);
    }
    return vHz;
}
}
