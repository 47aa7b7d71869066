/*
 * Writes and edits the Chinese prompt text of a single segment. The summary is composed afresh
 * from the segment's subjects and keywords, while the two cleaners work on existing text: they
 * split it into sentences, drop what does not fit the segment's content and join the rest.
 * withPeople puts looks and portrait into a laid-out prompt, and withoutDefinedLead undoes the
 * definition that it added. Those two depend on the same definedLead wording, so a change to that
 * sentence also changes how finished prompts are recognised.
 */
import { TEXT_ONLY_FIELDS } from "../../prompts/prompt-format";
import { promptMarker } from "../../prompts/prompt-tokens";
import { extractStructuredSections } from "../../prompts/structured-prompt";
import type { SubjectMap } from "../../prompts/subject-map";

/* Summary, soundscape and music of one segment of a structured prompt: nothing of what happens in the others. */

export interface SegmentContent {
  /**
   * Searched for keywords by the functions below; its text is not copied into their results.
   */
  body: string;
  showsProduct: boolean;
  /** It comes later, and nothing may hint at it yet. */
  hidesProduct: boolean;
  isPureMacro: boolean;
}

const tag = (subject: number) => `<Subject ${subject}>`;
const CLEAN = "画面干净无任何字幕，无背景音乐。";
/**
 * The lookahead keeps 室外 (outdoors) from counting as a room through its first character.
 */
const INDOORS = /室(?!外)|厅|房|店|馆|廊|玄关|沙发|茶几|桌|room|kitchen|office|hotel|interior|indoor/i;

export function buildSegmentSummary(
  definitions: string[],
  subjects: number[],
  map: SubjectMap,
  { body, showsProduct, hidesProduct, isPureMacro }: SegmentContent,
): string {
  // Filters in the order of `subjects`, so the first tag of a kind is the first one that the
  // segment lists.
  const tagsOf = (kind: Set<number>) => subjects.filter((subject) => kind.has(subject)).map(tag);
  // One product and one scene are named at most. Without one the variable is undefined and the
  // sentences below fall back to general words.
  const [[product], [scene]] = [tagsOf(map.productSubjects), tagsOf(map.sceneSubjects)];
  // A pure macro shot returns early: it must not mention people, seating or the scene, or the
  // picture would call for whole figures.
  if (isPureMacro) {
    const [beside, print] = showsProduct
      ? [`与 ${product ?? "产品实物"} `, "产品固有外观、印刷字样与"]
      : ["", ""];
    return `[参考生成] 局部手部${beside}近距微距实拍，浅景深虚化桌面背景，不出现全身站立人物；保持${print}手部质感清晰一致，${CLEAN}`;
  }
  // Subjects without an actor add nothing, and an actor who stands behind two subjects is named
  // once.
  const names = [...new Set(subjects.flatMap((subject) => map.actorBySubject.get(subject) ?? []))].join("、");
  const people = tagsOf(map.charSubjects).join("、");
  const inside = INDOORS.test([body, ...definitions].join("\n")) ? "室内" : "";
  // Has an effect only when the body also says that somebody sits.
  const around = /茶几|客厅|沙发/.test(body) ? "围绕茶几" : "";
  return [
    `[参考生成] 将 ${people && names ? `${people}（${names}）` : people || names || "出镜人物"} `,
    scene ? `置于 ${scene} ${inside}环境中，` : `保持一致真实${inside}环境，`,
    /坐[下进到在]|落座/.test(body) ? `人物已就座并${around}自然互动，` : "",
    showsProduct ? `清晰展现 ${product ?? "产品"}，外形、颜色与包装上的文字保持不变。` : "",
    hidesProduct ? "画面与桌面干净无任何商品及产品包装露出。" : "",
    definitions.length > 0 ? "全程保持本段出场人物骨相服装与环境光影一致，" : "",
    CLEAN,
  ].join("");
}

/** Seconds of the whole film, which mean nothing in a segment. */
const WINDOW = String.raw`[前第]\s*\d+(?:\s*[-–~]\s*\d+)?\s*[秒sS]`;
/**
 * Takes the time and the rest of its clause with the comma: "前3秒安静，随后有脚步声。" leaves "随后有脚步声。". The
 * g flag suits `replace`; with `test` the pattern would remember its position between calls.
 */
const WINDOW_CLAUSE = new RegExp(`${WINDOW}[^，。；;]*，?`, "g");
/**
 * Takes just the time label at the start and leaves what it introduces: "前3秒：轻柔钢琴。" becomes
 * "轻柔钢琴。". It has no g flag because it is also used with `test`.
 */
const OPENING_WINDOW = new RegExp(`^${WINDOW}(?:前段|后段|处)?[，,、：:]?\\s*`);

const PRODUCT_SOUND =
  /产品|商品|原生木浆|抽纸|纸巾|包装|品牌|波浪|搓揉|揉搓|囤货|左下角|tissue|product|packaging|absorption|wiping/i;
const PRODUCT_MUSIC = /商品登场|产品登场|商品出现|产品露出|产品切入|反转时|带货|product\s+reveal/i;

/**
 * The lookbehind leaves the closing mark on its sentence, so nothing has to be put back when the
 * sentences are joined.
 */
const sentencesOf = (text: string) => text.split(/(?<=[。！？!?；;])/).map((sentence) => sentence.trim());
/**
 * Drops sentences of which only a mark is left, as when a whole clause was a time window: "前3秒安静。"
 * has shrunk to "。".
 */
const joined = (sentences: string[]) =>
  sentences
    .map((sentence) => sentence.trim())
    .filter((sentence) => /[^。；;]/.test(sentence))
    .join(" ")
    .replace(/[；;]$/, "。")
    .replace(/[ \t]+/g, " ");

/**
 * Blank text stays blank, but text that loses all its sentences is replaced by a usual soundscape,
 * so the field does not vanish.
 */
export function cleanSegmentSoundscape(
  text: string,
  { body, hidesProduct, isPureMacro }: SegmentContent,
): string {
  if (!text.trim()) return "";
  const isCrisp = /脆裂|碎屑|破洞|撕|破损|纸屑|抽出/.test(body);
  const rubs = /搓揉|揉搓|拉扯|摩擦|按压|擦拭/.test(body);
  // An entry is false where its condition does not hold, and is then passed over. The third one
  // matters for crisp segments: elsewhere PRODUCT_SOUND already covers rubbing.
  const unheard = [
    hidesProduct && !isCrisp && PRODUCT_SOUND,
    !isCrisp && /纸屑|碎渣|碎屑|脆裂/,
    !rubs && hidesProduct && /搓揉|揉搓/,
    isPureMacro && /高跟鞋|脚步声/,
  ];
  // Windows are cut before the words are tested, so "前3秒抽纸声，室内安静。" still gives "室内安静。" where the
  // product is hidden.
  const kept = sentencesOf(text)
    .map((sentence) => sentence.replace(WINDOW_CLAUSE, ""))
    .filter((sentence) => !unheard.some((words) => words && words.test(sentence)));
  const usual = isPureMacro
    ? "极近距离贴麦环境微响与呼吸克制停顿。"
    : "远景层：室内低噪空气底声；中景层：衣料轻微摩擦、呼吸与脚部落地实音；近景层：桌面与指节轻碰实响。";
  return joined(kept) || usual;
}

export function cleanSegmentMusic(
  text: string,
  { showsProduct, hidesProduct }: SegmentContent,
  index: number,
): string {
  if (!text.trim()) return "";
  // Music for the film's first seconds has passed once a later segment shows the product, so the
  // whole sentence goes, unless it speaks of the product or the turn.
  const isOver = (clause: string) =>
    showsProduct &&
    index > 0 &&
    clause.startsWith("前") &&
    OPENING_WINDOW.test(clause) &&
    !/商品|产品|反转|转折/.test(clause);
  const kept = sentencesOf(text)
    .filter((clause) => !isOver(clause) && !(hidesProduct && PRODUCT_MUSIC.test(clause)))
    .map((clause) => clause.replace(OPENING_WINDOW, ""));
  // "N/A" says that music was described but none of it belongs here; blank input gives "" instead.
  return joined(kept) || "N/A";
}

/**
 * The part before the first "，" serves as the sign by which withoutDefinedLead knows such a
 * prompt.
 */
const definedLead = (id: string, name: string) =>
  `subject_definitions:\n<Subject 1> 来自 ${promptMarker(id)} 的${name}，提供长相、发型、体型和服装，不提供背景和站姿。`;
const withName = (id: string, name: string) => `${promptMarker(id)} 是${name}。`;

/**
 * A laid-out segment with the looks of those in it and the lead's portrait. Prompts with a picture have other fields than
 * those without.
 */
export function withPeople(prompt: string, looks: string, lead?: { id: string; name: string }): string {
  const people = (lead ? withName(lead.id, lead.name) : "") + looks;
  const { detailed_description: described } = extractStructuredSections(prompt).sections;
  // The replacement is a function so that a "$" in the looks is inserted as it is and not read as
  // a replacement pattern.
  if (described) return prompt.replace(described, () => people + described);
  // The first text-only field holds the description; the others are carried over where they have
  // content.
  const [field, ...sounds] = TEXT_ONLY_FIELDS;
  const { sections } = extractStructuredSections(prompt, TEXT_ONLY_FIELDS);
  const told = sections[field];
  // With no known field to insert into, the people go in front of the whole prompt.
  if (!told) return people + prompt;
  if (!lead) return prompt.replace(told, () => looks + told);
  // The lead's portrait is introduced by the definition here, so only the looks go in front of the
  // description.
  return [
    definedLead(lead.id, lead.name),
    `summary: [参考生成] <Subject 1> 就是片中的${lead.name}，按分镜自然表演。`,
    "retention_analysis:\n<Subject 1> fully_preserved，长相和服装不变，动作按剧情重新安排。",
    `detailed_description: ${looks}${told}`,
    ...sounds.flatMap((name) => (sections[name] ? [`${name}: ${sections[name]}`] : [])),
  ].join("\n\n");
}

/** The same without the definition of the lead, in the fields that it had. */
export function withoutDefinedLead(prompt: string, leadId: string): string {
  // Built with an empty name and cut before the first "，", so the check depends on the id but not
  // on the lead's name.
  if (!prompt.startsWith(definedLead(leadId, "").split("，")[0])) return prompt;
  const { sections } = extractStructuredSections(prompt);
  const [field, ...sounds] = TEXT_ONLY_FIELDS;
  // The looks stay, since withPeople merged them into the description.
  return [
    `${field}: ${sections.detailed_description}`,
    ...sounds.flatMap((name) => (sections[name] ? [`${name}: ${sections[name]}`] : [])),
  ].join("\n\n");
}
