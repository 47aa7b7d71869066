// Which shape is nearest at each pixel, by a depth buffer that knows nothing of the painter's order.
import type { AuditShape } from "../../kit/audits/shapes";
import { dot3, len3 } from "../../kit/geometry/vectors";
import type { TurnCamera } from "../../kit/turning/poses";
import { meshOf } from "./meshes";
import { SCALE } from "./stage";

/** For each pixel, row by row from the top: the identity of what is there, or 0. */
export type Identities = Uint16Array;

export interface Mesh {
  id: number;
  buffer: WebGLBuffer;
  corners: number;
  /** How far it reaches from the origin of its group. */
  reach: number;
}

export const colourOf = (id: number) => [id & 255, id >> 8, 0];

export function identitiesOf(rgba: Uint8Array | Uint8ClampedArray): Identities {
  const ids = new Uint16Array(rgba.length / 4);
  for (let i = 0; i < ids.length; i++)
    if (rgba[4 * i + 3] === 255) ids[i] = rgba[4 * i] | (rgba[4 * i + 1] << 8);
  return ids;
}

const VERTEX = "attribute vec4 p; uniform mat4 rows; void main() { gl_Position = p * rows; }";
const FRAGMENT =
  "precision mediump float; uniform vec3 colour; void main() { gl_FragColor = vec4(colour / 255.0, 1.0); }";

export function depthBuffer(width: number, height: number) {
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  canvas.dataset.check = "order";
  const gl = canvas.getContext("webgl", { antialias: false });
  if (!gl) throw new Error("this browser has no WebGL for the depth buffer");
  const program = gl.createProgram();
  for (const [kind, source] of [
    [gl.VERTEX_SHADER, VERTEX],
    [gl.FRAGMENT_SHADER, FRAGMENT],
  ] as const) {
    const shader = gl.createShader(kind)!;
    gl.shaderSource(shader, source);
    gl.compileShader(shader);
    gl.attachShader(program, shader);
  }
  gl.linkProgram(program);
  gl.useProgram(program);
  const [rows, colour] = ["rows", "colour"].map((name) => gl.getUniformLocation(program, name));
  const position = gl.getAttribLocation(program, "p");
  gl.enableVertexAttribArray(position);
  gl.enable(gl.DEPTH_TEST);
  gl.disable(gl.DITHER);

  return {
    mesh(id: number, shapes: readonly AuditShape[]): Mesh {
      const corners = shapes.flatMap(meshOf);
      const buffer = gl.createBuffer();
      gl.bindBuffer(gl.ARRAY_BUFFER, buffer);
      gl.bufferData(gl.ARRAY_BUFFER, new Float32Array(corners.flat()), gl.STATIC_DRAW);
      return {
        id,
        buffer,
        corners: corners.length,
        reach: corners.reduce((most, p) => Math.max(most, len3(p)), 0),
      };
    },

    /** No face is culled: the picture is a mirror image, and the meshes are wound either way. */
    draw(posed: [Mesh, TurnCamera][], world: TurnCamera): Identities {
      const far = posed.reduce((most, [{ reach }, { t }]) => Math.max(most, reach + len3(t)), 0) + 1;
      const [across, down] = [(2 * SCALE) / width, (2 * SCALE) / height];
      gl.clear(gl.COLOR_BUFFER_BIT | gl.DEPTH_BUFFER_BIT);
      for (const [{ id, buffer, corners }, { m, ox, oy, V, t }] of posed) {
        // Clip y runs down, so the rows are read back from the top.
        gl.uniformMatrix4fv(rows, false, [
          ...[...m.slice(0, 3).map((value) => value * across), ox * across - 1],
          ...[...m.slice(3, 6).map((value) => value * down), oy * down - 1],
          ...[...V, dot3(t, world.V)].map((value) => -value / far),
          ...[0, 0, 0, 1],
        ]);
        gl.uniform3fv(colour, colourOf(id));
        gl.bindBuffer(gl.ARRAY_BUFFER, buffer);
        gl.vertexAttribPointer(position, 3, gl.FLOAT, false, 0, 0);
        gl.drawArrays(gl.TRIANGLES, 0, corners);
      }
      const rgba = new Uint8Array(width * height * 4);
      gl.readPixels(0, 0, width, height, gl.RGBA, gl.UNSIGNED_BYTE, rgba);
      // An empty picture would agree with every order.
      if (gl.isContextLost()) throw new Error("the depth buffer lost its WebGL context");
      return identitiesOf(rgba);
    },
  };
}
