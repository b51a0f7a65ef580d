#pragma once
#include "framework/BundleTools.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

// The format of the convolution reverb's settings. Older versions are shorter; what they lack reads as 0.
struct TConvReverbRecord
{
    tSetHeader m_Header;
    TFSSpec m_OldFile;
    uint16_t m_u16Unused;
    uint32_t m_uMode;
    float m_afValues[56]; // of the parameters up to 55
    int32_t m_iSeed;
    float m_afWaiting[56]; // the same for the other mode
    char m_acUnused[1020];
    int32_t m_iReferenceSize;
    char m_acPath[256]; // up to 254 characters
    float m_afValues63[21], m_afWaiting63[21];
    char m_acLongPath[1024];
    unsigned char m_aucReference[7168];
    float m_afValues85[22], m_afWaiting85[22];

    static TConvReverbRecord Read(void const* pBlob, long lSize); // pBlob holds at least a header
    void SetPath(std::string const& sPath);
    std::string Path() const; // empty without one
    // Brings the values of old versions to what they mean today
    void Convert(float fSizePreset);

    // The places of a parameter's two values; null when settings don't have it
    float* Value(int iIndex) { return Place(iIndex, false); }
    float* Waiting(int iIndex) { return Place(iIndex, true); }
    bool HasValue(int iIndex) const; // whether settings of its version have it
    bool HasWaiting(int iIndex) const { return m_Header.version > 0 && HasValue(iIndex); }

private:
    float* Place(int iIndex, bool bWaiting);
};
}
