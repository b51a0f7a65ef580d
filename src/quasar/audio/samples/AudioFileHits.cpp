// Finds the frames at which something is struck in a sample, or begins as suddenly
#include "quasar/audio/samples/AudioFile.h"
#include <algorithm>
#include <cstdlib>
#include <utility>

namespace QuasarAudioLib2 {

namespace {
// Compares how loud pieces of the sample are. Each is getHitLength() long: 2.9 ms
class HitFinder
{
public:
    explicit HitFinder(const AudioFileTemplate<short>& file)
        : m_iPieces(int(file.numFrames()) / file.getHitLength()), m_vPieces(size_t(kBefore + m_iPieces + kBehind))
    {
        const int iLength = file.getHitLength();
        for (int c = 0; c < std::min(file.getNumChannels(), 2); ++c)
            for (int i = 0; i < m_iPieces; ++i)
                m_vPieces[size_t(kBefore + i)].Add(file.getSamples(c) + i * iLength, iLength);
        // The last pieces also come before the first one, so that a sound that goes on round a loop isn't a hit
        if (m_iPieces >= kBefore)
            std::copy_n(m_vPieces.begin() + m_iPieces, kBefore, m_vPieces.begin());
        m_Loudest = Loudest(0, m_iPieces);
    }
    int NumPieces() const { return m_iPieces; }

    // Most hits add treble. Under a cymbal, a kick may add only bass, or its click comes some ms later and is the hit
    bool Begins(int i) const { return Brightens(i) || (Thumps(i) && !BrightensSoon(i)); }

    // Drums don't get louder in the next 40 to 100 ms, even if they are limited. Consonants do: a vowel follows
    bool IsDrum(int i) const { return 10.0f * Loudest(i, i + 3).m_fPeak > 9.0f * Loudest(i + 14, i + 35).m_fPeak; }

    // Tones don't get much softer in that time
    bool IsTone(int i) const
    {
        const float fLeast = std::min(
            { Loudest(i + 14, i + 21).m_fPeak, Loudest(i + 21, i + 28).m_fPeak, Loudest(i + 28, i + 35).m_fPeak });
        return 10.0f * fLeast > 8.0f * Loudest(i + 3, i + 14).m_fPeak;
    }

private:
    static constexpr int kBefore = 12; // 35 ms, in which the lowest notes have a whole cycle
    static constexpr int kBehind = 35; // pieces of silence behind the sample, as far as IsDrum and IsTone look ahead

    bool Brightens(int i) const
    {
        const float fBefore = std::max(Loudest(i - kBefore, i).m_fTreble, m_Loudest.m_fTreble / 60.0f);
        return Piece(i).m_fTreble > 2.0f * fBefore;
    }

    bool BrightensSoon(int i) const
    {
        for (int k = 1; k <= 5; ++k)
            if (Brightens(i + k))
                return true;
        return false;
    }

    // Whether the next piece has peaks twice as high and is also louder on average: crackle has only the peaks
    bool Thumps(int i) const
    {
        const Levels before = Loudest(i - kBefore, i), &next = Piece(i + 1);
        return next.m_fPeak > 2.0f * before.m_fPeak && next.m_fLevel > 1.7f * before.m_fLevel &&
               next.m_fLevel > 0.2f * m_Loudest.m_fLevel && !Swells(i);
    }

    // Whether it has been getting louder for some time, as a flute does
    bool Swells(int i) const
    {
        constexpr int kHalf = kBefore / 2;
        return Loudest(i - kHalf, i).m_fLevel > 1.7f * Loudest(i - kBefore, i - kHalf).m_fLevel;
    }

    struct Levels
    {
        void Add(const short* p, int iFrames)
        {
            int iTreble = 0, iLevels = 0, iPeak = 0;
            for (int i = 0; i < iFrames; ++i) {
                const int iLevel = std::abs(int(p[i]));
                iTreble += std::abs(int(p[i + 1]) - int(p[i]));
                iLevels += iLevel;
                iPeak = std::max(iPeak, iLevel);
            }
            m_fTreble += float(iTreble);
            m_fLevel += float(iLevels);
            m_fPeak = std::max(m_fPeak, float(iPeak));
        }
        float m_fTreble = 0.0f, m_fLevel = 0.0f, m_fPeak = 0.0f;
    };

    const Levels& Piece(int i) const { return m_vPieces[size_t(kBefore + i)]; }
    Levels Loudest(int iFrom, int iTo) const // the highest value of each level
    {
        Levels most;
        for (int i = iFrom; i < iTo; ++i) {
            const Levels& piece = Piece(i);
            most.m_fTreble = std::max(most.m_fTreble, piece.m_fTreble);
            most.m_fLevel = std::max(most.m_fLevel, piece.m_fLevel);
            most.m_fPeak = std::max(most.m_fPeak, piece.m_fPeak);
        }
        return most;
    }

    int m_iPieces;
    std::vector<Levels> m_vPieces; // begins kBefore pieces before the sample
    Levels m_Loudest;
};
}

SampleHits FindHits(AudioFileTemplate<short> const& file)
{
    SampleHits hits;
    const HitFinder finder(file);
    bool bBegins = false;
    for (int i = 0; i < finder.NumPieces(); ++i) {
        const bool bBegan = std::exchange(bBegins, finder.Begins(i));
        if (!bBegins || bBegan) // one hit may begin in two pieces
            continue;
        const int iFrame = i * file.getHitLength();
        hits.m_vAll.push_back(iFrame);
        if (finder.IsDrum(i))
            hits.m_vDrums.push_back(iFrame);
        if (finder.IsTone(i))
            hits.m_vTones.push_back(iFrame);
    }
    return hits;
}
}
