// Holds the order in which a page paints its parts against a depth buffer.
import type { VerifyData } from "../../kit/compiler/packing";
import type { TurnCamera } from "../../kit/turning/poses";
import { colourOf, depthBuffer, type Identities, identitiesOf, type Mesh } from "./depth-buffer";
import { figureOf, penOf, regionOf, SCALE, type State } from "./stage";

export interface Mismatch {
  /** What the page shows, and what is nearer. */
  painter: string;
  truth: string;
  /**
   * Counts the middles of blocks that are uniform in both pictures, so it is less than the whole
   * overlap.
   */
  px: number;
}

const verifyData = () => (window as { __isoVerify?: VerifyData }).__isoVerify;

function prepared(verify: VerifyData) {
  const figure = figureOf();
  // The meshes are uploaded once and serve every later check. An identity is an index into
  // `names`, whose entry 0 stands for nothing: after 3 live parts the first static has identity 4.
  const buffer = depthBuffer(figure.w, figure.h);
  // Live parts have the identities from 1, statics those after them.
  const parts = verify.parts.map(({ shapes, group }, i) => ({ group, mesh: buffer.mesh(i + 1, shapes) }));
  const statics = verify.statics.map(({ shapes, rank }, i) => ({
    rank,
    mesh: buffer.mesh(parts.length + i + 1, shapes),
  }));
  const { world } = figure.C.cams();
  // Without a rank each static is compared with its own, so all of them pass.
  const still = (rank?: number) =>
    statics
      .filter((one) => one.rank === (rank ?? one.rank))
      .map(({ mesh }): [Mesh, TurnCamera] => [mesh, world]);
  // The place in this list is taken as the rank, so the recorded ranks must count the static
  // layers in this same order. Their pictures are drawn once, from the meshes and not from the
  // page's paths.
  const stills = figure.svgs.filter((svg) => !figure.live.includes(svg));
  return {
    figure,
    buffer,
    parts,
    statics,
    still,
    names: ["", ...[...verify.parts, ...verify.statics].map(({ name }) => name)],
    staticPictures: new Map(stills.map((svg, rank) => [svg, buffer.draw(still(rank), world)])),
    pen: penOf(figure.w, figure.h),
  };
}

/**
 * Set by `prepare`, which must have returned something other than null before `check` or
 * `footprint` is called.
 */
let oracle: ReturnType<typeof prepared>;

/** Null for a page that was built without its shapes. */
export function prepare() {
  const verify = verifyData();
  if (!verify) return null;
  oracle = prepared(verify);
  const { parts, statics, figure } = oracle;
  return {
    parts: parts.filter(({ mesh }) => mesh.corners).length,
    statics: statics.length,
    w: figure.w,
    h: figure.h,
  };
}

/** The parts of a layer that take part, as they stand in the document. Items have no shapes, and do not. */
function partsOf(svg: SVGSVGElement) {
  // Document order is painting order, and `data-p` is the index into `parts`, one less than the
  // identity.
  return [...svg.querySelectorAll<SVGGElement>("[data-p]")]
    .map((element) => ({ element, ...oracle.parts[Number(element.dataset.p)] }))
    .filter(({ element, mesh }) => mesh.corners && getComputedStyle(element).display !== "none");
}

function posed(): [Mesh, TurnCamera][] {
  const cams = oracle.figure.C.cams();
  // A group without a camera of its own stands in the world. The cameras are those of the moment,
  // so the state must be set first.
  return oracle.figure.live.flatMap(partsOf).map(({ mesh, group }) => [mesh, cams[group] ?? cams.world]);
}

function painted(svg: SVGSVGElement, reverse: boolean): Identities {
  const { pen, figure } = oracle;
  // From the screen back to the layer's own units, then up to the picture's pixels. Each fill's
  // own matrix is put behind it below.
  const toPicture = new DOMMatrix().scale(SCALE).multiply(svg.getScreenCTM()!.inverse());
  pen.reset();
  for (const { element, mesh } of reverse ? partsOf(svg).reverse() : partsOf(svg)) {
    // Identity 300 is painted as rgb(44,1,0) and read back as 44 + 256. Blended pixels along
    // outlines can read as some other identity, which the block test in `mismatches` leaves out.
    pen.fillStyle = `rgb(${colourOf(mesh.id)})`;
    for (const fill of element.querySelectorAll<SVGPathElement>(".iso-fill,.tb-body")) {
      pen.setTransform(toPicture.multiply(fill.getScreenCTM()!));
      pen.fill(new Path2D(fill.getAttribute("d") ?? ""));
    }
  }
  return identitiesOf(pen.getImageData(0, 0, figure.w, figure.h).data);
}

function stacked(pictures: Identities[]): Identities {
  const all = new Uint16Array(oracle.figure.w * oracle.figure.h);
  // Later pictures lie on top, and a 0 lets the one below show through.
  for (const picture of pictures) for (let i = 0; i < all.length; i++) all[i] = picture[i] || all[i];
  return all;
}

/** Only pixels whose 5 × 5 block is one identity in both pictures count: along outlines the two always differ a little. */
function mismatches(
  shown: Identities,
  nearest: Identities,
  counts: (painter: number, truth: number) => boolean,
): Mismatch[] {
  const { figure, names } = oracle;
  const five = [-2, -1, 0, 1, 2];
  const block = five.flatMap((dy) => five.map((dx) => dy * figure.w + dx));
  const found = new Map<number, Mismatch>();
  for (let i = 0; i < shown.length; i++) {
    const painter = shown[i];
    const truth = nearest[i];
    // Where either picture is empty there is no order to compare.
    if (painter === truth || !painter || !truth) continue;
    if (
      !block.every((by) => shown[i + by] === painter && nearest[i + by] === truth) ||
      !counts(painter, truth)
    )
      continue;
    // Both identities are below `names.length`, so no two pairs share a key: with 10 names, 3 over
    // 7 is 37.
    const key = painter * names.length + truth;
    if (!found.has(key)) found.set(key, { painter: names[painter], truth: names[truth], px: 0 });
    found.get(key)!.px++;
  }
  return [...found.values()].sort((a, b) => b.px - a.px);
}

export function check(state: State, { reverse = false } = {}) {
  const { figure, buffer, parts, still, staticPictures } = oracle;
  // The state comes first, because the matrices, the cameras and the runs below are all read from
  // the figure as it then stands.
  const { forced } = figure.C.set(state);
  const { world } = figure.C.cams();
  const { runs } = figure.C.scene();
  const pictures = new Map(figure.live.map((svg) => [svg, painted(svg, reverse)]));
  const isLive = (id: number) => id <= parts.length;
  // Neighbouring chunks of a cable are drawn into each other on purpose.
  const joined = (a: number, b: number) => {
    // Only live identities get here, and identity 4 is run 3, so the runs must be in the order of
    // the recorded parts.
    const [one, other] = [runs[a - 1].part, runs[b - 1].part];
    return (
      one.kind === "tube" &&
      other.kind === "tube" &&
      one.spec.route === other.spec.route &&
      Math.abs(a - b) === 1
    );
  };
  // `svgs` must run from the back layer to the front one. In this picture only pairs of a live
  // part and a static count, as live pairs are judged without the statics.
  const whole = stacked(figure.svgs.map((svg) => pictures.get(svg) ?? staticPictures.get(svg)!));
  return {
    live: mismatches(stacked([...pictures.values()]), buffer.draw(posed(), world), (a, b) => !joined(a, b)),
    layers: mismatches(
      whole,
      buffer.draw([...posed(), ...still()], world),
      (a, b) => isLive(a) !== isLive(b),
    ),
    stats: { forced },
  };
}

/** Where the depth buffer shows a part. */
export function footprint(state: State, name: string) {
  const { figure, buffer, names } = oracle;
  if (!names.includes(name)) throw new Error(`no part is named ${name}`);
  figure.C.set(state);
  // Only live parts are drawn, so a static in front takes nothing away, and the name of a static
  // gives 0 pixels. The comparison runs on the full identity, before anything is stored as a byte.
  const { n, box } = regionOf(
    Uint8Array.from(buffer.draw(posed(), figure.C.cams().world), (id) => Number(names[id] === name)),
    figure.w,
  );
  return { px: n, box };
}
