/**
 * What the program itself writes into the composer. By these sentences the agent knows whether a message begins a film
 * or changes the one that is there.
 */

export const dramaStart = (seconds: number, oneShot: boolean) =>
  `${oneShot ? "一键直出，" : ""}目标时长：${seconds}秒。产品：`;
export const blessingStart = (role: string, seconds: number) =>
  `生成祝福视频。角色：${role}。时长：${seconds}秒。`;

export const DRAMA_START = /^(?:一键直出，)?目标时长：\d+秒。产品：/;
const BLESSING_START = /^生成祝福视频。角色：/;
export const beginsFilm = (message: string) => DRAMA_START.test(message) || BLESSING_START.test(message);

/** On the button of a pause. */
export const goOnTo = (stage = "") => `继续${stage.trim() || "下一阶段"}`;

/** How a change begins that is asked for at a pause. */
export const REVISE = {
  storyboard: "请先根据我下面的意见调整刚才的分镜表或锚点卡（先不进入生图）：",
  pictures: "请先根据我下面的意见调整刚才生成的参考图或关键帧（先不生成视频）：",
  stage: "请先根据我下面的修改意见调整刚才的产出：",
};
export const revisesFilm = (message: string) =>
  Object.values(REVISE).some((words) => message.startsWith(words));

const UPDATE = "改过了，请照它更新视频节点";
/** What the canvas asks for when that has changed from which a film's clips were written. */
export const updateOf = (film: string, changed: string) => `《${film}》的${changed}${UPDATE}`;
/** `film`: whether it does so for that one. */
export const updatesFilm = (message: string, film?: string) =>
  message.endsWith(UPDATE) && (film === undefined || message.startsWith(`《${film}》`));

/** In the words of the options under a first frame. */
export const keepsIdea = (text: string) => /微调|确认\s*@?图?1?\s*满意/.test(text);
/**
 * For other idea cards, in the words of their options. What else may be changed for another is none of them, nor is a
 * title that shall be 创意一点.
 */
const OTHER_CARDS =
  /(?<!(?:(?<!要)不|不(?:[要用想必]|需要)|别)再?)(?:换(?:一批|一套|一个|套|个)创意(?=$|[^\p{L}]|[吧吗呢嘛呀啊了卡重再来看试给做])|重新抽卡|再抽一套)/u;
export const asksForCards = (message: string) =>
  !keepsIdea(message) && (/^换一套[吧。！!\s]*$/.test(message) || OTHER_CARDS.test(message));
