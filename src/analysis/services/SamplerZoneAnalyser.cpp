/*
 * Proposes root key, detune, range, loop and loudness for a sampler zone from the sound in a file.
 * AnalyseZone gathers the samples, transients and pitch events in a TMaterial, which lives only
 * for that call, lets MeasureNotes condense them into a few figures, and then fills the members
 * that the getters hand out. The order of its steps matters: DoubtRootKey judges what FindRootKey
 * chose, and FindLoop and MeasureLoudness start from the range that FindRange has settled.
 */
#include "analysis/services/SamplerZoneAnalyser.h"
#include "analysis/notes/NoteManipulator.h"
#include "analysis/pitch/PitchResults.h"
#include "analysis/pitch/PitchServices.h"
#include "analysis/services/AutoLoop.h"
#include "analysis/services/LoudnessMeasure.h"
#include "analysis/transients/TransientService.h"
#include "platform/AudioFileIO.h"
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <limits>
#include <set>

inline namespace vxdsp {

static constexpr float kReference = 440.0f;
static constexpr int kC3 = 60;

// The zone's sound and the analyses from which everything is proposed. Positions are frames of the file.
struct VXDSPSamplerZoneAnalyser::TMaterial
{
    bool Read(CFileRef const& file, int iZoneStart, int iZoneEnd, float fPreRoll, float fPostRoll);
    bool FindNotes(CFileRef const& file);
    void MeasureNotes();

    // lFrame counts from the file's start and must lie from m_lReadStart up to, but not including,
    // m_lReadEnd; nothing checks it.
    float Mono(long lFrame) const { return m_vMono[lFrame - m_lReadStart]; }
    // Searches backwards from lFrom for silence, or for a sample at which the wave rises through 0; with bOrRests also
    // for one at which it only touches 0. -1: there is none behind lLimit
    long FindRise(long lFrom, long lLimit, bool bOrRests) const;
    long FirstLevelFrom(long lPosition, size_t uFrom = 0) const;
    float Softness() const; // how much lower the loud and silent levels are than in a loud recording, in dB

    AudioFileInfo m_Info;
    float m_fFs = 0.0f;
    // The read range is the zone with its pre-roll and post-roll, as far as the file reaches. The
    // frame at m_lReadEnd itself isn't read.
    long m_lZoneStart = 0, m_lZoneEnd = 0, m_lReadStart = 0, m_lReadEnd = 0;
    std::vector<float> m_vFrames, m_vMono; // interleaved; the mean of the channels

    std::unique_ptr<VXDSPTransientService> m_pTransients;
    std::unique_ptr<CPliantManipulator> m_pNotes;
    // Lists of pointers to events. Whenever FindNotes replaces m_pNotes, it fetches all four anew.
    CPliantPitchEvents m_vNotes, m_vPitches, m_vClarities, m_vLevels;
    CPliantPitchEvent const* m_pLongest = nullptr;
    int m_iAnalysedRoot = -1, m_iTransients = 0, m_iPitches = 0;
    float m_fClarity = 0.0f, m_fPitchSpread = 0.0f;
    float m_fInNotes = NAN; // share of the frames; NAN without any
    bool m_bOnePitch = false;
    float m_fRhythm = 0.0f;
    size_t m_uLevelAtEnd = 0; // index of the event in m_vLevels at which the sound ends
};

bool VXDSPSamplerZoneAnalyser::TMaterial::Read(CFileRef const& file, int iZoneStart, int iZoneEnd, float fPreRoll,
                                               float fPostRoll)
{
    CAudioFileIO io;
    if (!file.Exists() || GetAudioFileInfo(file, 0, &m_Info, nullptr, 0, kGetInfo) != 0 || io.Open(file, 0) != 0)
        return false;
    m_fFs = float(m_Info.m_uSampleRate);
    const long lFrames = long(m_Info.m_llFrames), lChannels = long(m_Info.m_uChannels);
    if (lFrames < 2 || lChannels < 1)
        return false;
    // At least one frame must follow the start, hence the 2. A start below 1 means the beginning
    // of the file and gets no pre-roll. At 48 kHz a start of 10000 with 0.1 s of pre-roll is read
    // from 5200 on.
    m_lZoneStart = std::clamp(long(iZoneStart), 0L, lFrames - 2);
    m_lReadStart = iZoneStart >= 1 ? std::clamp(m_lZoneStart - long(fPreRoll * m_fFs), 0L, m_lZoneStart) : 0;
    m_lReadEnd = m_lZoneEnd = lFrames - 1;
    // An end below 1 means the end of the file. The post-roll is cut off where the file ends, and
    // the lower limit leaves at least one frame to read even if the given end lies before the
    // start.
    if (iZoneEnd >= 1) {
        m_lZoneEnd = std::max(long(iZoneEnd), m_lZoneStart + 1);
        m_lReadEnd = std::clamp(m_lZoneEnd + long(fPostRoll * m_fFs), m_lZoneStart + 1, lFrames);
    }
    const long lRead = m_lReadEnd - m_lReadStart;
    m_vFrames.resize(size_t(lRead * lChannels));
    m_vMono.resize(size_t(lRead));
    if (io.Read(m_vFrames.data(), m_lReadStart, lRead) != 0)
        return false;
    // resize has filled m_vMono with 0, so the channels can simply be added up.
    for (long f = 0; f < lRead; ++f) {
        for (long c = 0; c < lChannels; ++c)
            m_vMono[f] += m_vFrames[f * lChannels + c];
        m_vMono[f] /= float(lChannels);
    }
    return true;
}

bool VXDSPSamplerZoneAnalyser::TMaterial::FindNotes(CFileRef const& file)
{
    m_pTransients = std::make_unique<VXDSPTransientService>(m_fFs, 16, 2.0f, 5000.0f, true, false);
    m_pTransients->TransientsFromFile(file, m_lZoneStart, m_lZoneEnd - m_lZoneStart, nullptr, nullptr, nullptr);
    // The positions count from the zone's start and are moved to count from the file's start, as
    // those of the pitch events do. This list goes to the manipulator, while the pitch analysis
    // below gets the one stored in the file.
    CTransients transients = m_pTransients->GetList();
    for (CTransient& transient : transients)
        transient.m_llPosition += m_lZoneStart;

    CTransients stored = VXDSPTransientServiceReadTransientsFromFileChunk(file);
    // The stored analysis may have another length, if somebody has cut the file since: then it is analysed again
    for (const bool bForce : { false, true }) {
        CAKFAnalysisResults results;
        bool bCancelled = false, bFailed = false;
        // Its answer is left aside: a sound that can't be written to is analysed all the same
        VXDSPServiceAnalyzePitchForFile(bCancelled, file, bForce, &results, &stored, true, true, nullptr, 0.0f,
                                        kReference);
        // Ends the search at once: a forced analysis is only tried when the first one gave a
        // result that doesn't fit.
        if (bCancelled || !results.m_pNoteChunk)
            return false;
        const std::unique_ptr<CPliantPitchEvents> pEvents(
            CPliantPitchEventConcrete::ConvertChunkToVector(*results.m_pNoteChunk, kReference, bFailed));
        if (pEvents && !pEvents->empty() && !bFailed) {
            m_pNotes.reset(CPliantManipulator::Create(pEvents.get(), -1, -1, m_fFs, &transients, true, 10));
            m_vNotes = m_pNotes->DataForKind(CPliantPitchEvent::eKindNote);
            m_vPitches = m_pNotes->DataForKind(CPliantPitchEvent::eKindPitch);
            m_vClarities = m_pNotes->DataForKind(CPliantPitchEvent::eKindConfidence);
            m_vLevels = m_pNotes->DataForKind(CPliantPitchEvent::eKindEnergy);
        }
        // The unique_ptr frees only the list, so its events are deleted here, after Create has
        // used them.
        if (pEvents)
            DeleteEvents(*pEvents);
        // Allows 2048 frames beyond both ends of the file. If an analysis reaches to frame 100000
        // and the file was cut to 90000, the last event lies behind 92048 and the second round
        // begins.
        const auto fits = [&](CPliantPitchEvents const& events) {
            static constexpr long kTolerance = 2048;
            return !events.empty() && events.front()->Position() >= -kTolerance &&
                   events.back()->Position() <= m_Info.m_llFrames + kTolerance;
        };
        if (fits(m_vPitches) && fits(m_vClarities) && fits(m_vLevels))
            return true;
    }
    // After the forced analysis even lists that don't fit are accepted, but there must be levels:
    // FindRange and FindLoop index them without asking.
    return !m_vLevels.empty();
}

// Rounds to the nearest key: 59.5 gives 60 and 60.4 gives 60 too.
static int RoundedPitch(CPliantPitchEvent const& note) { return int(note.Value() + 0.5f); }

// Calls use(note, event) in order for each event within a note. Answers how many events up to the last note's end lie
// outside of notes.
template <class F>
static long ForEachInNotes(CPliantPitchEvents const& notes, CPliantPitchEvents const& events, F&& use)
{
    // A single iterator runs through the events once, so both lists must be sorted by position.
    // Where notes overlap, an event goes to the earlier one only. Events behind the last note are
    // neither used nor counted.
    long lOutside = 0;
    auto p = events.begin();
    for (CPliantPitchEvent const* pNote : notes) {
        for (; p != events.end() && (*p)->Position() < pNote->Position(); ++p)
            ++lOutside;
        for (; p != events.end() && (*p)->Position() < pNote->End(); ++p)
            use(*pNote, **p);
    }
    return lOutside;
}

void VXDSPSamplerZoneAnalyser::TMaterial::MeasureNotes()
{
    long long llTotal = 0, llSamePitch = 0;
    std::set<int> pitches;
    // Root key and number of pitches come from the loud notes alone; clarity and spread further
    // down use all the notes.
    const CPliantPitchEvents loud = LoudNotes(m_vNotes, m_vLevels);
    for (CPliantPitchEvent const* pNote : loud) {
        pitches.insert(RoundedPitch(*pNote));
        llTotal += pNote->Length();
        // Of several notes with the same length the first one wins, and a note without length
        // never does.
        if (pNote->Length() > (m_pLongest ? m_pLongest->Length() : 0))
            m_pLongest = pNote;
    }
    m_iPitches = int(pitches.size());
    m_iAnalysedRoot = m_pLongest ? RoundedPitch(*m_pLongest) : -1;
    for (CPliantPitchEvent const* pNote : loud)
        if (RoundedPitch(*pNote) == m_iAnalysedRoot)
            llSamePitch += pNote->Length();
    // Compares durations, not numbers of notes: 3 s on the root key and 1 s elsewhere is exactly
    // 0.75 and not yet enough.
    m_bOnePitch = llTotal > 0 && double(llSamePitch) > 0.75 * double(llTotal);

    long lInside = 0;
    double dSum = 0.0;
    const long lOutside = ForEachInNotes(m_vNotes, m_vClarities, [&](auto&, CPliantPitchEvent const& event) {
        ++lInside;
        dSum += double(event.Value());
    });
    m_fClarity = lInside ? float(dSum / double(lInside)) : 0.0f;
    // Without notes nothing is counted and the share stays NAN. Comparisons with NAN are false, so
    // the share then speaks neither for C3 in DoubtRootKey nor for a single note in FindLoop.
    if (lInside + lOutside > 0)
        m_fInNotes = float(lInside) / float(lInside + lOutside);

    double dCount = 0.0, dSquares = 0.0;
    dSum = 0.0;
    // The distance is taken from the event's own note, so a melody of steady notes has no spread,
    // but vibrato and glides do.
    ForEachInNotes(m_vNotes, m_vPitches, [&](CPliantPitchEvent const& note, CPliantPitchEvent const& event) {
        const double d = double(event.Value() - note.Value());
        ++dCount;
        dSum += d;
        dSquares += d * d;
    });
    // The root of the mean square less the squared mean. Without events both are NAN, and the
    // order of the arguments matters: std::max answers its first one when the comparison fails,
    // here 0.
    m_fPitchSpread = float(std::sqrt(std::max(0.0, dSquares / dCount - dSum / dCount * dSum / dCount)));

    const CTransients transients = m_pTransients->GetList();
    for (size_t i = 0; i < transients.size(); ++i) {
        // Of several transients at one position only the last can count, because the others have
        // no length. The last transient of all reaches to the end of the file.
        const long long llNext = i + 1 < transients.size() ? transients[i + 1].m_llPosition : m_Info.m_llFrames;
        m_iTransients += transients[i].IsVisible() && llNext > transients[i].m_llPosition;
    }
    m_pTransients->GetMostConfidentBPM(m_fRhythm);
    // The limits for m_fRhythm refer to the scaled value: 0.7 in FindLoop and 0.9 in DoubtRootKey
    // stand for 0.175 and 0.225 before scaling.
    m_fRhythm *= 4.0f;
}

bool VXDSPSamplerZoneAnalyser::AnalyseZone(CFileRef& file, RootNoteAlgorithm eRoot, bool bUseEmbeddedLoop,
                                           float fLoudnessWindowSeconds, int iZoneStart, int iZoneEnd,
                                           float fPreRollSeconds, float fPostRollSeconds)
{
    TMaterial material;
    // A failure leaves the results of an earlier zone as they were, since no member has been
    // touched yet.
    if (!material.Read(file, iZoneStart, iZoneEnd, fPreRollSeconds, fPostRollSeconds) || !material.FindNotes(file))
        return false;
    material.MeasureNotes();
    m_iPitches = material.m_iPitches;
    m_fHarmonicity = material.m_fClarity;
    m_fPitchSpread = material.m_fPitchSpread;
    m_iTransients = material.m_iTransients;
    FindRootKey(material, eRoot);
    FindRange(material);
    DoubtRootKey(material, eRoot);
    FindLoop(material, bUseEmbeddedLoop);
    MeasureLoudness(material, fLoudnessWindowSeconds);
    m_bUsed = true;
    return true;
}

void VXDSPSamplerZoneAnalyser::FindRootKey(TMaterial const& material, RootNoteAlgorithm eRoot)
{
    // Keys outside of 1 to 127 count as missing, so a file can't propose key 0.
    const int iFile = material.m_Info.m_uRootKey >= 1 && material.m_Info.m_uRootKey <= 127 ? material.m_Info.m_uRootKey
                                                                                           : -1,
              iAnalysed = material.m_iAnalysedRoot;
    // Takes the first key that isn't negative, and C3 if there is none.
    const auto firstOf = [](int a, int b) { return a >= 0 ? a : b >= 0 ? b : kC3; };
    switch (eRoot) {
    case kAnalysedOrFile:
    case kAnalysedOrFileToo: m_iRootKey = firstOf(iAnalysed, iFile); break;
    case kFileOrAnalysed:
    case kFileOrAnalysedToo: m_iRootKey = firstOf(iFile, iAnalysed); break;
    case kFileOrC3:
    case kFileOrC3Too:
    case kFileOrC3Strictly: m_iRootKey = firstOf(iFile, -1); break;
    case kAnalysedOrC3: m_iRootKey = firstOf(iAnalysed, -1); break;
    case kAlwaysC3: m_iRootKey = kC3; break;
    }

    m_fDetune = 0.0f;
    double dSum = 0.0, dCount = 0.0;
    // Averages how far the longest note's pitches lie from the chosen key. Those more than a
    // semitone away are left out, so single octave errors don't count, and a key from the file
    // that is far from the sound is neither moved nor detuned.
    for (CPliantPitchEvent const* p : material.m_vPitches) {
        const float fDistance = p->Value() - float(m_iRootKey);
        if (material.m_pLongest && p->Position() >= material.m_pLongest->Position() &&
            p->Position() < material.m_pLongest->End() && std::abs(fDistance) <= 1.0f) {
            dSum += double(fDistance);
            ++dCount;
        }
    }
    if (dCount > 0.0) {
        // Whole semitones move the key and the rest becomes the detune, at most 50 cents either
        // way. With key 60 and a mean of -0.6 the key becomes 59 and the detune 40 cents.
        const double dSemitones = dSum / dCount;
        m_iRootKey += int(std::round(dSemitones));
        m_fDetune = float(100.0 * (dSemitones - std::round(dSemitones)));
    }
}

// A sound that hardly consists of notes gets C3 instead of its analysed root key
void VXDSPSamplerZoneAnalyser::DoubtRootKey(TMaterial const& material, RootNoteAlgorithm eRoot)
{
    const int iRoot = material.m_iAnalysedRoot;
    const float fInNotes = material.m_fInNotes;
    // Only a key that equals the analysed one is doubted; one from the file that differs, or one
    // that the detuning has moved, stays.
    if (eRoot == kAlwaysC3 || eRoot == kFileOrC3Strictly || m_iRootKey != iRoot)
        return;
    // The more of the sound lies in notes, the more other signs of doubt are needed. A share of
    // 0.3 with key 60 and a rhythm of 0.5 keeps its key, with key 30 it doesn't; a share of 0.5
    // gives way for key 38 with a clarity of 0.7.
    if (fInNotes < 0.2f || (fInNotes < 0.4f && (iRoot < 37 || iRoot > 90 || material.m_fRhythm > 0.9f)) ||
        (fInNotes < 0.55f && iRoot <= 39 && material.m_fClarity < 0.8f))
        m_iRootKey = kC3;
}

long VXDSPSamplerZoneAnalyser::TMaterial::FindRise(long lFrom, long lLimit, bool bOrRests) const
{
    // Each step looks at two neighbouring samples, so it begins no later than the last pair that
    // was read.
    for (long i = std::min(lFrom, m_lReadEnd - 2); i > std::max(lLimit, m_lReadStart); --i) {
        const float f = Mono(i), fNext = Mono(i + 1);
        // Two zeros in a row count as silence. Of the two samples the one closer to 0 is returned:
        // for -0.3 and 0.1 that is the second.
        if ((f < 0.0f && fNext > 0.0f) || (f == 0.0f && fNext == 0.0f) || (bOrRests && f <= 0.0f && fNext >= 0.0f))
            return fNext < -f ? i + 1 : i;
    }
    return -1;
}

// The index of the first level at or behind lPosition, from uFrom on; the last level stands for the sound behind it
long VXDSPSamplerZoneAnalyser::TMaterial::FirstLevelFrom(long lPosition, size_t uFrom) const
{
    // With levels at 0, 512 and 1024, position 600 gives index 2, and so does position 5000. The
    // result is a valid index as long as uFrom is one.
    size_t u = uFrom;
    while (u + 1 < m_vLevels.size() && m_vLevels[u]->Position() < lPosition)
        ++u;
    return long(u);
}

float VXDSPSamplerZoneAnalyser::TMaterial::Softness() const
{
    static constexpr float kUsualPeak = -10.0f; // dB
    float fLoudest = -INFINITY;
    for (CPliantPitchEvent const* p : m_vLevels)
        if (p->Position() >= m_lZoneStart && p->Position() < m_lZoneEnd)
            fLoudest = std::max(fLoudest, p->Value());
    // A zone whose loudest level is -25 dB gives 15, so FindRange then takes -45 dB for loud and
    // -75 dB for silent. Louder zones than usual don't raise the limits, and a zone without a
    // finite level leaves them alone.
    return std::isfinite(fLoudest) ? std::max(kUsualPeak - fLoudest, 0.0f) : 0.0f;
}

// Moves both ends to quiet places, if that takes them far enough
void VXDSPSamplerZoneAnalyser::FindRange(TMaterial& material)
{
    const float fSoftness = material.Softness(), fLoud = -30.0f - fSoftness, fSilent = -60.0f - fSoftness; // dB
    const CPliantPitchEvents& levels = material.m_vLevels;
    const long lLast = long(levels.size()) - 1;
    const auto position = [&](long l) { return long(levels[l]->Position()); };
    const auto level = [&](long l) { return levels[l]->Value(); };

    // The start: the quietest place in the tenth of a second before the first loud level, where later places are
    // preferred
    long lStart = material.m_lZoneStart, lEnd = material.m_lZoneEnd;
    long e = material.FirstLevelFrom(lStart);
    // If the sound is already loud at the given start, its beginning is looked for backwards into
    // the pre-roll, otherwise forwards to the first loud level.
    if (level(e) > fLoud)
        while (e > 0 && position(e) > material.m_lReadStart && level(e) >= fLoud)
            --e;
    else
        while (e < lLast && position(e) < material.m_lReadEnd && level(e) <= fLoud)
            ++e;
    const long lAttack = position(e), lLow = std::max(material.m_lReadStart, lAttack - long(0.1f * material.m_fFs));
    long lBest = lAttack, l = e;
    float fBest = INFINITY;
    // Ends at the first silent level, so nothing before a silence is considered. As position(l)
    // must be above lLow, the division below can't be by 0.
    for (; l > 0 && position(l) > lLow && level(l) > fSilent; --l) {
        // The lowest score wins. The addition grows from 0 dB at the attack to 30 dB a tenth of a
        // second earlier: -50 dB halfway scores -35 and loses to -40 dB at the attack.
        const float fScore = level(l) + 30.0f * (1.0f - float(position(l) - lLow) / float(lAttack - lLow));
        if (fScore < fBest) {
            fBest = fScore;
            lBest = position(l);
        }
    }
    // When no loud level came before the end of what was read, the given start remains.
    long lCandidate = lBest >= material.m_lReadEnd ? lStart : std::max(lBest, lLow);
    if (lCandidate > lStart + 1) // a place before the given start is quiet enough as it is
        if (const long lRise = material.FindRise(lCandidate, lStart + 1, false); lRise >= 0)
            lCandidate = lRise; // otherwise the sound stays on one side of 0 there, but is quiet
    // The start only moves by 2 ms or more, which is 96 frames at 48 kHz, and never to a place
    // among the first 600 frames of the file.
    if (lCandidate >= 600 && float(std::abs(lStart - lCandidate)) >= 0.002f * material.m_fFs)
        lStart = lCandidate;

    // The end: the next silence behind the zone's end, or, if it is silent there, the last sound before it
    long f = material.FirstLevelFrom(lEnd, size_t(l));
    // If no silence follows within the post-roll, f stays at the level of the given end.
    if (level(f) > fSilent) {
        for (long i = f; i <= lLast && position(i) < material.m_lReadEnd; ++i)
            if (level(i) < fSilent) {
                f = i;
                break;
            }
    } else {
        for (long i = f; i >= 0 && position(i) > lStart; --i)
            if (level(i) > fSilent || i == 0) {
                f = i;
                break;
            }
    }
    // Kept even when the end itself doesn't move below, as FindLoop goes back from this level to
    // find the sustained part.
    material.m_uLevelAtEnd = size_t(f);
    lCandidate = material.FindRise(position(f), lStart + 1, true);
    // The end needs a better reason than the start: it only moves if the new place is at least a
    // second away.
    if (lCandidate >= 0 && float(std::abs(lEnd - lCandidate)) >= material.m_fFs)
        lEnd = lCandidate;

    m_iStart = int(lStart);
    m_iEnd = int(lEnd);
    m_fDuration = float(lEnd - lStart) / material.m_fFs;
}

void VXDSPSamplerZoneAnalyser::FindLoop(TMaterial& material, bool bUseEmbeddedLoop)
{
    const float fSustained = -24.0f - material.Softness(); // dB
    AudioFileInfo const& info = material.m_Info;
    long long llLoopStart = info.m_llLoopStart, llLoopLength = info.m_llLoopLength;
    // A file that has beats but no loop of its own is taken as one loop over its whole length.
    if (info.m_uBeats > 0 && llLoopLength == 0) {
        llLoopStart = 0;
        llLoopLength = info.m_llFrames;
    }
    m_iCrossfade = 0;
    // The loop must lie within the range that FindRange chose, so a whole-file loop is refused
    // once the start has moved. The loop's end is the frame behind its last one: start 1000 and
    // length 500 end at 1500, while 1499 is compared with m_iEnd.
    if (bUseEmbeddedLoop && llLoopLength >= 1 && llLoopStart >= m_iStart && llLoopStart + llLoopLength - 1 <= m_iEnd) {
        m_iLoopStart = int(llLoopStart);
        m_iLoopEnd = int(llLoopStart + llLoopLength);
        m_bLoopOn = true;
        std::printf("Embedded Loop Info - Loop On: %d\n", m_bLoopOn);
        return;
    }
    // There are two ways to be a single note: hardly any transients and at least one loud note, or
    // mostly notes of which one pitch takes up most of the time. Anything else is looped as a
    // whole, and only if its rhythm is clear.
    if (!(m_iTransients < 2 && material.m_pLongest) && !(material.m_fInNotes > 0.5f && material.m_bOnePitch)) {
        m_iLoopStart = m_iStart;
        m_iLoopEnd = m_iEnd;
        m_bLoopOn = material.m_fRhythm > 0.7f;
        std::printf("Not Single Note - Loop On: %d\n", m_bLoopOn);
        return;
    }

    // One note: the loop lies in its sustained part
    long lSustained = long(material.m_vLevels[material.m_uLevelAtEnd]->Position());
    // Goes back from the sound's end to the last level that is still loud enough. If there is
    // none, the end itself serves.
    for (size_t u = material.m_uLevelAtEnd; u > 0 && material.m_vLevels[u]->Position() > m_iStart; --u)
        if (material.m_vLevels[u]->Value() > fSustained) {
            lSustained = long(material.m_vLevels[u]->Position());
            break;
        }
    // Leaves out the first 30 percent, where the attack would spoil the loop: from 0 to 100000 the
    // search begins at 30000.
    const long lFrom = long(float(m_iStart) + 0.3f * float(lSustained - m_iStart));
    const long lTo = std::max(lFrom, std::min(lSustained, long(info.m_llFrames)));
    // The loop search sees only the part that was read, so positions are shifted by m_lReadStart
    // on the way in and back again afterwards.
    const int iReadStart = int(material.m_lReadStart), iFs = int(material.m_fFs);
    const float fError = ZAZA7AutoLoopLowRes(material.m_vMono.data(), 1, int(material.m_vMono.size()), material.m_fFs,
                                             1.0f / 3.0f, int(lFrom) - iReadStart, int(lTo) - iReadStart, m_iLoopStart,
                                             m_iLoopEnd, nullptr); // mono: the left channel alone may be silent
    m_iLoopStart += iReadStart;
    m_iLoopEnd += iReadStart;
    // A sustained part under half a second is looped whatever the error, with a crossfade of 10
    // ms. A longer one needs an error below 0.07 and gets up to a second. The crossfade is never
    // longer than the loop.
    const bool bShort = 2 * (lTo - lFrom) < iFs;
    m_bLoopOn = bShort || fError < 0.07f;
    m_iCrossfade = std::min(bShort ? iFs / 100 : iFs, m_iLoopEnd - m_iLoopStart);
    std::printf("Single Note - Loop On: %d LoopError:%g\n", m_bLoopOn, double(fError));
}

void VXDSPSamplerZoneAnalyser::MeasureLoudness(TMaterial& material, float fWindowSeconds)
{
    // At least one frame, or the loop below would never move on.
    const long lChannels = long(material.m_Info.m_uChannels),
               lWindow = std::max(long(material.m_fFs * fWindowSeconds), 1L);
    VXDSPLoudnessMeasure measure(material.m_fFs,
                                 lChannels == 1 ? VXDSPLoudnessMeasure::kMono : VXDSPLoudnessMeasure::kStereo, 1024);
    std::vector<float> aChannels[2];
    m_fLoudness = std::numeric_limits<float>::lowest();
    const long lFrames = long(material.m_vMono.size());
    // Measures from the chosen start to the end of what was read, post-roll included, and keeps
    // the highest value seen after any window. The last window may be shorter.
    for (long l = std::max(m_iStart - material.m_lReadStart, 0L); l < lFrames; l += lWindow) {
        const long n = std::min(lWindow, lFrames - l);
        if (lChannels == 1) {
            measure.Analyze(&material.m_vMono[l], n);
        } else {
            // Of more than two channels only the first two are measured.
            for (long c = 0; c < 2; ++c) {
                aChannels[c].resize(size_t(n));
                for (long i = 0; i < n; ++i)
                    aChannels[c][i] = material.m_vFrames[(l + i) * lChannels + c];
            }
            measure.Analyze(aChannels[0].data(), aChannels[1].data(), n);
        }
        m_fLoudness = std::max(m_fLoudness, measure.Loudness());
    }
}

bool VXDSPSamplerZoneAnalyser::GetPitchAndDetune(int& iRootKey, float& fCents)
{
    return iRootKey = m_iRootKey, fCents = m_fDetune, true;
}
bool VXDSPSamplerZoneAnalyser::GetSampleStartAndEnd(int& iStart, int& iEnd)
{
    return iStart = m_iStart, iEnd = m_iEnd, true;
}
bool VXDSPSamplerZoneAnalyser::GetLoopPoints(int& iStart, int& iEnd, int& iCrossfade)
{
    return iStart = m_iLoopStart, iEnd = m_iLoopEnd, iCrossfade = m_iCrossfade, true;
}
// Fades and anchor aren't worked out: these two answer -1 for every zone.
bool VXDSPSamplerZoneAnalyser::GetFadeInAndOut(int& iIn, int& iOut) { return iIn = iOut = -1, true; }
bool VXDSPSamplerZoneAnalyser::GetAnchor(int& iAnchor) { return iAnchor = -1, true; }
bool VXDSPSamplerZoneAnalyser::GetLoopOn() const { return m_bLoopOn; }
int VXDSPSamplerZoneAnalyser::GetNumTransients() const { return m_iTransients; }
int VXDSPSamplerZoneAnalyser::GetNumDiffPitchedNotes() const { return m_iPitches; }
float VXDSPSamplerZoneAnalyser::GetLoudness() const { return m_fLoudness; }
float VXDSPSamplerZoneAnalyser::GetHarmonicity() const { return m_fHarmonicity; }
float VXDSPSamplerZoneAnalyser::GetStdDevPitch() const { return m_fPitchSpread; }
float VXDSPSamplerZoneAnalyser::GetDuration() const { return m_fDuration; }
int VXDSPSamplerZoneAnalyser::GetMinKey() const { return m_iMinKey; }
int VXDSPSamplerZoneAnalyser::GetMaxKey() const { return m_iMaxKey; }
int VXDSPSamplerZoneAnalyser::GetMinVel() const { return m_iMinVel; }
int VXDSPSamplerZoneAnalyser::GetMaxVel() const { return m_iMaxVel; }
bool VXDSPSamplerZoneAnalyser::GetUsed() const { return m_bUsed; }
void VXDSPSamplerZoneAnalyser::SetMinKey(int i) { m_iMinKey = i; }
void VXDSPSamplerZoneAnalyser::SetMaxKey(int i) { m_iMaxKey = i; }
void VXDSPSamplerZoneAnalyser::SetMinVel(int i) { m_iMinVel = i; }
void VXDSPSamplerZoneAnalyser::SetMaxVel(int i) { m_iMaxVel = i; }
void VXDSPSamplerZoneAnalyser::SetUsed(bool b) { m_bUsed = b; }
// Replaces the answer of FindLoop until the next AnalyseZone; the loop points stay.
void VXDSPSamplerZoneAnalyser::SetLoopOn(bool b) { m_bLoopOn = b; }
VXDSPSamplerZoneAnalyser::VXDSPSamplerZoneAnalyser() = default;
VXDSPSamplerZoneAnalyser::~VXDSPSamplerZoneAnalyser() = default;
}
