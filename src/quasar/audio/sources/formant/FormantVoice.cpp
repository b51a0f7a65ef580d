/*
 * Makes the gain curves that take the formants of recordings out of a sound and put moved formants
 * or vowels in. A block begins with process or processMorph, which store settings and mark the
 * sources that take part; filters are asked for afterwards. getInverseFilterAtFrame unpacks a
 * frame into one of a source's three slots, and getSynthFilterAtFrame then makes that slot's
 * synthesis curve from it, so their order matters. Sounds without frames use getFiltersAtTime,
 * which drives both for the two frames around a time, and then mulInverseGains. The work buffers
 * are shared, so calls mustn't overlap.
 */
#include "quasar/audio/sources/formant/FormantVoice.h"
#include "dsp/spectral/LSPFormants.h"
#include "quasar/ControlScales.h"
#include "quasar/audio/signals/Envelope.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

static constexpr double kHopSeconds = 512.0 / 44100.0; // between frames of a recording
static constexpr float kHop = float(kHopSeconds);
static constexpr float kPointHz = 44100.0f / 2048.0f;
// Curves are read at a point and at the one behind it, so reading may begin at kLast - 1 at the
// latest.
static constexpr int kLast = kFormantPoints - 1;

// Default formants, for sources that have none when others do: line spectral pairs in cycles per sample
static constexpr float kDefaultPairs[] = {
    0.016946f, 0.023463f, 0.030995f, 0.040555f, 0.049962f, 0.058315f, 0.066416f, 0.075946f, 0.082893f, 0.091991f,
    0.098772f, 0.10817f,  0.1169f,   0.12583f,  0.13505f,  0.14207f,  0.15012f,  0.15836f,  0.16771f,  0.17396f,
    0.18274f,  0.19144f,  0.19871f,  0.20783f,  0.21748f,  0.22376f,  0.23348f,  0.24197f,  0.2501f,   0.25739f,
    0.26681f,  0.27566f,  0.28184f,  0.29131f,  0.30052f,  0.30829f,  0.31584f,  0.32483f,  0.33216f,  0.34087f,
    0.34888f,  0.35771f,  0.36682f,  0.37484f,  0.38232f,  0.39029f,  0.39986f,  0.4085f,   0.41604f,  0.4254f,
    0.43276f,  0.44132f,  0.45033f,  0.45834f,  0.46544f,  0.47549f,  0.48358f,  0.4889f,
};
// These 58 values also limit the pairs of a recording, because computeMorph reads as many defaults
// as the source has pairs and sums them in an array of this size.
static constexpr int kMostPairs = int(std::size(kDefaultPairs));

// Leaves the large curves alone. With m_bCleared false again, the next start clears them, and
// setRecording has to come again because the pointers are gone.
void FormantVoice::reset(int iSource) { m_aSources[iSource] = {}; }

// kNoFrame is so far from real frames that takeSlot prefers emptied slots. The curves keep their
// old values, which nothing finds without a frame number.
void FormantVoice::forget(Source& source)
{
    std::fill_n(source.m_aFrames, kSlots, kNoFrame);
    std::fill_n(source.m_aReady, kSlots, false);
}

// Keeps pointers, not copies, so the data has to live as long as the source takes part. ppVowels
// itself must not be null, but its four entries may be: a vowel is left out if one of its two
// curves is null.
void FormantVoice::setRecording(int iSource, const Envelope* pFormants, const float* pInverse,
                                const float* const* ppVowels)
{
    Source& source = m_aSources[iSource];
    const bool bUsable =
        pFormants && pInverse && !pFormants->empty() && pFormants->getNumValuesPerPoint() <= kMostPairs;
    // Slots belong to one recording. With another one the same frame numbers mean other formants,
    // so they are dropped, and the age makes the next synthesis curve due at once.
    if (source.m_pFormants != (bUsable ? pFormants : nullptr)) {
        forget(source);
        source.m_fSynthAge = kLongAgo;
    }
    source.m_pFormants = bUsable ? pFormants : nullptr;
    source.m_pInverse = pInverse;
    std::copy_n(ppVowels, 4, source.m_apVowels);
}

// Runs once a block for each source that takes part. It advances both clocks: the age of the
// synthesis curve, and the glide in getFiltersAtTime, which takes one hop.
void FormantVoice::start(int iSource, const FormantSettings& settings, float fSeconds)
{
    Source& source = m_aSources[iSource];
    if (!source.m_bCleared) {
        std::fill_n(&m_aCurves[iSource].m_aInverse[0][0], kSlots * kFormantPoints, 0.0f);
        std::fill_n(&m_aCurves[iSource].m_aSynth[0][0], kSlots * kFormantPoints, 0.0f);
        source.m_bCleared = true;
    }
    // Has to be compared before m_Settings is overwritten. Only switching a part on or off drops
    // the slots; moved controls are picked up when the curves are next due.
    source.m_bChanged = settings.m_bAnalysis != source.m_Settings.m_bAnalysis ||
                        settings.m_bSynthesis != source.m_Settings.m_bSynthesis;
    if (source.m_bChanged)
        forget(source);
    source.m_fSynthAge += fSeconds;
    source.m_fWay = std::min(source.m_fWay + fSeconds / kHop, 1.0f);
    source.m_Settings = settings;
}

void FormantVoice::process(int iSource, const FormantSettings& settings, float fSeconds)
{
    start(iSource, settings, fSeconds);
    // Clears the flags of all sources, so that none stays in a morph from an earlier block.
    for (Source& source : m_aSources)
        source.m_bIn = source.m_bMorphed = false;
    m_aSources[iSource].m_bIn = true;
}

void FormantVoice::processMorph(const bool* pIn, const float* pWeights, const FormantSettings& settings, float fSeconds)
{
    for (int s = 0; s < kQuasarSources; ++s) {
        Source& source = m_aSources[s];
        source.m_bIn = pIn[s];
        if (pIn[s])
            start(s, settings, fSeconds);
        // A source without a usable recording can take part and still not be morphed. Its weight
        // is stored all the same, and computeMorph uses it to pull the mean towards the default
        // formants.
        source.m_bMorphed = pIn[s] && settings.m_bAnalysis && source.m_pFormants;
        source.m_fWeight = pWeights[s];
    }
}

bool FormantVoice::hasAnalysedFormant(int iSource) const
{
    const Source& source = m_aSources[iSource];
    return source.m_bIn && source.m_Settings.m_bAnalysis && source.m_pFormants;
}

// Starting below 0 lets a morphed source of weight 0 win. The first of equal weights is taken, and
// source 0 if none is morphed.
int FormantVoice::getMaxWeightSource()
{
    int iBest = 0;
    float fBest = -1.0f;
    for (int s = 0; s < kQuasarSources; ++s)
        if (m_aSources[s].m_bMorphed && m_aSources[s].m_fWeight > fBest) {
            fBest = m_aSources[s].m_fWeight;
            iBest = s;
        }
    return iBest;
}

// Frames

int FormantVoice::getFrameOffset(int iSource)
{
    const Envelope* const pFormants = m_aSources[iSource].m_pFormants;
    // The time of the first point in whole hops, rounded: 0.0232 s is 2 hops. m_bIn is tested
    // before the recording is read, because that of an idle source may be gone.
    return m_aSources[iSource].m_bIn && pFormants ? int(double(pFormants->getX(0)) / kHopSeconds + 0.5) : 0;
}

int FormantVoice::findSlot(const Source& source, int iFrame)
{
    const int* const pEnd = source.m_aFrames + kSlots;
    const int* const p = std::find(source.m_aFrames, pEnd, iFrame);
    return p == pEnd ? -1 : int(p - source.m_aFrames);
}

// With frames 10 and 11 and an empty slot, frame 12 takes the empty one, and frame 13 then
// replaces 10. The slot isn't ready until its synthesis curve is made.
int FormantVoice::takeSlot(Source& source, int iFrame) // of the frame that is farthest away
{
    int iSlot = 0;
    for (int i = 1; i < kSlots; ++i)
        if (std::abs(iFrame - source.m_aFrames[i]) > std::abs(iFrame - source.m_aFrames[iSlot]))
            iSlot = i;
    source.m_aFrames[iSlot] = iFrame;
    source.m_aReady[iSlot] = false;
    source.m_iLastFrame = iFrame;
    return iSlot;
}

// The frame at a time, with its fraction
float FormantVoice::frameAt(int iSource, float fTime) const
{
    const Envelope* const pFormants = m_aSources[iSource].m_pFormants;
    // Frame 0 belongs to a time of one hop, and earlier times use it too: 3.5 hops give frame 2.5.
    // Without a recording there is no last frame to stop at.
    const float fFrame = std::max(float(double(fTime) / kHopSeconds - 1.0), 0.0f);
    return pFormants ? std::min(fFrame, float(pFormants->getNumPoints() - 1)) : fFrame;
}

// Frame 7.25 gives the slots of 7 and 8 and a way of 0.25. If one is missing, as behind the last
// frame, the nearest kept frame stands for both.
FormantVoice::Between FormantVoice::findBetween(const Source& source, float fFrame)
{
    const int iFrame = int(fFrame), iA = findSlot(source, iFrame), iB = findSlot(source, iFrame + 1);
    if (iA != -1 && iB != -1)
        return { iA, iB, fFrame - float(iFrame) };
    int iNearest = 0;
    const auto Distance = [&](int i) { return std::abs(fFrame - float(source.m_aFrames[i])); };
    for (int i = 1; i < kSlots; ++i)
        if (Distance(i) < Distance(iNearest))
            iNearest = i;
    return { iNearest, iNearest, 0.0f };
}

// Inverse filters

float* FormantVoice::getInverseFilterAtFrame(int iSource, int iFrame)
{
    Source& source = m_aSources[iSource];
    if (!hasAnalysedFormant(iSource) || iFrame < 0 || iFrame >= source.m_pFormants->getNumPoints())
        return nullptr;
    // Even a frame that is already there becomes the last one asked for, because computeMorph
    // takes each source's formants from m_iLastFrame.
    if (const int iSlot = findSlot(source, iFrame); iSlot != -1) {
        source.m_iLastFrame = iFrame;
        return m_aCurves[iSource].m_aInverse[iSlot];
    }
    float* const pOut = m_aCurves[iSource].m_aInverse[takeSlot(source, iFrame)];
    // Only kFormantPointsKept gains are stored for a frame. The points between two of them are
    // filled in linearly, and the last gain holds to the end of its stretch.
    const float* const pKept = source.m_pInverse + size_t(iFrame) * kFormantPointsKept;
    for (int k = 0; k < kFormantPointsKept; ++k) {
        const int iFrom = InverseFilterPoint(k), iTo = InverseFilterPoint(k + 1);
        const float fStep = k + 1 < kFormantPointsKept ? (pKept[k + 1] - pKept[k]) / float(iTo - iFrom) : 0.0f;
        for (int i = iFrom; i < iTo; ++i)
            pOut[i] = pKept[k] + fStep * float(i - iFrom);
    }
    return pOut;
}

// Linear between the reciprocals of two gains
static float BetweenGains(float fA, float fB, float fWay)
{
    // Gains of 1 and 0.25 have reciprocals 1 and 4, so halfway gives 1 / 2.5 = 0.4. Written
    // without divisions by the gains, it also copes with gains of 0, for which the result is 0.
    const float fSum = fA * fWay + fB * (1.0f - fWay);
    return fSum != 0.0f ? fA * fB / fSum : 0.0f;
}

// A place on a curve
struct CurvePlace
{
    explicit CurvePlace(float fHz)
    {
        // Stops just before the last point, so that m_i + 1 stays on the curve. 100 Hz is place
        // 4.64: point 4 and a way of 0.64.
        const float f = std::min(std::max(fHz * (1.0f / kPointHz), 0.0f), float(kLast) - 0.01f);
        m_i = int(f);
        m_fWay = f - float(m_i);
    }
    int m_i;
    float m_fWay;
};

// Uses the slots that getFiltersAtTime stored in m_Between, so that has to run first in the block.
// Partial i lies at i + 1 times the pitch plus its deviation. Gains are blended along the
// frequency in both frames, then between the frames.
void FormantVoice::mulInverseGains(int iSource, float fPitchHz, int iCount, const float* pDeviations,
                                   float* pLevels) const
{
    const Between& between = m_aSources[iSource].m_Between;
    const float* const pA = m_aCurves[iSource].m_aInverse[between.m_iA];
    const float* const pB = m_aCurves[iSource].m_aInverse[between.m_iB];
    for (int i = 0; i < iCount; ++i) {
        const CurvePlace place((float(i + 1) + pDeviations[i]) * fPitchHz);
        const float fA = BetweenGains(pA[place.m_i], pA[place.m_i + 1], place.m_fWay);
        const float fB = BetweenGains(pB[place.m_i], pB[place.m_i + 1], place.m_fWay);
        pLevels[i] *= BetweenGains(fA, fB, between.m_fWay);
    }
}

void FormantVoice::mulCurve(const float* pCurve, int iCount, const float* pHz, float* pLevels)
{
    for (int i = 0; i < iCount; ++i) {
        const CurvePlace place(pHz[i]);
        pLevels[i] *= pCurve[place.m_i] + place.m_fWay * (pCurve[place.m_i + 1] - pCurve[place.m_i]);
    }
}

// Synthesis filters

// 0.2 to 1, then up to 5
static float SizeScale(float fControl)
{
    // 0 gives 0.2, 0.25 gives 0.6, and 0.5 gives 1. Above that the fourth power makes the rise
    // steep: 0.75 gives about 1.8, and 1 gives 5.
    const float y = 2.0f * fControl - 1.0f;
    return fControl < 0.5f ? 0.2f + 1.6f * fControl : 1.0f + 4.0f * (0.314f * y + 0.686f * y * y * y * y);
}

// Moves formants up by fSemitones, and away from a frequency or towards it
void FormantVoice::moveFormants(float* pCurve, float fSemitones, float fGain, float fSize, float fCenter)
{
    if (fSemitones == 0.0f && fSize == 0.5f)
        return;
    const float fPivot = HzOfControl(fCenter) / kPointHz, fScale = SizeScale(fSize);
    constexpr float kLowest = 8.175799f / kPointHz; // note 0
    // Each point fetches its gain from where it was before the move, hence the minus: 12 semitones
    // up, point 100 reads point 50.
    const float fRatio = std::exp2(-fSemitones / 12.0f);
    // Points are read from below and above the one being written, so the source must be a copy.
    // m_aCopy is used because m_aCurve may hold the vowel that is being moved.
    std::copy_n(pCurve, kFormantPoints, m_Work.m_aCopy);
    const float* const pCopy = m_Work.m_aCopy;
    for (int i = 0; i < kFormantPoints; ++i) {
        const float fFrom = std::max((i ? float(i) : kLowest) * fRatio, kLowest);
        // The distance from the pivot is scaled where the curve is read. A scale above 1 therefore
        // draws formants towards the pivot, and one below 1 spreads them.
        const float f = std::min(std::max((fFrom - fPivot) * fScale + fPivot, 0.0f), float(kLast));
        const int j = std::min(int(f), kLast - 1);
        pCurve[i] = (pCopy[j] + (f - float(j)) * (pCopy[j + 1] - pCopy[j])) * fGain;
    }
}

// From the weighted mean of the formants of all morphed sources
void FormantVoice::computeMorph(const Source& source, float* pOut)
{
    const int iPairs = source.m_pFormants->getNumValuesPerPoint();
    // Gives null for sources that aren't morphed, have no weight, have no valid last frame or have
    // another number of pairs. m_bMorphed comes first, as the recording of an idle source may be
    // gone.
    const auto Frame = [&](const Source& other) -> const float* {
        const bool bThere = other.m_bMorphed && other.m_fWeight > 0.0f && other.m_iLastFrame >= 0 &&
                            other.m_iLastFrame < other.m_pFormants->getNumPoints() &&
                            other.m_pFormants->getNumValuesPerPoint() == iPairs;
        return bThere ? other.m_pFormants->getValuePtr(other.m_iLastFrame) : nullptr;
    };
    float aPairs[kMostPairs] = {};
    bool bAny = false;
    for (const Source& other : m_aSources) {
        const float* const pFrame = Frame(other);
        bAny |= pFrame != nullptr;
        for (int i = 0; i < iPairs; ++i)
            aPairs[i] += other.m_fWeight * (pFrame ? pFrame : kDefaultPairs)[i];
    }
    // Defaults alone make no morph, so the curve stays flat.
    if (!bAny) {
        std::fill_n(pOut, kFormantPoints, 1.0f);
        return;
    }
    float* const pCoefficients = m_Work.m_aCurve;
    // The transform reads the whole buffer, so everything behind the coefficients has to be 0.
    std::fill_n(pCoefficients, 2 * kFormantPoints, 0.0f);
    CLSPFormants::LSPToLPC(aPairs, pCoefficients, size_t(iPairs), m_Work.m_aScratch);
    m_Work.m_Transform.forward(pCoefficients, m_Work.m_aBins);
    const float* const pEmphasis = FormantEmphasis();
    for (int i = 0; i < kFormantPoints; ++i) {
        const std::complex<float> z = m_Work.m_aBins[i];
        const float f = std::sqrt(z.real() * z.real() + z.imag() * z.imag()) * pEmphasis[i];
        // The magnitude of the coefficients' spectrum is low where formants are, so its reciprocal
        // peaks there.
        pOut[i] = f > 0.0f ? 1.0f / f : 0.0f;
    }
}

// The recording's formants, moved. fVowelDepth: how much of a vowel is added to them
void FormantVoice::computeAnalysis(int iSource, int iSlot, float& fVowelDepth)
{
    Source& source = m_aSources[iSource];
    const FormantSettings& settings = source.m_Settings;
    float* const pOut = m_aCurves[iSource].m_aSynth[iSlot];
    const float* const pInverse = m_aCurves[iSource].m_aInverse[iSlot];
    if (source.m_bMorphed)
        computeMorph(source, pOut);
    else
        for (int i = 0; i < kFormantPoints; ++i)
            pOut[i] = pInverse[i] > 0.0f ? 1.0f / pInverse[i] : 0.0f;

    // The control spans 36 semitones either way: 0.75 gives 18 up. Key tracking adds its share of
    // the key offset to the move.
    const float fShift = 72.0f * settings.m_fShift - 36.0f, fTrack = settings.m_fKeyTrack;
    const float fCenter = settings.m_fCenter * settings.m_fCenter, fCenter4 = fCenter * fCenter;
    const float fScale = SizeScale(settings.m_fSize);
    const float fGain = std::exp2(-(fShift - (1.0f - fTrack) * settings.m_fKeyOffset) / 12.0f) *
                        ((1.0f - fCenter4) * fScale + fCenter4 / fScale);
    moveFormants(pOut, fShift + fTrack * settings.m_fKeyOffset, fGain, settings.m_fSize, settings.m_fCenter);

    // Moves the curve towards that of the nearest frame that was made before, or away from it
    const float fSmooth = settings.m_fSmooth;
    // Only slots with a finished synthesis curve count, and not the one being made. The first of
    // equally near ones is taken.
    int iBefore = -1;
    const int iFrame = source.m_aFrames[iSlot];
    for (int i = 0; i < kSlots; ++i)
        if (i != iSlot && source.m_aReady[i] &&
            (iBefore == -1 || std::abs(source.m_aFrames[i] - iFrame) < std::abs(source.m_aFrames[iBefore] - iFrame)))
            iBefore = i;
    if (fSmooth == 0.5f || iBefore == -1)
        return;
    const float* const pBefore = m_aCurves[iSource].m_aSynth[iBefore];
    if (fSmooth > 0.5f) {
        // At 0.75, f is 0.5 and the new curve has a share of only 0.0625; at 1 the earlier curve
        // stays as it is.
        const float f = 2.0f - 2.0f * fSmooth, f4 = f * f * f * f;
        for (int i = 0; i < kFormantPoints; ++i)
            pOut[i] = f4 * pOut[i] + (1.0f - f4) * pBefore[i];
        // The earlier curve already contains its vowel, so less of it is added the more of that
        // curve is kept. Otherwise the vowel would build up from frame to frame.
        fVowelDepth = f4 * f4;
    } else {
        // Exaggerates the difference from the earlier curve: at 0.25, f is 0.5, and 6.25 times the
        // difference is added at a level of 0.505. Gains that would become negative are held at 0.
        const float f = 1.0f - 2.0f * fSmooth, fMore = 100.0f * f * f * f * f;
        for (int i = 0; i < kFormantPoints; ++i)
            pOut[i] = (1.0f - 0.99f * f) * std::max(pOut[i] + fMore * (pOut[i] - pBefore[i]), 0.0f);
    }
}

// A slot that has to be taken here has no inverse curve of this frame, so its curve starts flat
// and gets at most a vowel.
float* FormantVoice::getSynthFilterAtFrame(int iSource, int iFrame)
{
    Source& source = m_aSources[iSource];
    const FormantSettings& settings = source.m_Settings;
    if (!settings.m_bAnalysis && !settings.m_bSynthesis)
        return nullptr;
    int iSlot = findSlot(source, iFrame);
    const bool bFound = iSlot != -1;
    if (!bFound)
        iSlot = takeSlot(source, iFrame);
    float* const pOut = m_aCurves[iSource].m_aSynth[iSlot];
    // A finished curve is kept for a hop, even if controls move. One that isn't ready is made
    // regardless of the age.
    if (source.m_aReady[iSlot] && source.m_fSynthAge < kHop && !source.m_bChanged)
        return pOut;
    source.m_aReady[iSlot] = true;
    source.m_fSynthAge = 0.0f;

    float fVowelDepth = 1.0f;
    if (bFound && hasAnalysedFormant(iSource) && source.m_iLastFrame >= 0 &&
        source.m_iLastFrame < source.m_pFormants->getNumPoints())
        computeAnalysis(iSource, iSlot, fVowelDepth);
    else
        std::fill_n(pOut, kFormantPoints, 1.0f);

    // Four vowels make three stretches: 0.5 is 1.5 stretches, halfway from the second to the
    // third. At 1 the clamp keeps stretch 2 with a way of 1, which is the fourth vowel.
    const int iVowel = std::clamp(int(3.0f * settings.m_fVowel), 0, 2);
    const float *const pFirst = source.m_apVowels[iVowel], *const pSecond = source.m_apVowels[iVowel + 1];
    if (settings.m_bSynthesis && pFirst && pSecond) {
        const float fWay = 3.0f * settings.m_fVowel - float(iVowel);
        // m_aCurve also held the coefficients in computeMorph, which are no longer needed by now.
        float* const pVowel = m_Work.m_aCurve;
        for (int i = 0; i < kFormantPoints; ++i)
            pVowel[i] = pFirst[i] + fWay * (pSecond[i] - pFirst[i]);
        moveFormants(pVowel, 72.0f * settings.m_fVowelShift - 36.0f, 1.0f, settings.m_fVowelSize,
                     settings.m_fVowelCenter);
        // A depth of 1 multiplies by the vowel's gain, and 0 leaves the curve unchanged.
        for (int i = 0; i < kFormantPoints; ++i)
            pOut[i] *= 1.0f + fVowelDepth * (pVowel[i] - 1.0f);
    }

    if (source.m_bMorphed) // all morphed sources have the same filter
        for (int s = 0; s < kQuasarSources; ++s) {
            Source& other = m_aSources[s];
            if (const int i = findSlot(other, other.m_iLastFrame); other.m_bMorphed && s != iSource && i != -1) {
                std::copy_n(pOut, kFormantPoints, m_aCurves[s].m_aSynth[i]);
                other.m_aReady[i] = true;
            }
        }
    return pOut;
}

const float* FormantVoice::getFiltersAtTime(int iSource, const float* pTimes, bool* pWhitened)
{
    std::fill_n(pWhitened, kQuasarSources, false);
    Source& source = m_aSources[iSource];
    if (!source.m_Settings.m_bAnalysis && !source.m_Settings.m_bSynthesis)
        return nullptr;
    const auto ForSources = [&](auto&& call) {
        for (int s = 0; s < kQuasarSources; ++s)
            if (source.m_bMorphed ? m_aSources[s].m_bMorphed : s == iSource)
                call(s);
    };
    // A morph has one curve for all its sources. The heaviest source leads: its place, slots and
    // glide decide, and its m_aOut is returned.
    const int iLeader = source.m_bMorphed ? getMaxWeightSource() : iSource;
    Source& master = m_aSources[iLeader];
    const float fPlace = frameAt(iLeader, pTimes[iLeader]);
    // A running glide is finished before a new one begins. A morph always counts as changed,
    // because its weights and the other sources' places aren't part of the settings.
    const bool bAnew = master.m_fWay >= 1.0f && (master.m_bMorphed || master.m_Settings != master.m_CurveSettings);
    Curves& leader = m_aCurves[iLeader];
    if (bAnew) {
        if (master.m_bHeard) { // the curve that is heard glides to the new one within a hop
            std::copy_n(leader.m_aOut, kFormantPoints, leader.m_aBefore);
            // With a way of 0 the old curve is heard once more in this block, and start moves it
            // on from the next. The first curve has nothing to glide from and is used at once.
            master.m_fWay = 0.0f;
        }
        master.m_CurveSettings = master.m_Settings;
    }
    // Asks for both frames around each place, one after the other, because a synthesis filter is made from the frames
    // that were asked for last. It follows the settings once a hop. Spectra ask in between, so their m_fSynthAge is
    // restored.
    const float fSynthAge = master.m_fSynthAge;
    for (const int iNext : { 0, 1 }) {
        ForSources([&](int s) { getInverseFilterAtFrame(s, int(frameAt(s, pTimes[s])) + iNext); });
        const int iFrame = int(fPlace) + iNext;
        const int iSlot = findSlot(master, iFrame);
        // A frame without a slot lies outside the recording if there are analysed formants, and
        // findBetween then falls back on the nearest. Without them, only a vowel is wanted, and
        // any frame can take a slot.
        if (iSlot == -1 ? !hasAnalysedFormant(iLeader) : bAnew || !master.m_aReady[iSlot]) {
            master.m_fSynthAge = kHop; // otherwise the old curve would be kept
            getSynthFilterAtFrame(iLeader, iFrame);
        }
    }
    master.m_fSynthAge = fSynthAge;

    if (source.m_Settings.m_bAnalysis)
        ForSources([&](int s) {
            m_aSources[s].m_Between = findBetween(m_aSources[s], frameAt(s, pTimes[s]));
            pWhitened[s] = m_aSources[s].m_pFormants != nullptr;
        });
    // Looked up again here, because with a vowel alone m_Between isn't set.
    const Between between = findBetween(master, fPlace);
    const float *const pA = leader.m_aSynth[between.m_iA], *const pB = leader.m_aSynth[between.m_iB];
    for (int i = 0; i < kFormantPoints; ++i)
        leader.m_aOut[i] = pA[i] + between.m_fWay * (pB[i] - pA[i]);
    master.m_bHeard = true;
    if (master.m_fWay < 1.0f)
        for (int i = 0; i < kFormantPoints; ++i)
            leader.m_aOut[i] = leader.m_aBefore[i] + master.m_fWay * (leader.m_aOut[i] - leader.m_aBefore[i]);
    return leader.m_aOut;
}
}
