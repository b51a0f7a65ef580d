/*
 * Holds the spectra of a wavetable as lists of harmonic levels, thins them out, and turns them
 * into a dictionary and back. A spectrum's change is measured against the one before it, so all
 * thinning goes through Remove, which works out the successor's change anew. Store leaves out
 * change and inharmonicity, so spectra that are read back have the defaults of both. The reading
 * constructor uses its pointer without a test; IsStored tells beforehand whether there is anything
 * to read.
 */
#include "instruments/larkspur/HarmonicSpectra.h"
#include "platform/Random.h"
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <numeric>

inline namespace vxdsp {

static constexpr char kVersion[] = "Version", kIdentity[] = "UUID", kSpectra[] = "Spectra";

// What a stored wavetable may have at most. Found ones have up to 101 spectra, with levels up to 1.3, and each spectrum
// takes 160 KB when it is played.
static constexpr long kMostSpectra = 256;
static constexpr float kMostLevel = 10.0f;

static std::string NewIdentity()
{
    // Four random words supply 122 random bits; the fixed 4 and the top bits 10 of the fourth
    // field mark a random UUID. With 32 digits and 4 hyphens it has 36 characters, which fit into
    // acText with the final zero.
    uint32_t au[4];
    for (uint32_t& u : au)
        u = PlatformRandom32();
    char acText[40];
    std::snprintf(acText, sizeof acText, "%08X-%04X-4%03X-%04X-%04X%08X", au[0], au[1] >> 16, au[1] & 0xFFF,
                  0x8000 | (au[2] >> 18), au[2] & 0xFFFF, au[3]);
    return acText;
}

CHarmonicSpectra::CHarmonicSpectra() : m_sIdentity(NewIdentity()) {}

CHarmonicSpectra::CHarmonicSpectra(__KolxDictionary const* pStored)
{
    auto const* const pIdentity = KolxCast<__KolxString>(pStored->Get(kIdentity));
    m_sIdentity = pIdentity ? pIdentity->Text() : NewIdentity();
    auto const* const pSpectra = KolxCast<__KolxArray>(pStored->Get(kSpectra));
    const auto add = [&](long i) {
        auto const* const pData = KolxCast<__KolxData>(pSpectra->At(i));
        // Entries of another type, or too short for one float, are passed over. Of 10 bytes, two
        // levels are read and the last 2 bytes dropped.
        if (!pData || pData->Length() < 4)
            return;
        TSpectrum spectrum;
        spectrum.m_vLevels.resize(size_t(pData->Length() / 4));
        std::memcpy(spectrum.m_vLevels.data(), pData->Bytes(), 4 * spectrum.m_vLevels.size());
        for (float& f : spectrum.m_vLevels) // NaN or infinity would get into every voice
            f = std::isfinite(f) ? std::clamp(f, -kMostLevel, kMostLevel) : 0.0f;
        Add(std::move(spectrum));
    };
    const long lCount = pSpectra ? std::min(pSpectra->Count(), kMostSpectra) : 0;
    for (long i = 0; i < lCount; ++i)
        add(i);
    if (lCount > 0 && IntFromKolxNumber(pStored->Get(kVersion)) == 1) // version 1 repeated the last spectrum at the end
        add(lCount - 1);
}

int CHarmonicSpectra::GetNumHarmonics(int i) const
{
    return i >= 0 && i < GetNumSpectra() ? int(m_vSpectra[i].m_vLevels.size()) : 0;
}

int CHarmonicSpectra::GetHarmonicLevels(int i, int iCount, float* pLevels) const
{
    const int iKnown = std::min(iCount, GetNumHarmonics(i));
    if (iKnown > 0)
        std::copy_n(m_vSpectra[i].m_vLevels.begin(), iKnown, pLevels);
    std::fill(pLevels + iKnown, pLevels + std::max(iCount, iKnown), 0.0f);
    return iKnown;
}

void CHarmonicSpectra::Remove(int i)
{
    if (i < 0 || i >= GetNumSpectra())
        return;
    m_vSpectra.erase(m_vSpectra.begin() + i);
    // The spectrum that is now at i follows another one than before. A new first spectrum follows
    // none and gets 1, the default.
    if (i < GetNumSpectra())
        m_vSpectra[i].m_fChange = i == 0 ? 1.0f : Change(m_vSpectra[i - 1].m_vLevels, m_vSpectra[i].m_vLevels);
}

void CHarmonicSpectra::RemoveInharmonic(int iLeast, float fLimit)
{
    while (GetNumSpectra() > iLeast) {
        // The worst goes first, so that iLeast spares the better ones. Spectra with the default of
        // -1 stay for any limit from -1 up.
        const auto worst = std::max_element(m_vSpectra.begin(), m_vSpectra.end(), [](auto const& a, auto const& b) {
            return a.m_fInharmonicity < b.m_fInharmonicity;
        });
        if (worst == m_vSpectra.end() || worst->m_fInharmonicity <= fLimit)
            return;
        Remove(int(worst - m_vSpectra.begin()));
    }
}

void CHarmonicSpectra::RemoveSimilar(int iLeast)
{
    // The least change is searched anew in each round, because Remove alters that of the next
    // spectrum. The bound of 0 keeps min_element away from an empty list.
    while (GetNumSpectra() > std::max(iLeast, 0)) {
        const auto least = std::min_element(m_vSpectra.begin(), m_vSpectra.end(),
                                            [](auto const& a, auto const& b) { return a.m_fChange < b.m_fChange; });
        Remove(int(least - m_vSpectra.begin()));
    }
}

void CHarmonicSpectra::KeepDistinct(int iLeast, float fShare)
{
    const size_t uCount = m_vSpectra.size();
    if (uCount < 2)
        return;
    std::vector<float> vChanges(uCount);
    std::transform(m_vSpectra.begin(), m_vSpectra.end(), vChanges.begin(), [](auto const& s) { return s.m_fChange; });
    // Sorts from large to small. With 1.0, 0.9, 0.8, 0.2 and 0.1 the widest gap follows 0.8, so
    // uAbove is 3 and the mean of those is 0.9; a share of 0.2 puts the limit at 0.18, and 4
    // spectra are kept.
    std::sort(vChanges.rbegin(), vChanges.rend());
    size_t uAbove = 0;
    float fGap = 0.0f;
    for (size_t i = 1; i < uCount; ++i)
        if (const float f = vChanges[i - 1] - vChanges[i]; f > fGap) {
            fGap = f;
            uAbove = i;
        }
    // Without a gap all changes are equal, and none stands out.
    if (uAbove == 0)
        return;
    const float fMean = std::accumulate(vChanges.begin(), vChanges.begin() + long(uAbove), 0.0f) / float(uAbove);
    const long lKept = std::count_if(vChanges.begin(), vChanges.end(), [=](float f) { return f > fMean * fShare; });
    RemoveSimilar(std::max({ int(lKept), int(uAbove), iLeast }));
}

float CHarmonicSpectra::Change(std::vector<float> const& a, std::vector<float> const& b)
{
    constexpr float kFloor = 0.001f;
    float fSum = 0.0f;
    long lHeard = 0;
    for (size_t i = 0, n = std::max(a.size(), b.size()); i < n; ++i) {
        // Levels below the floor, and negative ones, count as the floor. For {1, 0.5} and {1, 0}
        // the harmonics give 0 and 0.499 / 0.501, so the mean of the two is about 0.5.
        const float x = std::max(i < a.size() ? a[i] : 0.0f, kFloor), y = std::max(i < b.size() ? b[i] : 0.0f, kFloor);
        lHeard += std::max(x, y) > kFloor;
        fSum += std::abs(y - x) / (x + y);
    }
    return lHeard > 0 ? fSum / float(lHeard) : 0.0f;
}

KolxRef<__KolxDictionary> CHarmonicSpectra::Store() const
{
    auto pStored = KolxAdopt(__KolxDictionary::CreateMutable());
    auto pSpectra = KolxAdopt(__KolxArray::CreateMutable());
    for (TSpectrum const& s : m_vSpectra)
        if (!s.m_vLevels.empty())
            pSpectra->Append(KolxAdopt(__KolxData::Create(s.m_vLevels.data(), 4 * long(s.m_vLevels.size()))).Get());
    // Version 2 tells the constructor not to add the last spectrum once more.
    pStored->Put(kVersion, KolxNumberWithInt(2));
    pStored->Put(kIdentity, KolxStringCreate(m_sIdentity));
    pStored->Set(kSpectra, pSpectra.Get());
    return pStored;
}

bool CHarmonicSpectra::IsStored(void const* p)
{
    auto const* const pStored = KolxCast<__KolxDictionary>(p);
    if (!pStored || KolxTypeOf(pStored->Get(kVersion)) != KolxType::Number ||
        IntFromKolxNumber(pStored->Get(kVersion)) == -1)
        return false;
    auto const* const pSpectra = KolxCast<__KolxArray>(pStored->Get(kSpectra));
    for (long i = 0; pSpectra && i < pSpectra->Count(); ++i)
        if (auto const* const pData = KolxCast<__KolxData>(pSpectra->At(i)); pData && pData->Length() >= 4)
            return true;
    return false;
}

bool CHarmonicSpectra::AreSame(void const* pA, void const* pB)
{
    auto const *const a = KolxCast<__KolxDictionary>(pA), *const b = KolxCast<__KolxDictionary>(pB);
    // Levels are not compared. Two dictionaries without an identity count as different, since the
    // first one's must be a string.
    return a && b && KolxCast<__KolxString>(a->Get(kIdentity)) && KolxEqual(a->Get(kIdentity), b->Get(kIdentity));
}
}
