/*
 * Registers the renderer for the video card's parameter sheet together with the controls that
 * answer to it. Drawing reads the node and the capabilities of its model, picks a layout by the
 * model's kind and joins the sections into one string. The buttons carry data attributes that the
 * click controls match; a click changes the node first and then calls showCardEdit, so that the
 * sheet is drawn from the new values. The two typed fields are matched by id and call noteCardEdit
 * instead.
 */
import { videoCapsOf } from "../../../../common/models/catalogue-rules";
import { videoTrackingIssue } from "../../../../common/models/character-transfer";
import type { ContentMode } from "../../../../common/models/types";
import {
  pickVideoMode,
  videoMode,
  videoModes,
  videoOrientationOf,
} from "../../../../common/models/video-rules";
import { html } from "../../../html";
import { escapeHtml, icon } from "../../../markup";
import type { Canvas } from "../../core/canvas";
import { setFields } from "../../core/set-fields";
import type { CanvasNode } from "../../core/types";
import { onAction } from "./controls";
import { videoDurationMarkup } from "./duration";
import { videoRefAudioMarkup, videoRefGuardMarkup } from "./guard";
import { cardOf } from "./inner";
import { glyphOf, type Option, options, ratioOption, section } from "./sheet";
import { videoRefVideoMarkup, videoSlotMarkup } from "./slots";

const VIDEO_ORIENTATIONS = [
  { id: "portrait", label: "竖屏", ratio: "9:16" },
  { id: "landscape", label: "横屏", ratio: "16:9" },
];
/**
 * Exclusive upper bound of a drawn seed: the highest one is 2147483647. Typed seeds are not held
 * to it.
 */
const SEEDS = 2 ** 31;

/** What can be chosen for a film; every model family has its own layout. */
export function installVideoSheet(canvas: Canvas) {
  function orientationRow(node: CanvasNode) {
    const caps = videoCapsOf(node.modelId);
    // Motion models offer their own sizes, which are reduced to an orientation: 1280×720 gives
    // landscape, while a square such as 720×720 is not wider than high and gives portrait.
    const list =
      caps?.kind === "motion"
        ? (caps.tiers ?? []).map(({ w = 0, h = 0, label }) => ({
            value: w > h ? "landscape" : "portrait",
            label: `${label} ${w}×${h}`,
          }))
        : VIDEO_ORIENTATIONS.map(({ id, label, ratio }) => ({
            value: id,
            label: html`${glyphOf(ratio)}${label} ${ratio}`,
          }));
    return options("画幅", "data-pick-orientation", videoOrientationOf(node), list);
  }

  function ratioRow(node: CanvasNode) {
    const ratios = canvas.videoAvailableRatios(node);
    // The stored ratio may be one that this model does not offer. The first available ratio is
    // then shown as picked, but the node itself is not changed by drawing.
    const current = ratios.find((ratio) => ratio === node.videoRatio) ?? ratios[0];
    return options("比例", "data-pick-video-ratio", current, ratios.map(ratioOption));
  }

  function tierRow(node: CanvasNode) {
    // A tier names its own maximum just where it is tighter than the model's, or where the model's
    // is unknown: with a longest duration of 15, a tier of 10 gets the title and a tier of 15 gets
    // none.
    const longest = videoCapsOf(node.modelId)?.duration.max;
    const list = canvas.videoTierOptions(node).map(({ id, label, maxSeconds }) => ({
      value: id,
      label: escapeHtml(label),
      title: maxSeconds && (!longest || longest > maxSeconds) ? `最长 ${maxSeconds}s` : undefined,
    }));
    return options("清晰度", "data-pick-video-tier", canvas.videoTierOf(node), list);
  }

  function modeSection(node: CanvasNode) {
    const modes = videoModes(node);
    const current = videoMode(node);
    if (!current) return "";
    // Several modes share a type or an act, so the Set leaves one button for each value, in the
    // order in which the modes first name it.
    const each = (field: "type" | "act"): Option[] =>
      [...new Set(modes.map((mode: ContentMode) => mode[field]))].map((value) => ({ value, label: value }));
    const textures = [
      { value: "0", label: "标准" },
      { value: "1", label: "真实质感" },
    ];
    const row = (name: string, attribute: string, picked: string, list: Option[]) =>
      `<div><small aria-hidden="true">${name}</small>${options(name, attribute, picked, list)}</div>`;
    const rows = [
      row("类型", "data-mode-type", current.type, each("type")),
      row("戏型", "data-mode-act", current.act, each("act")),
      current.type === "真人"
        ? row("质感", "data-mode-texture", current.realistic ? "1" : "0", textures)
        : "",
    ];
    const body = `<div class="generation-modes">${rows.join("")}</div><p class="field-hint">${escapeHtml(current.hint)}</p>`;
    return section("内容模式", `${current.id}/${modes.length}`, body);
  }

  function seedSection(node: CanvasNode) {
    if (!videoCapsOf(node.modelId)?.seed) return "";
    if (!node.showSeed) {
      return `<div><button type="button" class="button quiet small" data-generation-action="show-seed">${icon("lock")}固定随机种子</button></div>`;
    }
    // A seed of 0 is a real choice and counts as locked, which is why this compares with the empty
    // values and does not test for truth.
    const isSet = node.videoSeed !== "" && node.videoSeed !== undefined;
    const field = `<input class="input" type="number" id="videoSeedInput" aria-label="随机种子" min="0" step="1" placeholder="留空每次随机" value="${escapeHtml(node.videoSeed)}" />`;
    const random = `<button type="button" class="button small" data-generation-action="seed-random">随机</button>`;
    return section(
      "随机种子",
      isSet ? "已锁定" : "自动",
      `<div class="generation-row">${field}${random}</div>`,
    );
  }

  function noticeMarkup(node: CanvasNode) {
    const { tagline, eta } = videoCapsOf(node.modelId) ?? {};
    // Either part may be missing; filtering before the join keeps a stray separator out of the
    // line.
    return `<p class="field-hint">${escapeHtml([tagline, eta].filter(Boolean).join(" · "))}</p>`;
  }

  function trackingSection(node: CanvasNode) {
    const issue = videoTrackingIssue(node.videoSubjectToReplace);
    const field = `<input class="input" type="text" id="videoSubjectToReplace" aria-label="追踪对象" spellcheck="false" placeholder="person" value="${escapeHtml(node.videoSubjectToReplace)}" aria-invalid="${Boolean(issue)}" aria-describedby="videoTrackingError" />`;
    // The paragraph is drawn even without an issue, only hidden, because the input control below
    // looks it up by this id and fills it while the user types.
    const error = `<p class="field-error" id="videoTrackingError" ${issue ? "" : "hidden"}>${escapeHtml(issue)}</p>`;
    const hint = '<p class="field-hint">默认 person。可填 white dog 或 person, cell phone。</p>';
    return section("追踪对象", "选填", field + hint + error);
  }

  // The order of each returned array is the order on the card. The shared sections are built
  // before the switch, so a layout may simply leave some out, as the motion one does with tier and
  // duration.
  function sections(node: CanvasNode): string[] {
    const caps = videoCapsOf(node.modelId);
    const pixels = canvas.videoPixelLabel(node);
    const { value, body } = videoDurationMarkup(canvas, node);
    const duration = section("时长", value, body);
    const tier = section("清晰度", "", tierRow(node));
    const slots = videoSlotMarkup(canvas, node);
    const video = videoRefVideoMarkup(canvas, node);
    // A model without known capabilities gets the same layout as "h3-multimode".
    switch (caps?.kind ?? "h3-multimode") {
      case "h3-multimode":
        return [
          modeSection(node),
          slots,
          section("画幅", pixels, orientationRow(node)),
          tier,
          duration,
          seedSection(node),
        ];
      case "h3-comfy": {
        // An empty list of ratios counts like a missing one, and the choice falls back to portrait
        // or landscape.
        const frame = caps?.ratios?.length
          ? section("比例", pixels, ratioRow(node))
          : section("画幅", pixels, orientationRow(node));
        return [noticeMarkup(node), slots, frame, tier, duration, seedSection(node)];
      }
      case "h3-character-transfer":
        return [
          video,
          '<p class="field-hint">每张参考图替换一个角色。默认从左到右对应，图少时优先替换主要角色。</p>',
          trackingSection(node),
          section("画幅", "768p", orientationRow(node)),
          duration,
          slots,
        ];
      case "motion":
        return [
          noticeMarkup(node),
          slots,
          video,
          section("画幅", "", orientationRow(node)),
          seedSection(node),
        ];
      default:
        return [
          noticeMarkup(node),
          video,
          section("比例", "", ratioRow(node)),
          tier,
          duration,
          slots,
          seedSection(node),
        ];
    }
  }

  // The sheet is joined in reading order: the guard, the sections of the model's layout, the
  // reference audio, and the cost line last.
  cardOf(canvas).cardSheets.video = (node) => {
    const [spec, quota] = canvas.videoCostStrip(node);
    return [
      videoRefGuardMarkup(canvas, node),
      ...sections(node),
      videoRefAudioMarkup(canvas, node),
      `<p class="generation-cost"><span data-video-cost>${escapeHtml(spec)}</span><span>${quota}</span></p>`,
    ].join("");
  };

  // One attribute name serves both as the selector and as the source of the value, so it must be
  // the very name that the row passed to `options`.
  const pick = (attribute: string, change: (node: CanvasNode, value: string) => void) =>
    canvas.cardControls.push({
      on: "click",
      control: `[${attribute}]`,
      run(node, element) {
        change(node, element.getAttribute(attribute) ?? "");
        cardOf(canvas).showCardEdit(node);
      },
    });
  pick("data-pick-video-tier", (node, tier) => void (node.videoTier = tier));
  // Orientation and ratio both set videoShapeChosen along with the value, which records that the
  // shape was picked by hand.
  pick("data-pick-orientation", (node, videoOrientation) =>
    setFields(node, { videoOrientation, videoShapeChosen: true }),
  );
  pick("data-pick-video-ratio", (node, videoRatio) =>
    setFields(node, { videoRatio, videoShapeChosen: true }),
  );
  pick("data-mode-type", (node, type) => pickVideoMode(node, { type }));
  pick("data-mode-act", (node, act) => pickVideoMode(node, { act }));
  // The texture buttons carry "1" and "0"; comparing with "1" turns them into the boolean that the
  // mode is picked by.
  pick("data-mode-texture", (node, texture) => pickVideoMode(node, { realistic: texture === "1" }));

  canvas.cardControls.push(
    onAction("show-seed", (node) => {
      // The flag lives on the node, so the seed field stays open when the sheet is drawn again.
      node.showSeed = true;
      cardOf(canvas).showCardEdit(node);
    }),
    onAction("seed-random", (node) => {
      node.videoSeed = Math.floor(Math.random() * SEEDS);
      cardOf(canvas).showCardEdit(node);
    }),
    {
      on: "input",
      control: "#videoSeedInput",
      run(node, element) {
        const text = (element as HTMLInputElement).value.trim();
        // An emptied field stays "", which means a random seed, and must not turn into 0.
        // Otherwise "3.9" becomes 3, "-5" becomes 0, and text that is no number becomes 0 as well.
        node.videoSeed = text === "" ? "" : Math.max(0, Math.trunc(Number(text)) || 0);
        cardOf(canvas).noteCardEdit(node);
      },
    },
    {
      on: "input",
      control: "#videoSubjectToReplace",
      run(node, element) {
        // The text is stored even when it has an issue. Only the error and the invalid mark are
        // updated in place, and textContent needs no escaping, unlike the same message in the
        // markup.
        node.videoSubjectToReplace = (element as HTMLInputElement).value;
        const issue = videoTrackingIssue(node.videoSubjectToReplace);
        element.setAttribute("aria-invalid", String(Boolean(issue)));
        const error = canvas.element("videoTrackingError");
        error.textContent = issue;
        error.hidden = !issue;
        cardOf(canvas).updateGenerationMeta(node);
        cardOf(canvas).noteCardEdit(node);
      },
    },
  );
}
