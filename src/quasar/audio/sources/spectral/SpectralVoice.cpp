/*
 * Turns the analysed frames of recordings into overlapping, windowed frames of sound. process
 * first notes for the sources with data whether an onset is near or the place has leapt back, then
 * lets the output of iSource ask computeFrame for a frame when one is due. computeFrame moves the
 * sources on, has addSource sum their spectra, shapes the sum, transforms it and gives it to that
 * same output. SpectralWork is scratch memory for one frame, while places, phases and flags stay
 * in m_aSources between frames. reset must come before the first process, because the fields of
 * Source have no initial values.
 */
#include "quasar/audio/sources/spectral/SpectralVoice.h"
#include "quasar/audio/sources/formant/FormantFilters.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

static constexpr float kHopSeconds = 512.0f / kAnalysisRate; // between analysed frames, and between those of tones
static constexpr float kFramesPerSecond = kAnalysisRate / 512.0f;
static constexpr float kStandsStill = 0.00043537415f; // seconds a block; slower than that, frames are blended
static constexpr int kGlides = 8; // frames; a longer way back from one frame to the next counts as a leap
static constexpr int kToneBins = 1024, kNoiseBins = 256;

// The phase arrays keep their old contents; m_bFirst marks them as not valid yet. pWaits must hold
// kQuasarSources values, even if fewer sources play.
void SpectralVoice::reset(int const* pWaits)
{
    for (int s = 0; s < kQuasarSources; ++s) {
        Source& source = m_aSources[s];
        source.m_fReadTime = source.m_fTransient = -1.0f;
        source.m_iLastFrame = -1;
        source.m_bSharpStart = source.m_bOnset = source.m_bLeaptBack = false;
        source.m_fBlockEnd = source.m_fWayBack = 0.0f;
        // Far before the start of a recording, so that the first onset differs from it by more
        // than 0.02 s and is accepted.
        source.m_fOnsetTime = -996.0f;
        source.m_fTimeOffset = 0.0f;
        source.m_iOnsetHint = 0;
        source.m_aPhases[0].m_bFirst = source.m_aPhases[1].m_bFirst = true;
        source.m_Output.reset(pWaits[s]);
    }
    m_iShownSource = -1;
    m_iShownBins = 0;
    stop();
}

void SpectralVoice::stop()
{
    for (SpectralEffectPair& effects : m_aEffects)
        effects.reset();
}

// The answer comes from an earlier request: this call returns what has been kept so far and asks
// for the next frame. After reset, iBins is 0 until a frame has been kept, and the data then mean
// nothing.
float const* SpectralVoice::getSpectralDisplayData(int iSource, int& iBins)
{
    m_iShownSource = iSource;
    iBins = m_iShownBins;
    return m_aShown;
}

void SpectralVoice::process(int iSource, SpectralSettings const& settings, float fSampleRate, SpectralWork& work,
                            float* pLeft, float* pRight, VXRandomnessSource& random)
{
    Frame frame{};
    frame.m_iSource = iSource;
    frame.m_iBins = settings.m_bNoise ? kNoiseBins : kToneBins;
    // Narrow tones use 768 of their 1024 bins; noise keeps all 256.
    frame.m_iHighest = settings.m_bNarrow && !settings.m_bNoise ? kToneBins * 3 / 4 : frame.m_iBins;
    for (int s = 0; s < kQuasarSources; ++s)
        if (auto const* pData = settings.m_aSources[s].m_pData) {
            ++frame.m_iSources;
            // One stereo recording makes the whole frame stereo. Without pRight, both channels are
            // mixed to one side instead.
            frame.m_bStereo |= pRight && pData->stereo;
            Source& source = m_aSources[s];
            findOnset(source, settings.m_aSources[s], float(kQuasarBlock) / fSampleRate);
            const float fStart = settings.m_aSources[s].m_fTimeStart, fEnd = settings.m_aSources[s].m_fTimeEnd;
            // A smoothed jump arrives as several quick blocks backwards. Together they count as a
            // leap once they cover more than 8 hops and end within 1.5 hops of the recording's
            // start.
            const auto FellBack = [&source] {
                return source.m_fWayBack > float(kGlides) * kHopSeconds && source.m_fBlockEnd < 1.5f * kHopSeconds;
            };
            // FellBack still sees the last block's values here, so this must come before they are
            // updated. The second test finds a gap between blocks: if the last one ended at 2.0 s
            // and this one starts at 0.5 s, the place has leapt.
            source.m_bLeaptBack |= FellBack() || fStart < source.m_fBlockEnd - kStandsStill;
            // Backwards at more than eight times the recorded speed. A slower block sets the sum
            // back to 0, so glides don't add up to a leap.
            const bool bFast = fStart - fEnd > float(kGlides * kQuasarBlock) / fSampleRate;
            source.m_fWayBack = bFast ? source.m_fWayBack + fStart - fEnd : 0.0f;
            source.m_fBlockEnd = fEnd;
            source.m_bLeaptBack |= FellBack(); // a frame may fall into this block, and the next one behind it
        }
    m_aSources[iSource].m_Output.process(fSampleRate, pLeft, pRight, [&](int i) {
        frame.m_fWay = float(i) / float(kQuasarBlock);
        // One level serves 16 samples. A level of 0.5 becomes 0.125 when cubed, which gives tones
        // a gain of 0.03125.
        const float fLevel = settings.m_aLevels[i / 16];
        frame.m_fGain = fLevel * fLevel * fLevel * (settings.m_bNoise ? 0.5f : 0.25f); // because 2 or 4 frames overlap
        return computeFrame(settings, frame, work, random);
    });
}

// Where the sound's frames are

void SpectralVoice::findOnset(Source& source, SpectralSettings::Source const& settings, float fBlockSeconds)
{
    Envelope const& onsets = settings.m_pData->onsetPhases;
    if (onsets.empty())
        return;
    // The lower end of the block, so that onsets are looked for in the same way when the place
    // moves backwards.
    const float fTime = std::min(settings.m_fTimeStart, settings.m_fTimeEnd);
    const int iBefore = onsets.findBefore(fTime, source.m_iOnsetHint);
    // The onset before the place and the one after it are candidates. The bounds keep the index
    // valid before the first onset and after the last.
    for (int i = std::max(iBefore, 0); i <= iBefore + 1 && i < onsets.getNumPoints(); ++i) {
        const float fOnset = onsets.getX(i);
        // An onset counts if it lies within one block's duration on either side. The 0.02 s keep
        // the same onset from being reported by the following blocks too; it stays barred until
        // another onset or reset has replaced m_fOnsetTime.
        if (std::abs(fOnset - fTime) <= fBlockSeconds && std::abs(source.m_fOnsetTime - fOnset) > 0.02f) {
            source.m_bOnset = true;
            source.m_fOnsetTime = fOnset;
        }
    }
}

// Sets m_fReadTime, from which addSource picks its frame. computeFrame calls this even for sources
// with no weight, so that their place is right when they are faded in.
bool SpectralVoice::moveOn(Source& source, SpectralSettings::Source const& settings, float fWay)
{
    ZoneSpectralData const& data = *settings.m_pData;
    float fTime = settings.Time(fWay);
    // Back at the start, the delay that an earlier onset caused no longer applies. If frame 0 was
    // the last one played, the delay stays, since it may have been set there.
    if (fTime <= kHopSeconds && source.m_iLastFrame != 0)
        source.m_fTimeOffset = 0.0f;
    const float fBeyond = fTime - source.m_fOnsetTime;
    const bool bJumpsThere = settings.m_fTimeEnd < settings.m_fTimeStart && fBeyond > 4.0f * kHopSeconds;
    if (source.m_bOnset && !bJumpsThere) { // if the place jumps back there, the next frame plays the onset
        // With an onset at 1.000 s and the place at 1.004 s, the offset becomes 0.004 s: this
        // frame reads the onset itself, and later ones stay 4 ms behind. If the onset is more than
        // 4 hops away, it is given up and the old offset stays.
        source.m_bOnset = false;
        if (std::abs(fBeyond) <= 4.0f * kHopSeconds)
            source.m_fTimeOffset = fBeyond;
    }
    fTime -= source.m_fTimeOffset;

    // Onsets are also heard when the recording is played fast
    if (source.m_fReadTime >= 0.0f && settings.m_fTimeEnd - settings.m_fTimeStart >= kHopSeconds) {
        const float fTransient = data.getTransientiness(int(source.m_fReadTime * kFramesPerSecond));
        float& f = source.m_fTransient;
        // The first value is taken as it is. After that, rising values are ignored and falling
        // ones followed by a tenth of the gap: from 0.8 towards 0.3, f goes to 0.75.
        f = f == -1.0f ? fTransient : fTransient > f ? f : f + 0.1f * (fTransient - f);
        const float fStep = fTime - source.m_fReadTime;
        // A step of 11 hops becomes 1.1 hops. Shorter steps are drawn towards one whole hop by f:
        // half a hop becomes 0.75 hops if f is 0.5.
        fTime = source.m_fReadTime + (fStep >= kHopSeconds ? kHopSeconds + 0.01f * (fStep - kHopSeconds)
                                                           : fStep + f * (kHopSeconds - fStep));
    }
    // Kept at 0 or above, because -1 stands for no frame yet and a negative time would lead to a
    // negative frame index.
    source.m_fReadTime = std::max(fTime, 0.0f);
    return source.m_fReadTime < kHopSeconds * float(data.numFrames) - 0.012f;
}

// 1: the recording begins sharply, and its sound starts with this frame
float SpectralVoice::startOf(Source& source, ZoneSpectralData const& data, int iFrame) const
{
    const int iLast = source.m_iLastFrame;
    // From frame 30 to frame 0 is a jump by itself. From 5 to 0 it counts only if process has
    // noted a leap, since it could also be a glide. Noted leaps are used up by this frame.
    const bool bJumpsBack = iFrame <= 1 && iLast > iFrame + (source.m_bLeaptBack ? 0 : kGlides);
    source.m_iLastFrame = iFrame;
    source.m_bLeaptBack = false;
    // m_bSharpStart still describes the previous frame here, so two sharp starts can't follow each
    // other directly.
    return !source.m_bSharpStart && (iLast < 0 || bJumpsBack) && data.analysisFileFlag ? 1.0f : 0.0f;
}

// Frames

void SpectralVoice::addSource(int s, SpectralSettings const& settings, Frame const& frame, float const* pInverse,
                              float& fSharp, SpectralWork& work, VXRandomnessSource& random)
{
    SpectralSettings::Source const& own = settings.m_aSources[s];
    ZoneSpectralData const& data = *own.m_pData;
    Source& source = m_aSources[s];
    const float fPlace = source.m_fReadTime * kFramesPerSecond;
    const bool bStill = std::abs(own.m_fTimeEnd - own.m_fTimeStart) < kStandsStill;
    // A moving place takes the nearest frame, a still one lies between two. At 10.7, moving reads
    // frame 11, while standing still reads frame 10 with fBetween at 0.7. At the last frame there
    // is no next one to blend with.
    const int iFrame = int(fPlace + (bStill ? 0.0f : 0.5f)), iLast = data.numFrames - 1;
    const int iRead = std::min(iFrame, iLast);
    const float fBetween = bStill && iFrame < iLast ? fPlace - float(iFrame) : 0.0f;
    const float fStart = startOf(source, data, iRead);
    // All sources share one window, so this is a product: a single source that doesn't start here
    // brings fSharp to 0 for the whole frame.
    fSharp *= fStart;
    source.m_bSharpStart = fSharp > 0.0f;

    const int iBins = frame.m_iBins;
    const bool bShared = frame.m_bStereo && !data.stereo; // one channel for both sides
    const bool bMixed = !frame.m_bStereo && data.stereo;  // both channels for one side
    // What both channels have stays as loud. The phases of noise are random, so its power counts
    const float fShare = !bMixed ? 1.0f : settings.m_bNoise ? 0.70710678f : 0.5f;
    const float fRatio = own.Ratio(), fWeight = fShare * own.Weight(frame.m_fWay);
    AnalysedFrame analysed;
    for (int c = 0; c <= int(data.stereo); ++c) {
        const int iSide = bMixed ? 0 : c;
        if (settings.m_bNoise)
            analysed.ReadNoise(data, iRead, c, fBetween, settings.m_bLegacyNoiseGain ? 0.25f * fWeight : fWeight,
                               iBins);
        else
            analysed.ReadTones(data, iRead, c, fBetween, fWeight);
        if (data.hasMask && !settings.m_bNoise) // ReadNoise has applied the mask
            analysed.Mask(data, iRead, c, frame.m_iHighest);
        const auto Synthesize = [&](int iHighest, TonePhases& phases, Spectrum& out) {
            if (settings.m_bNoise)
                SetNoise(analysed, fRatio, iBins, iHighest, random, out);
            else
                AddTones(analysed, fRatio, iHighest, phases, out);
        };
        const auto AddTo = [&](Spectrum& sum) {
            for (int k = 0; k < iBins; ++k) {
                sum.m_aRe[k] += work.m_Source.m_aRe[k];
                sum.m_aIm[k] += work.m_Source.m_aIm[k];
            }
        };

        // LimitStart compares the finished frame with this one, so it is made before formants are
        // taken out. With noise, fSharp is 0 and nothing is made.
        for (int i = iSide; fSharp > 0.0f && i <= (bShared ? 1 : iSide); ++i) { // as recorded, at its own pitch
            TonePhases phases;
            phases.m_bFirst = true;
            AddTones(analysed, 1.0f, iBins, phases, work.m_aOriginals[i]);
        }
        if (settings.m_bAutoGain && iSide == 0) { // the spectrum before formants are taken out
            TonePhases phases;
            // Works on a copy, because synthesis may change the phases it is given, and the
            // source's own are still needed for the real one below.
            phases.m_bFirst = source.m_aPhases[c].m_bFirst;
            std::copy_n(source.m_aPhases[c].m_aPhases, iBins + 1, phases.m_aPhases);
            std::copy_n(analysed.m_aAmps, iBins + 1, phases.m_aAmps);
            std::copy_n(source.m_aPhases[c].m_aMoves, iBins + 1, phases.m_aMoves);
            work.m_Source.clear(iBins + 1);
            // Only the lower part is compared: 232 of 1024 bins, or 58 of 256.
            Synthesize(iBins * 5000 / 22050, phases, work.m_Source);
            AddTo(work.m_Reference);
        }
        if (pInverse) {
            analysed.m_aAmps[0] = 0.0f;
            // Filter values begin at bin 1 and are spaced for 1024 bins. With tones, bin k reads
            // index k - 1; with noise the spacing is 4, so bin 3 reads index 8. Bin 0 has no value
            // and is silenced.
            for (int k = 1; k <= frame.m_iHighest; ++k)
                analysed.m_aAmps[k] *= pInverse[(k - 1) * (kToneBins / iBins)];
        }
        // Noise is set, not added, and one channel may go to both sides
        const bool bAside = bShared || (settings.m_bNoise && (bMixed || frame.m_iSources > 1));
        if (bAside)
            work.m_Source.clear(iBins + 1);
        Synthesize(frame.m_iHighest, source.m_aPhases[c], bAside ? work.m_Source : work.m_aSums[iSide]);
        if (bAside)
            AddTo(work.m_aSums[iSide]);
        if (bShared)
            AddTo(work.m_aSums[1]);
    }
}

// The window of a sharp start lifts what the analysis had all but faded out, up to fifty times. Where bins have moved
// or formants have changed, other parts of the frame have leaked to there, and the sound would begin with a bang. So it
// becomes no louder than the recording was until then, and a little after.
static void LimitStart(SpectralWork& work, int iBins, int iChannels)
{
    // The pieces cover 1024 samples, the first half of a tone frame. Noise doesn't get here, as
    // its fSharp is 0.
    constexpr int kPiece = 32, kPieces = 1024 / kPiece, kAhead = 4;
    float aMade[kPieces] = {}, aRecorded[kPieces] = {}; // peaks
    double dMade = 0.0, dRecorded = 0.0;                // power of the frame, most of all in its middle
    float const *const pSharp = SharpWindow(), *const pHann = HannWindow(2 * iBins);
    for (int c = 0; c < iChannels; ++c) {
        float aOriginal[2 * kToneBins];
        // The transform would take this for the middle bin.
        work.m_aOriginals[c].m_aIm[0] = 0.0f;
        work.Transform(iBins).reverse(work.m_aOriginals[c].m_aRe, work.m_aOriginals[c].m_aIm, aOriginal);
        float const* const pMade = work.m_aaSamples[c];
        for (int i = 0; i < kPieces * kPiece; ++i) {
            aMade[i / kPiece] = std::max(aMade[i / kPiece], std::abs(pMade[i] * work.m_aWindow[i]));
            aRecorded[i / kPiece] = std::max(aRecorded[i / kPiece], std::abs(aOriginal[i] * pSharp[i]));
        }
        for (int i = 0; i < 2 * iBins; ++i) {
            dMade += double(pMade[i] * pMade[i] * pHann[i]);
            dRecorded += double(aOriginal[i] * aOriginal[i] * pHann[i]);
        }
    }
    // How much louder the new frame is as a whole, so that a mere change of level isn't limited.
    // The tiny term avoids a division by 0 if the recording is silent.
    const auto fMost = float(std::sqrt(dMade / (dRecorded + 1e-20)));
    float aGains[kPieces + 1], fPeak = *std::max_element(aRecorded, aRecorded + kAhead);
    for (int k = 0; k < kPieces; ++k) {
        // The highest recorded peak from the start to 4 pieces ahead; it can't fall again. With
        // fMost at 1, a peak of 0.2 and a made peak of 0.5, the gain is 0.4.
        fPeak = std::max(fPeak, aRecorded[std::min(k + kAhead, kPieces - 1)]);
        aGains[k] = aMade[k] > fMost * fPeak ? fMost * fPeak / aMade[k] : 1.0f;
    }
    aGains[kPieces] = 1.0f;
    for (int k = 0; k < kPieces; ++k) {
        // The lower neighbour counts at each border, so a ramp doesn't exceed its own piece's
        // gain, and pieces meet without a step. Gains of 1, 0.4, 1 give a fall to 0.4, a flat
        // piece and a rise.
        const float fFrom = k ? std::min(aGains[k - 1], aGains[k]) : aGains[0],
                    fTo = std::min(aGains[k], aGains[k + 1]);
        for (int i = 0; i < kPiece; ++i)
            work.m_aWindow[k * kPiece + i] *= fFrom + (fTo - fFrom) * float(i) / float(kPiece);
    }
}

int SpectralVoice::computeFrame(SpectralSettings const& settings, Frame frame, SpectralWork& work,
                                VXRandomnessSource& random)
{
    // Noise frames of 512 samples follow each other after 256, tone frames of 2048 after 512. This
    // is the overlap of 2 and 4 that process allows for in m_fGain.
    const int iBins = frame.m_iBins, iHop = settings.m_bNoise ? iBins : iBins / 2;
    int iLoudest = -1;
    bool bPlays = false, bSharpOnes = false;
    float aTimes[kQuasarSources];
    for (int s = 0; s < kQuasarSources; ++s) {
        SpectralSettings::Source const& own = settings.m_aSources[s];
        aTimes[s] = std::max(own.Time(frame.m_fWay), 0.0f);
        if (!own.m_pData)
            continue;
        const bool bGoesOn = moveOn(m_aSources[s], own, frame.m_fWay);
        aTimes[s] = m_aSources[s].m_fReadTime;
        const float fWeight = own.Weight(frame.m_fWay);
        if (fWeight <= 0.0f || own.m_pData->numFrames == 0)
            continue;
        bPlays |= bGoesOn;
        bSharpOnes |= own.m_pData->analysisFileFlag;
        // On a tie the first source stays. bPlays can't become true without iLoudest being set, so
        // past the return below it is a valid index.
        if (iLoudest == -1 || fWeight > settings.m_aSources[iLoudest].Weight(frame.m_fWay))
            iLoudest = s;
    }
    // Nothing is added, but the places have moved on, and the hop is still given back.
    if (!bPlays || settings.m_bOver)
        return iHop;

    FormantFilters* const pFormants = settings.m_pFormants;
    const int iFormantSource = pFormants && frame.m_iSources >= 2 ? pFormants->getMaxWeightSource() : frame.m_iSource;
    float const* apInverse[kQuasarSources] = {};
    int iFormantFrame = 0;
    // Formants are taken out of each source with its own filter. New ones are put on once, on the
    // sum, from the frame of iFormantSource.
    for (int s = 0; s < kQuasarSources && pFormants; ++s) {
        const int iFrame = int(aTimes[s] * kFramesPerSecond + 2.5f - float(pFormants->getFrameOffset(s)));
        apInverse[s] = pFormants->getInverseFilterAtFrame(s, iFrame);
        if (s == iFormantSource)
            iFormantFrame = iFrame;
    }

    const int iChannels = frame.m_bStereo ? 2 : 1;
    for (int c = 0; c < iChannels; ++c) {
        work.m_aSums[c].clear(iBins + 1);
        if (bSharpOnes)
            work.m_aOriginals[c].clear(iBins + 1);
    }
    if (settings.m_bAutoGain)
        work.m_Reference.clear(iBins + 1);
    float fSharp = settings.m_bNoise ? 0.0f : 1.0f;
    for (int s = 0; s < kQuasarSources; ++s) {
        SpectralSettings::Source const& own = settings.m_aSources[s];
        if (own.m_pData && own.m_pData->numFrames > 0 && own.Weight(frame.m_fWay) > 0.0f)
            addSource(s, settings, frame, apInverse[s], fSharp, work, random);
    }

    // Curve and formants shape the sum
    const auto Shape = [&](float const* pGains) {
        // Both channels get the same gains, which keeps the balance between the sides.
        for (int c = 0; c < iChannels; ++c)
            MulGains(work.m_aSums[c], pGains, iBins);
    };
    if (Envelope const* const pCurve = settings.m_aSources[iLoudest].m_pCurve) {
        GetCurveGains(*pCurve, settings.m_fCurveShift, iBins, work.m_aGains);
        Shape(work.m_aGains);
    }
    if (float const* const pFormant =
            pFormants ? pFormants->getSynthFilterAtFrame(iFormantSource, iFormantFrame) : nullptr) {
        work.m_aGains[0] = 0.0f;
        for (int k = 1; k <= iBins; ++k)
            work.m_aGains[k] = pFormant[(k - 1) * (kToneBins / iBins)];
        Shape(work.m_aGains);
    }
    float fGain = frame.m_fGain;
    // A reference peak of 0.8 against 0.2 raises the gain by 4. The limit of 16 also holds when
    // the sum is nearly silent and the quotient becomes huge.
    if (settings.m_bAutoGain)
        fGain *= std::min(LoudestPeak(work.m_Reference, iBins) / (LoudestPeak(work.m_aSums[0], iBins) + 1e-10f), 16.0f);

    for (int c = 0; c < iChannels; ++c)
        work.m_aSums[c].m_aIm[0] = 0.0f; // there is no middle bin

    if (settings.m_aEffects[0] || settings.m_aEffects[1]) { // effects depend on the level, so it is applied before them
        // The gain goes into the spectrum here, so fGain becomes 1; otherwise the display and the
        // output would apply it a second time.
        std::fill_n(work.m_aGains, iBins + 1, fGain);
        Shape(work.m_aGains);
        fGain = 1.0f;
        fSharp *= m_aEffects[frame.m_iSource].process(
            settings, *work.m_pEffects, settings.m_aSources[frame.m_iSource].m_fHz, iBins, work.m_aSums[0],
            frame.m_bStereo ? &work.m_aSums[1] : nullptr, random);
    }
    // Comes after the effects, so that whatever they have changed is limited too.
    for (int c = 0; c < iChannels; ++c)
        LimitBand(settings, iBins, work.m_aSums[c]);
    if (m_iShownSource == frame.m_iSource) {
        // One request keeps one frame; later frames leave it alone until the next request.
        m_iShownSource = -1;
        m_iShownBins = iBins;
        for (int k = 0; k < iBins; ++k) {
            m_aShown[2 * k] = fGain * work.m_aSums[0].m_aRe[k];
            m_aShown[2 * k + 1] = fGain * work.m_aSums[0].m_aIm[k];
        }
    }

    for (int c = 0; c < iChannels; ++c)
        work.Transform(iBins).reverse(work.m_aSums[c].m_aRe, work.m_aSums[c].m_aIm, work.m_aaSamples[c]);
    float const* pWindow = HannWindow(2 * iBins);
    if (fSharp > 0.0f) {
        float const* const pSharp = SharpWindow();
        // The effects may have lowered fSharp, so the window can lie in between: at 0.25 it is a
        // quarter of the way from Hann to sharp.
        for (int i = 0; i < 2 * iBins; ++i)
            work.m_aWindow[i] = pWindow[i] + fSharp * (pSharp[i] - pWindow[i]);
        LimitStart(work, iBins, iChannels);
        pWindow = work.m_aWindow;
        // Must come before add, or the new frame would be among those that fade out.
        m_aSources[frame.m_iSource].m_Output.endOthers(fSharp); // fades out a loop's last frames
    }
    m_aSources[frame.m_iSource].m_Output.add(work.m_aaSamples[0], frame.m_bStereo ? work.m_aaSamples[1] : nullptr,
                                             pWindow, fGain, 2 * iBins);
    return iHop;
}
}
