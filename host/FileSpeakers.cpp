/*
 * Translates between the channel order of sound files and that of the library's layouts, using
 * bits of the channel mask as common names for speakers. SpeakersOf names the channels of a file
 * and FileSpeakersFor those of a layout. Find then looks up each speaker of the layout among those
 * of the file, and HasSpeakersOf and ChannelsFor build on its answer. An empty vector means "not
 * known" or "no match" throughout, so callers have to test for it before they use an index.
 */
#include "FileSpeakers.h"
#include <sndfile.h>
#include <algorithm>
#include <bit>
#include <numeric>

// The bits of the channel mask
enum ESpeakerBit : unsigned {
    kLeft = 0x1,
    kRight = 0x2,
    kCentre = 0x4,
    kLFE = 0x8,
    kBackLeft = 0x10,
    kBackRight = 0x20,
    kLeftCentre = 0x40,
    kRightCentre = 0x80,
    kBackCentre = 0x100,
    kSideLeft = 0x200,
    kSideRight = 0x400,
    kTop = 0x800,
    kTopFrontLeft = 0x1000,
    kTopFrontCentre = 0x2000,
    kTopFrontRight = 0x4000,
    kTopBackLeft = 0x8000,
    kTopBackCentre = 0x10000,
    kTopBackRight = 0x20000,
    // The mask has no bits for these. They aren't single bits, but sort such channels to their place.
    kTopSideLeft = kTopFrontRight + 1,
    kTopSideRight
};

std::vector<unsigned> SpeakersOf(const std::vector<int>& vMap)
{
    // Indexed by the distance from SF_CHANNEL_MAP_LEFT, so the order must be that of libsndfile's
    // constants. Left, right and centre occur twice because libsndfile also has "front" versions
    // of them.
    static constexpr unsigned kBits[] = {
        // The first one is SF_CHANNEL_MAP_LEFT
        kLeft,     kRight,        kCentre,        kLeft,           kRight,       kCentre,       kBackCentre,
        kBackLeft, kBackRight,    kLFE,           kLeftCentre,     kRightCentre, kSideLeft,     kSideRight,
        kTop,      kTopFrontLeft, kTopFrontRight, kTopFrontCentre, kTopBackLeft, kTopBackRight, kTopBackCentre
    };
    std::vector<unsigned> vSpeakers;
    for (const int i : vMap) {
        const int iBit = i - SF_CHANNEL_MAP_LEFT;
        // One channel without a place in the table makes the whole map unknown. This includes
        // SF_CHANNEL_MAP_MONO, which comes before SF_CHANNEL_MAP_LEFT.
        if (iBit < 0 || iBit >= int(std::size(kBits)))
            return {};
        vSpeakers.push_back(kBits[iBit]);
    }
    return vSpeakers;
}

std::vector<unsigned> FileSpeakersFor(TAudioBusFormat eLayout)
{
    // The list of IDs ends with a negative number.
    int const* const pIDs = ChannelIDsForFormat(eLayout);
    const auto Has = [&](int iSpeaker) {
        for (int const* p = pIDs; *p >= 0; ++p)
            if (*p == iSpeaker)
                return true;
        return false;
    };
    const bool bSide = Has(kSpeakerCs) && Has(kSpeakerLs); // with a rear centre, the surrounds are beside the listener
    // If this is true, that pair gets the front bits, which the mask has. Otherwise it gets the
    // two made-up numbers, and MaskOf gives 0 for the layout.
    const bool bTopMiddle = !Has(kSpeakerLt);              // the layout's only top speakers
    // Indexed by the library's speaker IDs, so the entries must stay in the order of those
    // constants.
    const unsigned aBits[kNumSpeakers] = { kLeft,
                                           kRight,
                                           kSideLeft,
                                           kSideRight,
                                           bSide ? kSideLeft : kBackLeft,
                                           bSide ? kSideRight : kBackRight,
                                           kBackCentre,
                                           kCentre,
                                           kLFE,
                                           kLeftCentre,
                                           kRightCentre,
                                           kTopFrontLeft,
                                           kTopFrontRight,
                                           bTopMiddle ? kTopFrontLeft : kTopSideLeft,
                                           bTopMiddle ? kTopFrontRight : kTopSideRight,
                                           kTopBackLeft,
                                           kTopBackRight };
    std::vector<unsigned> vSpeakers;
    for (int const* p = pIDs; *p >= 0; ++p)
        vSpeakers.push_back(aBits[*p]);
    return vSpeakers;
}

unsigned MaskOf(const std::vector<unsigned>& vSpeakers)
{
    // The made-up numbers have two bits set and would look like two other speakers in a mask.
    const bool bNamed =
        std::all_of(vSpeakers.begin(), vSpeakers.end(), [](unsigned u) { return std::has_single_bit(u); });
    // The sum equals the mask as long as no speaker occurs twice: 1 + 2 + 4 + 8 gives 0xF for L R
    // C LFE. An empty list gives 0, too.
    return bNamed ? std::accumulate(vSpeakers.begin(), vSpeakers.end(), 0u) : 0u;
}

// The position of each wanted speaker in the file; empty if one is missing
static std::vector<long> Find(const std::vector<unsigned>& vWanted, const std::vector<unsigned>& vFileSpeakers)
{
    const auto lChannels = long(vFileSpeakers.size());
    const auto FindOne = [&](unsigned u) {
        return std::find(vFileSpeakers.begin(), vFileSpeakers.end(), u) - vFileSpeakers.begin();
    };
    std::vector<long> vChannels;
    for (const unsigned u : vWanted) {
        long l = FindOne(u);
        // If the layout wants kBackLeft and the file has only kSideLeft, that channel is taken,
        // and the other way round. Other speakers have no substitute: 0 is no speaker, so the
        // search fails again.
        if (l == lChannels) // a single pair of surrounds is at the side or at the back
            l = FindOne(u == kBackLeft    ? kSideLeft
                        : u == kBackRight ? kSideRight
                        : u == kSideLeft  ? kBackLeft
                        : u == kSideRight ? kBackRight
                                          : 0u);
        // A channel may serve only once. If a layout wants side and back surrounds but the file
        // has one pair, the substitute is taken already and the match fails.
        if (l == lChannels || std::count(vChannels.begin(), vChannels.end(), l))
            return {};
        vChannels.push_back(l);
    }
    return vChannels;
}

bool HasSpeakersOf(TAudioBusFormat eLayout, const std::vector<unsigned>& vFileSpeakers)
{
    const std::vector<unsigned> vWanted = FileSpeakersFor(eLayout);
    // Find alone would accept a file with additional channels, so the sizes must agree as well.
    return vWanted.size() == vFileSpeakers.size() && !Find(vWanted, vFileSpeakers).empty();
}

std::vector<long> ChannelsFor(TAudioBusFormat eLayout, std::vector<unsigned> vFileSpeakers, long lChannels)
{
    std::vector<long> vAsTheyLie(size_t(lChannels), 0);
    std::iota(vAsTheyLie.begin(), vAsTheyLie.end(), 0L);
    const std::vector<unsigned> vWanted = FileSpeakersFor(eLayout);
    // Mono and stereo need no reordering, and a layout of another size can't be matched.
    if (long(vWanted.size()) != lChannels || lChannels < 3)
        return vAsTheyLie;
    // For a layout in the order L R Ls Rs C LFE the bits are 1, 2, 0x10, 0x20, 4, 8. Sorted they
    // give the file order L R C LFE Ls Rs, and the result is 0, 1, 4, 5, 2, 3.
    if (vFileSpeakers.empty()) {
        vFileSpeakers = vWanted;
        std::sort(vFileSpeakers.begin(), vFileSpeakers.end());
    }
    // The indices refer to vFileSpeakers, so a list passed in must have one entry for each channel
    // of the file.
    const std::vector<long> vChannels = Find(vWanted, vFileSpeakers);
    return vChannels.empty() ? vAsTheyLie : vChannels;
}
