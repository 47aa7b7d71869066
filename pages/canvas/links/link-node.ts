/*
 * Brings a link node into a usable shape and draws its card. `ensureLinkNode` repairs the node in
 * place, `linkLook` settles which of four looks it has, and `linkNodeMarkup` builds the entry row
 * plus whatever that look calls for. The look comes from the `linkWork` map first and from the
 * node's own fields after that, so a card at work needs no mark in the document. Drawing calls
 * `ensureLinkNode` itself and may therefore fill in fields of the node.
 */
import { longformClock } from "../../../common/seconds";
import { sourceName } from "../../../common/source-names";
import { html, icon, type Markup } from "../../html";
import type { Canvas } from "../core/canvas";
import type { CanvasNode } from "../core/types";
import type { LinkFields } from "./fields";
import { inner } from "./inner";
import { trimPanelMarkup } from "./trim-panel";

/**
 * Promises just the fields that `ensureLinkNode` fills in: `url`, `linkStatus` and `trim`. The
 * others, such as `linkTitle`, may still be absent.
 */
export type LinkNode = CanvasNode & LinkFields;

/**
 * Changes the node it is given and returns that same object, so it can be called as often as one
 * likes; sound values stay as they are.
 */
export function ensureLinkNode(node: CanvasNode): LinkNode {
  const link = node as LinkNode;
  if (typeof node.url !== "string") link.url = "";
  // A stored value outside the three, such as "loading", becomes "ready" when the node has a film
  // or picture and "idle" when it has none.
  if (!["idle", "ready", "error"].includes(node.linkStatus ?? ""))
    link.linkStatus = node.src ? "ready" : "idle";
  // `typeof null` is "object" too, hence the second check.
  if (typeof node.trim !== "object" || node.trim === null) link.trim = { open: false, start: 0, end: 0 };
  // Older documents may hold the marks of work that ended with its page.
  for (const mark of ["linkBusy", "linkStage"]) Reflect.deleteProperty(node, mark);
  return link;
}

/** Failures that another configuration may get over, and those that another program may. */
const SETTINGS_HELP = /^(?:TIKHUB|GATEWAY)_(?:AUTH|QUOTA|NETWORK|NO_KEY|FAILED)$/;
/**
 * A code may stand in both lists: GATEWAY_FAILED also matches the pattern above, and its card
 * offers both buttons.
 */
const YTDLP_HELP = [
  "NEED_YTDLP",
  "PARSE_FAILED",
  "RISK_CONTROL",
  "HLS_UNSUPPORTED",
  "GATEWAY_NO_VIDEO",
  "GATEWAY_FAILED",
];

/** What the card shows. A link that an agent resolves says so in `status`. */
export function linkLook(canvas: Canvas, node: CanvasNode): "idle" | "loading" | "ready" | "error" {
  // Work on this page outranks what the node says. Audio and trim work leave the look alone, so
  // the finished film stays shown meanwhile.
  if (inner(canvas).linkWork.get(node.id)?.kind === "resolve") return "loading";
  const byAgent = { parsing: "loading", error: "error", ready: "ready" } as const;
  // An absent or unlisted `status` leaves the decision to `linkStatus`; a failed resolve clears
  // `status` for that reason.
  return byAgent[node.status as keyof typeof byAgent] ?? node.linkStatus;
}

export function linkNodeMarkup(canvas: Canvas, node: CanvasNode): Markup {
  const link = ensureLinkNode(node);
  const id = link.id;
  const look = linkLook(canvas, link);
  const work = inner(canvas).linkWork.get(link.id);
  const disabled = work?.kind === "resolve" ? " disabled" : "";
  const ready = inner(canvas).linkServiceReady;
  const hint = ready ? "粘贴作品链接或整段分享文案" : "粘贴作品链接 / 分享文案 / 短链";
  const parts = [
    html`<div class="link-entry"><input class="input" data-link-url="${id}" value="${link.url}" placeholder="${hint}" aria-label="视频链接" spellcheck="false"${disabled} /><button type="button" class="button primary" data-link-resolve="${id}" title="读取并下载作品，经云端解析时使用文本额度"${disabled}>${disabled ? "处理中" : "解析"}</button></div>`,
  ];
  if (look === "loading") {
    // An agent's work has no entry in `linkWork` and so no stage, which is when the general words
    // appear.
    parts.push(html`<p class="link-stage">${icon("clock")}${work?.stage || "解析中…"}</p>`);
  }
  if (look === "error") {
    const { errorTitle, error, errorHint, errorCode = "" } = link;
    const settings = SETTINGS_HELP.test(errorCode)
      ? html`<button type="button" class="button small" data-link-tikhub="${id}">${ready ? "检查解析配置" : "配置链接解析"}</button>`
      : "";
    const install = YTDLP_HELP.includes(errorCode)
      ? html`<button type="button" class="button small" data-link-install="${id}">安装 yt-dlp</button>`
      : "";
    parts.push(
      html`<div class="notice danger link-error" role="alert"><div><strong>${errorTitle || "解析失败"}</strong><p>${error}</p>${errorHint ? html`<small>${errorHint}</small>` : ""}${settings || install ? html`<div class="link-mends">${settings}${install}</div>` : ""}</div></div>`,
    );
  }
  // A card resolved by an agent may have `resolvedMediaUrl` without `src`; either one proves that
  // something was fetched.
  if (look === "ready" && (link.src || link.resolvedMediaUrl)) {
    // 65 seconds adds " · 1:05". Zero, as picture notes have, or a missing length adds nothing.
    const seconds = Number(link.durationSec) > 0 ? ` · ${longformClock(Number(link.durationSec))}` : "";
    const place = link.platform ? ` · ${sourceName(link.platform)}` : "";
    const result = link.isImageNote ? "图片节点" : "视频节点";
    parts.push(html`<p class="link-done">${icon("check")}已下载${seconds}${place}，${result}在右侧</p>`);
  }
  // The panel is told of work of any kind, not just of a trim.
  if (link.trim.open && look === "ready") parts.push(trimPanelMarkup(link, work !== undefined));
  return html`<div class="node-body node-link"><div class="link-card">${parts}</div></div>`;
}
