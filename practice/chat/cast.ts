/*
 * Builds the JSON cast of a film from the shot count, sheet grid, face counts and spoken lines
 * that it reads out of the request's text. Of the pictures it uses only the first one's
 * description. Shot numbers start at 1 throughout, and the groups of shots formed from the face
 * counts feed the roles, the products and the visuals of each shot, so these agree.
 */
import type { Sight } from "./eyes";

/**
 * Picked by position: five shots get entries 0, 1, 2, 2 and 3, while a lone shot gets entry 0.
 */
const DUTIES = ["开场钩子", "展开讲述", "细节展示", "收尾号召"];

export const asksForCast = (text: string) => /跨帧人物\/商品\/场景归并/.test(text);

/** A cast for as many shots as were sent, which keeps to the faces that the request has counted. */
export function castOf(text: string, sights: Sight[]): string {
  const count =
    Number(
      text
        .match(/本片 (\d+) 个分镜|下面 (\d+) 张图/)
        ?.slice(1)
        .find(Boolean),
    ) || 1;
  // The leading 0 fills the place of the whole match, so that slice(1) leaves a 1 by 1 grid when
  // the text names none.
  const [cols, rows] = (text.match(/按 (\d+)列×(\d+)行/) ?? [0, 1, 1]).slice(1).map(Number);
  const shots = Array.from({ length: count }, (_, index) => index + 1);
  const peopled = [...text.matchAll(/^SHOT #(\d+) .*检测到 [1-9]\d* 张人脸/gm)].map(([, shot]) =>
    Number(shot),
  );
  const lines = new Map(
    [...text.matchAll(/^SHOT #(\d+)（.*?）台词：(.*)$/gm)].map(([, n, line]) => [Number(n), line]),
  );

  /** The middle of a shot's picture, on the sheet when there is one. */
  function shown(frames: number[], bestFrame = frames[0]) {
    // Cells count from 0. On a sheet of 3 columns and 2 rows, shot 5 is cell 4, in the second row
    // and column, which gives the bbox [600, 417, 900, 583], down before across.
    const cell = cols * rows > 1 ? bestFrame - 1 : 0;
    const down = (share: number) => Math.round(((Math.floor(cell / cols) + share) / rows) * 1000);
    const across = (share: number) => Math.round((((cell % cols) + share) / cols) * 1000);
    return { frames, bestFrame, bbox: [down(0.2), across(0.25), down(0.8), across(0.75)] };
  }

  // Where no face was counted, two people take turns.
  const lead = peopled.length > 0 ? peopled : shots.filter((shot) => shot % 2 === 1);
  const partner = peopled.length > 0 ? [] : shots.filter((shot) => shot % 2 === 0);
  // Empty when no faces were counted or every shot has one; the product is then given the last
  // shot.
  const things = shots.filter((shot) => peopled.length > 0 && !peopled.includes(shot));
  const who = (shot: number) => (lead.includes(shot) ? "主讲人" : partner.includes(shot) ? "搭档" : "");
  const look = sights[0]?.description.split("，")[1] ?? "光线柔和";
  return JSON.stringify({
    roles: [
      { name: "主讲人·神情亲切", tier: "lead", duty: "面对镜头讲述", bestPersonId: "P1", ...shown(lead) },
      ...(partner.length > 0
        ? [{ name: "搭档·认真倾听", tier: "co-lead", duty: "回应主讲人", ...shown(partner) }]
        : []),
    ],
    products: [
      { name: "瓶装商品", tier: "hero", duty: "被重点展示", ...shown(things.length > 0 ? things : [count]) },
    ],
    scenes: [{ name: `${look}的场地`, frames: shots, bestFrame: 1 }],
    analysis: {
      hook: "开口就点出观众的烦恼",
      rhythm: "先抛问题，再看商品，最后收束",
      protagonistSummary: "主讲人用亲身体验推荐一件商品",
      shotRoles: shots.map((shot) => DUTIES[shot === count && count > 1 ? 3 : Math.min(shot - 1, 2)]),
      shotVisuals: shots.map((shot) =>
        who(shot) ? `中景：${who(shot)}居中，面向镜头` : "特写：商品居中，背景干净",
      ),
      shotDialogues: shots.map((shot) => lines.get(shot)?.replace("（无台词）", "") ?? ""),
    },
  });
}
