/*
 * Asks a model for blessing cards based on seed cards, and lets through only the answers that keep
 * the rules. What the known cards have used is gathered once, and the prompt sends it along with
 * the pending seeds. A raw answer then goes through validate to validateCard, which gives back
 * either a card or one sentence with the reason against it, so callers tell the two apart by
 * typeof. That ledger does not grow during a batch, so the cards accepted so far are passed in
 * with each check.
 */
import { at, type Fields, fieldsOf, listOf, sum, trimmedText } from "../../../common/values";
import { CLICHE_RE, isChinese, lastDistinct, len, norm, sameProp, spoken } from "../measures";
import {
  bannedWordIn,
  cardId,
  type Idea,
  isAlike,
  recentIdeas,
  repeatedIdea,
  textFields,
  type Writing,
  wrongLength,
  wrongLengths,
} from "../writer";
import { type BlessingCard, segmentsOf } from "./library";
import { exampleOf, seedEntry, systemText } from "./prompt";

/** The lines are used word for word, so a card is held to what the gate will ask of its clips. */
export const LINE_CHARS = { min: 8, max: 20 };
/**
 * Narrower than what three fitting lines can add up to: 8, 8 and 20 characters pass one by one,
 * but their sum of 36 is too short for a segment.
 */
export const SEGMENT_CHARS = { min: 38, max: 55 };
export const isWithin = (size: number, { min, max }: typeof LINE_CHARS) => size >= min && size <= max;

type Segments = NonNullable<BlessingCard["segments"]>;

/**
 * Props are normalised here because validateCard compares them with a normalised prop. Places and
 * images only reach the model through the prompt; no check refuses a card for repeating them.
 */
const ledgerFrom = (cards: readonly Fields[]) => ({
  recent: recentIdeas(cards, 12),
  props: lastDistinct(
    cards.map((card) => norm(at(card, "tags", "prop"))),
    30,
  ),
  places: lastDistinct(
    cards.flatMap((card) => listOf(at(card, "tags", "places"))),
    16,
  ),
  images: lastDistinct(
    cards.map((card) => at(card, "tags", "image")),
    12,
  ),
});

/**
 * Gives back a string at the first fault, and the segments only when all of them are complete.
 */
function readSegments(given: unknown, count: number): Segments | string {
  if (listOf(given).length !== count) return `segments 应为 ${count} 项`;
  const segments: Segments = [];
  for (const segment of listOf(given).map(fieldsOf)) {
    // A bad segment ends the loop, so the number of segments kept so far, plus one, is the
    // position of the one in hand.
    const place = `第 ${segments.length + 1} 段`;
    const action = trimmedText(segment.action);
    const lines = listOf(segment.lines).map(trimmedText);
    if (!action) return `${place}缺少 action`;
    if (lines.length !== 3 || !lines.every(Boolean)) return `${place}台词应为 3 句`;
    segments.push({ action, lines });
  }
  return segments;
}

/**
 * Also yields the length result of actions that are fine; validateCard skips whatever is falsy and
 * takes the first real reason.
 */
function* lineFaults(segments: Segments) {
  yield* segments.map(({ action }, index) => wrongLength(`第 ${index + 1} 段 action`, action, 20, 120));
  const all = segments.flatMap(({ lines }) => lines.map(norm));
  if (new Set(all).size < all.length) yield "台词有重复";
  for (const [index, { lines }] of segments.entries()) {
    const sizes = lines.map(spoken);
    // The index is -1 when all three lines fit, so the test below has to admit 0, which is the
    // first line.
    const wrong = sizes.findIndex((size) => !isWithin(size, LINE_CHARS));
    if (wrong >= 0) yield `第 ${index + 1} 段第 ${wrong + 1} 句台词 ${sizes[wrong]} 字，应在 8–20`;
    if (!isWithin(sum(sizes), SEGMENT_CHARS)) yield `第 ${index + 1} 段台词合计 ${sum(sizes)} 字，应在 38–55`;
  }
}

export interface BlessingCheck {
  role: string;
  segments: number;
  seed: Idea;
  /** Ideas that the card may not resemble, and props that it may not have. */
  recent: Idea[];
  props: string[];
  accepted: BlessingCard[];
}

/** The card's own fields, or the first reason against it. */
export function validateCard(
  raw: Fields,
  { role, segments: count, seed, recent, props, accepted }: BlessingCheck,
) {
  const texts = textFields(raw, ["title", "recipient", "setting", "hook", "closing"]);
  if (typeof texts === "string") return texts;
  const segments = readSegments(raw.segments, count);
  if (typeof segments === "string") return segments;
  const { title, recipient, setting, hook, closing } = texts;
  const given = fieldsOf(raw.tags);
  const textOf = (value: unknown) => (typeof value === "string" ? value.trim() : "");
  // Places may come as one string or as a list. Wrapping and flattening makes a list of both, and
  // an absent value ends as an empty list.
  const [prop, image, places] = [
    textOf(given.prop),
    textOf(given.image),
    [given.places].flat().map(textOf).filter(Boolean),
  ];
  const [actions, lines] = [
    segments.map(({ action }) => action),
    segments.flatMap((segment) => segment.lines),
  ];
  // The recipient is left out, so a prop that is named only there does not count as shown.
  const body = [title, setting, hook, closing, ...actions, ...lines].join("");
  const wishes = accepted.filter((card) => card.closing.startsWith("愿"));

  // All entries are computed before find takes the first truthy one, so their order only decides
  // which reason is told. An empty prop is found in any body and is caught by its own check
  // instead. In a title, 15秒 and 15s count as a duration, but "3 steps" does not, because a letter
  // follows the s. Once two accepted cards close with 愿, a third such card is refused.
  const reason = [
    wrongLengths(texts, {
      title: [8, 26],
      recipient: [10, 48],
      setting: [16, 90],
      hook: [20, 90],
      closing: [20, 90],
    }),
    ...lineFaults(segments),
    (!prop || len(prop) > 8) && "tags.prop 缺失或超过 8 字",
    places.length === 0 && "tags.places 缺失",
    places.length > 2 && `地点 ${places.length} 个，最多 2 个（15 秒只有 3 个镜头）`,
    places.some((place) => len(place) > 14) && "tags.places 单个地点名过长",
    !body.includes(prop) && `物件「${prop}」没有在正文里出现`,
    !isChinese(body) && "不是中文内容",
    ![setting, hook, ...actions].join("").includes(role) && `造像没有出镜（场景 / 动作里没有写到${role}）`,
    ...[title, recipient, setting, hook, closing, prop, image, ...places, ...actions, ...lines].map(
      bannedWordIn,
    ),
    CLICHE_RE.test(title + hook + closing) && "钩子或收尾是空话套话",
    /\d\s*(?:秒|s(?!\w))/i.test(title) && "标题含时长",
    norm(title) === norm(seed.title) && "标题与种子相同",
    isAlike(texts, seed) && "与种子过于相似",
    repeatedIdea(texts, recent, accepted),
    props.some((used) => sameProp(norm(prop), used)) && `物件「${prop}」近期用过`,
    accepted.some(({ tags }) => sameProp(norm(prop), norm(tags?.prop))) && `物件「${prop}」与同批其他卡重复`,
    closing.startsWith("愿") && wishes.length >= 2 && "收尾全是「愿」开头，句式单一",
  ].find(Boolean);
  return (
    reason || {
      title,
      recipient,
      setting,
      hook,
      development: actions.join(" "),
      closing,
      segments,
      lines,
      tags: { prop, places, image },
    }
  );
}

/** `known` holds the written cards that were picked or wait in a pool. */
export function blessingWriting(
  role: string,
  seconds: number,
  seeds: BlessingCard[],
  known: Fields[],
): Writing<BlessingCard> {
  const segments = segmentsOf(seconds);
  const { recent, ...recentTags } = ledgerFrom(known);
  return {
    name: "blessing-ideas",
    about: { role, seconds },
    seedCount: seeds.length,
    // The pending numbers are places in seeds, and each entry carries its own, so a shorter list
    // still points at the right seeds. Four seeds of three segments get 1500 + 4 × 1700 = 8300
    // tokens; nine would come to 16800 and are held to 16000.
    prompt: (pending) => ({
      system: systemText(role, seconds, segments, pending.length),
      user: JSON.stringify(
        {
          role,
          seconds,
          segmentCount: segments,
          seeds: pending.map((index) => seedEntry(seeds[index], index)),
          recentIdeasToAvoid: recent,
          recentTags,
        },
        null,
        2,
      ),
      maxTokens: Math.min(16_000, 1500 + pending.length * (500 + segments * 400)),
    }),
    validate(raw, index, accepted) {
      const seed = seeds[index];
      // The example card for the role counts as a recent idea, so an answer that merely copies it
      // is refused.
      const card = validateCard(raw, {
        role,
        segments,
        seed,
        recent: [...recent, exampleOf(role)],
        props: recentTags.props,
        accepted,
      });
      // The style comes from the seed and not from the answer, so a model cannot change it.
      const { styleKey, style, scriptGuide, id: seedId } = seed;
      return typeof card === "string"
        ? card
        : { id: cardId(role, card), ...card, styleKey, style, scriptGuide, source: "ai", seedId };
    },
  };
}
