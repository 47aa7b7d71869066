/*
 * Defines the tracks and finds one by its key or by the skill that a run was started with. The
 * record found supplies the default length for the format and the name and note for questions and
 * prompts.
 */
import { GROWTH_SKILL_TRACKS } from "../../../common/skill-groups";

export interface GrowthTrack {
  key: string;
  name: string;
  badge: string;
  /** Its sub-tags in one line. */
  sub: string;
  note: string;
  /**
   * Has to be 15 or 30, the lengths for which the format knows a video model.
   */
  defaultDuration: number;
  tags: { key: string; hint: string }[];
}

/**
 * `hints` feeds both `sub` and `tags`, so its key order is the order of the sub-tags in both.
 */
const track = (
  key: string,
  name: string,
  badge: string,
  defaultDuration: number,
  note: string,
  hints: Record<string, string>,
): GrowthTrack => ({
  key,
  name,
  badge,
  note,
  defaultDuration,
  sub: Object.keys(hints).join(" · "),
  tags: Object.entries(hints).map(([tag, hint]) => ({ key: tag, hint })),
});

const TRACKS = [
  track("cute", "萌娃萌宠", "萌宠", 15, "手机日常偷拍质感 + 物理抓拍防畸变，成年人反差音色画外配音演内心戏", {
    单一反差萌: "偷爪被抓秒装乖",
    拟人小剧场: "双宠搭档翻车甩锅",
    宠物内心戏: "画外偷感吐槽配音",
    治愈迎门日常: "玄关叼鞋书桌陪读",
  }),
  track(
    "inspire",
    "励志清醒",
    "励志",
    30,
    "用冷暖空间反差、日光灯频闪、推门过曝回稳与呼出白气替代鸡汤口号，男声低沉克制破局",
    {
      痛点破局: "冷暗切片推门见光",
      独白共鸣: "地铁工位深夜共鸣",
      风景金句: "山巅云海破晓日出",
      深夜逆袭: "孤灯坚持迎来天亮",
    },
  ),
  track(
    "tips",
    "经验分享",
    "干货",
    30,
    "家用手机桌面支架俯拍实操（不用3D动画与商标），以用户实测方法为准，不编造效果承诺",
    {
      厨房去污: "焦黑锅底小苏打湿敷",
      玻璃水垢: "水渍花雾擦拭清理",
      衣领去黄: "汗渍白T局部预处理",
      抽屉收纳: "立式折衣与线盒归整",
    },
  ),
];

export function trackOf(key: string): GrowthTrack {
  const found = TRACKS.find((one) => one.key === key);
  if (!found) throw new Error(`未知赛道：${key}`);
  return found;
}

/**
 * A skill without an entry gives no key, and trackOf then throws.
 */
export const trackOfSkill = (skillId: string) => trackOf(GROWTH_SKILL_TRACKS[skillId.trim()]);
