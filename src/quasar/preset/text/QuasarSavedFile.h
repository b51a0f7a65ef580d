#pragma once
#include "quasar/preset/assets/AudioAsset.h"
#include <string>

namespace QuasarSharedLib2 {

// A file that a preset uses, and what becomes of it when the preset is saved. Empty targets: it stays where it is
struct QuasarSavedFile
{
    AudioAssetRef asset;
    std::shared_ptr<QuasarSavedFile> sameAs; // another zone has the same asset: that one is saved
    std::string assetFilename;               // the name that the text will have for it
    std::string sourcePath, targetPath;
    std::string originPath, originTargetPath;       // file that the sound was made from
    std::string qsaSourcePath, qsaSourceTargetPath; // file that it was analysed from
    int sourceIndex = 0;                            // source or rack
    int zoneNumber = 0;                             // zone from 1 on, 0 for the source's own; or slot
    bool isImpulseResponse = false;
    bool needsSave = false;
    bool inMemory = false; // it goes to the host instead of the disk
    bool convert = false;  // into the native format
    bool saved = false;
    std::string data; // of an analysis in memory, or of one that couldn't be written
};
}
