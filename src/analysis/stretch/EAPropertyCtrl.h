#pragma once
#include "analysis/stretch/ElasticAudio.h"
#include "analysis/stretch/WarpMarkers.h"
#include "params/CTRLController.h"
#include <algorithm>
#include <cmath>
#include <memory>
#include <vector>

inline namespace vxdsp {

// What all engines share: their parameters, their position, and a check of the time map that they follow
class CEAPropertyCtrl : public CElasticAudio, public CCTRLDelegate
{
public:
    explicit CEAPropertyCtrl(eElasticAudioType eType) : m_eType(eType) {}
    eElasticAudioType Type() const override { return m_eType; }

    void reset() override;
    int renderStretchedLoop(double dPosition, unsigned uFrames, float** ppOutputs) final;

    int numProperties() const override { return int(m_vControllers.size()); }
    int propertyNumPositions(int i) const override { return int(At(i).GetMaxPosition()) + 1; }
    std::string propertyValue(int i) const override;
    void propertySetValue(int i, char const* pText) override;
    std::string propertyValueForPosition(int i, int iPosition) const override;
    std::string propertyName(int i) const override { return At(i).m_pName; }
    std::string propertyUnit(int i) const override;
    int propertyType(int i) const override;
    void propertySetPosition(int i, int iPosition) override;
    int propertyPosition(int i) const override { return std::max(int(At(i).GetPosition()), 0); }
    int propertyDefaultPosition(int i) const override;
    bool propertyValueForCharBuffer(int i, char* pTo, unsigned long uSize) const override
    {
        return CopyText(propertyValue(i), pTo, uSize);
    }
    bool propertyValueForPositionForCharBuffer(int i, int iPosition, char* pTo, unsigned long uSize) const override
    {
        return CopyText(propertyValueForPosition(i, iPosition), pTo, uSize);
    }
    bool propertyNameForCharBuffer(int i, char* pTo, unsigned long uSize) const override
    {
        return CopyText(propertyName(i), pTo, uSize);
    }
    bool propertyUnitForCharBuffer(int i, char* pTo, unsigned long uSize) const override
    {
        return CopyText(propertyUnit(i), pTo, uSize);
    }
    bool propertyValueAndUnitForCharBuffer(int i, char* pTo, unsigned long uSize) const override
    {
        return CopyText(propertyValue(i) + " " + propertyUnit(i), pTo, uSize);
    }

    void SetValueForKey(char const* pKey, void const* pValue) override;
    void const* GetValueForKey(char const* pKey) const override;

    // CCTRLDelegate: parameters report their changes
    char const* GetDelegateName() override { return "StretchFeeder"; }
    void SetSettingDirty(bool) override {}
    bool IsSoftMuted() override { return false; }
    void SetMute() override {}
    void ControlChange(long lIndex) override;
    void RememberControlChange(long) override {}
    void ControllerChanged() override {}
    uint64_t GetRestrictionMask() override { return ~uint64_t(0); }
    void AutomationCallback(long, TAutoCallbackHint, long, EventSource) override {}
    void SetValuesTouched(bool) override {}
    long GetLastBlockPosition() override { return 0; }

protected:
    // dPosition: a whole frame. bStarts: there was a reset or a jump; otherwise the sound goes on, though the position
    // may be some frames beside the end of the last block.
    virtual int Render(double dPosition, bool bStarts, unsigned uFrames, float** ppOutputs) = 0;

    // Call it in the constructor for each parameter. iIndex: the engine's own number for it.
    void NewController(std::unique_ptr<CCTRLController> pController, int iIndex, float fPreset);
    void SubClassConstructionFinished(); // call it at the end of the constructor
    float propertyFloatValueWithCtrlIdx(int iIndex) const;
    virtual void OnControlChange(long lIndex) {} // a parameter's index: it has a new value

    CWarpMarkerChecker m_WarpMarkerChecker;
    double m_dNext = -INFINITY; // the position that is expected next; -INFINITY: any

private:
    static constexpr int kDebugTrack = 4711;

    CCTRLController& At(int i) const { return *m_vControllers.at(size_t(i)); }
    CCTRLController* WithIndex(int iIndex) const;
    static bool CopyText(std::string const& sText, char* pTo, unsigned long uSize);

    std::vector<std::unique_ptr<CCTRLController>> m_vControllers;
    const eElasticAudioType m_eType;
    bool m_bDebugTrack = false;
};
}
