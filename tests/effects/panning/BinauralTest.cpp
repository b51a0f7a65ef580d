/*
 * Judges the binaural panner by what leaves it: Impulse sends a single 1 through a new
 * CBinauralPanFX by way of Listen, and Db reads the level of such a response at one frequency. The
 * filters designed for headphones and for speakers are checked against the ear measurements they
 * are made from, and the plug-ins through CTestPlugIn, by parameter number. Channel 0 is the left
 * ear and channel 1 the right one; positive angles lie to the right.
 */
#include "Sound.h"
#include "dsp/Units.h"
#include "effects/panning/BinauralFilters.h"
#include "effects/panning/BinauralPanFX.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>

// Parameters, by the numbers that songs store
enum : int { kSphere = 5, kAngle, kRadius, kStereoBase = 14, kAzimuth = 18, kElevation, kDistance };

CPlugInShell* NewInstanceCBinauralPanShell();
CPlugInShell* NewInstanceCBinauralSurroundShell();

// Both ears' sound of one source
static TSound Listen(CBinauralPanFX& fx, std::vector<float> const& vIn)
{
    // The state stays in fx between calls, so several calls in a row act as one longer sound.
    // Frame positions start from 0 again each time, and the last block may be shorter than 500.
    TSound out(2, std::vector<float>(vIn.size()));
    for (size_t i = 0; i < vIn.size(); i += 500) {
        float *pIn = const_cast<float*>(vIn.data()) + i, *apOut[] = { out[0].data() + i, out[1].data() + i };
        TProcessInfo info(long(i), std::min(500L, long(vIn.size() - i)), &pIn, apOut);
        fx.Process(&info);
    }
    return out;
}
static TSound Impulse(float fFs, TBinauralPan const& pan)
{
    CBinauralPanFX fx(fFs, 1, 1.0f, nullptr, nullptr);
    fx.SetPan(pan);
    // 0.1 s has room for the longest delay tested, 2400 frames at 48 kHz, and as much again behind
    // it.
    std::vector<float> v(size_t(0.1f * fFs));
    v[0] = 1.0f;
    return Listen(fx, v);
}
static double Db(std::vector<float> const& v, double dHz, float fFs)
{
    // ResponseAt takes the frequency as a fraction of the sample rate: 3000 Hz at 48000 is 0.0625.
    return 20.0 * std::log10(std::abs(ResponseAt(v, dHz / fFs)));
}

TEST_CASE("Binaural panner: each ear hears a source earlier and louder on its side, alike at every sample rate")
{
    for (float fFs : { 44100.0f, 48000.0f, 96000.0f }) {
        CAPTURE(fFs);
        const TSound out = Impulse(fFs, { .m_Plane = { .m_fSize = 1.5f }, .m_fAngle = 90.0f, .m_fDetail = 1.0f });
        // By the phase at a frequency that the head hardly shades
        const double dPhase = std::arg(ResponseAt(out[1], 400.0 / fFs) / ResponseAt(out[0], 400.0 / fFs));
        // 400 Hz makes 0.4 turns in a millisecond, so the division turns radians into ms. The
        // expected 0.75 ms are 1.88 radians; from 1.25 ms on the argument would pass pi and wrap
        // to the other sign.
        CHECK(dPhase / (2.0 * M_PI * 0.4) == doctest::Approx(0.75).epsilon(0.1)); // ms
        CHECK(Db(out[1], 3000, fFs) - Db(out[0], 3000, fFs) == doctest::Approx(13.0).epsilon(0.1));
        CHECK(std::abs(Db(out[1], 250, fFs)) < 1.0);
        // What the panner keeps by default is nearly all of it
        const TSound kept = Impulse(fFs, { .m_Plane = { .m_fSize = 1.5f }, .m_fAngle = 90.0f });
        for (int iEar = 0; iEar < 2; ++iEar) {
            // Energies are sums of squares. The default detail may lose no more than 3 percent of
            // what full detail gives, at either ear.
            double dAll = 0.0, dKept = 0.0;
            for (size_t i = 0; i < out[0].size(); ++i) {
                dAll += double(out[size_t(iEar)][i]) * out[size_t(iEar)][i];
                dKept += double(kept[size_t(iEar)][i]) * kept[size_t(iEar)][i];
            }
            CHECK(dKept / dAll > 0.97);
        }
    }
}

TEST_CASE("Binaural panner: near, far, and on the way")
{
    const auto level = [](TBinauralPan const& pan) { return Db(Impulse(48000.0f, pan)[0], 500, 48000.0f); };
    // Ten times the distance means a tenth of the amplitude, which is 20 dB.
    CHECK(level({ .m_Plane = { .m_fSize = 1.5f } }) - level({ .m_Plane = { .m_fSize = 15.0f } }) ==
          doctest::Approx(20.0).epsilon(0.03));
    const float fInTheEar =
        Peak(Impulse(48000.0f, { .m_Plane = { .m_fSize = 0.2f }, .m_fAngle = -90.0f, .m_fRadius = 0.5f }));
    // Close to the ear the impulse has to come out higher than the 1 that went in, but the gain
    // must not grow without limit as the distance shrinks.
    CHECK(fInTheEar > 1.0f);
    CHECK(fInTheEar < 20.0f);

    // With its own time the sound of 17 m arrives after 50 ms
    const TSound late = Impulse(48000.0f, { .m_Plane = { .m_fSize = 17.0f }, .m_bDoppler = true });
    // Sound covers 17 m in about 0.05 s, 2400 frames. The highest sample marks the arrival; the
    // margin of 40 frames is 0.8 ms.
    const size_t uArrival = size_t(std::max_element(late[0].begin(), late[0].end()) - late[0].begin());
    CHECK(std::abs(double(uArrival) - 2400.0) < 40.0);

    // A source that jumps to the other side is moved there without a click
    for (bool bDoppler : { false, true }) {
        CBinauralPanFX fx(48000.0f, 1, 1.0f, nullptr, nullptr);
        // 40 whole periods of 240 frames, so the same tone played again joins the previous one
        // without a bend of its own.
        const std::vector<float> v = Sine(9600, 200.0f, 0.5f);
        fx.SetPan({ .m_Plane = {}, .m_fAngle = -60.0f, .m_bDoppler = bDoppler });
        // The tone begins from nothing, so its first half is left out, and fBend is the bend of
        // the steady tone. The two checks after it search from frame 0, because the move starts
        // there.
        const float fBend = LargestBend(Listen(fx, v)[0], 4800);
        fx.SetPan({ .m_Plane = {}, .m_fAngle = 150.0f, .m_bDoppler = bDoppler });
        CHECK(LargestBend(Listen(fx, v)[0]) < 4.0f * fBend);
        fx.SetPan({ .m_Plane = { .m_fSize = 15.0f }, .m_fAngle = 150.0f, .m_bDoppler = bDoppler });
        CHECK(LargestBend(Listen(fx, v)[0]) < 4.0f * fBend);
    }
}

TEST_CASE("Headphone equalizer: the mean of all directions becomes flat")
{
    for (float fFs : { 44100.0f, 96000.0f }) {
        const auto pMeasured = CEarMeasurements::ForRate(fFs);
        const std::vector<float> v = DesignHeadphoneEqualizer(*pMeasured, 360.0f, 180.0f);
        for (double f : { 200.0, 1000.0, 3000.0, 5000.0, 8000.0 }) {
            double dPower = 0.0, dWeights = 0.0;
            // The bins span half the sample rate, hence the factor 2, and adding 0.5 rounds to the
            // nearest. With 256 bins, for example, 1000 Hz at 44100 would be 11.6 and become bin
            // 12.
            const auto k = long(f / fFs * 2.0 * double(pMeasured->m_lBins) + 0.5);
            for (long lRow = 0; lRow < pMeasured->m_lRows; ++lRow) {
                // Each row has the same number of columns, though its circle shrinks towards the
                // poles; the cosine makes up for that. The 0.05 keeps a row at the pole from
                // dropping out: the weight is 1.05 at elevation 0, 0.55 at 60 and 0.05 at 90.
                const double dWeight = std::cos(double(pMeasured->ElevationOf(lRow)) * M_PI / 180.0) + 0.05;
                for (long lColumn = 0; lColumn < pMeasured->m_lColumns; ++lColumn) {
                    dPower += dWeight * std::pow(double(pMeasured->At(lRow, lColumn, kLeftEar).m_pMagnitudes[k]), 2);
                    dWeights += dWeight;
                }
            }
            CAPTURE(f);
            // 10 log of a power and 20 log of an amplitude are the same scale, so mean and
            // equalizer cancel when their sum is near 0 dB.
            CHECK(std::abs(10.0 * std::log10(dPower / dWeights) + Db(v, f, fFs)) < 2.0);
        }
    }
}

TEST_CASE("Cross-talk canceller: each ear hears its own side of the sound")
{
    for (const auto& [fFs, fAngle] : { std::pair(48000.0f, 60.0f), { 48000.0f, 120.0f }, { 16000.0f, 60.0f } }) {
        CAPTURE(fFs);
        CAPTURE(fAngle);
        CBinauralPanData data(fFs);
        const long lLength = data.Measured().m_lLength;
        const TCrossTalkCanceller canceller = DesignCrossTalkCanceller(data, fAngle, 10);
        // Left sound through both speakers to both ears
        const auto heard = [&](EEar eEar, double dHz) {
            // Summed as complex numbers, since the cancelling rests on phase: at the right ear the
            // two paths have to meet in opposition, which added levels could not show.
            std::complex<double> sum;
            for (int iSpeaker = 0; iSpeaker < 2; ++iSpeaker) {
                std::vector<float> v(static_cast<size_t>(lLength));
                // The speakers stand half the angle to either side, so 60 puts them at -30 and 30.
                data.CalcInterpolatedIR({ (iSpeaker ? 0.5f : -0.5f) * fAngle }, 0.0f, eEar, v.data());
                sum += ResponseAt(canceller.m_aavPaths[0][iSpeaker], dHz / fFs) * ResponseAt(v, dHz / fFs);
            }
            return 20.0 * std::log10(std::abs(sum));
        };
        double dLeast = 1000.0, dLoudest = -1000.0, dSoftest = 1000.0;
        // 62 frequencies, each 5 percent above the last. All stay below 8000 Hz, half of the
        // lowest rate tested.
        for (double f = 300.0; f < 6000.0; f *= 1.05) {
            dLeast = std::min(dLeast, heard(kLeftEar, f) - heard(kRightEar, f));
            dLoudest = std::max(dLoudest, heard(kLeftEar, f));
            dSoftest = std::min(dSoftest, heard(kLeftEar, f));
        }
        // The worst frequency counts, not the mean: 20 dB leaves the right ear at most a tenth of
        // the left ear's amplitude.
        CHECK(dLeast > 20.0);
        CHECK(dLoudest - dSoftest < 6.0);
    }
}

TEST_CASE("Binaural panner: shows where the source is, and plays at two rates side by side")
{
    // Both instances stay alive through the whole test, so whatever they share has to serve both.
    CTestPlugIn panner(NewInstanceCBinauralPanShell(), 1, 44100.0f), surround(NewInstanceCBinauralSurroundShell(), 8);
    CHECK(panner.m_lStatus == 0);
    CHECK(surround.m_lStatus == 0);
    const struct
    {
        float m_fSphere, m_fAngle, m_fRadius, m_fAzimuth, m_fElevation, m_fDistance;
    } aCases[] = { { 0, 0, 1, 0, 8, 1.5f }, { 0, -90, 1, -90, 8, 1.5f }, { 1, 45, 0.5f, 45, 35, 1.5f } };
    for (auto const& c : aCases) {
        CHECK(panner->CtrlSetValue(kSphere, c.m_fSphere));
        CHECK(panner->CtrlSetValue(kAngle, c.m_fAngle));
        CHECK(panner->CtrlSetValue(kRadius, c.m_fRadius));
        // Azimuth, elevation and distance are never set here; the plug-in has to derive them from
        // sphere, angle and radius.
        CHECK(panner->CtrlValue(kAzimuth) == c.m_fAzimuth);
        CHECK(panner->CtrlValue(kElevation) == c.m_fElevation);
        CHECK(panner->CtrlValue(kDistance) == doctest::Approx(c.m_fDistance).epsilon(0.02));
    }
}

TEST_CASE("Binaural panner: a track that was mono for a while is as wide as a new one")
{
    CTestPlugIn mono(NewInstanceCBinauralPanShell(), 0), stereo(NewInstanceCBinauralPanShell(), 1);
    // If format 0 had more than one input, the setting below would not come from a mono track and
    // the test would show nothing.
    REQUIRE(mono.m_vIn.size() == 1);
    const std::vector<char> vSetting = SettingOf(*mono);
    stereo->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr);
    CHECK(stereo->CtrlValue(kStereoBase) == 60.0f);
}
