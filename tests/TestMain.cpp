/*
 * Compiles doctest itself into the program, which needs the macro before the include.
 */
#define DOCTEST_CONFIG_IMPLEMENT
#include "TestRun.h"

int main(int iCount, char** ppWords) { return RunTests(iCount, ppWords); }
