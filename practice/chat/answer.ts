/*
 * Picks one responder for a chat request by testing its system and user text from top to bottom.
 * The first match answers, so the order of the tests decides between those that overlap.
 * Responders that return plain data have it turned into a JSON string here, while others hand back
 * a ready answer. Pictures are looked up only by the branches that need them, and plain talk is
 * the last resort.
 */
import { agentStep } from "./agent";
import type { Answer, Asked } from "./asked";
import { browserAnswer } from "./browser";
import { asksForCast, castOf } from "./cast";
import { codeStep } from "./coder";
import { dramaAnswer } from "./drama";
import { fillExample } from "./example";
import type { Eyes, Sight } from "./eyes";
import { filmAnswer } from "./films";
import { framesAnswer } from "./frames";
import { ideaAnswer } from "./ideas";
import { longFilmAnswer } from "./long-film";
import { panelStep } from "./panels";
import { asksForNewLines, asksWhatIsSaid, newLines, polishedFields, saidInScript } from "./recreation";
import { talk, talkWithCanvas } from "./talk";
import { imagePrompt, livePrompt, nineShots, videoPrompt } from "./writing";

/** Recognises by its own words which service of the program is asking, and answers in the form that it reads. */
export async function answerFor(asked: Asked, eyes: Eyes): Promise<Answer> {
  const { system, text, images } = asked;
  // Being a function, this costs nothing until a branch calls it, and each call looks at the
  // pictures again. A null result is dropped, so index 0 is the first recognised picture, not
  // necessarily the first one sent.
  const sights = async () => (await Promise.all(images.map(eyes.look))).filter((sight) => sight !== null);

  const ofBrowser = browserAnswer(asked);
  if (ofBrowser) return ofBrowser;
  const staged = panelStep(asked) ?? framesAnswer(asked) ?? dramaAnswer(asked) ?? ideaAnswer(asked);
  if (staged) return { content: JSON.stringify(staged) };
  // Has to stay above the next test: a prompt that offers run_command and also speaks of a reply
  // would match both.
  if (/"tool"/.test(system) && /\brun_command\b/.test(system)) return codeStep(asked);
  if (/"tool"/.test(system) && /"reply"|reply/.test(system)) return agentStep(asked);
  const film = await filmAnswer(asked, sights);
  if (film) return { content: JSON.stringify(film) };
  const planned = await longFilmAnswer(asked, sights);
  if (planned) return { content: JSON.stringify(planned) };
  if (/写发布文案/.test(system)) return { content: JSON.stringify(postCopy(text)) };
  if (asksForCast(text)) return { content: castOf(text, await sights()) };
  if (asksForNewLines(system)) return { content: newLines(text) };
  if (asksWhatIsSaid(system)) return { content: saidInScript(text) };
  if (/"shots"/.test(system)) return { content: JSON.stringify({ shots: storyboard(text) }) };
  if (/"layers"/.test(system)) return { content: JSON.stringify({ layers: layersOf(await sights()) }) };
  if (/按规则写那一句话/.test(text))
    return { content: livePrompt(text.match(/用户想要的效果：(.*)/)?.[1] ?? "") };
  if (/倒推这张图的生成提示词/.test(text)) return { content: reverse(await sights()) };
  if (/integrated_multimodal_description/.test(system)) return rewriteVideo(text);
  if (/^用户描述：/m.test(text))
    return { reasoning: THOUGHT, content: imagePrompt(ideaAfter(text, "用户描述：")) };
  if (/canvas_actions/.test(system)) return { content: talkWithCanvas(asked) };
  if (/JSON/i.test(system + text)) {
    const filled = fillExample(`${system}\n${text}`, text);
    // When no example could be filled, the request goes on to the picture and talk branches below.
    if (filled) return { content: filled };
  }
  const seen = await sights();
  if (seen.length > 0) return { content: seen.map(describe).join("\n") };
  return { reasoning: THOUGHT, content: talk(asked) };
}

const THOUGHT = "先抓住主体和用途，再决定光线、构图与语气，最后检查有没有多余的内容。";

/**
 * Cuts only the last paragraph: with idea A, idea B and the instructions parted by blank lines, A
 * and B are kept. Text without a blank line is kept whole.
 */
const ideaAfter = (text: string, lead: string) => {
  const rest = text.slice(text.indexOf(lead) + lead.length).trim();
  // The instructions that follow the idea are its last paragraph.
  return rest.includes("\n\n") ? rest.slice(0, rest.lastIndexOf("\n\n")).trim() : rest;
};

function rewriteVideo(text: string): Answer {
  const idea = ideaAfter(text, "User idea:");
  const polished = polishedFields(idea);
  if (polished) return { reasoning: THOUGHT, content: polished };
  // A missing duration becomes NaN, and both NaN and 0 fall back to 5 seconds.
  const seconds = Number(text.match(/Target duration: ([\d.]+)/)?.[1]) || 5;
  const listed = text.match(/本次实际素材编号：([^，。\n]*)/)?.[1] ?? idea;
  // The set drops repeated marks and keeps the order of first mention.
  const marks = [...new Set(listed.match(/@(?:图|视频|音)\d+/g) ?? [])];
  return { reasoning: THOUGHT, content: videoPrompt({ idea, seconds, marks }) };
}

function postCopy(text: string) {
  const topic = text.match(/^主题：(.*)$/m)?.[1] ?? "";
  return { title: topic, content: `今天的「${topic}」来了，你最喜欢哪一幕？`, tags: ["练习", "日常"] };
}

function storyboard(text: string): string[] {
  const story = text.match(/^故事：(.*)$/m)?.[1] ?? "";
  // Takes a single digit before the dot, so a line that starts with "10. " does not count as a
  // beat.
  const beats = [...text.matchAll(/^\d\. (.+)$/gm)].map(([, beat]) => beat);
  const people = [...new Set(text.match(/人物[A-Z]|产品/g) ?? [])];
  return nineShots(story, people, beats);
}

function layersOf(sights: Sight[]) {
  const own = sights[0]?.prompt;
  // The box runs left, top, right, bottom: 30 to 970 across and 840 to 970 down, the foot of the
  // picture. The layer is added only when the prompt of the picture is known.
  const text = { name: "画面说明", kind: "text", box: [30, 840, 970, 970], note: "底部的说明文字" };
  return [
    {
      name: "主体",
      kind: "subject",
      box: [220, 220, 780, 820],
      note: own ? own.slice(0, 40) : "画面中央最醒目的部分",
    },
    ...(own ? [text] : []),
    {
      name: "背景",
      kind: "background",
      box: [0, 0, 999, 999],
      note: sights[0]?.description.slice(0, 50) ?? "主体之外的区域",
    },
  ];
}

const describe = ({ prompt, description }: Sight, index: number) =>
  `画面${index + 1}：${prompt ? `${prompt}。` : ""}${description}。`;

function reverse([sight]: Sight[]): string {
  if (!sight) return imagePrompt("一个清楚的主体立于画面中央");
  return imagePrompt(sight.prompt ?? `${sight.description}的画面，中央有一个清楚的主体`);
}
