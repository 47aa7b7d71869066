// Reads a request on its input and prints the faces that it found. Its weights lie beside it.
import { dirname, sep } from "node:path";
import { text } from "node:stream/consumers";
import { setWasmPaths } from "@tensorflow/tfjs-backend-wasm";
import * as tensors from "@tensorflow/tfjs-core";
import * as faceapi from "@vladmandic/face-api/dist/face-api.node-wasm.js";
import sharp from "sharp";
import type { Box, ShotFaces } from "../../../../common/records/shots";
import type { FaceCheck, FaceRequest } from "../faces";
import { drawSheet, type Face } from "./sheet";

/**
 * Pictures are shrunk to fit a square of this many pixels before detection. Boxes come back as
 * shares of the picture, so this size does not show in the results.
 */
const SIDE = 640;
const MIN_CONFIDENCE = 0.5;

async function facesIn(path: string, minArea: number): Promise<Face[]> {
  // The stored orientation is applied here as it is in drawSheet, or the boxes would land
  // elsewhere on the sheet. Dropping alpha and going to sRGB leaves the three channels that the
  // tensor's shape demands.
  const picture = sharp(path).rotate().resize(SIDE, SIDE, { fit: "inside" }).removeAlpha();
  const { data, info } = await picture.toColourspace("srgb").raw().toBuffer({ resolveWithObject: true });
  const pixels = tensors.tensor3d(new Uint8Array(data), [info.height, info.width, 3], "int32");
  const options = new faceapi.SsdMobilenetv1Options({ minConfidence: MIN_CONFIDENCE });
  const found = await faceapi.detectAllFaces(pixels as unknown as faceapi.TNetInput, options);
  // Tensor memory in this backend is not freed by garbage collection.
  pixels.dispose();
  return found
    .map(({ relativeBox: { x, y, width, height } }) => ({ x, y, width, height }))
    .filter(({ width, height }) => width * height >= minArea)
    .sort((a, b) => a.x + a.width / 2 - (b.x + b.width / 2));
}

/** Hair and shoulders belong to a portrait. */
function portraitOf({ x, y, width, height }: Face): Box {
  // Top, left, bottom, right, in thousandths and held inside the frame. A face at x 0.4, y 0.3,
  // 0.1 wide and 0.2 high gives [180, 330, 740, 570].
  const sides = [y - height * 0.6, x - width * 0.7, y + height * 2.2, x + width * 1.7];
  return sides.map((side) => Math.round(Math.min(1, Math.max(0, side)) * 1000)) as Box;
}

function shotOf(faces: Face[], index: number): ShotFaces {
  // The ids follow the order left by facesIn, from left to right by the middle of the face;
  // drawSheet numbers its boxes by the same order.
  const persons = faces.map((face, place) => {
    const middle = face.x + face.width / 2;
    return {
      id: `P${place + 1}`,
      pos: middle < 0.38 ? "左" : middle > 0.62 ? "右" : "中",
      area: Number((face.width * face.height).toFixed(4)),
      portraitBbox: portraitOf(face),
    };
  });
  // The 0 keeps a shot without faces from ending at minus infinity.
  const maxFaceArea = Math.max(0, ...persons.map(({ area }) => area));
  return { shot: index + 1, faceCount: faces.length, persons, maxFaceArea };
}

async function check(): Promise<FaceCheck> {
  const began = Date.now();
  const { paths, minArea }: FaceRequest = JSON.parse(await text(process.stdin));
  // The wasm files and the weights are looked up in the script's own folder. The path has to be
  // set before the backend starts, and it needs its closing separator because file names are
  // appended to it.
  const folder = dirname(process.argv[1]);
  setWasmPaths(folder + sep);
  await tensors.setBackend("wasm");
  await faceapi.nets.ssdMobilenetv1.loadFromDisk(folder);
  const faces: Face[][] = [];
  for (const path of paths) faces.push(await facesIn(path, minArea));
  const sheet = await drawSheet(paths, faces);
  return { shots: faces.map(shotOf), ...sheet, cvMs: Date.now() - began, detector: "SSD MobileNet" };
}

void check().then((found) => process.stdout.write(JSON.stringify(found)));
