// The lamp's light on the paper and the base plate: focused by the ripples, and cut by everything in its way.
// uZ holds the heights of paper, rail, water and bed.
import { WAVE_GLSL } from "./wave-shader";

export const PAPER_GLSL = `${WAVE_GLSL}
uniform float uCaustic, uMag, uLampR, uBlur, uBoxTop;
uniform vec2 uRound;
uniform vec3 uHigh, uFoam, uExpo;
uniform vec4 uOut, uPaper, uBase, uLegs, uPost, uBar, uBeam, uMotor, uBox;
const float INDEX = 1.333;
const vec3 UP = vec3(0.0, 0.0, 1.0);

// The least width of a shadow's edge.
float gPen;

vec2 hitAt(vec3 q, float z) { return uLamp.xy + (q.xy - uLamp.xy) * (uLamp.z - z) / (uLamp.z - q.z); }
float penAt(vec3 q, float z) { return max(uLampR * (z - q.z) / (uLamp.z - q.z), gPen); }
float under(vec3 q, float z, vec4 rect, float corner) { return inRect(hitAt(q, z), rect, corner, penAt(q, z)); }
vec2 legAt(int i) { return uLegs.xy * vec2(i < 2 ? -1.0 : 1.0, i == 0 || i == 2 ? -1.0 : 1.0); }

// How near the way from q along ab, up to the share most, comes to a centre, and at which share.
vec2 approach(vec2 q, vec2 ab, vec2 centre, float most) {
  float t = clamp(dot(centre - q, ab) / max(dot(ab, ab), 1e-4), 0.0, most);
  return vec2(distance(q + ab * t, centre), t);
}

float rodLight(vec3 q, vec2 centre, float radius, float top) {
  vec2 nearest = approach(q.xy, uLamp.xy - q.xy, centre, (top - q.z) / (uLamp.z - q.z));
  float pen = max(uLampR * nearest.y, gPen);
  return smoothstep(radius - pen, radius + pen, nearest.x);
}

float legClear(vec3 q, vec2 centre) {
  vec3 v = towardViewer();
  return smoothstep(uLegs.z + 3.0, uLegs.z + 7.0, approach(q.xy, v.xy * (uLegs.w - q.z) / v.z, centre, 1.0).x);
}

float causticAt(vec2 u) {
  float c = uCaustic;
  // Two steps toward the point of the surface whose light lands here.
  field(u, uMag);
  field(u - c * gGrad, uMag);
  field(u - c * gGrad, uMag);
  float J = (1.0 + c * gHess.x) * (1.0 + c * gHess.z) - square(c * gHess.y);
  float blur = length(vec3(uBlur, 0.55 * gPx / uMag, 0.5 * gMove));
  float e = 0.6 * pow(max(gKA / max(gAmp, 1e-6) * blur, 1e-4), 2.0 / 3.0);
  return sqrt((1.0 + e * e) / (J * J + e * e));
}

float lampAt(vec3 q) {
  float steep = (uLamp.z - q.z) / distance(uLamp, q);
  float falloff = steep * steep * steep * coneOf(q);
  vec4 clear = uIn + uFoam.y * vec4(1.0, 1.0, -1.0, -1.0);
  float foam = mix(uFoam.z, 1.0, inRect(hitAt(q, uFoam.x), clear, 0.0, max(penAt(q, uFoam.x), uFoam.y / 2.0)));
  float through = under(q, uZ.y, uIn, 0.0) * foam;
  float beside = 1.0 - under(q, uZ.w, uOut, 1.5);
  float gain = 1.0;
  if (through > 0.001) gain = causticAt(hitAt(q, uZ.z));
  float shadows = rodLight(q, uPost.xy, uPost.z, uPost.w);
  for (int i = 0; i < 4; i++) shadows *= rodLight(q, legAt(i), uLegs.z, uLegs.w);
  vec4 passed = 1.0 - 0.96 * vec4(
    under(q, uHigh.x, uBar, 1.0), under(q, uHigh.y, uBeam, 1.0), under(q, uHigh.z, uMotor, 3.0), under(q, uBoxTop, uBox, 4.0));
  shadows *= passed.x * passed.y * passed.z * passed.w;
  return falloff * shadows * (through * gain * mix(0.6, 1.1, clamp(gain - 1.0, 0.0, 1.0)) * 0.9 + beside);
}

vec2 runOf(vec3 ray) { return ray.xy / -ray.z; }

// How far the ripples at s move the paper that is seen through them.
vec2 refraction(vec2 s) {
  field(s, 1.0);
  vec3 d = -towardViewer();
  vec3 rippled = refract(d, normalize(vec3(-gGrad, 1.0)), 1.0 / INDEX);
  vec2 inWater = runOf(rippled) - runOf(refract(d, UP, 1.0 / INDEX));
  vec2 inAir = runOf(refract(rippled, UP, INDEX)) - runOf(d);
  return inWater * (uZ.z - uZ.w) + inAir * (uZ.w - uZ.x);
}

void main() {
  vec2 vb = viewOf(gl_FragCoord.xy);
  gPx = pixelOf() / uCam.z;
  float soft = 0.7 * gPx;
  vec3 q = onFloor(vb, uZ.x);
  vec2 rest = q.xy;
  vec2 s = onFloor(vb, uZ.z).xy;
  float wet = inRect(s, uIn, 0.0, soft);
  vec2 shift = vec2(0.0);
  if (wet > 0.001) {
    shift = refraction(s) * wet;
    // The legs are line art and cannot wobble, so the paper around them must not.
    for (int i = 0; i < 4; i++) shift *= legClear(q, legAt(i));
  }
  q.xy += shift;
#ifdef GL_OES_standard_derivatives
  float stretch = length(fwidth(q.xy)) / max(length(fwidth(rest)), 1e-6);
#else
  float stretch = 1.0 + 8.0 * length(shift) / (uZ.z - uZ.x);
#endif
  gPen = 1.5 * soft * max(stretch, 1.0);

  float base = inRect(q.xy, uBase, uRound.y, soft);
  if (base < 0.001) {
    gl_FragColor = vec4(0.0);
    return;
  }
  float paper = inRect(q.xy, uPaper, uRound.x, soft);
  float e = lampAt(q) * mix(1.0, 0.84, wet);
  if (uPale > 0.5) {
    float shade = mix(0.05 * exp(-e), uExpo.x / (1.0 + pow(max(e / uExpo.y, 1e-6), uExpo.z)), paper);
    float ink = mix(mix(0.05, uExpo.x, paper), shade, uLight) / 0.89 * base;
    gl_FragColor = vec4(dither(ink * vec3(0.11, 0.11, 0.12)), ink);
  } else {
    vec3 glow = dither(vec3((1.0 - exp(-uExpo.x * e)) * mix(0.34, 0.92, paper) * base * uLight));
    gl_FragColor = vec4(glow, glow.r);
  }
}`;
