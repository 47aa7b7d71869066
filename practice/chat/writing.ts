/*
 * Writes prompts for pictures, videos, moving photos and nine-shot sheets by joining the user's
 * idea with stock phrases. The first three draw their phrases from a random source created from
 * the idea itself, while `nineShots` goes by position alone. Picks from one source depend on their
 * order, so adding or moving one can change the phrases after it.
 */
import { createRandom, type Random } from "../drawing/random";

const LIGHT = [
  "清晨的斜光从左侧洒入，边缘带着柔和的暖意，暗部保留细节",
  "阴天的漫射光均匀包裹主体，没有生硬的影子，层次细腻",
  "傍晚的低角度逆光勾出轮廓，空气里浮着细小的尘埃",
  "窗边的自然光落在一侧，另一侧缓缓沉入阴影，明暗过渡自然",
];
const AROUND = [
  "周围的环境真实而克制，近处有清楚的材质纹理，远处慢慢虚化",
  "背景留出呼吸感，几处生活痕迹交代了地点与时间",
  "前景有少量虚化的遮挡，中景清楚，远景退成大块色面",
];
const COLOUR = [
  "整体以低饱和的暖灰为主，只保留一处醒目的点缀色",
  "冷暖对比克制，深色稳住画面，浅色集中在视觉中心",
  "色彩干净通透，材质的粗糙与光滑一眼可辨",
];
const FRAME = [
  "中景平视，主体略偏一侧，视线方向留出空间，约五十毫米焦距",
  "略低的机位让主体显得挺拔，水平线压在下三分之一处",
  "近景浅景深，焦点落在最重要的细节上，边缘自然柔化",
];
const MOOD = [
  "气氛安静、真诚，像不经意间按下快门的一刻",
  "情绪轻快而不喧闹，带着一点期待",
  "整体沉稳、有故事感",
];

/**
 * Callers add their own punctuation, so "一只猫。" has to lose its full stop or it would be doubled.
 */
const sentence = (text: string) => text.trim().replace(/[。，,.；;\s]+$/, "");

/** An image prompt: the idea, then surroundings, light, colour, framing and mood. */
export function imagePrompt(idea: string): string {
  const random = createRandom(idea);
  const parts = [sentence(idea), ...[AROUND, LIGHT, COLOUR, FRAME, MOOD].map((list) => random.pick(list))];
  return `${parts.join("。")}。`;
}

const MOVES = ["镜头缓慢推近", "镜头向右轻轻横移", "镜头略微拉远，露出更多环境", "手持镜头跟随主体移动"];
const STIRRING = [
  "风吹动近处的枝叶与衣角",
  "远处有人影走过，没有看向镜头",
  "光斑在地面上缓慢移动",
  "空气里的薄雾慢慢散开",
];
const SOUNDS = [
  "低沉的环境底噪持续在场",
  "近处传来细碎的脚步与衣料摩擦声",
  "远处偶有人声和风声",
  "呼吸声轻而清楚",
];
const MUSIC = ["钢琴单音与低音弦乐，每分钟约七十拍，力度由弱渐强", "木吉他拨弦配轻柔的鼓刷，节奏舒缓平稳"];

interface Film {
  idea: string;
  seconds: number;
  /** Marks of the references, such as "@图1". */
  marks: string[];
}

/** A video prompt in the fields that the video models read; with references it has six, without three. */
export function videoPrompt({ idea, seconds, marks }: Film): string {
  const random = createRandom(idea);
  // About one shot for every four seconds, from 1 to 4. Ten seconds give 2.5, rounded to 3 shots
  // that start at 0, 3.33 and 6.67 seconds.
  const count = Math.min(4, Math.max(1, Math.round(seconds / 4)));
  const shots = Array.from({ length: count }, (_, index) =>
    shotText(random, index, (seconds / count) * index),
  );
  const timeline = `${sentence(idea)}，画面像手机随手拍下的真实片段，轻微噪点，高光略有溢出。${shots.join("")}`;
  // The first sound is always there, so the pick leaves it out and cannot repeat it.
  const sound = `${SOUNDS[0]}，${random.pick(SOUNDS.slice(1))}，与画面动作同步。`;
  const music = `${random.pick(MUSIC)}。`;
  const fields: [string, string][] =
    marks.length === 0
      ? [["integrated_multimodal_description", timeline]]
      : [
          [
            "subject_definitions",
            marks.map((mark, index) => `<Subject ${index + 1}>：来自${mark}，取其外观与造型。`).join("\n"),
          ],
          ["summary", `[多素材参考] ${sentence(idea)}，全片保持${marks.join("、")}的特征一致。`],
          [
            "retention_analysis",
            marks
              .map((mark, index) => `<Subject ${index + 1}>（${mark}）：全部镜头，fully_preserved。`)
              .join("\n"),
          ],
          ["detailed_description", timeline],
        ];
  fields.push(["overall_soundscape", sound], ["non_diegetic_music", music]);
  return fields.map(([name, text]) => `${name}: ${text}`).join("\n\n");
}

function shotText(random: Random, index: number, at: number): string {
  // Writes 3.333 seconds as "00:03.333", the form that `retimed` in recut.ts looks for after "At".
  // The minutes are fixed at 00, so a start has to lie below 60 seconds.
  const time = `00:${String(Math.floor(at)).padStart(2, "0")}.${String(Math.round((at % 1) * 1000)).padStart(3, "0")}`;
  const mark = index === 0 ? "[Shot 1]" : `[Shot ${index + 1}] At ${time},`;
  return `${mark} ${random.pick(MOVES)}，主体的动作连贯自然，${random.pick(STIRRING)}。`;
}

/** One sentence of small movement for a photo that comes alive. */
export function livePrompt(wish: string): string {
  // An empty wish still needs a seed, and below it adds no clause of its own.
  const random = createRandom(wish || "live");
  const move = random.pick(["镜头缓慢推近", "镜头极轻地横移", "镜头带着轻微的手持呼吸感"]);
  const stir = random.pick(["发丝与衣角被微风轻轻带动", "光影在画面里缓缓流动", "背景的枝叶轻轻晃动"]);
  const asked = wish ? `，并以最小的幅度呈现${sentence(wish).slice(0, 30)}` : "";
  return `${move}，${stir}${asked}，其余部分保持原样不变，整体的动作细微、自然而连贯。`;
}

const SHOTS = ["大远景", "全景", "中景", "近景", "特写", "过肩中景", "低机位全景", "俯拍中景", "侧面近景"];
const BEATS = [
  "走进画面停下脚步",
  "抬头看向远处",
  "伸手碰到关键的物件",
  "转身望向身后",
  "快步穿过人群",
  "停下来握紧双手",
  "迎着光向前跑去",
  "回头露出微笑",
  "站定，画面归于安静",
];

/** Nine shots for a three by three sheet. */
export function nineShots(story: string, people: string[], beats: string[]): string[] {
  // Spreading the text cuts it by code points, so no character outside the basic plane is split in
  // half.
  const place = [...sentence(story)].slice(0, 12).join("") || "同一个地点";
  return SHOTS.map((shot, index) => {
    // People take turns: with two, the first gets shots 1, 3, 5, 7 and 9. `Math.max` avoids a
    // remainder by zero, and an empty list falls back to "主角".
    const who = people[index % Math.max(1, people.length)] ?? "主角";
    // A missing or empty beat is filled from `BEATS` at the same position, which therefore needs
    // an entry for every one of `SHOTS`.
    const beat = beats[index] ? [...sentence(beats[index])].slice(0, 14).join("") : BEATS[index];
    return `${shot}，平视，${who}在${place}的场景里${beat}`;
  });
}
