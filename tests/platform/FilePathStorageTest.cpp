/*
 * Moves paths from old folders to new ones by a dictionary, then sends the result through a
 * property list and back.
 */
#include "platform/FilePathStorage.h"
#include <doctest/doctest.h>

TEST_CASE("A file that a setting names follows its folder, and comes back from a property list")
{
    const auto pMap = KolxAdopt(__KolxDictionary::CreateMutable());
    pMap->Put("/old", KolxStringCreate("/new"));
    pMap->Put("/old/deep/", KolxStringCreate("/elsewhere"));
    // The deeper folder goes before /old, though both match, and a key may end in a slash or not.
    // /older merely begins with the same letters and stays.
    const char* const aapCases[][2] = { { "/old/a.wav", "/new/a.wav" },
                                        { "/old/deep/a.wav", "/elsewhere/a.wav" },
                                        { "/older/a.wav", "/older/a.wav" } };
    for (const auto& [pOld, pNew] : aapCases) {
        const auto file = CFilePathStorage::TranslateAccordingToMap(CFileRef(pOld), pMap.Get());
        CHECK(std::string(file.GetPath()) == pNew);
        CFilePathStorage again;
        CHECK(again.SetFromPList(KolxAdopt(file.CreatePList(1)).Get()));
        CHECK(std::string(again.GetPath()) == pNew);
        CHECK(std::string(again.PathText()) == file.PathText());
    }
}
