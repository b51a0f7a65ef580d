#pragma once
#include "framework/Gen.h"

inline namespace vxdsp {

// Attack and decay as Bezier curves in the unit square: x is the time within the segment, y the level. Holds at a point
// of the decay while the note is held, unless it runs freely.
class CBezierEnv : public CGen
{
public:
    enum ESegment : long { kAttack, kDecay, kFinished = 3 };
    enum EVelocityMode : long { kAttackTime, kAttackCurve, kDecayTime, kDecayCurve };

    CBezierEnv(CProcData& procData, long lIndex);
    using CGen::SetOutput;
    void SetOutput(long lIndex, float* pBuffer) override { m_pOutput = lIndex == 0 ? pBuffer : m_pOutput; }
    void Reset() override;
    void Process(long lCount, long, ICGen** ppEnvelopes) override; // the envelopes one by one
    void Start() override;
    void Stop() override { m_lGate = kReleased; }
    // bOnesWhenStraight: if both inner points of the decay have the same x, the decay outputs ones
    virtual void BezierProcess(bool bOnesWhenStraight);
    // Skips fBlocks control blocks whose output nobody reads; exact to about one block
    void Skip(float fBlocks);

    // lWhich: 0 attack, 1 decay, 2 sustain from the start of the decay, 5 and 6 decay and sustain from the start of the
    // note; fTime: milliseconds
    void SetEnvTime(long lWhich, float fTime);
    // lWhich: 0 attack, 1 decay, 4: x counts on the time of both together, and sets the one in which it lies
    float SetEnvX1(long lWhich, float x) { return SetInnerX(m_afP1x, lWhich, x); }
    float SetEnvX2(long lWhich, float x) { return SetInnerX(m_afP2x, lWhich, x); }
    // Converts an x on the time of both: sets pPair[0] for the attack or pPair[1] for the decay
    void SetEnvAD(float* pPair, float x) const;
    void SetStart(float fVelocity) { m_fVelocity = fVelocity; }
    bool GetSignal() const { return m_lSegment == kAttack || m_lSegment == kDecay; }
    float GetSustainLevel() const;
    void GetGraphData(float*, long, long) {}

    // Owners set these. Points of the curves by segment; the third entries are unused.
    float m_afP0x[3] = { 0.0f, 0.0f, 0.0f }, m_afP1x[3] = { 0.5f, 0.5f, 0.5f }, m_afP2x[3] = { 0.5f, 0.5f, 0.5f },
          m_afP3x[3] = { 1.0f, 1.0f, 1.0f };
    float m_afP0y[3] = { 0.0f, 1.0f, 0.0f }, m_afP1y[3] = { 0.5f, 0.5f, 0.5f }, m_afP2y[3] = { 0.5f, 0.5f, 0.5f },
          m_afP3y[3] = { 1.0f, 0.0f, 0.0f };
    long m_lVelocityMode = kAttackTime;
    float m_fVelocityAmount = 0.0f;
    long m_lFreeRunning = 1;
    bool m_bHoldEnd = false;      // stays at the decay's end level instead of going to 0
    float m_fReleaseRatio = 1.0f; // level before a release, divided by the level from which the release went on
    long m_lIndex;

private:
    enum EGate : long { kOff, kHeld, kReleased };
    struct TCubic // polynomial of a curve's four points
    {
        TCubic(float p0, float p1, float p2, float p3);
        float operator()(float t) const // never below 0
        {
            const float f = m_a[0] + t * (m_a[1] + t * (m_a[2] + t * m_a[3]));
            return f > 0.0f ? f : 0.0f;
        }
        float m_a[4];
    };
    struct TCurve
    {
        TCubic x, y;
    };

    TCurve CurveOf(long lSegment) const;
    float SetInnerX(float* pX, long lWhich, float x);
    float StepOf(float fTime) const;
    void SetSustainPlace();
    void ApplyVelocity();
    void Release();

    float* m_pOutput = nullptr;
    float m_t = 0.0f, m_fClock = 0.0f, m_y = 0.0f; // the curve's parameter, time within the segment, last output
    float m_afTime[4] = { 100.0f, 1000.0f, 900.0f, 0.0f };
    float m_afStep[2]; // steps of the clock per control block
    float m_fSustainPlace = 0.9f;
    // Values of the current note, changed by its velocity
    float m_afNoteStep[2], m_afNoteP1x[2], m_afNoteP2x[2], m_afNoteP1y[2], m_afNoteP2y[2];
    float m_fVelocity = 0.0f;
    long m_lGate = kOff, m_lSegment = kFinished;
};

// A single Bezier curve from (0, y0) to (1, y3) as a function of x
class CBezier
{
public:
    virtual ~CBezier() = default;
    float GetValue(float x, float fTolerance) const;

    float m_afX[4] = { 0.0f, 0.5f, 0.5f, 1.0f }, m_afY[4] = { 0.0f, 0.5f, 0.5f, 1.0f };
};
}
