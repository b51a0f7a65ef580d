/*
 * Checks the matrix class and the Toeplitz solver on small examples with known results, from
 * storage and block access through statistics, solvers and polynomials to input that is singular
 * or not finite. Make takes its values row by row and Column builds a single column. Results that
 * are exact in floating point are compared with Equal, the others with CheckNear.
 */
#include "DecimalComma.h"
#include "dsp/spectral/FloatMatrix.h"
#include "platform/LinearAlgebra.h"
#include <doctest/doctest.h>
#include <cmath>
#include <fstream>
#include <iostream>
#include <sstream>

namespace {
typedef CFloatMatrix M;
M Make(unsigned long r, unsigned long c, std::vector<double> v) { return M(r, c, v.data(), true); }
M Column(std::vector<double> v) { return M(v); }

void CheckNear(M const& a, M const& b)
{
    // The sizes must agree before the loop, which indexes b by the length of a.
    REQUIRE(a.m_uNumRows == b.m_uNumRows);
    REQUIRE(a.m_uNumCols == b.m_uNumCols);
    for (size_t i = 0; i < a.m_vData.size(); ++i)
        CHECK(a.m_vData[i] == doctest::Approx(b.m_vData[i]).epsilon(1e-9));
}
}

TEST_CASE("Matrix: layout, moves, products and blocks")
{
    const double aData[6] = { 1, 2, 3, 4, 5, 6 };
    // The last argument tells how the data is laid out: false reads it column by column, so 1, 2
    // become the first column.
    CHECK(M::Equal(M(2, 3, aData, false), Make(2, 3, { 1, 3, 5, 2, 4, 6 })));
    M a = Make(2, 3, { 1, 2, 3, 4, 5, 6 }), b = std::move(a);
    CHECK((a.m_uNumRows == 0 && a.m_vData.empty() && b(1, 2) == 6));
    CHECK(M::Equal(b * b.T(), Make(2, 2, { 14, 32, 32, 77 })));
    M c = b;
    c *= b.T();
    CHECK(c.m_uNumCols == 2);
    // The % multiplies element by element, so each value v becomes 2 * v * v - 2 * v: 3 gives 12
    // and 6 gives 60.
    CHECK(M::Equal((b + b) % b - b * 2.0, Make(2, 3, { 0, 4, 12, 24, 40, 60 })));
    b.SetSize(3, 3, false);
    CHECK(M::Equal(b, Make(3, 3, { 1, 2, 3, 4, 5, 6, 0, 0, 0 })));
    // The arguments are first row, first column, last row, last column, with the last ones
    // included. A last row before the first gives an empty matrix.
    CHECK(M::Equal(b.GetSubMat(1, 0, 1, 2), Make(1, 3, { 4, 5, 6 })));
    CHECK(b.GetSubMat(1, 0, 0, 2).m_vData.empty());
    b.SetSubMat(1, 1, 2, 2, Make(2, 2, { 7, 8, 9, 10 }));
    CHECK(M::Equal(b.GetCol(2), Column({ 3, 8, 10 })));
    b.FlipUD();
    CHECK(M::Equal(b.GetRow(0), Make(1, 3, { 0, 9, 10 })));

    M shift = Make(3, 2, { 1, 2, 3, 4, 5, 6 });
    CHECK(M::Equal(M::Circshift(shift, 1, 0), Make(3, 2, { 5, 6, 1, 2, 3, 4 })));
    shift = Make(2, 3, { 1, 2, 3, 4, 5, 6 });
    // With three columns, a shift by -4 equals one by -1. Circshift changes its argument as well,
    // which is why JoinHoriz below sees the shifted rows.
    CHECK(M::Equal(M::Circshift(shift, 0, -4), Make(2, 3, { 2, 3, 1, 5, 6, 4 })));
    M joined(2, 4);
    CHECK(M::Equal(M::JoinHoriz(shift, Column({ 8, 9 }), joined), Make(2, 4, { 2, 3, 1, 8, 5, 6, 4, 9 })));
    CHECK(!(shift * std::numeric_limits<double>::infinity()).IsFinite());
    CHECK(!M::Equal(Make(1, 1, { NAN }), Make(1, 1, { NAN })));
}

TEST_CASE("Matrix: dumps")
{
    std::ostringstream text;
    std::streambuf* const pOld = std::cout.rdbuf(text.rdbuf());
    M().Print("m");
    Column({ 1, 2.5, 3 }).Print("v");
    M(25, 25).Print("b");
    // std::cout needs its own buffer back before text goes out of scope, and before doctest
    // reports anything.
    std::cout.rdbuf(pOld);
    CHECK(text.str().substr(0, 37) == "m (0, 0)\n\nv (3, 1)\n1\t2.5\t3\t\nb (25, 25");
    CHECK(text.str().substr(text.str().size() - 11) == "\t0\t...\n...\n");

    const char* const pPath = "matrix-test.csv";
    REQUIRE(UseDecimalComma());
    REQUIRE(Make(2, 2, { 1, 2, 3, 4 }).WriteToCSV(pPath));
    // The file was written under a locale with a decimal comma and must still hold points. The
    // locale is global, so it is put back before the checks.
    std::setlocale(LC_NUMERIC, "C");
    std::stringstream file;
    file << std::ifstream(pPath).rdbuf();
    std::remove(pPath);
    CHECK(file.str() == "1.000000, 2.000000, \n3.000000, 4.000000, \n");
    CHECK(!M(1, 1).WriteToCSV("no/such/folder/x.csv"));
}

TEST_CASE("Matrix: statistics")
{
    CHECK(M::Median(Column({ 3, 1, 2, 4 })) == 2.5);
    CHECK(M::Median(Column({ 5, 1, 3 })) == 3);
    // StdDev divides by the count, 5 / 4 = 1.25, whereas Covariance below divides by one less, 5 /
    // 3.
    CHECK(M::StdDev(Column({ 1, 2, 3, 4 })) == doctest::Approx(std::sqrt(1.25)));
    const M m = Make(2, 3, { 1, 2, 3, 9, 5, 6 });
    CHECK(M::Equal(M::Sum(m, M::eRowWise), Column({ 6, 20 })));
    CHECK(M::Equal(M::Sum(m, M::eColumnWise), Make(1, 3, { 10, 7, 9 })));
    unsigned long r, c;
    CHECK(M::MaxWithIndex(m, r, c) == 9);
    CHECK((r == 1 && c == 0));
    // The maximum passes through a float, so 0.1 comes back as the nearest float and not as the
    // double.
    CHECK(M::Max(Column({ 0.1 })) == double(0.1f));
    CHECK(M::Equal(M::Sort(Make(2, 2, { 3, 1, 2, 4 }), M::eColumnWise), Make(2, 2, { 2, 1, 3, 4 })));
    CHECK(M::Covariance(Make(1, 4, { 1, 2, 3, 4 }))(0) == doctest::Approx(5.0 / 3.0));

    // Two equally wide clouds whose means lie 2 apart: the mixture is 1 wider along that axis
    const M a = Make(2, 4, { 1, -1, 1, -1, 1, 1, -1, -1 }), b = Make(2, 4, { 3, 1, 3, 1, 1, 1, -1, -1 });
    CHECK(M::JensenShannonDivergence(a, a) == doctest::Approx(0.0));
    // The variance along the axis grows from 4/3 to 7/3, which gives 0.5 * log2(1.75) = 0.404.
    CHECK(M::JensenShannonDivergence(a, b) == doctest::Approx(0.5 * std::log2((4.0 / 3.0 + 1.0) / (4.0 / 3.0))));
}

TEST_CASE("Matrix: solvers, eigenvalues and rank")
{
    const M A = Make(3, 3, { 4, 7, 1, 2, 6, 0, 1, 5, 3 }), B = Make(3, 2, { 1, 2, 3, 4, 5, 7 });
    CheckNear(A * M::Solve(A, B, M::eSolverLU), B);
    CheckNear(M::Solve(Make(2, 2, { 2, 1, 1, 3 }), Make(2, 2, { 3, 6, 5, 10 }), M::eSolverSymmetric),
              Make(2, 2, { 0.8, 1.6, 1.4, 2.8 }));
    // A singular system yields zeros from the LU solver, whereas Inv below returns huge but finite
    // values.
    CHECK(M::Equal(M::Solve(Make(2, 2, { 1, 2, 2, 4 }), Column({ 1, 1 }), M::eSolverLU), M(2, 1)));
    CheckNear(M::Inv(Make(2, 2, { 4, 7, 2, 6 })), Make(2, 2, { 0.6, -0.7, -0.2, 0.4 }));
    const M singular = M::Inv(Make(2, 2, { 1, 2, 2, 4 }));
    CHECK((singular.IsFinite() && std::abs(singular(0, 0)) > 1e15));
    CHECK(M::Determinant(M()) == 1.0);
    CHECK(M::Determinant(A) == doctest::Approx(34.0));
    // Each row holds one eigenvalue as real and imaginary part; a quarter turn has i and -i.
    CheckNear(M::EigenDecomp(Make(2, 2, { 0, -1, 1, 0 })), Make(2, 2, { 0, 1, 0, -1 }));
    CHECK(M::Rank(Make(3, 3, { 1, 2, 3, 1, 2, 3, 4, 5, 7 })) == 2);
    CHECK(M::Rank(Make(2, 3, { 1, 2, 3, 4, 5, 6 })) == 2);
    CHECK(M::Rank(M(3, 3)) == 0);
}

TEST_CASE("Matrix: polynomials and filters")
{
    // Coefficients start at the highest power: x^2 - 3x + 2 has the roots 1 and 2. Columns are
    // sorted separately, which keeps the pairs intact here because the imaginary parts are all 0.
    M roots = M::Sort(M::Roots(Column({ 1, -3, 2 })), M::eColumnWise);
    CheckNear(roots, Make(2, 2, { 1, 0, 2, 0 }));
    CheckNear(M::Deconv(Column({ 1, 3, 2 }), Column({ 1, 1 })), Column({ 1, 2 }));
    CHECK(M::Equal(M::Deconv(Column({ 1, 2 }), Column({ 1, 2, 3 })), M(1, 1)));
    // The second argument holds the feedback side, so y[n] = x[n] + 0.5 * y[n - 1]. In the next
    // line its single 2 divides the output.
    CHECK(M::Equal(M::Filter(Column({ 1 }), Column({ 1, -0.5 }), Column({ 1, 0, 0 })), Column({ 1, 0.5, 0.25 })));
    CHECK(M::Equal(M::Filter(Column({ 1, 1 }), Column({ 2 }), Column({ 1, 2, 3 })), Column({ 0.5, 1.5, 2.5 })));
    CheckNear(M::Angle(Make(2, 2, { 0, 1, -1, 0 })), Column({ M_PI / 2, M_PI }));
    CHECK(M::Equal(M::Toeplitz(Column({ 1, 2, 3 })), Make(3, 3, { 1, 2, 3, 2, 1, 2, 3, 2, 1 })));
    M line(5, 1);
    CHECK(M::Equal(M::Linspace(0, 1, 5, line), Column({ 0, 0.25, 0.5, 0.75, 1 })));
    // The kernel is applied without being flipped: 1 * 1 + 2 * 3 = 7. Where it would overhang the
    // matrix, the result stays 0.
    CHECK(M::Equal(M::ConvWithKernel(Make(3, 3, { 1, 2, 3, 4, 5, 6, 7, 8, 9 }), Make(1, 3, { 1, 0, 2 })),
                   Make(3, 3, { 0, 7, 0, 0, 16, 0, 0, 25, 0 })));
}

TEST_CASE("Toeplitz solver: solution and prediction-error filter; singular input stays finite")
{
    const double r[3] = { 4, 2, 1 }, rhs[3] = { 1, 2, 3 };
    double x[3], a[3];
    REQUIRE(Vec::WienerLevinson(r, rhs, x, a, 3));
    CheckNear(M::Toeplitz(M(3, 1, r, true)) * M(3, 1, x, true), M(3, 1, rhs, true));
    // Each value of r is half the one before, so a single coefficient of -0.5 predicts it fully
    // and the next one is 0.
    CheckNear(M(3, 1, a, true), Column({ 1, -0.5, 0 }));
    const double ones[3] = { 1, 1, 1 };
    // With equal values the prediction error drops to 0 after the first step, so the solver
    // reports failure and leaves finite values behind.
    CHECK(!Vec::WienerLevinson(ones, rhs, x, a, 3));
    CHECK((a[0] == 1 && a[1] == 0 && x[2] == 0));
}

TEST_CASE("Matrix: eigenvalues and rank of what is not finite are zeros, and the program goes on")
{
    CHECK(CFloatMatrix::Rank(CFloatMatrix(20, 20) + NAN) == 0);
    // The leading coefficient is 0, and dividing by it gives no finite numbers; the two roots then
    // come back as zeros.
    CHECK(CFloatMatrix::Equal(CFloatMatrix::Roots(CFloatMatrix(std::vector<double>{ 0, 1, 2 })), CFloatMatrix(2, 2)));
}
