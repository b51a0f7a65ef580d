#include "quasar/audio/samples/PartialTracker.h"
#include "dsp/Units.h"
#include "quasar/ProgressBar.h"
#include "quasar/audio/samples/SpectralSoundAnalyser.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

static constexpr float kHighest = 16000.0f, kSilent = 1e-5f;
static constexpr float kNoLimit = 1e9f; // notes below the root have partials that nominally lie far above what is heard

namespace {
// Harmonics that nominally lie above the first frequency, and up to the second, are looked for in frames of 2 * m_iBins
// samples
struct TResolution
{
    int m_iBins;
    float m_fFrom, m_fTo;
};

struct TPoint
{
    float m_fAmp = 0.0f, m_fDeviation = 0.0f, m_fPan = 0.5f;
};
}

static TPoint PointOf(Envelope const& envelope, int i)
{
    return { envelope.getValue(i, 0), envelope.getValue(i, 1), envelope.getValue(i, 2) };
}

static void Append(Envelope& envelope, float fTime, TPoint const& point, std::vector<float>& vScratch)
{
    vScratch = { point.m_fAmp, point.m_fDeviation, point.m_fPan };
    envelope.insert(envelope.getNumPoints(), fTime, vScratch);
}

// A peak that was followed from the frame before may have moved on by one bin
static int LoudestNear(ZoneSpectralData const& spectra, uint8_t const* pRecord, int iPeak)
{
    int iLoudest = iPeak;
    for (int k = std::max(iPeak - 1, 0); k <= std::min(iPeak + 1, spectra.halfFftSize); ++k)
        if (spectra.ampCode(pRecord, k) > spectra.ampCode(pRecord, iLoudest))
            iLoudest = k;
    return iLoudest;
}

static float LevelNear(ZoneSpectralData const& spectra, uint8_t const* pRecord, int iPeak)
{
    return spectra.amp(pRecord, LoudestNear(spectra, pRecord, iPeak));
}

// How much louder a tone is than its nearest bin shows; it lies up to half a bin away
static float GainBetweenBins(float fPlace)
{
    const float d = fPlace - std::round(fPlace), x = float(M_PI) * d;
    return std::abs(d) < 0.01f ? 1.0f : x * (1.0f - d * d) / std::sin(x);
}

// The harmonics of one frame
static void FollowFrame(ZoneSpectralData const& spectra, int iFrame, TResolution const& resolution,
                        PartialTracker::TSettings const& settings, Envelope const& pitch, ZoneAdditiveData& data,
                        TPoint& point, std::vector<float>& vScratch)
{
    // The time of the frame's middle, which counts most
    const float fTime = float(iFrame * (resolution.m_iBins / 2) + resolution.m_iBins) / kAnalysisRate;
    const float fFundamental = settings.m_fFundamental;
    const float fNow = pitch.empty() ? fFundamental : fFundamental * std::exp2(pitch.getValueAt(fTime) / 12.0f);
    const int iChannels = spectra.stereo ? 2 : 1;
    size_t auPeaks[2] = {};
    int iHigh = -1;
    for (int h = 1; h <= ZoneAdditiveData::kMaxPartials && float(h) * fNow <= kHighest; ++h) {
        const float fNominal = float(h) * fFundamental;
        if (fNominal <= resolution.m_fFrom || fNominal > resolution.m_fTo)
            continue;
        // The first harmonic's range begins at the first bin, for notes far below the root, and kick drums
        const int iLow = h == 1 ? 1 : iHigh < 0 ? int(std::round((float(h) - 0.5f) * fNow / spectra.binHz)) : iHigh + 1;
        iHigh = std::max(iLow, int(std::round((float(h) + 0.5f) * fNow / spectra.binHz)));
        // The left channel tells the frequency, unless the right one is twice as loud
        int iLeader = -1;
        size_t uLoudest = 0;
        float fMost = kSilent;
        for (int c = 0; c < iChannels; ++c) {
            std::vector<uint16_t> const& vPeaks = spectra.peakBins[size_t(c)][size_t(iFrame)];
            uint8_t const* const pRecord = spectra.record(iFrame, c);
            const auto place = [&](size_t i) { return LoudestNear(spectra, pRecord, vPeaks[i]); };
            size_t& u = auPeaks[c];
            while (u < vPeaks.size() && place(u) < iLow)
                ++u;
            if (iLeader == 0)
                fMost *= 2.0f;
            for (; u < vPeaks.size() && place(u) <= iHigh; ++u)
                if (const float fPeak = spectra.amp(pRecord, place(u)); fPeak > fMost) {
                    fMost = fPeak;
                    uLoudest = u;
                    iLeader = c;
                }
        }
        Envelope& envelope = data.partialEnvelopes[size_t(h) - 1];
        if (iLeader != -1) {
            uint8_t const* const pRecord = spectra.record(iFrame, iLeader);
            const int iBin = spectra.peakBins[size_t(iLeader)][size_t(iFrame)][uLoudest];
            const float fCode = float(pRecord[size_t(spectra.freqDevOffset) + uLoudest]) + 0.5f; // it was rounded down
            const float fPlace = float(iBin) + fCode / 255.0f * 4.0f - 2.0f;
            const float fLeft = LevelNear(spectra, spectra.record(iFrame, 0), iBin),
                        fRight = iChannels > 1 ? LevelNear(spectra, spectra.record(iFrame, 1), iBin) : fLeft;
            point = { GainBetweenBins(fPlace) * (fLeft + fRight) * 2.0f /
                          float(resolution.m_iBins), // on one side it is played twice as loud
                      spectra.binHz * fPlace / fNow - float(h),
                      std::clamp(0.5f + 0.5f * (fRight - fLeft) / (fLeft + fRight), 0.0f, 1.0f) };
            data.initialPhases[size_t(h) - 1] =
                std::clamp(0.5f + 0.5f * spectra.phase(pRecord[spectra.phaseOffset + iBin]), 0.0f, 1.0f);
        } else {
            if (!envelope.empty()) // the partial fades out where it was
                point = PointOf(envelope, envelope.getNumPoints() - 1);
            point.m_fAmp = 0.0f;
        }
        if (iFrame == 0) // before the first frame's middle, the partial is as it is there
            Append(envelope, 0.0f, point, vScratch);
        Append(envelope, fTime, point, vScratch);
    }
}

// A frequency takes two frames of steady sound. So where a partial sets in, it gets the frequency that follows
static void SettleOnsets(Envelope& envelope)
{
    static constexpr float kRise = 1.2f; // from frame to frame
    const auto rises = [&](int i) { return i > 0 && envelope.getValue(i, 0) >= kRise * envelope.getValue(i - 1, 0); };
    for (int i = envelope.getNumPoints() - 2; i >= 0; --i)
        if (envelope.getValue(i + 1, 0) > 0.0f && (rises(i) || rises(i - 1)))
            envelope.setValue(i, envelope.getValue(i + 1, 1), 1);
}

// Leaves out the points that lie on the way from one to the next
static Envelope Simplify(Envelope const& from, std::vector<float>& vScratch)
{
    static constexpr float kTolerances[] = { 0.0001f, 0.005f, 0.01f }, kSteepest = 1e30f;
    struct TSlopes // of lines from the last point kept that pass near all points since
    {
        float m_fLeast = -kSteepest, m_fMost = kSteepest;
    } aSlopes[3];
    Envelope to(3);
    const int n = from.getNumPoints();
    int iAnchor = 0;
    Append(to, from.getX(0), PointOf(from, 0), vScratch);
    for (int i = 1; i < n; ++i) {
        bool bOnTheWay = i + 1 < n;
        for (int k = 0; k < 3 && bOnTheWay; ++k) {
            const float fStart = from.getValue(iAnchor, k), fTime = from.getX(i) - from.getX(iAnchor);
            const float fNext = (from.getValue(i + 1, k) - fStart) / (from.getX(i + 1) - from.getX(iAnchor));
            TSlopes& slopes = aSlopes[k];
            slopes.m_fLeast = std::max(slopes.m_fLeast, (from.getValue(i, k) - fStart - kTolerances[k]) / fTime);
            slopes.m_fMost = std::min(slopes.m_fMost, (from.getValue(i, k) - fStart + kTolerances[k]) / fTime);
            bOnTheWay = fNext > slopes.m_fLeast && fNext < slopes.m_fMost;
        }
        if (bOnTheWay)
            continue;
        Append(to, from.getX(i), PointOf(from, i), vScratch);
        iAnchor = i;
        std::fill_n(aSlopes, 3, TSlopes());
    }
    return to;
}

static void Finish(ZoneAdditiveData& data, float fDuration)
{
    std::vector<float> vScratch;
    data.numPartials = 1;
    for (int h = 0; h < ZoneAdditiveData::kMaxPartials; ++h) {
        Envelope& envelope = data.partialEnvelopes[size_t(h)];
        if (envelope.empty() || envelope.getMax(0) < kSilent) {
            envelope = Envelope(3);
            Append(envelope, 0.0f, {}, vScratch); // pan in the middle, since others may be morphed with it
            Append(envelope, fDuration, {}, vScratch);
            continue;
        }
        data.numPartials = h + 1;
        SettleOnsets(envelope);
        const int iEnd = envelope.insert(fDuration);
        envelope.erase(iEnd + 1, envelope.getNumPoints()); // frames go on behind the sound's end
        Envelope simple = Simplify(envelope, vScratch);
        TPoint last = PointOf(simple, simple.getNumPoints() - 1);
        last.m_fAmp = 0.0f;
        Append(simple, simple.maxX() + 1e-5f, last, vScratch);
        simple.transfer(envelope);
    }
}

bool PartialTracker::analyse(int iSamples, float const* pLeft, float const* pRight, ZoneAdditiveData& data,
                             TSettings const& settings, Envelope const& pitch, QuasarJob const& job)
{
    std::vector<TResolution> vResolutions = { { 256, 320.0f, kNoLimit },
                                              { 512, 160.0f, 320.0f },
                                              { 1024, 80.0f, 160.0f },
                                              { 2048, 40.0f, 80.0f },
                                              { 4096, 0.0f, 40.0f } };
    if (settings.m_bSingleResolution)
        vResolutions = { { settings.m_fSizeSelector < 160.0f ? 1024 : 512, 0.0f, kNoLimit } };
    const QuasarJobContext context(job, unsigned(3 * vResolutions.size() + 1));
    const float fNote = std::max(NoteOfHz(settings.m_fFundamental), 0.0f);
    std::vector<float> vScratch;
    for (TResolution const& resolution : vResolutions) {
        const float fFirst =
            (std::floor(resolution.m_fFrom / settings.m_fFundamental) + 1.0f) * settings.m_fFundamental;
        if (fFirst > resolution.m_fTo) { // no harmonic lies there
            for (int i = 0; i < 3; ++i)
                if (!job.step())
                    return false;
            continue;
        }
        ZoneSpectralData spectra(resolution.m_iBins);
        bool bSharp;
        if (!SpectralSoundAnalyser::analyse(resolution.m_iBins, iSamples, pLeft, pRight, spectra, bSharp, job,
                                            settings.m_bTonesOnly) ||
            !job.step())
            return false;
        spectra.clearPeakBins();
        for (int f = 0; f < spectra.numFrames; ++f)
            if (settings.m_bTonesOnly)
                SpectralSoundAnalyser::computeZoneSpectralPeakBinsForAddSpecFrame(spectra, f, resolution.m_iBins, false,
                                                                                  pitch, fNote);
            else
                SpectralSoundAnalyser::computeZoneSpectralPeakBinsForFrame(spectra, f, resolution.m_iBins);
        if (!job.step())
            return false;
        TPoint point;
        for (int f = 0; f < spectra.numFrames; ++f) {
            if (f % 512 == 0 && job.isCancelled())
                return false;
            FollowFrame(spectra, f, resolution, settings, pitch, data, point, vScratch);
        }
        if (!job.step())
            return false;
    }
    Finish(data, float(iSamples) / kAnalysisRate);
    return job.step();
}
}
