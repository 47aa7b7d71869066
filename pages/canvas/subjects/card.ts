/*
 * Turns a subject node into the markup of its card. `subjectEditorMarkup` prepares the node,
 * answers with a short invitation while there are no members, and otherwise joins header, panels,
 * section bar, member list and footer. These parts read the node and leave it unchanged; the data
 * attributes they write are the link to `actions.ts`, which acts on them. Pictures in the grid and
 * the header are asked for as small previews, and the large one of the preview view by its media
 * address.
 */
import { escapedByHand, html, icon, type Markup } from "../../html";
import { servedPreview, thumbMarkup, thumbWidth } from "../../previews";
import type { Canvas } from "../core/canvas";
import type { CanvasNode } from "../core/types";
import type { SubjectMember } from "./fields";
import { ensureSubjectNode, type SubjectNode } from "./members";

/** What can be taken over from the canvas. */
export const readyImages = (canvas: Canvas) =>
  canvas.state.nodes.filter((node) => node.type === "image" && node.src && node.status === "ready");

/** Each redraw makes these pictures anew: originals would be blank for a moment. */
const small = (src: string, width: number) => servedPreview(src, thumbWidth(width));

/**
 * An empty title leaves the attribute out altogether. An empty `look` is not the same as none: the
 * default `quiet` steps in just for `undefined`, so passing "" gives a button with neither look.
 */
const button = (action: string, label: string | Markup, title = "", look = "quiet") =>
  html`<button type="button" class="button small ${look}" data-subject-action="${action}"${title && html` title="${title}"`}>${label}</button>`;

/**
 * The label mirrors what `addFromCanvas` will do: a selection is announced first, then the
 * pictures not yet imported.
 */
function importButton(canvas: Canvas, { members }: SubjectNode): Markup {
  const ready = readyImages(canvas);
  const selected = ready.filter((node) => canvas.state.selected.has(node.id)).length;
  // A picture is fresh if no member shows the same source now; earlier versions are not compared.
  // With five ready, two of them members and none selected, the label offers 3.
  const fresh = ready.filter((node) => !members.some((member) => member.src === node.src)).length;
  let label = ready.length > 0 ? "画布图片已全部导入" : "从画布导入";
  if (selected > 0) label = `导入选中的 ${selected} 张`;
  else if (fresh > 0) label = `导入画布图片（${fresh}）`;
  // Selected pictures keep the button enabled even if they are members already; the import then
  // answers with its own message.
  const disabled = selected + fresh === 0 ? " disabled" : "";
  return html`<button type="button" class="button small" data-subject-action="add-canvas"${disabled}>${icon("import")}${label}</button>`;
}

function subjectMemberMarkup(subject: SubjectNode, member: SubjectMember): Markup {
  const id = member.id;
  const name = member.name;
  const isCover = subject.coverId === member.id;
  const pin = isCover ? "取消封面" : "设为封面";
  // The badge includes the present picture: two earlier versions show 3, and a member without any
  // has no badge.
  const versions = member.versions.length > 0 ? html`<b>${member.versions.length + 1}</b>` : "";
  const choice = (section: string, label: string) =>
    html`<option value="${section}"${member.section === section ? " selected" : ""}>${label}</option>`;
  const sections = subject.subjectSections.map((section) => choice(section, section));
  // Without sections there is nothing to move to, so the select is left out. Its first option has
  // the empty value, which puts a member in no section.
  const picker =
    subject.subjectSections.length > 0
      ? html`<select data-subject-section-pick="${id}" title="移动到分区" aria-label="移动到分区">${choice("", "未分区")}${sections}</select>`
      : "";
  // Conditions that do not hold leave `false` in the list, which is filtered out before joining.
  const classes = [
    "subject-member",
    isCover && "is-cover",
    subject.activeMemberId === member.id && "is-active",
  ];
  // Here the attribute's name is the variable part and its value is the member's id, as `onMember`
  // expects it.
  const tool = (attribute: string, title: string, content: Markup, look = "") =>
    html`<button type="button" class="subject-tool ${look}" ${attribute}="${id}" title="${title}" aria-label="${title}">${content}</button>`;
  return html`<div class="${classes.filter(Boolean).join(" ")}"><button type="button" class="subject-picture" data-subject-active="${id}" title="设为当前素材"><img src="${small(member.src, 400)}" alt="${name}" draggable="false" loading="lazy" decoding="async" /></button>${tool("data-subject-cover", pin, icon("star"), `subject-pin${isCover ? " is-on" : ""}`)}${tool("data-subject-remove", "从主体移除", icon("x"), "subject-remove")}${tool("data-subject-history", "历史版本", html`${icon("history")}${versions}`, "subject-history")}<input class="subject-name" data-subject-name="${id}" value="${name}" aria-label="素材名称" spellcheck="false" /><div class="subject-marks"><button type="button" class="subject-role" data-subject-role="${id}" title="点击切换分类">${member.role}</button>${picker}</div></div>`;
}

/** Also painted directly while a slider moves. */
export const coverStyle = ({ coverZoom, coverOffsetY }: SubjectNode) =>
  `transform:scale(${Number(coverZoom).toFixed(2)}) translateY(${Math.round(coverOffsetY)}%)`;

function header(subject: SubjectNode): Markup {
  const { members, coverShape, subjectView, subjectLayout, subjectColumns } = subject;
  const cover = members.find((member) => member.id === subject.coverId);
  // The heading names the active member, and the cover's member if the active id finds none.
  const active = members.find((member) => member.id === subject.activeMemberId) ?? cover;
  // Names each role once in member order and skips blank ones: 角色, 场景, 角色 become "角色 / 场景".
  const roles = [...new Set(members.map((member) => member.role).filter(Boolean))].join(" / ");
  // A cover id that no member has leaves the avatar empty.
  const picture = cover
    ? html`<img src="${small(cover.src, 100)}" alt="" draggable="false" style="${coverStyle(subject)}" />`
    : "";
  // The switches are labelled with the present state, not with the one a click leads to: 3 columns
  // read "3 列".
  return html`<div class="subject-head"><span class="subject-avatar is-${coverShape}">${picture}</span><div class="subject-words"><strong>${active?.name}</strong><small>${members.length} 个素材${roles && ` · ${roles}`}</small></div>${button("view", subjectView === "preview" ? "预览" : "平铺", "切换平铺 / 预览")}${button("layout", subjectLayout === "gallery" ? "瀑布流" : "宫格", "切换宫格 / 瀑布流")}${button("columns", `${subjectColumns} 列`, "切换宫格列数")}${button("cover", "封面", "封面设置")}</div>`;
}

function coverPanel(subject: SubjectNode): Markup {
  const shape = (value: string, label: string) =>
    html`<button type="button" data-subject-cover-shape="${value}" aria-selected="${subject.coverShape === value}">${label}</button>`;
  // `name` completes the attribute that `actions.ts` follows while the slider moves. The array
  // holds the limits and the step: zoom runs from 1 to 2 by 0.05, the offset from -40 to 40
  // percent by 1.
  const slider = (name: string, label: string, value: number, [min, max, step]: number[]) =>
    html`<input type="range" data-subject-cover-${name} aria-label="${label}" title="${label}" min="${min}" max="${max}" step="${step}" value="${value}" />`;
  return html`<div class="subject-panel subject-cover-panel"><span>封面</span><div class="tabs">${shape("circle", "圆形")}${shape("rounded", "圆角")}</div>${slider("zoom", "封面缩放", subject.coverZoom, [1, 2, 0.05])}${slider("offset", "封面上下位移", subject.coverOffsetY, [-40, 40, 1])}${button("cover-remove", "移除")}</div>`;
}

/**
 * The first tab carries the empty section, which `memberList` takes as no filter.
 */
function sectionBar({ subjectSections, subjectSection }: SubjectNode): Markup {
  const tab = (section: string, label: string) =>
    html`<button type="button" class="subject-section" data-subject-section="${section}" aria-pressed="${subjectSection === section}">${label}</button>`;
  const tabs = subjectSections.map((section) => tab(section, section));
  return html`<div class="subject-sections">${tab("", "全部")}${tabs}${button("add-section", "＋分区", "新建分区")}</div>`;
}

function historyPanel(subject: SubjectNode): Markup {
  const member = subject.members.find((one) => one.id === subject.historyMemberId);
  // Covers both a closed panel, whose id is empty, and an id whose member has been removed.
  if (!member) return html``;
  // Member and version id are joined by `|` because the click handler needs both and splits them
  // there again. The present picture has no version id and sends `current`.
  const entry = (version: string, src: string, label: string) =>
    html`<button type="button" data-subject-version="${`${member.id}|${version}`}" title="${label}"${version === "current" ? html` aria-current="true"` : ""}>${escapedByHand(thumbMarkup(src, 200))}<span>${label}</span></button>`;
  const count = member.versions.length;
  // Versions are stored newest first, so the numbers run down: of three, index 0 is v3 and index 2
  // is v1. A version without a name borrows the member's.
  const earlier = member.versions.map((version, index) =>
    entry(version.id, version.src, `v${count - index} · ${version.name || member.name}`),
  );
  return html`<div class="subject-panel subject-versions"><div class="subject-panel-head"><strong>${member.name}</strong><button type="button" class="button small quiet" data-subject-history-close="1">关闭</button></div><div class="subject-version-list">${entry("current", member.src, `当前 · ${member.name}`)}${earlier}</div>${button("new-version", html`${icon("upload")}上传新版本`, "", "")}</div>`;
}

/**
 * Needs at least one member, or `active` would be undefined below; `subjectEditorMarkup` returns
 * before this for an empty subject.
 */
function preview(canvas: Canvas, { members, activeMemberId }: SubjectNode): Markup {
  // An active id that finds no member falls back to the first one.
  const active = members.find((member) => member.id === activeMemberId) ?? members[0];
  const thumbnails = members.map((member) => {
    const current = member === active ? html` aria-current="true"` : "";
    return html`<button type="button" data-subject-active="${member.id}" title="${member.name}"${current}><img src="${small(member.src, 100)}" alt="${member.name}" draggable="false" /></button>`;
  });
  const address = canvas.mediaAddress(active.src);
  return html`<figure class="subject-preview"><img src="${address}" alt="" draggable="false" /><figcaption>${active.name}</figcaption></figure><div class="subject-strip">${thumbnails}</div>`;
}

function memberList(canvas: Canvas, subject: SubjectNode): Markup {
  // The preview shows the members of all sections, whichever section is chosen.
  if (subject.subjectView === "preview") return preview(canvas, subject);
  const { members, subjectSection, subjectLayout, subjectColumns } = subject;
  const shown = members.filter((member) => !subjectSection || member.section === subjectSection);
  // Just a chosen section can come out empty here: without one the filter lets every member
  // through, and a subject with no members never gets this far.
  if (shown.length === 0)
    return html`<p class="subject-none">这个分区还没有素材，可以在「全部」里把素材移过来</p>`;
  const cells = shown.map((member) => subjectMemberMarkup(subject, member));
  // The layout's name becomes part of the class, and the column count reaches the stylesheet as a
  // custom property.
  return html`<div class="subject-${subjectLayout}" style="--columns:${Number(subjectColumns)}">${cells}</div>`;
}

const PICTOGRAM = html`<svg class="subject-pictogram" viewBox="0 0 96 40" aria-hidden="true"><circle cx="18" cy="20" r="13"/><path d="M48 7 62 33H34Z"/><rect x="66" y="8" width="25" height="25" rx="5"/></svg>`;

/** The card of a subject that is no slot of a workbench. */
export function subjectEditorMarkup(canvas: Canvas, node: CanvasNode): Markup {
  // The parts below read lists and settings without checking for them, so the node must pass
  // through here first.
  const subject = ensureSubjectNode(node);
  const add = html`<button type="button" class="icon-button small subject-add" data-subject-action="add-file" title="添加成员" aria-label="添加成员">${icon("plus")}</button>`;
  if (subject.members.length === 0) {
    return html`<div class="node-body node-subject"><div class="subject is-empty">${PICTOGRAM}<strong>创建你的主体</strong><p>描述你的想法让 Agent 生成，或上传已有素材</p><div class="subject-foot">${button("add-file", html`${icon("plus")}添加`, "", "primary")}${importButton(canvas, subject)}</div></div>${add}</div>`;
  }
  // The order here is the order on the card. `historyPanel` decides for itself whether it is
  // empty, while the cover panel depends on the flag tested here.
  const parts = [
    header(subject),
    subject.coverPanel ? coverPanel(subject) : "",
    sectionBar(subject),
    historyPanel(subject),
    memberList(canvas, subject),
    html`<div class="subject-foot">${button("add-file", html`${icon("plus")}添加素材`, "", "")}${importButton(canvas, subject)}</div>`,
  ];
  // `.subject` is the element that `index.ts` measures to fit the node's height; the add button
  // stands outside it.
  return html`<div class="node-body node-subject"><div class="subject">${parts}</div>${add}</div>`;
}
