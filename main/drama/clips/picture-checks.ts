/*
 * Compares a parsed clip with the pictures and the storyboard it was made from and yields an issue
 * for each conflict. missingReferences looks for things described but not passed as pictures,
 * bindings for subjects tied to the wrong picture or to too many, and plannedLength for a duration
 * that strays from the plan. They are generators over the same Clip, which they only read, so they
 * do not depend on each other's order. Most of them rest on boundTo, which pairs a defined subject
 * with its picture, and on tagsIn, which reads subject numbers from text.
 */
import { extractRowClipNumber } from "../../../common/planning/storyboard-rows";
import { parseRowTimeBounds } from "../../../common/planning/storyboard-times";
import { extractCharacterTopAttireSignature, extractSubjectOutfitColorBuckets } from "../appearance";
import {
  type DramaImageRecord,
  extractRoleNameFromCharTitle,
  type ImageCategory,
  ofCategory,
} from "../pictures";
import { CLIP_SECONDS } from "../storyboard/structure";
import type { Table } from "../storyboard/table";
import { distinct, foundAll, roundTo } from "../text";
import { issue } from "./issues";
import { type Clip, type PromptShot, type Subject, subjectsIn } from "./reading";
import { DUANJU_PRODUCT_VISUAL_CUE_RE, GRID_RE, ROLE_ALIAS_EN_RE_MAP } from "./words";

/** Checks of a prompt against the pictures and the storyboard of its production. */

function extractRoleTokensFromCharTitle(title: string): string[] {
  const pieces = `${title.trim()}|${extractRoleNameFromCharTitle(title)}`
    .split(/[·｜|/\s_:-]+/)
    .map((piece) =>
      piece
        .replace(/^@?图\s*\d+/, "")
        .replace(/^(?:骨相|角色|人物|定妆|正面|锚点|白底|全身)+\d*/, "")
        .replace(/(?:正面锚点|正面定妆|锚点|定妆|白底|全身)$/, ""),
    );
  // A picture's number would be found in every timestamp.
  return distinct(pieces).filter(
    (piece) => piece.length >= 2 && !/^(?:[男女][主性]|[主配]角|反派|角色|人物|\d+)$/.test(piece),
  );
}

export function* missingReferences({ isPlotOnly, images, bound, imageRefs, visual, options }: Clip) {
  const attached = options.attachmentImageIds ?? new Set();
  const hasProduct = attached.size > 0 || ofCategory(images, "base_product").length > 0;
  // The product counts as bound either by an attached image among the references or by a bound
  // picture of the product category.
  const bindsProduct =
    imageRefs.some((id) => attached.has(id)) || ofCategory(bound, "base_product").length > 0;
  if (!isPlotOnly && hasProduct && !bindsProduct && DUANJU_PRODUCT_VISUAL_CUE_RE.test(visual)) {
    yield issue(
      "V05 含品段漏传产品参考图",
      "画面描写出现了商品/抽纸包装与抽取展示，但 reference_node_ids 中未传入任何产品白底图或原产品图，模型会瞎编成海绵或错误包装",
      "将产品参考 node_id 放在 reference_node_ids 末尾槽位并在 <Subject> 末尾定义后绑定使用",
    );
  }
  // A role is seen when its name stands in the text itself or when the English pattern listed for
  // that name matches.
  const isSeen = (token: string) => visual.includes(token) || ROLE_ALIAS_EN_RE_MAP.get(token)?.test(visual);
  for (const { node_id, title } of options.hasFixedPictures ? [] : ofCategory(images, "base_character")) {
    // A character that is passed already, or that the text does not mention, needs no issue.
    if (imageRefs.includes(node_id) || !extractRoleTokensFromCharTitle(title).some(isSeen)) continue;
    yield issue(
      "V05 漏传出镜角色参考图",
      `画面提到了角色「${title}」，但本段 reference_node_ids 漏传了其角色锚点 (${node_id})，会导致该角色失踪、变脸或手部服装穿帮`,
      `把「${title} (${node_id})」加入 reference_node_ids 前排固定角色槽，并在 subject_definitions 中绑定对应 <Subject N>`,
    );
  }
}

type Bound = Subject & { image: DramaImageRecord };
/**
 * Leaves out subjects without a description and those whose picture is unknown, so that callers
 * can read image without a check.
 */
const boundTo = ({ subjects }: Clip, category: ImageCategory) =>
  subjects.filter(
    (subject): subject is Bound => subject.description !== "" && subject.image?.category === category,
  );
/**
 * The first digits of each match are taken as the subject's number, so a pattern given as before
 * must not match digits itself.
 */
const tagsIn = (text: string, before = "") =>
  foundAll(new RegExp(`${before}<Subject\\s*\\d+>`, "i"), text).map((tag) => Number(/\d+/.exec(tag)));

function anchorColours({ topAttireSig, visualAnchor = "" }: DramaImageRecord): string[] {
  // A signature starts with its colour, before the colon, and then counts as the only anchor
  // colour. Without one, all colours found in the visual anchor are accepted.
  const signature = topAttireSig || extractCharacterTopAttireSignature(visualAnchor);
  return signature ? [signature.split(":")[0]] : extractSubjectOutfitColorBuckets(visualAnchor);
}

function* outfits(clip: Clip) {
  const type = "V06 角色服装与定妆照冲突";
  const retained = subjectsIn(clip.retention);
  for (const { number, description, slot, image } of boundTo(clip, "base_character")) {
    const anchor = anchorColours(image);
    // One shared colour is enough to agree: against a red anchor, red with white passes and blue
    // alone is returned as the clash. An unknown anchor or a text without colours gives an empty
    // string, which means no clash.
    const clashing = (text: string) => {
      const colours = extractSubjectOutfitColorBuckets(text);
      return anchor.length > 0 && !colours.some((colour) => anchor.includes(colour)) ? colours.join("/") : "";
    };
    const [tag, picture] = [`<Subject ${number}>`, `@图${slot}「${image.title}」`];
    const defined = clashing(description);
    const kept = retained
      .filter((line) => line.number === number)
      .map((line) => clashing(line.description))
      .find(Boolean);
    // A clash in the definition hides one in the retention text, so a subject gets at most one
    // issue here.
    if (defined) {
      const excerpt = image.visualAnchor?.slice(0, 40) || image.title;
      yield issue(
        type,
        `${tag} 写入了「${defined}」色系服装，但对应的 ${picture}定妆锚点主上衣为「${anchor.join("/")}」（${excerpt}），H3 切镜会直接换衣服并换脸`,
        `把 ${tag} 的英文服装描述严格改回与 @图${slot} 定妆照一致的颜色与款式`,
      );
    } else if (kept) {
      yield issue(
        type,
        `retention_analysis 中 ${tag} 写入了「${kept}」色系服装，与 ${picture}定妆主上衣「${anchor.join("/")}」冲突，切镜会换衣换脸`,
        `把 retention_analysis 中 ${tag} 的服装描述改回与 @图${slot} 一致的颜色与款式`,
      );
    }
  }
}

function* keyframeUse(clip: Clip, keyframes: Bound[]) {
  const { detail } = clip;
  const named = tagsIn(detail);
  // One keyframe named anywhere in the shots is enough; the check does not ask that all of them
  // are used.
  if (!keyframes.some(({ number }) => named.includes(number))) {
    yield issue(
      "V08 关键帧未引用到镜头",
      `已传入 ${keyframes.length} 张分段关键帧，但 detailed_description 的 [Shot N] 中一张都没写 Referencing <Subject K>`,
      "为每个 [Shot N] 标注对应的 Referencing <Subject K> 关键帧锚点，确保分镜图真正生效",
    );
  }
  // Without recorded character references on at least one keyframe there is no telling whose face
  // is shown, so the speakers are not checked.
  if (clip.options.hasFixedPictures || !keyframes.some(({ image }) => image.charRefIds?.length)) return;
  const people = new Map(boundTo(clip, "base_character").map((person) => [person.number, person]));
  // The speaker of a quote is the last character tag within the 280 characters before it. Tags of
  // scenes or keyframes are passed over, and a quote without such a tag drops out of the count.
  const speakers = clip.quotes.flatMap(
    ({ index }) =>
      people.get(
        tagsIn(detail.slice(Math.max(0, index - 280), index)).findLast((number) => people.has(number))!,
      ) ?? [],
  );
  const hasFace = (speaker: Bound) =>
    keyframes.some(
      ({ image }) => !image.isFacelessMacro && image.charRefIds?.includes(speaker.image.node_id),
    );
  for (const speaker of distinct(speakers)) {
    const lines = speakers.filter((one) => one === speaker).length;
    // A speaker without a face is let pass when another speaker has one and this one has at most
    // half the lines: 2 of 4 passes, 3 of 4 does not.
    if (hasFace(speaker) || (speakers.some(hasFace) && lines * 2 <= speakers.length)) continue;
    const { title } = speaker.image;
    yield issue(
      "V08 说话人缺少露脸关键帧",
      `本段主讲角色「${title}」(<Subject ${speaker.number}>) 承担了 ${lines}/${speakers.length} 句中文对白，但传入的 ${keyframes.length} 张关键帧中没有一张包含该角色的露脸镜头（仅有无脸微距或沉默旁观者关键帧），H3 切到开口画面时极易幻觉换脸/换衣`,
      `在 Stage 5 为主讲角色「${title}」补出露脸单人近景/正打关键帧并替换无用静默帧后再审`,
    );
  }
}

const OPENING_CUT =
  /^\[Shot\s*\d+\]\s*(?:At\s*\d{2}:\d{2}(?:\.\d+)?,?\s*)?(?:Referencing\s+<Subject\s*\d+>,?\s*)?(?:(?:an?|the)\s+)?(?:(?:sharp|abrupt|rapid|instant|sudden)\s+)?hard cut/i;
const REVERSE_VIEW = /rotated\s+140\s+degrees|opposite\s+(?:doorway|interior)\s+wall/i;
/**
 * A title that carries marks of both views does not count as a front plate, so 场景_2A is one and
 * 场景_2A 反打 is not.
 */
const isFrontPlate = (title: string) =>
  /正打|窗侧|_\d+A(?:$|[\s_·：:（(])/.test(title) && !/反打|门侧|_\d+B(?:$|[\s_·：:（(])/.test(title);

function* shotBindings({ number, text }: PromptShot, keyframes: Bound[], scenes: Bound[]) {
  // The same keyframe referenced twice counts once, and subjects that are no keyframes do not
  // count.
  const referenced = distinct(tagsIn(text, "\\breferencing\\s+")).filter((tag) =>
    keyframes.some((keyframe) => keyframe.number === tag),
  );
  if (referenced.length >= 2) {
    const tags = referenced.map((tag) => `<Subject ${tag}>`).join("、");
    yield issue(
      "V08 单镜内混绑多张关键帧",
      `[Shot ${number}] 内同时绑定了 ${referenced.length} 张关键帧（${tags}），H3 会在同一时段强行拼贴切换并挤压对白、制造静音凑数帧`,
      "拆分成独立 [Shot N] At 00:xx.xxx，保持每个 [Shot] 只对应 1 张关键帧与 1 个主体动作",
      number,
    );
  } else if (/\bhard cut\b/i.test(text.replace(OPENING_CUT, ""))) {
    // A cut that opens the shot has been removed before the search, since that is where a cut
    // belongs; what is found here comes later in the shot.
    yield issue(
      "V08 单镜内偷塞硬切",
      `[Shot ${number}] 中途嵌入了 hard cut 强行在单镜内二次切场，会挤压对白节奏并引发人物/场景错位`,
      "把中途 hard cut 后的画面拆成新的独立 [Shot N] At 00:xx.xxx，单独绑定对应关键帧",
      number,
    );
  }
  // The text is also split in front of each cut, so that a reversed view is tied to the scene
  // named in its own clause and not to one from before the cut.
  const reversed = text
    .split(/[.;\n]|(?=cut on action|l-cut|hard cut)/i)
    .filter((clause) => REVERSE_VIEW.test(clause));
  for (const tag of reversed.flatMap((clause) => tagsIn(clause, "\\bof\\s+"))) {
    // A tag that is no bound scene gives an empty title, which is no front plate, and is skipped.
    const title = scenes.find((scene) => scene.number === tag)?.image.title ?? "";
    if (!isFrontPlate(title)) continue;
    yield issue(
      "V08 场景正反打底图绑定错位",
      `[Shot ${number}] 描写了 140° 对向反打门侧机位，却绑定了正打底图「${title}」(<Subject ${tag}>)`,
      "反打机位改绑 场景_2B 反打底图，或修正背景空间锚点描述与实际底图一致",
      number,
    );
  }
}

export function* bindings(clip: Clip) {
  // Without definitions there is nothing to compare, and definitions that match GRID_RE are exempt
  // from all the checks below.
  if (clip.definitions === undefined || GRID_RE.test(clip.definitions)) return;
  const keyframes = boundTo(clip, "keyframe");
  yield* outfits(clip);
  if (keyframes.length >= 2) yield* keyframeUse(clip, keyframes);
  for (const shot of clip.shots) yield* shotBindings(shot, keyframes, boundTo(clip, "base_scene"));
}

/** When a clip plays in its film, as the storyboard has it; undefined when it does not tell. */
export function plannedSpan(table: Table | null | undefined, clip: number) {
  const spans = (table?.rows ?? [])
    .filter((row) => clip > 0 && extractRowClipNumber(row) === clip)
    .flatMap((row) => parseRowTimeBounds(row[0]) ?? parseRowTimeBounds(row[1]) ?? [])
    .filter((span) => span.end > span.start);
  // The span runs from the earliest start to the latest end: rows of 15–20 and 20–30 give 15 to
  // 30, that is 15 seconds. With no usable rows the bounds are infinite, the range test below
  // fails and the result is undefined.
  const start = Math.min(...spans.map((span) => span.start));
  const end = Math.max(...spans.map((span) => span.end));
  const seconds = roundTo(end - start, 1);
  return seconds >= CLIP_SECONDS.min && seconds <= CLIP_SECONDS.max ? { start, end, seconds } : undefined;
}

export function* plannedLength({ seconds, clipNumber, options }: Clip) {
  const span = plannedSpan(options.storyboardTableSnapshot, clipNumber);
  if (options.directMode || seconds === 0 || !span) return;
  const { start, end, seconds: planned } = span;
  const deviation = Math.abs(seconds - planned);
  // A difference below 2 seconds is tolerated: with 10 planned, 11.5 passes and 12 is reported.
  if (deviation < 2) return;
  yield issue(
    "V10 分段时长与分镜表偏离",
    `分镜表中 Clip ${clipNumber} 规划时长为 ${planned}s（${start}s–${end}s），但视频 seconds 填了 ${seconds}s（偏差 ${deviation.toFixed(1)}s），多出时长会强行生成静音凑数帧，偏短则会挤压台词`,
    `把 Clip ${clipNumber} 的 seconds 改回贴近分镜规划的 ${Math.round(planned)}s`,
  );
}
