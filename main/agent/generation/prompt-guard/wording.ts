/*
 * Checks the spoken quotes of a prompt for their section, language cue and speaker, then searches
 * the prompt for negations that would be drawn. The quotes come ready from the caller, with
 * offsets into this same prompt, so the text before a quote can be cut out by its index. With no
 * spoken quote the first three checks have nothing to do, and a verb of speaking is looked for
 * instead. Findings go to the report, so one quote can bring several errors.
 */
import { type Definition, type Quote, type Section, SPEAKING } from "./reading";
import { clipText, type Report } from "./report";

/**
 * Both windows count characters back from the opening mark of a quote; a cue or speaker further
 * away does not count.
 */
const CUE_WINDOW = 260;
const SPEAKER_WINDOW = 320;
const CHINESE = /in\s+(?:chinese|mandarin)|mandarin|中文|汉语/i;
/** What else is written in these characters, where it leads to a line: "speaks softly in Japanese:", 用粤语说. */
const OTHER_LANGUAGES = [
  new RegExp(
    `${SPEAKING.source}.*\\bin\\s.*(?:japanese|cantonese)(?=[^\\w\\s]|\\s*$|\\s+(?:with|while|to)\\b)`,
    "i",
  ),
  /用(?:\S{1,4}的)?(?:日语|日文|粤语|广东话)[^的，,]*[说讲问答喊道]/,
];
/**
 * Quotation marks count as ends too, so a language named before an earlier quote does not carry
 * over to the next.
 */
const SENTENCE_END = /["“”「」『』。！？!?\r\n]|\.\s/;
const SILENT = /nothing|silent|wordless/i;

/** The video model knows no negation: whatever is named is drawn. */
const NEGATIONS: [reason: string, pattern: RegExp][] = [
  ["[Subtitle-free] 字段名本身是负面指令", /\[Subtitle-free\]/i],
  [
    "英文否定词（no subtitles / no text）",
    /\bno\s+(?:burned-in\s+)?(?:subtitles?|captions?|on[- ]?screen text|text|watermark)\b/i,
  ],
  [
    "反向触发字幕词（devoid/free of subtitles 仍含字幕词根，会诱发 H3 印出马赛克字幕）",
    /(?:\bcompletely\s+)?\b(?:devoid|free)\s+of\s+(?:any\s+)?(?:burned-in\s+)?(?:dialogue\s+)?(?:subtitles?|captions?|floating titles?|pop-up fancy text|on[- ]?screen text|watermarks?)/i,
  ],
  ["英文否定词（without lint / without shreds）", /\bwithout\s+(?:lint|shreds?|paper dust|residue)/i],
  ["中文否定词（不出现字幕/花字）", /不出现(?:字幕|花字|水印|促销贴纸)/],
  ["中文否定词（没有毛屑/纸渣）", /没有(?:毛屑|纸渣|碎屑)/],
  ["中文否定词（不掉渣）", /不掉[渣屑]/],
];
const POSITIVE =
  "H3 没有 negative prompt，在正文写 subtitles / captions 等词根反而会激活抖音字幕先验导致印出马赛克乱码字幕；删掉字幕否定短语，改写纯正向镜头描述：Raw unedited live-action smartphone camera footage with an optically clean full-bleed natural lens frame showing only real physical scene elements, authentic textures, and live actor movements.";

/** Also told with the tool, so that nobody has to be refused first. */
export const SPEAKER_FORM = "每个说话人（旁白也算）在提示词开头单独占一行「<Subject N>: 是谁、什么声线」";

/** Where lines stand, who speaks them and in what language; and words that do the opposite of what they say. */
export function checkWording(
  {
    prompt,
    sections,
    definitions,
    quotes,
  }: { prompt: string; sections: Section[]; definitions: Definition[]; quotes: Quote[] },
  { error, warn }: Report,
) {
  for (const { text, index } of quotes) {
    // A quote ahead of the first section has none, and passes.
    const section = sections.find(({ start, end }) => index >= start && index < end);
    if (section?.kind !== "audio") continue;
    error(
      "R04",
      `台词「${clipText(text)}」写在了 [${section.tag}] 音效字段里`,
      "台词要写在表演描述（[Action] / [Shot N] / detailed_description）里，并写清说话人 <Subject N> 与 speaks in Chinese；音效字段只写拟音",
    );
  }
  for (const { text, index } of quotes) {
    const before = prompt.slice(Math.max(0, index - CUE_WINDOW), index);
    const sentence = before.split(SENTENCE_END).at(-1)!;
    // The Chinese cue may stand anywhere in the window and so serve several lines in a row.
    // Another language must be named in the sentence that leads to the quote.
    if (CHINESE.test(before) || OTHER_LANGUAGES.some((named) => named.test(sentence))) continue;
    error(
      "R05",
      `台词「${clipText(text)}」前面没有写「speaks in Chinese」`,
      'H3 不会自动认定引号里是中文对白；必须写成 <Subject 2> speaks in Chinese: "..."',
    );
  }

  // A "[Subject 2]" section and a "<Subject 2>:" line both count as a definition.
  const defined = new Set([
    ...sections.filter(({ kind }) => kind === "subject").map(({ number }) => number),
    ...definitions.map(({ number }) => number),
  ]);
  for (const { text, index } of quotes) {
    const before = prompt.slice(Math.max(0, index - SPEAKER_WINDOW), index);
    // The nearest "<Subject" before the quote decides. One without a readable number still matches
    // and gives 0, so the line counts as unbound and does not fall to an earlier speaker.
    const speaker = Number([...before.matchAll(/<\s*Subject(?:\s*(\d+)\s*>)?/gi)].at(-1)?.[1] ?? 0);
    if (!speaker) {
      error(
        "R06",
        `台词「${clipText(text)}」没有绑定说话人`,
        `每句台词前必须写 <Subject N>（带声线描述），否则多角色同场时会串嘴；${SPEAKER_FORM}`,
      );
    } else if (!defined.has(speaker)) {
      error(
        "R06",
        `台词绑定了 <Subject ${speaker}>，但提示词里没有 [Subject ${speaker}] 的定义`,
        `补上该角色的 subject 定义，或改成已定义的角色编号；${SPEAKER_FORM}`,
      );
    }
  }

  // What somebody is to say is heard, and not drawn.
  const drawn = quotes.reduce((rest, { text }) => rest.replaceAll(text, () => " "), prompt);
  for (const [reason, pattern] of NEGATIONS) {
    // Tells the first match of a pattern, so a phrase that is repeated brings one error per
    // reason.
    const found = pattern.exec(drawn)?.[0];
    if (found) error("R07", `出现${reason}：「${clipText(found, 40)}」`, POSITIVE);
  }
  const verb = quotes.length === 0 ? SPEAKING.exec(prompt) : null;
  // Looks from 20 characters before the verb to 40 after its start, so that "says nothing" brings
  // no warning.
  if (verb && !SILENT.test(prompt.slice(Math.max(0, verb.index - 20), verb.index + 40))) {
    warn(
      "R08",
      `正文写了「${verb[0]}」但整段没有任何中文台词`,
      "要么把台词逐字写进表演描述，要么删掉说话动作",
    );
  }
}
