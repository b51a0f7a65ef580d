/*
 * Runs each channel through a convolver cell of its own. The constructor loads the two responses;
 * each block then announces its length to the m_ProcData given to both cells, before either cell
 * processes.
 */
#include "quasar/audio/effects/QuasarConvolver.h"
#include <algorithm>

namespace QuasarAudioLib2 {

QuasarConvolver::QuasarConvolver(const float* pLeft, const float* pRight, int iLength, float fSampleRate)
    : m_ProcData(kMaxFrames, fSampleRate, 1L), m_Left(m_ProcData, 1), m_Right(m_ProcData, 1)
{
    const auto load = [&](CConvolverCell& cell, const float* pResponse) {
        if (iLength < 1 || cell.PrepareForIR((unsigned long)iLength))
            return; // without enough memory it is silent
        cell.PutIR(const_cast<float*>(pResponse), (unsigned long)iLength, 0);
        cell.TickleMemory();
    };
    load(m_Left, pLeft);
    load(m_Right, pRight);
}

void QuasarConvolver::process_frames(const float* pLeft, const float* pRight, float* pOutLeft, float* pOutRight,
                                     int iFrames)
{
    m_ProcData.BeginBlock(iFrames);
    const auto run = [&](CConvolverCell& cell, const float* pIn, float* pOut) {
        // In- and output must not share a buffer, as this would erase the input before the cell
        // reads it. pOutLeft must not be pRight either, since the left side runs first.
        std::fill_n(pOut, iFrames, 0.0f); // the cell adds its output
        cell.SetInput(const_cast<float*>(pIn));
        cell.SetOutput(0, pOut);
        cell.Process();
    };
    run(m_Left, pLeft, pOutLeft);
    run(m_Right, pRight, pOutRight);
}

void QuasarConvolver::clear_buffers()
{
    m_Left.ResetWithSize(0);
    m_Right.ResetWithSize(0);
}

} // namespace QuasarAudioLib2
