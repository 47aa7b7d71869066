import { AI_TOOL_TITLES, type AiToolId } from "../../../common/image-tools/edit-texts";
import { mediaModelName } from "../../../common/models/catalogue-rules";
import { photosCalled } from "../../../common/models/references";
import type { ConfirmRequest } from "../../../common/records/agent";
import { withPictureCount } from "../../../common/records/node-view";
import { asText, type Fields, listOf } from "../../../common/values";
import { formatCredits } from "../../shell/account/quota";
import { accountName } from "../../shell/account/session";
import { escapeHtml, modalTitle } from "../../shell/markup";
import { canvas } from "../../shell/reach";
import type { Shell } from "../../shell/shell";

const PROMPT_LENGTH = 7500;
/** Enough to read all that a tool is told: nobody should approve what is hidden. */
const ARGS_LENGTH = 20_000;

/** The tools of connectors, which work in other programs of this computer. */
const OUTSIDE_SOFTWARE = /^(?:mcp_|connect_connector$|connector_call$)/;

export const toolTitle = ({ title, tool }: ConfirmRequest): string => title || tool;

/** The picture's prompt is what its price is paid for, so it can still be changed. */
export const isPromptEditable = ({ tool, editableFields }: ConfirmRequest): boolean =>
  tool === "generate_image" && Array.isArray(editableFields) && editableFields.includes("prompt");

function waitLabel(ms: number): string {
  return ms >= 60_000 ? `${Math.round(ms / 60_000)} 分钟` : `${Math.round(ms / 1000)} 秒`;
}

/** What stands on the way out: the time that is left to answer. */
export function rejectLabel(leftMs: number): string {
  const seconds = Math.max(0, Math.ceil(leftMs / 1000));
  if (seconds === 0) return "取消";
  if (seconds <= 60) return `取消 (${seconds}s)`;
  return `取消 (${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")})`;
}

function payer(shell: Shell): string {
  const { user } = shell.accountSession;
  if (!user) return "本机配置的网关密钥";
  return shell.keyMismatch ? "本机密钥所属的另一个账号" : `当前账号 ${accountName(user)}`;
}

const titlesOf = (nodes: { title?: string; members?: unknown[] }[]) =>
  nodes.map(({ title, members }) => withPictureCount(title || "未命名", members?.length)).join("、");

/** What is done to which medium: ids and a tool's own words tell the user nothing. */
function subject({ tool, args, film }: ConfirmRequest): [string, string][] {
  if (film) {
    const rows: [string, string][] = [
      ["视频", film.title],
      ["参数", film.settings.join(" · ")],
    ];
    if (film.madeFrom.length > 0) rows.push(["参考素材", film.madeFrom.join("、")]);
    return rows;
  }
  const edit = tool === "image_ai_tool" && AI_TOOL_TITLES[args.tool as AiToolId];
  const named = [args.node_id, args.video_node_id, ...listOf(args.node_ids)];
  const sources = (canvas()?.projectAssets() ?? []).filter(({ id }) => named.includes(id));
  const rows: [string, string][] = [];
  if (edit) rows.push(["处理", edit]);
  if (sources.length > 0) rows.push(["素材", sources.map(({ title }) => title).join("、")]);
  // In their order: the prompt numbers them.
  const nodes = canvas()?.getState().nodes ?? [];
  const ids = listOf(args.reference_node_ids);
  const onCards = (id: unknown) => photosCalled(nodes, id).slice(0, 1);
  const references = ids.flatMap(
    (id) => nodes.find((node) => node.id === id) ?? onCards(id).map(({ name }) => ({ title: name })),
  );
  // They lie on another canvas when that one asks.
  const isHere = references.length === ids.length;
  if (ids.length > 0) rows.push(["参考素材", isHere ? titlesOf(references) : `${ids.length} 个`]);
  return rows;
}

const PICTURE_TOOLS = ["generate_image", "canvas_create_panorama", "image_ai_tool"];
const FILM_TOOLS = ["submit_video_node", "image_live_photo"];

/** What the account pays with, counted as it counts. */
function quotaOf({ tool, args, film }: ConfirmRequest): string {
  if (PICTURE_TOOLS.includes(tool)) return `${Number(args.count) || 1} 张图片额度`;
  const length = film?.settings.find((setting) => /^[\d.]+ 秒$/.test(setting)) ?? "";
  return FILM_TOOLS.includes(tool) ? `${length}视频额度` : "文本额度";
}

/** What is done, what it costs and who pays; for a picture also what will be made. */
function facts(shell: Shell, request: ConfirmRequest, editable: boolean): string {
  const { credits, sideEffect, args, details = {} } = request;
  const rows = [...(editable ? [] : Object.entries(details)), ...subject(request)];
  if (editable) {
    const { count = 1, ratio = "1:1" } = args;
    const model = mediaModelName("image", asText(args.model));
    rows.push(["图片", [model, `${count} 张`, ratio].filter(Boolean).join(" · ")]);
  }
  const known = typeof credits === "number" && Number.isFinite(credits);
  // What only works outside has no price to speak of.
  if (known || sideEffect === "cost") {
    const quota = credits && sideEffect === "cost" ? `${quotaOf(request)} · ` : "";
    const price = known ? `${quota}约 ${formatCredits(credits)} 点` : "暂时无法预估，以实际扣费为准";
    rows.push(["预计费用", price], ["付款", payer(shell)]);
  }
  if (rows.length === 0) return "";
  const row = ([name, value]: [string, string]) =>
    `<div><dt>${escapeHtml(name)}</dt><dd>${escapeHtml(value)}</dd></div>`;
  return `<dl class="facts confirm-facts" id="toolConfirmFacts">${rows.map(row).join("")}</dl>`;
}

function argsText(args: Fields): string {
  const text = JSON.stringify(args, null, 2);
  if (text.length <= ARGS_LENGTH) return text;
  return `${text.slice(0, ARGS_LENGTH)}\n…（共 ${text.length} 字，其余没有显示）`;
}

/** All that the call will do, but for what stands above it in words. */
function contentOf({ film, args, details }: ConfirmRequest): string {
  const rest = Object.entries(args).filter(([name]) => !details || !Object.hasOwn(details, name));
  if (details && rest.length === 0) return "";
  const [name, text] = film?.prompt ? ["提示词", film.prompt] : ["参数", argsText(Object.fromEntries(rest))];
  return `<pre class="confirm-args" tabindex="0" aria-label="${name}">${escapeHtml(text)}</pre>`;
}

/** What nobody should say yes to by habit. */
export function warningOf(request: ConfirmRequest): string {
  const texts = [
    request.mayBePaid &&
      `上一次「${toolTitle(request)}」的结果未知，可能已经完成并计费。先看看画布，确实要再做一次才确认。`,
    request.warning,
    request.tool === "submit_video_node" &&
      canvas()?.changedSince(asText(request.args.node_id), asText(request.args.prompt)),
  ];
  return texts.filter(Boolean).join("");
}

/** The dialog's content. The keyboard starts on the text: what was being typed elsewhere must not approve anything. */
export function confirmMarkup(shell: Shell, request: ConfirmRequest, prefix: string, waitMs: number): string {
  const editable = isPromptEditable(request);
  const title = escapeHtml(toolTitle(request));
  const hint = `<span id="toolConfirmHint">（${waitLabel(waitMs)}内未操作将自动取消${editable ? "，不会扣费" : ""}；鼠标操作时自动延至 3 分钟）</span>`;
  let text = `即将执行「${title}」，将使用对应的账户额度`;
  if (editable) {
    text = "下面是即将交给图片模型的最终内容。你可以先检查并修改，确认后将使用图片额度生成";
  } else if (request.tool === "call_plugin_method") {
    text = `即将在面板里执行「${title}」，请确认参数无误`;
  } else if (OUTSIDE_SOFTWARE.test(request.tool)) {
    text = `即将在外部软件里执行「${title}」。这一步会真实操作你本机上的软件，请确认参数无误`;
  } else if (request.sideEffect !== "cost") {
    text = `即将执行「${title}」，请确认内容无误`;
  }
  const content = editable
    ? `<label class="field"><span>生成提示词</span><textarea class="input" id="toolConfirmPrompt" rows="7" maxlength="${PROMPT_LENGTH}" spellcheck="false">${escapeHtml(request.args.prompt)}</textarea><span class="field-hint">可以直接修改画面内容；比例、张数和参考素材保持不变。</span></label>`
    : contentOf(request) +
      (request.each
        ? ""
        : `<label class="check"><input type="checkbox" id="toolConfirmRemember" /><span>本会话内「${title}」不再询问</span></label>`);
  // No reason to ask who wants no more questions.
  const warning = (request.film?.notice ?? "") + warningOf(request);
  return (
    modalTitle(editable ? "确认图片内容" : "需要你确认", "sparkles") +
    `<p class="confirm-text" id="toolConfirmText" tabindex="-1" data-autofocus>${escapeHtml(prefix)}${text}${hint}。</p>` +
    (warning && `<p class="notice warning" id="toolConfirmWarning">${escapeHtml(warning)}</p>`) +
    facts(shell, request, editable) +
    content +
    `<div class="modal-actions"><button class="button" type="button" id="toolConfirmReject">取消</button>` +
    `<button class="button primary" type="button" id="toolConfirmApprove" disabled>${editable ? "确认生成" : "确认执行"}</button></div>`
  );
}

/** What stays of a dialog that nobody answered. */
export const timedOutMarkup = (request: ConfirmRequest): string =>
  `${modalTitle("已超时取消", "clock")}<p>「${escapeHtml(toolTitle(request))}」没有等到你的确认，已经自动取消，没有扣费。需要的话，可以在对话里让它再来一次。</p>` +
  `<div class="modal-actions"><button class="button primary" type="button" data-close-modal>知道了</button></div>`;
