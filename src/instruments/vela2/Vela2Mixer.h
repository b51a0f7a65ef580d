#pragma once
#include "instruments/vela2/Vela2Voice.h"

inline namespace vxdsp {

// Mixes the oscillators of a group and sends them through drive and filters. The owner runs the filters, so that those
// of two groups can run at once: each has a mixer with lines of its own, to which it takes what comes from the common
// ones. The filters stand one behind the other or side by side; a blend goes from the first alone (-1) to the second
// alone (1). The drive stands in front of what is heard of them: before the first one, between the two, or before both.
class CVela2Mixer
{
public:
    using TGroup = TVoiceGroup<CVela2Voice>;

    CVela2Mixer(CProcData& procData, CVela2Lines& common, CVela2Lines& own);
    struct TParts // that play
    {
        bool m_abOscs[3];
        bool m_bRing; // of oscillators 1 and 2
        bool m_bSine;
        bool m_bFM; // of filter 2, by the sine
    };
    // To be called in this order: Begin mixes up to the first filter, Continue from there to the second one, and Finish
    // answers the sound, in one of the lines. bSteady: levels and paths are those of the last call.
    void Begin(TGroup const& group, CVela2Common const& common, CVela2Router const& router, TParts const& parts,
               bool bSteady);
    bool IsSteady() const { return m_bSteady; }
    bool UsesFirst() const { return m_bFirst; }
    void Continue(CVela2Common const& common);
    bool UsesSecond() const { return m_bSecond; }
    float* Finish();
    CVela2Lines& Lines() { return m_Lines; }

private:
    // How much of which signal goes where
    enum EPath {
        kDriveFirst, kDriveSecond, kFirstToSecond, kStraightToSecond, kDry, kFirst, kBeforeSecond, kSecond, kNumPaths
    };
    struct TPaths
    {
        TFloat4 m_av[kNumPaths];
    };
    struct TLevels
    {
        TFloat4 m_av[5]; // CVela2Voice::ELevel up to kSineLevel
    };
    static TPaths PathsFor(TFloat4 blend, float fParallel, float fBypass);

    void FindLevels(TGroup const& group, CVela2Common const& common, CVela2Router const& router);
    void FindPaths(TFloat4 reached, CVela2Common const& common, CVela2Router const& router);
    TPaths const& Paths(long j) const { return m_vPaths[m_bSamePaths ? 0 : size_t(j)]; }
    void MixOscillators();
    bool Uses(EPath e) const { return Sum4(m_Used.m_av[e]) > 0.0f; }
    float* Drive(CVela2Common const& common, float* pIn, float* pOut, EPath e);
    void DriveHeard(CVela2Common const& common, float* pFirst);

    CProcData& m_ProcData;
    CVela2Lines &m_CommonLines, &m_Lines;
    std::vector<TLevels> m_vLevels; // by control block; the first is where the last call ended
    std::vector<TPaths> m_vPaths;
    bool m_bSamePaths = false; // all are like the first
    TPaths m_Used;             // their sum
    bool m_bSteady = false;    // levels and paths: only the first two count

    // Of the group at hand
    TGroup m_Group{};
    TParts m_Parts{};
    bool m_bFirst = false, m_bSecond = false;
    float *m_pStraight = nullptr, *m_pBefore = nullptr; // inputs of the first and the second filter
    float* m_pHeardBefore = nullptr;                    // heard in place of m_pBefore, where that is a mix
};
}
