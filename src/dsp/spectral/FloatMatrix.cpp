/*
 * Implements a matrix of doubles stored row by row in one vector, element (r, c) at r * m_uNumCols
 * + c. Element-wise operations pass through Each, which works on existing memory, or New, which
 * makes a result first; products, transposes and block copies go to the Vec routines. Operators
 * return new matrices, while the static functions write to a target that the caller has sized.
 * Several of these leave the target as it is when the sizes don't fit, whereas Fail ends the
 * program.
 */
#include "dsp/spectral/FloatMatrix.h"
#include "platform/LinearAlgebra.h"
#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <iostream>
#include <iterator>
#include <utility>

inline namespace vxdsp {

namespace {
typedef CFloatMatrix M;

size_t Common(M const& A, M const& C) { return std::min(A.m_vData.size(), C.m_vData.size()); }

// Works through the elements in storage order and compares no shapes; the shortest operand sets
// the count, and further elements of C keep their values. An element is read before the same index
// is written, so C may be A or B, as in operator+=.
template <class F> M& Each(M const& A, M& C, F&& f)
{
    for (size_t i = 0, n = Common(A, C); i < n; ++i)
        C.m_vData[i] = f(A.m_vData[i]);
    return C;
}
template <class F> M& Each(M const& A, M const& B, M& C, F&& f)
{
    for (size_t i = 0, n = std::min(Common(A, C), B.m_vData.size()); i < n; ++i)
        C.m_vData[i] = f(A.m_vData[i], B.m_vData[i]);
    return C;
}
// The result has A's shape and starts as zeros.
template <class F> M New(M const& A, F&& f)
{
    M C(A.m_uNumRows, A.m_uNumCols);
    Each(A, C, f);
    return C;
}
// The shape is A's here too. If B has fewer elements, the rest of the result stays 0: with 6
// elements in A and 4 in B, the last two are 0.
template <class F> M New(M const& A, M const& B, F&& f)
{
    M C(A.m_uNumRows, A.m_uNumCols);
    Each(A, B, C, f);
    return C;
}

constexpr auto kAdd = [](double a, double b) { return a + b; };
constexpr auto kSub = [](double a, double b) { return a - b; };
constexpr auto kMul = [](double a, double b) { return a * b; };
constexpr auto kDiv = [](double a, double b) { return a / b; };
}

// Doesn't return, so code behind a failed check isn't reached.
void CFloatMatrix::Fail(char const* pExpression)
{
    std::fprintf(stderr, "dsp/spectral/FloatMatrix.h: operator(): Assertion `%s' failed.\n", pExpression);
    std::abort();
}

// The flag has no effect: the vector sets its elements to 0 in either case.
CFloatMatrix::CFloatMatrix(unsigned long uRows, unsigned long uCols, bool)
    : m_vData(uRows * uCols), m_uNumRows(uRows), m_uNumCols(uCols)
{}
// The delegated constructor sets the size first, because FillFrom takes its loop limits from it.
// pData must hold uRows * uCols values.
CFloatMatrix::CFloatMatrix(unsigned long uRows, unsigned long uCols, double const* pData, bool bRowMajor)
    : CFloatMatrix(uRows, uCols)
{
    FillFrom(pData, bRowMajor);
}
CFloatMatrix::CFloatMatrix(unsigned long uRows, unsigned long uCols, float const* pData, bool bRowMajor)
    : CFloatMatrix(uRows, uCols)
{
    FillFrom(pData, bRowMajor);
}
// A vector becomes a matrix of one column.
CFloatMatrix::CFloatMatrix(std::vector<double> const& vColumn)
    : m_vData(vColumn), m_uNumRows(vColumn.size()), m_uNumCols(1)
{}
CFloatMatrix::CFloatMatrix(std::vector<float> const& vColumn)
    : m_vData(vColumn.begin(), vColumn.end()), m_uNumRows(vColumn.size()), m_uNumCols(1)
{}

CFloatMatrix& CFloatMatrix::operator=(CFloatMatrix&& other) noexcept
{
    // Without this test, assigning a matrix to itself would empty it.
    if (this != &other) {
        m_vData = std::move(other.m_vData);
        // A moved-from vector has no specified content, so it is emptied to agree with the row and
        // column counts of 0.
        other.m_vData = {};
        m_uNumRows = std::exchange(other.m_uNumRows, 0);
        m_uNumCols = std::exchange(other.m_uNumCols, 0);
    }
    return *this;
}

void CFloatMatrix::SetSize(unsigned long uRows, unsigned long uCols, bool bClear)
{
    m_uNumRows = uRows;
    m_uNumCols = uCols;
    // The values stay in storage order, not at their row and column. Without bClear, the rows 1 2
    // and 3 4 resized to 2 x 3 become 1 2 3 and 4 0 0.
    m_vData.resize(uRows * uCols);
    if (bClear)
        Clear();
}

void CFloatMatrix::Clear() { Fill(0.0); }
void CFloatMatrix::Fill(double dValue) { std::fill(m_vData.begin(), m_vData.end(), dValue); }
// The count passed in is ignored; the matrix's own size decides how much is read.
void CFloatMatrix::FillMatrixWithData(float const* pData, unsigned long, bool bRowMajor) { FillFrom(pData, bRowMajor); }
void CFloatMatrix::FillMatrixWithData(double const* pData, unsigned long, bool bRowMajor)
{
    FillFrom(pData, bRowMajor);
}

// Writes in storage order and picks the source index to suit. For 2 x 3 values stored by columns,
// element (0, 1) is read from 1 * 2 + 0 = 2.
template <class TValue> void CFloatMatrix::FillFrom(TValue const* pData, bool bRowMajor)
{
    for (unsigned long r = 0, i = 0; r < m_uNumRows; ++r)
        for (unsigned long c = 0; c < m_uNumCols; ++c, ++i)
            m_vData[i] = pData[bRowMajor ? i : c * m_uNumRows + r];
}

CFloatMatrix CFloatMatrix::operator+(CFloatMatrix const& B) const { return New(*this, B, kAdd); }
CFloatMatrix CFloatMatrix::operator-(CFloatMatrix const& B) const { return New(*this, B, kSub); }
// The operator % multiplies element by element, because * is the matrix product.
CFloatMatrix CFloatMatrix::operator%(CFloatMatrix const& B) const { return New(*this, B, kMul); }
CFloatMatrix CFloatMatrix::operator/(CFloatMatrix const& B) const { return New(*this, B, kDiv); }
CFloatMatrix CFloatMatrix::operator+(double s) const
{
    return New(*this, [=](double a) { return a + s; });
}
CFloatMatrix CFloatMatrix::operator-(double s) const
{
    return New(*this, [=](double a) { return a - s; });
}
CFloatMatrix CFloatMatrix::operator*(double s) const
{
    return New(*this, [=](double a) { return a * s; });
}
CFloatMatrix CFloatMatrix::operator/(double s) const
{
    return New(*this, [=](double a) { return a / s; });
}
CFloatMatrix CFloatMatrix::operator-() const
{
    return New(*this, [](double a) { return -a; });
}
CFloatMatrix& CFloatMatrix::operator+=(CFloatMatrix const& B) { return Each(*this, B, *this, kAdd); }
CFloatMatrix& CFloatMatrix::operator-=(CFloatMatrix const& B) { return Each(*this, B, *this, kSub); }
// The product is built in a new matrix, as its elements need whole rows and columns of the old
// values. The matrix takes over B's number of columns.
CFloatMatrix& CFloatMatrix::operator*=(CFloatMatrix const& B) { return *this = *this * B; }
CFloatMatrix& CFloatMatrix::operator*=(double s)
{
    return Each(*this, *this, [=](double a) { return a * s; });
}
CFloatMatrix& CFloatMatrix::operator/=(double s)
{
    return Each(*this, *this, [=](double a) { return a / s; });
}

CFloatMatrix CFloatMatrix::operator*(CFloatMatrix const& B) const
{
    CFloatMatrix C(m_uNumRows, B.m_uNumCols);
    // The casts are needed only because MatrixMultiply takes plain references; it changes neither
    // A nor B. If the inner sizes differ, it does nothing and the result stays all zeros.
    MatrixMultiply(const_cast<CFloatMatrix&>(*this), const_cast<CFloatMatrix&>(B), C);
    return C;
}

// The static forms from here on reuse C's memory and don't change its size.
void CFloatMatrix::MatrixAddition(CFloatMatrix& A, CFloatMatrix& B, CFloatMatrix& C) { Each(A, B, C, kAdd); }
void CFloatMatrix::MatrixSubtraction(CFloatMatrix& A, CFloatMatrix& B, CFloatMatrix& C) { Each(A, B, C, kSub); }
void CFloatMatrix::MatrixNegation(CFloatMatrix& A, CFloatMatrix& C)
{
    Each(A, C, [](double a) { return -a; });
}
void CFloatMatrix::MatrixScalarAddition(CFloatMatrix& A, double s, CFloatMatrix& C)
{
    Each(A, C, [=](double a) { return a + s; });
}
void CFloatMatrix::MatrixScalarMultply(CFloatMatrix& A, double s, CFloatMatrix& C)
{
    Each(A, C, [=](double a) { return a * s; });
}
void CFloatMatrix::MatrixScalarDivision(CFloatMatrix& A, double s, CFloatMatrix& C)
{
    Each(A, C, [=](double a) { return a / s; });
}
void CFloatMatrix::ElementWiseMultipy(CFloatMatrix& A, CFloatMatrix& B, CFloatMatrix& C) { Each(A, B, C, kMul); }
void CFloatMatrix::ElementWiseDivision(CFloatMatrix& A, CFloatMatrix& B, CFloatMatrix& C) { Each(A, B, C, kDiv); }

void CFloatMatrix::MatrixMultiply(CFloatMatrix& A, CFloatMatrix& B, CFloatMatrix& C)
{
    // Checks the three shapes against each other: 2 x 3 times 3 x 4 needs a C of 2 x 4. Otherwise
    // C is left as it was.
    if (A.m_uNumCols == B.m_uNumRows && C.m_uNumRows == A.m_uNumRows && C.m_uNumCols == B.m_uNumCols)
        Vec::MatMul(A.m_vData.data(), B.m_vData.data(), C.m_vData.data(), C.m_uNumRows, C.m_uNumCols, A.m_uNumCols);
}

void CFloatMatrix::CopyRow(CFloatMatrix& A, unsigned long r, CFloatMatrix& C)
{
    // The row goes to the first row of C. The shorter width counts, and an index out of range
    // changes nothing.
    if (r < A.m_uNumRows && C.m_uNumRows)
        std::copy_n(&A.m_vData[r * A.m_uNumCols], std::min(A.m_uNumCols, C.m_uNumCols), C.m_vData.data());
}

void CFloatMatrix::CopyColumn(CFloatMatrix& A, unsigned long c, CFloatMatrix& C)
{
    // Neighbours in a column lie a whole row apart, so both sides step by their own number of
    // columns. The target is C's first column.
    if (c < A.m_uNumCols && C.m_uNumCols)
        Vec::Copy(&A.m_vData[c], long(A.m_uNumCols), C.m_vData.data(), long(C.m_uNumCols),
                  std::min(A.m_uNumRows, C.m_uNumRows));
}

void CFloatMatrix::CopySubMatrix(CFloatMatrix& A, unsigned long r0, unsigned long c0, unsigned long r1,
                                 unsigned long c1, CFloatMatrix& C)
{
    // The last row and column are included, so rows 1 to 2 are two rows. The block goes to the top
    // left corner of C and is copied whole or not at all.
    if (r0 <= r1 && c0 <= c1 && r1 < A.m_uNumRows && c1 < A.m_uNumCols && r1 - r0 < C.m_uNumRows &&
        c1 - c0 < C.m_uNumCols)
        Vec::SubMatrixCopy(&A.m_vData[r0 * A.m_uNumCols + c0], C.m_vData.data(), r1 - r0 + 1, c1 - c0 + 1, A.m_uNumCols,
                           C.m_uNumCols);
}

double* CFloatMatrix::GetRow(unsigned long r, unsigned long& uCols)
{
    uCols = m_uNumCols;
    // The row isn't checked, and the pointer holds until the vector is resized or replaced.
    return m_vData.data() + r * m_uNumCols;
}

CFloatMatrix CFloatMatrix::GetRow(unsigned long r) const
{
    CFloatMatrix out(1, m_uNumCols);
    for (unsigned long c = 0; c < m_uNumCols; ++c)
        out(0, c) = (*this)(r, c);
    return out;
}

CFloatMatrix CFloatMatrix::GetCol(unsigned long c) const
{
    CFloatMatrix out(m_uNumRows, 1);
    for (unsigned long r = 0; r < m_uNumRows; ++r)
        out(r, 0) = (*this)(r, c);
    return out;
}

CFloatMatrix CFloatMatrix::GetSubMat(unsigned long r0, unsigned long c0, unsigned long r1, unsigned long c1) const
{
    // Both ends are included. The unsigned arithmetic wraps, so r1 = r0 - 1 gives 0 rows and an
    // empty result, for which the corner isn't checked.
    const unsigned long uRows = r1 - r0 + 1, uCols = c1 - c0 + 1;
    if (uRows && uCols)
        (void)(*this)(r1, c1); // before the memory for the result is asked for
    CFloatMatrix out(uRows, uCols);
    for (unsigned long r = 0; r < uRows; ++r)
        for (unsigned long c = 0; c < uCols; ++c)
            out(r, c) = (*this)(r0 + r, c0 + c);
    return out;
}

void CFloatMatrix::SetRow(unsigned long r, CFloatMatrix const& source)
{
    // The width is that of this matrix, so the source needs at least as many columns in its row 0.
    for (unsigned long c = 0; c < m_uNumCols; ++c)
        (*this)(r, c) = source(0, c);
}

void CFloatMatrix::SetCol(unsigned long c, CFloatMatrix const& source)
{
    for (unsigned long r = 0; r < m_uNumRows; ++r)
        (*this)(r, c) = source(r, 0);
}

void CFloatMatrix::SetSubMat(unsigned long r0, unsigned long c0, unsigned long r1, unsigned long c1,
                             CFloatMatrix const& source)
{
    // The source is read from its own (0, 0). If an end lies before its start, nothing is written.
    for (unsigned long r = r0; r <= r1; ++r)
        for (unsigned long c = c0; c <= c1; ++c)
            (*this)(r, c) = source(r - r0, c - c0);
}

CFloatMatrix CFloatMatrix::T() const
{
    CFloatMatrix out(m_uNumCols, m_uNumRows);
    Vec::Transpose(m_vData.data(), out.m_vData.data(), m_uNumRows, m_uNumCols);
    return out;
}

CFloatMatrix& CFloatMatrix::T(CFloatMatrix& A, CFloatMatrix& B)
{
    // B receives the elements but keeps its row and column counts, so for a 2 x 3 matrix the
    // caller passes one of 3 x 2.
    if (B.m_vData.size() >= A.m_vData.size())
        Vec::Transpose(A.m_vData.data(), B.m_vData.data(), A.m_uNumRows, A.m_uNumCols);
    return B;
}

void CFloatMatrix::FlipUD()
{
    // Swaps each row of the upper half with its mirror image. Of 5 rows, 0 changes places with 4
    // and 1 with 3, and row 2 stays.
    for (unsigned long r = 0; r < m_uNumRows / 2; ++r)
        std::swap_ranges(m_vData.begin() + long(r * m_uNumCols), m_vData.begin() + long((r + 1) * m_uNumCols),
                         m_vData.begin() + long((m_uNumRows - 1 - r) * m_uNumCols));
}

CFloatMatrix& CFloatMatrix::Circshift(CFloatMatrix& M, int iRows, int iCols)
{
    // An empty matrix would lead to a division by zero below.
    if (M.m_vData.empty())
        return M;
    // The double remainder brings negative and overlong shifts into range. With 5 rows and a shift
    // of 2, the rotation starts at row 3, so row 0 ends up at 2; a shift of -1 becomes 4 and
    // starts at row 1.
    const auto shift = [](auto begin, auto end, long lBy, long lUnit) { // towards the end
        const long lCount = (end - begin) / lUnit;
        std::rotate(begin, begin + (lCount - ((lBy % lCount) + lCount) % lCount) % lCount * lUnit, end);
    };
    const long lCols = long(M.m_uNumCols);
    // Rows move as units of lCols elements in a single rotation, whereas columns need a rotation
    // within each row.
    shift(M.m_vData.begin(), M.m_vData.end(), iRows, lCols);
    for (auto row = M.m_vData.begin(); iCols && row != M.m_vData.end(); row += lCols)
        shift(row, row + lCols, iCols, 1);
    return M;
}

CFloatMatrix& CFloatMatrix::JoinHoriz(CFloatMatrix const& A, CFloatMatrix const& B, CFloatMatrix& out)
{
    // Rows beyond the shortest of the three matrices are not copied. If out is too narrow for A
    // and B side by side, it is left alone.
    const unsigned long uRows = std::min({ out.m_uNumRows, A.m_uNumRows, B.m_uNumRows });
    if (A.m_uNumCols + B.m_uNumCols <= out.m_uNumCols) {
        Vec::SubMatrixCopy(A.m_vData.data(), out.m_vData.data(), uRows, A.m_uNumCols, A.m_uNumCols, out.m_uNumCols);
        Vec::SubMatrixCopy(B.m_vData.data(), out.m_vData.data() + A.m_uNumCols, uRows, B.m_uNumCols, B.m_uNumCols,
                           out.m_uNumCols);
    }
    return out;
}

CFloatMatrix& CFloatMatrix::JoinVert(CFloatMatrix const& A, CFloatMatrix const& B, CFloatMatrix& out)
{
    // Since rows are stored one after another, B's data behind A's puts B below A. This holds when
    // the three have the same number of columns, which isn't checked.
    if (A.m_vData.size() + B.m_vData.size() <= out.m_vData.size())
        std::copy(B.m_vData.begin(), B.m_vData.end(),
                  std::copy(A.m_vData.begin(), A.m_vData.end(), out.m_vData.begin()));
    return out;
}

// This and the next four functions change the matrix in place and return it, so calls can be
// chained. Negative elements become NaN here, which IsFinite can find afterwards.
CFloatMatrix& CFloatMatrix::Sqrt()
{
    return Each(*this, *this, [](double a) { return std::sqrt(a); });
}
CFloatMatrix& CFloatMatrix::Square()
{
    return Each(*this, *this, [](double a) { return a * a; });
}
CFloatMatrix& CFloatMatrix::Log()
{
    return Each(*this, *this, [](double a) { return std::log(a); });
}
CFloatMatrix& CFloatMatrix::Exp()
{
    return Each(*this, *this, [](double a) { return std::exp(a); });
}
CFloatMatrix& CFloatMatrix::Cos()
{
    return Each(*this, *this, [](double a) { return std::cos(a); });
}

bool CFloatMatrix::IsFinite() const
{
    return std::all_of(m_vData.begin(), m_vData.end(), [](double a) { return std::isfinite(a); });
}

bool CFloatMatrix::Equal(CFloatMatrix const& A, CFloatMatrix const& B)
{
    // Compares exactly, without a tolerance. A NaN makes a matrix unequal even to itself.
    return A.m_uNumRows == B.m_uNumRows && A.m_uNumCols == B.m_uNumCols && A.m_vData == B.m_vData;
}

void CFloatMatrix::Print(char const* pName) const
{
    // Limits the output to 20 rows and 20 columns, with dots for the rest.
    constexpr unsigned long kMost = 20;
    std::ostream& out = std::cout;
    out << pName << " (" << m_uNumRows << ", " << m_uNumCols << ")\n";
    for (unsigned long r = 0; r < std::min(m_uNumRows, kMost); ++r) {
        for (unsigned long c = 0; c < std::min(m_uNumCols, kMost); ++c)
            out << m_vData[r * m_uNumCols + c] << "\t";
        if (m_uNumCols > kMost)
            out << "...";
        // A single column is printed on one line, its values separated by tabs.
        if (m_uNumCols != 1)
            out << "\n";
    }
    if (m_uNumRows > kMost)
        out << "...";
    out << "\n";
}

bool CFloatMatrix::WriteToCSV(char const* pPath) const
{
    std::FILE* const pFile = std::fopen(pPath, "wt");
    if (!pFile)
        return false;
    for (unsigned long r = 0; r < m_uNumRows; ++r) {
        for (unsigned long c = 0; c < m_uNumCols; ++c) {
            // The largest double has 309 digits before the point; with sign, point and 6 decimals
            // that is 317 characters, so the conversion can't run out of room.
            char ac[400]; // with a decimal point in every locale
            char* const pEnd =
                std::to_chars(ac, std::end(ac), m_vData[r * m_uNumCols + c], std::chars_format::fixed, 6).ptr;
            // The text has no terminating zero, so its length is passed along. The separator also
            // follows the last value of a row.
            std::fprintf(pFile, "%.*s, ", int(pEnd - ac), ac);
        }
        std::fputc('\n', pFile);
    }
    // The error flag must be read while the file is open. The close comes first in the next
    // condition, so it happens in either case, and it can fail itself when the last data is
    // written out.
    const bool bWritten = !std::ferror(pFile);
    return std::fclose(pFile) == 0 && bWritten;
}
}
