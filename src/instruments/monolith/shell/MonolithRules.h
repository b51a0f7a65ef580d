#pragma once
#include "params/DEPDependency.h"

inline namespace vxdsp {

class CMonolith;

// Switches the display of the morph's result (lTarget) on while the pad, a solo point, or a point held in the editor
// determines it
class CDEPShowCurrentMorph final : public CDEPDependency
{
public:
    CDEPShowCurrentMorph(CPlugInShell* pShell, long lTarget, long lRunMode, long lPointClicked);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    enum { kTarget, kRunMode, kPointClicked };
};

// Selects the morph point that the user moves the pad to. Automation of the pad selects none, because the other
// automated parameters belong to the point that was selected before.
class CDEPSelectMorphPoint final : public CDEPDependency
{
public:
    CDEPSelectMorphPoint(CPlugInShell* pShell, CMonolith& synth, long lX, long lY);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    CMonolith& m_Synth;
};

// Keeps the run mode of the morph envelope and the editor's three switches for it in step
class CDEPMorphEnvRunMode final : public CDEPDependency
{
public:
    CDEPMorphEnvRunMode(CPlugInShell* pShell, long lRunMode, long lPad, long lEnv, long lPadMode);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    enum { kRunMode, kPad, kEnv, kPadMode };
};

// The switch between a recording and its edited version. While it is off, its text names the data that the envelope
// plays.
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

// Shows the string's parameters for key scaling or for the release, as a menu chooses
class CDEPHideStringParameterScalingSelectively final : public CDEPDependency
{
public:
    explicit CDEPHideStringParameterScalingSelectively(CPlugInShell* pShell);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
};
}
