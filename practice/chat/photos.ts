import type { Asked } from "./asked";

const SHOWN: [kind: string, words: RegExp][] = [
  ["other", /画风|风格|封面|加上/],
  ["person", /[男女]主|主角|婆婆|林晚|本人|[的个]人|长这样/],
  ["place", /场景|背景|地点|这里拍/],
];

/** What the photos for a short drama show, by what is said of each; undefined for every other request. */
export function photosAnswer({ system, text }: Asked): object | undefined {
  if (!system.startsWith("只判断照片在片子里是什么")) return undefined;
  const message = text.match(/^用户的消息：([\s\S]*?)\n\n/m)?.[1] ?? "";
  const clauses = message.split(/[，。；,;]/);
  const photos = text.match(/^- 图片「/gm) ?? [];
  // Those of earlier films are called by what these were ordered with.
  if (text.includes("以前的片子用的产品照片")) {
    const products = [...text.matchAll(/^- 图片「.*?产品[:：]([^，。」]+)/gm)];
    return { shows: products.map(([, name]) => (message.includes(name!) ? "product" : "other")) };
  }
  const shows = photos.map((_, index) => {
    const numbered = clauses.find((clause) =>
      new RegExp(`第[${"一二三四五六"[index]}${index + 1}]张`).test(clause),
    );
    const about = numbered ?? clauses.filter((clause) => /照片|这张|图|本人|长这样|这是/.test(clause)).join();
    return SHOWN.find(([, words]) => words.test(about))?.[0] ?? "product";
  });
  return { shows };
}
