#include "HostedPlugIn.h"
#include "Errors.h"
#include "Layouts.h"
#include "Progress.h"
#include "SoundFile.h"
#include "effects/pedalboard/PedalBoardShell.h"
#include "framework/PlugInShell.h"
#include "framework/ProcessInfo.h"
#include "loops/LooperShell.h"
#include "platform/Bundles.h"
#include "platform/Denormals.h"
#include "platform/MainLoop.h"
#include "platform/MusicalContext.h"
#include "platform/Progress.h"
#include <algorithm>
#include <chrono>
#include <cmath>
#include <limits>
#include <tuple>
#include <utility>

CHostedPlugIn::CHostedPlugIn(const TPlugInEntry& entry, const TSetup& setup)
    : m_Entry(entry), m_pPlugIn(entry.Create()), m_Setup(setup)
{
    m_pPlugIn->SetHost(&m_Host);
    m_lLayout = SelectLayout(*m_pPlugIn, setup.m_lLayout, setup.m_lChannels, setup.m_lSideChains, setup.m_vSpeakers);
    const long lStatus =
        m_pPlugIn->Setup(float(setup.m_dRate), setup.m_lMaxFrames, 0, VXDSPPlugIn::renderQuality(setup.m_lQuality));
    if (LibraryFilesAreMissed())
        throw TFailure(""); // the log has told the reason
    if (lStatus != 0)
        throw TFailure(entry.m_sName + " refused to be set up (status " + std::to_string(lStatus) + ")");
    long lIn = 0, lOut = 0;
    for (long b = 0; b < m_pPlugIn->GetNumInputBusses(); ++b)
        lIn += m_pPlugIn->GetNumChannelsOnInputBus(b);
    for (long b = 0; b < m_pPlugIn->GetNumOutputBusses(); ++b)
        lOut += m_pPlugIn->GetNumChannelsOnOutputBus(b);
    m_lInputs = m_pPlugIn->NumInputChannels();
    if (setup.m_lSideChains && lIn == m_lInputs)
        throw TFailure(entry.m_sName + " has no side chain in this layout");
    m_vIn.assign(size_t(lIn), std::vector<float>(size_t(setup.m_lMaxFrames)));
    m_vOut.assign(size_t(lOut), std::vector<float>(size_t(setup.m_lMaxFrames)));
    for (auto& v : m_vIn) // a side chain that isn't connected has no buffers
        m_vpIn.push_back(long(m_vpIn.size()) < m_lInputs || setup.m_lSideChains ? v.data() : nullptr);
    for (auto& v : m_vOut)
        m_vpOut.push_back(v.data());
    SetTempi({ { 0.0, 0.0, setup.m_dTempo } });
    if (constexpr long kHostTells = 1, kPatchStarts = 1; dynamic_cast<CLooperShell*>(m_pPlugIn.get()))
        m_pPlugIn->CtrlSetValue(kHostTells, kPatchStarts); // loopers wait for a patch
    // Tells the plug-in that nobody listens live: its blocks then wait for background work
    const KolxReleaseScope scope;
    m_pPlugIn->SetValueForKey(KolxLend(KolxStringCreate("OfflineRendering")), kKolxTrue);
}

CHostedPlugIn::~CHostedPlugIn() = default;

// Many files repeat a signature that holds already. That must not begin a block, because the sound may depend on where
// blocks begin.
static bool IsNew(const TSignature& s, const TSignature& before)
{
    const double dBars = (s.m_dBeat - before.m_dBeat) / std::ldexp(4.0 * before.m_aBytes[0], -before.m_aBytes[1]);
    const bool bMetre = s.m_aBytes[0] > 0 && s.m_aBytes[1] <= 6;
    return bMetre && (s.m_aBytes[0] != before.m_aBytes[0] || s.m_aBytes[1] != before.m_aBytes[1] ||
                      std::abs(dBars - std::round(dBars)) > 1e-6);
}

void CHostedPlugIn::SetTempi(std::vector<TTempo> vTempi, const std::vector<TSignature>& vSignatures)
{
    m_vTempi = std::move(vTempi);
    m_pPlugIn->SetBPM(float(m_vTempi[0].m_dTempo));
    TPart part = { 0, m_vTempi[0], { 0.0, 0.0, { 4, 2 } } };
    m_vParts = { part };
    const auto Begin = [&](double dTime) {
        part.m_lStart = FrameAt(dTime);
        m_vParts.push_back(part);
    };
    auto itSignature = vSignatures.begin();
    const auto BeginMetres = [&](double dBefore) {
        for (; itSignature != vSignatures.end() && itSignature->m_dTime < dBefore; ++itSignature)
            if (IsNew(*itSignature, part.m_Signature)) {
                part.m_Signature = *itSignature;
                Begin(itSignature->m_dTime);
            }
    };
    for (const TTempo& tempo : m_vTempi) {
        BeginMetres(tempo.m_dTime);
        if (tempo.m_dTempo != part.m_Tempo.m_dTempo) {
            part.m_Tempo = tempo;
            Begin(tempo.m_dTime);
        }
    }
    BeginMetres(std::numeric_limits<double>::infinity());
    PublishTransport(false); // parameters that are set before the song begins convert times at its tempo
}

void CHostedPlugIn::At(double dSeconds, std::function<void(long)> action)
{
    m_Actions.emplace(dSeconds, std::move(action));
}

void CHostedPlugIn::At(const TTimedEvent& timed)
{
    At(timed.m_dTime, [this, timed](long lTime) {
        CMidiEvent<ZeroExtension> event(lTime, timed.m_aBytes[0], timed.m_aBytes[1], timed.m_aBytes[2]);
        m_pPlugIn->MidiEvent(&event);
    });
}

void CHostedPlugIn::MidiEvent(CMidiEvent<ZeroExtension>* pEvent)
{
    if (pEvent->status >= 0x80 && pEvent->status < 0xF0) // other events are for hosts with faders
        m_vSent.push_back({ double(pEvent->m_lTime) / m_Setup.m_dRate,
                            { uint8_t(pEvent->Kind() | pEvent->Channel()), uint8_t(pEvent->GetData1()),
                              uint8_t(pEvent->GetData2()) } });
}

void CHostedPlugIn::Idle(double dTime)
{
    m_pPlugIn->Idle();
    m_pPlugIn->IdleTick();
    MainLoop::Advance(std::max(dTime - MainLoop::Now(), 0.0));
}

// Work that the plug-in does in the background, such as loading and analysing, belongs to the sound. Some of it only
// goes on while blocks come.
void CHostedPlugIn::FinishLoading()
{
    constexpr double kPatience = 120.0; // seconds without any sign of progress
    CProgress progress;
    for (double dStart = MainLoop::Now();;) {
        const std::vector<TProgressIndicator> vOpen = OpenProgressIndicators();
        const bool bPending = m_pPlugIn->GetPendingTaskProgress() < 0.0f;
        if (vOpen.empty() && !bPending)
            return;
        if (!vOpen.empty()) {
            progress.Show(double(vOpen[0].m_fValue));
            dStart = MainLoop::Now();
        } else if (MainLoop::Now() > dStart + kPatience) {
            throw TFailure("the plug-in is still loading after two minutes");
        }
        if (bPending) {
            for (auto& v : m_vIn)
                std::fill(v.begin(), v.end(), 0.0f);
            const std::pair timed(m_dNanoseconds, m_lTimedFrames); // these blocks don't count
            Execute(m_Setup.m_lMaxFrames);
            std::tie(m_dNanoseconds, m_lTimedFrames) = timed;
        }
        MainLoop::Run(0.01);
        Idle();
    }
}

TAudioBusFormat CHostedPlugIn::OutputLayout()
{
    return m_pPlugIn->GetNumOutputBusses() == 1 ? m_pPlugIn->GetOutputBusFormat(0) : kBusNone;
}

double CHostedPlugIn::Latency() { return double(std::max(0L, m_pPlugIn->GetProcessDelay())); }

void CHostedPlugIn::Prepare(const TSong& song)
{
    const long lPosition = m_lPosition, lTimedFrames = m_lTimedFrames;
    const double dNanoseconds = m_dNanoseconds;
    // Some plug-ins analyse the whole song before they play it, and ask for it in an idle call. When the pedalboard
    // reports the same hint, its chain has changed.
    bool bHeard = false;
    if (!dynamic_cast<CPedalBoardShell*>(m_pPlugIn.get()))
        m_Host.m_onSongWanted = [&] {
            if (song.m_pInput && !std::exchange(bHeard, true)) {
                auto actions = std::exchange(m_Actions, {});
                PlayOnce(song, nullptr);
                m_Actions = std::move(actions);
            }
        };
    Idle();
    FinishLoading();
    m_Host.m_onSongWanted = nullptr;
    if (bHeard)
        song.Rewind();
    if (m_lPosition != lPosition) { // the blocks until now don't belong to the sound
        m_pPlugIn->Reset();
        m_pPlugIn->SetBPM(float(m_vTempi[0].m_dTempo));
        m_uPart = 0;
        m_lPosition = lPosition;
        m_lTimedFrames = lTimedFrames;
        m_dNanoseconds = dNanoseconds;
    }
}

void CHostedPlugIn::Play(const TSong& song, const TOutput& output)
{
    Prepare(song);
    m_Host.Check();
    PlayOnce(song, output);
    Idle();
    FinishLoading(); // work that began while it played may go wrong, too
    Idle();          // the plug-in then tells
    m_Host.Check();
    m_Host.CheckAnswers();
}

double CHostedPlugIn::RingsFor()
{
    // -60 dB; a level that falls less from span to span goes on for ever
    constexpr float kHeard = 0.001f, kFalls = 0.8f;
    // Seconds: the longest pause between two echoes; a span is longer than most loops
    constexpr double kPause = 3.0, kSpan = 10.0;
    const CFlushDenormals flush;
    for (auto& v : m_vIn)
        std::fill(v.begin(), v.end(), 0.0f);
    double dLast = 0.0, dSpanEnd = kSpan;
    float fPeak = 0.0f, fPeakBefore = std::numeric_limits<float>::infinity();
    for (double dTime = 0.0; dTime < dLast + kPause;) {
        PublishTransport();
        Execute(m_Setup.m_lMaxFrames);
        dTime += double(m_Setup.m_lMaxFrames) / m_Setup.m_dRate;
        float fBlock = 0.0f;
        for (const auto& v : m_vOut)
            for (const float f : v)
                fBlock = std::max(fBlock, std::abs(f));
        if (fBlock > kHeard)
            dLast = dTime;
        fPeak = std::max(fPeak, fBlock);
        if (dTime >= dSpanEnd) {
            if (fPeak > kFalls * fPeakBefore)
                return 0.0;
            fPeakBefore = std::exchange(fPeak, 0.0f);
            dSpanEnd += kSpan;
        }
    }
    return dLast;
}

double CHostedPlugIn::SendsFor()
{
    // Seconds: the longest pause between two notes, and the longest time in all
    constexpr double kPause = 30.0, kLongest = 300.0;
    const double dRate = m_Setup.m_dRate, dStart = double(m_lPosition) / dRate;
    const auto IsNote = [](const TTimedEvent& event) { return (event.m_aBytes[0] & 0xE0) == 0x80; };
    CProgress progress;
    size_t uSeen = 0;
    for (double dTime = dStart, dLast = dStart, dAsked = -1.0;;) {
        for (const long lIdle = m_lPosition + std::lround(0.05 * dRate); m_lPosition < lIdle;) {
            PublishTransport();
            Execute(BlockLength());
        }
        Idle(MainLoop::Now() + 0.05);
        dTime = double(m_lPosition) / dRate;
        progress.Show((dTime - dStart) / kLongest);
        for (; uSeen < m_vSent.size(); ++uSeen)
            if (IsNote(m_vSent[uSeen]))
                dLast = std::max(dLast, m_vSent[uSeen].m_dTime);
        const bool bPause = dTime > dLast + kPause;
        if (dTime > dStart + kLongest)
            return bPause ? dLast - dStart : std::numeric_limits<double>::infinity();
        // Asks once for each last note, because long songs have many events
        if (!bPause || std::exchange(dAsked, dLast) == dLast)
            continue;
        const std::vector<TTimedEvent> vEnds = EndsOf(m_vSent, dTime);
        if (std::none_of(vEnds.begin(), vEnds.end(), IsNote)) // else the end of a note may still come
            return dLast - dStart;
    }
}

void CHostedPlugIn::TSong::Rewind() const
{
    for (CSoundReader* p : { m_pInput, m_pSideChain })
        if (p)
            p->Rewind();
}

void CHostedPlugIn::PlayOnce(const TSong& song, const TOutput& output)
{
    const double dRate = m_Setup.m_dRate;
    const long lSkip = long(Latency()), lStart = m_lPosition, lIdleFrames = long(0.05 * dRate);
    const double dExpected = double((song.m_pInput ? song.m_pInput->Frames() : 0) + song.m_lFrames + lSkip);
    // With an input, the end is only known when that has ended
    long lEnd = song.m_pInput ? std::numeric_limits<long>::max() : song.m_lFrames + lSkip;
    auto itAction = m_Actions.begin();
    const double dStart = MainLoop::Now(); // timers follow the song's time, however fast it is rendered
    const CFlushDenormals flush;
    CProgress progress;

    for (long lDone = 0; lDone < lEnd;) {
        PublishTransport();
        long lBlock = std::min(BlockLength(), lEnd - lDone);
        if (const long lRead = ReadInput(song, lBlock); lRead < lBlock) {
            lEnd = std::min(lEnd, lDone + lRead + song.m_lFrames + lSkip);
            lBlock = std::min(lBlock, lEnd - lDone);
            if (lBlock == 0)
                break;
        }
        if (song.m_pSideChain)
            song.m_pSideChain->Read(m_vpIn.data() + m_lInputs, long(m_vpIn.size()) - m_lInputs, lBlock);

        for (; itAction != m_Actions.end(); ++itAction) {
            const long lTime = FrameAt(itAction->first);
            if (lTime >= lDone + lBlock)
                break;
            itAction->second(lStart + lTime);
        }
        Execute(lBlock);

        if (const long lFrom = std::clamp(lSkip - lDone, 0L, lBlock); output && lFrom < lBlock) {
            std::vector<float const*> vpFrom;
            for (const auto& v : m_vOut)
                vpFrom.push_back(v.data() + lFrom);
            output(vpFrom.data(), lBlock - lFrom);
        }
        if (m_lPosition / lIdleFrames != (m_lPosition - lBlock) / lIdleFrames)
            Idle(dStart + double(lDone + lBlock) / dRate);
        lDone += lBlock;
        progress.Show(double(lDone) / dExpected);
    }
}

// Answers how many frames the input had; an instrument's input is silent
long CHostedPlugIn::ReadInput(const TSong& song, long lFrames)
{
    if (song.m_pInput)
        return song.m_pInput->Read(m_vpIn.data(), m_lInputs, lFrames);
    for (long c = 0; c < m_lInputs; ++c)
        std::fill_n(m_vpIn[size_t(c)], lFrames, 0.0f);
    return lFrames;
}

void CHostedPlugIn::PublishTransport(bool bPlaying)
{
    const double dTime = double(m_lPosition) / m_Setup.m_dRate;
    while (m_uPart + 1 < m_vParts.size() && m_vParts[m_uPart + 1].m_lStart <= m_lPosition)
        m_pPlugIn->SetBPM(float(m_vParts[++m_uPart].m_Tempo.m_dTempo));
    const auto& [lStart, tempo, signature] = m_vParts[m_uPart];
    TransportState transport;
    transport.lPosition = m_lPosition;
    transport.lSongPosition =
        std::llround((tempo.m_dBeat + (dTime - tempo.m_dTime) * tempo.m_dTempo / 60.0) * kSongUnitsPerQuarter);
    transport.lTempo = std::lround(tempo.m_dTempo * 1000.0);
    transport.lNumerator = signature.m_aBytes[0];
    transport.lDenominator = 1L << signature.m_aBytes[1];
    transport.lBarStart = std::llround(signature.m_dBeat * kSongUnitsPerQuarter); // plug-ins count bars from there
    transport.bPlaying = bPlaying;
    SetTransportState(transport);
}

long CHostedPlugIn::BlockLength() const
{
    const long lMost = m_Setup.m_lMaxFrames;
    return m_uPart + 1 < m_vParts.size() ? std::min(lMost, m_vParts[m_uPart + 1].m_lStart - m_lPosition) : lMost;
}

void CHostedPlugIn::Execute(long lFrames)
{
    TProcessInfo block(m_lPosition, lFrames, m_vpIn.data(), m_vpOut.data(), this);
    const auto tStart = std::chrono::steady_clock::now();
    m_pPlugIn->Execute(&block);
    const std::chrono::duration<double, std::nano> tSpent = std::chrono::steady_clock::now() - tStart;
    if (double(m_lPosition) >= 0.5 * m_Setup.m_dRate) {
        m_dNanoseconds += tSpent.count();
        m_lTimedFrames += lFrames;
    }
    m_lPosition += lFrames;
}
