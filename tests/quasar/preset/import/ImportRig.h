/*
 * Gives a test an empty folder of its own, synthetic recordings to put in it and an import in one
 * call into the preset that ZoneRig brings. A test writes files, turns their paths into settings
 * and hands these to the importer. The folder goes when the rig does.
 */
#pragma once
#include "platform/AudioContainer.h"
#include "quasar/preset/import/QuasarAudioFileImporter.h"
#include "quasar/preset/zones/ZoneRig.h"
#include <doctest/doctest.h>
#include <cmath>
#include <filesystem>
#include <unistd.h>

namespace fs = std::filesystem;

// A preset, and a folder of samples to import
struct ImportRig : ZoneRig
{
    ImportRig()
    {
        // A run that broke off may have left files under the same process number.
        fs::remove_all(m_sFolder);
        fs::create_directories(m_sFolder);
        m_Shell.m_sProject = m_sFolder + "/Project";
    }
    ~ImportRig() { fs::remove_all(m_sFolder); }

    std::string write(std::string const& sName, double dHz, double dLevel = 0.5, int iLoopStart = 0, int iLoopEnd = 0)
    {
        constexpr int kFrames = 22050;
        std::vector<short> v;
        for (int i = 0; i < kFrames; ++i) {
            double d = 0.0;
            // Seven harmonics at 1/h add up to less than 1.86, so at the default level the peak
            // stays under 18600 and fits a short.
            for (int h = 1; h < 8; ++h)
                d += std::sin(2.0 * 3.141592653589793 * dHz * h * i / 44100.0) / h;
            v.push_back(short(20000.0 * dLevel * d * (1.0 - double(i) / kFrames)));
        }
        short const* p = v.data();
        AudioFile file;
        file.assign(&p, 1, kFrames, 44100.0f, 0.0f, false);
        file.setLoopStartSample(iLoopStart);
        file.setLoopEndSample(iLoopEnd);
        const std::string sPath = m_sFolder + "/" + sName;
        REQUIRE(file.saveAsFormat(sPath, kAudioFileTypeWave, 0, 0) == 0);
        return sPath;
    }
    QuasarImportManager::Settings settings(std::vector<std::string> vFiles, TImportAnalysisType eType)
    {
        QuasarImportManager::Settings s;
        s.files = std::move(vFiles);
        s.types[0] = eType;
        s.flags = kImportSwitchesOn;
        return s;
    }
    QuasarImportError import(QuasarImportManager::Settings const& s, ImpMapping eMapping = kMapByPitch,
                             QuasarJob const& job = {})
    {
        QuasarAudioFileImporter importer(*m_p, job, s, eMapping);
        const QuasarImportError eError = importer.import();
        // A failed import is finalised as well, with its error.
        importer.finalise(eError);
        return eError;
    }
    // Has its value before the constructor's body runs, which needs it.
    std::string m_sFolder = fs::temp_directory_path() / ("quasar-import-" + std::to_string(getpid()));
};
