/*
 * Picks an answer for film analysis by phrases in the user's text or the system prompt, and gives
 * undefined when none fits. The pictures come as a function that is called only in the branches
 * that use them, so the two advert answers cause no looking.
 */
import { adaptationOf, enrichmentOf } from "./adverts";
import type { Asked } from "./asked";
import type { Sight } from "./eyes";

/** Answers for those who take a film apart. */

const SIZES = ["中近景", "特写", "中景", "全景"];

/** A reading that keeps to the cuts and lines of the request; the measured moves are left to stand. */
function readingOf(text: string, [sight]: Sight[]) {
  // A missing length gives NaN, which falls back to 15 seconds; longer films are cut to 60.
  const seconds = Math.min(60, Number(text.match(/总时长 ([\d.]+) 秒/)?.[1]) || 15);
  // Cuts at "3.2、7.5" make three shots: 0 to 3.2, 3.2 to 7.5, and 7.5 to the end. Without cuts
  // there is one shot of the whole length.
  const cuts =
    text
      .match(/处切点 \/ \d+ 镜）：(.*)/)?.[1]
      .split("、")
      .map(Number) ?? [];
  // Relies on the order in which the description is put together: shape, colour, tone. The shape
  // is skipped.
  const [, colour = "色彩柔和", tone = "明暗均衡"] = sight?.description.split("，") ?? [];
  const speaks = /ASR 转写台词/.test(text);
  return {
    summary: {
      verdict: `${cuts.length + 1} 个镜头讲清一件事的短片（练习网关的示意分析）`,
      productionMethod: "画面由程序绘制或实拍后剪辑",
      subjectSummary: "位于画面中央的主体，轮廓清楚",
      hookAnalysis: "第一镜直接亮出主体",
      lightingAndColor: `${colour}，${tone}`,
      soundAndMusic: speaks ? "一人口播，语速平稳" : "只有轻微的环境声",
    },
    styleAnchor: `平实的手机拍摄质感，${colour}`,
    environmentAnchor: "陈设简单的室内，背景干净",
    shots: [0, ...cuts].map((startSec, index) => ({
      index: index + 1,
      startSec,
      endSec: cuts[index] ?? seconds,
      shotSize: SIZES[index % SIZES.length],
      subjectAction: index === 0 ? "主体面向镜头，引出话题" : "主体保持在画面中央，展示细节",
      environmentMotion: "背景的光线轻轻变化",
    })),
  };
}

const reviewOf = ([sight]: Sight[]) => ({
  label_probs: { anim_2d: 0.6, ai_video: 0.25, live_action: 0.15 },
  evidence: ["边缘整齐，看不到传感器噪点"],
  description: sight?.description ?? "画面中央有一个主体",
});

export async function filmAnswer(
  { system, text }: Asked,
  sights: () => Promise<Sight[]>,
): Promise<object | undefined> {
  if (/^请解析这条视频/.test(text)) return readingOf(text, await sights());
  // The reading is made from no text, and its shots are emptied.
  if (/严格的 JSON 修复器/.test(system)) return { ...readingOf("", await sights()), shots: [] };
  if (/这个镜头的底层画面是怎么做出来的/.test(text)) return reviewOf(await sights());
  if (/^你是短视频拆解分析师/.test(system)) return enrichmentOf(text);
  if (/^你是带货短视频编剧/.test(system)) return adaptationOf(text);
  return undefined;
}
