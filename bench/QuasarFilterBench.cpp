// Quasar's multimode filter: what eight stereo notes cost in nanoseconds a frame, side by side and one after the other
#include "Timing.h"
#include "quasar/FilterInfo.h"
#include "quasar/audio/filters/MMFilter.h"
#include <cstdio>
#include <memory>
#include <vector>

using namespace QuasarAudioLib2;

int main()
{
    constexpr int kNotes = 8;
    // Note i owns rows 2 * i and 2 * i + 1, its left and right channel.
    static float s_aaIn[2 * kNotes][64], s_aaOut[2 * kNotes][64];
    unsigned u = 1;
    // Repeatable noise: the shift leaves 24 bits, which a float holds exactly, so the values run
    // from -0.5 to just below 0.5.
    for (auto& af : s_aaIn)
        for (float& f : af)
            f = float((u = u * 1664525u + 1013904223u) >> 8) / 16777216.0f - 0.5f;

    std::printf("type  together  moving  mono  alone\n");
    for (int iType = 0; iType < kNumFilterTypes; ++iType) {
        std::vector<std::unique_ptr<MMFilter>> vFilters;
        std::vector<MMFilter::TJob> vJobs;
        // The jobs keep pointers to these rows, so the moving case can change cutoffs without
        // building the jobs again.
        float aaCutoff[kNotes][5];
        static constexpr float aResonance[5] = { 0.3f, 0.3f, 0.3f, 0.3f, 0.3f }, aDrive[5] = {};
        for (int i = 0; i < kNotes; ++i) {
            vFilters.push_back(std::make_unique<MMFilter>(48000.0f));
            TMMFilterSettings s;
            s.m_type = iType;
            std::fill_n(aaCutoff[i], 5, 0.5f + 0.02f * float(i));
            vJobs.push_back(
                { vFilters.back().get(), s, 5, aaCutoff[i], aResonance, aDrive, s_aaOut[2 * i], s_aaOut[2 * i + 1] });
        }
        // The jobs name no input but work in place on s_aaOut. Without a new copy before each
        // call, the filters would process their own output again. The time of the copy alone is
        // subtracted later.
        const auto copy = [&] { std::copy(&s_aaIn[0][0], &s_aaIn[0][0] + 64 * 2 * kNotes, &s_aaOut[0][0]); };
        const double dCopy = Nanoseconds(copy);
        const auto time = [&](auto&& run) {
            return (Nanoseconds([&] {
                        copy();
                        run();
                    }) -
                    dCopy) /
                   64.0;
        };
        const double dTogether = time([&] { MMFilter::processTogether(vJobs); });
        float fMove = 0.001f;
        const double dMoving = time([&] {
            // The sign changes with each call, so the last cutoff goes down by 0.004 and comes
            // back with the next call instead of drifting away.
            fMove = -fMove;
            for (auto& af : aaCutoff)
                for (int k = 0; k < 5; ++k)
                    af[k] += fMove * float(k);
            MMFilter::processTogether(vJobs);
        });
        // Without a right channel the jobs are mono. The last measurement puts the pointers back
        // one by one, so it has to follow this one.
        for (auto& job : vJobs)
            job.m_right = nullptr;
        const double dMono = time([&] { MMFilter::processTogether(vJobs); });
        const double dAlone = time([&] {
            for (int i = 0; i < kNotes; ++i) {
                vJobs[size_t(i)].m_right = s_aaOut[2 * i + 1];
                MMFilter::processTogether({ &vJobs[size_t(i)], 1 });
            }
        });
        std::printf("%4d %9.1f %7.1f %5.1f %6.1f\n", iType, dTogether, dMoving, dMono, dAlone);
    }
}
