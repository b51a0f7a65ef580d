// What settings keep of Brisk FX, and settings of its older versions
#include "framework/ChunkStreams.h"
#include "loops/multifx/BriskFXShell.h"
#include "platform/PropertyLists.h"

inline namespace vxdsp {

using namespace Brisk;

static constexpr uint32_t kIdentityTag = 0x53544944; // 'STID': which pattern of the library a step modulator has

// The values, the modules' order, the UUIDs of the three patterns, and the end
CStoredSetting CBriskFXShell::MakeSetting()
{
    CStoredSetting setting = PlainSetting();
    AddOrder(setting);
    // The records carry no number of their own lane. OnSetSettings gives the first one it finds to
    // step modulator 0, the next to 1 and so on, so every lane has to write one, in this order; a
    // skipped lane would shift those after it.
    for (TLane const& lane : m_aLanes) {
        const auto pUUID = KolxAdopt(KolxStringCreate(UUIDOf(lane.m_pPattern)));
        const auto pList = KolxAdopt(KolxPListCreateData(pUUID.Get(), kPListBinary));
        setting.AddRecord(kIdentityTag, pList->Bytes(), size_t(pList->Length()));
    }
    AddEnd(setting);
    return setting;
}

// Version 4 numbered the parameters otherwise. Answers the present index; 0: the parameter is gone.
static int IndexOfVersion4(long l)
{
    // Indexed by the old number: entry 1 is kGateMix, entry 9 kFilterHeading. A parameter that is
    // gone keeps its 0, because removing an entry would shift everything behind it, the lanes
    // included, as kFirstOfLanes is the size of this table.
    static constexpr short kFirst[] = {
        0, kGateMix, 0, 0, kPan, 0, 0, 0, 0, kFilterHeading, kFilterOn, kFilterMix, kFilterType, kFilterCutoff,
        kFilterResonance, 0, 0, 0, 0, 0, 0, 0, kDistortionHeading, kDistortionOn, kExciter, kDirt, kModFXHeading,
        kModFXOn, kModFXMix, kModFXDelay, kModFXRate, kModFXDepth, kModFXFeedback, kDelayHeading, kDelayOn,
        kDelayMix, kDelayFeedback, kDelayLeft, kDelayRight, kDelaySync, kDelayCutoff, kDelayMode, kReverbHeading,
        kReverbOn, kReverbMix, kReverbTime, kReverbMode, kMasterHeading, 0, kMix, kOutput, kPadHeading, kXOn, kYOn,
        kXTarget1, kYTarget1, kXDepth1, kYDepth1, kX, kY, 0, kInputGain, 0, 0, 0, 0, 0, 0, 0, 0, kShownLane,
        kNumSteps, Of(1, kNumSteps), Of(2, kNumSteps)
    };
    static constexpr short kOfLane[] = { kLaneHeading, kLaneOn, kTarget, kAttack, kHold,        kRelease,
                                         kDepth,       kSwing,  kRate,   kSync,   kAttackCurve, kReleaseCurve };
    // The 74 single parameters are followed by blocks of 3596 numbers, one for each lane. Old
    // number 3672 leaves 3598 after the 74, which is block 1 with remainder 2, thus Of(1,
    // kTarget).
    constexpr long kFirstOfLanes = std::size(kFirst), kOldStride = 3596, kSteps = std::size(kOfLane),
                   kSecondTargets = 28843;
    static constexpr short kLast[] = { kXTarget2, kYTarget2, kXDepth2, kYDepth2 };
    // The test for l > 0 keeps a negative number from reading in front of the table.
    if (l < kFirstOfLanes)
        return l > 0 ? kFirst[l] : 0;
    if (const long lLane = (l - kFirstOfLanes) / kOldStride; lLane < kLanes) {
        const long lOfLane = (l - kFirstOfLanes) % kOldStride;
        // Remainders 0 to 11 go through kOfLane. From 12 on they are steps and only move by a
        // constant: 12 becomes kStepValue, 13 the parameter after it. This holds only while the
        // present step parameters stay consecutive and in the old order. The rest of the block
        // answers 0.
        return lOfLane < kSteps                       ? Of(int(lLane), kOfLane[lOfLane])
               : lOfLane < kSteps + 4 * 4 * kMaxSteps ? Of(int(lLane), int(kStepValue + lOfLane - kSteps))
                                                      : 0;
    }
    return l >= kSecondTargets && l < kSecondTargets + 4 ? kLast[l - kSecondTargets] : 0;
}

bool CBriskFXShell::ConvertOldSetting(CStoredSetting& setting)
{
    // The value of a target menu is itself the index of a parameter, as RateOf shows, so
    // renumbering the parameters alone would leave these menus pointing at old numbers. A new
    // target menu that version 4 also had belongs in this list.
    static constexpr TTargetMenu kTargetMenus[] = { { kXTarget1, 0 },
                                                    { kXTarget2, 0 },
                                                    { kYTarget1, 0 },
                                                    { kYTarget2, 0 },
                                                    { Of(0, kTarget), Of(0, kLaneOn) },
                                                    { Of(1, kTarget), Of(1, kLaneOn) },
                                                    { Of(2, kTarget), Of(2, kLaneOn) } };
    return ConvertSetting(setting, kOldVersion, IndexOfVersion4, kTargetMenus, kNone);
}

bool CBriskFXShell::IsLegacySettingType(tSetHeader const& header) const
{
    // The version alone isn't enough, as other plug-ins may also number a setting 4; the ID has to
    // match too.
    return header.version == kOldVersion && GetPlugInIDFromSetting(&header) == uint32_t(m_ePlugInID);
}

unsigned char* CBriskFXShell::CreateVersion7SettingFromLegacySetting(void const* pBlob, long lSize)
{
    return CopyConvertedSetting(pBlob, lSize);
}

bool CBriskFXShell::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    CStoredSetting setting(pBlob, lSize);
    // Changes the setting in place. From here on everything reads the converted copy, not pBlob,
    // whose numbers may still be the old ones.
    const bool bOld = ConvertOldSetting(setting);
    // Lives until the function returns, so the host gets one message for the whole load, also when
    // the base class refuses the setting.
    const CQuiet quiet(this);
    const bool bDone = CPlugInShell::OnSetSettings(setting.Data(), setting.Size(), lFlags);
    if (bDone) {
        if (bOld)
            ResetModuleOrder();
        LoadModules(setting, kFilterType, false);
        // One reader serves all lanes, so that each search goes on behind the record found before.
        CChunkReader chunks = setting.Records();
        for (int i = 0; i < kLanes; ++i) {
            std::string sUUID;
            unsigned char const* pBody;
            // The length counts the 8 bytes in front of the body, hence the subtraction below. A
            // missing or empty record leaves sUUID empty, and LoadChoice is called all the same,
            // so that no lane keeps the choice from before.
            if (int iLength; chunks.FindNextChunk(kIdentityTag, &pBody, iLength) && iLength > 8) {
                const auto pText = ReadPList(pBody, iLength - 8);
                if (char const* const p = KolxStringUTF8(KolxCast<__KolxString>(pText.Get())))
                    sUUID = p;
            }
            LoadChoice(i, sUUID);
        }
        if (bOld) // present settings may have been saved while automation moved them
            NormalizeEnvelopes();
    }
    return bDone;
}

// The identities are texts, which have no byte order
void CBriskFXShell::SwapSettingsData(unsigned char* pTo, unsigned char const* pFrom, long lSize)
{
    // The values are 4 bytes each behind the header, so a count of 10 makes 40 bytes. The limit of
    // lSize keeps a count that is too large from reaching past the end, and leaves nothing for the
    // chunks then.
    const long lValues = std::min(long(sizeof(tSetHeader)) + 4 * long(ReadSetHeader(pTo).count), lSize);
    CPlugInShell::SwapSettingsData(pTo, pFrom, lValues);
    CopyAndSwapChunks(pTo + lValues, pFrom + lValues, lSize - lValues,
                      [](CChunkSwapper& swapper, unsigned uTag, int iLength) {
                          // Starts behind the chunk's first 8 bytes and swaps whole words only: a
                          // length of 16 gives two words, a length of 15 just one.
                          for (int i = 8; uTag != kIdentityTag && i + 4 <= iLength; i += 4)
                              swapper.ReadAndSwapInt32();
                      });
}
}
