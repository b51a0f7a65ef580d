/*
 * Reads the note of a recording by playing it to a CTuner block by block. VXDSPFindNoteAndDetune()
 * gathers a reading and a power for each block, drops the soft ones and averages the last steady
 * readings before the first pause. VXDSPServiceAnalyzeConstantPitchForAudioBuffer() takes the
 * median of all notes shown and can be stopped by a flag. Its note numbers are 24 lower for the
 * same tuner reading.
 */
#include "analysis/pitch/FindNote.h"
#include "analysis/pitch/PitchTrackTools.h"
#include "analysis/pitch/Tuner.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// Lets a tuner hear a part of the sound; true when it shows a note
static bool Listen(CTuner& tuner, float const* pSound, long lFrom, long lFrames)
{
    // Limits lFrames to 4096; the blocks of both callers fit.
    float aOut[4096];                                              // the sound passes through, to nowhere
    float *pIn = const_cast<float*>(pSound + lFrom), *pOut = aOut; // it only reads
    TProcessInfo info(lFrom, lFrames, &pIn, &pOut);
    tuner.Process(&info);
    return tuner.IsValid();
}

bool VXDSPFindNoteAndDetune(float const* pSound, long lFrames, int* piNote, float* pfCents, float fFs, float fReference)
{
    static constexpr long kBlock = 4096;
    static constexpr float kSoft = 2.5e-4f;       // -36 dB, as a power
    const long lHeard = 2 + long(fFs / 64000.0f); // blocks until the tuner shows what it hears
    CTuner tuner(fFs, 1, kBlock);
    tuner.Coefficients(fReference);
    tuner.Reset();
    struct TReading
    {
        float m_fPower;
        bool m_bShown;
        double m_dNote;
    };
    std::vector<TReading> vReadings;
    std::vector<float> vPowers;
    float fLoudest = 0.0f;
    for (long l = 0; l < lFrames; l += kBlock) {
        const long lBlock = std::min(kBlock, lFrames - l);
        const bool bShown = Listen(tuner, pSound, l, lBlock);
        vPowers.push_back(Vec::MeanSquare(pSound + l, Vec::TLen(lBlock)));
        // A reading stems from sound that came some blocks earlier, so it gets the highest power
        // of the last lHeard blocks: 2 at 48 kHz, 3 at 96 kHz.
        const float fPower = *std::max_element(vPowers.end() - std::min(lHeard, long(vPowers.size())), vPowers.end());
        const double dNote = double(tuner.Octave()) * 12.0 + double(tuner.Note()) + 0.01 * double(tuner.Cent());
        // Octave 3, note 9 and 20 cents become 36 + 9 + 0.2 + 24 = 69.2.
        vReadings.push_back({ fPower, bShown, dNote + 24.0 });
        if (bShown)
            fLoudest = std::max(fLoudest, fPower);
    }
    // This takes a second pass because fLoudest is known only now. Pauses before the first
    // accepted reading don't matter, and soft readings are passed over without ending the note.
    std::vector<double> vShown;
    for (TReading const& reading : vReadings)
        if (!reading.m_bShown && !vShown.empty())
            break;
        else if (reading.m_bShown && reading.m_fPower >= kSoft * fLoudest) // the hum of a room has a pitch, too
            vShown.push_back(reading.m_dNote);
    if (vShown.empty())
        return false;

    // The mean of the last note: from the end back, as long as readings are within half a semitone
    const double dLast = vShown.back();
    const auto other =
        std::find_if(vShown.rbegin(), vShown.rend(), [=](double d) { return d < dLast - 0.5 || d >= dLast + 0.5; });
    double dSum = 0.0;
    for (auto shown = vShown.rbegin(); shown != other; ++shown)
        dSum += *shown;
    // The last reading fits its own range, so the divisor is at least 1. Readings of 59.8 and 60
    // give 59.9: note 60 at -10 cents.
    const double dMean = dSum / double(other - vShown.rbegin());
    *piNote = int(std::lround(dMean));
    *pfCents = float(100.0 * (dMean - double(*piNote)));
    return true;
}

bool VXDSPFindNote(float const* pSound, long lFrames, int* piNote, int* piCents, float fFs, float fReference)
{
    // Stays 0 if there is no note; *piNote is left as it was then.
    float fCents = 0.0f;
    const bool bFound = VXDSPFindNoteAndDetune(pSound, lFrames, piNote, &fCents, fFs, fReference);
    *piCents = int(fCents);
    return bFound;
}

int VXDSPServiceAnalyzeConstantPitchForAudioBuffer(bool* pbCancelled, float const* pSound, long long llFrames,
                                                   int* piNote, bool* pbConstant, int iLowest, int iHighest, float fFs)
{
    static constexpr long kBlock = 1024;
    *piNote = 60;
    *pbConstant = false;
    const auto IsCancelled = [=] { return __atomic_load_n(pbCancelled, __ATOMIC_RELAXED); };
    CTuner tuner(fFs, 1, kBlock);
    std::vector<float> vNotes;
    long lBlocks = 0;
    for (; (lBlocks + 1) * kBlock < llFrames && !IsCancelled(); ++lBlocks)
        if (Listen(tuner, pSound, lBlocks * kBlock, kBlock))
            vNotes.push_back(12.0f * tuner.Octave() + tuner.Note());
    // Cancelling also discards the notes found so far. Where there are notes, lBlocks is at least
    // 1, which the division below needs.
    if (vNotes.empty() || IsCancelled())
        return 0;
    *pbConstant = double(vNotes.size()) / double(lBlocks) > 0.8;
    int iNote = int(std::floor(MedianOf(vNotes, 0, vNotes.size())));
    // A range of less than an octave may not contain the note at all: for 60 to 65, 57 goes up to
    // 69 and back to 57, and the maximum at the end makes it 60.
    while (iNote < iLowest)
        iNote += 12;
    while (iNote > iHighest)
        iNote -= 12;
    *piNote = std::max(iNote, iLowest);
    return 1;
}
}
