#pragma once
#include <string>
#include <vector>

inline namespace vxdsp {

class __KolxString;

// Long work reports its progress here. Any thread but the audio thread.
constexpr unsigned long kVXProgressIndicatorEmptyID = 0;                         // calls with it do nothing
unsigned long VXAcquireProgressIndicator(__KolxString const* pTitle, int iKind); // iKind: a style
void VXSetProgressIndicatorInfoText(unsigned long uID, __KolxString const* pText);
// fValue: 0 to 1. Answers 1 if the user has cancelled the work, else 0.
int VXSetProgressIndicatorValue(unsigned long uID, float fValue, float fSmallestStep = 0.0f);
void VXReleaseProgressIndicator(unsigned long uID);

// For the host
struct TProgressIndicator
{
    unsigned long m_uID;
    std::string m_sTitle, m_sText;
    float m_fValue = 0.0f;
    bool m_bCancelled = false;
};
std::vector<TProgressIndicator> OpenProgressIndicators(); // in order of opening
void CancelProgressIndicator(unsigned long uID);
bool IsProgressIndicatorCancelled(unsigned long uID);
}
