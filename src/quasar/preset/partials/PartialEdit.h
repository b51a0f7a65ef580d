#pragma once
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/zones/QuasarZone.h"
#include <cmath>

namespace QuasarSharedLib2 {

// Copies of the data that an edit of a zone's partials changes
struct PartialDraft
{
    QuasarZone& m_Zone;
    QuasarAudioLib2::QsaFile m_Qsa; // partials and pitch
    // The zone's markers and otherMarkers. Both belong to the same sound, so both follow an edit
    WarpPoints m_Markers, m_OtherMarkers;
    bool m_bFitEnd = false; // the last marker goes to where the sound ends

    template <class F> void forBothMarkers(F&& f)
    {
        f(m_Markers);
        f(m_OtherMarkers);
    }
};

// An edit, with the edit mutex held. Edits call each other: the outermost one makes the copies, and when it ends the
// engine gets them all in one moment. If it ends by an exception the zone stays as it was.
class PartialEdit
{
public:
    explicit PartialEdit(QuasarAdditiveUtils& utils) : PartialEdit(utils, kLocked) { begin(utils.currentZone()); }
    PartialEdit(QuasarAdditiveUtils& utils, QuasarZone& zone) : PartialEdit(utils, kLocked) { begin(&zone); }
    PartialEdit(QuasarAdditiveUtils& utils, int iSource, int iZone) : PartialEdit(utils, kLocked)
    {
        begin(utils.zoneAt(iSource, iZone));
    }
    PartialEdit(PartialEdit const&) = delete;
    ~PartialEdit();

    explicit operator bool() const { return m_Utils.m_pDraft != nullptr; } // false: there is no analysis
    PartialDraft* operator->() const { return m_Utils.m_pDraft.get(); }
    QuasarAudioLib2::ZoneAdditiveData& data() const { return *m_Utils.m_pDraft->m_Qsa.additiveData; }
    QuasarAudioLib2::Envelope& partial(int i) const { return data().partialEnvelopes[size_t(i)]; }
    QuasarAudioLib2::Envelope& pitch() const { return m_Utils.m_pDraft->m_Qsa.pitchOffset; }
    QuasarAudioLib2::Envelope& weights(int i) const { return m_Utils.weightsOf(m_Utils.m_pDraft->m_Zone, i); }
    int count() const { return data().numPartials; }
    float duration() const; // of the longest partial, in use or not
    void followEnd(float fOldEnd, float fNewEnd) const;

private:
    enum ELocked { kLocked };
    PartialEdit(QuasarAdditiveUtils& utils, ELocked);
    void begin(QuasarZone* pZone);

    QuasarAdditiveUtils& m_Utils;
    std::unique_lock<std::recursive_mutex> m_Lock;
    const bool m_bOutermost;
    const int m_iExceptions;
};

inline constexpr float kCandidateTime = 1.0f / 65.0f; // seconds; a view's candidates are 1 to 2 of these apart
inline constexpr float kSamePoint = 0.5f * kCandidateTime;
inline constexpr float kMostPoints = 16384.0f; // of a curve that is drawn: more than any screen has

// Ranges of a partial's rows: level, pitch, pan
struct TRowRange
{
    float m_fMin, m_fMax;
};
inline constexpr TRowRange kRowRanges[3] = { { 0.0f, 100000.0f }, { -1000.0f, 1000.0f }, { 0.0f, 1.0f } };

// Levels change evenly on a cubic scale
inline float cubeRoot(float f) { return f > 0.0f ? std::cbrt(f) : 0.0f; }
inline float cube(float f) { return f > 0.0f ? f * f * f : 0.0f; }

void fadeOut(QuasarAudioLib2::Envelope& partial, int iLast); // the last point becomes silent

} // namespace QuasarSharedLib2
