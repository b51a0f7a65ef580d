/*
 * Turns stored levels and frequencies back into sound. For each source, process looks for an onset
 * near the block's time, then lets OverlappedFrames ask for frames as they fall due. computeFrame
 * mixes the levels of all sources that have weight, shapes them, gives them phases, runs the
 * effects and adds the inverse transform to the output. Phases, hints and the time offset live on
 * in Source between frames, so reset must come before the first process.
 */
#include "quasar/audio/sources/spectral/LegacySpectralVoice.h"
#include "dsp/oscillators/SineTables.h"
#include "quasar/audio/samples/ZoneData.h"
#include "quasar/audio/sources/formant/FormantFilters.h"
#include <algorithm>
#include <bit>
#include <cmath>

namespace QuasarAudioLib2 {

static const SineCosineLutTemplate<128u> s_Lut; // as coarse as in old versions
// Leaves the top seven bits of a phase, one of 128 steps: a quarter turn, 0x40000000, gives step
// 32.
static constexpr int kStepShift = 25;

// Bins above bin 0; 0: frames of a size that can't be played
static int BinsOf(ZoneSpectralData const& data)
{
    // A point holds three values for each bin and channel, bin 0 included: 3075 values in mono
    // make 1024 bins. Only powers of two pass, because the window tables and the steps through the
    // filters rely on them.
    const int iBins = data.legacyFrames.getNumValuesPerPoint() / data.getNumChannels() / 3 - 1;
    return iBins >= 32 && iBins <= Spectrum::kMaxBins && std::has_single_bit(unsigned(iBins)) ? iBins : 0;
}

// Takes the gap between the first two frames as that of all; without usable times, it is half of
// iBins in samples at 44100 Hz. The sound ends 12 ms early: 100 frames of 1024 bins last 1.161 s
// and are over at 1.149 s.
static bool IsOver(ZoneSpectralData const& data, float fTime)
{
    Envelope const& frames = data.legacyFrames;
    const bool bTimes = frames.getNumPoints() > 1 && frames.getX(1) > frames.getX(0);
    const float fHop = bTimes ? frames.getX(1) - frames.getX(0) : float(BinsOf(data)) / 88200.0f;
    return fTime >= fHop * float(frames.getNumPoints()) - 0.012f;
}

void LegacySpectralVoice::reset()
{
    for (Source& source : m_aSources) {
        // The phases aren't cleared here but in process, once the source really plays and its
        // number of bins is known.
        source.m_bFirst = true;
        source.m_bOnset = false;
        source.m_fOnsetTime = source.m_fTimeOffset = 0.0f;
        source.m_iOnsetHint = source.m_iFrameHint = 0;
        source.m_Output.reset(0);
    }
    m_iShownSource = -1;
    m_iShownBins = 0;
    stop();
}

// Clears only what the effects have stored; phases and the output that is still to be played
// remain.
void LegacySpectralVoice::stop()
{
    for (SpectralEffectPair& effects : m_aEffects)
        effects.reset();
}

// Asks for the next frame of this source and hands out the one kept last, so the display lags by a
// request. As long as iBins is 0, the values may be anything. The memory belongs to the voice and
// is overwritten by a later frame.
float const* LegacySpectralVoice::getSpectralDisplayData(int iSource, int& iBins)
{
    m_iShownSource = iSource;
    iBins = m_iShownBins;
    return m_aShown;
}

void LegacySpectralVoice::process(int iSource, SpectralSettings const& settings, float fSampleRate, SpectralWork& work,
                                  float* pLeft, float* pRight, VXRandomnessSource& random)
{
    SpectralSettings::Source const& own = settings.m_aSources[iSource];
    const int iBins = own.m_pData ? BinsOf(*own.m_pData) : 0;
    if (!iBins)
        return;
    Source& source = m_aSources[iSource];
    if (source.m_bFirst)
        std::fill_n(source.m_aPhases, iBins + 1, 0u);
    source.m_bFirst = false;
    // The tolerance is half a block, so an onset counts in the block whose start is nearest.
    findOnset(source, own, iBins, 0.5f * float(kQuasarBlock) / fSampleRate);
    source.m_Output.process(fSampleRate, pLeft, pRight, [&](int i) {
        const float fLevel = settings.m_aLevels[i / 16];
        // Hann windows add up to 1 at a hop of half a frame and to 2 at a quarter. The factors 0.5
        // for noise and 0.25 for tones make up for this and belong to the hops returned below.
        const float fGain = fLevel * fLevel * fLevel * (settings.m_bLegacyGain ? 2.0f : 1.0f);
        computeFrame(iSource, settings, iBins, float(i) / float(kQuasarBlock),
                     fGain * (settings.m_bNoise ? 0.5f : 0.25f), work, random);
        return settings.m_bNoise ? iBins : iBins / 2;
    });
}

void LegacySpectralVoice::findOnset(Source& source, SpectralSettings::Source const& settings, int iBins,
                                    float fTolerance)
{
    Envelope const& onsets = settings.m_pData->onsetPhases;
    if (onsets.empty())
        return;
    // The smaller of the two, so that a block read backwards is covered too.
    const float fTime = std::min(settings.m_fTimeStart, settings.m_fTimeEnd);
    int i = std::max(onsets.findBefore(fTime, source.m_iOnsetHint), 0);
    // Takes the nearer of two onsets, the later one if they are equally far: at 1.3 s between 1.0
    // and 1.5, it is 1.5.
    if (i + 1 < onsets.getNumPoints() && onsets.getX(i + 1) - fTime <= fTime - onsets.getX(i))
        ++i;
    if (std::abs(onsets.getX(i) - fTime) > fTolerance)
        return;
    source.m_bOnset = true;
    source.m_fOnsetTime = onsets.getX(i);
    std::fill_n(source.m_aPhases, iBins, 0u);
    const float fRatio = settings.Ratio();
    const int iValues = std::min(iBins, onsets.getNumValuesPerPoint() - 1);
    // A stored 1.0 is half a turn, and negative values wrap: -0.5 becomes 0xC0000000, three
    // quarters. At a ratio of 1.5, bins 1 and 2 go to 1 and 3, and bin 2 keeps phase 0; below 1,
    // the last of several bins wins.
    for (int k = 0; k <= iValues; ++k)
        if (const int iTo = int(float(k) * fRatio); iTo <= iBins)
            source.m_aPhases[iTo] = uint32_t(int64_t(double(onsets.getValue(i, k)) * 0x1p31));
}

// Adds a source's levels to the bins where they belong at its pitch, in frames of iBins
void LegacySpectralVoice::addLevels(SpectralSettings::Source const& settings, float fTime, float fWeight,
                                    float const* pInverse, bool bFrequencies, int iBins, int& iHint, float* pLevels,
                                    float* pHz) const
{
    ZoneSpectralData const& data = *settings.m_pData;
    Envelope const& frames = data.legacyFrames;
    const int iOwnBins = BinsOf(data), iLast = frames.getNumPoints() - 1;
    // Times before the first or behind the last frame read that frame; there, or where the gap is
    // 0, nothing is interpolated.
    const int iBefore = std::clamp(frames.findBefore(fTime, iHint), 0, iLast), iAfter = std::min(iBefore + 1, iLast);
    const float fGap = frames.getX(iAfter) - frames.getX(iBefore);
    const float fWay = fGap > 0.0f ? std::clamp((fTime - frames.getX(iBefore)) / fGap, 0.0f, 1.0f) : 0.0f;
    float const *const pA = frames.getValuePtr(iBefore), *const pB = frames.getValuePtr(iAfter);

    const float fRatio = settings.Ratio();
    int iLastTo = -1;
    float fLoudest = 0.0f;
    for (int k = 0; k <= iOwnBins; ++k) {
        // Frames of another size are brought to iBins first: bin 10 of 256 becomes 40 of 1024, and
        // bins 40 to 43 of 1024 add up in bin 10 of 256.
        const int iTo = int(fRatio * float(k * iBins / iOwnBins));
        if (iTo > iBins)
            break;
        const float fLevel = pA[k] + fWay * (pB[k] - pA[k]);
        const float fInverse = pInverse ? pInverse[std::min(k * (Spectrum::kMaxBins / iOwnBins), 1023)] : 1.0f;
        pLevels[iTo] += fLevel * fWeight * fInverse;
        if (!bFrequencies)
            continue;
        if (iTo != iLastTo || fLevel > fLoudest) { // the loudest bin gives the frequency
            // The frequencies lie behind the iOwnBins + 1 levels of the first channel. They are
            // scaled by the ratio, as the bins are.
            const int i = iOwnBins + 1 + k;
            pHz[iTo] = fRatio * (pA[i] + fWay * (pB[i] - pA[i]));
            fLoudest = fLevel;
        }
        iLastTo = iTo;
    }
}

void LegacySpectralVoice::computeFrame(int iSource, SpectralSettings const& settings, int iBins, float fWay,
                                       float fGain, SpectralWork& work, VXRandomnessSource& random)
{
    Source& source = m_aSources[iSource];
    // The first frame after an onset seldom falls right on it. The difference is taken off this
    // and later times of the source, so this frame reads exactly at the onset, where the recorded
    // phases hold. If it is too large, nothing is taken off.
    if (source.m_bOnset) {
        const float fLate = settings.m_aSources[iSource].Time(fWay) - source.m_fOnsetTime;
        source.m_fTimeOffset = std::abs(fLate) <= 2048.0f / kAnalysisRate ? fLate : 0.0f;
        source.m_bOnset = false;
    }
    float aTimes[kQuasarSources], aWeights[kQuasarSources];
    int iLoudest = -1;
    bool bPlays = false;
    for (int s = 0; s < kQuasarSources; ++s) {
        SpectralSettings::Source const& own = settings.m_aSources[s];
        const bool bThere = own.m_pData && BinsOf(*own.m_pData) && !own.m_pData->legacyFrames.empty();
        aWeights[s] = bThere ? own.Weight(fWay) : 0.0f;
        aTimes[s] = own.Time(fWay) - (s == iSource ? source.m_fTimeOffset : 0.0f);
        if (aWeights[s] <= 0.0f)
            continue;
        bPlays |= !IsOver(*own.m_pData, aTimes[s]);
        if (iLoudest == -1 || aWeights[s] > aWeights[iLoudest])
            iLoudest = s;
    }
    // Nothing is added then, and OverlappedFrames only moves on. Behind this line iLoudest is
    // valid, because bPlays needs a source with weight.
    if (!bPlays || settings.m_bOver)
        return;

    // Counts in steps of half of iBins at 44100 Hz: 1 s with 1024 bins is 86.1, which gives 86 + 2
    // = 88.
    const auto FormantFrame = [&](int s) { return int(aTimes[s] * 88200.0f / float(iBins) + 0.5f) + 2; };
    FormantFilters* const pFormants = settings.m_pFormants;
    float aLevels[Spectrum::kSize], aHz[Spectrum::kSize];
    std::fill_n(aLevels, iBins + 1, 0.0f);
    std::fill_n(aHz, iBins + 1, 0.0f);
    // Levels come from all sources with weight, but frequencies only from the loudest; two sets of
    // them would overwrite each other.
    for (int s = 0; s < kQuasarSources; ++s)
        if (aWeights[s] > 0.0f)
            addLevels(settings.m_aSources[s], aTimes[s], aWeights[s],
                      pFormants ? pFormants->getInverseFilterAtFrame(s, FormantFrame(s)) : nullptr, s == iLoudest,
                      iBins, m_aSources[s].m_iFrameHint, aLevels, aHz);
    if (Envelope const* const pCurve = settings.m_aSources[iLoudest].m_pCurve) {
        GetCurveGains(*pCurve, settings.m_fCurveShift, iBins, work.m_aGains);
        for (int k = 0; k <= iBins; ++k)
            aLevels[k] *= work.m_aGains[k];
    }
    // The filter has no value for bin 0, hence k - 1, and is read in steps to fit smaller frames.
    if (float const* const p = pFormants ? pFormants->getSynthFilterAtFrame(iLoudest, FormantFrame(iLoudest)) : nullptr)
        for (int k = 1; k <= iBins; ++k)
            aLevels[k] *= p[(k - 1) * (Spectrum::kMaxBins / iBins)];

    Spectrum& spectrum = work.m_aSums[0];
    const float fTurns = float(iBins) / 88200.0f; // by which 1 Hz turns from frame to frame
    for (int k = 0; k <= iBins; ++k) {
        uint32_t uPhase;
        if (settings.m_bNoise)
            uPhase = random.Next();
        else
            uPhase = source.m_aPhases[k] += uint32_t(int64_t(double(aHz[k] * fTurns) * 0x1p32));
        // Whole turns drop out in the conversion: 440 Hz with 1024 bins turns 5.108 times between
        // frames, which adds 0.108 of a turn. In noise, the stored phases stay as they are.
        float const* const p = s_Lut.getLut() + 2 * (uPhase >> kStepShift);
        spectrum.m_aRe[k] = fGain * aLevels[k] * p[0];
        spectrum.m_aIm[k] = fGain * aLevels[k] * p[1];
    }
    spectrum.m_aIm[0] = 0.0f; // the middle bin stays empty
    m_aEffects[iSource].process(settings, *work.m_pEffects, settings.m_aSources[iSource].m_fHz, iBins, spectrum,
                                nullptr, random);
    LimitBand(settings, iBins, spectrum, true);
    // One frame for each request; the mark is taken back so that later frames leave the display's
    // values alone.
    if (m_iShownSource == iSource) {
        m_iShownSource = -1;
        m_iShownBins = iBins;
        for (int k = 0; k < iBins; ++k) {
            m_aShown[2 * k] = spectrum.m_aRe[k];
            m_aShown[2 * k + 1] = spectrum.m_aIm[k];
        }
    }
    work.Transform(iBins).reverse(spectrum.m_aRe, spectrum.m_aIm, work.m_aaSamples[0]);
    source.m_Output.add(work.m_aaSamples[0], nullptr, HannWindow(2 * iBins), 1.0f, 2 * iBins);
}
}
