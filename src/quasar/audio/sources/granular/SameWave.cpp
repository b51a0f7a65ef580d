#include "quasar/audio/sources/granular/SameWave.h"
#include "platform/Lanes.h"
#include "quasar/audio/samples/AudioFile.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

// Compares some 23 ms, at 11 kHz, with places up to a cycle of 30 Hz to each side: chords may take as long to repeat.
// First in leaps, then at every step around the best ones
static constexpr int kAlike = 256, kLeap = 4, kLeaps = 184, kThere = kAlike + kLeaps * kLeap;

template <int kStep> static void AddSums(const short* p, int iStep, float fGain, float* pTo, int n)
{
    const int iFrames = kStep > 0 ? kStep : iStep;
    for (int k = 0; k < n; ++k) {
        int iSum = 0;
        for (int i = 0; i < iFrames; ++i)
            iSum += p[k * iFrames + i];
        pTo[k] += fGain * float(iSum);
    }
}

// Each value is the sum of iStep frames. Behind the loop's end comes its start
static void Read(const WavePlaces& places, int iStep, int iFrom, float* pTo, int n)
{
    const AudioFile& file = places.m_File;
    const SampleSeam& loop = places.m_Loop;
    const int iEnd = loop.m_iEnd > 0 ? loop.m_iEnd : int(file.numFrames());
    const int iRoom = file.getNumSamples() + file.getNumTailSamples();
    std::fill_n(pTo, n, 0.0f);
    while (n > 0) {
        if (iFrom >= iEnd) {
            if (loop.m_iEnd == 0)
                return;
            iFrom = loop.m_iStart + (iFrom - loop.m_iStart) % (iEnd - loop.m_iStart);
        }
        const int iRun = std::clamp((iEnd - iFrom) / iStep, 1, n); // the last sum may pass the end
        if (iFrom + iRun * iStep > iRoom)
            return;
        // Unequal gains, since one side may be the other inverted
        for (int c = 0; c < std::min(file.getNumChannels(), 2); ++c)
            (iStep == 4 ? AddSums<4> : AddSums<0>)(file.getSamples(c) + iFrom, iStep, c ? 0.75f : 1.0f, pTo, iRun);
        iFrom += iRun * iStep;
        pTo += iRun;
        n -= iRun;
    }
}

static float Energy(const float* p, int n)
{
    TFloat8 v = Splat8(0.0f);
    for (int i = 0; i < n; i += 8)
        v += Load8(p + i) * Load8(p + i);
    return ((v[0] + v[1]) + (v[2] + v[3])) + ((v[4] + v[5]) + (v[6] + v[7]));
}

// Compares the heard sound with the sound at one place after the other: the square of their correlation, with its sign
template <int kLength, int kPlaces>
static void Compare(const float* pHeard, const float* pThere, float* pAlike, int iFrom = 0, int iTo = kPlaces)
{
    const float fHeard = Energy(pHeard, kLength) + 1.0f;
    float fThere = Energy(pThere, kLength) + 1.0f, aEnergies[kPlaces];
    for (int k = 0; k < kPlaces; ++k) {
        aEnergies[k] = std::max(fThere, 1.0f);
        fThere += pThere[k + kLength] * pThere[k + kLength] - pThere[k] * pThere[k];
    }
    for (int k = iFrom & ~7; k < iTo; k += 8) {
        TFloat8 a = Splat8(0.0f), b = a, c = a, d = a;
        for (int i = 0; i < kLength; i += 4) {
            a += pHeard[i] * Load8(pThere + k + i);
            b += pHeard[i + 1] * Load8(pThere + k + i + 1);
            c += pHeard[i + 2] * Load8(pThere + k + i + 2);
            d += pHeard[i + 3] * Load8(pThere + k + i + 3);
        }
        const TFloat8 v = (a + b) + (c + d);
        Store8(pAlike + k, v * (v < 0.0f ? -v : v) / (fHeard * Load8(aEnergies + k)));
    }
}

double FramesToHit(const AudioFile& file, const SampleSeam& loop, double dPlace)
{
    if (loop.m_iEnd > 0 && dPlace >= loop.m_iEnd) // taps may begin behind the loop, and are heard in it
        dPlace = loop.m_iStart + std::fmod(dPlace - loop.m_iStart, loop.m_iEnd - loop.m_iStart);
    const std::vector<int>& vHits = file.getHits();
    const auto next = [&](int iFrom) {
        for (const int iRound : { 0, file.getNumSamples() }) { // a tap's loop may go on at the recording's start
            const auto it = std::lower_bound(vHits.begin(), vHits.end(), iFrom - iRound);
            if (it != vHits.end())
                return (loop.m_iEnd > 0 ? *it + iRound < loop.m_iEnd : iRound == 0) ? double(*it + iRound) : HUGE_VAL;
        }
        return HUGE_VAL;
    };
    const double dNext = next(int(std::floor(dPlace)) + 1);
    const bool bBehindEnd = dNext == HUGE_VAL && loop.m_iEnd > 0;
    return (bBehindEnd ? loop.m_iEnd - loop.m_iStart + next(loop.m_iStart) : dNext) - dPlace;
}

double LastHit(const std::vector<int>& vHits, double dPlace)
{
    const auto it = std::upper_bound(vHits.begin(), vHits.end(), int(std::floor(dPlace)));
    return it != vHits.begin() ? double(it[-1]) : -HUGE_VAL;
}

std::optional<double> FindSameWave(const WavePlaces& places)
{
    const double dLast = places.m_dLast;
    const std::vector<int>& vHits = places.m_File.getHits();
    const double dLead = places.m_File.getHitLength(); // a hit that has been struck may still lie this far ahead
    const double dFirst =
        std::max({ LastHit(vHits, places.m_dPlace) + dLead, LastHit(vHits, places.m_dPlace + dLead) - dLead, 0.0 });
    if (dLast < dFirst)
        return {};
    const int iStep = std::max(int(places.m_File.samplerate() / 11000.0), 1), iLeap = iStep * kLeap;
    // iBack: from the start of the compared sound to the middle
    const int iAhead = int(places.m_dAhead), iBack = std::min(iStep * kAlike / 2, iAhead);
    const int iHeard = int(places.m_dHeard), iFirst = std::max(int(places.m_dPlace) - iLeap * kLeaps / 2, 0);
    float aHeard[kAlike], aThere[kThere], aFewHeard[kAlike / kLeap], aFewThere[kThere / kLeap], aAlike[kLeaps];
    Read(places, iStep, std::max(iHeard - iBack, 0), aHeard, kAlike);
    Read(places, iStep, iFirst + iAhead - iBack, aThere, kThere);
    const auto thin = [](const float* p, float* pTo, int n) {
        for (int k = 0; k < n; ++k)
            pTo[k] = (p[kLeap * k] + p[kLeap * k + 1]) + (p[kLeap * k + 2] + p[kLeap * k + 3]);
    };
    thin(aHeard, aFewHeard, kAlike / kLeap);
    thin(aThere, aFewThere, kThere / kLeap);
    // Between near hits only a few places are allowed
    const int iFrom = std::max(int((dFirst - iFirst) / iLeap), 1),
              iTo = int(std::min((dLast - iFirst) / iLeap + 1.0, kLeaps - 1.0));
    Compare<kAlike / kLeap, kLeaps>(aFewHeard, aFewThere, aAlike, iFrom - 1, iTo + 1);

    struct Tip
    {
        double m_dStart = 0.0;
        float m_fAlike = 0.0f;
        int m_iLeap = 0; // 0: none
    } aTips[3];
    // A small loss with the distance, so that grains don't move away without need
    const auto nearness = [&](double dStart) {
        return -0.03f * float(std::abs(dStart - places.m_dPlace)) / float(iLeap * kLeaps / 2);
    };
    for (int k = iFrom; k < iTo; ++k) {
        if (aAlike[k] <= aAlike[k - 1] || aAlike[k] < aAlike[k + 1] || iFirst + iLeap * k < dFirst ||
            iFirst + iLeap * k > dLast)
            continue;
        Tip tip = { 0.0, aAlike[k] + 2.0f * nearness(iFirst + iLeap * k), k };
        for (Tip& other : aTips)
            if (tip.m_fAlike > other.m_fAlike)
                std::swap(tip, other);
    }
    // A place near the heard one is always similar. Only a similar one elsewhere proves that there is a wave
    float fElsewhere = 0.0f;
    for (Tip& tip : aTips) {
        if (tip.m_iLeap == 0)
            continue;
        constexpr int kFine = 2 * kLeap;
        float a[kFine];
        const int iFrom = (tip.m_iLeap - 1) * kLeap;
        Compare<kAlike, kFine>(aHeard, aThere + iFrom, a);
        const int i = int(std::max_element(a, a + kFine) - a);
        double dStep = iFrom + i; // then refined between steps
        if (i > 0 && i + 1 < kFine)
            dStep += 0.5 * double((a[i + 1] - a[i - 1]) / (2.0f * a[i] - a[i - 1] - a[i + 1] + 1e-9f));
        tip.m_dStart = iFirst + iStep * dStep + (places.m_dHeard - iHeard) - (places.m_dAhead - iAhead);
        tip.m_fAlike = std::sqrt(std::max(a[i], 0.0f));
        if (std::abs(tip.m_dStart + places.m_dAhead - places.m_dHeard) > iLeap * kLeap)
            fElsewhere = std::max(fElsewhere, tip.m_fAlike);
    }
    constexpr float kWave = 0.55f; // noise of low pitch comes near it
    std::optional<double> best;
    float fBest = 0.0f;
    for (const Tip& tip : aTips) {
        const float fAlike = std::min(tip.m_fAlike, fElsewhere);
        if (tip.m_iLeap == 0 || fAlike < kWave || fAlike + nearness(tip.m_dStart) <= fBest)
            continue;
        fBest = fAlike + nearness(tip.m_dStart);
        best = tip.m_dStart;
    }
    return best;
}
}
