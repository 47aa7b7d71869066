/*
 * Turns a scene record into what a page needs: SVG for each layer at rest, packed turn data, CSS
 * and a report. The record is first packed and prepared without pair tables, then posed over the
 * sampled states to prove a paint order within layers and between them. Only then are opacity
 * slots counted and the pair tables added, and the finished data is prepared a second time to draw
 * the rest pose. The steps depend on this order, because later ones read and write the same packed
 * parts and layers. The result is also stored on the record itself.
 */
import { depthOf } from "../geometry/camera";
import { element } from "../iso/markup";
import { TURN, TURN_CSS } from "../turn";
import type { Cut, PartData, Slots, TurnData } from "../turning/data";
import { MOST_INDEX, packPairs } from "../turning/pair-tables";
import { cameraFor } from "../turning/poses";
import type { PreparedScene, TurnFrame, TurnRun } from "../turning/records";
import { type LayerProof, proveLayers, type StaticItem } from "./layer-proof";
import { type LayerSize, layerElement, partMarkup } from "./markup";
import { groupData, pack, partData, routeData, type VerifyData, verifyData } from "./packing";
import { interlockText, type Margin, type PairLists, pairProver } from "./pair-proof";
import { centreOf } from "./planes";
import type { SceneRecord, TurnPart } from "./records";
import { refuse } from "./refusals";
import { type Poses, type Sampling, samplingOf } from "./states";

export interface BuildOptions {
  /** The recorder's items. */
  statics?: StaticItem[];
  verify?: boolean;
  /** Every pose that the page can reach; without them one turn is swept. */
  poses?: Poses;
  /** Off, parts that interlock keep their best plane instead of ending the build. */
  strict?: boolean;
  fullClouds?: boolean;
}

export interface BuildReport {
  parts: number;
  groups: number;
  layers: ({ name: string; parts: number } & Record<Exclude<keyof PairLists, "free">, number>)[];
  /**
   * The margins below zero, the most negative first.
   */
  tight: Margin[];
  margins: Margin[];
  proofs: LayerProof[];
  seconds: number;
}

export interface TurnBuild {
  svg: Record<string, string>;
  data: TurnData;
  css: string;
  report: BuildReport;
  scene: PreparedScene;
  frames: TurnFrame[];
  /** By "first|second", in the world at rest. */
  planesByName: Map<string, Cut>;
  layerSvg(name: string, size: LayerSize): string;
  verify?: VerifyData;
}

/**
 * Does nothing for an empty list. Otherwise it refuses once with all problems together, under a
 * counted heading: one problem passes "" to `what`, two or more pass "s".
 */
function refuseAll(problems: string[], what: (plural: string) => string) {
  if (problems.length)
    refuse([`${problems.length} ${what(problems.length === 1 ? "" : "s")}`, ...problems].join("\n  "));
}

/** As many slots for faded lines as the part ever shows opacity levels at once. */
function slotsFor(part: TurnPart, packed: PartData, run: TurnRun, sampling: Sampling): Slots | null {
  // Which lines can fade depends on the kind: the bevel of a prism, the rings of a tube, the ribs
  // of the rest. Without them the part needs no slots and the function returns null.
  const faded =
    packed.kind === "prism"
      ? packed.spec.bevel
      : packed.kind === "tube"
        ? packed.spec.rings
        : packed.details?.ribs;
  if (!faded) return null;
  // The trial run gets the full number of slots, so that the count from `emit` is not held down by
  // the slots it is meant to size.
  const roomy = { ...run, slots: { bevel: TURN.levels, ribs: TURN.levels } };
  const frame = TURN.frame(run);
  let need = 1;
  for (const cams of sampling.withTumbles(part.group))
    need = Math.max(need, TURN.emit(roomy, cameraFor(cams, run.group), frame).levels);
  return packed.kind === "prism" ? { bevel: need, ribs: 0 } : { bevel: 0, ribs: need };
}

/** Draws and orders the rest pose from the packed numbers, so that the page's first render changes nothing. */
function atRest(record: SceneRecord, data: TurnData) {
  // Prepared again rather than taken from the caller, whose first preparation saw neither the
  // slots nor the pair tables.
  const scene = TURN.prepare(data, { unit: record.scale });
  const cams = TURN.cams(scene, data.values);
  const frames = scene.runs.map((run) => TURN.emit(run, cameraFor(cams, run.group)));
  const depths = record.parts.map(({ samples }) => depthOf(centreOf(samples), record.P));
  const markup = scene.layers.map((layer) => {
    // Sorting by the depth of each part's centre only gives `order` a starting list; its result is
    // what counts.
    const provisional = [...layer.parts].sort((a, b) => depths[a] - depths[b]);
    layer.rest = TURN.order(layer, frames, cams, provisional, null, scene);
    // The order goes to the prepared layer and, as a copy, to the page data, so the two lists can
    // change apart. This write is why `data` must not be serialized before this function has run.
    const rest = (data.layers[layer.index].rest = [...layer.rest]);
    const parts = rest.map((id) => partMarkup(record.parts[id], scene.runs[id], frames[id]));
    return [layer.name, element("g", { class: "iso-parts", "data-layer": layer.name }, parts)];
  });
  return { scene, frames, svg: Object.fromEntries(markup) as Record<string, string> };
}

export function build(record: SceneRecord, options: BuildOptions = {}): TurnBuild {
  const started = performance.now();
  const { statics = [], strict = true } = options;
  // Part ids start at 0, so MOST_INDEX + 1 parts fit, and the message names the first one too
  // many. Groups get one index fewer.
  if (record.parts.length > MOST_INDEX + 1)
    refuse(`part ${record.parts[MOST_INDEX + 1].name} is one more than a pair record can name`);
  if (record.groups.length > MOST_INDEX)
    refuse(`group ${record.groups[MOST_INDEX].name} is one more than a pair record can name`);
  // Runs parallel to `record.layers`: `members[at]` belongs to layer `at`, and so does `lists[at]`
  // below.
  const members = record.layers.map((layer) => record.parts.filter((part) => part.layer === layer));
  const bare: TurnData = {
    P: pack(record.P),
    groups: record.groups.map(groupData),
    layers: record.layers.map(({ name }, at) => ({ name, parts: members[at].map(({ id }) => id) })),
    parts: record.parts.map(partData),
    routes: record.routes.map(routeData),
  };
  const prepared = TURN.prepare(bare, { unit: record.scale });
  // The proofs pose the groups as they were declared: contacts are told apart by less than packing moves them.
  const exact = record.groups.map((group, at) => ({ ...bare.groups[at], origin: group.origin }));
  const sampling = samplingOf(record, { ...prepared, P: record.P, groups: exact }, options.poses);

  const pairs = pairProver(sampling, options);
  // Proving must come first: `interlocks()` and the margins are read from the same prover
  // afterwards.
  const lists = members.map(pairs.prove);
  // With `strict` off the build goes on past interlocking parts, but layer problems below end it
  // in either case.
  if (strict) refuseAll(pairs.interlocks().map(interlockText), (s) => `pair${s} with no separating plane`);
  const { problems, proofs } = proveLayers(record, statics, sampling);
  refuseAll(problems, (s) => `layer problem${s}`);

  // The slots are written into the packed parts themselves, which `data` shares with `bare`, so
  // this has to happen before the rest pose is prepared.
  for (const [id, packed] of bare.parts.entries()) {
    const slots = slotsFor(record.parts[id], packed, prepared.runs[id], sampling);
    if (slots) packed.spec.slots = slots;
  }
  // Builds a table keyed by layer name from one list of each layer's proof.
  const byLayer = <T>(table: (of: PairLists) => T) =>
    Object.fromEntries(record.layers.map(({ name }, at) => [name, table(lists[at])]));
  const data: TurnData = {
    ...bare,
    planes: byLayer(({ planar }) => packPairs(planar, false)),
    framed: byLayer(({ framed }) => packPairs(framed, true)),
    groupPairs: byLayer(({ groupPairs }) => pack(groupPairs)),
    dynamic: byLayer(({ dynamic }) => dynamic),
    free: byLayer(({ free }) => free),
    skip: byLayer(({ skip }) => skip),
    values: Object.fromEntries(record.groups.map(({ name, kind }) => [name, kind === "free" ? null : 0])),
  };
  const { scene, frames, svg } = atRest(record, data);

  const { margins, planesByName } = pairs;
  // The pair lists are flat, so lengths are divided by the numbers in a record: 5 for planar, 6
  // for framed and group pairs, 2 for dynamic and skipped ones. A planar list of 15 numbers counts
  // as 3 pairs.
  const report: BuildReport = {
    parts: record.parts.length,
    groups: record.groups.length,
    layers: lists.map(({ planar, framed, groupPairs, dynamic, skip }, at) => ({
      name: record.layers[at].name,
      parts: members[at].length,
      planar: planar.length / 5,
      framed: framed.length / 6,
      groupPairs: groupPairs.length / 6,
      dynamic: dynamic.length / 2,
      skip: skip.length / 2,
    })),
    tight: margins.filter(({ margin }) => margin < 0).sort((a, b) => a.margin - b.margin),
    margins,
    proofs,
    seconds: (performance.now() - started) / 1000,
  };
  // Looks at own keys only, so a name such as "toString" is refused like any other unknown layer.
  const layerSvg = (name: string, size: LayerSize) =>
    Object.hasOwn(svg, name) ? layerElement(name, svg[name], size) : refuse(`unknown live layer ${name}`);
  // Building changes the record: a second build replaces both `data` and `built`.
  record.data = data;
  record.built = { svg, data, css: TURN_CSS, report, scene, frames, planesByName, layerSvg };
  if (options.verify) record.built.verify = verifyData(record, statics);
  return record.built;
}
