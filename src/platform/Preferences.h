#pragma once

inline namespace vxdsp {

// The host application's preferences: one dictionary in a property-list file of its data folder. Any thread but the
// audio thread. A key that is absent or of another type does not exist.
bool PrefsGetBool(char const* pKey, bool& bExists); // truth values, and the texts "Yes" and "No"
long PrefsGetInt(char const* pKey, bool& bExists);
double PrefsGetDouble(char const* pKey, bool& bExists);
void const* PrefsCopyValue(char const* pKey);        // the caller releases it; null: the key doesn't exist
void PrefsSet(char const* pKey, void const* pValue); // null removes the key
bool PrefsSynchronize();                             // reads what others have written, then writes our changes
void PrefsUseMemoryStore();                          // tests: an empty store without a file
}
