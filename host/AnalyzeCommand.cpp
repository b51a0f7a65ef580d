/*
 * Runs one of five analyses on a sound file and prints the result as a table or as JSON. The words
 * of the command line go to Analyze, which finds the analysis by name, loads the file and passes
 * it on. Transients, pitch and notes collect rows in a CReport, while tempo and loudness write
 * their few values themselves. The notes of one voice need the transients first, because the pitch
 * analysis takes them as onsets; chords go to a finder of their own. Both ways end in TNote, with
 * velocities on one scale. Failures leave as exceptions.
 */
#include "Arguments.h"
#include "Commands.h"
#include "Errors.h"
#include "SoundAnalysis.h"
#include "SoundFile.h"
#include "analysis/notes/NoteFinderService.h"
#include "analysis/pitch/PitchServices.h"
#include "analysis/services/MeteringService.h"
#include "analysis/transients/BPMCounterService.h"
#include "platform/AudioFileIO.h"
#include "platform/Bundles.h"
#include "platform/Collections.h"
#include <cmath>
#include <cstdio>

// A result as rows of named numbers, for people or for programs
class CReport
{
public:
    // Keeps the pointers and not the texts, so the names have to live as long as the report; here
    // they are literals.
    CReport(bool bJson, std::vector<char const*> vNames) : m_bJson(bJson), m_vNames(std::move(vNames)) {}

    // Turns a row into text at once, but nothing is printed before Print, so an analysis that
    // fails halfway leaves no partial output. There may be no more values than names, because JSON
    // takes the key of value i from m_vNames[i].
    void Add(std::vector<double> const& vValues)
    {
        // An empty text means that this is the first row; later ones put a comma and a new line
        // before their brace.
        m_sText += m_bJson ? (m_sText.empty() ? "{" : ",\n {") : "";
        for (size_t i = 0; i < vValues.size(); ++i) {
            char acNumber[32];
            // Table cells are 12 wide, like the headings in Print. JSON gets nine significant
            // digits, enough to restore any float.
            std::snprintf(acNumber, sizeof acNumber, m_bJson ? "%.9g" : "%12.4f", vValues[i]);
            // JSON can't express infinity or NaN, so they become null.
            const std::string sNumber = m_bJson && !std::isfinite(vValues[i]) ? "null" : acNumber;
            m_sText += m_bJson ? std::string(i ? "," : "") + "\"" + m_vNames[i] + "\":" + sNumber : sNumber;
        }
        m_sText += m_bJson ? "}" : "\n";
    }
    void Print() const
    {
        // Without rows this prints [], which is still valid JSON; the table then has just its
        // headings.
        if (m_bJson) {
            std::printf("[%s]\n", m_sText.c_str());
            return;
        }
        for (char const* pName : m_vNames)
            std::printf("%12s", pName);
        std::printf("\n%s", m_sText.c_str());
    }

private:
    bool m_bJson;
    std::vector<char const*> m_vNames;
    std::string m_sText;
};

// For analyses that report their progress to an indicator that they are given
template <class F> static auto WithIndicator(F&& analyse)
{
    return WithProgress([&] {
        const unsigned long uProgress = VXAcquireProgressIndicator(nullptr, 0);
        // Holds the result, so that the indicator can be given back before returning.
        auto result = analyse(uProgress);
        VXReleaseProgressIndicator(uProgress);
        return result;
    });
}

// The detector finds tempi within one octave; it can't tell whether a listener would tap twice as fast
static void AnalyzeTempo(const TSoundFile& recording, bool bJson)
{
    const TSoundFile file(recording, 1.0f);
    static constexpr float kFastest = 200.05f; // a tempo of 200 is often measured a little higher
    const float fBPM = WithIndicator([&](unsigned long uProgress) {
        float fConfidence = 0.0f;
        return VXDSPBPMCounterService(file.m_Ref, 1024, uProgress).GetMostConfidentBPM(fConfidence);
    });
    // The slower of two possible tempi is reported with its double, if that isn't too fast: 100.02
    // gives 200.04, which is still offered, but 101 gives 202, which isn't. Without a tempo, both
    // are 0.
    const float fDouble = 2.0f * fBPM < kFastest ? 2.0f * fBPM : 0.0f;
    // 0 stands for no tempo, which programs get as null.
    const auto Json = [](float f) { return f > 0.0f ? NumberText(f) : "null"; };
    if (bJson)
        std::printf("{\"tempo\":%s,\"double\":%s}\n", Json(fBPM).c_str(), Json(fDouble).c_str());
    else if (fDouble > 0.0f)
        std::printf("%.2f beats per minute, or %.2f\n", double(fBPM), double(fDouble));
    else if (fBPM > 0.0f)
        std::printf("%.2f beats per minute\n", double(fBPM));
    else
        std::printf("no tempo found\n");
}

// All but the weakest transients, which are mostly echoes of others
static CTransients GetVisibleTransients(const TSoundFile& file)
{
    const auto pService = FindTransients(file);
    CTransients transients = pService->GetList();
    // The histogram of the whole list decides which transients count as visible, so none may be
    // removed before this.
    pService->SetVisibility(transients, pService->HistogramAction(transients, 0));
    std::erase_if(transients, [](const CTransient& t) { return !t.IsVisible(); });
    return transients;
}

static void AnalyzeTransients(const TSoundFile& recording, bool bJson)
{
    // Loops contain their own transients
    const bool bKnown = CAudioFileIO(recording.m_Ref, 0).Info().m_iTransientMarks > 0;
    // A file with marks is read as it is, since the marks belong to the recording; others are
    // searched in the copy made with 1.0f.
    const TSoundFile loud(recording, 1.0f), &file = bKnown ? recording : loud;
    CReport report(bJson, { "time", "strength" });
    for (const CTransient& transient : GetVisibleTransients(file))
        report.Add({ double(transient.m_llPosition) / file.m_dFs, double(transient.m_fStrength) });
    report.Print();
}

// ---- Pitch, and notes of one voice

static constexpr float kReference = 440.0f;
// The vector holds plain pointers, so deleting it alone would leak the events. They go first, then
// the vector.
struct TDeleteEvents
{
    void operator()(CPliantPitchEvents* p) const
    {
        DeleteEvents(*p);
        delete p;
    }
};

// Returns pitch, confidence and note events in one list that the caller owns. pOnsets may be null,
// as for the pitch command; for notes it holds the transients at which they may begin.
static std::unique_ptr<CPliantPitchEvents, TDeleteEvents> FindPitch(const TSoundFile& file, CTransients* pOnsets)
{
    std::unique_ptr<CPliantPitchEvents, TDeleteEvents> pEvents(WithProgress([&]() -> CPliantPitchEvents* {
        CAKFAnalysisResults results;
        float fReference = kReference;
        bool bCancelled = false, bFailed = false;
        VXDSPServiceAnalyzePitchForFile(bCancelled, file.m_Ref, false, &results, pOnsets, false, true, nullptr, 0.0f,
                                        fReference);
        // Without a chunk of notes there is no list, and the null pointer becomes a failure below.
        return results.m_pNoteChunk
                   ? CPliantPitchEvent::ConvertChunkToVector(*results.m_pNoteChunk, fReference, bFailed)
                   : nullptr;
    }));
    // Comes before the test for null, so that missing library files don't also cause the general
    // message.
    if (LibraryFilesAreMissed())
        throw TFailure(""); // the log has told the reason
    if (!pEvents)
        throw TFailure("the pitch can't be analysed");
    return pEvents;
}

static void AnalyzePitch(const TSoundFile& file, bool bJson)
{
    CReport report(bJson, { "time", "frequency", "confidence" });
    const auto pEvents = FindPitch(file, nullptr);
    // Pitch and confidence are separate events. A pitch is remembered here, and the confidence
    // that follows completes the row, with its own time. Before the first pitch the frequency is
    // 0.
    double dHz = 0.0;
    for (CPliantPitchEvent const* pEvent : *pEvents)
        if (pEvent->IsKind(CPliantPitchEvent::eKindPitch)) {
            const double dNote = double(pEvent->Value());
            // From keys to Hz: 69 is the reference of 440, and 81, an octave higher, is 880.
            // Values of 0 or less mean that there is no pitch.
            dHz = dNote > 0.0 ? double(kReference) * std::exp2((dNote - 69.0) / 12.0) : 0.0;
        } else if (pEvent->IsKind(CPliantPitchEvent::eKindConfidence))
            report.Add({ double(pEvent->Position()) / file.m_dFs, dHz, std::max(0.0, double(pEvent->Value())) });
    report.Print();
}

// Position and length are frames of the analysed file. The velocity stays fractional and can leave
// its range until AnalyzeNotes rounds and limits it.
struct TNote
{
    long long m_llPosition, m_llLength;
    int m_iNote;
    double m_dVelocity; // 0 to 127
};

// Keeps transients at which the sound gets brighter at once, because only new notes do that; vibrato and changes of the
// bow have transients, too. It compares the levels of the sound's first differences on both sides. A string that is
// plucked again was bright before: there the third differences tell more, but a blown note still unfolds after its
// start, and a key that is released clicks while the sound fades.
static void KeepNewNotes(const TSoundFile& file, CTransients& transients)
{
    // The sound is compared from 5 to 25 ms after the transient with the same span before it, or
    // up to 15 ms for the third differences. The 5 ms on either side are left out, because the
    // transient itself lies there.
    static constexpr double kNear = 0.005, kFar = 0.025, kFarAgain = 0.015, kUnfolds = 0.075; // seconds
    static constexpr double kBrighter = 6.3, kBrighterAgain = 4.0;                            // 8 and 6 dB
    long long llFrames = 0;
    const std::unique_ptr<float[]> pSound(CAudioFileIO(file.m_Ref, 0).CreateMonoBuffer(llFrames, 0, 0));
    // Sums the squared differences between two times around llFrom. The third difference reads
    // three samples back, so i starts at 3 or later, and the end stops at the last frame. A window
    // outside the file is empty and gives 0.
    const auto Energy = [&](bool bAgain, long long llFrom, double dStart, double dEnd) {
        double dEnergy = 0.0;
        for (long long i = std::max(llFrom + std::llround(dStart * file.m_dFs), 3LL),
                       n = std::min(llFrom + std::llround(dEnd * file.m_dFs), llFrames);
             i < n; ++i) {
            const double d = double(pSound[i]) - double(pSound[i - 1]);
            // With d written out, this is x[i] - 3 x[i-1] + 3 x[i-2] - x[i-3], which favours high
            // frequencies more than d does.
            const double dThird = d - 2.0 * double(pSound[i - 1]) + 3.0 * double(pSound[i - 2]) - double(pSound[i - 3]);
            dEnergy += std::pow(bAgain ? dThird : d, 2.0);
        }
        return dEnergy;
    };
    // Compares energies, so dTimes is a ratio of powers. At the start of a file the window before
    // is empty, and the test holds for whatever follows.
    const auto Rises = [&](bool bAgain, long long ll, double dFar, double dTimes) {
        return Energy(bAgain, ll, kNear, dFar) >= dTimes * Energy(bAgain, ll, -dFar, -kNear);
    };
    CTransients notes;
    for (CTransient t : transients) {
        const long long ll = t.m_llPosition;
        // True within 75 ms of the last note that was kept, which is 3600 frames at 48 kHz.
        // Transients that were dropped don't count. The list has to be in order of time.
        const bool bUnfolds = !notes.empty() && double(ll - notes.back().m_llPosition) < kUnfolds * file.m_dFs;
        // Either the first differences rise by 8 dB, or the third ones by 6 dB. The second way is
        // closed while a note unfolds, and the factor of 1.0 closes it when the sound fades, as
        // after a released key.
        if (Rises(false, ll, kFar, kBrighter) ||
            (!bUnfolds && Rises(false, ll, kFar, 1.0) && Rises(true, ll, kFarAgain, kBrighterAgain))) {
            t.m_fStrength = 1.0f; // weak transients would begin no note
            notes.push_back(t);
        }
    }
    transients = std::move(notes);
}

static constexpr double kSoftest = -70.0; // dB; velocity 0

static std::vector<TNote> FindNotesOfOneVoice(const TSoundFile& file)
{
    CTransients onsets = GetVisibleTransients(file);
    // Has to happen before the pitch analysis, which would otherwise split notes at vibrato and
    // changes of the bow.
    KeepNewNotes(file, onsets);
    const auto pEvents = FindPitch(file, &onsets);
    std::vector<TNote> vNotes;
    for (CPliantPitchEvent const* p : *pEvents) {
        float fLevel = 0.0f;
        if (!p->IsKind(CPliantPitchEvent::eKindNote))
            continue;
        p->FloatValueForKey(kKey_PN_Energy, fLevel);
        // Levels in dB become velocities in a straight line: 0 dB is 127, -35 dB is 63.5 and -70
        // dB is 0.
        vNotes.push_back(
            { p->Position(), p->Length(), int(std::lround(p->Value())), 127.0 * (1.0 - double(fLevel) / kSoftest) });
    }
    return vNotes;
}

static std::vector<TNote> FindNotesOfChords(const TSoundFile& file)
{
    CFileRef ref = file.m_Ref;
    const VXDSPEvents events = WithIndicator(
        [&](unsigned long uProgress) { return VXDSPNoteFinderService(ref, 1024).compileEvents(uProgress); });
    std::vector<TNote> vNotes;
    // Times 10, the highest velocity of 12 becomes 120, close to the top of the scale that the
    // notes of one voice use.
    for (VXDSPEvent const& e : events) // this finder's velocities end at 12
        vNotes.push_back({ e.m_llPosition, e.m_llLength, e.m_u8Data1, 10.0 * double(e.m_u8Data2) });
    return vNotes;
}

// Removes notes that are the hum of the mains, or any other sound in the background
static void LeaveOutHum(std::vector<TNote>& vNotes)
{
    static constexpr double kHum = -42.0; // dB below the loudest note
    double dLoudest = 0.0;
    for (TNote const& note : vNotes)
        dLoudest = std::max(dLoudest, note.m_dVelocity);
    // 42 of the scale's 70 dB are 76.2 steps of velocity: if the loudest note has 100, those below
    // 23.8 go. An empty list stays empty.
    std::erase_if(vNotes, [=](TNote const& note) { return note.m_dVelocity < dLoudest - 127.0 * kHum / kSoftest; });
}

static void AnalyzeNotes(const TSoundFile& recording, bool bJson)
{
    const TSoundFile file(recording, 1.0f);
    std::vector<TNote> vNotes = IsOneVoice(file) ? FindNotesOfOneVoice(file) : FindNotesOfChords(file);
    // Has to come before the velocities are limited, because notes raised to 1 would look closer
    // to the loudest than they are. The gain doesn't matter here, since it shifts all notes alike.
    LeaveOutHum(vNotes);
    // Notes that start together are ordered by key, so that a chord is always listed from its
    // lowest note up.
    std::sort(vNotes.begin(), vNotes.end(), [](TNote const& a, TNote const& b) {
        return std::pair(a.m_llPosition, a.m_iNote) < std::pair(b.m_llPosition, b.m_iNote);
    });
    CReport report(bJson, { "start", "length", "note", "velocity" });
    // The analysed copy has been made louder, and this is its gain in steps of velocity. With 14
    // dB it is 25.4, so a note measured at 100 is reported as 75. The lower limit is 1, because
    // MIDI takes a note-on of velocity 0 for a note-off.
    const double dLouder = -127.0 * file.m_dGain / kSoftest;
    for (TNote const& note : vNotes)
        report.Add({ double(note.m_llPosition) / file.m_dFs, double(note.m_llLength) / file.m_dFs, double(note.m_iNote),
                     std::clamp(std::round(note.m_dVelocity - dLouder), 1.0, 127.0) });
    report.Print();
}

// ---- Loudness

static void AnalyzeLoudness(const TSoundFile& file, bool bJson)
{
    CSoundReader sound(file.m_Ref.GetPath());
    // The meter looks for maxima once per piece
    const long lChannels = sound.Channels(), lPiece = std::max(long(file.m_dFs / 100.0), 1L);
    // Has to come before kLayouts is indexed with the number of channels: 3 and 5 have no layout
    // there.
    if (lChannels == 3 || lChannels == 5 || lChannels > long(VXDSPMeteringService::kMaxChannels))
        throw TFailure("can't tell which speakers " + std::to_string(lChannels) + " channels are for");
    static constexpr TAudioBusFormat kLayouts[] = { kBusNone, kBusMono, kBusStereo, kBusNone, kBusQuad,
                                                    kBusNone, kBus51,   kBus61,     kBus71 };
    sound.ArrangeFor(kLayouts[lChannels]);
    using M = VXDSPMeteringService;
    // Loudness and peaks have separate meters, because the silence that is added at the end for
    // the peaks must not count as part of the sound's loudness.
    M meter(unsigned(lChannels), float(file.m_dFs), lPiece, M::kLoudness | M::kIntegrated | M::kRange);
    M peaks(unsigned(lChannels), float(file.m_dFs), lPiece, M::kTruePeak);
    std::vector<std::vector<float>> vPiece(sound.Channels(), std::vector<float>(lPiece));
    std::vector<float*> vpPiece;
    for (auto& v : vPiece)
        vpPiece.push_back(v.data());
    CProgress progress;
    long lDone = 0;
    // The last piece is usually shorter, so the meters get n frames and not lPiece. Reading 0
    // frames ends the loop.
    while (const long n = sound.Read(vpPiece.data(), lChannels, lPiece)) {
        meter.Process(vpPiece.data(), lChannels, n);
        peaks.Process(vpPiece.data(), lChannels, n);
        progress.Show(double(lDone += n) / double(sound.Frames()));
    }
    std::vector<float> vSilence(64); // pushes the last peaks through the meter
    // All channels can share one buffer of zeros, because the meter just reads it.
    std::fill(vpPiece.begin(), vpPiece.end(), vSilence.data());
    peaks.Process(vpPiece.data(), lChannels, long(vSilence.size()));

    // Both the value for sounds that are too short and the limit up to which nothing counts as
    // measured, so short and silent sounds are shown alike.
    static constexpr float kSilence = -70.0f;
    // Counts the frames that were really read. At 48 kHz, 0.4 seconds are 19200 of them.
    const auto LastsFor = [&](double dSeconds) { return lDone >= std::lround(dSeconds * file.m_dFs); };
    const struct
    {
        char const *m_pKey, *m_pName, *m_pUnit;
        float m_fValue, m_fNone; // values up to m_fNone mean: not measured
    } aValues[] = {
        { "integrated", "integrated", "LUFS", LastsFor(0.4) ? meter.GetIntegrated() : kSilence, kSilence },
        { "range", "range", "LU", meter.GetRange(), -1.0f },
        { "maxMomentary", "loudest 0.4 s", "LUFS", LastsFor(0.4) ? meter.GetMaxMomentary() : kSilence, kSilence },
        { "maxShortTerm", "loudest 3 s", "LUFS", LastsFor(3.0) ? meter.GetMaxShortTerm() : kSilence, kSilence },
        { "truePeak", "true peak", "dBTP", peaks.GetMaxTruePeakValueOfAllChannels(), M::kNoPeak },
    };
    std::string sJson;
    for (const auto& value : aValues) {
        char acNumber[32] = "null";
        // A value equal to its limit is missing, too. The range has its limit at -1, so that a
        // range of 0, a sound of constant loudness, still counts as measured.
        const bool bThere = value.m_fValue > value.m_fNone;
        if (bThere)
            std::snprintf(acNumber, sizeof acNumber, "%.2f", double(value.m_fValue));
        // JSON is collected and printed in one piece after the loop, with null for missing values;
        // the table is printed line by line, with a dash and no unit.
        if (bJson)
            sJson += std::string(sJson.empty() ? "{\"" : ",\"") + value.m_pKey + "\":" + acNumber;
        else
            std::printf("%-14s %7s %s\n", value.m_pName, bThere ? acNumber : "-", bThere ? value.m_pUnit : "");
    }
    if (bJson)
        std::printf("%s}\n", sJson.c_str());
    // Goes to stderr, so that programs that read the JSON aren't disturbed. The true peak is still
    // valid for such a sound.
    if (!LastsFor(0.4))
        std::fprintf(stderr, "vxhost: loudness is measured over 0.4 seconds, and this sound is shorter\n");
}

static void Analyze(const std::vector<std::string>& vWords)
{
    // A new analysis needs a row here, and its name in the texts of kAnalyzeCommand, which are
    // written by hand.
    static constexpr struct
    {
        char const* m_pName;
        void (*m_pfnRun)(const TSoundFile&, bool bJson);
    } kAnalyses[] = {
        { "tempo", AnalyzeTempo }, { "transients", AnalyzeTransients }, { "pitch", AnalyzePitch },
        { "notes", AnalyzeNotes }, { "loudness", AnalyzeLoudness },
    };
    const CArguments arguments(vWords, { "json" });
    if (arguments.Plain().size() > 2)
        throw TUsageError("analyze takes one sound file at a time");
    if (arguments.Plain().size() != 2)
        throw TUsageError("analyze needs what to look for and a sound file: vxhost analyze tempo FILE.wav");
    // Collects the names that were passed over; they are needed only if none matches.
    std::string sKnown;
    for (const auto& analysis : kAnalyses) {
        // The file is opened only after the name has matched, so a mistyped name is reported
        // without reading anything. The TSoundFile lives until the analysis returns.
        if (arguments.Plain()[0] == analysis.m_pName)
            return analysis.m_pfnRun(TSoundFile(arguments.Plain()[1]), arguments.Has("json"));
        sKnown += (sKnown.empty() ? "" : ", ") + std::string(analysis.m_pName);
    }
    throw TUsageError("can't analyze '" + arguments.Plain()[0] + "'; there are " + sKnown);
}

const TCommand kAnalyzeCommand = { "analyze", "tempo|transients|pitch|notes|loudness FILE [--json]", Analyze,
                                   "Tells what a sound file holds. Times are seconds.\n"
                                   "tempo                      beats per minute\n"
                                   "transients                 where sounds begin, and how strongly\n"
                                   "pitch                      of one voice: frequency (0: none) and how sure it is, "
                                   "0 to 1\n"
                                   "notes                      start, length, key (60 is C3) and velocity\n"
                                   "loudness                   as EBU R 128 measures it, and the true peak\n"
                                   "--json                     for programs\n" };
