/*
 * Cuts a piece out of a film, puts an empty video node beside it that carries the piece as a
 * reference, and submits that node for generation. Permission to pay comes first, then the cut,
 * and submission only if the cut has landed. `orderFor` supplies the generation settings both for
 * the price label and for the node itself, and `draft` keeps the choices within what the model
 * offers.
 */
import { videoCapsOf } from "../../../common/models/catalogue-rules";
import { html } from "../../html";
import type { Canvas } from "../core/canvas";
import { timeMark } from "../core/lookups";
import type { CanvasNode } from "../core/types";
import { mayPay } from "../generation/access";
import { options } from "../generation/card/sheet";
import { shortTitle } from "./jobs";
import { filmRatioOption } from "./ratio";
import { WHITEMODEL_PRESETS } from "./white-looks";

interface WhiteModelDraft {
  preset: string;
  seconds: number;
  tier: string;
  ratio: "follow" | "9:16" | "16:9";
  start: number;
}

const WHITEMODEL_MODEL_ID = "video-value";
const LENGTHS = [4, 6, 8, 10, 12];
/** The submission's own toast would cover an earlier note. */
const NOTE_AFTER_MS = 1600;
const SHORTEST = 4;
const RATIOS = [{ value: "follow", label: "跟随原片" }, ...["9:16", "16:9"].map(filmRatioOption)];

/**
 * An unknown preset falls back to the mannequin, so callers always get a look with its text.
 */
const lookOf = (preset: string) => WHITEMODEL_PRESETS[preset] ?? WHITEMODEL_PRESETS.mannequin;

/** The movement of a film, played by a plain white figure. */
export function installWhiteModelTool(canvas: Canvas) {
  const caps = videoCapsOf(WHITEMODEL_MODEL_ID);
  const tiers = caps?.tiers ?? [];
  // Offers only lengths that the model can make. If its limits are unknown, 30 lets the whole list
  // through.
  const lengths = LENGTHS.filter((seconds) => seconds <= (caps?.duration.max ?? 30));

  // "follow" takes the direction of the given size: 1920 by 1080 becomes 16:9. A square, an
  // upright film or no size at all gives 9:16.
  const orderFor = (
    { tier, ratio }: WhiteModelDraft,
    seconds: number,
    size?: { width: number; height: number },
  ) => ({
    modelId: WHITEMODEL_MODEL_ID,
    model: caps?.label ?? "性价比版",
    videoSeconds: seconds,
    videoTier: tier,
    videoRatio: ratio !== "follow" ? ratio : size && size.height < size.width ? "16:9" : "9:16",
  });

  async function startWhiteModel(source: CanvasNode, draft: WhiteModelDraft) {
    // What was on the screen when the button was pressed is what is bought.
    const plan = { ...draft };
    // Taken before the first await, so that paying and submitting refer to the project in which
    // the button was pressed.
    const project = canvas.projectMark();
    if (!(await mayPay(canvas, "video", project))) return;
    // Set only inside `land`. If the cut fails or is stopped it stays undefined, and nothing is
    // submitted.
    let film: CanvasNode | undefined;
    let shortened = "";
    await canvas.runVideoToolJob(source, {
      label: "参考段截取",
      busy: "准备参考段…",
      work: (bridge, file) => bridge.whiteModelRef({ ...file, seconds: plan.seconds, start: plan.start }),
      land(now, clip) {
        // Whole seconds, never fewer than four: a clip of 5.2 gives 5, one of 3.1 gives 4. A
        // length of zero falls back to the one asked for.
        const seconds = Math.max(SHORTEST, Math.round(clip.durationSec || plan.seconds));
        // Half a second of slack keeps small cutting differences quiet: of 8 seconds, 7.6 passes
        // as full and 7.4 counts as shorter.
        const isShorter = clip.durationSec < plan.seconds - 0.5;
        const { label, text } = lookOf(plan.preset);
        const name = `${label} · ${shortTitle(now, 16)}`;
        const { mediaUrl: src, durationSec } = clip;
        // The clip serves only as a reference, so the address and media size are cleared and the
        // node starts out empty.
        film = canvas.addMadeFromVideo("video", now, clip, {
          ...orderFor(plan, seconds, clip),
          src: undefined,
          status: "empty",
          mediaWidth: undefined,
          mediaHeight: undefined,
          title: isShorter ? `${name}（${seconds} 秒）` : name,
          prompt: text,
          references: [{ id: `ref-${timeMark()}`, kind: "video", name: clip.name, src, durationSec }],
          derivedKind: "whitemodel",
        });
        canvas.ensureGeneration(film);
        if (isShorter)
          shortened = `原片只剩 ${clip.sourceDurationSec.toFixed(1)} 秒，参考段按 ${seconds} 秒截取`;
        return { nodes: [film], done: "参考段已截好，开始生成白模" };
      },
    });
    if (!film) return;
    canvas.submitMade(film, project);
    if (shortened) setTimeout(() => canvas.toast(shortened), NOTE_AFTER_MS);
  }

  canvas.toolbarTools.add({
    id: "whitemodel",
    label: "生成白模",
    desc: "动作和运镜不变，人物换成素白模型",
    icon: "cube",
    on: "film",
    place: "more",
    order: 40,
    draft({ preset = "", seconds, tier, ratio, start }: Partial<WhiteModelDraft>): WhiteModelDraft {
      // The drafted tier counts only if the model still has it. After that come 720p, the model's
      // first tier, and the bare name if no tiers are known.
      const known = [tier, "720p"].find((id) => tiers.some((one) => one.id === id));
      return {
        preset: Object.hasOwn(WHITEMODEL_PRESETS, preset) ? preset : "mannequin",
        seconds: lengths.includes(Number(seconds)) ? Number(seconds) : SHORTEST,
        tier: known ?? tiers[0]?.id ?? "720p",
        ratio: ratio === "9:16" || ratio === "16:9" ? ratio : "follow",
        start: Math.max(0, Number(start) || 0),
      };
    },
    panel: {
      body(_, { preset, seconds, tier, ratio }: WhiteModelDraft) {
        const looks = Object.entries(WHITEMODEL_PRESETS).map(([value, { label }]) => ({ value, label }));
        const times = lengths.map((length) => ({ value: String(length), label: `${length} 秒` }));
        const sizes = tiers.map(({ id, label }) => ({ value: id, label }));
        const row = (label: string, field: string, current: string, list: typeof looks) =>
          html`<div class="tool-line"><span>${label}</span>${options(label, `data-white-${field}`, current, list)}</div>`;
        return html`${row("造型", "preset", preset, looks)}<p class="tool-hint">${lookOf(preset).hint}</p>${row("时长", "seconds", String(seconds), times)}${row("清晰度", "tier", tier, sizes)}${row("画幅", "ratio", ratio, RATIOS)}`;
      },
      note: () => "使用视频额度 · 生成一条新视频，原片保留",
      send: { label: "生成白模" },
      controls: ["preset", "seconds", "tier", "ratio"].map((field) => ({
        on: "click",
        control: `[data-white-${field}]`,
        // Writes the button's text as it is, so seconds may be "8" here. `draft` turns it back
        // into a number.
        run: ({ draft, value }) => void (draft[field] = value),
      })),
    },
    price: (_, draft: WhiteModelDraft) =>
      canvas.quotaLabelForNode(
        canvas.ensureGeneration({ id: "", type: "video", ...orderFor(draft, draft.seconds) }),
      ),
    send: startWhiteModel,
  });
}
