import type { Asked } from "./asked";
import { drawing, filmOf } from "./drama/film";
import { isOfDoneFilm, progressOf, skillIn } from "./progress";

/** Draws what the program finds missing in a staged film, or out of date; undefined for every other request. */
export function framesAnswer(asked: Asked): object | undefined {
  if (!skillIn(asked.system)) return undefined;
  const lacking = asked.turns.at(-1)?.text.match(/分镜里的 (Clip.*) 还没有关键帧/)?.[1];
  if (lacking)
    return drawing(
      filmOf(asked),
      lacking.split("、").map((clip) => `${clip}_KF1`),
    );
  return isOfDoneFilm(asked.turns) ? withNewProduct(asked) : undefined;
}

/** The user has sent another photo of the product. */
function withNewProduct(asked: Asked): object | undefined {
  const at = asked.turns.findLastIndex(({ text }) => text.startsWith("[system] 这部片子已经在画布上"));
  const { texts, results, error } = progressOf(asked.turns.slice(at));
  if (error || !texts.some((text) => text.startsWith("[system] 用户的产品照片已在画布上"))) return undefined;
  const outdated = texts.join("\n").match(/^关键帧(「.*」)还是照旧图画的/m)?.[1] ?? "";
  const drawn = results("generate_image").join();
  const missing = [...outdated.matchAll(/「(.+?)」/g)]
    .map(([, title]) => title!)
    .filter((title) => !drawn.includes(`"${title}"`));
  return missing.length > 0
    ? drawing(filmOf(asked), missing)
    : { reply: "产品已经换成照片里的，用到它的图和分段也换好了，重新生成后就能看到。" };
}
