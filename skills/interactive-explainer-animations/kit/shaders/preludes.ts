// The vocabulary that fragment shaders share, in GLSL ES 1.00.

export const GLSL_ISO = `precision highp float;
uniform vec2 uCanvas;
uniform vec2 uView;
uniform vec2 uOrigin;
uniform float uK;
uniform vec4 uCam;
uniform float uTime;
vec2 viewOf(vec2 frag) { return vec2(frag.x, uCanvas.y - frag.y) * uView.x / uCanvas.x; }
vec2 project(vec3 p) {
  return uOrigin + uK * vec2(p.x * uCam.x - p.y * uCam.y, (p.x * uCam.y + p.y * uCam.x) * uCam.z - p.z * uCam.w);
}
vec3 towardViewer() { return vec3(uCam.y * uCam.w, uCam.x * uCam.w, uCam.z); }
vec3 rayOf(vec2 vb) {
  vec2 q = (vb - uOrigin) / uK;
  return vec3(q.x * uCam.x, -q.x * uCam.y, -q.y / uCam.w);
}
float pixelOf() { return uView.x / uCanvas.x / uK; }
vec3 lightDir() { return normalize(vec3(-uCam.x, uCam.y, 1.2)); }
vec3 onFloor(vec2 vb, float h) {
  vec2 q = (vb - uOrigin) / uK;
  float b = (q.y + h * uCam.w) / uCam.z;
  return vec3(q.x * uCam.x + b * uCam.y, -q.x * uCam.y + b * uCam.x, h);
}
vec3 onWallY(vec2 vb, float y) {
  vec2 q = (vb - uOrigin) / uK;
  float x = (q.x + y * uCam.y) / uCam.x;
  return vec3(x, y, ((x * uCam.y + y * uCam.x) * uCam.z - q.y) / uCam.w);
}
vec3 onWallX(vec2 vb, float x) {
  vec2 q = (vb - uOrigin) / uK;
  float y = (x * uCam.x - q.x) / uCam.y;
  return vec3(x, y, ((x * uCam.y + y * uCam.x) * uCam.z - q.y) / uCam.w);
}
float hash12(vec2 p) {
  vec3 r = fract(p.xyx * 0.1031);
  r += dot(r, r.yzx + 33.33);
  return fract((r.x + r.y) * r.z);
}
float hash13(vec3 p) {
  vec3 r = fract(p * 0.1031);
  r += dot(r, r.zyx + 31.32);
  return fract((r.x + r.y) * r.z);
}
float noise2(vec2 p) {
  vec2 i = floor(p);
  vec2 t = fract(p);
  vec2 f = t * t * (3.0 - 2.0 * t);
  vec2 e = vec2(0.0, 1.0);
  return mix(mix(hash12(i), hash12(i + e.yx), f.x), mix(hash12(i + e.xy), hash12(i + e.yy), f.x), f.y);
}
float noise3(vec3 p) {
  vec3 i = floor(p);
  vec3 t = fract(p);
  vec3 f = t * t * (3.0 - 2.0 * t);
  vec2 e = vec2(0.0, 1.0);
  float below = mix(mix(hash13(i), hash13(i + e.yxx), f.x), mix(hash13(i + e.xyx), hash13(i + e.yyx), f.x), f.y);
  float above = mix(mix(hash13(i + e.xxy), hash13(i + e.yxy), f.x), mix(hash13(i + e.xyy), hash13(i + e.yyy), f.x), f.y);
  return mix(below, above, f.z);
}
float fbm2(vec2 p) {
  float sum = 0.0;
  float weight = 0.5;
  for (int octave = 0; octave < 4; octave++) {
    sum += weight * noise2(p);
    p = p * 2.07 + vec2(17.1, 9.2);
    weight *= 0.5;
  }
  return sum / 0.9375;
}
float fbm3(vec3 p) {
  float sum = 0.0;
  float weight = 0.5;
  for (int octave = 0; octave < 4; octave++) {
    sum += weight * noise3(p);
    p = p * 2.07 + vec3(17.1, 9.2, 4.7);
    weight *= 0.5;
  }
  return sum / 0.9375;
}
float window(float x, float a, float b, float soft) {
  return smoothstep(a - soft, a + soft, x) * (1.0 - smoothstep(b - soft, b + soft, x));
}
vec3 tonemap(vec3 c, float exposure) { return 1.0 - exp(-c * exposure); }
`;

/**
 * Writes the GLSL for one pose: three axes and an origin as uniforms, and mappings into the group
 * and back. The way in uses dot products, which undo the way out only while the axes have length 1
 * and stand at right angles. With X (0,1,0), Y (-1,0,0), Z (0,0,1) and T (5,0,0), the point
 * (5,2,0) maps to (2,0,0), and T plus twice X leads back to (5,2,0).
 */
function poseText(prefix: string, [to, from, dirTo, dirFrom]: string[]): string {
  // The prefix `uGroup` gives `uGroupX`, `uGroupY`, `uGroupZ` and `uGroupT`. Two poses in one
  // shader need different prefixes and function names, or GLSL meets the same declaration twice.
  const [X, Y, Z, T] = ["X", "Y", "Z", "T"].map((column) => prefix + column);
  // Points have T subtracted or added, while directions leave it out, since moving the group does
  // not turn them. The uniforms come first because GLSL needs a name declared before its use.
  return `uniform vec3 ${X};
uniform vec3 ${Y};
uniform vec3 ${Z};
uniform vec3 ${T};
vec3 ${to}(vec3 p) { vec3 d = p - ${T}; return vec3(dot(d, ${X}), dot(d, ${Y}), dot(d, ${Z})); }
vec3 ${from}(vec3 g) { return ${T} + g.x * ${X} + g.y * ${Y} + g.z * ${Z}; }
vec3 ${dirTo}(vec3 d) { return vec3(dot(d, ${X}), dot(d, ${Y}), dot(d, ${Z})); }
vec3 ${dirFrom}(vec3 d) { return d.x * ${X} + d.y * ${Y} + d.z * ${Z}; }
`;
}

/** The uniforms and mappings of one more group pose, so that several can live in one shader. */
export const glslPose = (name: string, prefix = `u${name}`) =>
  poseText(prefix, [`to${name}`, `from${name}`, `dirTo${name}`, `dirFrom${name}`]);

/**
 * Adds how far a view-box point is covered by up to six convex polygons of up to ten edges.
 * Polygon p keeps edge e at p * 10 + e, so edge 3 of polygon 2 is entry 23. An edge (a, b, c)
 * gives a*x + b*y + c, negative on the inner side, and the largest of these decides: deep inside
 * gives 1, right on an edge 0.5. Overlapping polygons take the maximum, not the sum, and a count
 * of 0 skips one. The loops have constant bounds, as GLSL ES 1.00 demands, and break early.
 */
export const GLSL_TURN = `${poseText("uGroup", ["toGroup", "toWorld", "dirToGroup", "dirToWorld"])}\
uniform vec3 uCoverEdge[60];
uniform float uCoverCount[6];
float coverOf(vec2 vb, float soft) {
  float covered = 0.0;
  for (int p = 0; p < 6; p++) {
    float n = uCoverCount[p];
    if (n > 0.0) {
      float inside = -10000.0;
      for (int e = 0; e < 10; e++) {
        if (float(e) >= n) break;
        inside = max(inside, dot(uCoverEdge[p * 10 + e], vec3(vb, 1.0)));
      }
      covered = max(covered, 1.0 - smoothstep(-soft, soft, inside));
    }
  }
  return covered;
}
`;
