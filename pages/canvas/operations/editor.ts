/*
 * Gives agents the tool `canvas_editor_op`, which reads and edits the cut in `state.quickcut`.
 * `run` fetches the cut through `ensureQuickCutState` and hands it to one of the actions, which
 * change that object in place and return either a report or the text of a refusal. After an edit
 * to the shown project, the cut is also sent to the editor's workspace, if there is one. Opening
 * the workspace is handled apart, as it needs no cut and finishes later.
 */
import {
  editorAddClips,
  editorDuration,
  ensureQuickCutTracks,
  type QuickCutState,
  removeSelectedClip,
  splitSelectedClip,
} from "../../../common/quickcut/timeline";
import type { Fields } from "../../../common/values";
import { type Canvas, extend } from "../core/canvas";
import type { CanvasNode } from "../core/types";
import { refuse, type ToolRest, type ToolResult } from "./registry";

declare module "../core/canvas" {
  interface Canvas {
    /** The cut of the project that is being worked on. */
    ensureQuickCutState(): QuickCutState;
  }
}

const clipKind = ({ type }: CanvasNode) => (type === "audio" || type === "image" ? type : "video");

/** Agents read and edit the project's cut. It has a history of its own and is not part of the canvas's. */
export function installEditorTool(canvas: Canvas) {
  const { state } = canvas;
  extend(canvas, {
    // The completed cut is stored back before it is returned, so callers edit the very object that
    // the state holds.
    ensureQuickCutState() {
      state.quickcut = ensureQuickCutTracks(state.quickcut);
      return state.quickcut as QuickCutState;
    },
  });

  // Returns how many clips were added. Ids without a node or without media are passed over in
  // silence, so callers must look at the count.
  function append(cut: QuickCutState, { source_node_ids, track }: Fields): number {
    const ids: unknown[] = Array.isArray(source_node_ids) ? source_node_ids : [];
    return ids.reduce<number>((count, id) => {
      const node = canvas.nodeById(String(id));
      const src = node?.resolvedMediaUrl || node?.src;
      if (!node || !src) return count;
      const kind = clipKind(node);
      // `||` also passes over 0 and what is no number: a video with `durationSec` 0 and
      // `videoSeconds` "8" gets 8 seconds, and one with neither gets 5.
      const duration = kind === "image" ? 3 : Number(node.durationSec) || Number(node.videoSeconds) || 5;
      const target = track ? String(track) : kind === "audio" ? "a1" : "v1";
      return count + editorAddClips(cut, target, [{ src, name: node.title || node.id, duration, kind }]);
    }, 0);
  }

  const tracks = (cut: QuickCutState) => ({ tracks: cut.tracks });
  const timeline = (cut: QuickCutState) => ({ ...tracks(cut), durationSec: editorDuration(cut) });

  /** Each answers what it has to report, or why not. */
  const actions: Record<string, (cut: QuickCutState, args: Fields) => Record<string, unknown> | string> = {
    // Works on the cut that is there and does not empty it first. Unlike `add_clips`, it succeeds
    // with no clip added.
    create(cut, args) {
      if (args.title) cut.title = String(args.title).slice(0, 80);
      return { addedClips: append(cut, args), ...timeline(cut) };
    },
    get_timeline: (cut) => timeline(cut),
    add_clips(cut, args) {
      const addedClips = append(cut, args);
      return addedClips > 0 ? { addedClips, ...timeline(cut) } : "没有可添加到时间线的有效媒体节点";
    },
    // `splitSelectedClip` is given no clip or time, so the selection and the playhead must be set
    // before it. Without a time the present playhead counts; a time of 0 is taken as given.
    split_clip(cut, { clip_id, time }) {
      if (!clip_id) return "分割片段需要提供 clip_id";
      cut.selectedClipId = String(clip_id);
      if (time !== undefined && time !== null) cut.playhead = Number(time);
      return splitSelectedClip(cut) ? tracks(cut) : "分割时间点不在片段有效范围内，无法分割";
    },
    delete_clip(cut, { clip_id }) {
      if (!clip_id) return "删除片段需要提供 clip_id";
      cut.selectedClipId = String(clip_id);
      return removeSelectedClip(cut) ? timeline(cut) : `找不到片段 ${clip_id}`;
    },
  };

  const isShown = () => canvas.ownerProject() === state.projectName;
  const done = (report: Record<string, unknown>): ToolResult => ({
    ok: true,
    node_id: "quickcut",
    data: { editor_id: "quickcut", ...report },
  });

  // Opening is asynchronous, so it is returned as `work`, with `land` to give the answer.
  function openWorkspace(): ToolResult | ToolRest<unknown> {
    if (!isShown()) return refuse("打开剪辑工作区仅支持在当前显示的项目中使用");
    if (!canvas.openQuickCutWorkspace) return refuse("剪辑工作区还没有安装，时间线可以继续编辑");
    return { work: async () => canvas.openQuickCutWorkspace?.(), land: () => done({ opened: true }) };
  }

  function run(args: Fields) {
    const action = String(args.action ?? "").trim();
    if (action === "open_workspace") return openWorkspace();
    // Own keys only, or a name such as "constructor" would find something inherited.
    if (!Object.hasOwn(actions, action)) return refuse(`不支持的剪辑台操作：${action}`);
    const cut = canvas.ensureQuickCutState();
    const report = actions[action](cut, args);
    if (typeof report === "string") return refuse(report);
    // An editor that is open shows the agent's edit at once.
    if (action !== "get_timeline" && isShown()) {
      canvas.quickWorkspace?.send("quickcut:init", canvas.quickCutInitPayload?.(cut));
    }
    return done(report);
  }

  canvas.operations.add({ name: "canvas_editor_op", changes: true, run });
}
