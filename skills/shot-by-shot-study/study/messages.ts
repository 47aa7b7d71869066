/*
 * Holds the study's messages and gate labels in Chinese and English. msgs is given a language and
 * returns a function that takes a key and that message's arguments, builds both texts and picks
 * one by position. The keys of both tables become types, so a misspelt key or a wrong number of
 * arguments fails when the types are checked. The arguments arrive ready to print: rounding,
 * joining and the translation of labels are the caller's work.
 */
import { entryOf } from "./markup";

/**
 * These keys make up GateId, and the table of gates must have an entry for each, so a label added
 * here without its gate does not pass the type check.
 */
export const GATE_LABELS = {
  timeline: { zh: "时间轴连续", en: "Timeline is continuous" },
  duration: { zh: "时长自洽", en: "Durations add up" },
  numbering: { zh: "镜号纪律", en: "Shot numbering" },
  size: { zh: "景别枚举", en: "Shot size vocabulary" },
  category: { zh: "类别枚举", en: "Category vocabulary" },
  camera: { zh: "运镜枚举", en: "Camera vocabulary" },
  transition: { zh: "转场枚举", en: "Transition vocabulary" },
  "frame-text": { zh: "画面描述可核对", en: "Frame description is checkable" },
  dedup: { zh: "画面描述不重复", en: "No duplicate descriptions" },
  subjects: { zh: "主体对账", en: "Subjects reconcile with cast" },
  "category-evidence": { zh: "类别要有证据", en: "Categories carry evidence" },
  motion: { zh: "运镜实测对账", en: "Camera vs. measured motion" },
  boundary: { zh: "边界来自检测", en: "Boundaries come from detection" },
  frames: { zh: "关键帧齐全", en: "Keyframes present" },
  rhythm: { zh: "节奏分析可核对", en: "Rhythm annotation is checkable" },
};
export type GateId = keyof typeof GATE_LABELS;

/**
 * Takes any string: an id without a label comes back as it is. Every language but "en" gets
 * Chinese.
 */
export const gateLabel = (id: string, lang?: string | null) =>
  entryOf(GATE_LABELS, id)?.[lang === "en" ? "en" : "zh"] ?? id;

/** A description's length, counted by its own script whatever the report's language. */
export interface Length {
  /**
   * Counted in the unit below, so two counts can be compared when their units agree.
   */
  count: number;
  /**
   * These words are also the keys of the minimum lengths in the gates, and the English messages
   * print them as they stand.
   */
  unit: "characters" | "words";
}
/**
 * The English texts use the unit itself, so a table is needed for Chinese alone.
 */
const UNITS_ZH = { characters: "字", words: "词" };

/** Each text is written out whole in both languages: Chinese first. */
const MSG = {
  // recut writes this into the new shot's note, so it stays in the language the document had then.
  // from is a list such as "S01+S02", or "—" when no old shot overlaps the new one.
  recutNote: (from: string) => [
    `边界变过（原 ${from}），标注已清空，重看画面再填`,
    `boundary changed (was ${from}); annotations cleared — look at the frames again`,
  ],
  noShots: () => ["没有任何镜头", "there are no shots at all"],
  // Values from the document are typed as unknown because the file is edited by hand and may hold
  // anything; the template prints whatever arrives.
  notNumber: (id: unknown) => [`${id}：start/end 不是数字`, `${id}: start/end is not a number`],
  // Here end comes before start, unlike in gap and overlap. Both are unknown, so a swap in the
  // call would pass the type check.
  endBeforeStart: (id: unknown, end: unknown, start: unknown) => [
    `${id}：end(${end}) 不大于 start(${start})`,
    `${id}: end (${end}) is not after start (${start})`,
  ],
  notFromZero: (id: unknown, start: unknown) => [
    `${id}：首镜不是从 0.00 开始（${start}）`,
    `${id}: the first shot does not start at 0.00 (it starts at ${start})`,
  ],
  // The timeline gate chooses between this and overlap inside one call, so both must take the same
  // arguments in the same order. d comes without a sign; for a previous end of 4 and a start of
  // 4.2 it is 0.2.
  gap: (id: unknown, d: unknown, prev: unknown, start: unknown) => [
    `${id}：与上一镜之间漏了 ${d} 秒（${prev} → ${start}）`,
    `${id}: ${d}s is unaccounted for before this shot (${prev} → ${start})`,
  ],
  overlap: (id: unknown, d: unknown, prev: unknown, start: unknown) => [
    `${id}：与上一镜重叠 ${d} 秒（${prev} → ${start}）`,
    `${id}: overlaps the previous shot by ${d}s (${prev} → ${start})`,
  ],
  tail: (id: unknown, end: unknown, total: unknown, diff: unknown) => [
    `${id}：末镜收在 ${end}，片长 ${total}，差 ${diff} 秒`,
    `${id}: the last shot ends at ${end} but the film runs ${total} — ${diff}s short`,
  ],
  // got is "—" when the document has no seconds; want is worked out from start and end.
  secondsMismatch: (id: unknown, got: unknown, want: unknown) => [
    `${id}：seconds=${got}，end−start=${want}`,
    `${id}: seconds=${got} but end−start=${want}`,
  ],
  // The gate checks that the note is not blank; whether it gives one of these two reasons is left
  // to the reader.
  tooShort: (id: unknown, sec: unknown, min: unknown) => [
    `${id}：只有 ${sec} 秒（短于 ${min}），必须在 note 里说明是闪切还是检测碎片`,
    `${id}: only ${sec}s (under ${min}) — note must say whether it is a flash cut or detector noise`,
  ],
  // Counts places from 1, because the id is the very thing in doubt and cannot be used to name the
  // shot. An empty id arrives as a bracketed word.
  wrongId: (i: unknown, got: unknown, want: unknown) => [
    `第 ${i} 个镜头的 id 是 ${got}，应为 ${want}`,
    `shot ${i} has id ${got}, expected ${want}`,
  ],
  // label is the gate's label, already in the language of the report.
  enumEmpty: (id: unknown, label: unknown) => [`${id}：${label} 还没填`, `${id}: ${label} is still empty`],
  // keys lists the words to be written into the document, joined by slashes, not their translated
  // labels.
  enumBad: (id: unknown, value: unknown, keys: unknown) => [
    `${id}：${value} 不在词表里（可选：${keys}）`,
    `${id}: ${value} is not in the vocabulary (choose from: ${keys})`,
  ],
  transitionBad: (id: unknown, value: unknown) => [
    `${id}：transitionIn=${value} 不在词表里`,
    `${id}: transitionIn=${value} is not in the vocabulary`,
  ],
  frameEmpty: (id: unknown) => [`${id}：画面描述是空的`, `${id}: the frame description is empty`],
  // The gate forms this key from "frame" and "Short", and the rhythm note's from "rhythmNote" and
  // "Short", so the two pairs must keep their names and arguments alike. Five words read as "only
  // 5 words (at least 8)".
  frameShort: (id: unknown, { count, unit }: Length, min: unknown) => [
    `${id}：画面描述只有 ${count} ${UNITS_ZH[unit]}（至少 ${min}）`,
    `${id}: the frame description is only ${count} ${unit} (at least ${min})`,
  ],
  // Several words arrive already joined by closing and opening quotation marks, so the outer pair
  // here completes them.
  frameVague: (id: unknown, words: unknown) => [
    `${id}：画面描述里有空话「${words}」——换成看得见的东西`,
    `${id}: the frame description leans on "${words}" — replace it with something visible`,
  ],
  frameFiller: (id: unknown) => [
    `${id}：画面描述用「这个镜头…」开头——镜头表里每行都是镜头，直接写画面`,
    `${id}: the frame description opens with "this shot…" — every row is a shot, just describe the frame`,
  ],
  dedup: (id: unknown, other: unknown) => [
    `${id}：画面描述与 ${other} 一字不差——两镜真一样也要写出差别（机位、动作进度、景别）`,
    `${id}: the frame description is word-for-word identical to ${other} — even a repeat needs its difference written down (angle, how far the action has got, size)`,
  ],
  subjectUnknown: (id: unknown, sub: unknown) => [
    `${id}：主体 ${sub} 不在 cast 里`,
    `${id}: subject ${sub} is not in the cast`,
  ],
  // The category is named in the text, while the gate chooses this message by the kind of evidence
  // that a category asks for. If another category is given the same evidence, the wording has to
  // change. The same holds for the next three.
  needAudio: (id: unknown) => [
    `${id}：类别是「对话」却没记台词（audio 空）`,
    `${id}: category is "dialogue" but no line was recorded (audio is empty)`,
  ],
  needText: (id: unknown) => [
    `${id}：类别是「字卡」却没记画面文字（onscreenText 空）`,
    `${id}: category is "text card" but no on-screen text was recorded (onscreenText is empty)`,
  ],
  needSubject: (id: unknown) => [
    `${id}：类别是「反应」却没写是谁在反应（subjects 空）`,
    `${id}: category is "reaction" but nobody is reacting (subjects is empty)`,
  ],
  needEmpty: (id: unknown, who: unknown) => [
    `${id}：类别是「空镜」却写了主体 ${who}`,
    `${id}: category is "empty" but subjects lists ${who}`,
  ],
  // move is the label in the report's language, and max is the limit that m fell below, as in "0.5
  // (< 1.5)".
  motionTooStill: (id: unknown, move: unknown, m: unknown, max: unknown) => [
    `${id}：写的是「${move}」，实测帧间变化只有 ${m}（< ${max}）——这一镜画面没动，重看一遍`,
    `${id}: annotated "${move}" but the measured frame change is only ${m} (< ${max}) — nothing moved, look again`,
  ],
  motionTooBusy: (id: unknown, move: unknown, m: unknown) => [
    `${id}：写的是「${move}」，实测帧间变化 ${m} 偏高——若是主体在动就对，若是机位在动要改运镜`,
    `${id}: annotated "${move}" but the measured frame change is ${m} — fine if the subject is moving, but if the camera moved the annotation needs fixing`,
  ],
  // Being near a cut is enough for the gate, which allows the document's cut tolerance. Splits
  // made through recut are declared by it.
  boundaryUndeclared: (id: unknown, start: unknown) => [
    `${id}：起点 ${start} 既不在检测切点上，也没写进 manualCuts——自己加的刀要声明`,
    `${id}: start ${start} is neither a detected cut nor listed in manualCuts — a cut you added must be declared`,
  ],
  frameMissing: (id: unknown) => [`${id}：缺关键帧 ${id}a.jpg`, `${id}: keyframe ${id}a.jpg is missing`],
  rhythmBadRole: (id: unknown, value: unknown, keys: unknown) => [
    `${id}：节奏角色 ${value} 不在词表里（可选：${keys}）`,
    `${id}: rhythm role ${value} is not in the vocabulary (choose from: ${keys})`,
  ],
  // Speaks of the whole film, so it carries no shot id; the gate yields it once, before the
  // messages about single shots.
  rhythmHalfDone: (done: unknown, all: unknown) => [
    `只标了 ${done}/${all} 镜的节奏——要么整片都标，要么一镜都不标，半张表汇总不出东西`,
    `rhythm is annotated on only ${done}/${all} shots — annotate the whole film or none of it; half a table aggregates to nothing`,
  ],
  // The gate has found the role in the vocabulary by now, so its translated label can be shown
  // here.
  rhythmNoteEmpty: (id: unknown, role: unknown) => [
    `${id}：标了「${role}」却没写为什么（rhythmNote 空）`,
    `${id}: tagged "${role}" with no reason given (rhythmNote is empty)`,
  ],
  rhythmNoteShort: (id: unknown, { count, unit }: Length, min: unknown) => [
    `${id}：节奏理由只有 ${count} ${UNITS_ZH[unit]}（至少 ${min}）`,
    `${id}: the rhythm reason is only ${count} ${unit} (at least ${min})`,
  ],
  rhythmNoteVague: (id: unknown, words: unknown) => [
    `${id}：节奏理由里有空话「${words}」——写观众在这一刻看到什么、为什么不划走`,
    `${id}: the rhythm reason leans on "${words}" — say what the viewer sees here and why they stay`,
  ],
  // The hint messages are advice: no gate yields them, so they do not make one fail.
  hintNoHook: (sec: unknown) => [
    `开篇 ${sec} 秒内没有任何「钩子」——短视频的去留就在这几秒，回头看看第一镜到底给了什么`,
    `no "hook" in the first ${sec}s — that window decides whether a short video keeps the viewer; look at the opening shots again`,
  ],
  hintPayoffNoSetup: (id: unknown) => [
    `${id}：标了「兑现」，但它前面没有任何「铺垫」或「递进」——兑现的是什么？`,
    `${id}: tagged "payoff" but nothing before it is "setup" or "build" — what is being paid off?`,
  ],
  hintFlat: (from: unknown, to: unknown, role: unknown, n: unknown) => [
    `${from}–${to} 连着 ${n} 镜都是「${role}」——节奏在这一段是平的，观众最容易在这里走`,
    `${from}–${to}: ${n} shots in a row are all "${role}" — the rhythm flattens here, and that is where viewers leave`,
  ],
  // The skip texts say outright that the gate counts as passed, so that a reader does not take it
  // for one that was judged.
  skipNoCast: () => ["没有声明 cast，跳过（视为通过）", "no cast declared — skipped (counts as passed)"],
  skipNoTrack: () => ["没有给 --track，跳过（视为通过）", "no --track given — skipped (counts as passed)"],
  skipNoSeed: () => [
    "文档里没有 seedCuts，跳过（视为通过）",
    "no seedCuts in the document — skipped (counts as passed)",
  ],
  // A folder that was named but is not there is told apart from none being given; an empty name
  // counts as none.
  skipNoFrameDir: (dir?: string | null) =>
    dir
      ? [`${dir}/ 不存在，跳过（视为通过）`, `${dir}/ does not exist — skipped (counts as passed)`]
      : [
          "没有检查关键帧目录，跳过（视为通过）",
          "keyframe directory not checked — skipped (counts as passed)",
        ],
  cliHints: () => ["提示（不拦）：", "Hints (not blocking):"],
  cliSummary: (n: unknown, total: unknown, avg: unknown, rate: unknown) => [
    `${n} 镜 / ${total} 秒 / 平均 ${avg} 秒 / 每分钟 ${rate} 切`,
    `${n} shots / ${total}s / ${avg}s average / ${rate} cuts per minute`,
  ],
  cliFailed: (n: unknown) => [
    `${n} 道门没过，逐条修完重跑。`,
    `${n} gates failed — fix them one by one and run again.`,
  ],
  // Two cuts would make three shots, but buildSeed drops cuts that lie too close together, so the
  // shots may be fewer than the cuts suggest.
  cliSeed: (d: unknown, fps: unknown, w: unknown, h: unknown, cuts: unknown, shots: unknown) => [
    `[seed] ${d}s / ${fps}fps / ${w}x${h} → 检测 ${cuts} 个切点，合并后 ${shots} 镜`,
    `[seed] ${d}s / ${fps}fps / ${w}x${h} → ${cuts} cuts detected, ${shots} shots after merging`,
  ],
  cliTrack: (path: unknown, n: unknown, hz: unknown) => [
    `[seed] 运动曲线 → ${path}（${n} 个采样点 @ ${hz}Hz）`,
    `[seed] motion curve → ${path} (${n} samples @ ${hz}Hz)`,
  ],
  cliRecut: (from: unknown, to: unknown, splits: unknown, merges: unknown) => [
    `[recut] ${from} 镜 → ${to} 镜（补 ${splits} 刀 / 并 ${merges} 刀）`,
    `[recut] ${from} shots → ${to} shots (${splits} added / ${merges} merged)`,
  ],
  // Shots whose boundaries stayed keep the motion they had; without a track the new ones get null.
  cliRecutNoTrack: () => [
    "[recut] 没给 --track，新镜头的实测运动是空的",
    "[recut] no --track given — measured motion is empty on the new shots",
  ],
  cliFrames: (n: unknown, dir: unknown) => [`[frames] ${n} 张 → ${dir}/`, `[frames] ${n} files → ${dir}/`],
  cliFrameFail: (id: unknown) => [
    `[frames] ${id} 抽帧失败，跳过`,
    `[frames] could not extract ${id}, skipping`,
  ],
  cliSheet: (out: unknown, from: unknown, to: unknown) => [
    `[sheet] ${out}（${from}–${to}，行优先）`,
    `[sheet] ${out} (${from}–${to}, row-major)`,
  ],
  cliSheetFail: (out: unknown) => [
    `[sheet] ${out} 生成失败，跳过`,
    `[sheet] could not build ${out}, skipping`,
  ],
  cliSheetNone: (pick: unknown) => [
    `[sheet] 没有可用的 ${pick} 帧，先跑 frames`,
    `[sheet] no ${pick} frames available — run frames first`,
  ],
};

/**
 * Taken from the table itself, so a new message needs no second entry elsewhere.
 */
type MessageKey = keyof typeof MSG;
/**
 * Object.keys is typed as plain strings; the cast holds because the table is a literal with no
 * other keys.
 */
export const MESSAGE_KEYS = Object.keys(MSG) as MessageKey[];
export type Say = ReturnType<typeof msgs>;

/**
 * msgs("en")("noShots") gives "there are no shots at all"; with no language the Chinese text is
 * returned. The cast is needed because the compiler cannot match the arguments to one function in
 * the table while the key is generic. Callers are still checked, through Parameters. The index
 * relies on every entry having Chinese first and English second.
 */
export const msgs =
  (lang?: string | null) =>
  <Key extends MessageKey>(key: Key, ...args: Parameters<(typeof MSG)[Key]>): string =>
    (MSG[key] as (...args: unknown[]) => string[])(...args)[lang === "en" ? 1 : 0];
