// What the two turning builds do alike: static layers, the audits' flags, and the page's name and summary.
import { type AllowPair, type AuditRecorder, auditOrExit, type ItemInput } from "../../kit/audit";
import { groupSvg, type PageOptions } from "../../kit/iso-kit";
import { type OrbitOptions, orbitOrExit } from "../../kit/turn-audit";
import type { TurnBuild, TurnScene } from "../../kit/turn-build";
import { hasFlag, writePage } from "../shared/page";

const ONLY = "--only=";

export const verify = hasFlag("--verify");

/** A static item, whose shapes are solids of the audit under its name. */
export function putStill(R: AuditRecorder, item: ItemInput & Required<Pick<ItemInput, "name" | "shapes">>) {
  const shapes = item.shapes.map((shape) => R.solid({ ...shape, name: R.nameFor(item.name) }));
  R.put({ layer: "back", ...item, shapes });
}

export const withMaterial = (material: string, svg: string) => groupSvg(svg, { "data-mat": material });

/** The items of a settled layer, far to near. */
export const itemsOf = (R: AuditRecorder, layer: string) =>
  R.items
    .filter((item) => item.layer === layer)
    .sort((a, b) => a.key - b.key)
    .map(({ svg }) => svg)
    .join("");

export const staticLayer = (R: AuditRecorder, layer: string, size: { width: number; height: number }) =>
  `<svg class="iso-svg iso-layer" viewBox="0 0 ${size.width} ${size.height}" aria-hidden="true">${itemsOf(R, layer)}</svg>`;

/** Both audits, if the command line asks for them. */
export function auditsOrExit(
  T: TurnScene,
  R: AuditRecorder,
  motions: Pick<OrbitOptions, "sweep" | "clips"> & { crowd: AllowPair[] },
) {
  auditOrExit(R, T.P, { crowd: motions.crowd });
  orbitOrExit(T, R, T.P, {
    ...motions,
    quick: hasFlag("--quick"),
    only: process.argv
      .find((word) => word.startsWith(ONLY))
      ?.slice(ONLY.length)
      .split(","),
    log: hasFlag("--verbose") ? (line) => console.log(`  … ${line}`) : null,
  });
}

export const verifyLine = (out: TurnBuild) =>
  out.verify ? `globalThis.__isoVerify = ${JSON.stringify(out.verify)};\n` : "";

export const layerCounts = ({ report }: TurnBuild) =>
  report.layers.map(({ name, planar, dynamic }) => `${name}: ${planar} planes, ${dynamic} dynamic`);

export function publish(name: string, page: Omit<PageOptions, "theme">, summary: string[]) {
  const { file, kb } = writePage(verify ? `${name}-verify` : name, page);
  console.log([`wrote ${file}`, `${kb} KB`, ...summary].join(" · "));
}
