/*
 * Turns seeds into a writing job for a model and decides which of the returned cards may be used.
 * growthWriting gathers what the known cards have used up, builds the prompt for the seeds still
 * pending and passes each answer to validateCard. A card that passes is merged with its seed,
 * while one that fails comes back as the reason in words. Cards accepted earlier in the batch
 * count against later ones, so the outcome depends on the order of checking.
 */
import { at, type Fields, fieldsOf } from "../../../common/values";
import { CLICHE_RE, isChinese, lastDistinct, len, norm, sameProp, similarity, spoken } from "../measures";
import {
  bannedWordIn,
  cardId,
  type Idea,
  type IdeaCard,
  recentIdeas,
  repeatedIdea,
  textFields,
  type Writing,
  wrongLengths,
} from "../writer";
import { exampleOf, systemText } from "./prompt";
import type { GrowthTrack } from "./tracks";

/** One combination of a sub-tag's subjects, lights and hooks. */
export interface GrowthSeed {
  id: string;
  trackKey: string;
  tagKey: string;
  tagLabel: string;
  tagHint: string;
  subject: string;
  light: string;
  hook: string;
  voiceDemo: string;
}

export interface GrowthCard extends GrowthSeed, IdeaCard {
  tags: { prop?: string; place?: string };
}

/**
 * A similarity of exactly 0.4 to the seed is already too much.
 */
const SEED_COPY_LIMIT = 0.4;
/**
 * Finds 3秒, 15s and 三秒, but not the s in "5star", as no word character may follow it.
 */
const TIME_WORD_RE = /\d\s*(?:秒|[sS](?!\w))|[一二三四五六七八九十百]秒/;
const SLOGAN_RE = /你一定可以|努力就会成功|加油[!！]?$/;
const CHILD_RE = /孩子|儿童|小朋友|宝宝|男孩|女孩|小学生|学龄|娃/;
const FAKE_CLAIM_RE = /百分百|绝对有效|保证去|包净|一擦就亮|十分钟就掉|立竿见影|绝不倒|二十分钟[\s\S]*照人/;

/** Each gets what is seen, and all that is seen or said. */
const TRACK_RULES: Record<string, (seen: string, all: string) => (string | false)[]> = {
  // A child in the subject or hook needs both tidy clothes and a study setting; each is checked by
  // itself.
  cute: (seen) => [
    CHILD_RE.test(seen) && !/校服|家居服|日常服|整齐/.test(seen) && "出现孩子时须写穿着整齐的日常服或校服",
    CHILD_RE.test(seen) && !/书桌|作业|学习|写字|陪读|课本/.test(seen) && "出现孩子时须设定为书桌学习场景",
  ],
  // 透明 has to stand in the subject or hook even if no container is mentioned, while false claims
  // are also sought in the title and the spoken line.
  tips: (seen, all) => [
    !seen.includes("透明") && "经验分享须把容器写成透明无字无商标的家用器皿",
    FAKE_CLAIM_RE.test(all) && "经验分享不得编造绝对化功效或时效承诺",
  ],
};

/**
 * Places are kept twice: normalised for comparing, and as they were written for the prompt.
 */
function ledgerFrom(cards: readonly Fields[]) {
  const places = cards.map((card) => at(card, "tags", "place"));
  return {
    recent: recentIdeas(cards, 16),
    props: lastDistinct(
      cards.map((card) => norm(at(card, "tags", "prop"))),
      30,
    ),
    places: lastDistinct(places.map(norm), 10),
    placeLabels: lastDistinct(places, 12),
  };
}

export interface GrowthCheck {
  seed: Pick<GrowthSeed, "trackKey" | "subject" | "hook">;
  recent: Idea[];
  props: string[];
  places: string[];
  accepted: GrowthCard[];
}

/** The card's own fields, or the first reason against it. */
export function validateCard(raw: Fields, { seed, recent, props, places, accepted }: GrowthCheck) {
  const texts = textFields(raw, ["title", "subject", "light", "hook", "voiceTimbre", "voiceLine"]);
  if (typeof texts === "string") return texts;
  const { title, subject, light, hook, voiceTimbre, voiceLine } = texts;
  // A tag that is missing or not a string becomes empty, and the length checks below then refuse
  // it.
  const [prop, place] = [fieldsOf(raw.tags).prop, fieldsOf(raw.tags).place].map((tag) =>
    typeof tag === "string" ? tag.trim() : "",
  );
  // voiceTimbre is left out, so a prop that is named only there does not count as appearing in the
  // card.
  const body = title + subject + light + hook + voiceLine;
  const size = spoken(voiceLine);

  // All checks are evaluated and the first that holds is reported, so their order decides the
  // reason and not whether the card passes. An empty prop would pass the test against the body,
  // since every text contains it; only the length check stops it.
  const reason = [
    wrongLengths(texts, {
      title: [8, 26],
      subject: [24, 140],
      light: [12, 90],
      hook: [20, 120],
      voiceTimbre: [8, 80],
    }),
    (size < 6 || size > 30) && `台词示范 ${size} 字，应在 6–30`,
    !/\d\s*岁/.test(voiceTimbre) && "声线须写明年龄",
    /童声|萝莉/.test(voiceTimbre) && "声线不得是童声 / 萝莉音",
    (!prop || len(prop) > 8) && "tags.prop 缺失或超过 8 字",
    (!place || len(place) > 14) && "tags.place 缺失或超过 14 字",
    !body.includes(prop) && `物件「${prop}」没有在正文里出现`,
    !isChinese(body) && "不是中文内容",
    ...[...Object.values(texts), prop, place].map(
      (text) =>
        bannedWordIn(text) || (TIME_WORD_RE.test(text) && "卡里出现了时长 / 时间点字眼，标签须与时长解耦"),
    ),
    [CLICHE_RE, SLOGAN_RE].some((phrase) => phrase.test(title + hook + voiceLine)) && "钩子或台词是空话套话",
    ...(TRACK_RULES[seed.trackKey]?.(subject + hook, title + subject + hook + voiceLine) ?? []),
    similarity(subject + hook, seed.subject + seed.hook) >= SEED_COPY_LIMIT && "与种子过于相似（照抄种子）",
    repeatedIdea(texts, recent, accepted),
    props.some((used) => sameProp(norm(prop), used)) && `物件「${prop}」近期用过`,
    places.includes(norm(place)) && `场所「${place}」近期用过`,
    accepted.some(({ tags }) => sameProp(norm(prop), norm(tags.prop))) && `物件「${prop}」与同批其他卡重复`,
    accepted.some(({ tags }) => norm(tags.place) === norm(place)) && `场所「${place}」与同批其他卡重复`,
  ].find(Boolean);
  // Callers tell a refusal from a card by its being a string.
  return reason || { ...texts, voiceDemo: `${voiceTimbre}：“${voiceLine}”`, tags: { prop, place } };
}

/** `known` holds the written cards that were picked or wait in the pool. */
export function growthWriting(track: GrowthTrack, seeds: GrowthSeed[], known: Fields[]): Writing<GrowthCard> {
  const { recent, props, places, placeLabels } = ledgerFrom(known);
  // seedIndex is the place in the whole list of seeds and not among the pending ones, because
  // validate looks its seed up in that list.
  const entryOf = (seedIndex: number) => {
    const { tagKey, tagHint, subject, light, hook } = seeds[seedIndex];
    return {
      seedIndex,
      subTag: tagKey,
      subTagHint: tagHint,
      seedSubject: subject,
      seedLight: light,
      seedHook: hook,
      doNotCopyTitle: "",
    };
  };
  return {
    name: "growth-ideas",
    about: { kind: "growth", track: track.key },
    seedCount: seeds.length,
    // The token limit grows with the batch: 4 seeds get 800 + 2200 = 3000, and from 10 seeds on
    // the cap of 6000 holds.
    prompt: (pending) => ({
      system: systemText(track, pending.length),
      user: JSON.stringify(
        {
          track: track.name,
          seeds: pending.map(entryOf),
          recentIdeasToAvoid: recent.slice(-14),
          recentTags: { props, places: placeLabels },
        },
        null,
        2,
      ),
      maxTokens: Math.min(6000, 800 + 550 * pending.length),
    }),
    validate(raw, index, accepted) {
      const seed = seeds[index];
      // The track's sample joins the recent ideas, so a card that merely repeats it is refused
      // like any other repetition.
      const card = validateCard(raw, {
        seed,
        recent: [...recent, exampleOf(track.key)],
        props,
        places,
        accepted,
      });
      // The order of the spreads matters: the written texts replace the seed's, and the new id
      // replaces the seed's id, which stays available as seedId.
      return typeof card === "string"
        ? card
        : { ...seed, ...card, id: cardId(track.key, card), source: "ai", seedId: seed.id };
    },
  };
}
