/*
 * Picks the channels of a sound file that suit the speakers and makes the paths of a response from
 * them. ReadResponse opens the file and has a plan made: from the labels of its description if
 * there is one, else from the number of channels. Load then reads the sound once, interleaved, and
 * converts each planned channel to the wanted rate and size. The plan must exist before Load,
 * which takes the paths, their sources and sinks from it. The components of a sound field go
 * through the same steps and are decoded for the speakers at the very end.
 */
#include "effects/reverb/convolution/ResponseFile.h"
#include "dsp/spectral/WavekitSRC.h"
#include "effects/reverb/convolution/ResponseSettings.h"
#include "effects/reverb/convolution/SoundFieldDecoder.h"
#include "platform/AudioChunks.h"
#include "platform/AudioFileIO.h"
#include "platform/PropertyLists.h"
#include "platform/SystemServices.h"
#include <algorithm>
#include <cmath>
#include <map>
#include <new>

inline namespace vxdsp {

static constexpr unsigned kChunk = 0x534A4952; // 'SJIR'
// Negative, so that TPlan::Add drops such sources and no output ever matches such a sink.
// Components start at 100 to stay apart from the numbers of outputs: W is 100, X 101, Y 102 and Z
// 103.
static constexpr long kNowhere = -1, kFirstComponent = 100;

namespace {
// A label as files write it and the speaker it means. The speaker is an ID, which Find turns into
// the number of an output.
struct TPlace
{
    char const* m_pLabel;
    int m_iSpeaker;
};

// Where the sound of a file's channel was played and recorded, as the file says. Speakers are outputs, the components
// of a sound field count from kFirstComponent.
struct TFileChannel
{
    // Kept as text even if it fits no speaker, because PlanDescribed compares the labels to see if
    // there is more than one source. Empty if the file doesn't give both labels for the channel.
    std::string m_sSource;
    long m_lSource = kNowhere, m_lSink = kNowhere;
    bool IsComponent() const { return m_lSink >= kFirstComponent; }
};
}

// By name, and by the hours of a clock around the listener
static constexpr TPlace kSources[] = {
    { "L", kSpeakerL },    { "R", kSpeakerR },    { "Ls", kSpeakerLs }, { "Rs", kSpeakerRs }, { "C", kSpeakerC },
    { "LFE", kSpeakerLFE }, { "Lm", kSpeakerLm }, { "Rm", kSpeakerRm }, { "Lc", kSpeakerLc }, { "Rc", kSpeakerRc },
    { "C12", kSpeakerC },  { "C1", kSpeakerRc },  { "C2", kSpeakerR },  { "C3", kSpeakerRm }, { "C4", kSpeakerRs },
    { "C6", kSpeakerCs },  { "C8", kSpeakerLs },  { "C9", kSpeakerLm }, { "C10", kSpeakerL }, { "C11", kSpeakerLc },
};
// Several labels lead to the same speaker, such as "L", "PZM L" and "Dummyhead L". If a file has
// more than one of them, its first such channel is taken.
static constexpr TPlace kSinks[] = {
    { "L", kSpeakerL },           { "R", kSpeakerR },           { "Lc", kSpeakerLc },  { "Rc", kSpeakerRc },
    { "Ls", kSpeakerLs },         { "Rs", kSpeakerRs },         { "C", kSpeakerC },    { "Cs", kSpeakerCs },
    { "S", kSpeakerCs },          { "Lm", kSpeakerLm },         { "Rm", kSpeakerRm },  { "Lt", kSpeakerLt },
    { "Rt", kSpeakerRt },         { "Ltm", kSpeakerLtm },       { "Rtm", kSpeakerRtm }, { "Lts", kSpeakerLts },
    { "Rts", kSpeakerRts },       { "Stereo L", kSpeakerL },    { "Stereo R", kSpeakerR }, { "PZM L", kSpeakerL },
    { "PZM R", kSpeakerR },       { "Dummyhead L", kSpeakerL }, { "Dummyhead R", kSpeakerR },
};

// Labels must match exactly, in upper and lower case too. The answer is the number of an output,
// not the speaker's ID.
static long Find(std::span<TPlace const> places, std::string const& sLabel, TReverbSpeakers const& speakers)
{
    for (TPlace const& place : places)
        if (sLabel == place.m_pLabel)
            return speakers.FindOutput(place.m_iSpeaker);
    return kNowhere;
}

// Sources that only have a number count as the first input
static long FindSource(std::string const& sLabel, TReverbSpeakers const& speakers)
{
    // "S1" and "O12" are numbered, "S" and "S1a" are not. The size is tested first, because a lone
    // "S" has no other characters that could fail the search.
    const bool bNumbered = sLabel.size() > 1 && (sLabel[0] == 'S' || sLabel[0] == 'O') &&
                           sLabel.find_first_not_of("0123456789", 1) == std::string::npos;
    return bNumbered || sLabel == "O" || sLabel == "none" ? 0 : Find(kSources, sLabel, speakers);
}

static long FindSink(std::string const& sLabel, TReverbSpeakers const& speakers)
{
    // A prefix must be followed by exactly one letter: "B-format Y" finds 2 in "WXYZ" and gives
    // 102. With another letter the label goes on to the table.
    for (char const* pPrefix : { "Soundfield ", "B-format " })
        if (std::string const s(pPrefix); sLabel.size() == s.size() + 1 && sLabel.starts_with(s))
            if (const size_t u = std::string("WXYZ").find(sLabel.back()); u != std::string::npos)
                return kFirstComponent + long(u);
    return Find(kSinks, sLabel, speakers);
}

// Null: the file has no description, or fewer than three channels
static KolxRef<__KolxDictionary const> ReadDescription(CAudioFileIO const& io)
{
    CChunkData chunk;
    if (io.GetNumChannels() < 3 || !io.FindChunk(kChunk, chunk))
        return nullptr;
    // Frees the chunk's bytes on every way out, also if reading the list throws.
    const std::unique_ptr<unsigned char[]> pOwned(chunk.data);
    auto const pTree = ReadPList(chunk.data, chunk.size);
    return KolxRef<__KolxDictionary const>(KolxCast<__KolxDictionary>(pTree.Get()));
}

static std::vector<TFileChannel> ReadChannels(__KolxDictionary const& description, long lChannels,
                                              TReverbSpeakers const& speakers)
{
    std::vector<TFileChannel> vChannels(static_cast<size_t>(lChannels));
    for (long c = 0; c < lChannels; ++c) {
        // Keys count the channels from one: channel 0 has "Source1" and "Sink1". A channel without
        // both of them keeps its defaults, and PlanDescribed then passes over it.
        const auto text = [&](char const* pKey) {
            return KolxCast<__KolxString>(description.Get((pKey + std::to_string(c + 1)).c_str()));
        };
        __KolxString const *const pSource = text("Source"), *const pSink = text("Sink");
        if (pSource && pSink)
            vChannels[c] = { pSource->Text(), FindSource(pSource->Text(), speakers),
                             FindSink(pSink->Text(), speakers) };
    }
    return vChannels;
}

namespace {
// The channels of the file that the paths of a response play
struct TPlan
{
    // The sink is an output, or 0 to 3 for a component until the sound field is decoded. Several
    // entries may name the same channel.
    struct TEntry
    {
        long m_lSource, m_lSink, m_lChannel;
    };
    // Drops what has no source or no channel, so callers can pass on the results of their searches
    // untested. The sink isn't tested: callers must give a valid one.
    void Add(long lSource, long lSink, long lChannel)
    {
        if (lSource >= 0 && lChannel >= 0)
            m_vEntries.push_back({ lSource, lSink, lChannel });
    }
    std::vector<TEntry> m_vEntries;
    bool m_bPerSource = false, m_bSoundField = false;
    char const* m_pKind = "No mode set";
};
}

// Plain files: a stereo pair goes to the speakers of its sides, everything else from its first channel to all
static TPlan PlanPlain(long lChannels, TReverbSpeakers const& speakers)
{
    TPlan plan;
    for (long j = 0; j < speakers.Outputs(); ++j) {
        const TReverbSpeakers::ESide eSide = TReverbSpeakers::SideOf(speakers.m_vOut[j].m_iID);
        // Sides count only if there is more than one output; a single one plays the first channel
        // of a stereo file. With outputs L, C and R, L gets channel 0, R gets 1, and C gets -1 and
        // so no path.
        const bool bSides = lChannels == 2 && speakers.Outputs() > 1;
        plan.Add(speakers.SourceOf(j), j,
                 !bSides                            ? 0
                 : eSide == TReverbSpeakers::kLeft  ? 0
                 : eSide == TReverbSpeakers::kRight ? 1
                                                    : -1);
    }
    plan.m_pKind = lChannels == 1 ? "Mono" : lChannels == 2 ? "Stereo" : plan.m_pKind;
    return plan;
}

// Looks through all labels first, since the kind of the file decides how its channels are
// searched. One component is enough to make it a sound field, and then channels for speakers are
// left out.
static TPlan PlanDescribed(std::vector<TFileChannel> const& vChannels, TReverbSpeakers const& speakers)
{
    std::string const* pFirst = nullptr;
    bool bOneSource = true;
    TPlan plan;
    for (TFileChannel const& c : vChannels)
        if (!c.m_sSource.empty()) {
            pFirst = pFirst ? pFirst : &c.m_sSource;
            // Compares labels, not numbers: "S1" and "S2" both count as input 0 but are still two
            // sources.
            bOneSource = bOneSource && c.m_sSource == *pFirst;
            plan.m_bSoundField = plan.m_bSoundField || c.IsComponent();
        }
    // The first channel that fits, or -1. If all channels share one source, its number doesn't
    // matter, so a recording of only "C" is found even where no input has that number.
    const auto channel = [&](long lSource, long lSink) -> long {
        for (size_t c = 0; c < vChannels.size(); ++c)
            if (vChannels[c].m_lSink == lSink && (bOneSource || vChannels[c].m_lSource == lSource))
                return long(c);
        return -1;
    };
    // The sum takes the number after the last input, so that it can't be mistaken for one: with
    // inputs 0 and 1 it is 2.
    const long lInputs = speakers.Inputs(), lOutputs = speakers.Outputs(), lSum = lInputs;
    plan.m_bPerSource = !bOneSource;
    if (plan.m_bSoundField) {
        plan.m_pKind = bOneSource ? "Omni B-format" : "Circle B-format";
        // One source gives a single set of up to four components, played from the sum if there are
        // several inputs. Otherwise each input has its own set.
        for (long i = 0; i < (bOneSource ? 1 : lInputs); ++i)
            for (long k = 0; k < 4; ++k)
                plan.Add(bOneSource && lInputs > 1 ? lSum : i, k, channel(i, kFirstComponent + k));
    } else if (bOneSource) {
        plan.m_pKind = "Discrete Omni";
        // With as many inputs as outputs and more than two of them, every output plays the sum:
        // five by five gives source 5. In other layouts SourceOf chooses.
        for (long j = 0; j < lOutputs; ++j)
            plan.Add(lInputs == lOutputs && lInputs > 2 ? lSum : speakers.SourceOf(j), j, channel(0, j));
    } else {
        plan.m_pKind = lInputs == 2 && lOutputs == 2 ? "True Stereo" : "Discrete Circle";
        // Each pair of input and output that was recorded gets a path, so two by two makes up to
        // four. Pairs that are missing are dropped by Add.
        for (long i = 0; i < lInputs; ++i)
            for (long j = 0; j < lOutputs; ++j)
                plan.Add(i, j, channel(i, j));
        // Sources are numbered like outputs, so a center at output 2 lies beyond a loop over two
        // inputs. Its own recording is added here, played from the sum.
        if (const long lCenter = speakers.FindOutput(kSpeakerC); speakers.IsUpmix() && lCenter >= 0)
            plan.Add(lSum, lCenter, channel(lCenter, lCenter));
    }
    return plan;
}

namespace {
// One channel of a file's interleaved sound. NaN and infinite samples become silence.
class CFileChannel final : public CWavekitSRC_DataSource
{
public:
    // Keeps a reference to the file's samples, which must outlive the conversion.
    CFileChannel(std::vector<float> const& vFile, long lChannels, long lChannel)
        : m_vFile(vFile), m_lChannels(lChannels), m_lChannel(lChannel)
    {}
    unsigned int ChannelCount() override { return 1; }
    unsigned long FillBuffer(std::vector<std::vector<float>>& vBuffers, unsigned long uFrames) override
    {
        // Continues where the last call stopped and gives fewer frames at the end, then 0.
        const long n = std::min(long(m_vFile.size()) / m_lChannels - m_lPosition, long(uFrames));
        if (n <= 0)
            return 0;
        for (long i = 0; i < n; ++i) {
            // With four channels, frame 10 of channel 2 is sample 42. One NaN would spread through
            // the converter's filter to the samples around it.
            const float f = m_vFile[(m_lPosition + i) * m_lChannels + m_lChannel];
            vBuffers[0][i] = std::isfinite(f) ? f : 0.0f;
        }
        m_lPosition += n;
        return (unsigned long)n;
    }

private:
    std::vector<float> const& m_vFile;
    long m_lChannels, m_lChannel, m_lPosition = 0;
};
}

static TResponse Load(CAudioFileIO& io, TPlan const& plan, TResponseSettings const& s, float fFs)
{
    TResponse response;
    response.m_bPerSource = plan.m_bPerSource;
    const double dFrames = double(io.GetNumFrames()), dFileFs = double(io.GetSampleRate());
    // Frames to play, at the file's rate but already stretched. With 96000 frames, an offset of
    // 0.25, a part of 0.5, full decay and size 1 this is 36000, and at size 2 it is 72000. At an
    // fFs half the file's rate, 36000 become a length of 18000.
    const double dRead = std::floor((1.0 - s.m_fOffset) * dFrames * s.m_Volume.m_fDecay * s.m_fSize * s.m_fPart + 0.5);
    const long lLength = std::max(long(double(fFs) / dFileFs * dRead + 0.5), 1L),
               lStart = long(dFrames * s.m_fOffset + 0.5);
    if (dRead < 1.0)
        return response;
    // Reads a second more than it plays, because the converter's filter looks ahead
    const long lChannels = io.GetNumChannels(),
               lFrames = std::min(io.GetNumFrames() - lStart, long(dRead / s.m_fSize + dFileFs));
    // Asked before anything is allocated. CResponseLoader::Load catches the exception and reports
    // the response as too long.
    if (!HVHardwareUtilities_HasEnoughMemoryFor(
            sizeof(float) * (plan.m_vEntries.size() * size_t(lLength) + size_t(lFrames * lChannels))))
        throw std::bad_alloc();
    // Starts as zeros, so frames that can't be read stay silent.
    std::vector<float> vFile(size_t(lFrames * lChannels));
    long lDone = 0;
    // Notes how far the sound has come, which is where the loop for damaged files goes on.
    const auto take = [&](float const* pFrames, long lFrom, long lCount) {
        std::copy_n(pFrames, lCount * lChannels, &vFile[lFrom * lChannels]);
        lDone = lFrom + lCount;
    };
    response.m_bDamaged = !io.HasSound(io.ReadInPieces(lStart, lFrames, take));
    constexpr long kStep = 2048; // what lies before the damage plays
    // Goes on in small steps until one fails, so at most one step of readable sound before the
    // damage is lost.
    for (; response.m_bDamaged && lDone < lFrames; lDone += kStep)
        if (IsGivenUp() || io.Read(&vFile[lDone * lChannels], lStart + lDone, std::min(kStep, lFrames - lDone)) != 0)
            break;
    // Returns without paths, as there is no use in converting.
    if (IsGivenUp())
        return response;
    std::map<long, std::vector<float>> channels; // each is converted once
    for (TPlan::TEntry const& entry : plan.m_vEntries) {
        // An empty vector means not converted yet. That works because lLength is at least 1. A
        // mono file for five speakers is converted once and copied five times.
        std::vector<float>& vSamples = channels[entry.m_lChannel];
        if (vSamples.empty()) {
            vSamples.resize(size_t(lLength));
            CFileChannel source(vFile, lChannels, entry.m_lChannel);
            // Stretches by converting to a rate that is fSize times as high: at size 2 and 48000
            // the file is converted to 96000, and its frames then last twice as long at 48000.
            CWavekitSRC(dFileFs, std::round(double(fFs) * s.m_fSize), &source, kConverterComplexityBest, 64)
                .RenderOutput(vSamples.data(), vSamples.size());
        }
        // Every path gets its own copy, because shaping changes the samples in place.
        response.m_vPaths.push_back({ entry.m_lSource, entry.m_lSink, vSamples });
    }
    // A definition of 0.25 splits 18000 frames at 4500. A sound field has its split at the very
    // end.
    response.m_lSplit = plan.m_bSoundField ? lLength : long(s.m_fDefinition * float(lLength));
    return response;
}

TResponse ReadResponse(CFileRef const& file, TResponseSettings const& settings, TReverbSpeakers const& speakers,
                       float fFs)
{
    constexpr long kLowestRate = 1000, kHighestRate = 1000000, kMostChannels = 256;
    CAudioFileIO io;
    TResponse response;
    response.m_sKind = "Opening the IR failed";
    // Open comes first, as the other tests ask about the opened file. The limits on the rate also
    // keep the divisions by it from meeting zero.
    if (io.Open(file, 0) != 0 || io.GetNumFrames() < 1 || io.GetNumChannels() < 1 ||
        io.GetNumChannels() > kMostChannels || io.GetSampleRate() < kLowestRate || io.GetSampleRate() > kHighestRate)
        return response;
    const KolxRef<__KolxDictionary const> pDescription = ReadDescription(io);
    const TPlan plan = pDescription
                           ? PlanDescribed(ReadChannels(*pDescription, io.GetNumChannels(), speakers), speakers)
                           : PlanPlain(io.GetNumChannels(), speakers);
    // Nothing fits the speakers: the response keeps the text of a failed opening and has no paths.
    if (plan.m_vEntries.empty())
        return response;
    // Replaces the whole response, so its kind and seconds must be set afterwards. The seconds are
    // those of the whole file, not of the part that is played.
    response = Load(io, plan, settings, fFs);
    response.m_sKind = plan.m_pKind;
    response.m_fSeconds = float(io.GetNumFrames()) / float(io.GetSampleRate());
    // Only PlanDescribed sets m_bSoundField, so there is a description here.
    if (plan.m_bSoundField)
        DecodeSoundField(response, MakeDecoders(*pDescription, speakers), speakers);
    return response;
}
}
