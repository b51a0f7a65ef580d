#pragma once
#include "framework/DynInterpolator.h"
#include "params/StringMapping.h"
#include "platform/Collections.h"
#include "platform/PlugInTypes.h"
#include "platform/Shared.h"
#include <map>
#include <vector>

inline namespace vxdsp {

class CCTRLController;
class CDEPDependency;

// Maps a control's position, from 0 to 1, through a curve and a range onto one target parameter. All of it comes from a
// property list: "Name", "ParameterIndex" (a text, counted from 0), "Min" and "Max" as fractions of the target's fader,
// "ScalingGraph" (points "X", "Y"; without it a straight line), "GridDict" for the editor, and "Alternatives", further
// sets of the last four.
class CMapping
{
public:
    using TControllers = std::map<int, CCTRLController*>;

    explicit CMapping(__KolxDictionary const* pDictionary);
    CMapping(const CMapping& other); // a copy has no target yet
    CMapping& operator=(const CMapping& other);

    // The owner collects the parameters that its mappings need, looks them up, and hands them out
    void RetrieveRequiredCtrl(TControllers& controllers) const { controllers[m_iParameter] = nullptr; }
    bool SetController(TControllers& controllers); // false: the parameter is missing
    void ControllerReplaced(CCTRLController* pOld, CCTRLController* pNew);

    void SetPosition(float x, long lMode, CDEPDependency* pSender, long lCause, EventSource eSource) const;
    long MapValueToFaderPosition(float x) const; // 0 without a target
    bool MapPositionToString(char* pBuffer, unsigned long uSize, double x) const;
    bool MapStringToTarget(char const* pText, long& lPosition) const; // the target's position
    void SetMappingIdx(int iSet); // 0: the main set; a number that doesn't exist takes the last one
    // Set an end of the selected set's range to a value of the target, and move the target there
    void SetMinimum(float fValue) { SetEnd(fValue, 0.0f); }
    void SetMaximum(float fValue) { SetEnd(fValue, 1.0f); }
    __KolxDictionary const* GridDictionary() const;
    __KolxString const* Name() const { return m_pName.Get(); }

private:
    struct TSet
    {
        TShared<float> m_fMin, m_fMax;
        CDynInterpolator m_Curve;
    };
    void CreateInterpolator(__KolxDictionary const* pDictionary);
    void SetEnd(float fValue, float x);

    KolxRef<__KolxString const> m_pName;
    int m_iParameter; // the controller's index
    CCTRLController* m_pTarget = nullptr;
    TShared<size_t> m_uSelected{ 0 };
    std::vector<TSet> m_vSets;
    std::vector<KolxRef<__KolxDictionary const>> m_vGrids; // only of sets that have one
};

// Lets the parameter that drives a mapping show the target's text. It owns neither of them.
class CMappingStringFormatter : public CCTRLFaderposStringMapper
{
public:
    CMappingStringFormatter(CCTRLController* pDriver, CMapping& mapping) : m_pDriver(pDriver), m_pMapping(&mapping) {}
    // The first position that brings the target nearest to the text
    bool MapStringToFaderPos(char const* pText, long& lPosition) override;
    bool MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition) override;

private:
    CCTRLController* m_pDriver;
    CMapping* m_pMapping;
};
}
