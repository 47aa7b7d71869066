/*
 * Decides whether a clip may become a node, by running it through an ordered list of rules and
 * gathering their messages. Each entry of RULES pairs a test on the run's options with a rule that
 * reads the Clip and yields refusals, so a new rule takes effect only once it is listed there. The
 * rules differ in which text they search: the whole prompt, the prompt without quoted speech, or
 * the prompt without the lines its storyboard already has. An empty string means no refusal, and
 * clipRefusals drops it together with repeated messages.
 */
import { falseClaim } from "../efficacy";
import { detectGenreRuleViolation, genreRefusal } from "../genre-rules";
import { MAX_SPEECH_RATE } from "../storyboard/shot-checks";
import { CLIP_SECONDS } from "../storyboard/structure";
import { dialogueMatchesStoryboard } from "../storyboard/table";
import { countCjkChars, distinct, found } from "../text";
import { BANNED_AI_WORDS, BANNED_B2B_OR_JARGON_RE, holdsWord, MICRO_EXPR_CUE_RE } from "../words";
import type { Clip, ClipOptions } from "./reading";
import * as references from "./reference-rules";
import * as words from "./words";

/**
 * Compared with String.length, so a Chinese character weighs as much as a Latin letter.
 */
const MAX_VIDEO_PROMPT_SAFE_CHARS = 7400;
/**
 * The longest clip in direct mode, where one take replaces the segments; otherwise
 * CLIP_SECONDS.max holds.
 */
export const DIRECT_SECONDS = 30;

function* length({ prompt }: Clip) {
  if (prompt.length > MAX_VIDEO_PROMPT_SAFE_CHARS) {
    yield `拦截：提示词共 ${prompt.length} 字，超过 ${MAX_VIDEO_PROMPT_SAFE_CHARS} 字安全上限（提交时追加收口后缀后逼近 8000 服务端硬上限，极易截断末尾 non_diegetic_music: N/A），请压缩重复的环境/外貌/音效套话后再试。`;
  }
}

/**
 * Returns an array where its neighbours are generators; RULES accepts both, being typed to any
 * iterable of strings.
 */
export const missingFields = (clip: Clip) =>
  clip.missingFields.map(
    (field) => `拦截：视频提示词缺少必填英文字段「${field}」，请严格按六字段 Ref2VA 格式完整输出。`,
  );

/**
 * The branches go from strict to lenient: an empty value is refused for every skill, a drama
 * accepts N/A alone, and the ban on melody spares the isShitidian and isBaokuan runs.
 */
function* musicValue({ music, options: { isDuanju, isShitidian, isBaokuan } }: Clip) {
  if (/^n\/a$/i.test(music)) return;
  // Negated clauses are cut out first, or a phrase that rules out melody would count as melody.
  // Text that names no stinger cue is treated as melodic too, so a neutral description does not
  // pass.
  const isMelodic =
    words.BANNED_MELODIC_BGM_RE.test(music.replace(words.NEGATED_BGM_CLAUSE_RE, "")) ||
    !words.STINGER_MUSIC_CUE_RE.test(music);
  if (!music) yield "拦截：non_diegetic_music 不能为空（填红果无旋律瞬态重音打击模板、乐器拍速编配或 N/A）。";
  else if (isDuanju)
    yield `拦截：短剧带货要求强制关闭非剧情配乐，non_diegetic_music 必须严格输出 N/A（当前为 "${music}"）。`;
  else if (!isShitidian && !isBaokuan && isMelodic) {
    yield `拦截：non_diegetic_music 禁止连续旋律配乐，仅允许填「N/A」或「无连续旋律的红果瞬态打击重音/低频鼓点」（当前为 "${music}"）。示例：无连续旋律配乐，仅在反杀亮品拍桌、狠话定格与破防反转瞬间给出一声低频大鼓重击（Sub-bass Hit）或清脆悬疑顿音，干脆收尾不拖长音，绝不遮盖人声对白。`;
  }
}

/**
 * Searches the prompt without quoted speech, so a character may say such a word.
 */
const aiWords = ({ unquoted }: Clip) =>
  BANNED_AI_WORDS.filter((word) => holdsWord(unquoted, word)).map(
    (word) =>
      `拦截：视频提示词混入了禁用 AI 假词「${word}」，请删去并改为真实物理光影、微表情或片场设备描述。`,
  );

/**
 * Unlike aiWords, this searches the full prompt, spoken lines included. In the soundscape, a
 * quotation of 2 to 400 characters is taken for speech in the wrong field.
 */
function* growthWording({ prompt, soundscape }: Clip) {
  const promise = found(words.BANNED_SUPERSTITION_RE, prompt);
  if (promise)
    yield `拦截：爆款转粉视频提示词含违规迷信承诺词「${promise}」，请改为温和顺遂祝愿（如“愿你心如清风，岁岁平安”）。`;
  const voice = found(words.BANNED_VOICE_LABEL_RE, prompt);
  if (voice)
    yield `拦截：爆款转粉严禁使用「${voice}」标签，请改为「20 岁年轻女声，清亮软糯」或「中低音胸腔共鸣浑厚扎实」。`;
  if (/[“"「][^”"」\n]{2,400}[”"」]/.test(soundscape)) {
    yield "拦截：爆款转粉要求声音与声景严格隔离，全部口播/旁白台词只能写在 detailed_description 内，严禁写进 overall_soundscape！";
  }
}

/**
 * Works on clip.wording, from which quotes found in the storyboard are already gone: a line
 * settled there is not refused again here, while a newly written one is.
 */
function* wording({ wording: prompt, options: { isDuanju, isRiju, said } }: Clip) {
  const jargon = found(BANNED_B2B_OR_JARGON_RE, prompt);
  if (jargon)
    yield `拦截：Stage-05 提示词台词或描述中出现了禁用词「${jargon}」，请改用大白话和用户日常使用体感！`;
  const claim = falseClaim(prompt, said);
  if (claim)
    yield `拦截：Stage-05 视频提示词出现违背物理常识的虚假功效描写（「${claim.matched}」——${claim.reason}）！请严格按商品真实物理能力改写画面与台词。`;
  const trigger = isDuanju && found(words.DUANJU_SUBTITLE_NEG_TRIGGER_RE, prompt);
  if (trigger) {
    yield `拦截：短剧带货 Stage 6 严禁写入「${trigger}」等字幕否定/触发词根（含 no/without/devoid of/free of subtitles/captions 等，H3 会反向在画面印出马赛克乱码字幕）！请改用纯正向镜头声明：「${words.CLEAN_LENS_STATEMENT_EN}」。`;
  }
  // Dramas have their own check just above, so a run with both flags does not get two refusals for
  // the same words.
  const negation = isRiju && !isDuanju && found(words.RIJU_NEGATION_RE, prompt);
  if (negation) {
    yield `拦截：日剧广告 Stage-05 严禁写入「${negation}」等英文否定词根，否则 H3 会误生成乱码字幕！请改用正向洁净句「The entire frame stays optically clean, containing only real-world physical objects and natural actor movements.」。`;
  }
}

function* world({ wording: prompt, options }: Clip) {
  // The result is yielded as it comes; clipRefusals filters it out if it is empty.
  yield genreRefusal(detectGenreRuleViolation(prompt, options.dramaGenre));
  if (words.DUANJU_TEAPOT_SPILL_RE.test(prompt)) {
    yield "拦截：短剧带货视频提示词严禁描写打翻带盖茶壶/水壶（会生成壶嘴凭空浇茶的假动作），请改为手背/小臂撞翻桌沿敞口茶杯或玻璃杯（open-rim teacup / glass）。";
  }
}

function* cleanFrame({ prompt }: Clip) {
  if (!words.CLEAN_FRAME_RE.test(prompt)) {
    yield `拦截：视频提示词的 detailed_description 必须包含正向无字锁定声明（如「${words.CLEAN_LENS_STATEMENT_EN}」或「全程保持画面干净，仅有真实场景物体与人物动作」）。`;
  }
}

/**
 * Both searches leave quoted speech out, so only the directions are judged and not what the actors
 * say.
 */
function* energy({ unquotedDetail }: Clip) {
  const lazy = found(words.DUANJU_LAZY_ACTION_RE, unquotedDetail);
  if (lazy)
    yield `拦截（反偷懒 A01）：Stage 6 视频提示词出现了敷衍/省略占位词「${lazy}」，请补全完整逐镜画面与运镜描述！`;
  const slow = found(words.DUANJU_SLOW_CAMERA_VIDEO_RE, unquotedDetail);
  if (slow) {
    yield `拦截：短剧带货镜头节奏偏平缓，命中温吞运镜词「${slow}」！请改为红果短剧快切与强动感运镜（Hard cut to tight close-up / Snap dolly push-in / Over-the-shoulder reverse cut / High-angle tabletop insert）。`;
  }
}

/** Of English prose nothing exact tells whether a sound is in it. */
const isInChinese = (text: string) => countCjkChars(text) > (text.match(/[a-z]{2,}/gi)?.length ?? 0);

function* acting({ detail, unquotedDetail }: Clip) {
  if (!MICRO_EXPR_CUE_RE.test(detail)) {
    yield "拦截：Stage-05 的 detailed_description 缺少肌肉/眼部级微表情描写，请补全瞳孔骤缩、眉峰拧紧、咬肌鼓起、鼻翼抽动、嘴角斜扯等具体演技细节。";
  }
  // The sound cue is asked for only when CJK characters outnumber Latin words of two or more
  // letters: 40 characters against 12 words count as Chinese. The cue itself may stand inside
  // quotes, since the full detail is searched.
  if (isInChinese(unquotedDetail) && !words.SHOT_AUDIO_CUE_RE.test(detail)) {
    yield "拦截：Stage-05 的 detailed_description 不能只写纯画面动作，请把起爆拍桌闷响、甩镜破风、0.4秒声学真空、贴麦拟音或倒吸冷气等音效卡点同步写进对应 [Shot N] 时间轴内！";
  }
}

function* timeline({ shots, seconds, isTold, options: { directMode, storyboardDialogues = [] } }: Clip) {
  if (shots.length === 0)
    yield "拦截：detailed_description 必须按 [Shot 1] ... [Shot 2] At 00:03.200 ... 逐镜编排时间轴！";
  const most = directMode ? DIRECT_SECONDS : CLIP_SECONDS.max;
  // A length of 0 means that none is known; it skips this check, the end-of-clip check and the
  // speech rate below.
  if (seconds > 0 && (seconds < CLIP_SECONDS.min || seconds > most)) {
    yield `拦截：单段视频的 seconds 必须在 ${CLIP_SECONDS.min}–${most} 秒之间（当前 ${seconds}），更长的内容请拆成多段。`;
  }
  // The first shot starts at zero without a timestamp, and each later one must start after the
  // shot before it. In a 10 s clip a second shot at 3.2 passes, while one at 0 or at 10 is
  // refused. A missing earlier time counts as 0.
  for (const [index, { number, at }] of shots.entries()) {
    if (index === 0)
      yield at === undefined ? "" : `拦截：首镜 [Shot ${number}] 不写时间戳，请删去它后面的 At。`;
    else if (at === undefined)
      yield `拦截：[Shot ${number}] 缺少起始时间，请写成 [Shot ${number}] At 00:xx.xxx。`;
    else if (at <= (shots[index - 1].at ?? 0) || (seconds > 0 && at >= seconds)) {
      yield `拦截：[Shot ${number}] 的起始时间 ${at}s 不对，必须晚于上一镜，并且落在本段时长之内。`;
    }
  }
  const lines = shots.flatMap((shot) => shot.lines);
  const count = shots.reduce((sum, shot) => sum + shot.count, 0);
  // Lines that all stem from the storyboard are exempt from the rate. One line from elsewhere puts
  // the count of the whole clip to the test, storyboard lines included.
  if (seconds > 0 && !lines.every(isTold) && count > seconds * MAX_SPEECH_RATE) {
    yield `拦截（语速超限）：本段 ${seconds}s 写了 ${count} 字台词，超过 ${MAX_SPEECH_RATE} 字/秒硬上限，请精简到 4.2–5.5 字/秒。`;
  }
  for (const line of lines) {
    // A line without Chinese characters is not compared with the storyboard.
    if (countCjkChars(line) === 0 || dialogueMatchesStoryboard(line, storyboardDialogues)) continue;
    yield `拦截（A02 台词篡改）：台词「${line}」不在分镜表里，请按画布上的终稿分镜逐字回填。`;
  }
}

const always = () => true;
const inDramas = ({ isDuanju }: ClipOptions) => isDuanju;
const inGrowth = ({ isBaokuan }: ClipOptions) => isBaokuan;
/**
 * An unset flag counts as true here, whereas inDramas and inGrowth need theirs to be set.
 */
const withActors = ({ isBaokuan }: ClipOptions) => !isBaokuan;

/** In the order in which they are told. */
const RULES: [
  applies: (options: ClipOptions) => boolean | undefined,
  rule: (clip: Clip) => Iterable<string>,
][] = [
  [inDramas, length],
  [always, missingFields],
  [always, musicValue],
  [always, aiWords],
  [inGrowth, growthWording],
  [always, wording],
  [inDramas, references.plotOnlyProduct],
  [inDramas, references.gridStatement],
  [inDramas, references.leadFigure],
  [inDramas, world],
  [always, cleanFrame],
  [always, references.slotsInRange],
  [inDramas, references.foreignKeyframes],
  [inDramas, references.wrongRoles],
  [inDramas, references.oppositePlate],
  [withActors, references.productFirst],
  [inDramas, energy],
  [withActors, acting],
  [always, timeline],
];

/** All that keeps a clip of a staged skill from becoming a node. */
export function clipRefusals(clip: Clip): string[] {
  // Returns at once, since the rules would otherwise add complaints that all come from the missing
  // prompt.
  if (!clip.prompt) return ["拦截：generate_video 的 prompt 不能为空。"];
  // The order of RULES is the order of the messages.
  return distinct(RULES.flatMap(([applies, rule]) => (applies(clip.options) ? [...rule(clip)] : []))).filter(
    Boolean,
  );
}
