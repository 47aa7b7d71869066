/* Answers for the re-creation of a film. */

const ACTS = ["举起商品对着镜头，眼睛一亮", "把商品拿近，指着细节", "笑着点头，把商品递向镜头"];

export const asksForNewLines = (system: string) => /视频复刻导演兼口播编剧/.test(system);

/** One entry a segment, counted from 0, each speaking of what the user has asked for. */
export function newLines(text: string): string {
  const wish = [...(text.match(/^用户改版需求：(.*)$/m)?.[1] ?? "").replace(/[\s\p{P}]/gu, "")]
    .slice(0, 12)
    .join("");
  const segments = [...text.matchAll(/^段 (\d+): 时长/gm)].map(([, index]) => Number(index));
  const lineOf = (index: number) => {
    if (index === 0) return `先别划走，今天说说${wish}。`;
    return index === segments.length - 1
      ? "喜欢的话，现在就去试一试吧。"
      : `第${index}个好处，用过一次你就知道了。`;
  };
  const shots = segments.map((index) => ({ index, text: lineOf(index), beat: ACTS[index % ACTS.length] }));
  return JSON.stringify({ hook: `开口就点出${wish}`, shots });
}

export const asksWhatIsSaid = (system: string) => /从视频脚本里抄出要说出口的话/.test(system);

/** What stands behind 口播 or 台词; else all but the times, and the headings of an advert. */
export function saidInScript(text: string): string {
  const script = text.slice(text.indexOf("\n") + 1);
  const shots = script.split(/^(?=【?\s*(?:镜头\s*\d|\d+\s*[-–]\s*\d+\s*秒))/m).map((shot) => {
    const marked = [...shot.matchAll(/(?:口播|台词|旁白)[：:]\s*[“"]?([^”"\n]*)/g)].map(([, said]) => said);
    const plain = shot.replace(/^【?\s*(?:镜头\s*\d+|\d+\s*[-–]\s*\d+\s*秒).*?[】：:]/, "");
    return marked.length > 0
      ? marked.join("\n")
      : plain.replace(/^(?:钩子|痛点|卖点|结尾)[：:]/gm, "").trim();
  });
  return JSON.stringify({ shots });
}

/** A draft that is written in the six fields, or the three, comes back in them, with its marks and its line once; nothing for any other. */
export function polishedFields(idea: string): string | undefined {
  const draft = idea.match(
    /^(?:subject_definitions|integrated_multimodal_description):[\s\S]*?^non_diegetic_music:\s*.*/m,
  )?.[0];
  return draft?.replace(
    /\s*(?=^overall_soundscape:)/m,
    "\n光线柔和稳定，动作从容连贯，结尾留出半拍停顿。\n\n",
  );
}
