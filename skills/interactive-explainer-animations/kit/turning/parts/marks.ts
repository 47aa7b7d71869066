/*
 * Places a part's flat drawings and dots for one pose: their points go through the camera, and
 * their opacity follows how far their normals face the viewer.
 */
import { fadeOf, rounded } from "../../geometry/numbers";
import { dot3 } from "../../geometry/vectors";
import { setMatrix, setTranslation, switches } from "../paths";
import { imageOf, screenOf, type TurnCamera } from "../poses";
import type { RunBase, TurnFrame } from "../records";

/** The flat drawings and the dots that ride on a part, fading as they turn away. */
export function emitMarks({ planes, dots, role }: RunBase, cam: TurnCamera, frame: TurnFrame) {
  for (const [j, { o, u, v, n, fade, billboard }] of planes.entries()) {
    const at = role.plane0 + j;
    const [x, y] = screenOf(cam, o);
    frame.o[at] = rounded(fadeOf(dot3(n, cam.V), fade), 2);
    if (billboard) setTranslation(frame, at, x, y);
    else setMatrix(frame, at, [...imageOf(cam, u), ...imageOf(cam, v), x, y]);
  }
  for (const [j, { p, n, fade }] of dots.entries()) {
    const at = role.c0 + j;
    [frame.cx[at], frame.cy[at]] = screenOf(cam, p);
    // A dot without a normal does not fade by angle, but detail still dims it.
    frame.o[at] = rounded((n ? fadeOf(dot3(n, cam.V), fade) : 1) * switches.detail, 2);
  }
}
