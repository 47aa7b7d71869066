/**
 * The view into an equirectangular picture from the centre of its sphere: one full-surface quad whose fragment shader
 * does the projection.
 */

export interface PanoramaCamera {
  /** Radians; positive turns to the left. */
  yaw: number;
  /** Radians; positive looks up. */
  pitch: number;
  /** The vertical field of view in degrees. */
  fov: number;
}

/**
 * What createPanoramaGl sets up and the other functions share. Only textureReady changes
 * afterwards: pushTextureToGl sets it, and drawPanorama draws nothing while it is false.
 */
export interface PanoramaView {
  gl: WebGLRenderingContext;
  program: WebGLProgram;
  buffer: WebGLBuffer;
  texture: WebGLTexture;
  uniforms: Record<"tex" | "yaw" | "pitch" | "fov" | "aspect", WebGLUniformLocation | null>;
  textureReady: boolean;
}

/** A texture that repeats must have sides that are powers of two. */
const PANO_MAX_TEXTURE = 4096;

/**
 * Hands the corner positions on as they are, so vUv runs from -1 to 1 across the surface in both
 * directions.
 */
const PANO_VERT = `
attribute vec2 aPos;
varying vec2 vUv;
void main() {
  vUv = aPos;
  gl_Position = vec4(aPos, 0.0, 1.0);
}`;

/**
 * Each pixel sends a ray from the centre along -z. Pitch is applied before yaw; the other way
 * round the horizon would tilt as the camera turns. The direction then becomes a longitude u and a
 * latitude v. With both angles at 0 the middle pixel reads u = 0.5, v = 0.5, the centre of the
 * picture; a yaw of 90 degrees moves it to u = 0.25, a quarter to the left. The texture is
 * uploaded with its top row first, hence 1.0 - v.
 */
const PANO_FRAG = `
precision highp float;
varying vec2 vUv;
uniform sampler2D uTex;
uniform float uYaw;
uniform float uPitch;
uniform float uFov;
uniform float uAspect;
const float PI = 3.14159265359;
void main() {
  float t = tan(uFov / 2.0);
  vec3 ray = normalize(vec3(vUv.x * t * uAspect, vUv.y * t, -1.0));
  vec3 tilted = vec3(
    ray.x,
    cos(uPitch) * ray.y - sin(uPitch) * ray.z,
    sin(uPitch) * ray.y + cos(uPitch) * ray.z
  );
  vec3 turned = vec3(
    cos(uYaw) * tilted.x + sin(uYaw) * tilted.z,
    tilted.y,
    -sin(uYaw) * tilted.x + cos(uYaw) * tilted.z
  );
  float u = atan(turned.x, -turned.z) / (2.0 * PI) + 0.5;
  float v = asin(clamp(turned.y, -1.0, 1.0)) / PI + 0.5;
  gl_FragColor = texture2D(uTex, vec2(u, 1.0 - v));
}`;

/**
 * Throws with the compiler's log, after deleting the shader that failed.
 */
function compilePanoShader(gl: WebGLRenderingContext, type: number, source: string): WebGLShader {
  const shader = gl.createShader(type) as WebGLShader;
  gl.shaderSource(shader, source);
  gl.compileShader(shader);
  if (gl.getShaderParameter(shader, gl.COMPILE_STATUS)) return shader;
  const log = gl.getShaderInfoLog(shader);
  gl.deleteShader(shader);
  throw new Error(log || "shader compile failed");
}

function linkPanoProgram(gl: WebGLRenderingContext): WebGLProgram {
  const program = gl.createProgram() as WebGLProgram;
  const shaders = [
    compilePanoShader(gl, gl.VERTEX_SHADER, PANO_VERT),
    compilePanoShader(gl, gl.FRAGMENT_SHADER, PANO_FRAG),
  ];
  for (const shader of shaders) gl.attachShader(program, shader);
  gl.linkProgram(program);
  // An attached shader is only marked here and goes together with the program, so disposePanorama
  // need not know of the shaders.
  for (const shader of shaders) gl.deleteShader(shader);
  if (!gl.getProgramParameter(program, gl.LINK_STATUS)) {
    throw new Error(gl.getProgramInfoLog(program) || "link failed");
  }
  return program;
}

/**
 * The buffer binding and the attribute layout are set once here and stay in force, which is why
 * drawPanorama does not repeat them. The drawing buffer is preserved so that the surface can still
 * be copied after the draw call.
 */
export function createPanoramaGl(canvas: HTMLCanvasElement): PanoramaView {
  const gl = canvas.getContext("webgl", { antialias: true, preserveDrawingBuffer: true, alpha: true });
  if (!gl) throw new Error("WebGL 不可用");
  const program = linkPanoProgram(gl);
  const buffer = gl.createBuffer() as WebGLBuffer;
  gl.bindBuffer(gl.ARRAY_BUFFER, buffer);
  // Two triangles that cover the whole surface; drawPanorama counts on these six corners.
  gl.bufferData(
    gl.ARRAY_BUFFER,
    new Float32Array([-1, -1, 1, -1, -1, 1, -1, 1, 1, -1, 1, 1]),
    gl.STATIC_DRAW,
  );
  const position = gl.getAttribLocation(program, "aPos");
  gl.enableVertexAttribArray(position);
  gl.vertexAttribPointer(position, 2, gl.FLOAT, false, 0, 0);
  const texture = gl.createTexture() as WebGLTexture;
  gl.bindTexture(gl.TEXTURE_2D, texture);
  // Across, the picture closes on itself, so filtering at the seam may blend both edges. Downwards
  // it must not, or one pole would take colour from the other.
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_S, gl.REPEAT);
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_T, gl.CLAMP_TO_EDGE);
  // The default filter wants mipmaps, and without them the texture would read as black.
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.LINEAR);
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MAG_FILTER, gl.LINEAR);
  const at = (name: string) => gl.getUniformLocation(program, name);
  const uniforms = {
    tex: at("uTex"),
    yaw: at("uYaw"),
    pitch: at("uPitch"),
    fov: at("uFov"),
    aspect: at("uAspect"),
  };
  return { gl, program, buffer, texture, uniforms, textureReady: false };
}

/**
 * Rounds to the nearest power by exponent: 3000 becomes 4096, 1400 becomes 1024, and 8192 is held
 * at 4096. The changed proportions do no harm, as the shader reads by fractions of the width and
 * height.
 */
const powerOfTwo = (size: number) =>
  Math.min(PANO_MAX_TEXTURE, 2 ** Math.round(Math.log2(Math.max(1, size))));

/** The picture as a texture can take it; nothing for one without a size. */
export function buildPanoramaSource(image: HTMLImageElement): HTMLCanvasElement | undefined {
  const { naturalWidth, naturalHeight } = image;
  const source = document.createElement("canvas");
  const context = source.getContext("2d");
  if (!naturalWidth || !naturalHeight || !context) return undefined;
  source.width = powerOfTwo(naturalWidth);
  source.height = powerOfTwo(naturalHeight);
  context.drawImage(image, 0, 0, source.width, source.height);
  return source;
}

/** Hands the view its picture; false when it cannot take it. */
export function pushTextureToGl(view: PanoramaView, source: TexImageSource): boolean {
  const { gl, texture } = view;
  // Reset first, so that a failed upload does not leave the view marked as ready from an earlier
  // one.
  view.textureReady = false;
  if (gl.isContextLost()) return false;
  try {
    gl.bindTexture(gl.TEXTURE_2D, texture);
    gl.pixelStorei(gl.UNPACK_FLIP_Y_WEBGL, false);
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, gl.RGBA, gl.UNSIGNED_BYTE, source);
    view.textureReady = true;
  } catch {
    // A picture whose pixels may not be read.
  }
  return view.textureReady;
}

/** Draws what the camera sees, at the size that the surface has. */
export function drawPanorama(
  { gl, program, texture, uniforms, textureReady }: PanoramaView,
  camera: PanoramaCamera,
) {
  if (!textureReady) return;
  const { drawingBufferWidth: width, drawingBufferHeight: height } = gl;
  // Read from the buffer on each draw, so a surface that was resized in between is filled
  // correctly.
  gl.viewport(0, 0, width, height);
  gl.useProgram(program);
  gl.activeTexture(gl.TEXTURE0);
  gl.bindTexture(gl.TEXTURE_2D, texture);
  gl.uniform1i(uniforms.tex, 0);
  gl.uniform1f(uniforms.yaw, camera.yaw);
  gl.uniform1f(uniforms.pitch, camera.pitch);
  // Only the fov comes in degrees; yaw and pitch are radians already.
  gl.uniform1f(uniforms.fov, (camera.fov * Math.PI) / 180);
  gl.uniform1f(uniforms.aspect, width / Math.max(1, height));
  gl.drawArrays(gl.TRIANGLES, 0, 6);
}

/** Gives everything back; a page can hold only a few contexts. */
export function disposePanorama({ gl, program, buffer, texture }: PanoramaView) {
  gl.deleteTexture(texture);
  gl.deleteBuffer(buffer);
  gl.deleteProgram(program);
  // Frees the context at once instead of whenever the surface is collected. The view cannot be
  // used after this.
  gl.getExtension("WEBGL_lose_context")?.loseContext();
}
