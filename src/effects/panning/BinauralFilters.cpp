/*
 * Designs two kinds of filters from measured ear responses: an equalizer for headphones, and a
 * canceller for the sound that reaches the wrong ear from a pair of speakers. The equalizer
 * averages magnitudes over a range of directions, inverts the curve and turns it into a
 * minimum-phase response. The canceller inverts the four paths between two speakers and two ears
 * bin by bin and transforms the result back into four responses. Both use Smooth and FlattenHighs,
 * so that they correct the broad shape and not the details of one head.
 */
#include "effects/panning/BinauralFilters.h"
#include "dsp/Units.h"
#include "dsp/filters/ResponseDesign.h"
#include <algorithm>
#include <cmath>
#include <complex>
#include <numeric>

inline namespace vxdsp {

// Replaces each bin by the mean over a range of so many semitones around it
static void Smooth(std::vector<float>& v, float fSemitones)
{
    // The means need the old values, but the result is written in place. Bin 0 stays as it is.
    const std::vector<float> vFrom = v;
    const float fLow = std::exp2(-fSemitones / 24.0f), fHigh = std::exp2(fSemitones / 24.0f);
    const auto uLast = v.size() - 1;
    for (size_t k = 1; k <= uLast; ++k) {
        // The outermost bins count by the part that lies within the range
        const float fFrom = fLow * float(k), fTo = std::min(fHigh * float(k), float(uLast));
        // For 3 semitones and k = 100 the range is 91.70 to 109.05. Bins 92 to 109 count fully,
        // bin 91 by 0.30 and bin 110 by 0.05, and the sum is divided by 18.35.
        const auto uFrom = size_t(std::ceil(fFrom)), uTo = size_t(fTo);
        const float fBelow = float(uFrom) - fFrom, fAbove = fTo - float(uTo);
        float fSum = fBelow * vFrom[std::max(uFrom, size_t(1)) - 1] + fAbove * vFrom[std::min(uTo + 1, uLast)];
        for (size_t i = uFrom; i <= uTo; ++i)
            fSum += vFrom[i];
        v[k] = fSum / (float(uTo - uFrom + 1) + fBelow + fAbove);
    }
}

// Between 10 and 20 kHz, where every ear is different, the curve fades to its mean level below 500 Hz
static void FlattenHighs(std::vector<float>& v, float fFs)
{
    // The bins run from 0 Hz to half the sampling rate, so at least two are needed. With 513 bins
    // at 48 kHz they are 46.875 Hz apart, and the mean covers the first 10. At 15 kHz the curve is
    // halfway to that mean.
    const float fBin = 0.5f * fFs / float(v.size() - 1);
    const size_t uLows = std::max(size_t(500.0f / fBin), size_t(1));
    const float fLows = std::accumulate(v.begin(), v.begin() + long(uLows), 0.0f) / float(uLows);
    for (size_t k = 0; k < v.size(); ++k)
        v[k] += std::clamp(fBin * float(k) / 10000.0f - 1.0f, 0.0f, 1.0f) * (fLows - v[k]);
}

std::vector<float> DesignHeadphoneEqualizer(CEarMeasurements const& measured, float fAzimuths, float fElevations)
{
    constexpr float kSmoothing = 3.0f, kMaxBoostDb = 15.0f;
    const auto row = [&](float f) { return std::clamp(long(measured.RowOf(f)), 0L, measured.m_lRows - 1); };
    // The columns start left of the front and are counted onwards through it; they are not wrapped
    // at 360 degrees here.
    const long lColumns = long(measured.ColumnOf(fAzimuths)) + 1,
               lFirst = long(measured.ColumnOf(360.0f - 0.5f * fAzimuths));
    std::vector<float> vMean(size_t(measured.m_lBins + 1));
    double dWeights = 0.0;
    for (long lRow = row(-0.5f * fElevations); lRow <= row(0.5f * fElevations); ++lRow) {
        // The part of the sphere's surface that a row stands for
        const auto height = [&](float fRows) {
            const float fElevation =
                measured.ElevationOf(lRow) + fRows * (measured.ElevationOf(1) - measured.ElevationOf(0));
            return std::sin(std::clamp(fElevation, -90.0f, 90.0f) * float(M_PI / 180.0));
        };
        // With rows 10 degrees apart, the one at 0 degrees weighs about 0.174 and the one at 80
        // degrees about 0.030. Without this the crowded directions near the poles would count too
        // much.
        const float fWeight = height(0.5f) - height(-0.5f);
        for (long lColumn = lFirst; lColumn < lFirst + lColumns; ++lColumn)
            for (EEar eEar : { kLeftEar, kRightEar }) {
                const auto spectrum = measured.At(lRow, lColumn, eEar);
                for (long k = 0; k < measured.m_lBins; ++k)
                    vMean[k] += fWeight * spectrum.m_pMagnitudes[k];
                // The highest bin is real and is packed into the imaginary part of bin 0, so it is
                // added separately. It can be negative, hence the absolute value.
                vMean.back() += fWeight * std::abs(spectrum.m_pIm[0]);
                dWeights += fWeight;
            }
    }
    for (float& f : vMean)
        f /= float(dWeights);

    Smooth(vMean, kSmoothing);
    FlattenHighs(vMean, measured.m_fFs);
    // A dip in the mean is raised by 15 dB at most, a factor of about 5.6. The second smoothing
    // rounds the corners that this limit leaves.
    for (float& f : vMean)
        f = 1.0f / std::max(f, GainFromDb(-kMaxBoostDb));
    Smooth(vMean, kSmoothing);

    CResponseDesign design(measured.m_fFs < 60000.0f ? 6 : measured.m_fFs < 120000.0f ? 7 : 8);
    std::vector<float> vBins(size_t(design.NumBins()));
    for (size_t i = 0; i < vBins.size(); ++i) {
        const float f = float(i) * float(measured.m_lBins) / float(vBins.size() - 1);
        // The last point falls exactly on the last bin. Holding k one below it keeps k + 1 inside
        // the vector, and the fraction is then 1.
        const size_t k = std::min(size_t(f), size_t(measured.m_lBins - 1));
        vBins[i] = vMean[k] + (f - float(k)) * (vMean[k + 1] - vMean[k]);
    }
    float const* const p = design.MinimumPhase(vBins.data());
    return { p, p + design.Length() };
}

TCrossTalkCanceller DesignCrossTalkCanceller(CBinauralPanData& data, float fSpeakerAngle, unsigned uOrder)
{
    using TComplex = std::complex<float>;
    constexpr float kSmoothing = 2.0f;
    const float fFs = data.Measured().m_fFs;
    const long lLength = 1L << uOrder;
    const size_t uHalf = size_t(lLength) / 2;
    CLibFFT fft(uOrder);
    // The buffer has room for a whole measured response even if the transform is shorter; only the
    // first lLength frames are used below.
    std::vector<float> vTime(size_t(std::max(lLength, data.Measured().m_lLength))), vRe(uHalf), vIm(uHalf);
    const DSPSplitComplex split = { vRe.data(), vIm.data() };

    // The responses from each speaker to each ear
    std::vector<TComplex> aavWays[2][2];
    long lDirect = 0; // frames from a speaker to the ear on its side
    for (int iSpeaker = 0; iSpeaker < 2; ++iSpeaker)
        for (EEar eEar : { kLeftEar, kRightEar }) {
            data.CalcInterpolatedIR({ (iSpeaker ? 0.5f : -0.5f) * fSpeakerAngle }, 0.0f, eEar, vTime.data());
            if (iSpeaker == 0 && eEar == kLeftEar)
                lDirect = std::max_element(vTime.begin(), vTime.end()) - vTime.begin();
            // The real transform works in place on half the length, with the even frames as real
            // and the odd ones as imaginary parts.
            for (size_t i = 0; i < uHalf; ++i) {
                vRe[i] = 0.5f * vTime[2 * i];
                vIm[i] = 0.5f * vTime[2 * i + 1];
            }
            fft.FwdFFT_R_IP(&split);
            std::vector<TComplex>& vWay = aavWays[iSpeaker][eEar];
            for (size_t k = 0; k < uHalf; ++k)
                vWay.emplace_back(vRe[k], k ? vIm[k] : 0.0f);
            vWay.emplace_back(vIm[0]);
            std::vector<float> vMagnitudes;
            for (TComplex const& z : vWay)
                vMagnitudes.push_back(std::abs(z));
            Smooth(vMagnitudes, kSmoothing);
            FlattenHighs(vMagnitudes, fFs);
            // Each bin gets the smoothed magnitude and keeps its phase, on which the cancelling
            // depends. The small floor avoids a division by zero.
            for (size_t k = 0; k <= uHalf; ++k)
                vWay[k] *= vMagnitudes[k] / std::max(std::abs(vWay[k]), 1e-9f);
        }

    // Sound that crosses over to the other ear is cancelled by the other speaker; the part of this that crosses back is
    // cancelled by the first one, and so on
    TCrossTalkCanceller canceller;
    canceller.m_lDelay = long(0.00136f * fFs); // the inverse needs so much time ahead
    std::vector<TComplex> aavFilters[2][2];
    for (size_t k = 0; k <= uHalf; ++k) {
        const TComplex aSame[2] = { aavWays[0][0][k], aavWays[1][1][k] };
        const float fHz = float(k) * fFs / float(lLength);
        // Both ears hear low frequencies alike, so cancelling them completely would never end
        const TComplex care = 1.0f - 0.1f / TComplex(1.0f, fHz / 300.0f);
        const TComplex aCross[2] = { care * aavWays[0][1][k] / aSame[0], care * aavWays[1][0][k] / aSame[1] };
        const float fTop = std::clamp((21000.0f - fHz) / 3000.0f, 0.0f, 1.0f); // nothing was measured higher up
        // The phase is that of a delay in frames. Dividing by the direct path takes out its travel
        // time, so lDirect is added again and about m_lDelay remains, 65 frames at 48 kHz. The
        // denominator sums the endless series of crossings there and back.
        const TComplex turn = std::polar(fTop,
                                         -float(M_PI) * float(k) / float(uHalf) * float(canceller.m_lDelay + lDirect)),
                       echoes = turn / (1.0f - aCross[0] * aCross[1]);
        for (int i = 0; i < 2; ++i) {
            aavFilters[i][i].push_back(echoes / aSame[i]);
            aavFilters[i][1 - i].push_back(-aCross[i] * echoes / aSame[1 - i]);
        }
    }

    // The level stays as it is without the filters, with all octaves counting the same
    double dLevel = 0.0, dWeights = 0.0;
    const size_t uEnd = std::min(size_t(10000.0f * float(lLength) / fFs), uHalf);
    // The weight 1 / k makes the octaves equal, as each higher one has twice as many bins. The
    // range ends at 10 kHz, well below the fade to zero, where the logarithm would have no finite
    // value.
    for (auto k = size_t(100.0f * float(lLength) / fFs) + 1; k < uEnd; ++k)
        for (int i = 0; i < 2; ++i) {
            dLevel += std::log(std::abs(aavFilters[i][i][k])) / double(k);
            dWeights += 1.0 / double(k);
        }
    const auto fScale = float(std::exp(-dLevel / dWeights) / double(lLength));
    for (int iInput = 0; iInput < 2; ++iInput)
        for (int iSpeaker = 0; iSpeaker < 2; ++iSpeaker) {
            std::vector<TComplex> const& vFilter = aavFilters[iInput][iSpeaker];
            for (size_t k = 0; k < uHalf; ++k) {
                vRe[k] = vFilter[k].real();
                // The highest bin goes back into the imaginary part of bin 0, the same packing as
                // after the forward transform.
                vIm[k] = k ? vFilter[k].imag() : vFilter[uHalf].real();
            }
            fft.InvFFT_R_IP(&split);
            // Real and imaginary parts are the even and odd frames again, so each path gets
            // lLength values in order of time.
            for (size_t i = 0; i < uHalf; ++i)
                for (float f : { vRe[i], vIm[i] })
                    canceller.m_aavPaths[iInput][iSpeaker].push_back(fScale * f);
        }
    return canceller;
}
}
