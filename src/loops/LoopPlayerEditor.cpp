// What editors see of the player, and do to it: properties, news, markers, dropped files, and view data sources
#include "loops/LoopPlayerDisplays.h"
#include "loops/LoopPlayerShell.h"
#include "loops/LooperViewDataSource.h"
#include "params/CTRLMenu.h"
#include "platform/MainLoop.h"
#include <algorithm>
#include <cmath>
#include <limits>

inline namespace vxdsp {

using C = CCTRLController;

// Answers a property by its main ID and leaves unknown ones to the base class. Arguments of a
// request, such as the path of a drop test, come in the ID's custom data.
void const* CLoopPlayerShell::OnGetProperty(void const* pID)
{
    const VXPropertyIDCpp id(pID);
    // Numbers go out as float, so long positions keep only about seven digits.
    const auto number = [](double d) { return KolxLend(KolxNumberWithFloat(float(d))); };
    const auto truth = [](bool b) { return KolxLend(KolxNumberWithBool(b)); };
    switch (id.GetMainID()) {
    case kPropWaveform: return KolxLend(GetDisplayData(id.GetCustomData()));
    case kPropDisplayLength: return number(double(GetDisplayLength()));
    case kPropLength: return number(Length());
    case kPropPosition: return number(CurrentPosition());
    // Null while there are no markers, so the receiver has to allow for that.
    case kPropMarkers: return GetMarkers();
    case kPropInSeconds: return KolxLend(KolxNumberWithInt(!isUsingBeats()));
    case kPropAlwaysTrue: return truth(true);
    case kPropPlaying: return truth(m_pEngine->isPlaying());
    case kPropFileName: return KolxLend(KolxStringCreate(FileName(true)));
    case kPropFileHasBeats: return truth(m_pEngine->fileReallyHasBeats());
    case kPropFileLoaded: return truth(!isEmpty());
    case kPropMode: return KolxLend(KolxNumberWithInt(int(CtrlValue(kPlayerMode))));
    case kPropDropTypes: {
        VXPlugInUserDataCpp_Array types;
        // Only sub ID 0 takes files, others get an empty list. OnTestDrop and OnDrop likewise turn
        // down targets other than 0.
        if (id.GetSubID() == 0)
            types.Append(KolxAdopt(KolxStringCreate("public.url")).Get());
        return types;
    }
    case kPropTestDrop: {
        const VXPlugInUserDataCpp_Dictionary request(id.GetCustomData());
        return KolxLend(KolxNumberWithInt(OnTestDrop(request.GetLong("targetID"), request.GetString("filePath"))));
    }
    default: return CPlugInShell::OnGetProperty(pID);
    }
}

void const* CLoopPlayerShell::GetPropertyInfo(void const* pID)
{
    const long lID = VXPropertyIDCpp(pID).GetMainID();
    // Takes the player's IDs as one run from kPropWaveform to kPropTestDrop. A new property has to
    // lie between them to be described here.
    if (lID < kPropWaveform || lID > kPropTestDrop)
        return CPlugInShell::GetPropertyInfo(pID);
    return VXPlugInUserDataCpp_PropertyInfo(false, true);
}

void CLoopPlayerShell::Notify(long lCode, void const* pData)
{
    // Until the shell is set up, the base class gets the news unchanged.
    if (!IsSetUp())
        return CPlugInShell::Notify(lCode, pData);
    const VXPlugInUserDataCpp_Dictionary data(pData);
    const auto name = [&] { return KolxRef<__KolxString const>(data.GetString("name")); };
    // A position comes either in a dictionary, along with a name for instance, or as a bare
    // number.
    const double dPosition = data.IsValid() ? double(data.GetFloat("position")) : DoubleFromKolxNumber(pData);
    // The undo step has to come before the edit, while the old markers and file are still there to
    // be kept. The range test needs the marker codes to stay in one run.
    if ((lCode >= kNewsAddMarker && lCode <= kNewsRemoveAllMarkers) || lCode == kNewsDrop)
        TriggerFullSettingUndoStep();
    switch (lCode) {
    case kNewsAddMarker: // on a beat, if the file follows the song
        // Adding kRounded before the floor lets a position that a rounding error left just short
        // of a beat still count as that beat.
        return EditMarkers(isUsingBeats() ? std::floor(dPosition + kRounded) : dPosition,
                           [&](auto& markers, long l) { markers.AddMarker(name().Get(), l); });
    case kNewsRenameMarker:
        return EditMarkers(dPosition, [&](auto& markers, long l) { markers.RenameMarkerAtPosition(name().Get(), l); });
    case kNewsRemoveMarker: return EditMarkers(dPosition, [](auto& markers, long l) { markers.DeleteMarker(l); });
    case kNewsRemoveAllMarkers: return EditMarkers(0.0, [](auto& markers, long) { markers.ClearMarkers(); });
    case kNewsMarkerMenu: return TriggerMarkerAction(dPosition);
    case kNewsDrop: return OnDrop(data.GetLong("targetID"), data.GetString("filePath"));
    default: CPlugInShell::Notify(lCode, pData);
    }
}

void CLoopPlayerShell::PlugInUserDidConnect(long long, bool bIsUserInterface)
{
    // Only user interfaces are added as listeners, and none while the shell closes. The pointer
    // given here comes back as pShell in NotificationHandler.
    if (bIsUserInterface && !m_bClosing)
        m_DataSources.Add(this, NotificationHandler);
    // Set for any user that connects, so that the next UserIdle with a file loaded brings a new
    // editor up to date.
    m_bFileChanged = m_bRefreshEditor = m_bRedraw = true;
}

void CLoopPlayerShell::UserIdle()
{
    // Returns before the flags are taken, so requests made while the player is empty wait until a
    // file is there.
    if (!m_pEngine || isEmpty())
        return;
    // The fraction is read once, so that the value compared is also the one remembered. A redraw
    // is asked for only if it has moved since the last call.
    if (const float f = m_fFraction; std::exchange(m_fLastDrawn, f) != f)
        m_bRedraw = true;
    // However often a refresh was requested since the last call, the editor hears of it once.
    if (m_bRefreshEditor.Take()) {
        BroadcastNotification(kNewsRefresh, nullptr, false);
        BroadcastPropertyChange(MakePropertyID(kPropFileName), KolxLend(KolxStringCreate(FileName(true))), false);
        RefreshFaderStates();
    }
    // Comes last, so a redraw asked for by the moved position above still goes out in this call.
    if (m_bRedraw.Take())
        BroadcastNotification(kNewsRedraw, nullptr, false);
}

void CLoopPlayerShell::NotificationHandler(void* pShell, unsigned uCode, void*)
{
    // The cast is right only because PlugInUserDidConnect registers the shell itself as the
    // context.
    if (pShell)
        static_cast<CLoopPlayerShell*>(pShell)->HandleUINotification(uCode);
}

void CLoopPlayerShell::HandleUINotification(unsigned uCode)
{
    // Translates the shell's own codes into news for editors. Codes without a case, such as a
    // changed current marker, aren't passed on from here.
    switch (uCode) {
    case kTransportChanged:
        return BroadcastNotification(kNewsPlaying, KolxLend(KolxNumberWithBool(m_pEngine->isPlaying())), false);
    case kFileChanged:
        BroadcastPropertyChange(MakePropertyID(kPropFileName), KolxLend(KolxStringCreate(FileName(true))), false);
        return BroadcastNotification(kNewsRedraw, nullptr, false);
    case kMarkersChanged: return BroadcastNotification(kNewsRedraw, nullptr, false);
    default: break;
    }
}

// Makes the parameter anew if its range, the number of markers, has changed, but not for 0. Hosts are told in any case,
// because they keep the markers' names.
void CLoopPlayerShell::MakeGotoMarker()
{
    const long lMarkers = NumMarkers();
    // Read before the controller is replaced, since the new one starts at 0.
    const float fBefore = CtrlValue(kPlayerGotoMarker);
    if (lMarkers > 0 && GetController(kPlayerGotoMarker)->GetMaxPosition() != lMarkers) {
        auto pNew = std::make_unique<CCTRLPlayerGotoMarker>(this, lMarkers);
        // The flag and the path belong to the controller object, so a new one has to be given them
        // again.
        pNew->SetFlag(C::kFlagNotSaved);
        pNew->m_pPath = "Transport";
        ReplaceControllerAtID(kPlayerGotoMarker, 0.0f, std::move(pNew));
        // A number past the new end moves to the last marker: 7 becomes 5 if 5 markers are left.
        Set(kPlayerGotoMarker, std::min(fBefore, float(lMarkers)));
    }
    // Sent after the replacement, so a host that asks back at once meets the new range and names.
    AutomationCallback(kPlayerGotoMarker, kHintDescriptionsChanged, -1, kSourceLibrary);
    AutomationCallback(kPlayerGotoMarker, kHintChanged, -1, kSourceLibrary);
}

// ---- The waveform

void CLoopPlayerShell::overviewData(float fStart, float fSpan, int iPoints, float* pPairs) const
{
    // Start and span are in the unit of the display, beats or seconds. SecondsOf converts
    // positions, so the end is converted as a position rather than the span as a length. pPairs
    // needs room for iPoints pairs.
    m_pEngine->GetWaveformArrayWithSeconds(float(SecondsOf(double(fStart))), float(SecondsOf(double(fStart + fSpan))),
                                           iPoints, pPairs);
}

// ---- Markers

KolxRef<__KolxArray> CLoopPlayerShell::CreateMarkerArray() const
{
    // Null without a file or without markers. The file is used only inside WithFile; what leaves
    // is an array the caller holds a reference to.
    return m_pEngine->WithFile([](TLoopFile const* pFile) {
        return KolxAdopt(pFile && pFile->m_pMarkers->GetNumberOfMarkers() > 0 ? pFile->m_pMarkers->CreateMarkerArray()
                                                                              : nullptr);
    });
}

void const* CLoopPlayerShell::GetMarkers() const
{
    const KolxRef<__KolxArray> pArray = CreateMarkerArray();
    if (!pArray)
        return nullptr;
    // Maps each position, in beats or seconds to match the display, to the marker's name. Markers
    // without a name are left out, so the dictionary can be empty though there are markers.
    const auto pResult = KolxAdopt(__KolxDictionary::CreateMutable());
    for (long i = 0; i < pArray->Count(); ++i) {
        auto const* const pMarker = KolxCast<__KolxDictionary>(pArray->At(i));
        const double d = DoubleFromKolxNumber(pMarker->Get(isUsingBeats() ? "beatPosition" : "secondsPosition"));
        if (pMarker->Get("name"))
            pResult->Set(KolxAdopt(KolxNumberWithFloat(float(d))).Get(), pMarker->Get("name"));
    }
    // KolxLend uses up a reference and pResult gives up its own on return, so one more is needed
    // for the caller to receive a living object.
    return KolxLend(KolxRetain(pResult.Get()));
}

// Does nothing while the file plays. A start that waits is called off.
template <class F> void CLoopPlayerShell::EditMarkers(double dPosition, F&& edit)
{
    // The common path of all marker edits: it checks that editing is possible, turns the position
    // into a sample index and passes that to edit together with the file's markers. The edit runs
    // before this returns, so lambdas may capture by reference.
    TLoopFile* const pFile = m_pEngine->GetFile();
    if (!pFile || m_pEngine->isPlaying())
        return;
    m_pEngine->StopCommand();
    // Markers are kept in samples, whatever the display uses: 2.5 s at a rate of 44100 is sample
    // 110250. Fractions of a sample are cut off.
    edit(*pFile->m_pMarkers, long(SecondsOf(dPosition) * pFile->m_dFs));
    SetSettingDirty(true);
    // Told only after the edit, because listeners answer by reading the markers again.
    Tell(kMarkersChanged);
}

// Enables the marker commands that are possible at a position
void CLoopPlayerShell::TriggerMarkerAction(double dPosition)
{
    // MarkerAt answers a negative index if no marker is at the position. bAny is tested first, and
    // the use of pFile without a null test rests on it.
    const bool bAny = NumMarkers() > 0,
               bHere =
                   bAny && m_pEngine->WithFile([&](TLoopFile const*pFile) { return MarkerAt(*pFile, dPosition) >= 0; });
    auto& menu = static_cast<CCTRLMenu&>(*GetController(kPlayerMarkerCommands));
    // In the order of the menu's entries: the first needs a file, the next two a marker at the
    // position, the last any marker at all. Between two markers only the first and the last are
    // enabled.
    const bool aPossible[] = { !isEmpty(), bHere, bHere, bAny };
    for (int i = 0; i < 4; ++i)
        menu.EnableSelection(i, aPossible[i], true);
    // The commands switched above are 0 to 3, so 4 selects none of them.
    Set(kPlayerMarkerCommands, 4.0f, C::kModeHost);
    menu.SetFlagsDirty(C::kFlagMenu);
}

void CLoopPlayerShell::CheckMarkerEnableState()
{
    // Markers have no use only if playback starts from the song and doesn't cycle. Editors are
    // told just when this changes, and they get the opposite value, enabled rather than disabled.
    const bool bDisabled = long(CtrlValue(kPlayerPlayFrom)) == kFromSong && CtrlValue(kPlayerCycle) == 0.0f;
    if (std::exchange(m_bMarkersDisabled, bDisabled) != bDisabled)
        BroadcastNotification(kNewsMarkersEnabled, KolxLend(KolxNumberWithBool(!bDisabled)), false);
}

// ---- Dropped files

bool CLoopPlayerShell::OnTestDrop(long lTarget, __KolxString const* pPath) const
{
    CFileRef file;
    // The tests run from cheap to costly, and the file is opened only if the path could be read.
    // The player itself stays as it is.
    return lTarget == 0 && pPath && file.SetFromURLString(pPath->Text()) && CAudioFileIO(file, 2).IsOpen();
}

void CLoopPlayerShell::OnDrop(long lTarget, __KolxString const* pPath)
{
    CFileRef file;
    if (lTarget != 0 || !pPath || !file.SetFromURLString(pPath->Text()))
        return;
    // The code is handed on for success too. A file with several tempi counts as loaded, so the
    // displays are refreshed for it as well; after other codes they are left alone.
    const eLooperErrorCodes eCode = OpenFile(file);
    HandleErrorReturnCode(eCode);
    if (eCode == kLoopFileOpened || eCode == kLoopFileSeveralTempi)
        RefreshAfterFileLoaded(true);
}

// ---- View data sources

using CPlayerViewDataSource = TLooperViewDataSource<CLoopPlayerShell>;

namespace {
// Feeds a waveform view. It keeps no values of its own but asks the shell on each call, and turns
// the shell's codes into the view's notifications.
class VXDSPWaveformViewDataSource final : public CPlayerViewDataSource, public VXDSPWaveformDataSource
{
public:
    explicit VXDSPWaveformViewDataSource(VXBaseViewDataSourceConnection* p) : CPlayerViewDataSource(p) {}

    void handleShellNotify_arguments(int iCode, void* pArgument) override
    {
        switch (iCode) {
        case CLoopPlayerShell::kTransportChanged:
            return postNotificationName(VXDSPWaveformDataSourceTransportChangedNotification);
        case CLoopPlayerShell::kFileChanged:
            return postNotificationName(VXDSPWaveformDataSourceBufferChangedNotification);
        // Dropped on purpose rather than left to the default: markers have a data source of their
        // own below.
        case CLoopPlayerShell::kMarkersChanged:
        case CLoopPlayerShell::kCurrentMarkerChanged: return;
        case CLoopPlayerShell::kTimeSignatureChanged:
            return postNotificationName(VXDSPWaveformDataSourceTimeSignatureChangedNotification);
        default: VXDSPViewDataSourceBase::handleShellNotify_arguments(iCode, pArgument);
        }
    }
    void overviewDataForInterval(float fStart, float fDuration, int iPoints, VXDSPWaveViewData* pData) override
    {
        // The view's records are filled as one run of floats, which needs each to be a pair that
        // begins with m_fMax. The 0 after the comma gives Ask a value to return, as overviewData
        // has none.
        Ask([=](auto& shell) { return shell.overviewData(fStart, fDuration, iPoints, &pData->m_fMax), 0; }, 0);
    }
    float currentPlaybackPosition() override
    {
        return Ask([](auto& shell) { return float(shell.CurrentPosition()); }, 0.0f);
    }
    bool isEmpty() override
    {
        // The second argument of Ask is the fallback, chosen to describe an empty player.
        return Ask([](auto& shell) { return shell.isEmpty(); }, true);
    }
    bool isUsingBeats() override
    {
        return Ask([](auto& shell) { return shell.isUsingBeats(); }, true);
    }
    bool isPlaying() override
    {
        return Ask([](auto& shell) { return shell.Engine().isPlaying(); }, false);
    }
    bool isRecording() override { return false; }
    bool isUpdating() override { return false; }
    float length() override
    {
        return Ask([](auto& shell) { return float(shell.Length()); }, 0.0f);
    }
    int measureNumberForBeat(float fBeat) override
    {
        return Ask([=](auto& shell) { return shell.MeasureAt(double(fBeat)); }, 0);
    }
    int numerator() override
    {
        return Ask([](auto& shell) { return int(shell.Numerator()); }, 0);
    }
    int denominator() override
    {
        return Ask([](auto& shell) { return int(shell.CtrlValue(kPlayerDenominator)); }, 0);
    }
};

// Feeds a list of markers, and moves playback when one is chosen. Unlike the waveform source it
// remembers something: the region found last.
class VXDSPFileMarkersViewDataSource final : public CPlayerViewDataSource, public VXDSPFileMarkersDataSource
{
public:
    explicit VXDSPFileMarkersViewDataSource(VXBaseViewDataSourceConnection* p) : CPlayerViewDataSource(p) {}

    void handleShellNotify_arguments(int iCode, void* pArgument) override
    {
        switch (iCode) {
        case CLoopPlayerShell::kTransportChanged: return;
        case CLoopPlayerShell::kFileChanged:
            return postNotificationName(VXDSPFileMarkersDataSourceFileChangedNotification);
        case CLoopPlayerShell::kMarkersChanged:
            return postNotificationName(VXDSPFileMarkersDataSourceMarkersChangedNotification);
        case CLoopPlayerShell::kCurrentMarkerChanged:
            return postNotificationName(VXDSPFileMarkersDataSourceCurrentMarkerChangedNotification);
        default: VXDSPViewDataSourceBase::handleShellNotify_arguments(iCode, pArgument);
        }
    }
    KolxRef<__KolxArray> markerInformation() override
    {
        // The shell's answer is null while there are no markers, so users of this have to test for
        // null as well as for an empty array.
        return Ask([](auto& shell) { return shell.CreateMarkerArray(); }, KolxAdopt(__KolxArray::CreateMutable()));
    }
    double currentMarkerPosition() override
    {
        // kAhead is added so that a position a hair before a marker already counts as having
        // reached it.
        const double d = Ask([](auto& shell) { return shell.CurrentPosition(); }, 0.0) + CLoopPlayerShell::kAhead;
        // As long as the position stays within the region found last, the answer comes without
        // building the list of markers.
        if (d > m_dRegionStart && d < m_dRegionStart + m_dRegionLength)
            return m_dRegionStart;
        m_dRegionStart = 0.0;
        // Needs the markers in ascending order. With markers at 4 and 8, 5 gives a start of 4 and
        // a length of 4, while 2 gives the stretch from 0 to 4.
        for (double dMarker : MarkerTimes()) {
            if (dMarker > d) {
                m_dRegionLength = dMarker - m_dRegionStart;
                return m_dRegionStart;
            }
            m_dRegionStart = dMarker;
        }
        // Nothing follows the last marker, so its region gets a length that no position will
        // reach.
        m_dRegionLength = double(std::numeric_limits<float>::max());
        return m_dRegionStart;
    }
    void setPlaybackPosition(double dPosition) override
    {
        // Goes to the last marker at or before the position, not to the position itself: with
        // markers at 4 and 8, 6 leads to 4. Before the first marker it leads to 0. This too relies
        // on ascending order.
        double dMarker = 0.0;
        for (double d : MarkerTimes())
            if (d <= dPosition)
                dMarker = d;
        Ask([=](auto& shell) { return shell.Seek(dMarker), 0; }, 0);
    }
    KolxRef<__KolxString> fileName() override
    {
        return Ask([](auto& shell) { return KolxAdopt(KolxStringCreate(shell.FileName(true))); },
                   KolxRef<__KolxString>());
    }
    bool isEmpty() override
    {
        return Ask([](auto& shell) { return shell.isEmpty(); }, true);
    }
    bool isUsingBeats() override
    {
        return Ask([](auto& shell) { return shell.isUsingBeats(); }, true);
    }
    int measureNumberAtBeat(double dBeat) override
    {
        return Ask([=](auto& shell) { return shell.MeasureAt(dBeat); }, 0);
    }

private:
    std::vector<double> MarkerTimes()
    {
        std::vector<double> v;
        const KolxRef<__KolxArray> pArray = markerInformation();
        // The key follows the display's unit, so these times can be compared with the shell's
        // current position. A null array gives an empty list.
        char const* const pKey = isUsingBeats() ? "beatPosition" : "secondsPosition";
        for (long i = 0; pArray && i < pArray->Count(); ++i)
            v.push_back(DoubleFromKolxNumber(KolxCast<__KolxDictionary>(pArray->At(i))->Get(pKey)));
        return v;
    }
    // The length of 0 makes the first query search, since no position lies inside an empty region.
    double m_dRegionStart = 0.0, m_dRegionLength = 0.0; // around the position last asked for
};
} // namespace

void* CLoopPlayerShell::MakeViewDataSource(VXDSPViewDataSourceType eType)
{
    switch (eType) {
    // The classes have several bases, and a void pointer forgets which one it points to. The cast
    // fixes it to the KolxObject part, which the receiver has to cast back to. The new object
    // passes to the caller; an unknown type gives null.
    case kViewWaveform: return static_cast<KolxObject*>(new VXDSPWaveformViewDataSource(this));
    case kViewFileMarkers: return static_cast<KolxObject*>(new VXDSPFileMarkersViewDataSource(this));
    default: return nullptr;
    }
}
}
