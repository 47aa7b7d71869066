/*
 * Writes the text prompt for a product video. compileH3Prompt fills the gaps of a loose request,
 * fits its shots to the length and passes the result to productPrompt, which can also be called
 * directly with a complete film and another wording. There the references are numbered first,
 * because the definitions, the shot lines and the speech all refer to them by those tags. The
 * shots then become the body, and h3Fields joins it with the sound and, where there are
 * references, their definitions, summary and retention notes.
 */
import { unlessNothing } from "../../lenient-json";
import { lineReader, spokenLine, type Turn } from "../../prompts/turns";
import type { ClipLook } from "../../records/viral";
import { formatShotClock } from "../../seconds";
import { cleanText } from "../../values";
import { fitShotsToDuration, type TimedShot, workshopClipSeconds } from "../replicate/timing";
import { h3Fields, sanitizeH3Clause, trimEndPunct, withinQuotes } from "./clauses";
import { PLAIN_WORDING, type ReferenceRole, type Wording } from "./wordings";

/* The prompt of a product film, out of its shots and references. */

type Shot = TimedShot & { visual?: string; camera?: string; spoken?: string };

export interface ProductFilm extends Partial<ClipLook> {
  shots: Shot[];
  seconds: number;
  ratio: string;
  productName?: string;
  /** Who speaks beside the presenter. */
  speakers?: string[];
  /** Each kind in the order in which it is sent. */
  references: { role: ReferenceRole; name: string }[];
}

/**
 * Compared as exact text; any other ratio takes the landscape wording.
 */
const UPRIGHT = ["9:16", "3:4", "4:5"];
/**
 * Indexed by the shot's position: the first two shots get one sentence each, and from the third on
 * the lookup is undefined, which shotLine filters out.
 */
const OPTICS = [
  "自动对焦在前景商品与主体之间自然微调拉稳。",
  "随人物手部与机位移动，光线与高光自然随角度变化。",
];
/**
 * A visual that already mentions light or movement matches here, and its shot then goes without
 * the stock sentence about a gently moving background.
 */
const STIRRING =
  /[光风影水纹亮动摇]|呼吸|闪烁|shadow|drift|breeze|sway|reflection|slide|glow|flicker|ripple|rustle/i;

/**
 * The closing full stop is cut because callers add their own 。 after the text or join with it.
 * Without a usual text the result can be empty, and callers drop it.
 */
const clause = (text = "", usual = "") => trimEndPunct(sanitizeH3Clause(unlessNothing(text) || usual));

/** Pictures are the first subjects and the film comes after them; voices count by themselves. */
function subjectsOf(references: ProductFilm["references"]) {
  const having = (...roles: ReferenceRole[]) => references.filter(({ role }) => roles.includes(role));
  const pictures = having("keyframe", "scene", "character", "product");
  return [
    ...pictures.map((one, at) => ({ ...one, tag: `<Subject ${at + 1}>`, token: `@图${at + 1}` })),
    ...having("motion").map((one) => ({ ...one, tag: `<Subject ${pictures.length + 1}>`, token: "@视频1" })),
    ...having("voice").map((one, at) => ({ ...one, tag: `<Audio ${at + 1}>`, token: `@音${at + 1}` })),
  ];
}

/** As the model that writes the script is told of them, when their picture has no name. */
const PRESENTER = "主播";

/** Who says what. Whom nobody has named as a speaker is a part of the presenter's line. */
function speechOf({ references, speakers = [] }: ProductFilm, tags: (role: ReferenceRole) => string[]) {
  // A character may be called by the name of its picture or by the general word; both count as the
  // presenter.
  const presenters = [
    ...references.flatMap(({ role, name }) => (role === "character" ? name : [])),
    PRESENTER,
  ];
  // 之前：暗沉！ and 之后：发光！ are both hers.
  const read = lineReader([...presenters, ...speakers], {});
  // Only the first voice reference is used. It goes to the presenter and to lines spoken off
  // screen, while other speakers are named without it.
  const voice = tags("voice").length > 0 ? `沿用 ${tags("voice")[0]} 音色` : "";
  const said = ({ speaker = PRESENTER, isOff, text }: Turn) => {
    const line = `“${cleanText(withinQuotes(text))}”`;
    if (isOff) return `画外音${voice}以自然口语节奏念：${line}，画面里的人不开口`;
    const isPresenter = presenters.includes(speaker);
    return `${isPresenter ? (tags("character")[0] ?? "出镜人") + voice : speaker}以自然口语节奏说：${line}`;
  };
  return ({ spoken = "" }: Shot) => read(spokenLine(spoken)).map(said).join("；");
}

function shotLine(
  shot: Shot,
  at: number,
  isLast: boolean,
  tags: (role: ReferenceRole) => string[],
  speech: string,
): string {
  const visual = clause(shot.visual, "展示商品核心功能与自然使用细节");
  // A visual that already contains a subject tag says itself who or what is seen, so the character
  // and product hints are left out. The keyframe and motion hints do not depend on this.
  const [isFirst, isUnbound] = [at === 0, !visual.includes("<Subject")];
  // Gives false when no reference has the role, so the filter below drops the hint.
  const hint = (role: ReferenceRole, say: (named: string) => string) =>
    tags(role).length > 0 && say(tags(role).join("、"));
  const anchors = [
    isFirst && hint("keyframe", (named) => `以 ${named} 构图起幅`),
    isFirst && isUnbound && hint("character", (named) => `${named} 自然入画`),
    isUnbound && hint("product", (named) => `清晰展示 ${named}`),
    isFirst && hint("motion", (named) => `动作与运镜节奏跟随 ${named}`),
  ].filter(Boolean);
  const camera = clause(shot.camera);
  // The order here is the order of the sentences in the prompt. The first shot carries no time,
  // since it opens the film; later ones state when they start.
  return [
    isFirst ? "[Shot 1]" : `[Shot ${at + 1}] At ${formatShotClock(shot.startSec)},`,
    anchors.length > 0 && `${anchors.join("，")}。`,
    `${visual}。`,
    camera && `运镜：${camera}。`,
    OPTICS[at],
    !STIRRING.test(visual) && "背景环境保持自然光线微动与空气感，主体衣料与手部动作连贯真实。",
    speech
      ? `${speech}${isLast ? "（结尾保留 0.8 秒以上自然呼吸停顿再收尾）" : ""}。`
      : "人物表情与手部操作保持自然呼吸感与连贯微动作。",
  ]
    .filter(Boolean)
    .join(" ");
}

export function productPrompt(film: ProductFilm, wording: Wording): string {
  const { shots, seconds, ratio } = film;
  const subjects = subjectsOf(film.references);
  const tags = (role: ReferenceRole) =>
    subjects
      .filter((one) => one.role === role)
      .map(({ tag, token }) => (role === "scene" && wording.sceneByToken ? token : tag));
  const product = sanitizeH3Clause(film.productName || "主推商品");
  const shown = tags("product")[0] ?? product;
  const isUpright = UPRIGHT.includes(ratio);
  const framing = `${ratio} ${isUpright ? "竖屏手机实拍画幅" : "横屏实拍画幅"}`;
  // Stays undefined when the wording names scenes by tag or no scene was sent; the environment
  // text is then used. With a place, film.environment is ignored, so that the two cannot
  // contradict each other.
  const [place] = wording.sceneByToken ? tags("scene") : [];
  const environment = place
    ? `所有镜头在 ${place} 的同一地点拍摄，沿用布景、材质与主光方向；分镜里的换景动作改为在此场景内切换景别`
    : clause(film.environment, "贴近日常使用的真实生活环境");
  // Every part comes without a closing full stop, as they are joined by 。 further down. Only the
  // character has no usual text, so an empty one is removed.
  const look = [
    clause(film.style, "手持手机实拍带货质感，色彩真实自然，光线与景深贴合日常场景"),
    framing,
    clause(
      film.camera,
      `${ratio} ${isUpright ? "竖屏" : "横屏"}手持实拍构图，跟焦自然过渡，带有轻微呼吸感起伏`,
    ),
    clause(film.lighting, "自然日光与室内实用光混合照明，有界高光与自然材质反光"),
    `拍摄场景：${environment}`,
    ...[clause(film.character)].filter(Boolean),
  ];
  // The next sentence rules out floating text, so the lettering on the package is named as
  // something to keep.
  const print =
    tags("product").length > 0 ? `保留 ${tags("product").join("、")} 原有包装印刷字样清晰可读，` : "";
  const clean = `画面干净，仅有真实场景物体与人物，${print}画面里没有任何悬浮文字、台词字幕、花字或角标。`;
  const speech = speechOf(film, tags);
  const lines =
    shots.length > 0
      ? shots.map((shot, at) => shotLine(shot, at, at === shots.length - 1, tags, speech(shot)))
      : [`[Shot 1] ${framing}下自然开场，展示 ${shown} 的真实外观与使用动作，背景光线自然微动。`];
  // The rule against added text stands both before and after the shots.
  const body = [`全片时长 ${seconds} 秒。`, `${look.join("。")}。`, clean, ...lines, clean].join("\n");
  // The place described here is the same as in the body. Missing music, "na" and "n/a" all become
  // "N/A"; other text stays as sanitized.
  const sound = {
    overall_soundscape: `环境底噪贴合当前拍摄空间（${environment}），靠近麦位能清晰听见手部拿取与操作${shown}时的轻触声、材质摩擦声与${wording.handling}。说话间隙保留真实轻微呼吸声与换气声，声音远近随动作与空间自然衰减。`,
    non_diegetic_music: sanitizeH3Clause(film.bgm).replace(/^(?:n\/?a)?$/i, "N/A"),
  };
  // Without references there is nothing to define or retain, so the body goes under another field
  // name and those sections are absent.
  if (subjects.length === 0) return h3Fields({ integrated_multimodal_description: body, ...sound });

  // Each wording line is a pair: 0 picks the definition and 1 the retention note, one row for each
  // subject.
  const told = (which: 0 | 1) =>
    subjects
      .map(({ role, tag, token, name }) => tag + wording.lines[role](token, sanitizeH3Clause(name))[which])
      .join("\n");
  // Roles without a reference are skipped; the order is that of the wording, not of the subjects.
  const parts = wording.summary.flatMap(([role, name]) =>
    tags(role).length > 0 ? `${name} ${tags(role).join("、")}` : [],
  );
  return h3Fields({
    subject_definitions: told(0),
    summary: `[参考生成] 这是一条 ${seconds} 秒的 ${ratio} 实拍质感电商带货视频，融合${parts.join("、")}，围绕「${product}」完成钩子吸睛与卖点实测。`,
    retention_analysis: told(1),
    detailed_description: body,
    ...sound,
  });
}

type PictureRole = "keyframe" | "scene" | "character" | "product";

export interface CompileRequest extends Partial<ClipLook> {
  shots?: Shot[];
  ratio?: string;
  seconds?: number | string;
  durationSec?: number;
  productName?: string;
  speakers?: string[];
  /** A mere address is a picture of the product. */
  refImages?: (string | { kind?: PictureRole; name?: string })[];
  /** For a request that does not list its pictures. */
  hasCharacterImage?: boolean;
  presenterName?: string;
  hasProductImage?: boolean;
  refAudios?: (string | { name?: string })[];
  hasRefVideo?: boolean;
}

/** The same from a loose request, whose shots are first fitted to its length. */
export function compileH3Prompt(request: CompileRequest): string {
  const { shots = [], refImages = [], refAudios = [], productName } = request;
  // The first value that is not null or undefined wins: seconds, then durationSec, then the end of
  // the last shot. An explicit 0 is therefore passed on and does not fall through.
  const seconds = workshopClipSeconds(request.seconds ?? request.durationSec ?? shots.at(-1)?.endSec);
  // Used only when refImages is empty. The bare {} becomes a product picture through the defaults
  // below.
  const assumed: CompileRequest["refImages"] = [
    ...(request.hasCharacterImage
      ? [{ kind: "character" as const, name: request.presenterName || "固定出镜人物" }]
      : []),
    ...(request.hasProductImage ? [{}] : []),
  ];
  const unnamed: Partial<Record<PictureRole, string>> = { character: "出镜人物", keyframe: "首帧构图" };
  const references: ProductFilm["references"] = [
    ...(refImages.length > 0 ? refImages : assumed).map((picture) => {
      // A plain string gives {}, hence the role product and the product's name. An unnamed
      // character becomes 出镜人物, and an empty name counts as none.
      const { kind: role = "product", name } = typeof picture === "string" ? {} : picture;
      return { role, name: name || unnamed[role] || productName || "主推商品" };
    }),
    ...(request.hasRefVideo ? [{ role: "motion" as const, name: "" }] : []),
    ...refAudios.map((voice, at) => ({
      role: "voice" as const,
      name: (typeof voice !== "string" && voice.name) || `参考配音 ${at + 1}`,
    })),
  ];
  const ratio = request.ratio?.trim() || "9:16";
  // The computed values come after the spread, so they replace the raw ones of the request. The
  // shots are fitted to the same seconds that the prompt states.
  return productPrompt(
    { ...request, seconds, ratio, references, shots: fitShotsToDuration(shots, seconds) },
    PLAIN_WORDING,
  );
}
