/*
 * Loads a region of a file as float channels at the wanted rate and finds its onsets, tempo, pitch
 * curve, root key, spectral and additive data, and the markers that align it with another sound.
 * Onsets and tempo are worked out on first use and then kept, as the pitch analysis asks for them
 * again on every attempt. Analyses that may take long follow the job's stop flag, and their
 * results count only if they return true.
 */
#include "quasar/audio/samples/AudioAnalyser.h"
#include "analysis/notes/NoteManipulator.h"
#include "analysis/pitch/FrameTransform.h"
#include "analysis/pitch/PitchCorrection.h"
#include "analysis/pitch/PitchServices.h"
#include "analysis/transients/BPMCounterService.h"
#include "analysis/transients/TimeAlign.h"
#include "analysis/transients/TransientService.h"
#include "dsp/blocks/SimpleBufferFiller.h"
#include "quasar/audio/samples/SpectralSoundAnalyser.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

static constexpr int kPitchStep = 441; // samples

static std::vector<float> Resampled(AudioFile const& file, int iChannel, int iStart, int iFrames, float fRate)
{
    std::vector<float> v(size_t(iFrames), 0.0f);
    file.getSamplesFloat(v.data(), iChannel, iStart, iFrames);
    const auto dFileRate = double(file.getSampleRate());
    if (double(fRate) == dFileRate || v.empty())
        return v;
    // The length is rounded to the nearest frame: 44100 frames at 44.1 kHz become 48000 at 48 kHz.
    // An empty region has already returned above, so the converter gets at least one input frame.
    std::vector<float> vOut(size_t(double(iFrames) * double(fRate) / dFileRate + 0.5));
    ConvertRate(v.data(), long(v.size()), dFileRate, vOut.data(), long(vOut.size()), double(fRate),
                kConverterComplexityNormal);
    return vOut;
}

static float Peak(std::vector<float> const& v)
{
    float fPeak = 0.0f;
    for (float f : v)
        fPeak = std::max(fPeak, std::abs(f));
    return fPeak;
}

AudioAnalyser::AudioAnalyser(AudioFile const& file, std::pair<long, long> const& region, float fRate, bool bStereo,
                             QuasarJob const& job)
    : m_fRate(fRate > 0.0f ? fRate : file.getSampleRate()), m_Job(job)
{
    // A region may come from a longer file
    const long lFrames = long(file.numFrames()), lStart = std::clamp(region.first, 0l, lFrames),
               lEnd = std::clamp(region.second, lStart, lFrames);
    // Start and end are clamped in this order, so a region beyond the file or with its ends
    // swapped becomes empty instead of getting a negative length.
    m_vLeft = Resampled(file, 0, int(lStart), int(lEnd - lStart), m_fRate);
    if (file.getNumChannels() > 1) {
        m_vRight = Resampled(file, 1, int(lStart), int(lEnd - lStart), m_fRate);
        // The right channel counts as the one with the sound only if its peak is more than 100
        // times, or 40 dB, higher.
        m_bOnRight = Peak(m_vRight) > 100.0f * Peak(m_vLeft);
        if (!bStereo) {
            // For mono only one channel survives. If the sound is on the right it moves to m_vLeft
            // and the flag is reset, since the data is no longer on the right.
            if (std::exchange(m_bOnRight, false))
                m_vLeft.swap(m_vRight);
            m_vRight.clear();
        }
    }
    m_pTransients = std::make_shared<VXDSPTransientService>(m_fRate, 16, 2.0f, 5000.0f, true, false);
    initKeyMarkers(file, region);
}

AudioAnalyser::~AudioAnalyser() = default;

void AudioAnalyser::initKeyMarkers(AudioFile const& file, std::pair<long, long> const& region)
{
    // Markers are in seconds of the file, so they don't depend on m_fRate. The loop is cut to the
    // region: a loop from 1 to 9 s in a region from 2 to 5 s becomes 2 to 5 s. Its start can't
    // come after its end.
    const auto dRate = double(file.getSampleRate());
    const double dStart = double(region.first) / dRate, dEnd = double(region.second) / dRate;
    double dLoopStart = double(file.getLoopStartSample()) / dRate, dLoopEnd = double(file.getLoopEndSample()) / dRate;
    dLoopStart = std::min(std::max(dLoopStart, dStart), std::min(dLoopEnd, dEnd));
    dLoopEnd = std::max(std::min(dLoopEnd, dEnd), dLoopStart);
    m_Markers = { dStart, dLoopStart, dLoopEnd, dEnd };
}

// Runs the detector only once; later calls get the same list, by reference. The sound goes in by
// blocks, so 10000 samples arrive as 4096, 4096 and 1808. FinalProcess has to follow the last
// block, and the list is sorted after that.
CTransients& AudioAnalyser::getOnsets()
{
    CTransients& list = *m_pTransients->GetListPointer();
    if (!std::exchange(m_bOnsets, true)) {
        constexpr size_t kBlock = 4096;
        std::vector<float> const& v = side();
        for (size_t i = 0; i < v.size(); i += kBlock)
            m_pTransients->Process(v.data() + i, (long long)(std::min(kBlock, v.size() - i)), nullptr);
        m_pTransients->FinalProcess();
        list.SortByPos();
    }
    return list;
}

// Entries with the same index in both lists belong to the same onset. A start lies before its
// position by the slice offset but not before the sound: position 300 with offset 441 starts at 0.
int AudioAnalyser::getOnsetsLists(std::vector<float>& vPositions, std::vector<int64_t>& vStarts)
{
    vPositions.clear();
    vStarts.clear();
    for (CTransient const& onset : getOnsets()) {
        vPositions.push_back(float(onset.m_llPosition));
        vStarts.push_back(std::max<int64_t>(onset.m_llPosition - onset.m_iSliceOffset, 0));
    }
    return int(vPositions.size());
}

float AudioAnalyser::getTempo(float& fBeats)
{
    // A negative tempo means that it was not yet counted. A failed count is stored as 0, so it
    // isn't repeated either.
    if (m_fTempo < 0.0f) {
        float fConfidence = 0.0f;
        const VXDSPBPMCounterService counter(long(m_vLeft.size()), m_fRate, m_vLeft.data(),
                                             m_vRight.empty() ? nullptr : m_vRight.data(), 1024);
        m_fTempo = counter.GetMostConfidentBPM(fConfidence);
        m_fBeats = 4.0f * fConfidence;
        // Written as a negation so that a tempo that is not a number is rejected, too.
        if (!(m_fTempo >= 5.0f && m_fTempo <= 990.0f && fConfidence >= 0.01f))
            m_fTempo = m_fBeats = 0.0f;
    }
    fBeats = m_fBeats;
    return m_fTempo;
}

struct AudioAnalyser::Pitches
{
    std::unique_ptr<CPliantManipulatorConcrete> m_pNotes; // owns the events in the lists below
    CPliantPitchEvents m_Notes, m_Clarities, m_Levels;    // of frames
    bool m_bFound = false;
    int m_iRootKey = 60;
    float m_fCents = 0.0f;
};

// Finds the pitches in the sound as if it were played so many octaves lower. m_pNotes is null if nothing could be
// analysed
AudioAnalyser::Pitches AudioAnalyser::findPitches(int iOctaves)
{
    Pitches found;
    CPliantPitchEvents events;
    // Rate and reference pitch are lowered together, so the note numbers remain those of the real
    // sound. With one octave, 3520 Hz is analysed as 1760 Hz against a reference of 220 Hz, which
    // is still note 105.
    if (!AnalyzePitchOfBuffer(m_Job.stopFlag(), side().data(), (long long)(side().size()), &events, false, nullptr,
                              nullptr, std::ldexp(m_fRate, -iOctaves), std::ldexp(440.0f, -iOctaves)))
        return found;
    // The manipulator has to be built before the events are deleted. The lists that are returned
    // come from it, not from the deleted events.
    found.m_pNotes = std::make_unique<CPliantManipulatorConcrete>(&events, -1, -1, m_fRate, nullptr, true);
    DeleteEvents(events);
    found.m_Notes = found.m_pNotes->DataForKind(CPliantPitchEvent::eKindPitch);
    found.m_Clarities = found.m_pNotes->DataForKind(CPliantPitchEvent::eKindConfidence);
    found.m_Levels = found.m_pNotes->DataForKind(CPliantPitchEvent::eKindEnergy);
    // The result is incomplete here, with m_pNotes set but nothing found, so callers have to check
    // for cancellation themselves.
    if (m_Job.isCancelled())
        return found;
    float fBeats, fVoiced, fConfidence;
    getTempo(fBeats);
    // More than 0.9 beats means a confidence above 0.225, as getTempo makes beats of four times
    // the confidence.
    VXDSPAKFAnalysisServiceAnalyzeRootNote(&found.m_Notes, &found.m_Clarities, &found.m_Levels, &getOnsets(),
                                           fBeats > 0.9f, &found.m_iRootKey, &found.m_fCents, &found.m_bFound, &fVoiced,
                                           &fConfidence, m_fRate);
    return found;
}

// Returns false only if cancelled. A sound that can't be analysed gives true with bPitched false,
// root key 60 and an empty curve. One that was analysed but has no clear root key still gets its
// curve.
bool AudioAnalyser::analysePitch(bool& bPitched, int& iRootKey, float& fCents)
{
    bPitched = false;
    iRootKey = 60;
    fCents = 0.0f;
    m_vPitchCurve.clear();
    if (m_Job.isCancelled())
        return false;
    // The analysis knows notes from 33 to 2069 Hz. Higher ones look like the highest of them, or an octave lower
    Pitches found = findPitches(0);
    // Notes within an octave of the limit, or above it, are tried again slower. If note 100 was
    // first heard as 88, the slower pass finds 100, which is at least 6 higher, and replaces it.
    // The second round tries two octaves, finds 100 again and stops, because 100 is below the new
    // limit of 107 and nothing higher turned up.
    for (int i = 1, iHighest = 95; i <= 2 && found.m_bFound && found.m_iRootKey >= iHighest - 12; ++i, iHighest += 12) {
        Pitches slower = findPitches(i);
        if (!slower.m_bFound || (found.m_iRootKey < iHighest && slower.m_iRootKey < found.m_iRootKey + 6))
            break;
        found = std::move(slower);
    }
    // A sound without a root key may be too low, so it is tried as if played an octave higher.
    // Only notes up to 24, or 32.7 Hz, are accepted, since the first pass covers those above.
    if (found.m_pNotes && !found.m_bFound)
        if (Pitches faster = findPitches(-1); faster.m_bFound && faster.m_iRootKey <= 24)
            found = std::move(faster);
    if (m_Job.isCancelled())
        return false;
    if (!found.m_pNotes)
        return true;
    CPliantPitchEvents &pitches = found.m_Notes, &clarities = found.m_Clarities, &levels = found.m_Levels;
    if (found.m_bFound) {
        bPitched = true;
        iRootKey = found.m_iRootKey;
        fCents = found.m_fCents;
    }
    // This comes after the root key was taken and before the curve is read, so it can affect only
    // the curve.
    VXDSPAKFAnalysisServicePitchErrorCorrection(&m_Job.stopFlag(), &pitches, &clarities, &levels, &getOnsets(),
                                                m_fRate);
    if (m_Job.isCancelled())
        return false;
    const size_t uCount = std::min(pitches.size(), clarities.size());
    size_t u = 0;
    // Moves to the first event at or after a position and never back, so the whole curve takes one
    // pass over the events.
    const auto advance = [&](long long llTo) {
        while (u < uCount && pitches[u]->Position() < llTo)
            ++u;
        return u < uCount;
    };
    // One value for every 441 samples. The curve ends early if the events run out before the sound
    // does.
    for (size_t i = 0; i * kPitchStep < m_vLeft.size() && advance((long long)(i)*kPitchStep); ++i)
        m_vPitchCurve.push_back(pitches[u]->Value());
    return true;
}

// Adds up each bin's power over the time. fPitch: in bins. bOneNote: the note of this pitch was heard whenever it was
// loud
static std::vector<float> AddPowers(std::vector<float> const& v, CFrameTransform& frame, float fPitch, bool& bOneNote)
{
    // Frames with up to 3% of the loudest frame's power are ignored. In the others, 80% of the
    // power has to belong to the note.
    constexpr float kQuiet = 0.03f, kMost = 0.8f;
    std::vector<float> vPowers(size_t(frame.Half())), vWindowed(size_t(frame.Size()));
    std::vector<std::pair<float, float>> vFrames; // power of all bins, and of those of the note
    const long lSize = long(v.size()), lFrame = std::min(frame.Size(), lSize);
    // Frames overlap by half, and the last one is moved back to end with the sound. With frames of
    // 16384 and 20000 samples they start at 0 and 3616. A sound shorter than a frame gets one
    // frame with a window of its own length.
    for (long l = 0; l == 0 || l + frame.Half() < lSize; l += frame.Half()) {
        float const* const p = v.data() + std::min(l, lSize - lFrame);
        for (long i = 0; i < lFrame; ++i)
            vWindowed[size_t(i)] = p[i] * (1.0f - std::cos(6.2831853f * (float(i) + 0.5f) / float(lFrame)));
        frame.Forward(vWindowed.data(), lFrame);
        frame.MakePowers();
        auto& [fAll, fNote] = vFrames.emplace_back();
        // Bins 0 and 1 are left out because this window spreads a constant offset into both.
        for (long k = 2; k < frame.Half(); ++k) {
            const float f = frame.m_Bins.re[k];
            vPowers[size_t(k)] += f;
            fAll += f;
            const float fPartial = float(k) / fPitch;
            // Bins within a quarter of the pitch around a partial belong to the note: at a pitch
            // of 10 bins, 8 to 12 count and 15 does not. The lowest partial is 1, so rumble near 0
            // is not taken for one.
            fNote += std::abs(fPartial - std::max(std::round(fPartial), 1.0f)) < 0.25f ? f : 0.0f;
        }
    }
    const float fQuiet = kQuiet * std::max_element(vFrames.begin(), vFrames.end())->first;
    // In silence each frame is quiet, so it counts as one note.
    bOneNote = std::all_of(vFrames.begin(), vFrames.end(),
                           [=](auto const& f) { return f.first <= fQuiet || f.second >= kMost * f.first; });
    return vPowers;
}

// Decides whether the pitch found is a real note or just the common fundamental of a chord's
// tones. Returns iNote for a note, the lowest strong tone for a chord, and middle C for a loop
// that is more than one note.
int AudioAnalyser::findRootKey(int iNote, float fCents, bool bLoop)
{
    constexpr int kMiddleC = 60, kHighest = 84; // chords seem to be lower than that
    CFrameTransform frame;
    // A third of a second and more tells the partials of the lowest notes apart
    frame.SetOrder(std::clamp(int(std::lround(std::log2(0.37f * m_fRate))), 10, 17));
    // The size has to be set before this. At 44.1 kHz it is 16384 samples, so note 69 lies at bin
    // 163.5.
    const float fHz = 440.0f * std::exp2((float(iNote - 69) + 0.01f * fCents) / 12.0f),
                fPitch = fHz * float(frame.Size()) / m_fRate; // in bins
    bool bOneNote;
    const std::vector<float> vPowers = AddPowers(side(), frame, fPitch, bOneNote);
    if (bLoop && !bOneNote)
        return kMiddleC;

    // A chord seems to have the pitch of a note whose partials its tones could be: in tune they are its multiples by 2,
    // 3, 5 and sometimes 7. Other partials tell a real note, however weak its fundamental is
    constexpr unsigned kOnlyNotes = 1u << 11 | 1u << 13, kHardlyChords = 1u << 7 | 1u << 9;
    const float fMost = *std::max_element(vPowers.begin(), vPowers.end());
    const float fThere = 0.006f * fMost;  // the noise of rooms and hammers is below
    const float fWeakest = 1e-4f * fMost; // of a note's own fundamental
    unsigned uPartials = 0;
    // Indexed by the partial's number, from 1 to 12; the check against 13 below keeps the index in
    // range.
    float aPowers[13] = {}; // of the first partials
    float fLowest = 0.0f;   // as a multiple of the pitch
    for (long k = 3; k + 1 < frame.Half(); ++k) {
        float const* const p = &vPowers[size_t(k)];
        // Only local peaks go on, and a flat top counts once, at its first bin. In silence there
        // are none, so fLowest stays 0 and iNote is returned.
        if (p[0] < fWeakest || p[0] <= p[-1] || p[0] < p[1])
            continue;
        const float f = (float(k) + ParabolaTop(p[-1], p[0], p[1])) / fPitch, fPartial = std::round(f);
        // A strong peak within 10% of the pitch is its own fundamental, which settles it.
        if (p[0] >= fThere && std::abs(f - 1.0f) < 0.1f)
            return iNote;
        if (fPartial < 13.0f && std::abs(f - fPartial) < 0.01f * fPartial) // chords may have hum beside it
            aPowers[int(fPartial)] = std::max(aPowers[int(fPartial)], p[0]);
        if (p[0] < fThere)
            continue;
        if (fPartial < 16.0f && std::abs(f - fPartial) < 0.03f + 0.01f * fPartial) // stiff strings have sharp ones
            uPartials |= 1u << int(fPartial);
        // Peaks come in rising order, so the first strong one above the pitch's own region is the
        // lowest tone.
        if (fLowest == 0.0f && f > 1.9f)
            fLowest = f;
    }
    // Amps give chords a weak fundamental, too, but hardly a seventh and eleventh partial between strong ones
    const float fBetween = std::max({ fThere, 4.0f * aPowers[7], 4.0f * aPowers[11] });
    // Partial 11 can't exceed four times itself, so in effect 8, 9, 10 and 12 are counted. Three
    // of them standing out from 7 and 11 speak for a chord, even with a weak fundamental.
    const auto iStrong = std::count_if(aPowers + 8, aPowers + 13, [=](float f) { return f > fBetween; });
    // Organs look alike, but what sounds at their third partial is a pipe without overtones
    const bool bOrgan = aPowers[3] >= fThere && aPowers[9] < fThere;
    if (aPowers[1] > 0.0f && (iStrong < 3 || bOrgan))
        return iNote;
    // One strong partial 11 or 13 is enough for a note, while 7 and 9 have to appear together.
    if (uPartials & kOnlyNotes || (uPartials & kHardlyChords) == kHardlyChords || iNote > kHighest || fLowest == 0.0f)
        return iNote;
    // Moves up from the pitch to the lowest tone: the chord 4:5:6 over note 36 has its lowest tone
    // at 4 times the pitch, 24 semitones up, and gives 60.
    return int(std::lround(float(iNote) + 0.01f * fCents + 12.0f * std::log2(fLowest)));
}

bool AudioAnalyser::analyseSpectral(ZoneSpectralData& data, Envelope const& pitch, float fTranspose, bool bNoiseOnly)
{
    bool bSharp;
    if (!SpectralSoundAnalyser::analyse(kSpectralBins, getNumSamples(), m_vLeft.data(),
                                        m_vRight.empty() ? nullptr : m_vRight.data(), data, bSharp, m_Job, bNoiseOnly))
        return false;
    data.analysisFileFlag = bSharp && !bNoiseOnly;
    SpectralSoundAnalyser::computeZoneSpectralPeakBins(data, bNoiseOnly, pitch, fTranspose);
    // The peak search isn't given the job, so cancellation is checked once more after it.
    return !m_Job.isCancelled();
}

bool AudioAnalyser::analyseAdditive(ZoneAdditiveData& data, PartialTracker::TSettings const& settings,
                                    Envelope const& pitch)
{
    // Phases and envelopes are set anew, so nothing from an earlier analysis is left in data.
    data.initialPhases.fill(0.5f);
    for (Envelope& envelope : data.partialEnvelopes)
        envelope = Envelope(3);
    return PartialTracker::analyse(getNumSamples(), m_vLeft.data(), m_vRight.empty() ? nullptr : m_vRight.data(), data,
                                   settings, pitch, m_Job);
}

bool AudioAnalyser::computeTimeAlignFeatures(CFloatMatrix& features,
                                             std::shared_ptr<VXDSPTransientService>& pTransients)
{
    // The onsets have to be in the service before the features are computed from it. The caller
    // then shares the service, so it can outlive this analyser.
    getOnsets();
    CTimeAlign::ComputeTimeAlignmentFeatures(m_Job.stopFlag(), side().data(), getNumSamples(), m_fRate, *m_pTransients,
                                             features);
    pTransients = m_pTransients;
    return !m_Job.isCancelled();
}

bool AudioAnalyser::timeAlignWarpMarkers(CFloatMatrix const& featuresA, VXDSPTransientService& transientsA,
                                         WarpPoints const& markersA, double dLengthA, CFloatMatrix const& featuresB,
                                         VXDSPTransientService& transientsB, WarpPoints& markersB, double dLengthB)
{
    bool bCancel = false;
    CTimeAlign::TMapping mapping;
    // Both sides are aligned at kAnalysisRate, so the features and transients have to come from
    // analysers with that rate.
    CTimeAlign::ComputeTimeAlignment(bCancel, featuresA, featuresB, transientsA, transientsB, kAnalysisRate,
                                     kAnalysisRate, 10000, mapping);
    if (mapping.empty() || !(dLengthA > 0.0))
        return false;
    markersB.clear();
    markersB.resize(markersA.getNumPoints());
    size_t u = 0;
    for (int i = 0; i < markersA.getNumPoints(); ++i) {
        const double dA = markersA.getX(i) / dLengthA; // both go from 0 to 1
        // The search only goes forward, which relies on the markers of A being in rising order.
        while (u + 1 < mapping.size() && double(mapping[u + 1].first) < dA)
            ++u;
        double dB = double(mapping[u].second);
        if (u + 1 < mapping.size()) {
            const auto& [fA0, fB0] = mapping[u];
            const auto& [fA1, fB1] = mapping[u + 1];
            // Interpolates between two pairs: with (0.2, 0.3) and (0.6, 0.5), 0.4 maps to 0.4.
            // Markers before the first pair or after the last take that pair's value, and pairs
            // with equal positions in A are not divided by zero.
            if (fA1 > fA0 && dA > double(fA0))
                dB += (dA - double(fA0)) / double(fA1 - fA0) * double(fB1 - fB0);
        }
        markersB.insertEvenIfExists(dB * dLengthB);
    }
    return true;
}
}
