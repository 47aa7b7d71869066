import { freeFilmName } from "../../../common/film-names";
import { videoRefKey } from "../../../common/models/references";
import { statesOf } from "../../../common/planning/long/voice-roles";
import { renamer } from "../../../common/renamed-ids";
import type { Fields } from "../../../common/values";
import type { Canvas } from "../core/canvas";
import { fieldsWhere } from "../core/fields";
import { timeMark } from "../core/lookups";
import { setFields } from "../core/set-fields";
import type { CanvasEdge, CanvasNode, Reference } from "../core/types";
import { layEdge } from "./laying";

/** The original keeps its film, and the pictures that it has paid for. */
const NOT_COPIED = ["masterId", "stitchedAt", "review", "recoveryIds", "filmOrder"];

/**
 * Media come along as the copy's own references. Words, a subject's pictures as they are, and media that are still being
 * made only come over an edge.
 */
function feed(
  canvas: Canvas,
  copy: CanvasNode,
  id: string,
  copies: Map<string, CanvasNode>,
  edges: CanvasEdge[],
) {
  const wires = edges
    .filter(({ to, lineage }) => to === id && !lineage)
    .map(({ from, hidden }) => ({ from, hidden, source: copies.get(from) ?? canvas.nodeById(from) }));
  const feeding = wires.flatMap(({ source, hidden }) => (source ? { source, hidden } : []));
  const media = copy.type === "video" ? ["image", "video", "audio"] : [copy.type];
  const cameAlong = new Set(copy.references.map((reference) => reference.id));
  const linked = feeding.filter(({ source }) =>
    media.includes(source.type)
      ? !cameAlong.has(source.id)
      : ["text", "table", "subject"].includes(source.type),
  );
  // Prompts may count the pictures, and others that are connected later come behind these.
  if (!copy.videoRefOrder?.length) {
    const own = copy.references.filter(({ kind = "image" }) => kind === "image");
    const fed = wires.flatMap(({ from, source }) => {
      // In another project there may be only the picture that came along.
      if (!source) return own.filter((one) => one.id === from || one.subjectId === from);
      return ["image", "subject"].includes(source.type) ? (source.members ?? [{ id: source.id }]) : [];
    });
    copy.videoRefOrder = [...new Set([...fed, ...own].map(({ id }) => videoRefKey({ id })))];
  }
  for (const { source, hidden } of linked) layEdge(canvas, source, copy, { hidden });
  const members = new Set(linked.flatMap(({ source }) => source.members?.map((member) => member.id) ?? []));
  copy.references = copy.references.filter((one) => !members.has(one.id));
}

/**
 * Whatever a copy tells of nodes that were copied along, it tells of their copies: it would else be made from the
 * originals, or overwrite them.
 */
function nameCopies(copies: Map<string, CanvasNode>) {
  // A photo in a copied film may come to show another picture than in the first.
  const photos = [...copies.values()].flatMap(({ references = [] }) => references.filter(({ of }) => of));
  const stamp = timeMark();
  const ids = [...copies].map(([original, { id }]) => [original, id] as const);
  const renamed = renamer(new Map([...ids, ...photos.map(({ id }) => [id, `${id}-${stamp}`] as const)]));
  for (const [original, copy] of copies) {
    const { id, parentId, copyOf = [], ...fields } = copy;
    const told = renamed(fields);
    // The words that an agent has written there are still its own.
    const state = statesOf(fields.prompt).indexOf(fields.agentPrompt!);
    if (state >= 0) told.agentPrompt = statesOf(told.prompt)[state];
    setFields(copy, { ...told, copyOf: [original, ...copyOf] });
  }
}

export function installPlannerCopies(canvas: Canvas) {
  const marks = fieldsWhere(canvas, ({ fate }) => fate === "ofPlan");
  const isPlanned = (node: CanvasNode) => marks.some((mark) => node[mark]);
  canvas.hooks.copied.add((copies, edges) => {
    nameCopies(copies);
    const made = [...copies.values()];
    const groups = new Set(
      made.filter((node) => canvas.isGroup(node) && isPlanned(node)).map(({ id }) => id),
    );
    const isInside = (node: CanvasNode) => groups.has(node.parentId ?? "");
    const ordered = made.filter(
      (node) => ["image", "video", "audio"].includes(node.type) && !isPlanned(node) && !isInside(node),
    );
    // Where a film still has its own storyboard, one that is copied is another text, and with its clips another film.
    const films = new Map<string | undefined, string>();
    for (const { filmed: { film } = {} } of made) {
      const hasOwn = canvas.state.nodes.some((node) => node.filmed?.film === film && !made.includes(node));
      if (!film || !hasOwn) continue;
      const isWhole = made.some(({ segment_group }) => segment_group === film);
      films.set(film, isWhole ? freeFilmName(film, canvas.state.nodes) : "");
    }
    for (const node of made) {
      const { filmed, segment_group } = node;
      if (filmed) node.filmed = { ...filmed, film: films.get(filmed.film) ?? filmed.film };
      if (films.has(segment_group)) node.segment_group = films.get(segment_group);
      // These titles name a place in the plan, and prompts quote them.
      if (isInside(node) && isPlanned(node)) node.title = node.title?.replace(/ 副本$/, "");
      for (const mark of marks.filter((name) => node[name])) {
        if (groups.has(node.id) || isInside(node))
          for (const name of NOT_COPIED) delete (node[mark] as Fields)[name];
        else delete node[mark];
      }
    }
    for (const [id, copy] of copies) if (ordered.includes(copy)) feed(canvas, copy, id, copies, [...edges]);
    // A copied film draws its own pictures and finds its own voices: the old ones would go to the model beside them.
    for (const { from, to } of edges) {
      const [source, shot] = [copies.get(from), copies.get(to)];
      if (!shot || !isInside(shot)) continue;
      const isOwn = source !== undefined && isInside(source);
      const isOld = ({ id, kind, viaPrompt }: Reference) =>
        viaPrompt && id === (source?.id ?? from) && (isOwn || kind === "audio");
      shot.references = shot.references.filter((reference) => !isOld(reference));
    }
    // A shot gets its frame and its line over edges.
    for (const { from, to, hidden, lineage } of [...edges]) {
      const [source, target] = [copies.get(from), copies.get(to)];
      if (source && target && isInside(source) && isInside(target))
        layEdge(canvas, source, target, { hidden, lineage });
    }
  });
}
