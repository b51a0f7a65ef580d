/*
 * Keeps the numbers behind an attribute synthesizer: a base value for each voice parameter and, in
 * each attribute, an offset for each parameter. The constructor fills the offsets from a property
 * list file, and WriteOffsets stores them in the same form; base values travel separately, as a
 * dictionary. Both are stored under a parameter's key, not its position, so parameters can be
 * reordered without spoiling stored data.
 */
#include "instruments/zadivavavoveza/AttributeData.h"
#include "platform/PropertyLists.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static std::string DefaultName(int i) { return "Attribute " + std::to_string(i); }

// m_vBase takes its size from the member, which is declared and so initialised first; the argument
// has been moved from by then.
CZadivavavOvezaData::CZadivavavOvezaData(std::vector<TVoiceParameter> vParameters, CFileRef const& file)
    : m_vParameters(std::move(vParameters)), m_vBase(m_vParameters.size())
{
    const auto pList = KolxAdopt(static_cast<KolxObject const*>(KolxPListCreateFromPath(file.ExpandedPath(), false)));
    __KolxArray const* const pFile = KolxCast<__KolxArray>(pList.Get());
    const int iStored = pFile ? int(pFile->Count()) : 0;
    // A file with 3 entries gives 3 stored attributes and 17 placeholders with the IDs 1003 to
    // 1019; a file with 30 gives 30.
    for (int i = 0; i < std::max(iStored, kMinAttributes); ++i) {
        TAttribute& attribute = m_vAttributes.emplace_back(
            TAttribute{ DefaultName(i), 1000 + i, std::vector<TShared<float>>(m_vParameters.size()) });
        // An entry that isn't a dictionary keeps the default name and ID and offsets of 0, and
        // still takes up its index.
        __KolxDictionary const* const p = i < iStored ? KolxCast<__KolxDictionary>(pFile->At(i)) : nullptr;
        if (!p)
            continue;
        if (__KolxString const* const pName = KolxCast<__KolxString>(p->Get("AttName")))
            attribute.m_sName = pName->Text();
        __KolxNumber const* const pID = KolxCast<__KolxNumber>(p->Get("AttID"));
        attribute.m_iID = pID ? int(pID->Long()) : -1;
        for (int k = 0; k < NumParameters(); ++k)
            SetOffset(i, k, Read(p, k));
    }
}

float CZadivavavOvezaData::Read(__KolxDictionary const* pValues, int iParameter) const
{
    std::string const& sKey = Parameter(iParameter).m_sKey;
    const float f = sKey.empty() ? 0.0f : float(DoubleFromKolxNumber(pValues->Get(sKey.c_str())));
    // A NaN must not get in: it would survive every later sum and glide.
    return std::isfinite(f) ? f : 0.0f;
}

// If several attributes have the same ID, the first one is found.
int CZadivavavOvezaData::GetAttributeIndex(int iID) const
{
    const auto p = std::find_if(m_vAttributes.begin(), m_vAttributes.end(),
                                [=](TAttribute const& attribute) { return attribute.m_iID == iID; });
    return p == m_vAttributes.end() ? -1 : int(p - m_vAttributes.begin());
}

void CZadivavavOvezaData::SetBaseValue(int i, float f) { m_vBase[i] = std::isfinite(f) ? f : 0.0f; }

// Adds without clamping: base 0.3, offset -0.5 and amount 0.4 give 0.1. The index isn't checked,
// so callers must not pass -1.
void CZadivavavOvezaData::RenderAttributeIntoBaseValues(int iAttribute, float fAmount)
{
    for (int i = 0; i < NumParameters(); ++i)
        SetBaseValue(i, GetBaseValue(i) + fAmount * GetOffset(iAttribute, i));
}

// Parameters whose keys are absent become 0, which matches the zeros left out on writing. Anything
// but a dictionary changes nothing and gives false.
bool CZadivavavOvezaData::SetBaseValuesFromPropertyList(void const* pList)
{
    __KolxDictionary const* const p = KolxCast<__KolxDictionary>(pList);
    for (int i = 0; p && i < NumParameters(); ++i)
        SetBaseValue(i, Read(p, i));
    return p != nullptr;
}

// The caller has to release the result.
__KolxDictionary* CZadivavavOvezaData::CreateBaseValuePropertyList() const
{
    __KolxDictionary* const p = __KolxDictionary::CreateMutable();
    for (int i = 0; i < NumParameters(); ++i)
        if (GetBaseValue(i) != 0.0f && !Parameter(i).m_sKey.empty())
            p->Put(Parameter(i).m_sKey.c_str(), KolxNumberWithFloat(GetBaseValue(i)));
    return p;
}

bool CZadivavavOvezaData::WriteOffsets(CFileRef const& file) const
{
    const auto pList = KolxAdopt(__KolxArray::CreateMutable());
    // Placeholders are written too, so each attribute has the same index when the file is read
    // again.
    for (TAttribute const& attribute : m_vAttributes) {
        const auto p = KolxAdopt(__KolxDictionary::CreateMutable());
        p->Put("AttName", KolxStringCreate(attribute.m_sName));
        p->Put("AttID", KolxNumberWithInt(attribute.m_iID));
        for (int i = 0; i < NumParameters(); ++i)
            if (const float f = attribute.m_vOffsets[i]; f != 0.0f && !Parameter(i).m_sKey.empty())
                p->Put(Parameter(i).m_sKey.c_str(), KolxNumberWithFloat(f));
        pList->Append(p.Get());
    }
    return KolxPListWritePath(pList.Get(), file.ExpandedPath(), kPListXML);
}
}
