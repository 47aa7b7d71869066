// The layer between the deck and the engine: the flame, and all the light that it throws.
// Every sample is weighted by its path over its feature's width, so the count of samples does not change the brightness.

export const PLUME_UNIFORMS = [
  "uGlow",
  "uPre",
  "uReach",
  "uSplash",
  "uFlash",
  "uRingR",
  "uRingA",
  "uPop",
  "uPopR",
];

/**
 * `main` must set the five globals before any function here runs. `flameOf` takes 28 samples
 * through a cylinder of radius RB, from the nearest solid surface onwards, so the stand hides what
 * lies behind it. It multiplies by `stride * uCam.w`, the horizontal path of one sample, which is
 * why each term is divided by a width. `across` is a Gaussian with an integral of 1, so a beam
 * through its middle gives the same light for a narrow core as for a wide one. With `pf` 1 the
 * four cells sit near depths 25, 61, 97 and 133, with a small wobble.
 */
const FLAME = `
uniform float ${PLUME_UNIFORMS.join(", ")};
const float ROOT_PI = 1.7724539;
float pf;
float warm;
float dither;
float tongue;
float reach;

float spread() { return 0.045 + 0.12 * (1.0 - pf); }
float radiusAt(float s) {
  return R0 * (1.0 - 0.07 * pf * smoothstep(0.0, 40.0, s) - 0.42 * warm * smoothstep(0.0, 80.0, s)) + spread() * max(s, 0.0);
}
float cellPitch() { return 29.0 + 7.0 * pf; }

// A shock cell's depth below the exit, its radius and its strength.
vec3 cellOf(float c) {
  float depth = 19.0 + 6.0 * pf + c * cellPitch() + 0.6 * sin(47.0 * uTime + 2.3 * c);
  float strength = exp(-0.28 * c) * smoothstep(0.4, 0.95, pf) * falls(reach - 70.0, reach - 10.0, depth) * falls(PL - 24.0, PL - 6.0, depth);
  return vec3(depth, R0 * (1.0 - 0.07 * pf) + spread() * depth, strength);
}

vec3 cellLight(vec3 cell, float s, float r) {
  float phi = (s - cell.x) / (0.62 * cellPitch());
  float taper = 0.33 * cell.y * (1.06 - 0.8 * clamp(phi, 0.0, 1.0)) + 0.6;
  float bead = exp(-2.0 * sq(r / taper) - 2.2 * max(phi, 0.0)) * smoothstep(-0.16, 0.02, phi) * falls(0.7, 1.0, phi);
  float d = r / (0.9 * cell.y) + abs(s - cell.x + 0.08 * cellPitch()) / (0.5 * cellPitch());
  float diamond = d < 1.0 ? pow(1.0 - d, 2.2) : 0.0;
  return cell.z * (vec3(1.0, 0.82, 0.46) * bead * 2.1 / (1.25 * taper) + vec3(1.0, 0.5, 0.64) * diamond * 1.05 / (0.9 * 0.62 * cell.y));
}

float across(float r, float radius) { return bell(r / radius) / (ROOT_PI * radius); }

vec3 flameOf(Scene sc) {
  if ((uGlow < OFF && uVent < OFF) || abs(sc.u) >= RB) return vec3(0.0);
  float h = sqrt(RB * RB - sc.u * sc.u) / uCam.w;
  float from = max(sc.tAirE, -h);
  float stride = (min((ZE + 2.0 - sc.z0) / uCam.z, h) - from) / 28.0;
  if (stride <= 0.0) return vec3(0.0);
  float T = uTime;
  float ragged = 1.0 + 1.6 * warm;
  float e = fbm2(vec2(0.06 * sc.u + 7.0, 0.03 * sc.s0 - 4.6 * T));
  float e2 = fbm2(vec2(0.16 * sc.u - 3.0, 0.08 * sc.s0 - 7.3 * T));
  float streaks = 0.86 + 0.3 * fbm2(vec2(0.22 * sc.u, 0.012 * sc.s0 - 9.0 * T));
  float flicker = (0.94 + 0.06 * sin(97.0 * T + 0.23 * sc.s0)) * (1.0 + uPre * warm * (tongue - 0.45) * 0.9);
  float mist = fbm2(vec2(0.035 * sc.u + 0.4 * T, 0.022 * sc.s0 - 0.7 * T));
  vec3 ember = mix(vec3(1.0, 0.36, 0.07), vec3(1.0, 0.7, 0.32), tongue);
  vec3 cells[4];
  for (int c = 0; c < 4; c++) cells[c] = cellOf(float(c));

  vec3 flame = vec3(0.0);
  float cold = 0.0;
  for (int i = 0; i < 28; i++) {
    vec3 p = sc.e0 + (from + (float(i) + dither) * stride) * sc.V;
    float s = ZE - p.z;
    float r = length(p.xy);
    float keep = falls(0.8 * RB, RB, r) * smoothstep(-0.5, 4.0, s);
    float Rv = radiusAt(s);
    float Re = Rv * (1.0 + ragged * ((e - 0.5) * 0.42 * smoothstep(4.0, 120.0, s) + (e2 - 0.5) * 0.1 * smoothstep(0.0, 40.0, s)));
    float rn = r / Re;
    float filled = falls(0.72, 1.06, rn) / (2.0 * Re);
    vec3 colour = mix(mix(vec3(0.86, 0.44, 1.0), vec3(1.0, 0.5, 0.62), 0.7 * smoothstep(0.0, 150.0, s)), ember, warm);

    vec3 fading = colour * filled * (0.26 + 0.3 * exp(-s / 110.0)) * streaks * flicker * 2.0;
    fading += colour * exp(-2.0 * rn * rn) * 0.22 / (1.25 * Re);
    fading += mix(vec3(1.0, 0.74, 0.9), vec3(1.0, 0.8, 0.45), warm) * across(r, 0.34 * Rv) * 0.34 * (1.0 - 0.5 * smoothstep(PL - 30.0, PL + 10.0, s));
    fading += vec3(1.0, 0.42, 0.12) * 0.5 * across(r - 0.9 * Re, 0.24 * Re) * smoothstep(8.0, 150.0, s) * 0.8 * (0.35 + 1.1 * e);
    fading += vec3(1.0, 0.8, 0.52) * smoothstep(PL - 30.0, PL + 4.0, s) * filled * 0.8;
    vec3 kept = mix(vec3(1.0, 0.9, 0.76), vec3(1.0, 0.78, 0.46), warm) * across(r, 0.62 * Rv) * exp(-s / 24.0) * 1.6;
    for (int c = 0; c < 4; c++) kept += cellLight(cells[c], s, r);
    flame += (fading * falls(reach - 46.0, reach, s) + kept) * keep;
    cold += across(r, R0 * (0.85 + 0.012 * s)) * smoothstep(0.0, 16.0, s) * falls(50.0, 170.0, s) * keep;
  }
  return (flame * uGlow + vec3(0.5, 0.56, 0.64) * cold * mist * uVent * 0.62) * stride * uCam.w;
}

vec3 haloOf(Scene sc) {
  float sh = 2.2 * radiusAt(clamp(sc.s0, 0.0, PL));
  float to = 2.6 * sh / uCam.w;
  float from = max(-to, sc.tAirE);
  float stride = max(to - from, 0.0) / 8.0;
  float sum = 0.0;
  for (int i = 0; i < 8; i++) {
    float t = from + (float(i) + dither) * stride;
    float z = sc.z0 + t * uCam.z;
    sum += across(length(vec2(sc.u, t * uCam.w)), sh) * exp(-max(ZE - z, 0.0) / 240.0) * smoothstep(0.0, 30.0, z) * falls(ZE - 15.0, ZE + 25.0, z);
  }
  return mix(vec3(0.9, 0.42, 0.62), vec3(1.0, 0.45, 0.16), warm) * sum * stride * uCam.w * 0.16;
}

vec3 machDiscs(Scene sc) {
  float sum = 0.0;
  for (int c = 0; c < 4; c++) {
    vec3 cell = cellOf(float(c));
    float rm = 0.33 * cell.y;
    sum += cell.z * exp(-2.4 * (sq(sc.u / rm) + sq((sc.s0 - cell.x) / (rm * uCam.z / uCam.w + 1.2))));
  }
  return vec3(1.0, 0.98, 0.9) * 2.6 * sum;
}
`;

/**
 * Uses `pf` and `dither`, which FLAME declares. `curtainOf` samples from the first air up to
 * height 70; a line that starts higher gets stride 0 and no light. In `deckLight`, `seen` is 0
 * where a column stands nearer the viewer than the ground, and the floor on `rho` avoids a
 * division by zero on the axis. Full splash gives a sheet of 56 + 80 = 136, and at that radius the
 * falloff has dropped to exp(-1), about 0.37. The pressure ring has its own strength, `uRingA`, so
 * it can show without any splash.
 */
const DECK = `
float onDeck(vec3 p) { return falls(134.0, 150.0, max(abs(p.x), abs(p.y))); }

vec3 curtainOf(Scene sc, float sheet) {
  float stride = max((70.0 - sc.g0.z) / uCam.z - sc.tAir, 0.0) / 10.0;
  float sum = 0.0;
  for (int i = 0; i < 10; i++) {
    vec3 p = sc.g0 + (sc.tAir + (float(i) + dither) * stride) * sc.V;
    float r = length(p.xy);
    sum += bell((r - 0.8 * sheet) / (0.34 * sheet)) * exp(-max(p.z - ground(r), 0.0) / 26.0) * onDeck(p);
  }
  return vec3(1.0, 0.46, 0.16) * sum * stride * uCam.z / 26.0 * fbm2(vec2(0.05 * sc.u + 0.3 * uTime, 0.06 * sc.z0 - 1.4 * uTime)) * 0.55;
}

vec3 deckLight(Scene sc) {
  float splash = uSplash * pf;
  if (splash < OFF && uRingA < OFF) return vec3(0.0);
  float rho = max(length(sc.hit.xy), 0.001);
  vec2 outward = sc.hit.xy / rho;
  float seen = step(sc.tCol, sc.tLow);
  float lit = onDeck(sc.hit) * seen;
  if (sc.onRing > 0.5) {
    vec3 core = vec3(68.0 * outward, 6.4);
    lit *= 0.15 + 1.3 * max(0.0, dot(normalize(sc.hit - core), normalize(vec3(0.0, 0.0, 32.4) - core)));
  }
  float flow = fbm3(vec3(2.4 * outward, 0.035 * rho - 3.8 * uTime));
  float flow2 = noise3(vec3(5.1 * outward + 9.0, 0.07 * rho - 6.1 * uTime));
  float sheet = 56.0 + 80.0 * splash;
  vec3 light = mix(vec3(1.0, 0.38, 0.1), vec3(1.0, 0.82, 0.55), exp(-rho / 26.0))
    * exp(-pow(rho / sheet, 1.5)) * lit * (0.26 + 0.56 * flow + 0.22 * flow2) * splash * 0.62;
  light += vec3(1.0, 0.88, 0.7) * bell(rho / 40.0) * splash * 0.9 * seen;
  light += vec3(1.0, 0.8, 0.6) * bell((rho - uRingR) / (4.0 + 0.034 * uRingR)) * (0.45 + noise3(vec3(7.0 * outward, 0.05 * rho))) * lit * uRingA * 0.5;
  if (splash > OFF) light += curtainOf(sc, sheet) * splash;
  return light;
}
`;

/**
 * The order in `main` matters. `sceneOf` comes first, `warm` and `tongue` must be ready before
 * `reach`, and all the globals before `flameOf`. Hue 1 gives `warm` 0 and a steady reach; with
 * `warm` 1 and `tongue` 0.7 the reach grows by 0.2 * 0.55, or 11 percent. `popOf` divides by
 * `uPopR`, so a visible pop needs a radius above zero. `popOf` finds the point of the line nearest
 * the puff's centre, which lies 0.55 radii below the exit, and `beyond` fades the puff where
 * something solid stands in front. The 0.0 passed to steam and shock picks the share under the
 * engine.
 */
const MAIN = `
vec3 flashOf(Scene sc) {
  return vec3(1.0, 0.84, 0.64) * uFlash
    * (0.36 * bell(sc.dist / 120.0) * beyond(sc.tAirE, sc.tc, 120.0) + 1.5 * exp(-sc.dist / 30.0) * beyond(sc.tAirE, sc.tc, 30.0));
}

vec3 popOf(Scene sc) {
  vec3 toCentre = vec3(0.0, 0.0, ZE - 0.55 * uPopR) - sc.e0;
  float t = dot(toCentre, sc.V);
  float puff = bell(length(toCentre - t * sc.V) / uPopR) * (0.55 + 0.7 * fbm2(vec2(0.045 * sc.u, 0.045 * sc.s0 - 2.4 * uTime)));
  return vec3(1.0, 0.46, 0.15) * puff * falls(ZE - 12.0, ZE + 24.0, sc.z0) * beyond(sc.tAirE, t, uPopR) * uPop * 0.95;
}

void main() {
  Scene sc = sceneOf(viewOf(gl_FragCoord.xy));
  pf = clamp(uPc, 0.0, 1.0);
  warm = clamp(1.0 - uHue, 0.0, 1.0);
  dither = hash12(gl_FragCoord.xy);
  tongue = fbm2(vec2(0.07 * sc.u, 0.06 * sc.s0 - 8.0 * uTime));
  reach = uReach * (1.0 + (tongue - 0.5) * 0.55 * warm);
  vec3 light = flameOf(sc) + shockOf(sc, 0.0) + deckLight(sc) + steamOf(sc, pf, 0.0);
  if (uGlow > OFF) light += (haloOf(sc) + machDiscs(sc)) * uGlow;
  if (uFlash > OFF) light += flashOf(sc);
  if (uPop > OFF) light += popOf(sc);
  gl_FragColor = inkOf(light);
}
`;

/**
 * GLSL needs a name declared before its use, so the order is fixed: FLAME declares the uniforms
 * and globals, DECK reads them and MAIN calls both. `commonShader` has to come before all three,
 * since they use its `Scene`, its constants and helpers such as `bell` and `falls`.
 */
export const PLUME = FLAME + DECK + MAIN;
