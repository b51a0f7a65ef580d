#pragma once
#include "params/DEPDependency.h"

class CMonolith;

// Shows the morph's result among its points while something morphs them
class CDEPShowCurrentMorph final : public CDEPDependency
{
public:
    CDEPShowCurrentMorph(CPlugInShell* pShell, long lTarget, long lRunMode, long lPointClicked);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    enum { kTarget, kRunMode, kPointClicked };
};

// Selects the point that a hand leads the morph pad to. The song selects none: what else it automates belongs to the
// point that was selected before.
class CDEPSelectMorphPoint final : public CDEPDependency
{
public:
    CDEPSelectMorphPoint(CPlugInShell* pShell, CMonolith& synth, long lX, long lY);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    CMonolith& m_Synth;
};

// The run mode of the morph envelope, and the three switches that editors show for it
class CDEPMorphEnvRunMode final : public CDEPDependency
{
public:
    CDEPMorphEnvRunMode(CPlugInShell* pShell, long lRunMode, long lPad, long lEnv, long lPadMode);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    enum { kRunMode, kPad, kEnv, kPadMode };
};

// A switch between a recording and its edited form. Its text says what there is while it is off.
class CDEPEnvCompare final : public CDEPDependency
{
public:
    CDEPEnvCompare(CPlugInShell* pShell, long lDataMode, long lCompare, char* pText, unsigned long uSize);
    long FilterRequest(long lIndex, long lPosition, long lMode) override;
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    enum { kDataMode, kCompare };
    bool BothExist() const;
    char* const m_pText;
    const unsigned long m_uSize;
    long m_lEdited, m_lOriginal; // positions of the data mode
};

// A menu chooses which companions of the string's parameters are seen
class CDEPHideStringParameterScalingSelectively final : public CDEPDependency
{
public:
    explicit CDEPHideStringParameterScalingSelectively(CPlugInShell* pShell);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
};
