// The water's sheen, the water seen through the glass walls, and on a dark page the lamp's beam in the air.
// Throughout, a vec2 of ink holds the light that is added and the tint that is laid on.
import { WAVE_GLSL } from "./wave-shader";

export const WATER_GLSL = `${WAVE_GLSL}
uniform float uFloor, uRim, uTop, uContact, uTint;
uniform vec2 uNear, uGlass;
uniform vec3 uGlint;
uniform vec4 uEnv, uWall;

float bell(float x, float width) { return exp(-square(x / width)); }

float fresnel(float facing) {
  float x = 1.0 - max(facing, 0.0);
  return 0.02 + 0.98 * square(x * x) * x;
}

// The horizon lies at the camera's elevation, so the least tilt swings a reflection between light and dark.
float envAt(vec3 ray, float blur) {
  float el = asin(clamp(ray.z, -1.0, 1.0));
  float over = el - asin(uCam.z);
  float w = length(vec2(uEnv.w, blur));
  float g = length(vec2(uGlint.y, blur));
  float glint = uGlint.y / g * bell(over - uGlint.x, g);
  return mix(uEnv.x, uEnv.y, smoothstep(-w, w, over)) + uEnv.z * smoothstep(-0.3, 1.2, el) + uGlint.z * glint;
}

vec2 surface(vec2 s, float soft) {
  field(s, 1.0);
  vec3 v = towardViewer();
  float lc = max(2.2, 1.6 * gPx);
  // The meniscus at the two far and the two near walls.
  vec4 tilt = 1.1 * exp(-max(vec4(s - uIn.xy, uIn.zw - s), 0.0) / lc);
  vec3 n = normalize(vec3(-gGrad + tilt.xy - tilt.zw, 1.0));
  float blur = 2.0 * gPx * (gCurv + dot(tilt, vec4(1.0)) / lc);
  float refl = fresnel(dot(n, v)) * envAt(reflect(-v, n), blur);
  float flat0 = fresnel(v.z) * envAt(vec3(-v.xy, v.z), 0.0);
  float rw = max(0.45, 1.2 * soft);
  float rc = uContact + rw;
  float ring = (bell(distance(s, uS1) - rc, rw) + bell(distance(s, uS2) - rc, rw)) * 0.45 / rw;
  vec2 onPale = max(vec2(refl - flat0, flat0 - refl), 0.0) / vec2(0.15, 0.74);
  return mix(vec2(refl, 0.0), onPale, uPale) + vec2(0.12 * ring, uTint + 0.05 * ring);
}

// Of a wall x = const and a wall y = const: the heights seen here, and whether that is within their lengths.
void wallsAt(vec2 vb, vec2 planes, out vec2 z, out vec2 within) {
  vec3 a = onWallX(vb, planes.x);
  vec3 b = onWallY(vb, planes.y);
  float edge = 0.7 * pixelOf();
  z = vec2(a.z, b.z);
  within = vec2(window(a.y, uIn.y, uIn.w, edge / uCam.y), window(b.x, uIn.x, uIn.z, edge / uCam.x));
}

float bandOf(vec2 z, vec2 within, float low, float high, float soft) {
  return max(within.x * window(z.x, low, high, soft), within.y * window(z.y, low, high, soft));
}

float lineOf(vec2 z, vec2 within, float height, float lw) {
  return 1.2 * max(within.x * bell(z.x - height, lw), within.y * bell(z.y - height, lw)) / (1.772 * lw);
}

vec2 walls(vec2 vb) {
  float pixel = pixelOf() / uCam.w;
  float sz = 0.7 * pixel;
  vec2 nearZ, nearIn, farZ, farIn;
  wallsAt(vb, uNear, nearZ, nearIn);
  wallsAt(vb, uIn.xy, farZ, farIn);
  float glass = max(bandOf(nearZ, nearIn, uZ.z, uRim, sz), bandOf(farZ, farIn, uZ.z, uRim, sz));
  float lw = max(0.45, 0.9 * pixel);
  float lines = lineOf(nearZ, nearIn, uZ.z + 0.5, lw) + 0.35 * lineOf(nearZ, nearIn, uFloor + 0.3, lw);
  return glass * uGlass + bandOf(nearZ, nearIn, uFloor, uZ.z, sz) * uWall.xy + lines * uWall.zw;
}

float beamAt(vec2 vb) {
  float jitter = hash12(gl_FragCoord.xy);
  float sum = 0.0;
  for (int i = 0; i < 28; i++) {
    float z = mix(uTop + 1.0, uLamp.z, (float(i) + jitter) / 28.0);
    float drop = uLamp.z - z;
    sum += coneOf(onFloor(vb, z)) * smoothstep(0.0, 16.0, drop) / (1.0 + drop * drop / 6400.0);
  }
  return sum / 28.0;
}

void main() {
  vec2 vb = viewOf(gl_FragCoord.xy);
  gPx = pixelOf() / uCam.z;
  float soft = 0.7 * gPx;
  vec2 s = onFloor(vb, uZ.z).xy;
  float wet = inRect(s, uIn, 0.0, soft);
  vec2 ink = walls(vb);
  if (wet > 0.001) ink += surface(s, soft) * wet;
  if (uPale < 0.5) ink.x += 0.9 * (1.0 - exp(-0.16 * beamAt(vb)));
  float add = max(ink.x, 0.0);
  float tint = clamp(ink.y, 0.0, 0.9);
  vec3 dye = mix(vec3(0.02, 0.025, 0.03), vec3(0.11, 0.11, 0.12), uPale);
  gl_FragColor = vec4(dither(add + dye * tint), add + tint) / max(add + tint, 1.0) * uLight;
}`;
