import { KELVO_CATALOG } from "../../../common/models/catalogue";
import { isOwnPhoto } from "../../../common/models/references";
import { statesOf } from "../../../common/planning/long/voice-roles";
import { LATEST_TASK_MS } from "../../../common/records/generation-jobs";
import { isRunning } from "../../../common/records/node-status";
import type { NodeChange, NodeNote, NodeQuestion } from "../../../common/records/node-view";
import { type Fields, listOf } from "../../../common/values";
import { overlaps } from "../core/boxes";
import type { Canvas } from "../core/canvas";
import { clonePlain } from "../core/clone";
import { fieldsWhere } from "../core/fields";
import type { AddNodeOptions } from "../core/model";
import { refuse, type ToolOptions, type ToolResult } from "../core/operations";
import { setFields } from "../core/set-fields";
import { normalizeTableData, tableNodeSize, textNodeSize } from "../core/tables";
import type { CanvasNode } from "../core/types";
import { AGENT_RUN, fileNameOf, showResult } from "../generation/landing";
import { madeFrom } from "../generation/made-from";
import { lengthLockOf, retimeShot } from "../planners/long/count";
import { isFilmCard, isLongGroup, isLongShot, shotOf } from "../planners/long/group";
import { narrationDue } from "../planners/long/run/narration";
import { takeOffAdded } from "../planners/long/run/recast";
import { noteChange, noteWritten, type Writer, wouldDiffer } from "../planners/long/run/storyboard";
import { noteCutVoice } from "../planners/long/run/voice-cuts";
import { voiceDue } from "../planners/long/run/voice-samples";
import { bringVoices, keepFilmVoices } from "../planners/long/run/voice-wiring";
import { filmVoicesOn } from "../planners/long/run/whose-voice";
import { changedLineOf } from "../planners/workbench/optimise";
import { inner } from "./inner";
import { createReading, isReworded, missing, seenIn, withState, wordsOf } from "./reading";
import {
  attachReferenceEdges,
  countFirst,
  feedingOf,
  keepUnnamed,
  namePictures,
  replaceSources,
  sourceCalled,
  unsentOn,
  whyIncomplete,
} from "./references";
import { addSegment, segmentGroupOf } from "./segment-group";
import { createStepOrder } from "./step-order";
import { imageNodeSizeForRatio, type Placement } from "./strips";
import { shouldReplaceSlotImageNode } from "./titles";
import { isKnownStatus, isUnknownVideoModel, nodeFieldsOf, videoReferences } from "./words";

/** What a film is ordered with, but for its references. */
const ORDER = [
  "prompt",
  "modelId",
  "model",
  "videoSeconds",
  "videoRatio",
  "videoOrientation",
  "videoResolution",
  "videoTier",
  "videoSubjectToReplace",
] satisfies (keyof CanvasNode)[];

type Table = Required<Pick<CanvasNode, "columns" | "rows">>;

/** Nothing that its user sees would change. */
const WITHOUT_PROMPT = ["table", "group", "subject", "link"];
/** What can be made without a hand on the canvas. */
const isMedia = (type: string) => type === "image" || type === "video" || type === "audio";
/** Splits an order, which is the user's to take back, from the news of its run. */
function splitOrder(fields: Partial<CanvasNode>) {
  const isOrder = (name: string) => Boolean(fields.remoteTaskId) && ORDER.includes(name as "prompt");
  const part = (wanted: boolean): Partial<CanvasNode> =>
    Object.fromEntries(Object.entries(fields).filter(([name]) => isOrder(name) === wanted));
  return { order: part(true), news: part(false) };
}
/** The task of an earlier run must never be taken for that of a new one. */
const newRun = () => ({
  taskId: AGENT_RUN + Date.now().toString(36),
  remoteTaskId: "",
  remotePollUrl: "",
  progress: 0,
});
function noteWords(node: CanvasNode) {
  if (node.type === "video") [node.agentPrompt] = statesOf(node.prompt);
}
/** What the rows hold when columns were added, taken out or put in another order: each cell stays under its name, a renamed one where it was. */
function rowsUnder({ columns: before, rows }: CanvasNode, columns: unknown): unknown {
  if (!Array.isArray(columns) || !before || !rows) return rows;
  const sorted = (names: unknown[]) => names.toSorted().join("\n");
  if (columns.length === before.length && sorted(columns) !== sorted(before)) return rows;
  const isFree = (place: number) => !kept.includes(place);
  const kept: number[] = [];
  for (const name of columns) kept.push(before.findIndex((one, place) => one === name && isFree(place)));
  let last = -1;
  for (const [at, place] of kept.entries()) {
    if (place < 0) kept[at] = before.findIndex((_, next) => next > last && isFree(next));
    last = Math.max(last, kept[at]);
  }
  return rows.map((row) => kept.map((place) => row[place] ?? ""));
}
const badModel = (id: unknown) =>
  refuse(`不支持的视频模型「${id}」，可用：${KELVO_CATALOG.video.map((model) => model.id).join(" / ")}`);
const OUTDATED =
  "没有修改：这个节点在你读过之后又改过，你手上的内容已经旧了。先用 canvas_get_node 重新读取，在现在的内容上只改要改的地方";
const badStatus = (status: unknown) => refuse(`不支持的节点状态：${String(status)}`);

/** Operations that read, make and change single nodes. */
export function installNodeTools(canvas: Canvas) {
  const { state } = canvas;
  const putInOrder = createStepOrder(canvas);
  const { find, list, read, note } = createReading(canvas, filmCard);

  /** Only the words are an undo step; the rest decides about what is made from now on. */
  const beginRun = (node: CanvasNode, { title: _, prompt: __, ...run }: Partial<CanvasNode>) =>
    canvas.beginRun(node, { ...newRun(), ...run });

  /** Nothing in this page drives the node, so nothing in this page may declare its run lost. */
  function followRun(node: CanvasNode, limitMs?: number) {
    if (isRunning(node)) canvas.followElsewhere(node.id, limitMs);
    else canvas.endFollow(node.id);
  }

  function boxFor(kind: string, { content, width, height, ratio, columns, rows }: Fields) {
    if (kind === "text") return textNodeSize(String(content ?? ""));
    if (kind === "table") return tableNodeSize(columns as string[], rows as string[][]);
    const preset = canvas.kinds.get(kind);
    if (kind !== "image" && kind !== "video") return { width: preset.width, height: preset.height };
    const hasSize = Number(width) > 0 && Number(height) > 0;
    return imageNodeSizeForRatio(
      hasSize ? `${Number(width)}:${Number(height)}` : String(ratio ?? ""),
      preset,
    );
  }

  const wordsBox = ({ type, text, columns = [], rows = [] }: CanvasNode) =>
    boxFor(type, { content: text, columns, rows });
  const hasSizeOfWords = (node: CanvasNode) => {
    const { width, height } = wordsBox(node);
    return node.width === width && node.height === height;
  };
  /** Where that covers nothing. */
  function growWithWords(node: CanvasNode) {
    const { width, height } = wordsBox(node);
    const size = { width: Math.max(node.width, width), height: Math.max(node.height, height) };
    const isInTheWay = (other: CanvasNode) => other !== node && overlaps(other, { ...node, ...size });
    if (!canvas.visibleNodes().some(isInTheWay)) setFields(node, size);
  }

  /** What was only laid for the next clips, by id: nobody waits to see it. */
  const asides = new Set<string>();

  /** Whoever watches the newest node goes along to the next; a view that was moved elsewhere stays there. */
  function place(kind: string, args: Fields, fields: AddNodeOptions): CanvasNode {
    const newest = state.nodes.findLastIndex(({ id }) => !asides.has(id));
    // Who has gone to see what was laid aside since waits for the next one, too.
    const isWatched = newest < 0 || state.nodes.slice(newest).some(canvas.isInView);
    const title = fields.title ?? canvas.kinds.get(kind).title;
    const size = boxFor(kind, args);
    const source = canvas.nodeById(fields.derivedFrom);
    const { segment_group, segment_index } = fields;
    const film =
      kind === "video" && segment_group
        ? segmentGroupOf(canvas, segment_group, segment_index, find(args.storyboard))
        : undefined;
    const free = () =>
      source
        ? canvas.derivedPlacement(source, size.width, size.height)
        : canvas.autoPlacement(kind, title, size);
    const placement: Placement = film ? { x: film.group.x, y: film.group.y } : free();
    const { strip, ...point } = placement;
    const node = canvas.addNode(kind, {
      ...size,
      ...point,
      ...fields,
      ...(strip && { stripKey: strip.key }),
      ...(film && { segment_group: film.name }),
      within: true,
    }) as CanvasNode;
    if (film) addSegment(canvas, film.group, node);
    if (strip?.isNew) inner(canvas).ensureStripLabel(strip.label, node);
    putInOrder(args.ordered, node);
    if (args.aside) asides.add(node.id);
    else if (isWatched) canvas.followResult(node.id);
    return node;
  }

  /**
   * An imported picture is nobody's version; a joined one is a new version of another if its parts are the same. One of
   * another message is an older version only when something uses it, or when the new one was drawn after it.
   */
  function mayReplace(
    older: CanvasNode,
    newer: Partial<CanvasNode>,
    { reference_node_ids, others }: Fields,
  ): boolean {
    const parts = listOf(reference_node_ids);
    const isUsed = parts.includes(older.id) || state.edges.some(({ from }) => from === older.id);
    if (older.src && listOf(others).includes(older.id) && !isUsed) return false;
    const isJoinedIn = (part: unknown) =>
      state.edges.some(({ from, to }) => to === older.id && from === part);
    return !(older.imported || newer.imported) || (parts.length > 0 && parts.every(isJoinedIn));
  }

  /** A new picture of a numbered reference takes the old one's place, and with it all its connections. */
  const olderVersion = (fields: Partial<CanvasNode>, args: Fields) => {
    const { title, src, derivedFrom } = fields;
    return state.nodes.find(
      (node) =>
        node.type === "image" &&
        node.id !== derivedFrom &&
        mayReplace(node, fields, args) &&
        // A mere wish replaces no picture.
        (src || !node.src) &&
        !isRunning(node) &&
        shouldReplaceSlotImageNode(node.title, title),
    );
  };

  /** So does one that is called like a card of a long film: the film would not find it elsewhere. */
  function filmCard(title: unknown, references: unknown) {
    const cards = state.nodes.filter((node) => isFilmCard(node) && node.title === title && !isRunning(node));
    const isMeant = ({ id }: CanvasNode) => cards.length === 1 || listOf(references).includes(id);
    // A first frame is drawn from its own film's lead.
    const sources = listOf(references).map((id) => sourceCalled(canvas, id));
    const films = sources.flatMap((one) => (one && "parentId" in one && one.parentId) || []);
    const drawnFrom = cards.filter(({ parentId }) => films.includes(parentId ?? ""));
    return cards.find(isMeant) ?? (drawnFrom.length === 1 ? drawnFrom[0] : copiedFrame(cards));
  }

  /** A film was copied to be changed, unless only the first one's segment has new words. */
  function copiedFrame(frames: CanvasNode[]) {
    const isCopy = frames.every(({ src, longfilmFrame }) => longfilmFrame && src && src === frames[0].src);
    const changed = frames.filter((frame) => {
      const shot = shotOf(canvas, frame);
      return shot && wouldDiffer(canvas, shot);
    });
    return isCopy ? (changed.length === 1 ? changed : frames).at(-1) : undefined;
  }

  /** As when the user connects them, unless a frame was asked for. */
  function takeShape(film: CanvasNode, linked: string[]) {
    if (!film.ratioNamed) for (const id of linked) canvas.matchPortrait(canvas.nodeById(id), film);
  }

  /** A picture that is drawn anew lands on the old one's card. `card`: that of a long film. */
  function renew(existing: CanvasNode, card: CanvasNode | undefined, fields: Partial<CanvasNode>) {
    if (card) {
      // The film says what its cards say from when they are ordered.
      setFields(card, { status: "queued", prompt: fields.prompt ?? card.prompt });
      canvas.hooks.changed.run(state);
    }
    if (isRunning(fields)) beginRun(existing, fields);
    // An earlier run that has failed was sent with something else.
    const origin = card && madeFrom(canvas, { ...card, sentWith: undefined });
    const imported = (fields.src && !fields.prompt) || undefined;
    const status = fields.src ? "ready" : "empty";
    canvas.putMedium(existing, { status, ...origin, ...(imported && { imported }) }, fields);
  }

  /** A new version is made from what it was ordered with, and not from what the old one was. */
  function feedAnew(node: CanvasNode, card: CanvasNode | undefined, sources: unknown[]): string[] {
    if (!card) node.references = node.references.filter((one) => isOwnPhoto(one) && sources.includes(one.id));
    const linked = attachReferenceEdges(canvas, node, sources, !card);
    // A film's card also keeps what the film has given to it.
    if (card) countFirst(canvas, node, sources);
    return linked;
  }

  function write(args: Fields, { createOnly }: ToolOptions): ToolResult {
    const kind = String(args.kind ?? "").trim();
    if (!canvas.kinds.has(kind) || !canvas.kinds.get(kind).byAgents)
      return refuse(`不支持的节点类型：${kind || "（空）"}`);
    if (kind === "table") return writeTable({ ...args, id: undefined });
    if (!isKnownStatus(args.status)) return badStatus(args.status);
    if (isUnknownVideoModel(kind, args)) return badModel(args.modelId);

    const fields = nodeFieldsOf(canvas, kind, args);
    const isRead = kind === "audio" && isRunning(fields) && !createOnly;
    const reading = isRead ? (narrationDue(canvas, fields) ?? voiceDue(canvas, fields)) : undefined;
    if (reading) return patch({ ...args, id: reading.id });
    if (fields.src) fields.agentFile = fileNameOf(fields.src);
    const isPicture = kind === "image" && !createOnly;
    const isDrawn = isPicture && fields.src && !fields.imported;
    const card = isDrawn ? filmCard(fields.title, args.reference_node_ids) : undefined;
    const existing = card ?? (isPicture ? olderVersion(fields, args) : undefined);
    canvas.pushHistory();
    if (existing) renew(existing, card, fields);
    const references = videoReferences(args.refVideos);
    const node = existing ?? place(kind, args, { ...fields, references });
    if (!existing && isRunning(node)) node.taskId = newRun().taskId;
    // What has its media already keeps no settings for making it.
    if (!node.src && isMedia(kind)) canvas.ensureGeneration(node);
    followRun(node);
    const sources = listOf(args.reference_node_ids);
    const isAnew = existing && sources.length > 0 && !sources.includes(node.id);
    const linked = isAnew ? feedAnew(node, card, sources) : attachReferenceEdges(canvas, node, sources);
    if (args.voice_of) noteCutVoice(canvas, node, find(sources[0]), `${args.voice_of}`);
    if (node.type === "video") node.ratioNamed ??= false;
    if (args.writer) noteWritten(canvas, node, args.writer as Writer, true);
    takeShape(node, linked);
    if (node.prompt) node.prompt = namePictures(canvas, node, node.prompt);
    if (args.storyboard) bringVoices(canvas, node);
    noteWords(node);
    const { segment_group } = node;
    return {
      ok: true,
      node_id: node.id,
      data: {
        node_id: node.id,
        references: linked.length,
        // What is there already was made from all of it.
        ...(linked.length > 0 && !node.src && unsentOn(canvas, node)),
        segment_group,
        ...withState(canvas, node, args),
      },
    };
  }

  function writeTable(args: Fields, { createOnly }: ToolOptions = {}): ToolResult {
    // A storyboard that is written anew takes the place of the old one.
    if (!createOnly && find(args.id)?.type === "table") return update(args);
    const table = normalizeTableData(args.columns, args.rows);
    if (!table.ok) return refuse(table.error);
    const { columns, rows } = table;
    canvas.pushHistory();
    const node = place("table", table, {
      ...nodeFieldsOf(canvas, "table", { title: args.title }),
      columns,
      rows,
    });
    attachReferenceEdges(canvas, node, args.reference_node_ids);
    return {
      ok: true,
      node_id: node.id,
      data: {
        node_id: node.id,
        columns: columns.length,
        rows: rows.length,
        ...withState(canvas, node, args),
      },
    };
  }

  /** The text or the table that an agent writes on a card, or why it cannot. */
  function bodyFor(node: CanvasNode, args: NodeChange): { content?: unknown; table?: Table; error?: string } {
    const { prompt, columns, rows } = args;
    // Whoever rewrites a text seldom minds under which word it is kept.
    const content = args.content ?? (node.type === "text" ? prompt : undefined);
    const hasPrompt = !WITHOUT_PROMPT.includes(node.type);
    if (prompt && !hasPrompt) return { error: "表格、编组、主体和链接没有提示词，不能改 prompt" };
    if (content !== undefined && node.type !== "text")
      return { error: `只有文本节点能改正文${hasPrompt ? "，其他节点请改 prompt" : ""}` };
    if (!columns && !rows) return { content };
    if (node.type !== "table") return { error: "只有表格节点能改列和行" };
    const table = normalizeTableData(columns ?? node.columns, rows ?? rowsUnder(node, columns));
    return table.ok ? { table: { columns: table.columns, rows: table.rows } } : table;
  }

  function writeBody(node: CanvasNode, args: NodeChange, { content, table }: ReturnType<typeof bodyFor>) {
    const grows = (table || content !== undefined) && !node.parentId && hasSizeOfWords(node);
    const written = fieldsWhere(canvas, ({ mayChange }) => mayChange).map((name) => [
      name,
      args[name as keyof NodeChange],
    ]);
    setFields(node, nodeFieldsOf(canvas, node.type, { ...Object.fromEntries(written), content }));
    if (table) {
      const noteChanged = args.writer ? noteChange(canvas, node, args.writer) : undefined;
      setFields(node, table);
      noteChanged?.();
      // Only what differs from it is the user's.
      if (node.baseline) node.baseline = clonePlain(table);
    }
    if (grows) growWithWords(node);
  }

  /** All that feeds it, once its words are written. `before`: the old ones; `seen`: the photos that its writer knows. */
  function rewire(node: CanvasNode, args: NodeChange, before: string, seen: string[]) {
    const { prompt, reference_node_ids: list, append_reference_node_ids: more } = args;
    const group = canvas.nodeById(node.parentId);
    const film = isLongShot(node) && isLongGroup(group) ? { group, shot: node } : undefined;
    // A list says nothing about the voices that the film has given to it: they stay.
    const voices = Array.isArray(list) && film ? filmVoicesOn(canvas, film.group, film.shot) : [];
    if (prompt && film) takeOffAdded(canvas, film.group, film.shot, before);
    const linked = Array.isArray(list)
      ? replaceSources(canvas, node, [...list, ...listOf(more)], {
          seen,
          staying: voices,
          before: prompt === undefined ? undefined : before,
        })
      : attachReferenceEdges(canvas, node, more);
    // A part of a longer film keeps the frame of the others; of an older one nobody knows whether it was asked for.
    const mayBeNamed = node.agentPrompt !== undefined && node.ratioNamed === undefined;
    if (!node.parentId && !mayBeNamed) takeShape(node, linked);
    if (prompt && node.prompt && !list) node.prompt = namePictures(canvas, node, node.prompt, before);
    if (args.storyboard) bringVoices(canvas, node);
    if (film && (voices.length > 0 || (prompt && film.shot.longform.voices?.length)))
      keepFilmVoices(canvas, film.group, film.shot, voices);
    return linked;
  }

  function update(args: NodeChange): ToolResult {
    const node = find(args.id);
    if (!node) return missing(canvas, args.id);
    const body = bodyFor(node, args);
    if (body.error) return refuse(body.error);
    const { prompt, reference_node_ids: list, writer } = args;
    const { words, photos } = seenIn(args.seen);
    const seen = args.with_photos ? photos : [];
    const isOutdated = Boolean(words) && !wordsOf(canvas, node).includes(words);
    const isWritten = body.table || body.content !== undefined || prompt !== undefined;
    const whyNot =
      // It would be written back as it was before.
      (isOutdated && isWritten && OUTDATED) ||
      (prompt ? changedLineOf(canvas, node, String(prompt)) : "") ||
      (Array.isArray(list) && whyIncomplete(canvas, node, list, seen, prompt));
    if (whyNot) return refuse(whyNot);
    const [isUsers, before, rowsBefore] = [isReworded(node), node.prompt ?? "", listOf(node.rows).length];
    canvas.pushHistory();
    writeBody(node, args, body);
    const linked = rewire(node, args, before, seen);
    if (!isUsers && (prompt !== undefined || node.agentPrompt)) noteWords(node);
    if (prompt && writer) noteWritten(canvas, node, writer);
    return {
      ok: true,
      node_id: node.id,
      data: {
        node_id: node.id,
        references: feedingOf(canvas, node).length,
        ...(linked.length > 0 && unsentOn(canvas, node)),
        ...(body.table && { rows_before: rowsBefore, rows: body.table.rows.length }),
        // Whoever only gives it another name has not read it again.
        ...(!isOutdated && withState(canvas, node, args)),
      },
    };
  }

  /** A part of a film to which its writer gives another length fills that much of it, once it is made so. */
  function retime(node: CanvasNode, seconds: number) {
    if (!isLongShot(node) || !seconds || lengthLockOf(canvas, node)) return;
    if (node.src || isRunning(node)) node.longform = { ...node.longform, nextSpan: seconds };
    else retimeShot(canvas, node, seconds);
  }

  /** Its card tells what it was ordered with. */
  function takeOrder(node: CanvasNode, order: Partial<CanvasNode>) {
    const isUsers = isReworded(node);
    if (order.prompt) order.prompt = namePictures(canvas, node, order.prompt);
    canvas.ensureGeneration(setFields(node, order));
    keepUnnamed(node);
    if (order.prompt && !isUsers) noteWords(node);
  }

  function resize(node: CanvasNode, width: number, height: number) {
    if (!(width > 0 && height > 0)) return;
    if (isMedia(node.type)) canvas.setMediaNodeDisplaySize(node, width, height);
    else setFields(node, { width, height });
  }

  /** News of a run is no step to undo; its beginning is one. */
  function patch(args: Fields): ToolResult {
    const node = find(args.id);
    if (!node) return missing(canvas, args.id);
    if (!isKnownStatus(args.status)) return badStatus(args.status);
    if (isUnknownVideoModel(node.type, args)) return badModel(args.modelId);
    const { src: before, prompt: wordsBefore, remoteTaskId: taskBefore } = node;
    // What was seen on a picture that has gone since says nothing of the present one.
    if (args.seen_src && args.seen_src !== before) return { ok: true, node_id: node.id };
    const { order, news: fields } = splitOrder(nodeFieldsOf(canvas, node.type, args, node));
    const isOrdered = Object.keys(order).length > 0;
    const isNews = isRunning(node) || (!isRunning(fields) && (fields.src ?? before) === before);
    if (!isNews || isOrdered) canvas.pushHistory();
    if (isOrdered) takeOrder(node, order);
    // Whoever orders it with other words knows these.
    const isRewritten = order.prompt && node.prompt !== wordsBefore;
    if (isRewritten && args.writer) noteWritten(canvas, node, args.writer as Writer);
    if (isRunning(fields) && (isOrdered || !isRunning(node))) beginRun(node, fields);
    retime(node, order.videoSeconds ?? fields.videoSeconds ?? 0);
    if (isMedia(node.type) && fields.status === "ready" && fields.src) showResult(canvas, node, fields);
    else if (node.src !== (fields.src ?? before)) canvas.putMedium(node, fields);
    else setFields(node, fields);
    resize(node, Number(args.width), Number(args.height));
    if (fields.remoteTaskId && fields.remoteTaskId !== taskBefore) canvas.hooks.taskTaken.run(node);
    // An outside agent's task, which this page cannot ask for: the main process reports its end.
    followRun(node, args.follow === false ? LATEST_TASK_MS : undefined);
    const hasTask = Boolean(node.remoteTaskId || node.remotePollUrl);
    const project = canvas.ownerProject();
    // When this operation is over, and the canvas is itself again.
    if (args.follow && isRunning(node) && hasTask) {
      queueMicrotask(() => void canvas.followSubmitted(node.id, project));
    }
    const known = isRewritten ? withState(canvas, node, args) : {};
    return { ok: true, node_id: node.id, data: { node_id: node.id, ...known } };
  }

  /** Progress comes often and moves nothing; a film's bar tells what has become of its clips. */
  const patched = ({ status, src, width }: Fields) => (status || src || width ? true : "node");

  canvas.operations.add(
    { name: "canvas_list_nodes", outside: true, run: list },
    {
      name: "canvas_get_node",
      outside: true,
      changes: ({ ack_baseline }: NodeQuestion) => !!ack_baseline && "node",
      run: (args: NodeQuestion) => read(args),
    },
    { name: "canvas_note_node", changes: ({ numbered }: NodeNote) => !!numbered || "node", run: note },
    { name: "canvas_write_node", outside: true, changes: true, run: write },
    { name: "canvas_write_table", outside: true, changes: true, run: writeTable },
    { name: "canvas_update_node", outside: true, changes: true, run: update },
    { name: "canvas_patch_node", outside: true, changes: patched, run: patch },
  );
}
