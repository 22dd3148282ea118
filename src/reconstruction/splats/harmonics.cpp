#include "reconstruction/splats/harmonics.h"

#include <cmath>
#include <vector>

namespace torvane::reconstruction {
namespace {

// A basis function of band l is a polynomial whose terms all have degree l:
// factor · x^powers[0] · y^powers[1] · z^powers[2].
struct Term {
  double factor;
  std::array<int, 3> powers;
};
using Polynomial = std::vector<Term>;

// By order m = -l … l. Their lengths don't matter, their signs do.
const std::vector<Polynomial> kBand1 = {{{-1, {0, 1, 0}}}, {{1, {0, 0, 1}}}, {{-1, {1, 0, 0}}}};
const std::vector<Polynomial> kBand2 = {
    {{1, {1, 1, 0}}},
    {{-1, {0, 1, 1}}},
    {{2, {0, 0, 2}}, {-1, {2, 0, 0}}, {-1, {0, 2, 0}}},
    {{-1, {1, 0, 1}}},
    {{1, {2, 0, 0}}, {-1, {0, 2, 0}}},
};
const std::vector<Polynomial> kBand3 = {
    {{-3, {2, 1, 0}}, {1, {0, 3, 0}}},
    {{1, {1, 1, 1}}},
    {{-4, {0, 1, 2}}, {1, {2, 1, 0}}, {1, {0, 3, 0}}},
    {{2, {0, 0, 3}}, {-3, {2, 0, 1}}, {-3, {0, 2, 1}}},
    {{-4, {1, 0, 2}}, {1, {3, 0, 0}}, {1, {1, 2, 0}}},
    {{1, {2, 0, 1}}, {-1, {0, 2, 1}}},
    {{-1, {3, 0, 0}}, {3, {1, 2, 0}}},
};

// The same polynomial as a symmetric tensor: its value at d is the sum of T[i…k] · d[i] · … · d[k].
// There the polynomials of a band are orthogonal, and turning is a product with the matrix for each
// index. Elements are stored with the last index running fastest.
using Tensor = std::vector<double>;

Tensor to_unit_tensor(const Polynomial& polynomial, int degree) {
  Tensor tensor(std::lround(std::pow(3, degree)));
  double squared = 0;
  for (size_t element = 0; element < tensor.size(); ++element) {
    std::array<int, 3> powers{};
    for (size_t rest = element, i = 0; i < size_t(degree); ++i, rest /= 3) ++powers[rest % 3];
    for (const Term& term : polynomial) {
      if (term.powers != powers) continue;
      // The term is shared by all orders of its indices.
      const double orders = std::tgamma(degree + 1) / std::tgamma(powers[0] + 1) /
                            std::tgamma(powers[1] + 1) / std::tgamma(powers[2] + 1);
      tensor[element] = term.factor / std::round(orders);
    }
    squared += tensor[element] * tensor[element];
  }
  for (double& value : tensor) value /= std::sqrt(squared);
  return tensor;
}

// The polynomial that has at d the value that this one has at R·d.
Tensor turned(Tensor tensor, int degree, const Matrix3& rotation) {
  const size_t rest = tensor.size() / 3;
  for (int i = 0; i < degree; ++i) {
    // Turns the first index and makes it the last one.
    Tensor next(tensor.size());
    for (size_t from = 0; from < 3; ++from)
      for (size_t other = 0; other < rest; ++other)
        for (size_t to = 0; to < 3; ++to)
          next[other * 3 + to] += tensor[from * rest + other] * rotation[from][to];
    tensor = std::move(next);
  }
  return tensor;
}

// D with Y(R·d) = D · Y(d).
template <size_t N>
std::array<std::array<double, N>, N> band_rotation(const std::vector<Polynomial>& band,
                                                   const Matrix3& rotation) {
  constexpr int degree = N / 2;
  std::array<std::array<double, N>, N> result{};
  for (size_t row = 0; row < N; ++row) {
    const Tensor here = turned(to_unit_tensor(band[row], degree), degree, rotation);
    for (size_t column = 0; column < N; ++column) {
      const Tensor basis = to_unit_tensor(band[column], degree);
      for (size_t i = 0; i < here.size(); ++i) result[row][column] += here[i] * basis[i];
    }
  }
  return result;
}

template <size_t N>
void multiply(const std::array<std::array<double, N>, N>& matrix, double* values) {
  std::array<double, N> before;
  std::copy_n(values, N, before.begin());
  for (size_t row = 0; row < N; ++row) {
    double sum = 0;
    for (size_t column = 0; column < N; ++column) sum += matrix[row][column] * before[column];
    values[row] = sum;
  }
}

}  // namespace

HarmonicsRotation::HarmonicsRotation(const Matrix3& rotation)
    : band1(band_rotation<3>(kBand1, rotation)),
      band2(band_rotation<5>(kBand2, rotation)),
      band3(band_rotation<7>(kBand3, rotation)) {}

void HarmonicsRotation::apply(double* coefficients, size_t count) const {
  multiply(band1, coefficients);
  if (count >= 8) multiply(band2, coefficients + 3);
  if (count >= 15) multiply(band3, coefficients + 8);
}

}  // namespace torvane::reconstruction
