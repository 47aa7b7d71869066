import type { AdaptRequest, FollowingPart } from "../../common/records/viral";
import { LANG_NAMES } from "../../common/records/viral-names";
import { trimmedText } from "../../common/values";
import { normalizeShots } from "./template";

const EXAMPLE = {
  title: "成片标题，20 字内",
  style: "画面风格",
  environment: "拍摄场所与陈设",
  camera: "整体机位与手持方式，不写画幅",
  lighting: "光线",
  character: "出镜人的状态；仅拍手部时留空",
  bgm: "配乐的乐器与节奏；不要配乐写 N/A",
  speakers: ["同事"],
  shots: [
    {
      durationSec: 3,
      sceneType: "开场钩子",
      visual: "这一镜看得见的动作",
      camera: "景别与运镜",
      spoken: "这一镜的台词，可留空",
    },
  ],
  keyframePrompt: "第一镜起幅的静态画面，80–150 字",
  publishCopy: { title: "发布标题", caption: "发布正文", hashtags: ["#话题"] },
};

export const ADAPT_SYSTEM = `你是带货短视频编剧。把一条参考片的结构改写成用户自己商品的原创脚本。
1. 借用参考片的钩子、镜头顺序和节奏；它的商品、品牌、人物和原话一律不用。
2. 商品的外观以商品图为准，功能只写商品资料里有的。资料没给的价格、折扣、功效、认证和数据不要编，禁提内容不得出现。
3. 各镜时长之和等于目标时长，每镜不少于 1 秒。台词要在本镜内说得完：中文每秒约 4.5 字，其他语言每秒约 2.5 个词。
4. 台词和发布文案用指定的口播语言，其余字段用简体中文。
5. 画面只写拍得到的动作和物体，不写字幕、花字、贴纸，不写 8K、电影感之类的空话，不写 @图1 这样的编号。
6. 只有主播说话时，speakers 写 []，台词前不写名字。还有别人说话时，每句话前写「谁：」，主播有名字、台词是外语时也写「主播：」；speakers 写另外说话的每一个人，叫法和「谁：」一样。
只输出一个 JSON 对象：
${JSON.stringify(EXAMPLE)}`;

const shotLines = (shots: unknown) =>
  normalizeShots(shots).map(
    ({ index, durationSec, visual, camera, spoken }) =>
      `镜头 ${index}（${durationSec} 秒）：${visual}｜运镜：${camera}｜原话：${spoken}`,
  );

/** Several videos are one script: only a model that sees them all can carry it from one to the next. */
const partsMessage = (parts: FollowingPart[]) => [
  `参考分镜分成 ${parts.length} 段，每段各拍一条视频，依次连成一个完整的脚本：前后接得上，不重复，每一段都要改写。`,
  ...parts.flatMap(({ shots, durationSec, extraDirection }, at) => [
    `第 ${at + 1} 段（目标时长 ${durationSec} 秒）：${trimmedText(extraDirection)}`,
    ...shotLines(shots),
  ]),
  `JSON 里用 segments 代替 shots 和 keyframePrompt，依次写这 ${parts.length} 段：{"segments":[{"shots":[…],"keyframePrompt":"…"}]}`,
];

/** `pictures` says what each attached picture shows. */
export function adaptMessage(request: AdaptRequest, parts: FollowingPart[], pictures: string[]): string {
  const { template, presenterMode, marketMode } = request;
  const [{ durationSec, extraDirection }, ...following] = parts;
  const shots = shotLines(template?.shots);
  const told = {
    商品: request.productName,
    卖点: request.sellingPoints,
    禁提内容: request.forbiddenClaims,
    拍摄要求: following.length === 0 && extraDirection,
    出镜方式:
      presenterMode === "character"
        ? `固定主播「${trimmedText(request.presenterName) || "主播"}」出镜`
        : "只拍商品与手部，不露脸",
    固定背景:
      request.backgroundImage && `${trimmedText(request.backgroundName) || "背景图"}，所有镜头都在这里拍`,
    投放市场:
      marketMode === "global_tiktok" ? "海外 TikTok，本土用户自拍分享的口吻" : "国内抖音、小红书，自然的口播",
    口播语言: LANG_NAMES.get(request.language) ?? request.language,
    目标时长: following.length === 0 && `${durationSec} 秒`,
    附图依次是: pictures.join("、"),
    参考片: template?.title,
    参考片的痛点: template?.painPoint,
  };
  const lines = Object.entries(told).flatMap(([name, text]) =>
    trimmedText(text) ? `${name}：${trimmedText(text)}` : [],
  );
  if (following.length > 0) return [...lines, ...partsMessage(parts)].join("\n");
  return [
    ...lines,
    shots.length > 0 ? "参考分镜：" : "没有参考片，请自己设计钩子、展示和收尾。",
    ...shots,
  ].join("\n");
}
