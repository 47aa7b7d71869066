/**
 * The one story that the practice model knows: a quarrel over who keeps the accounts, won with the user's product. It
 * happens under the name and at the place of the chosen outline.
 */

export const [LEAD, RIVAL] = ["林晚", "周桂芬"];

const PLACES: [chapters: RegExp, place: string][] = [
  [/职场|总裁|身份|商战|女主/, "会议室"],
  [/仙侠|战神/, "丹房"],
  [/古装|重生|权谋/, "偏殿"],
  [/穿越|医武/, "集市"],
  [/校园/, "宿舍"],
  [/竞技/, "更衣室"],
  [/乡村/, "院子"],
];
export const HOME = "饭厅";
/** Where the outlines of a chapter of the library play. */
export const placeOf = (chapter: string) => PLACES.find(([names]) => names.test(chapter))?.[1] ?? HOME;

const NAME = "这个家谁说了算";
/** The outline that a text tells of: the chosen card, or what the plan has made of it. */
export const outlineIn = (text: string) => ({
  name: text.match(/(?:[A-E]|分镜剧本 · )《(?!片名|剧名|标题)(.+?)》/)?.[1] ?? NAME,
  place: text.match(/地点[^\u4e00-\u9fa5]{1,12}([\u4e00-\u9fa5]{2,4})/)?.[1] ?? HOME,
});
export const titleOf = (name: string) => `分镜剧本 · 《${name}》`;
export const COLUMNS = [
  "镜号 / 时间",
  "节拍属性",
  "运镜转场与画面动作",
  "角色【情绪】台词与秒数",
  "落地卖点与戏剧功能",
];

export interface PlannedClip {
  clip: number;
  first: number;
  last: number;
  start: number;
  end: number;
  product: boolean;
}

/** The rival speaks first, and then they take turns. */
const QUARREL =
  "这里的钱往后都不归你管 三年的开销都是我出的 客人马上到，你看着办 您那套老办法早不管用 我用了三十年还能有错 那您现在就试给我看 少顶嘴，先把桌子收了 收可以，账得先算清楚 算账？你也配跟我算账".split(
    " ",
  );
const TRIAL =
  "拿个新玩意就想糊弄我 好不好用，您亲眼看着 头一回不过是碰巧罢了 那就当着您再来一回 换我来，我还就不信了 您使多大的劲都随您 这东西用着倒还趁手 趁手也是我花钱买的 先搁我手边上用两天 您刚才可不是这么说的 咱们俩还分什么你我".split(
    " ",
  );
const CAMERAS = ["85mm单人特写急推", "过肩反打", "过肩正打"];
const FACES = ["眉峰拧紧", "咬肌绷起", "嘴角一撇", "瞳孔一缩"];

const NAMED = [
  /产品[:：]\s*([^\s，。,；"「」|]{1,16})/,
  /[个条部支]([^\s，。,；的]{2,10})的(?:带货|短剧|视频|片)/,
  /卖([^\s，。,；的点]{2,10})/,
];
export const productIn = (wish: string) =>
  NAMED.map((pattern) => wish.match(pattern)?.[1]).find(Boolean) ?? "这件好物";

/** Half the film without the product and half with it, in clips of at most 15 seconds. */
export function planOf(seconds: number): PlannedClip[] {
  const half = Math.ceil(seconds / 2);
  const each = Math.ceil(half / 15);
  const counts = seconds <= 15 ? [2, 3] : seconds <= 30 ? [4, 5] : [3, 4];
  const clips: PlannedClip[] = [];
  for (const [side, [from, to]] of [
    [0, half],
    [half, seconds],
  ].entries()) {
    for (let piece = 1; piece <= each; piece += 1) {
      const { end: start = 0, last = 0 } = clips.at(-1) ?? {};
      const end = from + Math.round(((to - from) * piece) / each);
      clips.push({
        clip: clips.length + 1,
        first: last + 1,
        last: last + counts[side],
        start,
        end,
        product: side === 1,
      });
    }
  }
  return clips;
}

export function storyboardOf(seconds: number, product: string, place = HOME): string[][] {
  const clips = planOf(seconds);
  const entry = clips.find((clip) => clip.product)!.first;
  return clips.flatMap(({ clip, first, last, start, end, product: isShown }) => {
    const timeOf = (shot: number) =>
      Math.round((start + ((end - start) * (shot - first)) / (last - first + 1)) * 10) / 10;
    return Array.from({ length: last - first + 1 }, (_, index) => {
      const shot = first + index;
      const turn = isShown ? shot - entry : shot - 1;
      const isLast = shot === clips.at(-1)!.last;
      const speaker = isLast || turn % 2 ? LEAD : RIVAL;
      const line = isLast ? "想要就自己去下单" : (isShown ? TRIAL : QUARREL)[turn];
      const count = line.replace(/[，？]/g, "").length;
      const action = `${place}里，${speaker}${isShown ? `盯着桌上的${product}` : "按住桌上的账本"}`;
      return [
        `Shot ${shot}｜${timeOf(shot)}–${timeOf(shot + 1)}s`,
        `Clip${clip}｜${isShown ? "当面实测｜含产品" : "当面对账｜无产品"}`,
        `${CAMERAS[shot % CAMERAS.length]}，${action}，${FACES[shot % FACES.length]}`,
        `${speaker}【${speaker === LEAD ? "咬牙回怼" : "冷笑压迫"}】「${line}」${(count / 5).toFixed(1)}s（${count}字）`,
        isShown ? "A1 核销" : "推动冲突",
      ];
    });
  });
}
