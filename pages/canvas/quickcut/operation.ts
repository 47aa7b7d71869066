/*
 * Registers one canvas operation through which agents read and change the cut, with the action
 * argument choosing the handler. Media nodes named in the call become sources first; when one
 * lacks its length, the edit is put off until lengths have been looked up. Handlers change the cut
 * in place and answer an object to succeed or a string to refuse, which edit turns into the tool's
 * result. Opening the workspace takes a path of its own and touches no clips.
 */
import { trackFor } from "../../../common/quickcut/clips";
import {
  clipEnd,
  editorAddClips,
  editorDuration,
  MIN_LEN,
  type QuickCutAsset,
  type QuickCutClip,
  type QuickCutState,
  removeSelectedClip,
  splitSelectedClip,
} from "../../../common/quickcut/timeline";
import { cutTo, type Fields, listOf, sum, tenths } from "../../../common/values";
import type { Canvas } from "../core/canvas";
import { refuse, type ToolRest, type ToolResult } from "../core/operations";
import { assetOfNode, lacksLength, learnLengths } from "./pool";

/** What a removed picture leaves in the midst of the film, for the agent's reply: only the editor can close it. */
function gapAfter({ tracks: [{ clips }] }: QuickCutState, { kind, start }: QuickCutClip) {
  const isLater = (clip: QuickCutClip) => clip.start > start;
  const next = clips.find(isLater);
  // Expects the clip to be gone from the track already. With 0–4 and 9–12 left after removing 4–9,
  // from is 4 and the gap 5 seconds; with nothing earlier it counts from 0.
  const from = Math.max(0, ...clips.filter((clip) => !isLater(clip)).map(clipEnd));
  // After the last clip there is nothing to close up, and a gap below MIN_LEN is not reported.
  if (kind === "audio" || kind === "text" || !next || next.start - from < MIN_LEN) return {};
  const [seconds, at, to] = [next.start - from, from, next.start].map(tenths);
  const note = `时间线 ${at}–${to} 秒现在是 ${seconds} 秒黑场。回复里要说明：在剪辑台点「消除黑缝」，后面的画面就会接上来`;
  return { note };
}

/** Agents read and edit the project's cut. It has a history of its own and is not part of the canvas's. */
export function installEditorTool(canvas: Canvas) {
  const { state } = canvas;

  const sourcesOf = ({ source_node_ids }: Fields) =>
    listOf(source_node_ids).flatMap((id) => {
      const node = canvas.nodeById(String(id));
      const src = node?.resolvedMediaUrl || node?.src;
      // Ids without a node or without media drop out here; leftOut names the unfinished ones among
      // them.
      if (!node || !src) return [];
      return { ...assetOfNode(canvas, node), src, name: node.title || node.id };
    });

  /** Media that are not made yet. */
  function leftOut({ source_node_ids }: Fields, sources: QuickCutAsset[]) {
    const nodes = listOf(source_node_ids).flatMap((id) => canvas.nodeById(String(id)) ?? []);
    // Only these three types count as unfinished, so a text node that gave no source is not
    // reported.
    const unfinished = nodes.filter(
      ({ id, type }) => ["image", "video", "audio"].includes(type) && !sources.some((one) => one.id === id),
    );
    return unfinished.length > 0 && { skipped_unfinished: unfinished.map(({ id, title }) => title || id) };
  }

  // A given track takes all sources, otherwise each goes by its kind. The sum is what add_clips
  // checks to tell whether anything was added.
  const append = (cut: QuickCutState, { track }: Fields, sources: QuickCutAsset[]) =>
    sum(
      sources.map((source) =>
        editorAddClips(cut, String(track || trackFor(source.kind)), [{ ...source, nodeId: source.id }]),
      ),
    );

  const tracks = (cut: QuickCutState) => ({ tracks: cut.tracks });
  const timeline = (cut: QuickCutState) => ({ ...tracks(cut), durationSec: editorDuration(cut) });

  /** Each answers what it has to report, or why not. */
  const actions: Record<
    string,
    (cut: QuickCutState, args: Fields, sources: QuickCutAsset[]) => Fields | string
  > = {
    // Nothing here empties the cut first, and adding no clips is no failure, unlike in add_clips.
    create(cut, args, sources) {
      if (args.title) cut.title = cutTo(String(args.title), 80);
      return { addedClips: append(cut, args, sources), ...timeline(cut) };
    },
    get_timeline: (cut) => timeline(cut),
    add_clips(cut, args, sources) {
      const addedClips = append(cut, args, sources);
      return addedClips > 0 ? { addedClips, ...timeline(cut) } : "没有可添加到时间线的有效媒体节点";
    },
    split_clip(cut, { clip_id, time }) {
      if (!clip_id) return "分割片段需要提供 clip_id";
      cut.selectedClipId = String(clip_id);
      // Compared with undefined and null because 0 is a valid time; without a time the playhead
      // stays where it is.
      if (time !== undefined && time !== null) cut.playhead = Number(time);
      const isSplit = splitSelectedClip(cut);
      if (isSplit) canvas.toast("已在播放头处分割");
      // Only a plain false brings this toast; any other falsy answer is still refused below.
      if (isSplit === false) canvas.toast("先把播放头放到片段中间再分割", "alert");
      return isSplit ? tracks(cut) : "分割时间点不在片段有效范围内，无法分割";
    },
    delete_clip(cut, { clip_id }) {
      if (!clip_id) return "删除片段需要提供 clip_id";
      cut.selectedClipId = String(clip_id);
      const removed = removeSelectedClip(cut);
      if (removed) canvas.toast(`已删除「${removed.name}」`);
      // The gap is measured after the removal, on the clips that remain.
      return removed ? { ...gapAfter(cut, removed), ...timeline(cut) } : `找不到片段 ${clip_id}`;
    },
  };

  const isShown = () => canvas.ownerProject() === state.projectName;
  const done = (report: Record<string, unknown>): ToolResult => ({
    ok: true,
    node_id: "quickcut",
    data: { editor_id: "quickcut", ...report },
  });

  function openWorkspace(): ToolResult | ToolRest<unknown> {
    if (!isShown()) return refuse("打开剪辑工作区仅支持在当前显示的项目中使用");
    // One that is open is in the user's hands; it may only lie behind the browser.
    const open = async () =>
      canvas.quickWorkspace ? window.kelvoBrowserPane?.close() : canvas.openQuickCutWorkspace();
    return { work: open, land: () => done({ opened: true }) };
  }

  function edit(action: string, args: Fields, sources: QuickCutAsset[]): ToolResult {
    const report = actions[action](canvas.ensureQuickCutState(), args, sources);
    const unfinished = leftOut(args, sources);
    // A refusal names the unfinished media as well, as they may be why nothing could be added.
    if (typeof report === "string") return { ...refuse(report), ...(unfinished && { data: unfinished }) };
    // Reading changes nothing, and the open workspace has to be redrawn only when the edited
    // project is the shown one.
    if (action !== "get_timeline" && isShown()) canvas.quickWorkspace?.showCut();
    return done({ ...report, ...unfinished });
  }

  function run(args: Fields): ToolResult | ToolRest<unknown> {
    const action = String(args.action ?? "").trim();
    if (action === "open_workspace") return openWorkspace();
    // A plain lookup would also find inherited names such as "toString"; asking for own keys keeps
    // them from being called in edit.
    if (!Object.hasOwn(actions, action)) return refuse(`不支持的剪辑台操作：${action}`);
    const sources = sourcesOf(args);
    // The sources are fixed before any wait, but edit fetches the cut when this runs, so clips go
    // into the cut as it is then. A missing or non-numeric ordered length becomes 0.
    const land = () => {
      // A film that nobody can measure is taken for as long as it was ordered.
      for (const source of sources.filter(lacksLength))
        source.duration = Number(canvas.nodeById(source.id)?.videoSeconds) || 0;
      return edit(action, args, sources);
    };
    // With all lengths known the edit is done at once and its result returned; otherwise the
    // caller gets the work to wait for and the step to run after it.
    return sources.some(lacksLength) ? { work: () => learnLengths(canvas, sources), land } : land();
  }

  // The flag covers the whole operation, get_timeline included, although that action only reads.
  canvas.operations.add({ name: "canvas_editor_op", changes: true, run });
}
