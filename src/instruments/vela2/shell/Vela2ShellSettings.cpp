// Settings: the parameters in an order of their own, the points of the vector envelope, and chunks
#include "framework/ChunkStreams.h"
#include "instruments/vela2/Vela2Params.h"
#include "instruments/vela2/shell/Vela2Shell.h"
#include "instruments/vela2/shell/Vela2Variants.h"
#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

using C = CCTRLController;
using namespace Vela2Param;

// clang-format off
static constexpr short kSlots[] = { // the parameter in each place; 0: none
    0, 7, 3, 1, 8, 6, 2, 10, 12, 13, 0, 14, 15, 17, 18, 0, 19, 20, 22, 23, 0, 24, 25, 26, 27, 29, 30, 31, 32, 33, 28,
    34, 35, 36, 37, 38, 39, 40, 42, 41, 43, 44, 45, 47, 46, 48, 49, 50, 52, 51, 53, 54, 55, 57, 56, 58, 59, 60, 62,
    61, 63, 64, 65, 67, 66, 68, 69, 70, 72, 71, 73, 74, 75, 77, 76, 78, 79, 80, 82, 81, 83, 84, 85, 87, 86, 88, 89,
    90, 93, 0, 92, 91, 95, 94, 98, 100, 96, 97, 99, 101, 103, 104, 105, 106, 102, 107, 108, 110, 111, 112, 113, 109,
    114, 117, 118, 119, 120, 121, 122, 123, 9, 11, 16, 21, 0, 0, 0, 0, 116, 136, 138, 139, 140, 131, 132, 137, 134,
    133, 129, 128, 141, 142, 124, 125, 126, 127, 115, 143, 144, 145, 146, 130, 135, 4, 5, 147, 148, 149, 150, 151,
    152, 153, 154, 155, 156, 157, 158, 159, 160, 161, 162, 163, 164, 165, 166, 167, 168, 169, 170, 171, 172, 173, 174,
    297, 299, 298, 310, 311, 309, 317
};
// clang-format on
static constexpr long kNumSlots = std::size(kSlots);
static constexpr long SlotOf(long lParam) { return std::find(kSlots, kSlots + kNumSlots, lParam) - kSlots; }

static constexpr uint32_t kMaker = 0x564F524E, kSetting = 0x50505354, kSample = 0x53414D50; // 'VORN', 'PPST', 'SAMP'
static constexpr uint32_t kNewFM = 0x4E50414C, kEasyControls = 0x4D435232, kOldEasyControls = 0x4D414352,
                          kEnvelope = 0x56454E56;
static constexpr long kOldPoints = 15, kPointFloats = 5, kEasySlots = 121, kChunkHead = 8;
static constexpr long kPointBytes = 4 * kPointFloats, kHeader = long(sizeof(tSetHeader));
static constexpr long kFixedSlots = 124; // for values that the vector envelope hides: mix X and Y, pad X and Y

// A stored point with its values limited. A time may be longer than the parameter allows: deleted points leave theirs
// to the next one.
static CVela2::TVectorSegData StoredPoint(float const* p)
{
    const auto inside = [](float f, float fMin, float fMax) { return f >= fMin ? std::min(f, fMax) : fMin; };
    const float fX = inside(p[0], 0.0f, 1.0f), fLongest = 10000.0f * float(CVela2Controls::kPoints);
    return { fX, CVela2Controls::InTriangle(fX, inside(p[1], 0.0f, 1.1547f), CVela2Controls::kInTriangle),
             inside(p[2], -1.0f, 1.0f), inside(p[3], -1.0f, 1.0f), inside(p[4], 0.0f, fLongest) };
}

// A copy: old values are brought up to date in it
struct CVela2Shell::TSetting
{
    TSetting(void const* pBlob, long lSize) : m_Header(ReadSetHeader(pBlob))
    {
        auto const* const p = static_cast<unsigned char const*>(pBlob);
        const long lEnd = std::min(long(m_Header.size), lSize);
        m_vValues.resize(size_t(std::clamp(long(m_Header.count), 0L, (lEnd - kHeader) / 4)));
        if (!m_vValues.empty())
            std::memcpy(m_vValues.data(), p + kHeader, 4 * m_vValues.size());
        const long lPoints = kHeader + 4 * long(m_vValues.size()), lChunks = lPoints + kOldPoints * kPointBytes;
        if (lChunks <= lEnd) {
            m_vPoints.resize(size_t(kOldPoints * kPointFloats));
            std::memcpy(m_vPoints.data(), p + lPoints, 4 * m_vPoints.size());
            m_vChunks.assign(p + lChunks, p + lEnd);
        }
    }
    long Count() const { return long(m_vValues.size()); }
    bool Has(long lSlot) const { return lSlot < Count(); }
    float& At(long lParam) { return m_vValues[SlotOf(lParam)]; }
    int Version() const { return int16_t(m_Header.version); }
    float Value(long lParam) const { return Has(SlotOf(lParam)) ? m_vValues[SlotOf(lParam)] : 0.0f; }
    TPoint Fixed() const // zeros, as in older settings, stand for the start values
    {
        std::array<float, kPointFloats> a{};
        if (Has(kFixedSlots + 3))
            std::copy_n(m_vValues.begin() + kFixedSlots, 4, a.begin());
        const TPoint start;
        if (!(a[0] + a[1] > 0.0f)) { // both are 0 in no mix
            a[0] = start.fX;
            a[1] = start.fY;
        }
        return StoredPoint(a.data());
    }
    CChunkReader Chunks() const { return CChunkReader(m_vChunks.data(), m_vChunks.size(), false); }
    bool HasChunk(uint32_t uTag) const { return Chunks().FindChunk(uTag); }
    void BringUpToDate();

    tSetHeader m_Header;
    std::vector<float> m_vValues, m_vPoints;
    std::vector<unsigned char> m_vChunks;
};

static bool IsOfThisKind(tSetHeader const& header, EPlugInID eID)
{
    return (header.magic2 == kSetting || header.magic2 == kSample) && header.plugInID == uint32_t(eID);
}

bool CVela2Shell::CheckCompatibility(tSetHeader const& header)
{
    return header.magic1 == kMaker && IsOfThisKind(header, GetPlugInID()) &&
           (GetPlugInSubID() == 0 || header.subType == GetPlugInSubID());
}

bool CVela2Shell::ComesBackOtherwise(long lIndex) const
{
    return lIndex >= kMacroCutoff && lIndex <= kMacroRelease; // the macros go back to 0
}

void CVela2Shell::ResetAllVela2ControllersToDefaultValue()
{
    for (long l = kMacroCutoff; l <= kMacroRelease; ++l)
        ResetToDefault(l, C::kModeLoad);
    for (long l : kSlots)
        ResetToDefault(l, C::kModeLoad);
    std::fill_n(m_pSynth->m_atVecSegData, CVela2Controls::kPoints,
                TPoint{ CtrlValue(kOscX), CtrlValue(kOscY), CtrlValue(kPadX), CtrlValue(kPadY), CtrlValue(kTime) });
    m_pSynth->SetVectorData();
    for (long l = kFirstEasy; l <= kLastEasy; ++l)
        ResetToDefault(l, C::kModeHostText);
}

// Writing

long CVela2Shell::OnGetSettings(void* pBuffer)
{
    const bool bSmall = GetPlugInSubID() != 0;
    constexpr int kEasyBytes = kChunkHead + 4 * (1 + kEasySlots),
                  kEnvelopeBytes = kChunkHead + 4 + CVela2Controls::kPoints * kPointBytes;
    constexpr long kFixedBytes = kHeader + 4 * kNumSlots + kOldPoints * kPointBytes;
    const long lSize = kFixedBytes + kChunkHead + (bSmall ? kEasyBytes : 0) + kEnvelopeBytes;
    if (!pBuffer)
        return lSize;
    const tSetHeader header = { uint32_t(lSize),
                                uint16_t(GetCurrentSettingsVersion()),
                                0,
                                uint8_t(GetPlugInSubID() & 127),
                                uint32_t(kNumSlots),
                                kMaker,
                                kSetting,
                                uint32_t(GetPlugInID()) };
    std::memcpy(pBuffer, &header, sizeof header);

    // What older versions read: values, and all points but the last, whose time goes to the one before it
    std::vector<float> v;
    for (long l : kSlots)
        v.push_back(CtrlValue(l));
    if (bSmall)
        for (long l = kCtrlA; l <= kCtrlF; ++l)
            if (float& f = v[SlotOf(l)]; f == 11.0f)
                f = 4.0f;
    if (const long lMode = long(CtrlValue(kVectorMode)); !bSmall) {
        const TPoint start, &fixed = m_pSynth->m_Fixed;
        if ((lMode == kVectorMix || lMode == kVectorMixAndPad) && (fixed.fX != start.fX || fixed.fY != start.fY)) {
            v[kFixedSlots] = fixed.fX;
            v[kFixedSlots + 1] = fixed.fY;
        }
        if (lMode >= kVectorPad) {
            v[kFixedSlots + 2] = fixed.fPadX;
            v[kFixedSlots + 3] = fixed.fPadY;
        }
    }
    const auto addPoint = [&v, this](long i) {
        TPoint const& point = m_pSynth->m_atVecSegData[i];
        v.insert(v.end(), { point.fX, point.fY, point.fPadX, point.fPadY, point.fTime });
    };
    for (long i = 0; i < kOldPoints; ++i)
        addPoint(i);
    if (m_pSynth->GetVecEnvEndSeg() >= kOldPoints)
        v.back() += m_pSynth->m_atVecSegData[kOldPoints].fTime;
    std::memcpy(static_cast<char*>(pBuffer) + kHeader, v.data(), 4 * v.size());

    CChunkWriter writer(static_cast<unsigned char*>(pBuffer) + kFixedBytes, (unsigned long)(lSize - kFixedBytes));
    writer.WriteChunkHeader(kNewFM, kChunkHead);
    if (bSmall) {
        writer.WriteChunkHeader(kEasyControls, kEasyBytes);
        writer.WriteInt32(kEasySlots);
        for (long i = 0; i < kEasySlots; ++i)
            writer.WriteFloat(CtrlValue(kFirstEasy + i));
    }
    writer.WriteChunkHeader(kEnvelope, kEnvelopeBytes);
    writer.WriteInt32(CVela2Controls::kPoints);
    v.clear();
    for (long i = 0; i < CVela2Controls::kPoints; ++i)
        addPoint(i);
    writer.WriteFloatBuffer(v.data(), v.size());
    return lSize;
}

// Reading

bool CVela2Shell::IsInTolerantFixedList(long lIndex) const
{
    std::initializer_list<long> const& tolerant = Vela2VariantOf(m_lPlugInSubID).m_Tolerant;
    return std::find(tolerant.begin(), tolerant.end(), lIndex) != tolerant.end();
}

// A small instrument takes only settings of its own, which have nearly all of its fixed values
bool CVela2Shell::FitsVariant(TSetting const& setting) const
{
    if (setting.m_Header.subType != m_lPlugInSubID &&
        (setting.m_Header.subType != 0 || !setting.HasChunk(kOldEasyControls)))
        return false;
    long lCompared = 0, lDifferent = 0;
    for (long i = 1; i < std::min(setting.Count(), kNumSlots); ++i) {
        C const* const p = GetController(kSlots[i]);
        if (kSlots[i] == kCtrlA || !p || !NeedsFixedValueCheck(p) || IsInTolerantFixedList(kSlots[i]))
            continue;
        const float a = setting.m_vValues[i], b = p->GetValue(), fDifference = std::abs(a - b);
        ++lCompared;
        lDifferent += !(fDifference <= m_fSameSettingTolerance * std::max({ std::abs(a), std::abs(b), 1.0f }));
    }
    return float(lDifferent) <= 0.1f * float(lCompared);
}

// Until version 3 the loop had one more mode, which is now a way to stop
static void ConvertLoop(float& fLoop, float& fStop, bool bLoopBeforeSustain)
{
    if (fLoop == 0.0f) {
        fStop = 0.0f;
    } else if (fLoop == 1.0f) {
        fLoop = 0.0f;
        fStop = 1.0f;
    } else {
        fLoop -= 1.0f;
        if (fStop != 0.0f)
            fStop = bLoopBeforeSustain ? 1.0f : 0.0f;
    }
}

void CVela2Shell::TSetting::BringUpToDate()
{
    if (m_Header.subType != 0 && Count() >= SlotOf(kCtrlF) && At(kCtrlA) == 11.0f) // expression stays the volume
        At(kCtrlA) = 4.0f;
    if (Version() < 2 || Version() > 3 || !Has(SlotOf(kVectorMode)))
        return;
    ConvertLoop(At(kLoopMode), At(kStopMode), Value(kLoopSeg) < Value(kSustainSeg));
    if (float& fMode = At(kVectorMode); fMode == 0.0f || fMode == 1.0f)
        fMode = fMode == 0.0f ? 1.0f : 3.0f;
    if (Has(SlotOf(kRandomIntensity)) && Value(kRandomIntensity) == 0.0f)
        At(kRandomIntensity) = 1.0f;
}

bool CVela2Shell::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    if (lSize < kHeader || ReadSetHeader(pBlob).size < kHeader)
        return false;
    TSetting setting(pBlob, lSize);
    if (!IsOfThisKind(setting.m_Header, GetPlugInID()))
        return false;
    if (GetPlugInSubID() != 0 && !FitsVariant(setting)) // compares the values as they were stored
        return false;
    setting.BringUpToDate();

    const bool bSound = !(lFlags & kLoadPlayersPart);
    RestoreValues(setting, bSound);
    if (m_bSurround && lFlags == 0 && !setting.Has(SlotOf(kLegacySurround)))
        SetParam(kLegacySurround, 1.0f);
    if (setting.Version() < 3)
        ConvertAnalog(setting);
    if (bSound)
        RestoreEnvelope(setting);
    if (GetPlugInSubID() != 0)
        RestoreEasyControls(setting);
    if (!setting.HasChunk(kNewFM))
        ConvertFilterFM(setting.Value(kFilterFM));
    RememberControlChange(kOscStart); // so that no phases of the old sound stay
    return true;
}

void CVela2Shell::RestoreValues(TSetting const& setting, bool bSound)
{
    const auto isFixed = [this](long lParam) {
        C const* const p = GetController(int(lParam));
        return !p || p->CheckFlag(C::kFlagFixed);
    };
    const auto load = [&](long lParam) {
        if (setting.Has(SlotOf(lParam)))
            SetParam(lParam, setting.Value(lParam), C::kModeLoad);
    };

    // First what others depend on
    for (long l = kMacroCutoff; l <= kMacroRelease; ++l)
        ResetToDefault(l, C::kModeLoad);
    for (long l : { kDisplay, kEndSeg })
        if (!isFixed(l)) {
            if (setting.Has(SlotOf(l)))
                load(l);
            else
                ResetToDefault(l, C::kModeHostText);
        }
    for (long l : { kKeyboardMode, kUnison })
        if (!isFixed(l))
            load(l);
    if (!isFixed(kVectorMode)) {
        if (bSound)
            m_pSynth->m_Fixed = setting.Fixed(); // first, because the mode may show these values
        load(kVectorMode);
    }

    const long lCount = std::min(setting.Count(), kNumSlots);
    for (long i = 1; i < lCount; ++i)
        if (const long l = kSlots[i];
            l != kKeyboardMode && l != kUnison && l != kSelectPoint && l != kVectorMode && l != kDisplay)
            SetParam(l, setting.m_vValues[i], C::kModeLoad);
    for (long i = std::max(lCount, 1L); i < kNumSlots; ++i)
        ResetToDefault(kSlots[i], C::kModeLoad);
}

// Until version 2 "Analog" decided how oscillators and filters begin
void CVela2Shell::ConvertAnalog(TSetting const& setting)
{
    const bool bHard = CtrlValue(kAnalog) <= 0.0f;
    SetParam(kFilterReset, bHard ? 1.0f : 0.0f, C::kModeLoad);
    SetParam(kOscStart, bHard ? 2.0f : 0.0f, C::kModeLoad);
    if (setting.Has(SlotOf(kFilterReset)))
        SetParam(kOscStart, 2.0f * setting.Value(kFilterReset));
}

// In older settings, modulation of the filter's FM was relative to its amount
void CVela2Shell::ConvertFilterFM(float fAmount)
{
    const auto convert = [&](long lTarget, long lAmount) {
        if (CtrlValue(lTarget) == float(TVela2Matrix::kFM))
            SetParam(lAmount, (fAmount - 1.0f) * CtrlValue(lAmount), C::kModeLoad);
    };
    for (long l = 0; l < kRoutes * kPerRoute; l += kPerRoute) {
        convert(kTarget + l, kAmount + l);
        convert(kTarget + l, kAmountVia + l);
    }
    convert(kPadXTarget, kPadXAmount);
    convert(kPadYTarget, kPadYAmount);
}

void CVela2Shell::RestoreEnvelope(TSetting const& setting)
{
    TPoint* const pPoints = m_pSynth->m_atVecSegData;
    CChunkReader chunks = setting.Chunks();
    if (setting.Version() < 2) {
        std::fill_n(pPoints, CVela2Controls::kPoints,
                    TPoint{ CtrlValue(kOscX), CtrlValue(kOscY), CtrlValue(kPadX), CtrlValue(kPadY), CtrlValue(kTime) });
    } else if (chunks.FindChunk(kEnvelope)) {
        const long lCount = std::min(long(chunks.ReadInt32()), CVela2Controls::kPoints);
        for (long i = 0; i < lCount; ++i) {
            float af[kPointFloats];
            for (float& f : af)
                f = chunks.ReadFloat();
            pPoints[i] = StoredPoint(af);
        }
    } else {
        for (size_t i = 0; i < setting.m_vPoints.size(); i += kPointFloats)
            pPoints[i / kPointFloats] = StoredPoint(setting.m_vPoints.data() + i);
    }
    m_pSynth->SetVectorData();
    if (C const* const p = GetController(kSelectPoint);
        !p->CheckFlag(C::kFlagFixed) && setting.Has(SlotOf(kSelectPoint)))
        SetParam(kSelectPoint, setting.Value(kSelectPoint), C::kModeLoad);
    else
        m_pSynth->SetVectorFaders();
    if (m_pSynth->GetSelectedPoint() == 0) // point 0 has no time: the knobs keep their own positions
        for (long l : { kTime, kRelTime })
            if (setting.Has(SlotOf(l)))
                SetParam(l, setting.Value(l), C::kModeLoad);
    m_pSynth->CheckDoubleSliders();
}

void CVela2Shell::RestoreEasyControls(TSetting const& setting)
{
    CChunkReader chunks = setting.Chunks();
    if (chunks.FindChunk(kEasyControls)) {
        const long lCount = std::min(long(chunks.ReadInt32()), kEasySlots);
        for (long i = 0; i < lCount; ++i)
            SetParam(kFirstEasy + i, chunks.ReadFloat(), C::kModeLoad);
        return;
    }
    if (!chunks.FindChunk(kOldEasyControls))
        return;
    // Order of old settings, by the numbers in m_tMacroPara
    static constexpr short kOrder[] = { 213, 210, 214, 215, 216, 219, 223, 175, 176, 177, 178, 179, 180, 181, 183, 188,
                                        184, 186, 187, 190, 189, 191, 192, 194, 193, 195, 196, 197, 198, 199, 200, 201,
                                        202, 203, 204, 205, 208, 209, 207, 226, 224, 227, 229, 228, 230, 225, 220 };
    const long lCount = std::min(long(chunks.ReadInt32()), long(std::size(kOrder)));
    for (long i = 0; i < lCount; ++i)
        SetParam(kOrder[i], chunks.ReadFloat(), C::kModeLoad);
    // Old settings lack these controls: their positions follow from a parameter that each has moved
    for (auto [lEasy, lMoved] : { std::pair<int, int>(182, kGlide),
                                  { 185, kResonance2 },
                                  { 206, kCutoff2 },
                                  { 211, kSemitone + kOsc2 },
                                  { 212, kTable + kOsc2 },
                                  { 217, kSemitone + kOsc2 },
                                  { 218, kTable + kOsc2 },
                                  { 221, kDecay },
                                  { 222, kAnalog } }) {
        C *const pEasy = GetController(lEasy), *const pMoved = GetController(lMoved);
        if (pEasy && pMoved)
            pEasy->SetFaderPosition(long(float(std::max(pMoved->GetPosition(), 0L)) / float(pMoved->GetMaxPosition()) *
                                         float(pEasy->GetMaxPosition())),
                                    C::kSnap | C::kFilter);
    }
}
