#include "midi/arpeggiator/ArpGrooves.h"
#include "platform/PropertyLists.h"
#include "platform/Random.h"
#include <strings.h>
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <filesystem>

static constexpr char const* kTypes[] = { "Note", "Rest", "Chord" };

std::string MakeUUID()
{
    const uint32_t a[] = { PlatformRandom32(), PlatformRandom32(), PlatformRandom32(), PlatformRandom32() };
    char aText[40];
    std::snprintf(aText, sizeof aText, "%08X-%04X-4%03X-%04X-%04X%08X", a[0], a[1] >> 16, a[1] & 0xFFF,
                  0x8000 | (a[2] >> 16 & 0x3FFF), a[2] & 0xFFFF, a[3]);
    return aText;
}

KolxRef<__KolxDictionary> MakeGrooveDict(TGroove const& groove, int iActiveSteps, std::string const& sUUID)
{
    const auto pSteps = KolxAdopt(__KolxArray::CreateMutable());
    for (CArpStep const& step : groove) {
        constexpr int kSilentVelocity = 80; // what a rest has when it becomes a note
        const auto pStep = KolxAdopt(__KolxDictionary::CreateMutable());
        pStep->Put("Type", KolxStringCreate(kTypes[step.m_eType]));
        pStep->Put("Length", KolxNumberWithFloat(step.m_fLength));
        pStep->Put("Velocity", KolxNumberWithInt(step.m_ucVelocity ? step.m_ucVelocity : kSilentVelocity));
        pSteps->Append(pStep.Get());
    }
    auto pGroove = KolxAdopt(__KolxDictionary::CreateMutable());
    pGroove->Put("Version", KolxNumberWithInt(1));
    pGroove->Put("ActiveSteps", KolxNumberWithInt(iActiveSteps));
    if (!sUUID.empty())
        pGroove->Put("UUID", KolxStringCreate(sUUID));
    pGroove->Set("Steps", pSteps.Get());
    return pGroove;
}

bool HasGrooveVersion(__KolxDictionary const* pGroove)
{
    return pGroove && KolxCast<__KolxNumber>(pGroove->Get("Version")) &&
           IntFromKolxNumber(pGroove->Get("Version")) == 1;
}

int ActiveStepsOfGroove(__KolxDictionary const* pGroove)
{
    return pGroove && KolxCast<__KolxNumber>(pGroove->Get("ActiveSteps"))
               ? IntFromKolxNumber(pGroove->Get("ActiveSteps"))
               : -1;
}

std::string UUIDOfGroove(__KolxDictionary const* pGroove)
{
    __KolxString const* const p = pGroove ? KolxCast<__KolxString>(pGroove->Get("UUID")) : nullptr;
    return p ? p->Text() : "";
}

static CArpStep ReadStep(__KolxDictionary const* pStep)
{
    constexpr int kLoudest = 127; // also for a step without a velocity
    CArpStep step = { .m_ucVelocity = kLoudest };
    if (auto const* const pType = KolxCast<__KolxString>(pStep->Get("Type")))
        for (int i = CArpStep::kNote; i <= CArpStep::kChord; ++i)
            if (strcasecmp(pType->Text().c_str(), kTypes[i]) == 0)
                step.m_eType = CArpStep::EType(i);
    if (const double d = DoubleFromKolxNumber(pStep->Get("Length")); pStep->Get("Length") && std::isfinite(d))
        step.m_fLength = std::clamp(float(d), 0.0f, float(kMaxArpSteps));
    if (KolxCast<__KolxNumber>(pStep->Get("Velocity")))
        step.m_ucVelocity = uint8_t(std::clamp(IntFromKolxNumber(pStep->Get("Velocity")) & 0xFF, 1, kLoudest));
    return step;
}

std::optional<TGroove> ReadGrooveDict(__KolxDictionary const* pGroove)
{
    auto const* const pSteps = pGroove ? KolxCast<__KolxArray>(pGroove->Get("Steps")) : nullptr;
    if (!HasGrooveVersion(pGroove) || ActiveStepsOfGroove(pGroove) == -1 || !pSteps)
        return std::nullopt;
    TGroove groove;
    for (long i = 0; i < pSteps->Count(); ++i)
        if (auto const* const pStep = KolxCast<__KolxDictionary>(pSteps->At(i)))
            groove.push_back(ReadStep(pStep));
    return groove;
}

int CountGrooveSteps(TGroove const& groove)
{
    int i = 0;
    for (CArpStep const& step : groove)
        i = int(float(i) + step.m_fLength);
    return i;
}

bool CGrooveLibrary::Read()
{
    if (!m_File.IsFile()) {
        m_pGrooves = KolxAdopt(__KolxDictionary::CreateMutable());
        return true;
    }
    const std::string sPath = m_File.ExpandedPath();
    const KolxRef<KolxObject const> pRead =
        KolxAdopt(static_cast<KolxObject const*>(KolxPListCreateFromPath(sPath, false)));
    auto const* const pGrooves = KolxCast<__KolxDictionary>(pRead.Get());
    m_pGrooves =
        KolxAdopt(pGrooves ? __KolxDictionary::CreateMutableCopy(pGrooves) : __KolxDictionary::CreateMutable());
    return pGrooves != nullptr;
}

// Other instances may have written the file meanwhile
bool CGrooveLibrary::Store(char const* pName, __KolxDictionary const* pGroove)
{
    namespace fs = std::filesystem;
    std::error_code error;
    if (!m_File.IsValid())
        return false;
    const fs::path path = m_File.ExpandedPath();
    if (!Read()) { // it isn't ours to overwrite
        fs::path old = path;
        for (int i = 1; fs::exists(old, error); ++i)
            old = path.parent_path() / ("ArpeggiatorGrooves unreadable " + std::to_string(i) + ".plist");
        fs::rename(path, old, error);
        if (error)
            return false;
    }
    m_pGrooves->Set(pName, pGroove);
    fs::create_directories(path.parent_path(), error);
    return KolxPListWritePath(m_pGrooves.Get(), path.string(), kPListXML);
}

std::vector<std::string> CGrooveLibrary::Names() const
{
    std::vector<KolxRef<__KolxString const>> vNames;
    m_pGrooves->ForEach([&](void const* pKey, void const* pValue) {
        if (KolxCast<__KolxString>(pKey) && KolxCast<__KolxDictionary>(pValue))
            vNames.emplace_back(KolxCast<__KolxString>(pKey));
    });
    std::sort(vNames.begin(), vNames.end(),
              [](auto const& a, auto const& b) { return KolxStringCompareLocalized(a.Get(), b.Get()) < 0; });
    std::vector<std::string> vTexts;
    for (auto const& pName : vNames)
        vTexts.push_back(pName->Text());
    return vTexts;
}
