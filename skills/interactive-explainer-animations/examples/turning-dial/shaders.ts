// Colours are premultiplied. On a dark page light is added; on a light page it has to be laid on as ink.
import { GLSL_TURN, glslPose } from "../../kit/gl";
import type { Data } from "./build";
import { SPARKS } from "./sparks";

/**
 * Shared by both shaders, and set after the kit's GLSL since `finish` calls `hash12`, which is not
 * declared here. `inkFor` solves for the premultiplied ink that makes white paper look like
 * `seen`. For seen (0.40, 0.84, 0.60) it absorbs (0.60, 0.16, 0.40), so alpha is 0.60 and the
 * colour (0, 0.44, 0.20); the 0.40 of paper showing through brings back `seen`. A higher `cover`
 * makes the ink more opaque without changing its look on white. `finish` holds colour at or below
 * alpha, as premultiplied colour must be, and fades the half-step dither out at alpha 0 so that
 * empty pixels stay empty.
 */
const INK = `
uniform float uLight;
uniform float uOn;
float largest(vec3 c) { return max(c.r, max(c.g, c.b)); }
vec4 over(vec4 top, vec4 under) { return top + under * (1.0 - top.a); }
vec4 inkFor(vec3 seen, float cover) {
  vec3 absorbed = 1.0 - seen;
  float a = max(largest(absorbed), cover);
  return vec4(a - absorbed, a);
}
vec4 finish(vec4 ink, vec2 pixel) {
  ink.rgb = min(ink.rgb, vec3(ink.a));
  float dither = (hash12(pixel) - 0.5) / 255.0 * smoothstep(0.0, 1.5 / 255.0, ink.a);
  return clamp(ink + dither, 0.0, 1.0);
}
`;

/** The LED's glow on the dial's face, brushed so that it is seen to turn. */
export const glowShader = ({ faceZ, faceR, hubR }: Data["gl"]) => `${glslPose("Dial")}${INK}
uniform vec3 uLed;
uniform vec3 uLedDir;
const float FACE_Z = ${faceZ.toFixed(3)};
const float FACE_R = ${faceR.toFixed(3)};
const float HUB_R = ${hubR.toFixed(3)};
void main() {
  vec3 p = onFloor(viewOf(gl_FragCoord.xy), FACE_Z);
  vec3 q = toDial(p);
  float r = length(q.xy);
  float face = (1.0 - smoothstep(FACE_R - 3.0, FACE_R - 1.0, r)) * smoothstep(HUB_R + 0.2, HUB_R + 1.6, r);
  if (face <= 0.0) {
    gl_FragColor = vec4(0.0);
    return;
  }
  vec3 v = p - uLed;
  float d2 = dot(v, v);
  float d = max(sqrt(d2), 0.001);
  float beam = max(0.0, dot(v / d, uLedDir));
  float lens = 0.3 + 0.7 * beam * sqrt(beam);
  float lambert = max(0.0, (uLed.z - FACE_Z + 0.6) / d);
  float grain = 0.84 + 0.16 * noise2(vec2(atan(q.y, q.x) * 180.0, r * 0.6));
  float lit = 1.0 - exp(-420.0 * lens * lambert / (d2 + 10.0) * grain * face);
  vec3 glow = vec3(0.25, 1.0, 0.58) * lit * 0.55;
  vec4 onPaper = inkFor(mix(vec3(1.0), vec3(0.40, 0.84, 0.60), 0.7 * lit), 0.0);
  gl_FragColor = finish(mix(vec4(glow, largest(glow)), onPaper, uLight) * uOn, gl_FragCoord.xy);
}`;

/** The LED itself and the sparks, held back where parts cover them. */
export const LAMP_SHADER = `${GLSL_TURN}${INK}
uniform vec2 uLedVb;
uniform float uLedR;
uniform float uLedFace;
uniform vec4 uSpark[${SPARKS}];
uniform float uSparkHeat[${SPARKS}];
vec4 ledInk(vec2 vb, float px) {
  float d = distance(vb, uLedVb);
  float body = 1.0 - smoothstep(uLedR - 0.6 * px, uLedR + 0.6 * px, d);
  float core = 1.0 - smoothstep(0.32 * uLedR, 0.55 * uLedR + 0.5 * px, d);
  float rim = smoothstep(0.55 * uLedR, uLedR, d);
  vec3 seen = mix(mix(vec3(0.18, 0.70, 0.43), vec3(0.11, 0.52, 0.31), rim), vec3(0.90, 1.0, 0.94), core);
  vec4 dark = vec4(mix(vec3(0.2, 1.0, 0.55), vec3(0.92, 1.0, 0.95), core), 1.0);
  return mix(dark, inkFor(seen, 0.92), uLight) * body * smoothstep(0.02, 0.3, uLedFace) * uOn;
}
vec4 sparkInk(float h, float t) {
  float young = step(0.65, h);
  vec3 tail = mix(vec3(0.78, 0.2, 0.04), vec3(1.0, 0.55, 0.08), smoothstep(0.35, 0.8, h));
  vec3 head = mix(tail, vec3(1.0, 0.74, 0.2), smoothstep(0.55, 0.9, h) * smoothstep(0.5, 1.0, t));
  vec3 seen = mix(head, vec3(1.0, 0.95, 0.82), young * smoothstep(0.8, 1.0, t));
  vec3 dark = mix(vec3(1.0, 0.35, 0.05), vec3(1.0, 0.9, 0.6), young * t) * (0.4 + 0.6 * h);
  return vec4(mix(dark, seen, uLight), 1.0) * 0.88 * smoothstep(0.0, 0.3, t) * smoothstep(0.12, 0.45, h);
}
void main() {
  vec2 vb = viewOf(gl_FragCoord.xy);
  float px = uView.x / uCanvas.x;
  float reach = max(0.35 + 0.6 * px, 1.25 * px) / 2.0;
  vec4 sparks = vec4(0.0);
  for (int i = 0; i < ${SPARKS}; i++) {
    if (uSparkHeat[i] <= 0.0) continue;
    vec2 tail = uSpark[i].zw;
    vec2 streak = uSpark[i].xy - tail;
    float t = clamp(dot(vb - tail, streak) / max(dot(streak, streak), 1e-6), 0.0, 1.0);
    float cover = 1.0 - smoothstep(reach - 0.5 * px, reach + 0.5 * px, distance(vb, tail + t * streak));
    if (cover > 0.0) sparks = over(sparkInk(uSparkHeat[i], t) * cover, sparks);
  }
  vec4 ink = over(sparks, ledInk(vb, px));
  if (ink.a > 0.0) ink *= 1.0 - coverOf(vb, 0.7 * px);
  gl_FragColor = finish(ink, gl_FragCoord.xy);
}`;
