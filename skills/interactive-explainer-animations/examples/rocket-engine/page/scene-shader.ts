// What both layers share: a small model of the stand for each line of sight, the steam, the shock shell and the ink.
// A line of sight is a point plus t times V, and t grows toward the viewer.
import type { Data } from "../build";

/**
 * `uJit` must stay first: `commonShader` declares it as the one vec2 and every later name as a
 * float.
 */
export const COMMON_UNIFORMS = ["uJit", "uPc", "uHue", "uSmoke", "uVent", "uShockR", "uShockA", "uLight"];

/**
 * `groundHit` begins with the plane z = 0. Near the axis it walks down from height 36 in 28
 * strides, then halves the hit seven times, to 1/128 of a stride. The cone peaks at 4 + 4 + 5 + 6
 * + 6 + 4.5 + 2.5 = 32, so the walk starts in open air. `columnNear` answers FAR on a miss, which
 * lets `max` pick the nearest surface. `tAirE` restates `tAir` on the shaken line by matching
 * heights. `side` gives the two layers shares that add up to 1, so no steam is lost or doubled.
 * `beyond` is one half where the surface passes through the centre.
 */
const STAND = `
const float FAR = -1.0e4;
const float OFF = 0.0004;
float sq(float x) { return x * x; }
float bell(float x) { return exp(-x * x); }
float falls(float a, float b, float x) { return 1.0 - smoothstep(a, b, x); }
float between(float r, float outer, float inner) { return clamp((outer - r) / (outer - inner), 0.0, 1.0); }

float ground(float r) {
  return r > 56.0 ? 0.0 : 4.0 + 4.0 * between(r, 48.0, 43.0) + 5.0 * between(r, 43.0, 35.0) + 6.0 * between(r, 35.0, 25.0)
    + 6.0 * between(r, 25.0, 14.5) + 4.5 * between(r, 14.5, 6.0) + 2.5 * between(r, 6.0, 2.0);
}
bool solid(vec3 p) { return p.z < ground(length(p.xy)); }
float ringField(vec3 p) { return length(vec2(length(p.xy) - 68.0, p.z - 6.4)) - 2.1; }

// The t of floor, cone or ring, and 1 when it is the ring.
vec2 groundHit(vec3 o, vec3 V) {
  float t = -o.z / V.z;
  if (length(o.xy) < 56.5) {
    float outside = (36.0 - o.z) / V.z;
    float stride = (outside - t) / 28.0;
    for (int i = 0; i < 28; i++) {
      float inside = outside - stride;
      if (solid(o + inside * V)) {
        for (int j = 0; j < 7; j++) {
          float middle = 0.5 * (inside + outside);
          if (solid(o + middle * V)) inside = middle; else outside = middle;
        }
        t = outside;
        break;
      }
      outside = inside;
    }
  }
  if (abs(length((o + (6.4 - o.z) / V.z * V).xy) - 68.0) < 12.0) {
    float tr = (9.0 - o.z) / V.z;
    for (int i = 0; i < 14; i++) {
      float d = ringField(o + tr * V);
      if (d < 0.02) break;
      tr -= d;
    }
    if (ringField(o + tr * V) < 0.06 && tr > t) return vec2(tr, 1.0);
  }
  return vec2(t, 0.0);
}

float columnNear(vec3 o, vec3 V, vec2 centre) {
  vec3 enters = (vec3(centre - COLH, 0.0) - o) / V;
  vec3 leaves = (vec3(centre + COLH, COLTOP) - o) / V;
  float t = min(leaves.x, min(leaves.y, leaves.z));
  return t > max(enters.x, max(enters.y, enters.z)) ? t : FAR;
}

// g0 is on the ground's line of sight, e0 on the engine's, which shakes.
struct Scene {
  vec3 V; vec3 g0; vec3 hit; vec3 e0;
  float tLow; float onRing; float tCol; float tAir; float tAirE; float u; float z0; float s0; float tc; float dist;
};

Scene sceneOf(vec2 vb) {
  Scene s;
  s.V = towardViewer();
  s.g0 = rayOf(vb);
  vec2 low = groundHit(s.g0, s.V);
  s.tLow = low.x;
  s.onRing = low.y;
  s.tCol = max(columnNear(s.g0, s.V, COL0), columnNear(s.g0, s.V, COL1));
  s.tAir = max(s.tLow, s.tCol);
  s.hit = s.g0 + s.tLow * s.V;
  s.e0 = rayOf(vb - uJit);
  s.u = (vb.x - uJit.x - uOrigin.x) / uK;
  s.z0 = s.e0.z;
  s.s0 = ZE - s.z0;
  s.tAirE = s.tAir + (s.g0.z - s.e0.z) / uCam.z;
  vec3 toCentre = vec3(0.0, 0.0, ZE - 6.0) - s.e0;
  s.tc = dot(toCentre, s.V);
  s.dist = length(toCentre - s.tc * s.V);
  return s;
}

float engineR(float s) {
  float nozzle = 39.0 + 29.0 * (1.0 - pow(clamp(s / 120.0, 0.0001, 1.0), 1.6));
  return mix(nozzle, 48.0, smoothstep(108.0, 124.0, s)) * smoothstep(-6.0, 0.0, s) * falls(318.0, 330.0, s);
}

float inFront(vec3 p, vec3 V) {
  float t = -dot(p.xy, V.xy) / sq(uCam.w);
  vec3 nearest = p + t * V;
  float d = length(nearest.xy);
  float R = engineR(nearest.z - ZE);
  float behind = t * uCam.w + sqrt(max(R * R - d * d, 0.0));
  // Where there is no engine, there is nothing to be in front of.
  return falls(R - 3.0, R + 3.0, d) * smoothstep(0.0, 5.0, -behind) * smoothstep(0.0, 3.0, R);
}

// Each bit of steam or shell is drawn once: on the veil (1) over the engine, or on the plume layer (0) under it.
float side(vec3 p, vec3 V, float veil) { float front = inFront(p, V); return mix(1.0 - front, front, veil); }

float beyond(float t0, float tc, float sigma) { return 1.0 / (1.0 + exp(clamp(2.41 * (t0 - tc) / sigma, -30.0, 30.0))); }
`;

/**
 * `steamOf` spaces its six samples so that their density already follows the exponential thinning
 * with height. With `Hs` 70 they lie from about 6 to 174 above the start, each weighted 1/6;
 * another falloff inside the loop would count it twice. `shellOf` adds the near and far crossings
 * of the sphere, each hidden behind solid ground. Its `limb` is 1 at the rim and, for radius 100
 * and width 2.54, about 0.05 in the middle, so the shell reads as a ring. In `inkOf` the dither
 * fades out at zero light, which keeps empty pixels fully clear.
 */
const AIR = `
vec3 steamOf(Scene s, float pf, float veil) {
  if (uSmoke < OFF && uVent < OFF) return vec3(0.0);
  float Hs = 70.0 + 60.0 * uSmoke;
  vec3 start = s.g0 + s.tAir * s.V;
  float steam = 0.0;
  float vapour = 0.0;
  for (int i = 0; i < 6; i++) {
    vec3 p = start - Hs * log((float(i) + 0.5) / 6.0) / uCam.z * s.V;
    float r = length(p.xy);
    float share = side(p, s.V, veil);
    steam += falls(120.0, 178.0, max(abs(p.x), abs(p.y))) * (0.4 + 0.6 * bell((r - 90.0) / 80.0)) * falls(170.0, 330.0, p.z) * share;
    vapour += bell(r / 96.0) * falls(40.0, 140.0, p.z) * share;
  }
  if (steam + vapour < OFF) return vec3(0.0);
  float scale = exp(-max(start.z, 0.0) / Hs) / 6.0;
  float b1 = fbm2(vec2(s.u * 0.018 + 0.03 * uTime, s.z0 * 0.016 - 0.26 * uTime + 7.0));
  float b2 = fbm2(vec2(s.u * 0.045 - 0.05 * uTime, s.z0 * 0.04 - 0.5 * uTime + 2.0));
  vec3 colour = mix(vec3(0.3, 0.3, 0.33), vec3(0.72, 0.4, 0.2), pf * exp(-max(s.z0, 0.0) / 150.0));
  return colour * (0.75 * b1 + 0.4 * b2) * smoothstep(0.05, 0.6, b1) * steam * scale * uSmoke * 1.05
    + vec3(0.42, 0.47, 0.54) * (0.6 * b2 + 0.4) * vapour * scale * uVent * 0.5;
}

float crossing(Scene s, float t, float soft, float veil) {
  return smoothstep(s.tAirE - 0.5 * soft, s.tAirE + soft, t) * side(s.e0 + t * s.V, s.V, veil);
}

float shellOf(Scene s, float rs, float w, float veil) {
  if (rs < 0.5) return 0.0;
  float m = sqrt(max(rs * rs - s.dist * s.dist, 0.0));
  float limb = 2.0 * rs * w / (m * m + 2.0 * rs * w);
  float soft = 2.0 * w + 2.0;
  return bell(max(s.dist - rs, 0.0) / w) * limb * 0.5 * (crossing(s, s.tc - m, soft, veil) + crossing(s, s.tc + m, soft, veil));
}

vec3 shockOf(Scene s, float veil) {
  if (uShockA < OFF) return vec3(0.0);
  float sw = 1.8 + 0.01 * max(uShockR - 26.0, 0.0);
  float shells = shellOf(s, uShockR, sw, veil) + 0.3 * shellOf(s, max(uShockR - 2.6 * sw, 0.0), 2.2 * sw, veil);
  return vec3(0.84, 0.88, 1.0) * 0.42 * uShockA * shells * falls(170.0, 270.0, uShockR);
}

float largest(vec3 c) { return max(c.r, max(c.g, c.b)); }

// Light on a dark page, and a reddish-brown ink of the same strength on a light one.
vec4 inkOf(vec3 light) {
  vec3 c = tonemap(light, 1.15);
  float dither = hash12(gl_FragCoord.xy + fract(0.61 * uTime) * 91.0) + hash12(gl_FragCoord.yx * 1.37 + fract(0.37 * uTime) * 57.0) - 1.0;
  c = max(c + smoothstep(0.0, 1.5 / 255.0, largest(c)) * dither / 255.0, 0.0);
  return mix(vec4(c, largest(c)), vec4(c * vec3(0.62, 0.34, 0.3), largest(c)) * 0.92, uLight);
}
`;

/**
 * Puts the figure's measurements into the shader source as constants, so new data needs a new
 * compile. They come before STAND and AIR, which use them.
 */
export function commonShader({ zExit, exitR, plumeLength, columns, columnHalf, columnTop }: Data) {
  // `toFixed(1)` is needed because GLSL ES does not turn an integer literal into a float: 132 must
  // be written 132.0. It also rounds each measurement to a tenth.
  const floats = { ZE: zExit, R0: exitR, PL: plumeLength, COLH: columnHalf, COLTOP: columnTop, RB: 132 };
  // `sceneOf` names COL0 and COL1, so the data must have at least two columns or the shader will
  // not compile. Further ones would be declared but never tested.
  return [
    `uniform vec2 uJit;\nuniform float ${COMMON_UNIFORMS.slice(1).join(", ")};`,
    ...Object.entries(floats).map(([name, value]) => `const float ${name} = ${value.toFixed(1)};`),
    ...columns.map((at, i) => `const vec2 COL${i} = vec2(${at.map((value) => value.toFixed(1))});`),
    STAND,
    AIR,
  ].join("\n");
}

/**
 * Runs the same steam and shock code with the veil share 1, for the part in front of the engine.
 * The clamped `uPc` is passed in because this shader has no `pf` global.
 */
export const VEIL = `
void main() {
  Scene s = sceneOf(viewOf(gl_FragCoord.xy));
  gl_FragColor = inkOf(steamOf(s, clamp(uPc, 0.0, 1.0), 1.0) + shockOf(s, 1.0));
}
`;
