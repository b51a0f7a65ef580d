#pragma once
#include "params/NoteValues.h"
#include "params/ScaleControllers.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// Times and rates that run free or locked to the host's tempo, in note values

// A free scale that CDEPHandlePolySync switches to note values. Position, texts and unit then come from the table.
template <class TFree> class TSynced : public TFree
{
public:
    using tSyncEntryData = ::tSyncEntryData;
    static constexpr tSyncEntryData const* m_pDefaultEntryData = CNoteValues::s_aDefault;

    bool GetUnitString(char* pBuffer, unsigned long uSize) override;
    bool MapFaderPosToValue(long lPosition, float& fValue) const override;
    bool MapValueToFaderPos(float fValue, long& lPosition) const override;
    bool MapStringToFaderPos(char const* pText, long& lPosition) override;
    bool MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition) override;
    virtual bool IsSynced() const { return m_bSynced; }
    virtual float GetBarValue() const { return m_Notes.BarValue(); }
    // 0 free, 1 a bar or more, 2 less
    virtual long GetValueType(float fValue) const { return !m_bSynced ? 0 : fValue < GetBarValue() ? 2 : 1; }
    void SetFreePreset(float fPreset); // in the unit of the free scale, whichever is in use
    using TFree::SetFaderPosition;
    void SetFaderPosition(long lPosition, long lMode, CDEPDependency* pSender, long lCause, EventSource eSource,
                          bool bFlag) override
    {
        m_lPositionBefore = -1;
        TFree::SetFaderPosition(lPosition, lMode, pSender, lCause, eSource, bFlag);
    }

protected:
    template <class... TArgs>
    TSynced(CNoteValues const& notes, bool bSynced, TArgs... args) : TFree(args...), m_Notes(notes), m_bSynced(bSynced)
    {}
    void Switch(bool bSynced, bool bConvert); // converts the default, and with bConvert the value, at the host's tempo

private:
    float Converted(float fValue, CNoteValues::TTempo const& tempo) const; // into the unit in use
    void TakePreset(float fBefore);

    CNoteValues m_Notes;
    TShared<bool> m_bSynced;
    // The default on the scale that was left, and what it was converted to. Switching back restores the first, even at
    // another tempo.
    TShared<float> m_fPresetBefore{ 0.0f }, m_fMadePreset{ NAN };
    TShared<long> m_lPositionBefore{ -1 }; // on the scale that was left, until somebody sets another; -1: none
};

// Forwards all conversions to another parameter
class CCTRLForward : public CCTRLController
{
public:
    explicit CCTRLForward(CCTRLController* pFree); // takes ownership
    void SetIndex(long lIndex) override;
    bool GetUnitString(char* pBuffer, unsigned long uSize) override { return m_pFree->GetUnitString(pBuffer, uSize); }
    bool MapFaderPosToValue(long lPosition, float& fValue) const override
    {
        return m_pFree->MapFaderPosToValue(lPosition, fValue);
    }
    bool MapValueToFaderPos(float fValue, long& lPosition) const override
    {
        return m_pFree->MapValueToFaderPos(fValue, lPosition);
    }
    bool MapStringToFaderPos(char const* pText, long& lPosition) override
    {
        return m_pFree->MapStringToFaderPos(pText, lPosition);
    }
    bool MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition) override
    {
        return m_pFree->MapFaderPosToString(pBuffer, uSize, lPosition);
    }

protected:
    std::unique_ptr<CCTRLController> m_pFree;
};

// Any free parameter with note values beside its own scale
class CCTRLSync : public TSynced<CCTRLForward>
{
public:
    // Takes over the free parameter. The other arguments are those of CNoteValues.
    CCTRLSync(CCTRLController* pFree, long lCount, tSyncEntryData const* pTable, float fBarValue, bool bBackwards,
              bool bSynced)
        : TSynced(CNoteValues(lCount, pTable, fBarValue, bBackwards), bSynced, pFree)
    {}
    bool SetSync(bool bSynced, bool bConvert) override;
};

// The power curve with the same switch
class CCTRLPolySync : public TSynced<CCTRLPoly>
{
public:
    CCTRLPolySync(char const* pName, char const* pShortName, char const* pUnit, float fMin, float fMax, long lExponent,
                  long lMaxPosition, CCTRLDelegate* pDelegate, bool bPlusSign, char const* pFormat, long lDigits,
                  float fLinearShare, long lCount, tSyncEntryData const* pTable, float fBarValue, bool bBackwards,
                  bool bSynced)
        : TSynced(CNoteValues(lCount, pTable, fBarValue, bBackwards), bSynced, pName, pShortName, pUnit, fMin, fMax,
                  lExponent, lMaxPosition, pDelegate, bPlusSign, pFormat, lDigits, fLinearShare)
    {}
    bool SetSync(bool bSynced, bool bConvert) override;
};

// An LFO rate with both on one scale: note values (-35 to -1, the longest first), then "DC" (0), then free rates
class CCTRLSyncLfo : public CCTRLController
{
public:
    // bScaled: from 35 free positions on, the note values get as many positions as the free rates
    CCTRLSyncLfo(char const* pName, char const* pShortName, char const* pUnit, float fMin, float fMax,
                 long lFreePositions, CCTRLDelegate* pDelegate, char const* pFormat, long lDigits, bool bScaled);
    void EnableSyncPositions(bool bEnable) { m_bSyncPositions = bEnable; }
    void SetFaderPosition(long lPosition, long lMode, CDEPDependency* pSender, long lCause, EventSource eSource,
                          bool bFlag) override
    {
        m_lShown = -1;
        CCTRLController::SetFaderPosition(lPosition, lMode, pSender, lCause, eSource, bFlag);
    }
    bool GetFaderPosEnabled(long lPosition) const override;
    bool GetUnitString(char* pBuffer, unsigned long uSize) override;
    bool MapFaderPosToValue(long lPosition, float& fValue) const override;
    bool MapValueToFaderPos(float fValue, long& lPosition) const override;
    bool MapStringToFaderPos(char const* pText, long& lPosition) override;
    bool MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition) override;
    static void ValueString(int iNote, char const*& pText); // 1 "1/64t" to 35 "32 Bars"
private:
    static constexpr long kNotes = 35;
    // Below 35: a note value; 35: DC
    long Step(long lPosition) const
    {
        const long p = std::clamp(lPosition, -1L, GetMaxPosition()); // -1 stands for no position
        return m_lScale ? kNotes * p / m_lScale : p;
    }
    long LastNoteEnd() const { return m_lScale ? m_lScale : kNotes; } // the first position of DC

    float m_fMin, m_fMax;
    long m_lScale; // positions that the note values share, 0: one each
    TShared<bool> m_bSyncPositions{ true };
    TShared<long> m_lShown{ -1 }; // position of the text that was asked for last; the next unit asked for belongs to it
};
}
