import { dramaGenreOf } from "../../common/drama-genres";
import { blessingStart, DRAMA_START, dramaStart } from "../../common/film-sentences";
import { SKILL_ROLES } from "../../common/skill-groups";

/** What the user settles before a guided production begins. */
export interface SkillStart {
  facts: [label: string, text: string][];
  seconds: number[];
  /** 0: the user has to choose. */
  preset: number;
  /** Whether it can run through without asking. */
  hasModes: boolean;
  label: string;
  /** A message that is sent at once, or the beginning of one that the user completes. */
  message(seconds: number, oneShot: boolean): { send: string } | { fill: string; notice: string };
}

export function startOf(skillId: string): SkillStart | undefined {
  const role = SKILL_ROLES[skillId];
  if (role) {
    return {
      facts: [],
      seconds: [15, 30, 45],
      preset: 0,
      hasModes: false,
      label: "抽创意卡",
      message: (seconds) => ({ send: blessingStart(role, seconds) }),
    };
  }
  const genre = dramaGenreOf(skillId);
  if (!genre) return undefined;
  return {
    facts: [
      ["适配品类", genre.suited],
      ["需要提供", "产品图片或核心卖点，发图即可开始。"],
      ["出片流程", "已锁定题材，跳过选题材步骤：直出 5 选 1 大纲 → 分镜双审 → 关键帧与 H3 成片。"],
    ],
    seconds: [15, 30, 45, 60, 90],
    preset: 30,
    hasModes: true,
    label: "去对话传产品开拍",
    message: (seconds, oneShot) => ({
      fill: dramaStart(seconds, oneShot),
      notice: `已选择「短剧带货·${genre.name}」（${seconds}秒），请上传产品图或补充产品卖点`,
    }),
  };
}

/** What the user wrote, without the beginning that an earlier choice has put before it: one length has to hold. */
export const withoutFill = (typed: string): string => typed.replace(DRAMA_START, "");
