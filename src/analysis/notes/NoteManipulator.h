#pragma once
#include "analysis/notes/NoteIdentifier.h"
#include "platform/Shared.h"
#include <memory>
#include <mutex>
#include <shared_mutex>

inline namespace vxdsp {

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter" // their names say what an override gets

// A user's edits of the notes of a recording, and what renderers need of them. This base class changes nothing and is
// used where there are no edits. A note is given by its place in the list of DataForKind.
class CPliantManipulator
{
public:
    using iterator = CPliantPitchEvents::iterator;

    virtual ~CPliantManipulator() = default;
    // For the notes of a region, from the events of its file; both ends -1: the whole file. bIdentify: finds the notes;
    // otherwise takes those among the events. The last number has no effect.
    static CPliantManipulator* Create(CPliantPitchEvents const* pEvents, long long llStart, long long llEnd, float fFs,
                                      CTransients const* pOnsets, bool bIdentify, int);

    // The region has other ends now: its frames are those of the new range, notes and edits stay
    virtual void InitWithRange(CPliantPitchEvents const* pEvents, long long llStart, long long llEnd) {}
    // Frees the frames of a region that isn't used at present, and brings them back; notes and edits stay
    virtual void JettisonPitchData() {}
    virtual void RestorePitchData(CPliantPitchEvents const* pEvents) {}

    virtual void SetTranspose(float fSemitones) {} // of all notes
    virtual void SetTranspose(float fSemitones, iterator note) {}
    virtual void SetVibratoIntensity(float f, iterator note) {}           // 0 as recorded, -1 none
    virtual void SetDrift(float fSemitones, iterator note, int iWhich) {} // 0 at the start, 1 at the end
    virtual void SetSlurIntensity(float f, iterator note) {}
    virtual void SetVolume_dB(float fdB, iterator note) {}
    virtual void SetFormantShift(float fSemitones, iterator note) {}
    virtual float Transpose() const { return 0.0f; } // as set last
    virtual float TransposeAt(iterator note) const { return 0.0f; }
    virtual float VibratoIntensityAt(iterator note) const { return 0.0f; }
    virtual bool NoteHasSlur(CPliantPitchEvent const* pNote) const { return false; }
    virtual bool IsPitched(iterator note) const { return false; }
    virtual float EnergyForRangeOfNote(iterator note) const { return 0.0f; } // dB; -100: not known

    virtual CPliantPitchEvents& DataForKind(CPliantPitchEvent::eEventKinds eKind) { return m_vEmpty; }
    // Call AnalyzeNote with the new note before you edit it. A length of 0 splits the note at llPosition.
    virtual bool InsertNoteAt(long long llPosition, long long llLength) { return false; }
    virtual bool InsertNoteFromData(std::vector<char> const& vData) { return false; }
    virtual bool DeleteNoteAt(long long llPosition) { return false; }
    virtual bool DeleteNoteAt(iterator& note) { return false; } // note is the next one then
    virtual std::vector<char> DataOfNote(iterator note) const { return {}; }
    // Copies of the notes without their named values; they belong to the caller
    virtual CPliantPitchEvents* VectorWithNotes() const { return nullptr; }
    // Takes over the notes that lie within the frames. False: there were none, and nothing has changed.
    virtual bool ReplaceNotes(CPliantPitchEvents& notes) { return false; }
    virtual bool InsertNotes(CPliantPitchEvents& notes) { return false; }
    // Measures a note that was put in or moved, and whether it glides into the next one
    virtual bool AnalyzeNote(CPliantPitchEvent* pNote) { return false; }
    // Finds all notes again. The values also hold for notes that are found later, in any file.
    virtual void IdentifyNotes(float fGracePeriod, float fSearchInterval, float fSearchStep, float fConfidence, bool) {}
    virtual int ManipulatorKind() const { return 2; }

    // For renderers, on the audio thread: pitch offsets in semitones, gains and formant shifts for frames that lie
    // dStep apart in the file, from dSource on. False: there is nothing to do.
    virtual bool FillOffsetBuffer(float* pOffsets, float* pGains, float* pFormants, int iFrames, double dSource,
                                  double dStep) const;
    virtual float TransposeAtRange(long long llPosition, long long llLength) const { return 0.0f; }
    // The offset at a position, and the range around it where it holds
    virtual float OffsetAtPosWithValidity(double dPosition, long long& llFrom, long long& llTo) const { return 0.0f; }

    // The part of a note that an editor plays to the user: a position in it, its pitch and the new one in semitones.
    // llPosition below 0: none.
    void SetPitchPreviewPosAndTranspose(long long llPosition, float fFrom, float fTo)
    {
        m_fPreviewTranspose = fTo - fFrom;
        m_llPreviewPosition = llPosition;
    }
    long long PreviewPosition() const { return m_llPreviewPosition; }
    float PreviewTranspose() const { return m_fPreviewTranspose; }

protected:
    CPliantPitchEvents m_vEmpty;

private:
    TShared<long long> m_llPreviewPosition{ -1 };
    TShared<float> m_fPreviewTranspose{ 0.0f };
};

// The notes and frames of a region. They belong to this object; TakeNotes hands the notes over. Edits come from one
// thread, while another one may render.
class CPliantManipulatorConcrete final : public CPliantManipulator
{
public:
    CPliantManipulatorConcrete(CPliantPitchEvents const* pEvents, long long llStart, long long llEnd, float fFs,
                               CTransients const* pOnsets, bool bIdentify, int = -1);
    ~CPliantManipulatorConcrete() override;

    void InitWithRange(CPliantPitchEvents const* pEvents, long long llStart, long long llEnd) override;
    void JettisonPitchData() override;
    void RestorePitchData(CPliantPitchEvents const* pEvents) override;
    void SetTranspose(float fSemitones) override;
    void SetTranspose(float fSemitones, iterator note) override;
    void SetVibratoIntensity(float f, iterator note) override { Edit(note, kKey_PN_Vibrato, f); }
    void SetDrift(float fSemitones, iterator note, int iWhich) override;
    void SetSlurIntensity(float f, iterator note) override { Edit(note, kKey_PN_Slur, f); }
    void SetVolume_dB(float fdB, iterator note) override { Edit(note, kKey_PN_Volume, fdB); }
    void SetFormantShift(float fSemitones, iterator note) override { Edit(note, kKey_PN_FormantShift, fSemitones); }
    float Transpose() const override { return m_fTranspose; }
    float TransposeAt(iterator note) const override { return ValueOf(**note, kKey_PN_Transpose); }
    float VibratoIntensityAt(iterator note) const override { return ValueOf(**note, kKey_PN_Vibrato); }
    bool NoteHasSlur(CPliantPitchEvent const* pNote) const override;
    bool IsPitched(iterator note) const override;
    float EnergyForRangeOfNote(iterator note) const override;
    CPliantPitchEvents& DataForKind(CPliantPitchEvent::eEventKinds eKind) override;
    bool InsertNoteAt(long long llPosition, long long llLength) override;
    bool InsertNoteFromData(std::vector<char> const& vData) override;
    bool DeleteNoteAt(long long llPosition) override;
    bool DeleteNoteAt(iterator& note) override;
    std::vector<char> DataOfNote(iterator note) const override;
    CPliantPitchEvents* VectorWithNotes() const override;
    bool ReplaceNotes(CPliantPitchEvents& notes) override;
    bool InsertNotes(CPliantPitchEvents& notes) override;
    bool AnalyzeNote(CPliantPitchEvent* pNote) override;
    void IdentifyNotes(float fGracePeriod, float fSearchInterval, float fSearchStep, float fConfidence, bool) override;
    int ManipulatorKind() const override { return 1; }
    bool FillOffsetBuffer(float* pOffsets, float* pGains, float* pFormants, int iFrames, double dSource,
                          double dStep) const override;
    float TransposeAtRange(long long llPosition, long long llLength) const override;
    float OffsetAtPosWithValidity(double dPosition, long long& llFrom, long long& llTo) const override;

    // Make notes without a pitch, marked by kKey_PN_NonTonal, that last from one transient to the next: for a list of
    // transients, and for those outside of the notes. They belong to the caller.
    static void ConvertTransientsToEvents(CTransients const& transients, CPliantPitchEvents& out);
    void IdentifyNonTonalEvents(CPliantPitchEvents& out) const;

    CPliantPitchEvents TakeNotes() { return std::exchange(m_vNotes, {}); }

private:
    struct TCorrection
    {
        float m_fOffset = 0.0f, m_fGain = 1.0f, m_fFormant = 0.0f;
    };
    static constexpr float kNoNote = -1e9f;
    // One frame, as renderers read it
    struct TRendered
    {
        long long m_llPosition = 0;
        TShared<float> m_fOffset{ 0.0f }, m_fGain{ 1.0f }, m_fFormant{ 0.0f };
        TShared<float> m_fTranspose{ kNoNote }; // of the note at this frame
    };
    using TCorrections = std::vector<TCorrection>;

    static float ValueOf(CPliantPitchEvent const& note, std::string_view sKey)
    {
        float f = 0.0f;
        note.FloatValueForKey(sKey, f);
        return f;
    }
    void Load(CPliantPitchEvents const& events, bool bNotes);
    void Edit(iterator note, std::string_view sKey, float fValue);
    void Identify();
    void SortNotes();
    CNoteIdentifier Identifier() const { return { m_vFrames, m_fFs, m_Onsets, CNoteIdentifier::ChosenSettings() }; }
    void JoinNotes(CPliantPitchEvents added);
    void LookForGlide(CPliantPitchEvent& first, CPliantPitchEvent const& second) const;
    CPliantPitchEvent* NoteAt(CPliantPitchEvents const& notes, long long llPosition) const;

    // Corrections of the frames; Recalculate makes them again for all notes
    void Recalculate();
    void CorrectPitch(size_t uNote, TCorrections& corrections) const;
    void CorrectGlide(CPliantPitchEvent const& note, TCorrections& corrections) const;
    void CorrectLevel(size_t uNote, TCorrections& corrections) const;
    long long AttackOf(CPliantPitchEvent const& note) const;
    CPliantPitchEvent const* Previous(size_t uNote) const; // the one that glides into this note, or null
    CPliantPitchEvent const* Next(size_t uNote) const;

    float m_fFs;
    long long m_llStart, m_llEnd; // of the region; both -1: everything
    CTransients m_Onsets;
    float m_fTranspose = 0.0f;
    CPliantPitchEvents m_vNotes, m_vIdentifiedNotes;
    std::vector<TNoteFrame> m_vFrames;
    std::vector<CPliantPitchEventConcrete> m_vFrameEvents;
    CPliantPitchEvents m_vPitch, m_vConfidence, m_vEnergy; // in order of position
    std::vector<TRendered> m_vRendered;                    // by pitch frame
    mutable std::shared_mutex m_Mutex;                     // locked exclusively while the frames are replaced
};
}

#pragma GCC diagnostic pop
