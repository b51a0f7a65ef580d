/*
 * Computes statistics, linear algebra, polynomial roots and filters on matrices stored row after
 * row. Factorisations, eigenvalues and singular values come from LAPACK, which reads storage
 * column after column, so operands are transposed first unless the transpose gives an equally good
 * answer. Larger results are built from smaller ones: the divergence needs covariances and
 * determinants, determinants and polynomial roots need eigenvalues, and polynomial division is a
 * filter run. Inputs are copied wherever a routine would overwrite them. A LAPACK failure shows up
 * as zeros in the result, not as an error.
 */
#include "dsp/spectral/FloatMatrix.h"
#include "platform/LinearAlgebra.h"
#include <algorithm>
#include <cmath>
#include <complex>

inline namespace vxdsp {

double CFloatMatrix::Median(CFloatMatrix const& M)
{
    // A copy, because nth_element reorders what it works on.
    std::vector<double> v = M.m_vData;
    if (v.empty())
        return 0.0;
    const auto middle = v.begin() + long(v.size() / 2);
    std::nth_element(v.begin(), middle, v.end());
    // For an even count the lower middle value is the largest one before the upper middle: 4, 1,
    // 3, 2 gives (3 + 2) * 0.5 = 2.5.
    return v.size() & 1 ? *middle : (*middle + *std::max_element(v.begin(), middle)) * 0.5;
}

double CFloatMatrix::Mean(CFloatMatrix const& M) { return Vec::Mean(M.m_vData.data(), M.m_vData.size()); }

double CFloatMatrix::StdDev(CFloatMatrix const& M)
{
    const double dMean = Mean(M);
    double dSum = 0.0;
    for (double x : M.m_vData)
        dSum += (x - dMean) * (x - dMean);
    return std::sqrt(dSum / double(M.m_vData.size()));
}

double CFloatMatrix::EuclideanNorm(CFloatMatrix const& M)
{
    double dSum = 0.0;
    for (double x : M.m_vData)
        dSum += x * x;
    return std::sqrt(dSum);
}

CFloatMatrix CFloatMatrix::Sum(CFloatMatrix const& M, TAxis eAxis)
{
    // Row-wise gives a column with one sum per row, column-wise a row with one sum per column. For
    // rows 1 2 3 and 4 5 6 that is 6, 15 or 5, 7, 9.
    const bool bRows = eAxis == eRowWise;
    CFloatMatrix out(bRows ? M.m_uNumRows : 1, bRows ? 1 : M.m_uNumCols);
    for (unsigned long r = 0, i = 0; r < M.m_uNumRows; ++r)
        for (unsigned long c = 0; c < M.m_uNumCols; ++c, ++i)
            out.m_vData[bRows ? r : c] += M.m_vData[i];
    return out;
}

// The result is rounded to float, so it may equal no element of M; MaxWithIndex returns the
// element itself.
double CFloatMatrix::Max(CFloatMatrix const& M) { return float(Vec::MaxValue(M.m_vData.data(), M.m_vData.size())); }
double CFloatMatrix::Min(CFloatMatrix const& M) { return Vec::MinValue(M.m_vData.data(), M.m_vData.size()); }

// Turns a storage index into row and column: index 5 with 3 columns is row 1, column 2. An empty
// matrix gives 0 at (0, 0), and the test for it must come before the division by the column count.
static double AtIndex(CFloatMatrix const& M, size_t i, unsigned long& uRow, unsigned long& uCol)
{
    uRow = uCol = 0;
    if (M.m_vData.empty())
        return 0.0;
    uRow = i / M.m_uNumCols;
    uCol = i % M.m_uNumCols;
    return M.m_vData[i];
}
double CFloatMatrix::MaxWithIndex(CFloatMatrix const& M, unsigned long& uRow, unsigned long& uCol)
{
    return AtIndex(M, Vec::MaxIndex(M.m_vData.data(), M.m_vData.size()), uRow, uCol);
}
double CFloatMatrix::MinWithIndex(CFloatMatrix const& M, unsigned long& uRow, unsigned long& uCol)
{
    return AtIndex(M, Vec::MinIndex(M.m_vData.data(), M.m_vData.size()), uRow, uCol);
}

CFloatMatrix CFloatMatrix::Sort(CFloatMatrix const& M, TAxis eAxis)
{
    // Values are sorted within contiguous rows, so columns are turned into rows first and turned
    // back at the end.
    CFloatMatrix out = eAxis == eRowWise ? M : M.T();
    for (unsigned long r = 0; r < out.m_uNumRows; ++r)
        Vec::Sort(out.m_vData.data() + r * out.m_uNumCols, out.m_uNumCols, true);
    return eAxis == eRowWise ? out : out.T();
}

CFloatMatrix CFloatMatrix::Covariance(CFloatMatrix const& M)
{
    const unsigned long n = M.m_uNumRows, m = M.m_uNumCols;
    CFloatMatrix rest = M, out(n, n);
    for (unsigned long r = 0; r < n; ++r) {
        double* const p = rest.m_vData.data() + r * m;
        // The mean is rounded to float before it is subtracted, so the remaining values may not
        // sum to exactly 0.
        Vec::AddScalar(p, -double(float(Vec::Mean(p, m))), p, m);
    }
    for (unsigned long i = 0; i < n; ++i)
        for (unsigned long j = i; j < n; ++j) {
            double dSum = 0.0;
            for (unsigned long k = 0; k < m; ++k)
                dSum += rest.m_vData[i * m + k] * rest.m_vData[j * m + k];
            // The matrix is symmetric, so one half is computed and mirrored. The divisor m - 1
            // calls for at least two columns.
            out(i, j) = out(j, i) = dSum / (double(m) - 1.0);
        }
    return out;
}

double CFloatMatrix::cosineDistance(CFloatMatrix& b)
{
    // Shapes are ignored: elements pair up in storage order as far as the shorter operand reaches.
    const size_t n = std::min(m_vData.size(), b.m_vData.size());
    const double* const pA = m_vData.data();
    const double* const pB = b.m_vData.data();
    return 1.0 - Vec::Dot(pA, pB, n) / (std::sqrt(Vec::SumSquares(pA, n)) * std::sqrt(Vec::SumSquares(pB, n)));
}

double CFloatMatrix::JensenShannonDivergence(CFloatMatrix const& A, CFloatMatrix const& B)
{
    const auto means = [](CFloatMatrix const& M) { return Sum(M, eRowWise) / double(M.m_uNumCols); };
    const auto outer = [](CFloatMatrix const& v) { return v * v.T(); };
    const auto logDeterminant = [](CFloatMatrix const& M) {
        const double d = Determinant(M);
        // The floor keeps the logarithm finite, at about -1063, when a determinant is 0 or rounds
        // below it.
        return std::log2(d > 0.0 ? d : 1e-320);
    };
    // Covariance of the even mixture of both
    const CFloatMatrix meanA = means(A), meanB = means(B), covA = Covariance(A), covB = Covariance(B);
    // Averages the second moments (covariance plus outer product of the mean), then removes the
    // outer product of the common mean. With one row each, means 1 and -1 and variances 1, this is
    // 2 * 0.5 + 2 * 0.5 - 0 = 2, and the divergence is 0.5 bits.
    const CFloatMatrix mixture =
        (covA + outer(meanA)) * 0.5 + (covB + outer(meanB)) * 0.5 - outer(meanA * 0.5 + meanB * 0.5);
    return 0.5 * logDeterminant(mixture) - 0.25 * logDeterminant(covA) - 0.25 * logDeterminant(covB);
}

CFloatMatrix CFloatMatrix::EigenDecomp(CFloatMatrix const& M)
{
    const int64_t n = int64_t(M.m_uNumRows), lOne = 1;
    if (M.m_vData.empty() || M.m_uNumCols != M.m_uNumRows)
        return CFloatMatrix(M.m_vData.empty() ? 0 : M.m_uNumRows, M.m_vData.empty() ? 0 : 2);
    CFloatMatrix out(M.m_uNumRows, 2), work = M; // the transpose, as LAPACK sees it, has the same eigenvalues
    if (!M.IsFinite())                           // LAPACK would end the program
        return out;
    std::vector<double> re(M.m_uNumRows), im(M.m_uNumRows), space(1);
    // A size of -1 makes the first run only report the workspace it wants in space[0]. The lambda
    // captures by reference, so the second run sees the enlarged buffer.
    int64_t lSpace = -1, lStatus = 0;
    double aNone[1];
    const auto run = [&] {
        dgeev_("N", "N", &n, work.m_vData.data(), &n, re.data(), im.data(), aNone, &lOne, aNone, &lOne, space.data(),
               &lSpace, &lStatus);
    };
    run();
    if (lStatus)
        return out;
    lSpace = int64_t(space[0]);
    space.resize(size_t(lSpace));
    run();
    for (unsigned long i = 0; i < M.m_uNumRows && !lStatus; ++i) {
        out(i, 0) = re[i];
        out(i, 1) = im[i];
    }
    return out;
}

double CFloatMatrix::Determinant(CFloatMatrix const& M)
{
    // Complex eigenvalues of a real matrix come in conjugate pairs, so the imaginary parts cancel
    // but for rounding: i * -i = 1. An empty matrix gives 1; one that is not square gives 0, as
    // its eigenvalues are returned as zeros.
    const CFloatMatrix values = EigenDecomp(M);
    std::complex<double> product = 1.0;
    for (unsigned long i = 0; i < values.m_uNumRows; ++i)
        product *= std::complex<double>(values(i, 0), values(i, 1));
    return product.real();
}

unsigned long CFloatMatrix::Rank(CFloatMatrix const& M)
{
    const int64_t m = int64_t(M.m_uNumRows), n = int64_t(M.m_uNumCols), k = std::min(m, n), lOne = 1;
    if (!k || !M.IsFinite()) // LAPACK would end the program
        return 0;
    CFloatMatrix work = M.T();
    std::vector<double> values(size_t(k), 0.0), space(1);
    int64_t lSpace = -1, lStatus = 0;
    double aNone[1];
    const auto run = [&] {
        dgesvd_("N", "N", &m, &n, work.m_vData.data(), &m, values.data(), aNone, &lOne, aNone, &lOne, space.data(),
                &lSpace, &lStatus);
    };
    run();
    if (lStatus)
        return 0;
    // Never less than the minimum dgesvd accepts, whatever the query reported.
    lSpace = std::max({ int64_t(space[0]), 5 * k, 3 * k + std::max(m, n) });
    space.resize(size_t(lSpace));
    run();
    if (lStatus)
        return 0;
    // Singular values count as 0 up to the spacing of numbers as large as the largest one, times the longer side
    const double dLargest = Vec::MaxValue(values.data(), values.size());
    // The quotient of logarithms is the base 2 exponent. A largest value of 3 gives a spacing of
    // 2^-51, so a 3 x 3 matrix has the limit 3 * 2^-51. For a matrix of zeros the spacing becomes
    // 0, and the strict comparison below still yields rank 0.
    const double dSpacing =
        std::exp2(std::floor(std::log10(std::abs(double(float(dLargest)))) / 0.3010299956639812) - 52.0);
    return (unsigned long)(std::count_if(values.begin(), values.end(),
                                         [=](double d) { return d > dSpacing * double(std::max(m, n)); }));
}

CFloatMatrix CFloatMatrix::Solve(CFloatMatrix const& A, CFloatMatrix const& B, SLESolver eSolver)
{
    const int64_t n = int64_t(A.m_uNumCols), k = int64_t(B.m_uNumCols);
    // An unknown solver hands back B unchanged, while unfit shapes give zeros in the shape of B.
    if (eSolver != eSolverLU && eSolver != eSolverSymmetric)
        return B;
    if (A.m_uNumRows != A.m_uNumCols || B.m_uNumRows != A.m_uNumRows || B.m_vData.empty())
        return CFloatMatrix(B.m_uNumRows, B.m_uNumCols);
    CFloatMatrix work = A.T(), X = B.T(); // columns one after the other
    std::vector<int64_t> pivots(A.m_uNumCols);
    int64_t lStatus = 0;
    if (eSolver == eSolverLU) {
        dgetrf_(&n, &n, work.m_vData.data(), &n, pivots.data(), &lStatus);
        // A positive status means an exactly zero pivot; solving would divide by it, so X is
        // cleared below instead.
        if (!lStatus)
            dgetrs_("N", &n, &k, work.m_vData.data(), &n, pivots.data(), X.m_vData.data(), &n, &lStatus);
    } else {
        std::vector<double> space(1);
        int64_t lSpace = -1;
        const auto run = [&] {
            // "L" reads the lower triangle of A and ignores what lies above the diagonal: rows 2 9
            // and 1 2 are solved as 2 1 and 1 2.
            dsysv_("L", &n, &k, work.m_vData.data(), &n, pivots.data(), X.m_vData.data(), &n, space.data(), &lSpace,
                   &lStatus);
        };
        run();
        if (!lStatus) {
            lSpace = int64_t(space[0]);
            space.resize(size_t(lSpace));
            run();
        }
    }
    if (lStatus)
        X.Clear();
    return X.T();
}

CFloatMatrix CFloatMatrix::Inv(CFloatMatrix const& M)
{
    // No transposition is needed here, since the inverse of the transpose is the transpose of the
    // inverse.
    CFloatMatrix R = M;
    const int64_t n = int64_t(M.m_uNumCols);
    if (M.m_uNumRows != M.m_uNumCols)
        R.Clear();
    if (M.m_uNumRows != M.m_uNumCols || !n)
        return R;
    std::vector<int64_t> pivots(M.m_uNumCols);
    std::vector<double> space(1);
    int64_t lSpace = -1, lStatus = 0;
    // This size query depends on n alone, so it can run before the factorisation has filled the
    // pivots.
    dgetri_(&n, R.m_vData.data(), &n, pivots.data(), space.data(), &lSpace, &lStatus);
    if (!lStatus) {
        lSpace = std::max(int64_t(space[0]), n);
        space.resize(size_t(lSpace));
        dgetrf_(&n, &n, R.m_vData.data(), &n, pivots.data(), &lStatus);
        if (lStatus > 0) { // singular: go on with a very small pivot
            // Every exact zero in the factors is replaced, not just the pivot. A 1 x 1 matrix
            // holding 0 becomes 1e-20 and inverts to 1e20.
            std::replace(R.m_vData.begin(), R.m_vData.end(), 0.0, 1e-20);
            lStatus = 0;
        }
        if (!lStatus)
            dgetri_(&n, R.m_vData.data(), &n, pivots.data(), space.data(), &lSpace, &lStatus);
    }
    if (lStatus)
        R.Clear();
    return R;
}

CFloatMatrix CFloatMatrix::Toeplitz(CFloatMatrix const& v)
{
    const unsigned long n = v.m_vData.size();
    CFloatMatrix out(n, n);
    for (unsigned long i = 0; i < n; ++i)
        for (unsigned long j = 0; j < n; ++j)
            out(i, j) = v.m_vData[i > j ? i - j : j - i];
    return out;
}

CFloatMatrix CFloatMatrix::Eye(unsigned long uRows, unsigned long uCols)
{
    CFloatMatrix out(uRows, uCols);
    for (unsigned long i = 0; i < std::min(uRows, uCols); ++i)
        out(i, i) = 1.0;
    return out;
}

CFloatMatrix& CFloatMatrix::Linspace(double dStart, double dEnd, unsigned long n, CFloatMatrix& out)
{
    // The caller sizes out beforehand. The step follows from n, so a shorter out gets the start of
    // the sequence and a longer one keeps its remaining values. With n = 1 the division by n - 1
    // is avoided.
    for (unsigned long i = 0; i < std::min(n, (unsigned long)(out.m_vData.size())); ++i)
        out.m_vData[i] = n > 1 ? std::fma(dEnd - dStart, double(i) / double(n - 1), dStart) : dStart;
    return out;
}

CFloatMatrix CFloatMatrix::Roots(CFloatMatrix const& p)
{
    // The coefficients must form a column; a row counts as a single coefficient and gives an empty
    // result.
    if (int32_t(p.m_uNumRows) < 2)
        return CFloatMatrix();
    const unsigned long n = p.m_uNumRows - 1;
    CFloatMatrix companion(n, n);
    for (unsigned long i = 0; i < n; ++i) {
        // The eigenvalues of this companion matrix are the roots: 1, -3, 2 gives rows 3 -2 and 1
        // 0, with eigenvalues 2 and 1. A leading coefficient of 0 makes entries non-finite, for
        // which EigenDecomp returns zeros.
        companion(0, i) = -p(i + 1) / p(0);
        if (i + 1 < n)
            companion(i + 1, i) = 1.0;
    }
    return EigenDecomp(companion);
}

CFloatMatrix CFloatMatrix::Deconv(CFloatMatrix const& b, CFloatMatrix const& a)
{
    if (b.m_uNumRows < a.m_uNumRows)
        return CFloatMatrix(1, 1);
    // The first samples of the impulse response of b / a are the quotient's coefficients; the
    // remainder is dropped. 1, 5, 6 by 1, 2 gives 1, then 5 - 2 * 1 = 3.
    CFloatMatrix impulse(b.m_uNumRows - a.m_uNumRows + 1, 1);
    impulse(0) = 1.0;
    return Filter(b, a, impulse);
}

CFloatMatrix CFloatMatrix::Filter(CFloatMatrix const& b, CFloatMatrix const& a, CFloatMatrix const& x)
{
    (void)b(0); // stops the program unless b and x are vectors with elements
    (void)x(0);
    const double dScale = 1.0 / a(0);
    // Lengths are row counts, so all three operands should be columns.
    const long nb = long(b.m_uNumRows), na = long(a.m_uNumRows), nx = long(x.m_uNumRows);
    CFloatMatrix y(x.m_uNumRows, 1);
    for (long n = 0; n < nx; ++n) {
        double dSum = 0.0;
        for (long k = 0; k <= std::min(n, nb - 1); ++k)
            dSum = std::fma(b.m_vData[k], x.m_vData[n - k], dSum);
        // Feedback uses outputs already scaled by 1 / a(0), so samples must be computed in order.
        // Limiting k to n treats everything before the first sample as 0.
        for (long k = 1; k <= std::min(n, na - 1); ++k)
            dSum = std::fma(-a.m_vData[k], y.m_vData[n - k], dSum);
        y.m_vData[n] = dScale * dSum;
    }
    return y;
}

CFloatMatrix CFloatMatrix::ConvWithKernel(CFloatMatrix const& image, CFloatMatrix const& kernel)
{
    CFloatMatrix out(image.m_uNumRows, image.m_uNumCols);
    // The lowest bit survives only if both kernel sides are odd, which gives it a centre element.
    // A 3 x 4 kernel leaves the result all zeros.
    if (kernel.m_uNumRows & kernel.m_uNumCols & 1)
        Vec::Filter2D(image.m_vData.data(), image.m_uNumRows, image.m_uNumCols, kernel.m_vData.data(),
                      kernel.m_uNumRows, kernel.m_uNumCols, out.m_vData.data());
    return out;
}

CFloatMatrix CFloatMatrix::Angle(CFloatMatrix const& M)
{
    CFloatMatrix out(M.m_uNumRows, 1);
    // Each row is a real and an imaginary part, so (0, 1) gives pi / 2. With fewer than two
    // columns the element access stops the program.
    for (unsigned long r = 0; r < M.m_uNumRows; ++r)
        out(r, 0) = std::atan2(M(r, 1), M(r, 0));
    return out;
}
}
