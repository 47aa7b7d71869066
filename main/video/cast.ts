/*
 * Asks a model which people and places appear in the shots of a film, and turns its loose text
 * into a short cast. The prompt wants bare JSON, but the reply is stripped of fences and searched
 * for its outermost object, and what comes out passes through one cleaner for roles and scenes
 * alike.
 */
import { outermostObject, withoutFence } from "../../common/lenient-json";
import { trimmedText } from "../../common/values";
import type { DescribeFramesRequest } from "../chat/looking";

export type DescribeFrames = (
  request: DescribeFramesRequest,
) => Promise<{ text: string; credits: number | null }>;

export interface Cast {
  roles: { name: string }[];
  scenes: { name: string }[];
}

const SYSTEM = `附图是同一条视频按时间顺序的镜头画面，每个镜头一张。把跨镜头的同一个人、同一个地点各归为一项。
roles：真实出镜的人物，主角在前，最多 6 个，写身份和最明显的外观，18 字以内；画面里没有人就留空。
scenes：主要地点，最多 4 个，14 字以内。
只输出 JSON：{"roles":[{"name":"人物"}],"scenes":[{"name":"地点"}]}`;

/**
 * Takes objects with a name as well as bare values. Blank names go before the cut to `most`, so
 * they use up no place.
 */
const named = (list: unknown, most: number) =>
  (Array.isArray(list) ? list : [])
    .map((one) => ({ name: trimmedText(one?.name ?? one).slice(0, 24) }))
    .filter(({ name }) => name)
    .slice(0, most);

/** Stands in when nobody has looked. */
export const numberedCast = (shots: number): Cast => ({
  roles: [{ name: "角色 A" }],
  scenes: Array.from({ length: shots }, (_, index) => ({ name: `场景 ${index + 1}` })),
});

/** Who plays in a film and where, told by a model that looks at one picture of each shot. */
export async function recogniseCast(images: string[], describeFrames: DescribeFrames) {
  const { text, credits } = await describeFrames({ images, system: SYSTEM, prompt: "镜头里的人和地点" });
  const found = outermostObject(withoutFence(text));
  const cast: Cast = { roles: named(found?.roles, 6), scenes: named(found?.scenes, 4) };
  // A null cast means that nothing usable was found; the credits are still reported, since the
  // model did answer.
  return { cast: cast.roles.length + cast.scenes.length > 0 ? cast : null, credits: credits ?? 0 };
}
