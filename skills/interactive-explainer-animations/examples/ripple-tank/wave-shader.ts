// The water's slope and curvature at a point, for both layers. Lengths are millimetres of the water's plane.
import { HIST } from "./history";

export const WAVE_GLSL = `
const float HN = ${HIST}.0;
const float TAU = 6.2831853;
uniform sampler2D uHT;
uniform vec2 uS1, uS2, uHist;
uniform float uPhase, uIG, uKNow, uStep, uLight, uReach, uSlope, uBeach, uSpread, uPale;
uniform vec3 uLamp;
uniform vec4 uIn, uLo, uSpan, uZ;

vec2 gGrad;
vec3 gHess;
float gCurv, gAmp, gKA, gMove, gPx;

float square(float x) { return x * x; }

float coneOf(vec3 p) {
  float radius = 13.4 + (uLamp.z - p.z) * uSpread;
  return 1.0 - smoothstep(0.72 * radius, radius, distance(p.xy, uLamp.xy));
}

float sdRect(vec2 p, vec4 r, float rad) {
  vec2 q = abs(p - (r.xy + r.zw) / 2.0) - (r.zw - r.xy) / 2.0 + rad;
  return length(max(q, 0.0)) + min(max(q.x, q.y), 0.0) - rad;
}

float inRect(vec2 p, vec4 r, float rad, float soft) { return 1.0 - smoothstep(-soft, soft, sdRect(p, r, rad)); }

vec2 unpack(vec4 texel) {
  vec4 b = floor(texel * 255.0 + 0.5);
  return (b.rb * 256.0 + b.ga) / 65535.0;
}

float slotOf(float age) {
  float s = age / uHist.y;
  return clamp(s < uHist.x ? s / max(uHist.x, 0.001) : 1.0 + s - uHist.x, 0.0, HN - 1.0);
}

// Blended by hand, because each value is split over two bytes.
vec2 rowAt(float u, float row) {
  float n = floor(u);
  float y = 0.25 + 0.5 * row;
  vec2 young = unpack(texture2D(uHT, vec2((n + 0.5) / HN, y)));
  vec2 old = unpack(texture2D(uHT, vec2((min(n + 1.0, HN - 1.0) + 0.5) / HN, y)));
  return mix(young, old, u - n);
}

void source(vec2 p, vec2 dipper, float scale) {
  vec2 q = p - dipper;
  float r = sqrt(dot(q, q) + 4.0);
  float ig = uLo.w + uSpan.w * rowAt(slotOf(r * uIG), 1.0).y;
  float u = slotOf(r * ig);
  vec2 wave = uLo.xy + uSpan.xy * rowAt(u, 0.0);
  float k = wave.x;
  float decay = uLo.z + uSpan.z * rowAt(u, 1.0).x;
  // Waves too short for the pixels fade out instead of shimmering.
  float fine = smoothstep(2.5, 5.0, TAU / k * scale / gPx);
  float inv = 1.0 / (r + uReach);
  float A = uSlope / k * fine * sqrt((uReach + TAU / k) * inv) * exp(-r * decay);
  float theta = k * r - uPhase + wave.y;
  float c = cos(theta);
  float s = sin(theta);
  float a1 = -0.5 * inv - decay;
  float a2 = a1 * a1 + 0.5 * inv * inv;
  float g1 = A * (a1 * c - k * s);
  float g2 = A * (a2 * c - 2.0 * a1 * k * s - k * k * c);
  vec2 n = q / r;
  float t = g1 / r;
  gGrad += g1 * n;
  gHess += (g2 - t) * n.xxy * n.xyy + vec3(t, 0.0, t);
  gCurv += A * k * k;
  gAmp += A;
  gKA += A * k;
  gMove = max(gMove, abs(uKNow - k) / max(ig, 1e-6) * uStep / k * fine);
}

void field(vec2 p, float scale) {
  gGrad = vec2(0.0);
  gHess = vec3(0.0);
  gCurv = gAmp = gKA = gMove = 0.0;
  source(p, uS1, scale);
  source(p, uS2, scale);
  float beach = smoothstep(0.0, uBeach, -sdRect(p, uIn, 0.0));
  gGrad *= beach;
  gHess *= beach;
  gCurv *= beach;
  gAmp *= beach;
  gKA *= beach;
  gMove *= beach;
}

vec3 dither(vec3 colour) {
  float n = (hash12(gl_FragCoord.xy) + hash12(gl_FragCoord.yx * 1.37 + 17.0) - 1.0) / 255.0;
  return max(colour + n * smoothstep(0.0, 1.5 / 255.0, max(colour.r, max(colour.g, colour.b))), 0.0);
}
`;
