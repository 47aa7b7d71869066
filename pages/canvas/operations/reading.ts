/*
 * Answers questions about the canvas's nodes and records what a reader reports back about them. A
 * read finds its node and answers at once, or returns `work` and `land` when voices must be asked
 * for or fetched, or film lengths measured, first; `land` then looks the node up afresh. The
 * record carries a `state` string of a words hash and photo ids, which the reader sends back as
 * `seen` so that the next state can be told against it.
 */
import { isJoinedFilm, shotsOfFilm } from "../../../common/planning/joined-films";
import { statesOf } from "../../../common/planning/long/voice-roles";
import { inReadingOrder } from "../../../common/planning/reading-order";
import { shortHash } from "../../../common/planning/replicate/hashes";
import { NODE_MISSING, type NodeNote, type NodeQuestion } from "../../../common/records/node-view";
import { type Fields, isRecord, listOf } from "../../../common/values";
import type { Canvas } from "../core/canvas";
import { clonePlain } from "../core/clone";
import { refuse, type ToolRest, type ToolResult } from "../core/operations";
import type { CanvasNode } from "../core/types";
import { fileNameOf } from "../generation/landing";
import { lengthLockOf } from "../planners/long/count";
import {
  frameLacks,
  previousOf,
  readyForAgent,
  whomToAskFor,
  wordsForCard,
} from "../planners/long/run/order";
import { tableOf } from "../planners/long/run/storyboard";
import { speakersIn } from "../planners/long/run/voice-cuts";
import { changedLineOf, outdatedPromptOf } from "../planners/workbench/optimise";
import { takeNumbers } from "./numbering";
import { nodeRecord, nodeSummary, videoInput } from "./records";
import { feedingOf, namePictures, numberPictures, sourceCalled, whyNotYet } from "./references";
import { nodeFieldsOf } from "./words";

/** Stays so when an agent changes a part of it: the rest is still the user's. */
export const isReworded = ({ agentPrompt, prompt }: Partial<CanvasNode>) =>
  agentPrompt !== undefined && !statesOf(prompt).includes(agentPrompt);
/** By it a run knows in which state it has seen a text, a table or a prompt, whose numbers may mean others since. */
export function wordsOf(canvas: Canvas, node: CanvasNode): string[] {
  // Tables and texts give one hash. Other nodes give the states of their prompt with its pictures
  // numbered, possibly several, of which `withState` takes the first.
  const { type, text, columns, rows } = node;
  if (type === "table") return [shortHash([columns, rows])];
  return type === "text" ? [shortHash(text)] : statesOf(numberPictures(canvas, node) ?? "");
}
/** With what feeds its card and the run has seen there, or put there itself. */
export function withState(canvas: Canvas, node: CanvasNode, args: Fields) {
  const { seen, told, with_photos, reference_node_ids, append_reference_node_ids } = args;
  if (seen === undefined) return {};
  const given = [...listOf(reference_node_ids), ...listOf(append_reference_node_ids)];
  // Only photos the reader knows enter the state, so one added by the user since stays out of it.
  // Seen "w1 p1" while p1 and p2 feed the card gives "w2 p1"; if the reader referenced p2 itself,
  // it gives "w2 p1 p2". A photo that no longer feeds the card drops out. When `told` and
  // `with_photos` are both set, all feeding photos count as seen.
  const known = [...seenIn(seen).photos, ...given];
  const photos = feedingOf(canvas, node).filter(({ id }) => (told && with_photos) || known.includes(id));
  return { state: [wordsOf(canvas, node)[0], ...photos.map((one) => one.id)].join(" ") };
}
export function seenIn(state: unknown) {
  // "w p1 p2" gives the words "w" and the photos p1 and p2; a missing state gives empty words and
  // no photos. This needs ids without spaces.
  const [words, ...photos] = String(state ?? "").split(" ");
  return { words, photos };
}
const MOST_NAMED = 5;
/** Models write a title in place of an id, or the whole record that they have read. Two cards may be called alike. */
export function missing({ state, isGroup }: Canvas, given: unknown) {
  const id = isRecord(given) ? (given.id ?? given.node_id) : undefined;
  const name = isRecord(given) ? JSON.stringify(given) : String(given ?? "").trim();
  // A record is matched by its id, a plain string by the title, or by the label for a group.
  // Hidden nodes are left out, so their ids are not given away as a hint.
  const isMeant = (node: CanvasNode) => node.id === id || (isGroup(node) ? node.label : node.title) === name;
  const ids = state.nodes.filter((node) => !node.hidden && isMeant(node)).map((node) => node.id);
  // Without a name there is no hint, since an empty one would match every card with an empty
  // title.
  const hint = name && ids.length > 0 ? `，它的 id 是 ${ids.slice(0, MOST_NAMED).join(" 或 ")}` : "";
  return refuse(`${NODE_MISSING} ${name}${hint}`);
}

/** The operations that tell of nodes. `filmCard`: the card of a long film that is called so. */
export function createReading(
  canvas: Canvas,
  filmCard: (title: unknown, references: unknown) => CanvasNode | undefined,
) {
  const { state } = canvas;
  const find = (id: unknown) => canvas.nodeById(String(id ?? "").trim());

  /** `as_read`: for whoever is told of "the second picture", which is not the second that was made. */
  function list({ detail, type, offset, limit, as_read, with_originals, with_shots }: Fields): ToolResult {
    const listed = type ? state.nodes.filter((node) => node.type === type) : state.nodes;
    const nodes = as_read ? inReadingOrder(listed) : listed;
    const originals = ({ copyOf }: CanvasNode) => (with_originals ? { copyOf } : {});
    // Shots are sought among all nodes, so neither the type filter nor the page cuts the list
    // short.
    const shots = (node: CanvasNode) =>
      with_shots && isJoinedFilm(node)
        ? { shots: shotsOfFilm(state.nodes, node.id).map(({ id }) => id) }
        : {};
    // A negative or unreadable offset counts as 0, and a missing limit or one below 1 runs to the
    // end. Offset 2 with limit 3 takes the places 2 to 4.
    const start = Math.max(0, Math.floor(Number(offset)) || 0);
    const end = Number(limit) >= 1 ? start + Math.floor(Number(limit)) : undefined;
    const window = nodes
      .slice(start, end)
      .map((node) => ({ ...nodeSummary(canvas, node, detail === true), ...originals(node), ...shots(node) }));
    // `count` is the number before paging, so a reader can tell whether more pages follow.
    return { ok: true, data: { count: nodes.length, nodes: window } };
  }

  function read(args: NodeQuestion, isAsked = false): ToolResult | ToolRest<() => void> {
    if (args.card_titled) {
      // This question is about a film's card by its title and needs no id. An unknown card gives
      // the same empty answer as one that lacks nothing.
      const card = filmCard(args.card_titled, args.reference_node_ids);
      return { ok: true, data: { whyHeld: card ? frameLacks(canvas, card) : "" } };
    }
    const node = find(args.id);
    const called = !node && args.with_photos ? sourceCalled(canvas, args.id) : undefined;
    // A source that is a node gives its own record, but under the id that was asked for, so the
    // caller recognises its answer.
    if (called && "type" in called)
      return { ok: true, data: { ...nodeRecord(canvas, called, true), id: args.id } };
    if (called) {
      const { id, name: title, src } = called;
      return { ok: true, data: { id, type: "image", title, status: "ready", src } };
    }
    if (!node) return missing(canvas, args.id);
    const ask = args.with_video_input && !isAsked ? whomToAskFor(canvas, node) : undefined;
    // After the asking, the whole read runs again with `isAsked` set, which keeps it from asking a
    // second time. That read may itself return more work.
    if (ask) return { work: () => ask().then(() => () => undefined), land: () => read(args, true) };
    const { missing: lacking, fetch } = args.with_video_input
      ? readyForAgent(canvas, node, {
          bringVoices: args.voices_follow === true,
          cutVoices: args.cuts_voices === true,
          ratio: nodeFieldsOf(canvas, node.type, { ratio: args.ratio }, node).videoRatio,
        })
      : {};
    // A length of 0 counts as unmeasured, and a card with no offered videos passes.
    const isMeasured = !args.with_video_input || canvas.offeredVideos(node).every((film) => film.durationSec);
    if (!fetch && isMeasured) return recordOf(node, args, lacking);
    const project = canvas.ownerProject();
    return {
      async work() {
        await canvas.learnFilmLengths(node.id, project);
        return (await fetch?.()) ?? (() => undefined);
      },
      // What was fetched is attached only once the node is found again; if it was deleted
      // meanwhile, the answer is the refusal. `lacking` still dates from before the work.
      land(attach) {
        const present = find(args.id);
        if (!present) return missing(canvas, args.id);
        attach();
        return recordOf(present, args, lacking);
      },
    };
  }

  /** Why it cannot be ordered with a prompt that is only what an agent had written before its user changed it. */
  const repeats = (node: CanvasNode, prompt: unknown) =>
    prompt &&
    isReworded(node) &&
    statesOf(namePictures(canvas, node, String(prompt))).includes(node.agentPrompt!)
      ? "用户在节点上改过提示词，你写的是他改之前的。去掉 prompt 再提交，就用他现在的"
      : "";

  function recordOf(node: CanvasNode, args: NodeQuestion, lacking = ""): ToolResult {
    const { with_video_input, with_baseline, with_maker } = args;
    // What a table was when its reader last took note of it; the user's edits since show against it.
    if (args.ack_baseline && node.type === "table") {
      // A copy, so that later edits to the table do not move the baseline along with them.
      node.baseline = clonePlain({ columns: node.columns, rows: node.rows });
    }
    const data: Fields = { ...nodeRecord(canvas, node, args.with_photos), ...withState(canvas, node, args) };
    if (with_video_input && node.type === "video") {
      Object.assign(data, videoInput(canvas, node, args));
      data.span = node.longform?.span;
      data.nextSpan = node.longform?.nextSpan;
      data.lengthLock = lengthLockOf(canvas, node);
      // The first reason found is the one told, so the order decides: an outdated prompt comes
      // before missing material, and a repeated old prompt comes last. It is empty when nothing
      // holds the card.
      data.whyHeld =
        outdatedPromptOf(canvas, node) ||
        (args.prompt && changedLineOf(canvas, node, String(args.prompt))) ||
        lacking ||
        whyNotYet(canvas, node, args.prompt) ||
        repeats(node, args.prompt);
    }
    if (with_maker) {
      // Without a source there is no file to compare, so the answer is false.
      data.isAgents = Boolean(node.src) && node.agentFile === fileNameOf(node.src);
      data.isReworded = isReworded(node);
    }
    // Left out when the prompt is one the user has since reworded, so the agent's old words are
    // not offered for the card.
    if (args.prompt && !repeats(node, args.prompt))
      data.forCard = wordsForCard(canvas, node, String(args.prompt));
    if (args.with_made_from) data.madeFrom = node.madeFrom;
    if (args.with_previous) data.previous = previousOf(canvas, node)?.id;
    if (args.with_speakers) data.speakers = speakersIn(canvas, node);
    if (with_baseline && node.baseline) data.baseline = clonePlain(node.baseline);
    if (with_baseline && node.filmed) data.filmed = clonePlain(node.filmed);
    return { ok: true, node_id: node.id, data };
  }

  function note({ id, filmed, numbered, nobody_heard }: NodeNote): ToolResult {
    const node = find(id);
    if (!node) return missing(canvas, id);
    if (filmed) {
      // The rows are split off and the other fields merged first, so earlier rows stay until the
      // new ones are written inside `aboutWords`, which is given both the node and its table.
      const { rows, ...more } = clonePlain(filmed);
      node.filmed = { ...node.filmed, ...more };
      const told = tableOf(canvas, [node]) ?? node;
      if (rows) canvas.aboutWords([node, told], () => void (node.filmed = { ...node.filmed, rows }));
    }
    if (numbered) takeNumbers(canvas, numbered);
    // Ties the note to the present source; once the film is made anew, the two no longer match.
    if (nobody_heard && node.longform) node.longform.listenedSrc = node.src;
    return { ok: true, node_id: node.id };
  }

  return { find, list, read, note };
}
