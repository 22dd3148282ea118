// What projection.cpp's helpers do: the road from a splat to its footprint, which the gradient
// goes back. It needs layout.glsl.
const float kNearest = 0.01;
const float kLog2E = 1.44269504;
const float kMostCorrelation = 0.999998;

// The first three planes of a splat.
struct Geometry {
  vec3 mean;
  vec4 rotation;  // w, x, y, z
  vec3 scale;
  float opacity;
  float sh0;  // the first colour coefficient of red
};
Geometry geometry(vec4 a, vec4 b, vec4 c) {
  return Geometry(a.xyz, vec4(a.w, b.xyz), vec3(b.w, c.xy), c.z, c.w);
}

float sigmoid(float logit) { return 1 / (1 + exp(-logit)); }

vec3 vector(float v[3]) { return vec3(v[0], v[1], v[2]); }
vec3 camera_row(Camera camera, uint i) {
  return vec3(camera.rotation[3 * i], camera.rotation[3 * i + 1], camera.rotation[3 * i + 2]);
}

// The splat's rotation with each column scaled.
mat3 axes_of(vec4 q, vec3 scale) {
  const float w = q.x, x = q.y, y = q.z, z = q.w;
  return mat3(scale.x * vec3(1 - 2 * (y * y + z * z), 2 * (x * y + w * z), 2 * (x * z - w * y)),
              scale.y * vec3(2 * (x * y - w * z), 1 - 2 * (x * x + z * z), 2 * (y * z + w * x)),
              scale.z * vec3(2 * (x * z + w * y), 2 * (y * z - w * x), 1 - 2 * (x * x + y * y)));
}

struct Shape {
  vec3 at;               // mean in the camera's frame
  float inverse_length;  // of the quaternion
  vec4 q;                // normalised
  vec3 scale;
  mat3 axes;
  vec2 slope;               // x/z and y/z, kept near the picture
  bvec2 bound;              // whether they had to be
  vec3 to_x, to_y;          // derivative of the pixel by the point in the world
  vec3 axes_x, axes_y;      // the same by points on the axes
  float xx, xy, yy;         // covariance
};

bool find_shape(Geometry splat, Camera camera, out Shape s) {
  const vec3 right = camera_row(camera, 0), down = camera_row(camera, 1),
             ahead = camera_row(camera, 2);
  s.at = vec3(dot(right, splat.mean), dot(down, splat.mean), dot(ahead, splat.mean)) +
         vector(camera.translation);
  const float z = s.at.z;
  if (!(z > kNearest)) return false;
  // Beyond this the tangent plane says nothing about the picture any more.
  const vec2 size = vec2(camera.width, camera.height), focal = vec2(camera.fx, camera.fy),
             centre = vec2(camera.cx, camera.cy);
  const vec2 margin = 0.15 * size / focal, slope = s.at.xy / z;
  s.slope = clamp(slope, -centre / focal - margin, (size - centre) / focal + margin);
  s.bound = notEqual(s.slope, slope);

  s.inverse_length = 1 / sqrt(dot(splat.rotation, splat.rotation));
  s.q = splat.rotation * s.inverse_length;
  s.scale = exp(splat.scale);
  s.axes = axes_of(s.q, s.scale);
  s.to_x = camera.fx / z * (right - s.slope.x * ahead);
  s.to_y = camera.fy / z * (down - s.slope.y * ahead);
  s.axes_x = s.to_x * s.axes;
  s.axes_y = s.to_y * s.axes;
  s.xx = dot(s.axes_x, s.axes_x) + camera.blur;
  s.xy = dot(s.axes_x, s.axes_y);
  s.yy = dot(s.axes_y, s.axes_y) + camera.blur;
  // A longer and thinner one than floats can tell would grow brighter away from its centre.
  const float most = kMostCorrelation * sqrt(s.xx * s.yy);
  s.xy = clamp(s.xy, -most, most);
  return true;
}

// The spherical harmonics in the direction from the camera to the splat.
void find_basis(vec3 mean, Camera camera, int degree, out float basis[16]) {
  basis[0] = 0.28209479;
  if (degree < 1) return;
  const vec3 d = normalize(mean - vector(camera.position));
  const float x = d.x, y = d.y, z = d.z;
  basis[1] = -0.48860251 * y;
  basis[2] = 0.48860251 * z;
  basis[3] = -0.48860251 * x;
  if (degree < 2) return;
  basis[4] = 1.09254843 * x * y;
  basis[5] = -1.09254843 * y * z;
  basis[6] = 0.31539157 * (2 * z * z - x * x - y * y);
  basis[7] = -1.09254843 * x * z;
  basis[8] = 0.54627421 * (x * x - y * y);
  if (degree < 3) return;
  basis[9] = -0.59004359 * y * (3 * x * x - y * y);
  basis[10] = 2.89061144 * x * y * z;
  basis[11] = -0.45704579 * y * (4 * z * z - x * x - y * y);
  basis[12] = 0.37317633 * z * (2 * z * z - 3 * x * x - 3 * y * y);
  basis[13] = -0.45704579 * x * (4 * z * z - x * x - y * y);
  basis[14] = 1.44530572 * z * (x * x - y * y);
  basis[15] = -0.59004359 * x * (x * x - 3 * y * y);
}
