/*
 * Adds the toolbar tool that asks for nine shots on one sheet. normalizeNineGrid turns whatever
 * was stored into a complete draft; the panel shows it, and the controls write each input back
 * into it. The generation part then reads prompt, references and size from the draft. Reference
 * handling and shot writing come from installers of their own, whose markup and controls are woven
 * into this panel.
 */
import { NINE_REF_LIMIT, NINE_SCHEMES, NINE_STYLES } from "../../../../common/image-tools/nine-grid";
import {
  type NineGridDraft,
  type NineReference,
  nineGridPrompt,
  nineGridRefs,
  nineScheme,
} from "../../../../common/image-tools/nine-grid-prompt";
import { html, type Markup } from "../../../html";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { options, ratioOption } from "../../generation/card/sheet";
import type { ToolControl } from "../../toolbar/tools";
import { composerModel } from "../derived/models";
import { field, isTier, SHEET_RATIOS, TIERS } from "./fields";
import { installNineReferences } from "./nine-references";
import { installShotWriter } from "./shot-writer";

const CELLS = 9;
const STORY_MAX = 300;
const BEAT_MAX = 90;
const OWN = "nine-ref-node";
const SIZES: Record<string, [width: number, height: number]> = {
  "9:16": [360, 640],
  "16:9": [640, 360],
  "1:1": [520, 520],
};

const asText = (value: unknown) => (typeof value === "string" ? value : "");

/** The node's own picture comes along until the user takes it out; it is always the present one. */
function refsOf(
  stored: Partial<NineGridDraft> & { useReference?: boolean },
  node: CanvasNode,
): NineReference[] {
  const name = node.title || "当前图";
  // Until its user says what it shows, that is what the scheme has first.
  const own = { id: OWN, name, src: node.src ?? "", role: "", from: "node" as const };
  // A stored list wins even when it is empty, so a picture taken out stays out. Without a list,
  // useReference set to false means none, and anything else starts with the node's own picture.
  const refs = Array.isArray(stored.refs) ? stored.refs : stored.useReference === false ? [] : [own];
  // The node's own entry takes the present src, whatever was stored. Entries without a src go
  // before the cut, so they use up none of the NINE_REF_LIMIT places.
  return refs
    .map((ref) =>
      ref.from === "node" ? { ...ref, src: own.src, name: node.title || ref.name || name } : ref,
    )
    .filter(({ src }) => src)
    .slice(0, NINE_REF_LIMIT);
}

/**
 * Each setting falls back by itself: an unknown ratio becomes 16:9 and leaves the scheme as it
 * was. Only the style also depends on another field, the references.
 */
export function normalizeNineGrid(stored: Partial<NineGridDraft>, node: CanvasNode): NineGridDraft {
  const refs = refsOf(stored, node);
  // Without references, a style that needs one is not allowed, and a stored one gives way to the
  // first that is.
  const styles = NINE_STYLES.filter(({ needsReference }) => refs.length > 0 || !needsReference);
  const { scheme = "", ratio = "", tier = "", beats, earlier } = stored;
  // Cells go by index, so the length must be right: a list of eight texts is dropped for nine
  // empty ones. The entries are not checked here; mapping them through asText does that, and makes
  // a new array that can be written to without touching the stored one.
  const isSheet = (texts: unknown): texts is string[] => Array.isArray(texts) && texts.length === CELLS;
  return {
    refs,
    scheme: Object.hasOwn(NINE_SCHEMES, scheme) ? scheme : "story",
    style: (styles.find(({ id }) => id === stored.style) ?? styles[0]).id,
    ratio: SHEET_RATIOS.includes(ratio) ? ratio : "16:9",
    tier: isTier(tier) ? tier : "2k",
    story: asText(stored.story),
    frame: stored.frame ?? true,
    beats: isSheet(beats) ? beats.map(asText) : Array(CELLS).fill(""),
    earlier: isSheet(earlier) ? earlier.map(asText) : undefined,
  };
}

/** Draws nine shots of one scene on one sheet. */
export function installNineGridTool(canvas: Canvas) {
  const references = installNineReferences(canvas);
  const shots = installShotWriter(canvas);

  const choose = (name: "scheme" | "style" | "ratio" | "tier"): ToolControl<NineGridDraft> => ({
    on: "click",
    control: `[data-nine-${name}]`,
    // The name is both the end of the attribute and the key in the draft, so the two must match.
    run: ({ draft, value }) => void (draft[name] = value),
  });

  function cells(draft: NineGridDraft): Markup[] {
    // Shown as placeholders by index, so an empty cell tells which shot the scheme has for it.
    const usual = nineScheme(draft.scheme).beats;
    return draft.beats.map(
      (beat, index) =>
        html`<label data-key="${index}"><span>${index + 1}</span><textarea class="input" data-nine-beat="${index}" rows="2" maxlength="${BEAT_MAX}" aria-label="第 ${index + 1} 格" placeholder="${usual[index]}">${beat}</textarea></label>`,
    );
  }

  function body(node: CanvasNode, draft: NineGridDraft): Markup {
    const schemes = Object.entries(NINE_SCHEMES).map(([value, { label, desc }]) => ({
      value,
      label,
      title: desc,
    }));
    // The same filter as in normalizeNineGrid, applied to the references that the draft has now.
    const styles = NINE_STYLES.filter(({ needsReference }) => draft.refs.length > 0 || !needsReference);
    // Blanks alone do not count as written.
    const written = draft.beats.filter((beat) => beat.trim()).length;
    return html`${references.markup(node, draft)}<label class="nine-story"><span>故事<small>${draft.story.length} / ${STORY_MAX}</small></span><textarea class="input" data-nine-story rows="3" maxlength="${STORY_MAX}" placeholder="例：婆婆嫌儿媳花钱大手大脚，儿媳说买的都是能用的，婆婆一气之下把茶水撒在桌上">${draft.story}</textarea></label>${field("分镜结构", options("分镜结构", "data-nine-scheme", draft.scheme, schemes))}${field(
      "画面风格",
      options(
        "画面风格",
        "data-nine-style",
        draft.style,
        styles.map(({ id, label }) => ({ value: id, label })),
      ),
    )}${field("画幅", options("画幅", "data-nine-ratio", draft.ratio, SHEET_RATIOS.map(ratioOption)))}${field("清晰度", options("清晰度", "data-nine-tier", draft.tier, TIERS))}<div class="tool-line"><strong>九格镜头 <small>${written} / ${CELLS} 已写</small></strong>${shots.buttons(node, draft)}</div><div class="nine-cells">${cells(draft)}</div><label class="check"><input type="checkbox" data-nine-frame ${draft.frame ? "checked" : ""} />格与格之间画细边框（要逐格用就关掉，否则细线会留在每一格里）</label><p class="tool-hint">留空的格子用方案默认镜头；单格分辨率 = 整张 ÷ 3，嫌糊就把清晰度往上调。</p>`;
  }

  canvas.toolbarTools.add({
    id: "nine-grid",
    label: "九宫格分镜",
    desc: "一句故事变成九个连续镜头，排在一张图上",
    icon: "grid",
    place: "more",
    order: 50,
    isNew: true,
    draft: normalizeNineGrid,
    panel: {
      wide: true,
      body,
      note(_, { scheme, ratio, refs }: NineGridDraft) {
        const many = refs.length > 0 ? ` · 参考 ${refs.length}` : "";
        return `九宫格 · ${nineScheme(scheme).label} · ${ratio}${many}`;
      },
      send: { label: "生成九宫格分镜" },
      controls: [
        choose("scheme"),
        choose("style"),
        choose("ratio"),
        choose("tier"),
        { on: "input", control: "[data-nine-story]", run: ({ draft, value }) => void (draft.story = value) },
        {
          on: "input",
          control: "[data-nine-beat]",
          // The index that cells wrote into the attribute leads back to the place in beats.
          run: ({ draft, element, value }) => void (draft.beats[Number(element.dataset.nineBeat)] = value),
        },
        {
          on: "change",
          control: "[data-nine-frame]",
          run: ({ draft, value }) => void (draft.frame = value === "true"),
        },
        ...references.controls,
        ...shots.controls,
      ],
    },
    generation: {
      model: composerModel(canvas),
      prompt: (_, draft: NineGridDraft) => nineGridPrompt(draft),
      missing(_, { story, beats, refs }: NineGridDraft) {
        // The story, one cell or one reference is enough; texts of blanks count as nothing.
        const isEmpty = ![story, ...beats].some((text) => text.trim()) && refs.length === 0;
        return isEmpty ? "先写一句剧情，或加一张参考图，再生成九宫格" : undefined;
      },
      // Counted through nineGridRefs like the list below, so number and list agree.
      pictures: (draft: NineGridDraft) => nineGridRefs(draft).length,
      references: (_, draft: NineGridDraft) =>
        nineGridRefs(draft).map(({ id, name, src }) => ({ id, name, src, kind: "image" })),
      fields(_, { ratio, tier }: NineGridDraft) {
        // The lookup needs a ratio from SHEET_RATIOS, which normalizeNineGrid sees to; 16:9 gives
        // 640 by 360. For any other the destructuring would throw.
        const [width, height] = SIZES[ratio];
        return { imageRatio: ratio, imageTier: tier, width, height };
      },
    },
  });
}
