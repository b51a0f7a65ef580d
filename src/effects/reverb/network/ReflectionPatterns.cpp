/*
 * Builds the table of early reflections for each room type, once, on the first call. Most types
 * come from a box-shaped room: the images of a source for the left input and of another for the
 * right are sorted, thinned out and paired up. A few types are fixed lists, or a box pattern that
 * is changed afterwards. Callers share the one finished table by reference.
 */
#include "effects/reverb/network/ReflectionPatterns.h"
#include "platform/Forever.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// Side of the room in m and number of reflections, where the pattern is computed from a box
static constexpr struct
{
    // A count of 0 means no box. Types 5, 7 and 22 are then filled by hand, and 17 to 21 keep a
    // single pair of taps at 1 ms. Counts must not exceed kMaxReflections.
    double m_dSide;
    size_t m_uCount;
} kBoxes[kNumRoomTypes] = {
    { 9.0, 12 }, { 5.0, 12 }, { 7.0, 19 }, { 7.5, 17 }, { 8.0, 20 }, { 0.0, 0 },  { 6.5, 20 },  { 0.0, 0 },
    { 8.5, 16 }, { 8.5, 20 }, { 9.0, 20 }, { 6.0, 20 }, { 5.5, 20 }, { 4.0, 10 }, { 12.0, 10 }, { 8.0, 16 },
    { 9.5, 15 }, { 0.0, 0 },  { 0.0, 0 },  { 0.0, 0 },  { 0.0, 0 },  { 0.0, 0 },  { 0.0, 0 },
};

static constexpr TReflection kLateHall[] = {
    { { 12.8, 1.2, 0.0 },  { 12.8, 1.2, 1.0 } },  { { 58.7, 0.7, 0.0 },  { 57.3, 0.7, 1.0 } },
    { { 147.5, 0.6, 0.0 }, { 128.6, 0.6, 1.0 } }, { { 207.6, 0.5, 0.0 }, { 183.8, 0.5, 1.0 } },
    { { 364.9, 0.0, 0.0 }, { 391.4, 0.0, 1.0 } }, { { 450.2, 0.1, 0.2 }, { 461.3, 0.1, 0.8 } },
    { { 480.9, 0.2, 0.3 }, { 501.9, 0.2, 0.7 } }, { { 519.4, 0.3, 0.4 }, { 565.5, 0.3, 0.6 } },
};

// The walls of a box as mirrors: delays and levels of the first images of a source beside the listener
static std::vector<TReflection::TTap> Images(double dSide, double dSource, size_t uCount)
{
    const double aSize[3] = { dSide, 1.27 * dSide, 0.61 * dSide };
    const double aListener[3] = { 0.48, 0.31, 0.42 }, aSource[3] = { dSource, 0.72, 0.37 }; // shares of the sides
    std::vector<TReflection::TTap> v;
    double dDirect = 0.0;
    for (int i = 0; i < 7 * 7 * 7; ++i) {
        // Image numbers from -3 to 3 on each axis; 0, 0, 0 is the source itself.
        const int aImage[3] = { i % 7 - 3, i / 7 % 7 - 3, i / 49 - 3 };
        double dSquare = 0.0;
        int iOrder = 0;
        for (int k = 0; k < 3; ++k) {
            // Odd images are mirrored. With a source at 0.29, image 1 lies at 1.71 and image -1 at
            // -0.29, each as far behind its wall as the source is in front.
            const double dAt = aImage[k] + (aImage[k] & 1 ? 1.0 - aSource[k] : aSource[k]) - aListener[k];
            dSquare += dAt * dAt * aSize[k] * aSize[k];
            iOrder += std::abs(aImage[k]);
        }
        // The direct path turns up in the middle of the loop, so m_dTime holds metres until the
        // second loop can convert it.
        if (iOrder == 0)
            dDirect = std::sqrt(dSquare);
        else
            v.push_back({ std::sqrt(dSquare), std::pow(0.8, iOrder), 0.5 });
    }
    std::sort(v.begin(), v.end(), [](const auto& a, const auto& b) { return a.m_dTime < b.m_dTime; });
    size_t uKept = 0;
    // Thins out the list in place: uKept never passes the element being read, and tap is a copy,
    // so no unread one is overwritten.
    for (auto tap : v) {
        tap.m_dGain *= dDirect / tap.m_dTime;
        // Sound travels 0.343 m in a ms. With a side of 9 m and the source at 0.29, the direct
        // path is 5.0 m and the nearest image 6.6 m away, which gives 5.7 ms; the next tap kept
        // must then come after 6.3 ms.
        tap.m_dTime = (tap.m_dTime - dDirect) / 0.343 + 1.0;
        if (uKept < uCount && (uKept == 0 || tap.m_dTime > 1.1 * v[uKept - 1].m_dTime)) // bunches would sound as one
            v[uKept++] = tap;
    }
    v.resize(uKept);
    // Needs at least one tap, so uCount must not be 0.
    const double dLoudest = std::max_element(v.begin(), v.end(), [](const auto& a, const auto& b) {
                                return a.m_dGain < b.m_dGain;
                            })->m_dGain;
    for (auto& tap : v)
        tap.m_dGain /= dLoudest;
    return v;
}

static std::vector<TReflection> Box(double dSide, size_t uCount)
{
    const auto vLeft = Images(dSide, 0.29, uCount), vRight = Images(dSide, 0.65, uCount);
    std::vector<TReflection> v;
    for (size_t k = 0; k < uCount; ++k) {
        // Both lists are read up to uCount, so a box must have enough images that are far enough
        // apart. The pans alternate: 0.2 and 0.8, then 0.7 and 0.3.
        v.push_back({ vLeft[k], vRight[k] });
        v.back().m_Left.m_dPan = k & 1 ? 0.7 : 0.2;
        v.back().m_Right.m_dPan = 1.0 - v.back().m_Left.m_dPan;
    }
    return v;
}

const std::array<std::vector<TReflection>, kNumRoomTypes>& ReflectionPatterns()
{
    static const TForever s_aPatterns = [] {
        std::array<std::vector<TReflection>, kNumRoomTypes> a;
        for (size_t i = 0; i < a.size(); ++i)
            a[i] = kBoxes[i].m_uCount ? Box(kBoxes[i].m_dSide, kBoxes[i].m_uCount)
                                      : std::vector<TReflection>{ { { 1.0, 1.0, 0.0 }, { 1.0, 1.0, 1.0 } } };
        a[5].assign(std::begin(kLateHall), std::end(kLateHall));
        a[7] = { { { 4.0, 1.6, 0.0 }, { 5.0, 1.8, 1.0 } } };
        // The first type begins with three strong echoes; the box's reflections follow, four times as far apart
        const TReflection aEchoes[3] = { { { 5.0, 0.8, 0.3 }, { 55.0, 0.8, 1.5 } },
                                         { { 150.0, 1.1, 0.2 }, { 100.0, 0.9, 0.5 } },
                                         { { 200.0, 0.9, 0.4 }, { 230.0, 1.0, 0.6 } } };
        // Box times are at least 1 ms, so the moved ones start after 234 ms, behind the last echo
        // at 230 ms. The echoes then replace the first three entries.
        for (TReflection& r : a[0])
            for (TReflection::TTap* p : { &r.m_Left, &r.m_Right })
                p->m_dTime = 230.0 + 4.0 * p->m_dTime;
        std::copy_n(aEchoes, 3, a[0].begin());
        a[22] = a[0];
        return a;
    }();
    return *s_aPatterns;
}
}
