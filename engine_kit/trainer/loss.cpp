#include "trainer/loss.h"

#include <algorithm>
#include <cmath>

#include "trainer/workers.h"

namespace trainer {
namespace {

constexpr float kStructureShare = 0.2f, kAlphaShare = 0.1f;
// Half of a Gaussian window of 11 pixels, sigma 1.5.
constexpr int kReach = 5, kWindow = 2 * kReach + 1;
constexpr float kWeights[kReach + 1] = {0.26601172f, 0.21300554f, 0.10936069f,
                                        0.03600077f, 0.00759876f, 0.00102838f};
constexpr int kStripRows = 48;

using Row = float* __restrict;
using ConstRow = const float* __restrict;

// `from` must be readable for kReach values before and after.
FOR_EACH_CPU void blur_across(ConstRow from, Row to, int width) {
  for (int x = 0; x < width; ++x) {
    float value = kWeights[0] * from[x];
    for (int i = 1; i <= kReach; ++i) value += kWeights[i] * (from[x - i] + from[x + i]);
    to[x] = value;
  }
}
FOR_EACH_CPU void blur_down(const float* const* rows, Row to, int width) {
  for (int x = 0; x < width; ++x) {
    float value = kWeights[0] * rows[kReach][x];
    for (int i = 1; i <= kReach; ++i) {
      value += kWeights[i] * (rows[kReach - i][x] + rows[kReach + i][x]);
    }
    to[x] = value;
  }
}

// The two pictures' values; where the photo has no weight the rendered one counts as right.
FOR_EACH_CPU void load_row(ConstRow rendered, float gain, const uint8_t* __restrict photo,
                           const uint8_t* __restrict weight, Row a, Row b, int width) {
  for (int x = 0; x < width; ++x) {
    b[x] = float(photo[x]) * (1.f / 255);
    a[x] = gain * rendered[x];
  }
  if (!weight) return;
  for (int x = 0; x < width; ++x) a[x] = b[x] + (a[x] - b[x]) * (float(weight[x]) * (1.f / 255));
}

FOR_EACH_CPU void multiply(ConstRow a, ConstRow b, Row to, int width) {
  for (int x = 0; x < width; ++x) to[x] = a[x] * b[x];
}

// From the blurred a, b, a², b², ab: the similarity, and its derivatives by the blurred a, a² and
// ab, which take the place of the first three.
FOR_EACH_CPU void find_similarity(float* const* rows, Row similarity, int width) {
  constexpr float kC1 = 0.0001f, kC2 = 0.0009f;
  const Row mean_a = rows[0], mean_b = rows[1], square_a = rows[2];
  const ConstRow square_b = rows[3], product = rows[4];
  for (int x = 0; x < width; ++x) {
    const float a = mean_a[x], b = mean_b[x];
    const float p = 2 * a * b + kC1, q = 2 * (product[x] - a * b) + kC2;
    const float r = a * a + b * b + kC1, s = square_a[x] - a * a + square_b[x] - b * b + kC2;
    const float per_product = 2 * p / (r * s), value = p * q / (r * s), per_square = -value / s;
    similarity[x] = value;
    mean_a[x] = 2 * b * q / (r * s) - 2 * a * value / r - b * per_product - 2 * a * per_square;
    mean_b[x] = per_square;
    square_a[x] = per_product;
  }
}

FOR_EACH_CPU float add_up(ConstRow values, int width) {
  float total = 0;
  for (int x = 0; x < width; ++x) total += values[x];
  return total;
}

FOR_EACH_CPU float add_products(ConstRow a, ConstRow b, int width) {
  float total = 0;
  for (int x = 0; x < width; ++x) total += a[x] * b[x];
  return total;
}

// Without weights all count.
FOR_EACH_CPU float add_weighted(ConstRow values, const uint8_t* __restrict weights, int width) {
  if (!weights) return add_up(values, width);
  float total = 0;
  for (int x = 0; x < width; ++x) total += values[x] * (float(weights[x]) * (1.f / 255));
  return total;
}

FOR_EACH_CPU float add_difference(ConstRow a, ConstRow b, int width) {
  float total = 0;
  for (int x = 0; x < width; ++x) total += std::abs(a[x] - b[x]);
  return total;
}

// Rows with room for the window on both sides, which stays 0.
class Rows {
 public:
  void resize(size_t count, int width) {
    stride_ = size_t(width) + 2 * kReach;
    values_.assign(count * stride_, 0);
  }
  float* operator[](size_t row) { return values_.data() + row * stride_ + kReach; }

 private:
  size_t stride_ = 0;
  std::vector<float> values_;
};

struct Sums {
  double similarity = 0, difference = 0;
  double brightness = 0;  // of the rendered picture
  double slope = 0;       // of the loss, for a brighter one
};

// Goes down a strip of one channel and keeps only the rows that the window still needs.
class Strip {
 public:
  Strip(const Image& rendered, const Picture& photo, int channel, float gain)
      : rendered_(rendered), photo_(photo), channel_(channel), gain_(gain), width_(photo.width) {
    products_.resize(5 * kWindow, width_);
    derivatives_.resize(3 * kWindow, width_);
    scratch_.resize(8, width_);
  }

  // Writes the gradient for a mean over `count` values when asked.
  Sums measure(int begin, int end, Image* gradient, float count) {
    Sums sums;
    for (int y = begin - 2 * kReach; y < end + 2 * kReach; ++y) {
      blur_products(y);
      if (y < begin) continue;
      const float value = blur_derivatives(y - kReach);
      if (y - kReach >= begin && y - kReach < end) sums.similarity += value;
      if (gradient && y - 2 * kReach >= begin) {
        write_gradient(y - 2 * kReach, *gradient, count, sums);
      }
    }
    return sums;
  }

 private:
  bool inside(int y) const { return y >= 0 && y < photo_.height; }
  static size_t slot(int y) { return size_t(y + 4 * kWindow) % kWindow; }
  void load(int y, float* a, float* b) {
    load_row(rendered_.row(channel_, y), gain_, photo_.row(Picture::Plane(channel_), y),
             photo_.row(Picture::kWeight, y), a, b, width_);
  }
  // The blur over the rows around y of one kind of row.
  void blur_rows(Rows& rows, size_t kind, int y, float* to) {
    const float* window[kWindow];
    for (int i = 0; i < kWindow; ++i) window[i] = rows[kind * kWindow + slot(y - kReach + i)];
    blur_down(window, to, width_);
  }

  void blur_products(int y) {
    if (!inside(y)) {
      for (size_t kind = 0; kind < 5; ++kind) {
        std::fill_n(products_[kind * kWindow + slot(y)], width_, 0.f);
      }
      return;
    }
    float *a = scratch_[0], *b = scratch_[1], *product = scratch_[2];
    load(y, a, b);
    blur_across(a, products_[slot(y)], width_);
    blur_across(b, products_[kWindow + slot(y)], width_);
    multiply(a, a, product, width_);
    blur_across(product, products_[2 * kWindow + slot(y)], width_);
    multiply(b, b, product, width_);
    blur_across(product, products_[3 * kWindow + slot(y)], width_);
    multiply(a, b, product, width_);
    blur_across(product, products_[4 * kWindow + slot(y)], width_);
  }

  float blur_derivatives(int y) {
    if (!inside(y)) {
      for (size_t kind = 0; kind < 3; ++kind) {
        std::fill_n(derivatives_[kind * kWindow + slot(y)], width_, 0.f);
      }
      return 0;
    }
    float* rows[5];
    for (size_t kind = 0; kind < 5; ++kind) {
      rows[kind] = scratch_[3 + kind];
      blur_rows(products_, kind, y, rows[kind]);
    }
    float* similarity = scratch_[0];
    find_similarity(rows, similarity, width_);
    for (size_t kind = 0; kind < 3; ++kind) {
      blur_across(rows[kind], derivatives_[kind * kWindow + slot(y)], width_);
    }
    return add_up(similarity, width_);
  }

  void write_gradient(int y, Image& gradient, float count, Sums& sums) {
    float *a = scratch_[0], *b = scratch_[1];
    load(y, a, b);
    for (size_t kind = 0; kind < 3; ++kind) blur_rows(derivatives_, kind, y, scratch_[3 + kind]);
    finish_row(a, b, scratch_[3], scratch_[4], scratch_[5], gradient.row(channel_, y), width_,
               gain_ / count);
    if (const uint8_t* weight = photo_.row(Picture::kWeight, y)) {
      float* row = gradient.row(channel_, y);
      for (int x = 0; x < width_; ++x) row[x] *= float(weight[x]) * (1.f / 255);
    }
    const float* rendered = rendered_.row(channel_, y);
    sums.difference += add_difference(a, b, width_);
    sums.brightness += gain_ * add_weighted(rendered, photo_.row(Picture::kWeight, y), width_);
    sums.slope += add_products(rendered, gradient.row(channel_, y), width_);
  }
  FOR_EACH_CPU static void finish_row(ConstRow a, ConstRow b, ConstRow per_mean,
                                      ConstRow per_square, ConstRow per_product, Row to, int width,
                                      float scale) {
    for (int x = 0; x < width; ++x) {
      const float structure = per_mean[x] + 2 * a[x] * per_square[x] + b[x] * per_product[x];
      const float difference = a[x] > b[x] ? 1 : a[x] < b[x] ? -1 : 0;
      to[x] = scale * ((1 - kStructureShare) * difference - kStructureShare * structure);
    }
  }

  const Image& rendered_;
  const Picture& photo_;
  int channel_;
  float gain_;
  int width_;
  // Five kinds of products and three of derivatives, each with the rows of a window.
  Rows products_, derivatives_, scratch_;
};

// What a gain is multiplied by to come to where the loss is least. The slope tells which share of
// the picture is too bright or too dark: where all is, the mean difference is the whole way.
float better_gain(const Sums& channel) {
  const double brightness = channel.brightness + 1e-3;  // a black picture tells nothing
  const double excess =
      channel.slope / (1 - kStructureShare) * channel.difference / (brightness * brightness);
  return float(std::clamp(1 - excess, 0.5, 2.0));
}

// Means over all values of the picture; the difference, and better gains, only with the gradient.
Sums compare_colors(const Image& rendered, const Picture& photo, Gains& gains, Image* gradient) {
  const size_t strips = size_t(photo.height + kStripRows - 1) / kStripRows;
  const float count = 3 * float(photo.width) * float(photo.height);
  std::vector<Sums> sums(3 * strips);
  in_parallel(sums.size(), [&](size_t i) {
    const int begin = int(i / 3) * kStripRows, end = std::min(begin + kStripRows, photo.height);
    sums[i] = Strip(rendered, photo, int(i % 3), gains[i % 3]).measure(begin, end, gradient, count);
  });
  Sums total;
  for (const Sums& part : sums) {
    total.similarity += part.similarity / count;
    total.difference += part.difference / count;
  }
  if (!gradient) return total;
  for (size_t c = 0; c < 3; ++c) {
    Sums channel;
    for (size_t i = c; i < sums.size(); i += 3) {
      channel.difference += sums[i].difference / count;
      channel.brightness += sums[i].brightness / count;
      channel.slope += sums[i].slope;
    }
    gains[c] *= better_gain(channel);
  }
  return total;
}

// Light that shines through where the photo is solid, or the other way round. The mean.
double compare_alpha(const Image& rendered, const Picture& photo, Image& gradient) {
  const float count = float(photo.width) * float(photo.height);
  double difference = 0;
  for (int y = 0; y < photo.height; ++y) {
    const uint8_t* alpha = photo.row(Picture::kAlpha, y);
    const uint8_t* weights = photo.row(Picture::kWeight, y);
    const float* light = rendered.row(3, y);
    float* to = gradient.row(3, y);
    for (int x = 0; x < photo.width; ++x) {
      const float weight = !alpha ? 0 : weights ? float(weights[x]) / 255 : 1;
      const float excess = alpha ? light[x] - (1 - float(alpha[x]) / 255) : 0;
      difference += weight * std::abs(excess);
      to[x] = kAlphaShare / count * weight * (excess > 0 ? 1.f : excess < 0 ? -1.f : 0.f);
    }
  }
  return difference / count;
}

}  // namespace

float compare(const Image& rendered, const Picture& photo, Gains& gains, Image& gradient) {
  gradient.resize(photo.width, photo.height);
  const double alpha = compare_alpha(rendered, photo, gradient);
  const Sums colors = compare_colors(rendered, photo, gains, &gradient);
  return float((1 - kStructureShare) * colors.difference +
               kStructureShare * (1 - colors.similarity) + kAlphaShare * alpha);
}

Quality judge(const Image& rendered, const Picture& photo) {
  const auto weight_at = [&](int x, int y) {
    const uint8_t* weight = photo.row(Picture::kWeight, y);
    return weight ? weight[x] / 255.0 : 1;
  };
  Gains gains;
  double squares = 0, weights = 1e-9;
  for (int c = 0; c < 3; ++c) {
    const auto sum = [&](const auto& term) {
      double total = 0;
      for (int y = 0; y < photo.height; ++y) {
        const float* a = rendered.row(c, y);
        const uint8_t* b = photo.row(Picture::Plane(c), y);
        for (int x = 0; x < photo.width; ++x)
          total += weight_at(x, y) * term(double(a[x]), b[x] / 255.0);
      }
      return total;
    };
    const double dark = 1e-3 * double(photo.planes[0].size());  // a black picture tells nothing
    const double gain = (sum([](double a, double b) { return a * b; }) + dark) /
                        (sum([](double a, double) { return a * a; }) + dark);
    gains[size_t(c)] = float(gain);
    squares +=
        sum([&](double a, double b) { return std::pow(std::clamp(gain * a, 0.0, 1.0) - b, 2); });
    weights += sum([](double, double) { return 1.0; });
  }
  return {-10 * std::log10(std::max(squares / weights, 1e-10)),
          compare_colors(rendered, photo, gains, nullptr).similarity};
}

}  // namespace trainer
