import { type Asked, topicOf } from "./asked";
import { imagePrompt } from "./writing";

const THANKS =
  /谢谢|感谢|多谢|谢啦|辛苦|thank|^(?:这[张个次]|画得|做得|拍得|[真太很挺好蛮还非常])*(?:完美|棒|好看?|漂亮|喜欢|满意|不错|厉害|可以)[的了啦极呀啊！!~\s]*$/i;
/** Also with the praise that comes with it. */
const isThanks = (text: string) =>
  text.split(/[，。！,!~\s]+/).every((clause) => !clause || THANKS.test(clause));

/** A no before what is to be done: "先别画", but not "画一只不高兴的猫". 能不能, 不锈钢 and 特别 say no to nothing either. */
const REFUSES =
  /^[^生画做制创设写拍出来换改变配]*?(?:(?<![特分级])别(?![的墅])|(?<!能(?=不能)|可(?=不可))不(?![同锈粘错一]))/;
/** "给我讲讲构图" wants an answer and no work. */
const WANTS_WORDS = /^(?:请|你|先|再|就)*(?:[给跟和]我们?)?(?:讲讲|说说|聊聊|谈谈|[讲说]一?下|解释)/;
const QUOTED = /「[^」]*」|“[^”]*”|"[^"]*"/g;

/** What a wish orders: not what it does not want, nor its thanks. Behind a colon stands what the work is about. */
export function orderIn(wish: string): string {
  const colon = wish.search(/[：:](?!\d)/);
  const said = colon < 0 ? wish : wish.slice(0, colon);
  const isOrder = (clause: string) =>
    !REFUSES.test(clause.replace(QUOTED, "")) &&
    !WANTS_WORDS.test(clause) &&
    !isThanks(clause.replace(/[；;\n]/g, ""));
  const orders = said.split(/(?<=[，。；！,;!\n])/).filter(isOrder);
  return (orders.join("") + wish.slice(said.length)).replace(/[，,；;\s]+$/, "");
}

/** What a wish for a picture has in it. */
export const PICTURE = /图|画|海报|封面|照片|插画/;

/** An answer in Chinese, or the plain word that nothing was understood. */
export function talk({ system, text, images }: Asked): string {
  const topic = topicOf(text);
  const prices = system.match(/(?:画一张图|做一条 \d+ 秒的视频)约 [\d.]+ 点/g);
  if (prices && /多少[钱点]/.test(text)) return `${prices.join("，")}。真正提交之前会先请你确认价格。`;
  if (/^(?:你好|您好|嗨|hi|hello|在吗|早上好|晚上好).{0,2}$/i.test(text.trim()))
    return "你好！我是练习网关里的助手。你可以告诉我想做的画面、视频或声音，我来帮你把它写清楚，再放到画布上。";
  if (isThanks(text)) return "不客气！想再调整哪里，随时告诉我。";
  if (/你是谁|你(?:能|会|可以)[^，。]{0,3}(?:什么|啥|嘛)|会什么|怎么[用做]/.test(text))
    return "我可以陪你把想法变成作品：\n\n1. 写画面和镜头的提示词\n2. 生成图片、视频和配音，放到画布上\n3. 整理分镜、文案和清单\n\n现在用的是练习网关：画面是示意图，流程、额度和报错与正式网关一致。";
  if (images.length > 0 && !/[写编想]/.test(text))
    return `我看到了 ${images.length} 张图。可以先从三处入手：让主体更突出，把光线方向统一，再留出一点空白。想往哪个方向改，直接告诉我。`;
  if (/提示词|prompt/i.test(text)) return imagePrompt(topic);
  if (/文案|标语|口号|广告语|slogan/i.test(text))
    return [
      `围绕「${topic}」，给你三个方向：`,
      "",
      `1. 直接：${topic}，现在就好。`,
      `2. 温暖：把日子过慢一点，从${topic}开始。`,
      `3. 反差：别人都在赶路，我们先停下来。`,
    ].join("\n");
  if (/分镜|脚本|剧本|故事/.test(text))
    return [
      `「${topic}」可以这样拍：`,
      "",
      "| 镜头 | 画面 | 时长 |",
      "| --- | --- | --- |",
      "| 1 | 全景交代地点，主角走入画面 | 4 秒 |",
      "| 2 | 近景，主角发现关键的细节 | 3 秒 |",
      "| 3 | 特写动作，情绪到达最高点 | 3 秒 |",
      "| 4 | 远景收尾，留一点余味 | 5 秒 |",
    ].join("\n");
  return "这句话我听不懂：我是练习网关里的替身，不是真的模型。我听得懂的是这样的话：「画一只猫」「做一段海边的视频」「写一段文案」。";
}

/** The one-shot conversation reads its answer as a text with up to four things to put on the canvas. */
export function talkWithCanvas(asked: Asked): string {
  const { text } = asked;
  const prompt = topicOf(text, 400);
  const title = topicOf(text, 16);
  const wanted = /生成|画|做|制作|创作|设计|来一/.test(text) && !/[?？]|怎么|如何|不要|不用/.test(text);
  const kinds: [string, RegExp][] = [
    ["video", /视频|短片|动画|镜头/],
    ["audio", /音频|音乐|配音|旁白|音效/],
    ["image", PICTURE],
  ];
  const type = kinds.find(([, words]) => words.test(text))?.[0];
  const actions =
    wanted && type ? [{ type, title, prompt: type === "image" ? imagePrompt(prompt) : prompt }] : [];
  const reply = actions.length > 0 ? `已经把「${title}」放到画布上，可以继续调整。` : talk(asked);
  return JSON.stringify({ reply, canvas_actions: actions });
}
