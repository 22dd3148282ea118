#version 450
// Equals compare() in loss.cpp, one channel of a band of the picture for each group. Goes down the
// band row by row: threads blur across through shared memory, and down by adding each row to the
// eleven that it is a part of.
#extension GL_GOOGLE_include_directive : require
#include "layout.glsl"

const int kReach = 5, kWindow = 2 * kReach + 1;
// A Gaussian of sigma 1.5.
const float kWeights[kWindow] = {0.00102838, 0.00759876, 0.03600077, 0.10936069,
                                 0.21300554, 0.26601172, 0.21300554, 0.10936069,
                                 0.03600077, 0.00759876, 0.00102838};
const float kAlphaShare = 0.1;
const float kC1 = 0.0001, kC2 = 0.0009;

const int kColumns = 128, kMargin = 2 * kReach;
const int kOwnColumns = kColumns - 2 * kMargin, kOwnRows = 64;

layout(local_size_x = kColumns) in;
layout(push_constant) uniform Numbers {
  int first;  // group
  int width, height;
  uint photo;      // among the exposures
  bool has_alpha;
};
layout(std430, set = 0, binding = 0) readonly buffer Rendered { vec4 rendered[]; };
layout(std430, set = 0, binding = 1) readonly buffer Photo { uint colors[]; };  // see photo.h
layout(std430, set = 0, binding = 2) readonly buffer Exposures { vec4 exposures[]; };
layout(std430, set = 0, binding = 3) writeonly buffer Gradient { float gradient[]; };  // in planes
// Of each group: the loss, and what tells the best gain, see better_gain() in loss.cpp: its slope for
// a brighter picture, the difference, the brightness.
layout(std430, set = 0, binding = 4) writeonly buffer Parts { vec4 parts[]; };

shared vec2 values[kColumns + 2 * kReach];
shared vec3 derivatives[kColumns + 2 * kReach];
shared vec4 totals[kColumns];

int channel, x;
bool in_picture(int y) { return x >= 0 && x < width && y >= 0 && y < height; }
int pixel(int y) { return y * width + x; }
int slope(int y) { return (channel * height + y) * width + x; }

float weight_of(uint color) { return float(color >> 24) / 255; }
// The two pictures' values; where the photo has no weight the rendered one counts as right.
vec2 load(int y, float gain) {
  const uint color = colors[pixel(y)];
  const float b = float(color >> 8 * channel & 0xffu) / 255;
  return vec2(b + (gain * rendered[pixel(y)][channel] - b) * weight_of(color), b);
}

// Adds a row to the sums of those that its window reaches; the first is complete then.
#define BLUR_DOWN(sums, row)                                              \
  for (int i = 0; i < kWindow - 1; ++i) sums[i] = sums[i + 1] + kWeights[i] * row; \
  sums[kWindow - 1] = kWeights[kWindow - 1] * row;

// From the blurred a, b and a², b², ab: the derivatives of the similarity by the blurred a, a² and
// ab, and itself.
vec4 find_similarity(vec2 mean, vec3 squares) {
  const float a = mean.x, b = mean.y;
  const float p = 2 * a * b + kC1, q = 2 * (squares.z - a * b) + kC2;
  const float r = a * a + b * b + kC1, s = squares.x - a * a + squares.y - b * b + kC2;
  const float value = p * q / (r * s), per_square = -value / s, per_product = 2 * p / (r * s);
  return vec4(2 * b * q / (r * s) - 2 * a * value / r - b * per_product - 2 * a * per_square,
              per_square, per_product, value);
}

vec4 compare_colors(int begin, int end, bool own) {
  const int me = int(gl_LocalInvocationID.x);
  const float gain = exposures[photo][channel], share = 1 / (3 * float(width) * float(height));
  vec2 means[kWindow];
  vec3 squares[kWindow], slopes[kWindow];
  for (int i = 0; i < kWindow; ++i) means[i] = vec2(0), squares[i] = slopes[i] = vec3(0);
  vec4 total = vec4(0);
  for (int y = begin - kMargin; y < end + kMargin; ++y) {
    values[kReach + me] = in_picture(y) ? load(y, gain) : vec2(0);
    barrier();
    vec2 mean = vec2(0);
    vec3 square = vec3(0);
    for (int i = 0; i < kWindow; ++i) {
      const vec2 v = values[me + i], weighted = kWeights[i] * v;
      mean += weighted;
      square += weighted.xyx * v.xyy;
    }
    BLUR_DOWN(means, mean)
    BLUR_DOWN(squares, square)

    const int middle = y - kReach;
    vec4 similarity = vec4(0);
    if (in_picture(middle)) similarity = find_similarity(means[0], squares[0]);
    if (own && middle >= begin && middle < end) {
      total.x += kStructureShare * share * (1 - similarity.w);
    }
    derivatives[kReach + me] = similarity.xyz;
    barrier();
    vec3 blurred = vec3(0);
    for (int i = 0; i < kWindow; ++i) blurred += kWeights[i] * derivatives[me + i];
    BLUR_DOWN(slopes, blurred)

    const int done = y - kMargin;
    if (!own || done < begin) continue;
    const vec2 v = load(done, gain);
    const float structure = slopes[0].x + 2 * v.x * slopes[0].y + v.y * slopes[0].z;
    const float way = (1 - kStructureShare) * sign(v.x - v.y) - kStructureShare * structure;
    const float part = weight_of(colors[pixel(done)]) * gain * share;
    gradient[slope(done)] = part * way;
    const float brightness = part * rendered[pixel(done)][channel];
    const float difference = share * abs(v.x - v.y);
    total += vec4((1 - kStructureShare) * difference, brightness * way, difference, brightness);
  }
  return total;
}

// Light that shines through where the photo is solid, or the other way round.
vec4 compare_alpha(int begin, int end, bool own) {
  const float share = kAlphaShare / (float(width) * float(height));
  float total = 0;
  for (int y = begin; y < end && own; ++y) {
    float excess = 0, weight = 0;
    if (has_alpha) {
      const uint alpha = colors[width * height + pixel(y) / 4] >> 8 * (pixel(y) % 4) & 0xffu;
      excess = rendered[pixel(y)].a - (1 - float(alpha) / 255);
      weight = weight_of(colors[pixel(y)]);
    }
    gradient[slope(y)] = share * weight * sign(excess);
    total += share * weight * abs(excess);
  }
  return vec4(total, 0, 0, 0);
}

void main() {
  const int me = int(gl_LocalInvocationID.x), group = first + int(gl_WorkGroupID.x);
  const int across = (width + kOwnColumns - 1) / kOwnColumns;
  const int down = (height + kOwnRows - 1) / kOwnRows;
  channel = group / (across * down);
  x = group % across * kOwnColumns - kMargin + me;
  const int begin = group / across % down * kOwnRows, end = min(begin + kOwnRows, height);
  const bool own = me >= kMargin && me < kColumns - kMargin && x < width;

  totals[me] = channel < 3 ? compare_colors(begin, end, own) : compare_alpha(begin, end, own);
  for (int step = kColumns / 2; step > 0; step /= 2) {
    barrier();
    if (me < step) totals[me] += totals[me + step];
  }
  if (me == 0) parts[group] = totals[0];
}
