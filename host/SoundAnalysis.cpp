#include "SoundAnalysis.h"
#include "Errors.h"
#include "ResultFile.h"
#include "platform/AudioFileIO.h"

TSoundFile::TSoundFile(const std::string& sPath) : m_Ref(sPath.c_str())
{
    CheckReadable(sPath);
    const CAudioFileIO io(m_Ref, 0);
    if (!io.IsOpen() || io.GetNumFrames() < 1)
        throw TFailure("can't read any sound from '" + sPath + "'");
    m_dFs = double(io.GetSampleRate());
}

std::unique_ptr<VXDSPTransientService> FindTransients(const TSoundFile& file)
{
    return WithProgress([&] {
        auto pService = std::make_unique<VXDSPTransientService>(float(file.m_dFs), 16, 2.0f, 5000.0f, true, false);
        const auto pTitle = KolxAdopt(KolxStringCreate("Transients"));
        pService->TransientsFromFile(file.m_Ref, 0, 0, pTitle.Get(), nullptr, nullptr);
        return pService;
    });
}
