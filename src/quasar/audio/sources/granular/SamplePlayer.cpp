/*
 * Adds one block of a sample to the outputs. Bounds turns the settings' seconds into frames, then
 * process() cuts the block into runs that end where playback turns, goes round or stops.
 * SampleReader fills a buffer for each run, and the same path moves m_dPlace on. At the end the
 * whole buffer is scaled and added. Place, direction and m_bWrapped last from block to block, so a
 * new note needs reset() first.
 */
#include "quasar/audio/samples/AudioFile.h"
#include "dsp/Units.h"
#include "quasar/audio/sources/granular/GranularVoice.h"
#include "quasar/audio/sources/granular/SampleReader.h"
#include "quasar/audio/voice/BlockGains.h"
#include <cmath>

namespace QuasarAudioLib2 {

// The part of a sample that is played, and its loop, in frames
struct SamplePlayer::Bounds
{
    Bounds(const Settings& s, const AudioFile& file)
    {
        const double dRate = file.samplerate();
        // Rounds to the nearest frame. Negative times become 0, and the upper limit keeps huge
        // ones within an int.
        const auto frame = [&](double dSeconds) { return int(std::clamp(dSeconds * dRate + 0.5, 0.0, 2e9)); };
        m_iStart = frame(double(s.m_fStart));
        m_iEnd = std::min(frame(double(s.m_fEnd)), int(file.numFrames()));
        if (s.m_eLoop == kLoopNone || m_iStart >= m_iEnd)
            return;
        const int a = frame(s.m_dLoopStart), b = frame(s.m_dLoopEnd);
        m_bTurnsOnce = a > b && s.m_eLoop != kLoopForwardBack;
        m_iLoopStart = std::min(std::max(std::min(a, b), m_iStart), m_iEnd - 1);
        m_iLoopEnd = std::max(std::max(a, b), m_iStart);
        if (s.m_eLoop != kLoopStartLength) // in that mode, a loop that goes on behind the end is none
            m_iLoopEnd = std::min(m_iLoopEnd, m_iEnd);
        if (s.m_eLoop == kLoopAll) {
            m_iLoopStart = m_iStart;
            m_iLoopEnd = m_iEnd;
        }
        m_bLoops = m_iLoopEnd >= m_iLoopStart && m_iLoopEnd <= m_iEnd;
        if (m_bLoops && s.m_fXFade > 0.0f && s.m_eLoop != kLoopForwardBack)
            m_iXFade = std::min(frame(double(s.m_fXFade)), Length());
    }
    int Length() const { return m_iLoopEnd - m_iLoopStart; }
    void EndAtLoop(bool bForwards) // a loop without length is silent, but the sound before it is played
    {
        m_bLoops = false;
        if (bForwards)
            m_iEnd = m_iLoopStart;
        else
            m_iStart = m_iLoopEnd;
    }
    int XFade(bool bForwards) const // no longer than the sound before the loop, or behind it when played backwards
    {
        // The fade reads one loop length away, outside the loop. With a start at 900 and a loop
        // from 1000 to 5000, frame 4900 blends with 900, so a fade of 300 is cut to 100.
        return std::min(m_iXFade, bForwards ? m_iLoopStart - m_iStart : m_iEnd - m_iLoopEnd);
    }
    double Turn(bool bForwards) const // where playback goes on elsewhere or ends
    {
        return bForwards ? (m_bLoops ? m_iLoopEnd : m_iEnd) : (m_bLoops ? m_iLoopStart : m_iStart);
    }
    double TurnBack(double dPlace, bool bForwards) const
    {
        // Mirrors what went too far: in a loop from 100 to 200, 203 becomes 197, and backwards 98
        // becomes 102. The end is exclusive, so at least 1e-6 is taken off there.
        const double dBack = std::fmod(bForwards ? dPlace - m_iLoopEnd : m_iLoopStart - dPlace, double(Length()));
        return bForwards ? m_iLoopEnd - std::max(dBack, 1e-6) : m_iLoopStart + dBack;
    }
    double GoRound(double dPlace) const
    {
        // fmod keeps the sign, so a place before the loop needs one more length: 98 in a loop from
        // 100 to 200 gives -2, then 198.
        const double dInside = std::fmod(dPlace - m_iLoopStart, double(Length()));
        return m_iLoopStart + (dInside < 0.0 ? dInside + Length() : dInside);
    }

    int m_iStart, m_iEnd;
    bool m_bLoops = false, m_bTurnsOnce = false;
    int m_iLoopStart = 0, m_iLoopEnd = 0;

private:
    int m_iXFade = 0;
};

// Frames of output until a place is reached, at most iFrames
static int FramesUntil(const SamplePath& path, bool bForwards, double dPlace, int iFrames)
{
    // The end is exclusive and the start inclusive, hence the unequal comparisons. Testing the
    // last frame first saves the search, which relies on a path that moves one way.
    const auto isBefore = [&](int i) { return bForwards ? path.At(i) < dPlace : path.At(i) >= dPlace; };
    if (isBefore(iFrames))
        return iFrames;
    int n = 0;
    while (n < iFrames && isBefore(n))
        ++n;
    return n;
}

void SamplePlayer::process(float fSampleRate, const Settings& settings, float* pLeft, float* pRight)
{
    const AudioFile& file = *settings.m_pFile;
    Bounds bounds(settings, file);
    if (bounds.m_iStart >= bounds.m_iEnd)
        return;
    if (m_dPlace == -1.0) {
        m_dPlace = std::clamp(double(settings.m_fPosition) * file.samplerate(), double(bounds.m_iStart),
                              double(bounds.m_iEnd - 1));
        m_bForwards = !settings.m_bReverse;
        m_bWrapped = false;
    }
    const bool bAlternates = settings.m_eLoop == kLoopForwardBack;
    // Only loops that turn keep a direction of their own. Otherwise a change of the setting takes
    // effect at the next block.
    if (!bAlternates && !bounds.m_bTurnsOnce)
        m_bForwards = !settings.m_bReverse;
    // Must come before the first turn: fmod by a length of 0 would make the place NaN.
    if (bounds.m_bLoops && bounds.Length() < 2)
        bounds.EndAtLoop(m_bForwards);
    const bool bEnded = m_dPlace < bounds.m_iStart || m_dPlace >= bounds.m_iEnd;
    if (bEnded && !bounds.m_bLoops)
        return;
    if (bEnded) // a loop takes it back: it may have come since, with another source on a morph pad
        m_dPlace = bounds.Turn(m_bForwards);
    else
        m_dPlace = m_bForwards ? std::min(m_dPlace, bounds.Turn(true)) : std::max(m_dPlace, bounds.Turn(false));

    // A 44.1 kHz sample with a root of 440 Hz, played at 880 Hz into 48 kHz output, moves 1.8375
    // frames per output frame.
    const double dStepPerHz = file.samplerate() / HzOfNote(double(settings.m_iRootKey)) / double(fSampleRate);
    const auto fStepStart = float(dStepPerHz * double(settings.m_pHz[0])),
               fStepEnd = float(dStepPerHz * double(settings.m_pHz[kQuasarBlockPoints - 1]));
    const float fBend = (fStepEnd - fStepStart) / float(kQuasarBlock);
    const bool bStereo = file.getNumChannels() > 1, bMixed = bStereo && !pRight;
    float aSound[2][kQuasarBlock + 8] = {}; // readers fill whole lanes

    int iDone = 0;
    while (iDone < kQuasarBlock) {
        const float fSign = m_bForwards ? 1.0f : -1.0f;
        const SamplePath path = { m_dPlace, fSign * (fStepStart + fBend * float(iDone)), fSign * fBend };
        const double dTurn = bounds.Turn(m_bForwards);
        const int iFrames = FramesUntil(path, m_bForwards, dTurn, kQuasarBlock - iDone);

        // Behind the loop's last frame comes its first one, unless a cross-fade has joined them
        const int iXFade = bounds.XFade(m_bForwards);
        // Played backwards, the frames behind the loop's end are those just heard, until it has
        // gone round once. Only then does the loop's start belong there.
        const bool bJoin = bounds.m_bLoops && !bAlternates && iXFade == 0 && (m_bForwards || m_bWrapped);
        const SampleSeam seam = bJoin ? SampleSeam{ bounds.m_iLoopStart, bounds.m_iLoopEnd } : SampleSeam{};
        for (int c = 0; c <= int(bStereo); ++c) {
            const SampleReader reader(file.getSamples(c), int(file.numFrames()) - 1, path, seam);
            float* const pTo = aSound[c] + iDone;
            // The last lane may write past the run. The next run overwrites that, or the end of
            // the sound clears it.
            for (int i = 0; i < iFrames; i += 8) {
                const SampleReader::Places places = reader.PlacesAt(i);
                TFloat8 v = reader.Read(places);
                if (iXFade > 0) {
                    // In a loop from 1000 to 5000 with a fade of 400, frame 4900 gets a share of
                    // 300 / 400 from frame 900. At the end the share is 1, so the jump to 1000
                    // goes on with the sound that is already heard.
                    const int iOther = m_bForwards ? -bounds.Length() : bounds.Length();
                    const TFloat8 vPlace = __builtin_convertvector(places.m_vFrames, TFloat8) + places.m_vBetween;
                    const TFloat8 vWay = m_bForwards ? vPlace - float(bounds.m_iLoopEnd - iXFade)
                                                     : float(bounds.m_iLoopStart + iXFade) - vPlace;
                    const TFloat8 vShare = vWay * (1.0f / float(iXFade));
                    const TFloat8 vOther = reader.Read({ places.m_vFrames + iOther, places.m_vBetween });
                    v = vShare > 0.0f ? v + (vShare < 1.0f ? vShare : Splat8(1.0f)) * (vOther - v) : v;
                }
                Store8(pTo + i, v);
            }
        }
        iDone += iFrames;
        m_dPlace = path.At(iFrames);
        // A turn that falls on the block's last frame is still handled here, so that the next
        // block starts with a valid place and direction.
        if (iDone == kQuasarBlock && (m_bForwards ? m_dPlace < dTurn : m_dPlace >= dTurn))
            break;

        if (!bounds.m_bLoops) { // the sound ends here
            for (auto& aChannel : aSound)
                std::fill(aChannel + iDone, std::end(aChannel), 0.0f);
            // Both values count as ended in later blocks. Backwards it can't be -1, which would
            // begin the note again.
            m_dPlace = m_bForwards ? bounds.m_iEnd : -2.0;
            break;
        }
        if (bAlternates) {
            m_dPlace = bounds.TurnBack(m_dPlace, m_bForwards);
            m_bForwards = !m_bForwards;
        } else if (bounds.m_bTurnsOnce && m_bForwards != settings.m_bReverse) {
            // The direction is still the one in which the note began, so this is the single turn.
            // Afterwards the condition fails, and the loop goes round in the new direction.
            m_dPlace = std::clamp(m_dPlace, double(bounds.m_iLoopStart), bounds.m_iLoopEnd - 1e-6);
            m_bForwards = !m_bForwards;
            m_bWrapped = false;
        } else {
            m_dPlace = bounds.GoRound(m_dPlace);
            m_bWrapped = true;
        }
    }

    // Samples are 16-bit. Both channels of a stereo sample go into a mono output at half the level
    // each.
    const float fLevel = file.getGain() * (bMixed ? 0.25f : 0.5f) / 32768.0f;
    float aGains[kQuasarBlockPoints];
    // A loop that takes an ended sound back fades in over the block: 0, 0.25, 0.5, 0.75, 1.
    for (int k = 0; k < kQuasarBlockPoints; ++k)
        aGains[k] = settings.GainAt(k) * fLevel * (bEnded ? 0.25f * float(k) : 1.0f);
    MulAddPoints(aSound[0], aGains, pLeft);
    if (pRight || bMixed)
        MulAddPoints(aSound[bStereo], aGains, bMixed ? pLeft : pRight);
    const double dFirst = double(settings.m_fStart) * file.samplerate();
    const double dSpan = double(settings.m_fEnd) * file.samplerate() - dFirst;
    m_fProgress = dSpan > 0.0 ? float(std::clamp((m_dPlace - dFirst) / dSpan, 0.0, 1.0)) : 0.0f;
}
}
