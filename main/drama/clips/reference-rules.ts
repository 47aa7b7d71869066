import {
  descriptionOf,
  inferExpectedCharGender,
  isDuanjuFemaleProtagonistChar,
  NON_LEAD_CHAR_RE,
  takesFigureWords,
} from "../appearance";
import {
  type DramaImageRecord,
  extractClipNumFromTitle,
  extractRoleNameFromCharTitle,
  formatCharacterMapHint,
  ofCategory,
  titleAndId,
} from "../pictures";
import { foundAll } from "../text";
import { type Clip, MAX_XIJU_REF_IMAGES, type Subject } from "./reading";
import * as words from "./words";

/** Rules on which pictures a clip binds, and to what. Each yields its refusals. */

export function* plotOnlyProduct({ isPlotOnly, bound, title }: Clip) {
  if (isPlotOnly && ofCategory(bound, "base_product").length > 0) {
    yield `拦截：前 50% 纯剧情分段「${title}」严禁将产品参考图传入 reference_node_ids，请移出产品节点并保持 @图1..@图K 连续编号。`;
  }
}

/**
 * The grid is looked for in the subject definitions alone, but the two statements count wherever
 * in the prompt they stand. Both are needed: one that rules out a collage and one that asks for a
 * continuous frame.
 */
export function* gridStatement({ definitions = "", prompt }: Clip) {
  if (
    words.GRID_RE.test(definitions) &&
    !(words.ANTI_COLLAGE_RE.test(prompt) && words.CONTINUOUS_FRAME_RE.test(prompt))
  ) {
    yield "拦截：九宫格防误渲染声明缺失！当 <Subject 3> 为 3×3 九宫格分镜图时，必须在 subject_definitions 与 summary 中显式声明它仅作阅读顺序参考，成片必须为单一连续全屏画面（continuous full-frame 9:16 video without any grid layout, panel borders, split screens, or collage）。";
  }
}

export function* leadFigure({ subjects, options: { beautyLeadHint, dramaGenre } }: Clip) {
  // A subject leads when its line has no non-lead word and either its own wording or its character
  // picture marks it.
  const isLead = ({ line, image }: Subject) =>
    !NON_LEAD_CHAR_RE.test(line) &&
    (words.BEAUTY_WORDS.test(line) ||
      (image?.category === "base_character" &&
        isDuanjuFemaleProtagonistChar(image.title, image.visualAnchor)));
  const leads = subjects.filter(isLead);
  const mode = dramaGenre?.wardrobeMode;
  // Costume wording counts as a figure only in the costume and campus modes; elsewhere the line
  // must match the English or the Chinese figure words.
  const accepted = [
    words.FIGURE_WORDS_EN,
    words.FIGURE_WORDS_CN,
    ...(mode === "costume" || mode === "campus" ? [words.COSTUME_FIGURE_WORDS] : []),
  ];
  // With no lead found, the beauty hint makes the first subject stand in for her. Subjects without
  // a known picture, or whose picture takes no figure words, are passed over; one remaining line
  // without a figure is enough to refuse.
  const lacksFigure = (leads.length === 0 && beautyLeadHint ? subjects.slice(0, 1) : leads)
    .filter(({ image }) => image && takesFigureWords(image))
    .some(({ line }) => !accepted.some((figure) => figure.test(line)));
  if (!lacksFigure) return;
  const hint =
    mode === "costume"
      ? "tall slender proportions, defined waist, graceful posture, fitted hanfu/robe/gown"
      : words.FIGURE;
  yield `拦截：短剧带货 Stage 6 中女主角 <Subject N> 的 subject_definitions 必须显式写出身材比例与合体剪裁锚定（如 ${hint}），防止视频生成时身形走样。`;
}

export function* slotsInRange({ prompt, imageRefs: { length }, options }: Clip) {
  if (length === 0 && options.isBaokuan) {
    yield "拦截：爆款转粉要求「先图后片（@图1 锚定）」，调用 generate_video 时必须在 reference_node_ids 中传入画布已生成的 @图1 首帧图 node_id！";
  }
  const highest = Math.max(0, ...foundAll(/(?<=@图)\d+/, prompt).map(Number));
  if (length > 0 && highest > length) {
    yield `拦截（H36 图槽越界）：提示词正文中引用了 @图${highest}，但当前 reference_node_ids 仅传入了 ${length} 张非音频参考图！严禁省删中间固定槽位导致序号前移或越界，请按「前安全常驻槽 + 尾商品槽」顺序传入完整前缀图槽并保持 @图1..@图${highest} 对齐。`;
  }
}

export function* foreignKeyframes({ clipNumber, title, bound, images }: Clip) {
  // Taken from all pictures of the run and not only the bound ones, so that the message can offer
  // a keyframe that was left out.
  const own = ofCategory(images, "keyframe").filter(
    (image) => extractClipNumFromTitle(image.title) === clipNumber,
  );
  const hint =
    own.length > 0
      ? `属于 Clip0${clipNumber} 的关键帧有：${own.map(titleAndId).join("、")}`
      : `请替换为属于 Clip0${clipNumber} 的关键帧`;
  // A clip whose number is unknown (0) has nothing to compare with, so no keyframe is held against
  // it.
  for (const keyframe of clipNumber > 0 ? ofCategory(bound, "keyframe") : []) {
    const its = extractClipNumFromTitle(keyframe.title);
    // A keyframe whose title names no clip may serve in any of them.
    if (its === 0 || its === clipNumber) continue;
    yield `拦截（跨段关键帧错配）：当前正在编译第 ${clipNumber} 段「${title}」，但 reference_node_ids 中错传了属于第 ${its} 段的关键帧「${titleAndId(keyframe)}」！${hint}。`;
  }
}

/**
 * Refuses a subject whose text speaks of somebody other than the character picture in its slot,
 * told by name or by gender.
 */
export function* wrongRoles({ subjects, images }: Clip) {
  const names = ofCategory(images, "base_character").map(({ title }) => extractRoleNameFromCharTitle(title));
  for (const { number, description, slot, image } of subjects) {
    if (!description || image?.category !== "base_character") continue;
    const role = extractRoleNameFromCharTitle(image.title);
    // Names that contain one another count as the same person: 宿管 is no stranger to 宿管赵阿姨. An
    // empty name is part of every string and so never raises a conflict.
    const isOther = (name: string) =>
      !name.includes(role) && !role.includes(name) && description.includes(name);
    // The gender in the picture's own description is set against the one in the prompt; if either
    // is unknown, gender decides nothing.
    const [expected, stated] = [descriptionOf(image), description].map(inferExpectedCharGender);
    if (!(!description.includes(role) && names.some(isOther)) && !(expected && stated && expected !== stated))
      continue;
    yield `拦截（角色 node_id 错位）：<Subject ${number}> 描述指向「${description.slice(0, 48)}」，但 @图${slot} 实际传入的角色节点是「${titleAndId(image)}」！请按正确角色对照表重绑 reference_node_ids：${formatCharacterMapHint(images)}。`;
  }
}

/**
 * The letter must end the title or be followed by a separator, so 场景_1A_客厅 fits and 场景_1Abc does
 * not.
 */
const FRONT_PLATE = /场景[_ ·-]*\d+A(?:$|[\s_·：:（(])|正打/i;
const REVERSE_PLATE = /场景[_ ·-]*\d+B(?:$|[\s_·：:（(])|反打|对向/i;

export function* oppositePlate({ images, bound, imageRefs, prompt, title }: Clip) {
  const scenes = ofCategory(images, "base_scene");
  const front = scenes.find((scene) => FRONT_PLATE.test(scene.title));
  // A title may fit both patterns; the same picture must not be taken for both sides.
  const reverse = scenes.find((scene) => scene !== front && REVERSE_PLATE.test(scene.title));
  // Only a clip that binds exactly one of the two plates, with a slot still free, goes on. The
  // comparison by identity works because bound holds the very records of images.
  if (
    !front ||
    !reverse ||
    imageRefs.length >= MAX_XIJU_REF_IMAGES ||
    bound.includes(front) === bound.includes(reverse)
  )
    return;
  // A plate also counts as used when a bound picture lists it among the references it was drawn
  // from.
  const isDrawnOn = ({ node_id }: DramaImageRecord) => bound.some(({ refIds }) => refIds?.includes(node_id));
  const namesBoth = /\bView-?A\b/i.test(prompt) && /\bView-?B\b/i.test(prompt);
  if (!namesBoth && !(isDrawnOn(front) && isDrawnOn(reverse))) return;
  // The bound plate comes first in either case, so the message names the right one as missing.
  const [present, missing] = (bound.includes(front) ? [front, reverse] : [reverse, front]).map(titleAndId);
  yield `拦截（正反打段漏传对向空镜）：本段「${title}」横跨 View-A / View-B 正反打镜头，且当前非音频参考图仅 ${imageRefs.length} 张（上限 ${MAX_XIJU_REF_IMAGES} 张，仍有空位），但只传入了「${present}」，漏传了对向场景底图「${missing}」！请将「${missing}」一并放入 reference_node_ids（并在 subject_definitions 补齐对应 <Subject> 与 @图N 顺延编号），防止反打过渡帧把原墙角/窗户拉回画面。`;
}

export function* productFirst({ characterNums, productNums, images, refs, imageOf }: Clip) {
  // A character picture anywhere in the run is enough, even if this clip does not bind it.
  const hasPeople = characterNums.size > 0 || ofCategory(images, "base_character").length > 0;
  // Either the text makes Subject 1 a product, or the first of at least two references is one. A
  // lone product reference is refused only through the text.
  if (
    hasPeople &&
    (productNums.has(1) || (refs.length >= 2 && imageOf(refs[0])?.category === "base_product"))
  ) {
    yield "拦截：Stage-05 的 generate_video 严禁将产品放在 @图1 / <Subject 1> 首位！Ref2VA 模型会将第 1 张参考图强绑定为第 0 帧视觉锚点，导致前 50% 纯剧情被产品抢占首帧。请重排 reference_node_ids 与 subject_definitions：角色白底置顶作 <Subject 1>/<Subject 2>，场景空镜作 <Subject 3>，产品锚点排在其后（如 <Subject 4> 或 @图9）。";
  }
}
