#pragma once
#include "framework/BasicFXHost.h"
#include "instruments/vela2/Vela2Backplane.h"
#include "platform/HandOver.h"
#include <initializer_list>

inline namespace vxdsp {

// Effects of parameters beside the sound: on other parameters, menu entries, the points of the vector envelope. They
// only need the parameters' values, and run on whichever thread turned the knob.
class CVela2Controls
{
public:
    static constexpr long kPoints = long(TVela2Points::kPoints);
    struct TVectorSegData
    {
        TShared<float> fX{ 0.66667f }, fY{ 0.57735f }; // in the triangle of the oscillators: 0 to 1, 0 to 1.1547
        TShared<float> fPadX{ 0.0f }, fPadY{ 0.0f };   // -1 to 1
        TShared<float> fTime{ 500.0f };                // ms, of the segment before the point
    };

    explicit CVela2Controls(CBasicFXHost* pHost) : m_pParams(pHost) {}

    void ControlChange(long lParam, float fValue);
    void CheckDoubleSliders(); // after a setting was loaded: pairs may have crossed

    // Vector envelope. After a change to the points call SetVectorData.
    TVectorSegData m_atVecSegData[kPoints];
    TVectorSegData m_Fixed; // sounds in place of the envelope while that doesn't play
    void SetVectorData();
    void SetVectorFaders();                                    // the parameters show the selected point
    bool VecEnvInsertBreakpoint(long lPoint, float fFraction); // into the segment behind the point
    bool VecEnvDeleteBreakpoint(long lPoint);
    long GetSelectedPoint() const { return m_lSelected; }
    long GetVecEnvEndSeg() const;
    // The time of the segment before a point, as text. lPoint 0: the way back to the loop's start. If the loop has a
    // rate of its own, its times are shown as shares of it.
    bool GetVecEnvTimeString(long lPoint, char* pValue, unsigned long uValue, char* pUnit, unsigned long uUnit) const;

    // The mix lies in a triangle, so that X leaves Y only a part of its range. fTolerance: how far outside a value
    // may lie and stay as it is.
    static constexpr float kInTriangle = 0.001f;
    static float InTriangle(float fX, float fY, float fTolerance = 0.0f);
    static void OscLevelsFromXY(float fX, float fY, float* pLevels);
    static float GetXFromOscLevels(float const* pLevels) { return 1.0f - pLevels[1]; }
    static float GetYFromOscLevels(float const* pLevels)
    {
        return (pLevels[0] - 0.5f * (1.0f - pLevels[1]) + 0.5f) * 1.1547005f; // 2 / sqrt(3)
    }

protected:
    THandOver<TVela2Points> m_Points;
    TShared<float> m_fLoopPeriod{ 0.0f }; // ms, while the loop follows the tempo
    bool m_bSurround = false;

private:
    void Edit(long lPoint, float fFraction); // see TVela2Points::TEdit
    float Value(long lParam) const;
    void SetValue(long lParam, float fValue, long lMode = CCTRLController::kModeHost) const;
    float Stepped(long lParam, float fValue) const; // the nearest value that the parameter can have

    void FollowUnison();
    void ShowAllowed(long lRoute, bool bTargets) const;
    void SetPoint(TShared<float> TVectorSegData::*pField, TShared<float>& fixed, bool bOfEnvelope, float fValue);
    void SetTime(float fTime);
    void ShowTime(float fTime) const;
    void MovePoint(float fTime);
    void LimitSegments(long lEnd) const;
    void SetVectorMode(long lMode);
    void FixVecEnvTimeScale();
    float GetInvLoopDuration() const;
    bool IsInLoop(long lPoint) const;

    void RandomizeParameterValues();
    void RandomizeAll(std::initializer_list<std::pair<long, long>> except) const;
    void Randomize(std::initializer_list<long> params) const;
    void RandomizePoints(std::initializer_list<long> params);
    void ShuffleTimes();

    CBasicFXHost* const m_pParams;
    TShared<long> m_lSelected{ 1 };
    TShared<TVela2Points::TEdit> m_aEdits[TVela2Points::kEdits];
    TShared<uint32_t> m_uEdits{ 0 };
    TShared<bool> m_bVecMix{ true }, m_bVecXY{ true }, m_bPolyUnison{ false };
    TShared<bool> m_bShows{ false }; // parameters are only being shown: they change no points
};
}
