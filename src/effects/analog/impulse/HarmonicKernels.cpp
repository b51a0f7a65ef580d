/*
 * Turns a swept-sine measurement into one convolution kernel for each power of the input. Read
 * unpacks the property list into a TSweep and checks that its positions lie inside the sound, and
 * CutHarmonics relies on those checks when it indexes into it. CutHarmonics cuts out one impulse
 * response per harmonic at the wanted rate, and LoadHarmonicKernels mixes these into kernels by
 * Chebyshev coefficients. A file that fails a check leads to an empty result.
 */
#include "effects/analog/impulse/HarmonicKernels.h"
#include "effects/analog/impulse/ResponseConverter.h"
#include "platform/FileRef.h"
#include "platform/PropertyLists.h"
#include "platform/SystemServices.h"
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>

inline namespace vxdsp {

namespace {
struct TSweep
{
    std::vector<float> m_vSound;
    double m_dFs = 0.0;
    long m_lStart = 0, m_lStop = 0; // of the first harmonic, which is the linear response
    // Where each harmonic begins, the first one first: they lie further and further back
    std::vector<double> m_vPositions;
};

bool Read(const CFileRef& file, TSweep& sweep)
{
    const std::vector<unsigned char> vFile = ReadWholeFile(file);
    if (vFile.empty()) {
        std::fprintf(stderr, "file open error: %s\n", file.GetPath() ? file.GetPath() : "n/a");
        return false;
    }
    const auto pTree = ReadPList(vFile.data(), long(vFile.size()));
    auto const* pRoot = KolxCast<__KolxDictionary>(pTree.Get());
    for (const char* pKey : { "IR0", "LittleEndian", "BitDepth", "FileSamplerate", "1stHarmonicStart",
                              "1stHarmonicStop", "Harmonics", "NumChannels" })
        if (!pRoot || !pRoot->Get(pKey))
            return false;
    auto const* pSound = KolxCast<__KolxData>(pRoot->Get("IR0"));
    auto const* pPositions = KolxCast<__KolxArray>(pRoot->Get("Harmonics"));
    if (!pSound || !pPositions || IntFromKolxNumber(pRoot->Get("BitDepth")) != 32)
        return false;

    // BitDepth has been checked to be 32, so four bytes make a frame, and a remainder is dropped.
    const long lFrames = pSound->Length() / 4;
    sweep.m_vSound.resize(size_t(lFrames));
    std::memcpy(sweep.m_vSound.data(), pSound->Bytes(), size_t(lFrames) * 4);
    if (!IntFromKolxNumber(pRoot->Get("LittleEndian")))
        PSwapInt32(sweep.m_vSound.data(), lFrames);
    sweep.m_dFs = DoubleFromKolxNumber(pRoot->Get("FileSamplerate"));
    sweep.m_lStart = LongFromKolxNumber(pRoot->Get("1stHarmonicStart"));
    sweep.m_lStop = LongFromKolxNumber(pRoot->Get("1stHarmonicStop"));
    // The first harmonic's start goes in front of the file's array, so m_vPositions[i] belongs to
    // harmonic i + 1.
    sweep.m_vPositions = { double(sweep.m_lStart) };
    for (long i = 0; i < pPositions->Count(); ++i)
        sweep.m_vPositions.push_back(DoubleFromKolxNumber(pPositions->At(i)));

    // Everything has to lie inside the sound, and each harmonic before the one below it
    bool bGood = sweep.m_dFs >= 1000.0 && sweep.m_dFs <= 1e7 && sweep.m_lStart >= 0 && sweep.m_lStart < sweep.m_lStop &&
                 sweep.m_lStop <= lFrames;
    // Strictly falling positions keep the gaps above zero; CutHarmonics divides by the first one.
    for (size_t i = 1; i < sweep.m_vPositions.size(); ++i)
        bGood &= sweep.m_vPositions[i] >= 0.0 && sweep.m_vPositions[i] < sweep.m_vPositions[i - 1];
    return bGood && std::all_of(sweep.m_vSound.begin(), sweep.m_vSound.end(), [](float f) { return std::isfinite(f); });
}

// The impulse responses of the harmonics at the new rate
std::vector<std::vector<float>> CutHarmonics(const TSweep& sweep, size_t uHarmonics, double dFs)
{
    // At equal rates, responses that begin on a whole frame would skip the conversion
    const double dFrom = sweep.m_dFs == dFs ? dFs + 0.1 : sweep.m_dFs, dRatio = dFrom / dFs;
    CResponseConverter converter(dFrom, dFs);
    const long lFirst = sweep.m_lStop - sweep.m_lStart;
    std::vector<std::vector<float>> vResponses(uHarmonics);
    vResponses[0].resize(size_t(std::ceil(double(lFirst) / dRatio)));
    converter.Convert(&sweep.m_vSound[sweep.m_lStart], lFirst, vResponses[0].data(), long(vResponses[0].size()));

    const std::vector<double>& p = sweep.m_vPositions;
    for (size_t i = 1; i < uHarmonics; ++i) {
        // The first harmonic's window covers a certain share of the gap to the second, and each
        // later window gets the same share of its own gap. With 4800 frames in a first gap of
        // 9600, a gap of 5600 gives 2800 frames.
        const double dLength = double(lFirst) / (p[0] - p[1]) * (p[i] - p[i + 1]);
        const size_t uStart = size_t(p[i]);
        std::vector<float>& vResponse = vResponses[i];
        vResponse.resize(size_t(std::min(std::ceil(dLength), double(sweep.m_vSound.size() - uStart)) / dRatio));
        const long lIn = long(std::min(dLength, double(sweep.m_vSound.size() - uStart)));
        // A position may fall between two frames: 1200.25 reads from frame 1200 with a phase of
        // 0.25.
        converter.Convert(&sweep.m_vSound[uStart], lIn, vResponse.data(), long(vResponse.size()),
                          p[i] - double(uStart));
        const size_t uHalf = vResponse.size() / 2;
        // Fades the second half in a straight line, so that the cut makes no large step: of 100
        // frames, frame 50 keeps its level and frame 99 is left with 0.02.
        for (size_t k = uHalf; k < vResponse.size(); ++k)
            vResponse[k] *= 1.0f - float(k - uHalf) / float(vResponse.size() - uHalf);
    }
    return vResponses;
}
}

std::vector<std::vector<float>> LoadHarmonicKernels(const CFileRef& file, int iHarmonics, float fFs)
{
    TSweep sweep;
    if (!Read(file, sweep) || sweep.m_vPositions.size() < 3)
        return {};
    // The last position only closes the gap of the harmonic before it, so five positions give at
    // most four harmonics.
    const size_t uHarmonics = std::min(size_t(std::clamp(iHarmonics, 1, kMaxHarmonics)), sweep.m_vPositions.size() - 1);
    const std::vector<std::vector<float>> vResponses = CutHarmonics(sweep, uHarmonics, fFs);

    // Harmonic n of a cosine is the Chebyshev polynomial n of this cosine: the polynomial's coefficients share the
    // harmonic's response out among the powers. Constants are left out.
    double aPolynomials[kMaxHarmonics + 1][kMaxHarmonics + 1] = { { 1.0 }, { 0.0, 1.0 } };
    // Each polynomial is 2x times the one before, minus the one before that. Row 2 becomes -1, 0,
    // 2 and row 3 becomes 0, -3, 0, 4, with the constant at index 0.
    for (int n = 2; n <= kMaxHarmonics; ++n)
        for (int i = 0; i <= n; ++i)
            aPolynomials[n][i] = (i ? 2.0 * aPolynomials[n - 1][i - 1] : 0.0) - aPolynomials[n - 2][i];
    std::vector<std::vector<float>> vKernels(uHarmonics);
    // With three harmonics, kernel 0 is response 0 minus three times response 2, kernel 1 is twice
    // response 1, and kernel 2 is four times response 2.
    for (size_t uPower = 0; uPower < uHarmonics; ++uPower)
        for (size_t i = 0; i < uHarmonics; ++i) {
            const float fShare = float(aPolynomials[i + 1][uPower + 1]);
            if (fShare == 0.0f)
                continue;
            std::vector<float>& vKernel = vKernels[uPower];
            // Responses differ in length. The kernel only grows here, and new frames start at
            // zero, so the sum can go on behind a shorter response.
            vKernel.resize(std::max(vKernel.size(), vResponses[i].size()));
            for (size_t k = 0; k < vResponses[i].size(); ++k)
                vKernel[k] += fShare * vResponses[i][k];
        }
    return vKernels;
}
}
