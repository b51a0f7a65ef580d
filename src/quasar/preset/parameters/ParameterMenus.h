#pragma once
#include "quasar/StringTables.h"

// The items of menus that are always the same
namespace QuasarSharedLib2 {

char const* const* getMenuTexts(int id, int& iCount); // null and 0: no menu, or one that depends on the sound
}
