#pragma once
#include "platform/FileRef.h"
#include "platform/Shared.h"
#include <string>
#include <vector>

inline namespace vxdsp {

// One number that shapes a voice. Settings and attribute files know it by its key; one without a key does nothing.
struct TVoiceParameter
{
    std::string m_sKey, m_sName, m_sGroup;
    bool m_bTime = false; // notes read most times only when they begin or end: so a time must not glide to its value
};

// The attributes of a synthesizer: each moves any of the voice parameters away from their base values
class CZadivavavOvezaData
{
public:
    static constexpr int kMinAttributes = 20;

    // Reads the file. Without one, or where it lacks a value, the attributes move nothing.
    CZadivavavOvezaData(std::vector<TVoiceParameter> vParameters, CFileRef const& file);

    int NumParameters() const { return int(m_vParameters.size()); }
    TVoiceParameter const& Parameter(int i) const { return m_vParameters[i]; }
    int NumAttributes() const { return int(m_vAttributes.size()); }
    char const* GetAttributeName(int i) const { return m_vAttributes[i].m_sName.c_str(); }
    int GetAttributeID(int i) const { return m_vAttributes[i].m_iID; }
    int GetAttributeIndex(int iID) const; // -1: none has it

    // Any thread
    float GetOffset(int iAttribute, int i) const { return m_vAttributes[iAttribute].m_vOffsets[i]; }
    void SetOffset(int iAttribute, int i, float f) { m_vAttributes[iAttribute].m_vOffsets[i] = f; }
    float GetBaseValue(int i) const { return m_vBase[i]; }
    void SetBaseValue(int i, float f);
    void RenderAttributeIntoBaseValues(int iAttribute, float fAmount);

    bool SetBaseValuesFromPropertyList(void const* pList);
    __KolxDictionary* CreateBaseValuePropertyList() const; // a new one; like WriteOffsets without zeros
    bool WriteOffsets(CFileRef const& file) const;

private:
    struct TAttribute
    {
        std::string m_sName;
        int m_iID;
        std::vector<TShared<float>> m_vOffsets;
    };
    float Read(__KolxDictionary const* pValues, int iParameter) const;

    std::vector<TVoiceParameter> m_vParameters;
    std::vector<TAttribute> m_vAttributes;
    std::vector<TShared<float>> m_vBase;
};
}
