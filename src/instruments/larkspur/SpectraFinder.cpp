/*
 * Extracts a set of harmonic spectra for a wavetable from a recorded sound. The sound is mixed to
 * mono, normalized, and split at silences into sections; those without a pitch are dropped. The
 * others are resampled so that a period has the same power of two in samples everywhere, which
 * lets an FFT over four periods put harmonics on fixed bins. Excerpts that are harmonic enough and
 * differ from the last one taken become candidates, which are thinned out at the end. The steps
 * share m_vSound, m_vSections and m_iOrder and depend on this order; m_bCancelled ends them early.
 */
#include "instruments/larkspur/SpectraFinder.h"
#include "analysis/pitch/FindNote.h"
#include "dsp/spectral/WavekitSRC.h"
#include "platform/AudioFileIO.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// kPeriods is tied to Analyze(): the FFT order there is m_iOrder + 2 because four periods are 2^2,
// and the bin halfway between harmonics is 2 further on.
static constexpr int kMostSpectra = 101, kHarmonics = 384, kPeriods = 4; // the last: of an excerpt

static float Peak(float const* p, long n)
{
    float f = 0.0f;
    for (long i = 0; i < n; ++i)
        f = std::max(f, std::abs(p[i]));
    return f;
}

CSpectraFinder::TLimits CSpectraFinder::LimitsFor(int iSelectivity)
{
    // From the first row to the last, one limit falls from 0.6 to 0.05 while the other rises from
    // 0.05 to 0.5. A selectivity outside 0 to 4 gets the nearest row.
    static constexpr TLimits kLimits[] = {
        { 0.6f, 0.05f }, { 0.4f, 0.1f }, { 0.25f, 0.15f }, { 0.15f, 0.3f }, { 0.05f, 0.5f }
    };
    return kLimits[std::clamp(iSelectivity, 0, 4)];
}

CSpectraFinder::EResult CSpectraFinder::Find(CFileRef const& file, std::unique_ptr<CHarmonicSpectra>& pFound)
{
    CAudioFileIO reader;
    if (reader.Open(file, 2) != 0)
        return kNothing;
    const long lFrames = reader.GetNumFrames(), lChannels = reader.GetNumChannels();
    if (lFrames < 1 || lChannels < 1)
        return kNothing;
    constexpr long kChunk = 4096;
    std::vector<float> vSound(size_t(lFrames), 0.0f), vChunk(size_t(kChunk * lChannels));
    for (long lFrom = 0; lFrom < lFrames; lFrom += kChunk) {
        Work("Reading file ...", 0.05f * float(lFrom) / float(lFrames));
        if (m_bCancelled)
            return kCancelled;
        const long n = std::min(kChunk, lFrames - lFrom);
        if (reader.Read(vChunk.data(), lFrom, n) != 0)
            continue; // silence there
        for (long i = 0; i < n; ++i) {
            float fSum = 0.0f;
            for (long c = 0; c < lChannels; ++c)
                fSum += vChunk[i * lChannels + c];
            vSound[lFrom + i] = fSum / float(lChannels);
        }
    }
    return Find(std::move(vSound), float(reader.GetSampleRate()), pFound);
}

// pFound is replaced only when the result is kFound, so after a failure or a cancellation the
// caller still has the earlier spectra.
CSpectraFinder::EResult CSpectraFinder::Find(std::vector<float> vSound, float fFs,
                                             std::unique_ptr<CHarmonicSpectra>& pFound)
{
    m_vSound = std::move(vSound);
    m_fFs = fFs;
    m_vSections.clear();
    // Must come before the peak is taken: one infinite sample would make the division below turn
    // the finite ones into zeros.
    for (float& f : m_vSound)
        f = std::isfinite(f) ? f : 0.0f;
    const float fPeak = Peak(m_vSound.data(), long(m_vSound.size()));
    if (fPeak <= 1e-6f || fFs <= 0.0f)
        return kNothing;
    for (float& f : m_vSound)
        f /= fPeak;

    FindSections();
    FindPeriods();
    if (m_bCancelled)
        return kCancelled;
    if (m_vSections.empty())
        return kNothing;
    float fLongest = 0.0f;
    long lAll = 0;
    for (TSection const& s : m_vSections) {
        fLongest = std::max(fLongest, s.m_fPeriod);
        lAll += s.m_lEnd - s.m_lStart;
    }
    // Rounding up keeps the harmonics of the longest period, unless kMaxOrder cuts in. At 44100
    // Hz, a 110 Hz section has a period of 401 samples; log2 gives 8.65, so the order is 9 and a
    // period gets 512 samples. Sections with shorter periods use the same order.
    m_iOrder = std::clamp(int(std::ceil(std::log2(fLongest))), 2, kMaxOrder);

    auto pSpectra = std::make_unique<CHarmonicSpectra>();
    const bool bOne = m_vSections.size() == 1;
    for (size_t i = 0; i < m_vSections.size(); ++i) {
        TSection& section = m_vSections[i];
        const float fProgress = 0.2f + 0.7f * float(i) / float(m_vSections.size());
        Work(bOne ? "Preprocessing ..." : "Preprocessing sections ...", fProgress);
        Resample(section);
        Work("Determining spectra ...", fProgress);
        // Sections share the candidates by length: one with a quarter of the frames gets 25 of
        // 101. Short ones would round down to 0, hence the minimum of 1 below.
        const int iShare = int(double(kMostSpectra) * double(section.m_lEnd - section.m_lStart) / double(lAll));
        AddCandidates(section, bOne ? 10 * kMostSpectra : std::max(iShare, 1), *pSpectra);
        section.m_vSound = {};
        if (m_bCancelled)
            return kCancelled;
    }

    Work("Optimizing wavetable ...", 0.9f);
    pSpectra->RemoveInharmonic(kMostSpectra, 0.005f);
    pSpectra->RemoveSimilar(kMostSpectra);
    const int iSections = int(m_vSections.size());
    // With several sections, the last pass runs only if there are more spectra than sections; a
    // smaller set stays as it is.
    if (bOne)
        pSpectra->KeepDistinct(10, 0.1f);
    else if (pSpectra->GetNumSpectra() > iSections)
        pSpectra->KeepDistinct(iSections, 0.15f);
    if (pSpectra->GetNumSpectra() == 0)
        return kNothing;
    pFound = std::move(pSpectra);
    return kFound;
}

// Sound between silences
void CSpectraFinder::FindSections()
{
    // Levels are relative to the sound's peak, which is 1 by now. A section begins with a single
    // sample above the higher threshold, but ends only when a whole window stays below the lower
    // one, so a fading sound or a short gap does not split it.
    constexpr float kBegins = 0.001f, kEnds = 0.00031622776f; // -60 and -70 dB
    float const* const p = m_vSound.data();
    const long lFrames = long(m_vSound.size()), lWindow = lFrames > 1024 ? 1024 : std::max(lFrames / 2, 1L);
    long lStart = -1, lLastHeard = 0;
    for (long lFrom = 0; lFrom < lFrames; lFrom += lWindow) {
        Work("Detecting sections ...", 0.05f + 0.05f * float(lFrom) / float(lFrames));
        if (m_bCancelled)
            return;
        const long lTo = std::min(lFrom + lWindow, lFrames);
        if (lStart < 0)
            for (long i = lFrom; i < lTo && lStart < 0; ++i)
                if (std::abs(p[i]) > kBegins)
                    lStart = std::max(i - 1, 0L);
        if (lStart < 0)
            continue;
        // The window in which a section begins cannot be silent, as it holds a sample above
        // kBegins. So lLastHeard is set anew for a section before it can serve as its end.
        const bool bSilent = Peak(p + lFrom, lTo - lFrom) < kEnds;
        for (long i = lTo - 1; i >= lFrom && !bSilent; --i)
            if (std::abs(p[i]) > kEnds) {
                lLastHeard = i;
                break;
            }
        if (bSilent || lTo == lFrames) {
            if (const long lEnd = bSilent ? lLastHeard : lFrames; lEnd - lStart > 1)
                m_vSections.push_back({ lStart, lEnd, 0.0f, 1, {} });
            lStart = -1;
        }
    }
}

// Only sections with a pitch stay
void CSpectraFinder::FindPeriods()
{
    const size_t uSections = m_vSections.size();
    for (size_t i = 0; i < uSections && !m_bCancelled; ++i) {
        Work(uSections == 1 ? "Determining pitch ..." : "Determining pitch per section ...",
             0.1f + 0.1f * float(i) / float(uSections));
        FindPeriod(m_vSections[i]);
    }
    // A period of 0 means that no pitch was found. After a cancellation this also removes sections
    // not yet looked at, but then Find() gives up anyway.
    std::erase_if(m_vSections, [](TSection const& s) { return s.m_fPeriod == 0.0f; });
}

// Whether the sound consists of iParts equal parts: moved by one part, it is nearly the same
static bool Repeats(float const* p, long n, int iParts)
{
    constexpr double kAlike = 0.01; // of the power
    // The shift is cyclic and may fall between samples. With 1000 samples in 3 parts it is 333.33,
    // so sample 1 is compared with a value a third of the way from sample 334 to 335. Silence does
    // not count as repeating, since 0 < 0 is false.
    const double dPart = double(n) / double(iParts);
    double dDifference = 0.0, dPower = 0.0;
    for (long i = 0; i < n; ++i) {
        const double dTo = double(i) + dPart, dFloor = std::floor(dTo);
        const long lTo = long(dFloor);
        const float fMoved = std::lerp(p[lTo % n], p[(lTo + 1) % n], float(dTo - dFloor)), f = p[i] - fMoved;
        dDifference += double(f * f);
        dPower += double(p[i] * p[i]);
    }
    return dDifference < kAlike * dPower;
}

void CSpectraFinder::FindPeriod(TSection& s) const
{
    const long n = s.m_lEnd - s.m_lStart;
    int iNote = 0;
    float fCents = 0.0f, fPeriod = 0.0f;
    float const* const p = m_vSound.data() + s.m_lStart;
    // Captures by reference, so it converts the result of the latest search. Note 69 with 50 cents
    // gives 440 * 2^(0.5 / 12) = 452.9 Hz.
    const auto hertz = [&] { return 440.0f * std::exp2((float(iNote) - 69.0f + 0.01f * fCents) / 12.0f); };
    if (!VXDSPFindNoteAndDetune(p, n, &iNote, &fCents, m_fFs, 440.0f)) {
        if (long(0.4f * m_fFs) <= n) // long enough to have a pitch, if it had one
            return;
        // A short note, or single cycles: the pitch shows when they are repeated
        const int iFit = int(m_fFs / float(n)); // repetitions in a second
        std::vector<float> vRepeated;
        for (int i = 0; i < iFit; ++i)
            vRepeated.insert(vRepeated.end(), p, p + n);
        const auto find = [&](float fRate) {
            return VXDSPFindNoteAndDetune(vRepeated.data(), long(vRepeated.size()), &iNote, &fCents, fRate, 440.0f);
        };
        if (!find(m_fFs)) {
            // The usual cycles of 2048 samples are below the lowest note: they are found at a higher sample rate
            if (long(0.25f * m_fFs) <= n || !find(4.0f * m_fFs))
                return;
            // The note is not exact there, but tells how many cycles the sound can have
            int iCycles = int(std::round(float(n) * hertz() / (4.0f * m_fFs)));
            // At four times the rate, a 2048-sample cycle at 44100 Hz reads as 86.1 Hz instead of
            // 21.5, and 2048 * 86.1 / 176400 gives 1 cycle. If the estimate is too high, say 3 for
            // a sound of two cycles, this counts down to a number that fits. The period is then an
            // exact fraction of the length.
            while (iCycles > 1 && !Repeats(p, n, iCycles))
                --iCycles;
            fPeriod = float(n) / float(std::max(iCycles, 1));
        }
        s.m_iRepeats = std::min(iFit, 6); // excerpts need five whole periods, and the pitch is not exact
    }
    if (fPeriod == 0.0f)
        fPeriod = m_fFs / hertz();
    s.m_fPeriod = fPeriod;
}

namespace {
class CFeed final : public CWavekitSRC_DataSource // repeats a sound several times
{
public:
    CFeed(float const* p, long n, int iTimes) : m_p(p), m_uLength(size_t(n)), m_uLeft(size_t(n) * size_t(iTimes)) {}
    unsigned long FillBuffer(std::vector<std::vector<float>>& vBuffers, unsigned long uFrames) override
    {
        // Once the repeats are used up, the converter gets fewer frames than it asked for, and
        // then 0. The sound itself is not copied and has to outlive the feed.
        const size_t n = std::min(size_t(uFrames), m_uLeft);
        for (size_t i = 0; i < n; ++i, m_uAt = m_uAt + 1 < m_uLength ? m_uAt + 1 : 0)
            vBuffers[0][i] = m_p[m_uAt];
        m_uLeft -= n;
        return n;
    }
    unsigned int ChannelCount() override { return 1; }

private:
    float const* m_p;
    size_t m_uLength, m_uLeft, m_uAt = 0;
};
}

void CSpectraFinder::Resample(TSection& s) const
{
    const long n = s.m_lEnd - s.m_lStart;
    // Stretches a period to 2^m_iOrder samples: 401 samples at order 9 need a ratio of 1.277. The
    // 48000 below is in both rates, so only this ratio counts.
    const double dRatio = double(1 << m_iOrder) / double(s.m_fPeriod);
    s.m_vSound.assign(size_t(dRatio * double(n) * double(s.m_iRepeats)), 0.0f);
    CFeed feed(m_vSound.data() + s.m_lStart, n, s.m_iRepeats);
    CWavekitSRC converter(48000.0, dRatio * 48000.0, &feed, kConverterComplexityBest, 64);
    for (size_t u = 0; u < s.m_vSound.size() && !m_bCancelled;) {
        const size_t uChunk = std::min<size_t>(s.m_vSound.size() - u, 8192);
        const size_t uDone = converter.RenderOutput(s.m_vSound.data() + u, uChunk);
        // Without this the loop would not end if the converter ran dry early. The rest of the
        // buffer then stays silent.
        if (uDone == 0)
            break;
        u += uDone;
    }
}

// Analyses four periods, so that each harmonic has a bin of its own, and sound between them shows
CSpectraFinder::TExcerpt CSpectraFinder::Analyze(TSection const& s, float fPosition)
{
    const long lLength = long(s.m_vSound.size()), n = long(kPeriods) << m_iOrder, lHalf = n / 2;
    TExcerpt excerpt;
    if (lLength <= n)
        return excerpt;
    const long lStart = std::clamp(long(float(lLength - n) * fPosition + float(lHalf)) - lHalf, 0L, lLength - n);
    float const* const p = s.m_vSound.data() + lStart;
    const float fPeak = Peak(p, n);
    if (fPeak < 1e-6f)
        return excerpt;

    std::vector<float> vRe(size_t(lHalf), 0.0f), vIm(vRe);
    // This is a Hamming window over whole periods. It spreads a harmonic to the bins right beside
    // it but not to those two away, so the bins halfway between harmonics stay empty for a purely
    // periodic sound.
    const auto window = [n](long i) { return 0.54f - 0.46f * std::cos(6.2831853f * float(i) / float(n)); };
    const float fScale = 1.0f / (0.54f * float(n) * fPeak);
    for (long i = 0; i < lHalf; ++i) {
        vRe[i] = fScale * p[2 * i] * window(2 * i);
        vIm[i] = fScale * p[2 * i + 1] * window(2 * i + 1);
    }
    const unsigned uOrder = unsigned(m_iOrder + 2);
    const DSPSplitComplex data = { vRe.data(), vIm.data() };
    m_FFT.FwdFFT_R_IP(&data, uOrder); // the transform doubles: a sine gives its amplitude
    // Bins from lHalf on do not exist. At order 9 there are 1024, so harmonic 255 at bin 1020 is
    // the last one with a level and the others get 0.
    const auto level = [&](long lBin) { return lBin < lHalf ? std::hypot(vRe[lBin], vIm[lBin]) : 0.0f; };

    float fHarmonic = 0.0f, fBetween = 0.0f;
    excerpt.m_vLevels.resize(kHarmonics);
    size_t uHeard = 0;
    for (long j = 0; j < kHarmonics; ++j) {
        const float f = level(kPeriods * (j + 1));
        excerpt.m_vLevels[j] = f;
        fHarmonic += f;
        if (f > 2e-5f)
            uHeard = size_t(j + 1);
        // The third harmonic is at bin 12, for example, and bin 14 lies between it and the fourth.
        // The threshold keeps a faint noise floor from adding up over hundreds of gaps. The gap
        // above the fundamental is left out.
        if (const float g = level(kPeriods * (j + 1) + 2); j > 0 && g > 0.001f)
            fBetween += g;
    }
    excerpt.m_vLevels.resize(uHeard);
    excerpt.m_bHeard = uHeard > 0;
    // This also rules out a division by zero, as fHarmonic has to be above 0 to pass.
    if (fHarmonic > std::abs(vRe[0])) // more than a DC offset
        excerpt.m_fInharmonicity = fBetween / fHarmonic;
    return excerpt;
}

// Adds spectra that differ from the last one, and after such a jump the one where the sound has settled
void CSpectraFinder::AddCandidates(TSection const& s, int iMost, CHarmonicSpectra& spectra)
{
    const int iPeriods = int(long(s.m_vSound.size()) >> m_iOrder), iCount = std::min(iPeriods / 5, iMost);
    if (iCount < 1)
        return;
    constexpr float kSettled = 0.03f;
    // Positions stay five periods away from both ends. With 100 periods and enough candidates
    // allowed, 20 positions run from 0.05 in steps of 0.045 up to 0.905. With 5 to 9 periods there
    // is just one, in the middle; fewer than 5 give none.
    const float fEdge = 5.0f / float(iPeriods), fStep = (1.0f - 2.0f * fEdge) / float(iCount);
    float fPosition = iPeriods < 10 ? 0.5f : iMost < 2 ? 0.25f : fEdge;
    std::vector<float> vAdded, vSeen;
    bool bJumped = false;
    for (int i = 0; i < iCount && !m_bCancelled; ++i, fPosition += fStep) {
        TExcerpt excerpt = Analyze(s, fPosition);
        if (!excerpt.m_bHeard || excerpt.m_fInharmonicity >= m_Limits.m_fInharmonicity) {
            // Whether the sound has settled is judged between neighbours, so an excerpt from
            // before a rejected one must not be used for it.
            vSeen.clear();
            continue;
        }
        const float fChange = CHarmonicSpectra::Change(vAdded, excerpt.m_vLevels);
        bool bSettled = false;
        // After a jump, an excerpt that is within 0.03 of its predecessor but further than that
        // from the last one added counts as settled. It is added even if its change is below the
        // limit, and the search ends until the next jump. An excerpt still close to the added one
        // leaves the search open.
        if (bJumped && fChange > kSettled) {
            bSettled = CHarmonicSpectra::Change(vSeen, excerpt.m_vLevels) < kSettled;
            bJumped = !bSettled;
        }
        vSeen = excerpt.m_vLevels;
        if (!bSettled && fChange <= m_Limits.m_fChange)
            continue;
        if (fChange > m_Limits.m_fChange)
            bJumped = !bSettled;
        vAdded = excerpt.m_vLevels;
        spectra.Add({ std::move(excerpt.m_vLevels), excerpt.m_fInharmonicity, fChange });
    }
}
}
