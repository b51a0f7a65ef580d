#pragma once
#include "dsp/blocks/dynamics/BoundGuard.h"
#include "dsp/blocks/mixing/Mixer.h"
#include "dsp/oscillators/envelopes/ADSRrc.h"
#include "dsp/strings/FDString2D.h"
#include "framework/Source.h"

inline namespace vxdsp {

// One string of the bass, with the objects that act on it and two pickups. Notes are fretted; pitches near a fret are
// reached by bending.
class CModelledBassVoice
{
public:
    static constexpr long kObjects = 3, kPickups = 2;

    // The sound is added to pLeft and pRight
    CModelledBassVoice(CProcData& procData, float fOpenNote, float* pLeft, float* pRight);

    void Reset();
    void Start(float fPitch, float fVelocity, long lMode);
    void Stop();
    void Shutdown(long lBlocks) { m_Mixer.Shutdown(lBlocks); }
    bool GetSignal() { return m_Envelope.GetStage() != CADSRrc::kIdle && m_Mixer.GetSignal() && m_String.GetSignal(); }
    void SetNoteDetune(float fSemitones, bool) { m_Tuning.SetValue(fSemitones, !GetSignal()); }
    void SetPitchbend(float fSemitones) { m_Bend.SetValue(fSemitones, !GetSignal()); }
    void SetGlide(float fMilliseconds) { m_Pitch.SetTime(fMilliseconds); }
    void SetPan(float fPan) { m_Mixer.SetPanOffset(fPan); }
    void SetObjectType(long lObject, long lType); // 1 to 18; others: none
    void SetObjectPosition(long lObject, float fPosition);
    void Process(float fBend); // a control block; fBend: of all strings

    CFDString2D m_String;
    CFDExcite2D m_aObjects[kObjects];
    CFDPickup2D m_aPickups[kPickups];
    CMixer m_Mixer; // of the pickups

private:
    void OrderObjects();
    void FindPitch(float fBend);

    float m_fPitch = 0.0f, m_fLevel = 0.0f;
    CAlignedBuffer<float> m_vAudio; // a row for each pickup
    CSource m_Tuning, m_Pitch, m_Bend;
    CADSRrc m_Envelope;
    CBoundGuard m_aGuards[kPickups];
    float m_afPositions[kObjects] = {}; // of the objects; a fret stands elsewhere
    float m_fFretted = 0.0f;            // the note that the string is fretted at
};
}
