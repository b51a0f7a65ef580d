#pragma once

// Numbers as text with a decimal point, whatever locale the host has set

int PrintNumber(char* pBuffer, unsigned long uSize, char const* pFormat, ...) __attribute__((format(printf, 3, 0)));
// The number a text begins with. False when there is none or it is not finite; a comma counts as a point when the text
// has no point. pEnd receives the first character behind the number.
bool ParseNumber(char const* pText, float& fValue, char const** ppEnd = nullptr);

bool CopyText(char* pBuffer, unsigned long uSize, char const* pText); // as much as fits; false without a buffer
