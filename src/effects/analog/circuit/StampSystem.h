#pragma once
#include <complex>
#include <stdexcept>
#include <vector>

inline namespace vxdsp {

// The equations into which the elements of a circuit write themselves. The matrix lies column after column. Variables
// and equations count from 1; number 0 is ground, which has neither.
template <class T> struct TStampSystem
{
    T* m_pMatrix;
    T* m_pRight;
    unsigned long m_ulOrder;

    void Add(int iRow, int iColumn, T value) const
    {
        if (Exists(iRow) & Exists(iColumn))
            m_pMatrix[size_t(iRow - 1) + size_t(iColumn - 1) * m_ulOrder] += value;
    }
    void AddRight(int iRow, T value) const
    {
        if (Exists(iRow))
            m_pRight[iRow - 1] += value;
    }
    void AddAdmittance(int iNode1, int iNode2, T value) const
    {
        if (iNode1 == iNode2)
            return;
        Add(iNode1, iNode1, value);
        Add(iNode2, iNode2, value);
        Add(iNode1, iNode2, -value);
        Add(iNode2, iNode1, -value);
    }
    // A current that is a variable of its own leaves one node and enters the other
    void AddBranchCurrent(int iFrom, int iTo, int iVariable, T factor = T(1)) const
    {
        Add(iFrom, iVariable, factor);
        Add(iTo, iVariable, -factor);
    }
    // Adds the difference of two voltages to an equation
    void AddVoltage(int iRow, int iPlus, int iMinus, T factor = T(1)) const
    {
        Add(iRow, iPlus, factor);
        Add(iRow, iMinus, -factor);
    }

private:
    bool Exists(int iNumber) const
    {
        if (iNumber < 0 || (unsigned long)(iNumber) > m_ulOrder)
            throw std::logic_error("node indices are greater than matrix order");
        return iNumber != 0;
    }
};
}
