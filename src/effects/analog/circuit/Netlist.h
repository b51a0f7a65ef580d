#pragma once
#include "platform/Collections.h"

inline namespace vxdsp {

// A netlist describes a circuit, one element a line:
//
//     * RC low-pass
//     Uin   1  0  1            ; name, nodes, value; "Uin" is the input
//     R1    1  2  10e3  0.5    ; a resistor that can be turned: position 0 to 1
//     C1    2  0  100e-9
//     Iout  2  0  0            ; "Iout" marks the output
//
// Values are in ohms, farads, henries, volts and amperes, node 0 is ground, and nodes are numbered without a gap. The
// first letter tells the kind of element (Netlist.cpp has them all). Lines with fewer than three numbers are dropped.

// Answers the rows, each an array of name and numbers, for RTSElement::Create. The caller owns the array.
__KolxArray* RTSCreateValuesFromText(char const* pText);
}
