// ---- 3-D: the pictures on the objects, and the light around them ----
import * as THREE from "three";
import { fillBox, fillDisc, SERIF, surface, withStops } from "./layers";

/**
 * Only colours are tagged as sRGB. Relief and other data stay untagged, so that their values are
 * used as painted; spreading `false` adds no property.
 */
function painted(
  width: number,
  height: number,
  isColour: boolean,
  paint: (on: CanvasRenderingContext2D) => void,
) {
  const on = surface(width, height);
  paint(on);
  return Object.assign(new THREE.CanvasTexture(on.canvas), isColour && { colorSpace: THREE.SRGBColorSpace });
}

export const environmentTexture = () =>
  painted(1024, 512, true, (on) => {
    fillBox(
      on,
      withStops(
        on.createLinearGradient(0, 0, 0, 512),
        [0, "#5a4630"],
        [0.45, "#1c140c"],
        [0.55, "#2a1d10"],
        [1, "#4a3520"],
      ),
    );
    // The filter is set after the gradient, so it softens just the bright boxes that follow. They
    // are what the metal has to reflect.
    on.filter = "blur(24px)";
    fillBox(on, "#fff4e0", 330, 10, 360, 110);
    fillBox(on, "#ffdca8", 40, 140, 220, 200);
    fillBox(on, "#ffe6bf", 560, 150, 160, 170);
    fillBox(on, "#b08a55", 780, 170, 220, 150);
  });

export const reedingTexture = () =>
  painted(2048, 32, false, (on) => {
    // Strips of 4 pixels alternate: light where x divides by 8, dark in between. That makes 256
    // ridges around the rim.
    for (let x = 0; x < 2048; x += 4) fillBox(on, x % 8 ? "#555" : "#ddd", x, 0, 4, 32);
  });

/**
 * The last stop lies at radius 128, the middle of the sides, and the corners beyond it take the
 * same transparency, so the square plane shows no edge.
 */
export const shadowTexture = () =>
  painted(256, 256, false, (on) =>
    fillBox(
      on,
      withStops(
        on.createRadialGradient(128, 128, 10, 128, 128, 128),
        [0, "rgba(0,0,0,0.85)"],
        [1, "transparent"],
      ),
    ),
  );

/** A face of the coin: its colours, or its relief, in which lighter is higher. */
export const faceCanvas = (glyph: string, bump: boolean) =>
  painted(1024, 1024, !bump, (on) => {
    function ring(radius: number, lineWidth: number, strokeStyle: string) {
      Object.assign(on, { lineWidth, strokeStyle }).beginPath();
      on.arc(512, 512, radius, 0, 2 * Math.PI);
      on.stroke();
    }
    // In the relief the ground is middle grey, and the rings, beads and glyph are lighter, so they
    // stand out from it.
    fillBox(
      on,
      bump
        ? "#808080"
        : withStops(on.createRadialGradient(400, 380, 60, 512, 512, 560), [0, "#F3D693"], [1, "#B28640"]),
    );
    ring(470, 46, bump ? "#e8e8e8" : "#E9C982");
    ring(400, 8, bump ? "#c8c8c8" : "#9C7432");
    // The 72 beads, one every 5 degrees, reach from radius 425 to 439 and so sit clear between the
    // two rings.
    for (let i = 0; i < 72; i++) {
      const angle = (i / 72) * 6.283;
      fillDisc(on, bump ? "#d0d0d0" : "#A67C36", 512 + 432 * Math.cos(angle), 512 + 432 * Math.sin(angle), 7);
    }
    // The page's language is passed on because it can decide which form of a Han character the
    // font supplies.
    Object.assign(on, {
      font: `900 520px ${SERIF}`,
      textAlign: "center",
      textBaseline: "middle",
      lang: document.documentElement.lang,
    });
    Object.assign(on, { fillStyle: bump ? "#f4f4f4" : "#8E6A2C" }).fillText(glyph, 512, 540);
    // The pale copy, 8 pixels up and left, is a painted highlight. The relief leaves it out, since
    // there it would count as height.
    if (!bump) Object.assign(on, { fillStyle: "#F8E2A8", globalAlpha: 0.45 }).fillText(glyph, 504, 532);
  });

/** The places of each face's pips on a grid of three by three, counted in rows from 0. */
const PIPS = ["4", "08", "048", "0268", "02468", "023568"];

export function dieFace(n: number) {
  const map = painted(512, 512, true, (on) => {
    fillBox(
      on,
      withStops(on.createRadialGradient(200, 180, 40, 256, 256, 380), [0, "#FBF6EA"], [1, "#D9CFBA"]),
    );
    // The digit's remainder by 3 is the column and its quotient the row: place 5 lands at x = 384,
    // y = 256. The face number must lie between 1 and 6.
    for (const place of [...PIPS[n - 1]].map(Number)) {
      fillDisc(
        on,
        n === 1 || n === 4 ? "#8E2A1F" : "#1D1A16",
        128 + 128 * (place % 3),
        128 + 128 * Math.floor(place / 3),
        n === 1 ? 70 : 44,
      );
    }
  });
  return new THREE.MeshPhysicalMaterial({
    map,
    metalness: 0,
    roughness: 0.32,
    clearcoat: 0.6,
    clearcoatRoughness: 0.25,
  });
}
