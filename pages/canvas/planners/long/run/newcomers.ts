import { namesIn, outermostObject } from "../../../../../common/lenient-json";
import { LONGFORM_PLANNER_MODEL } from "../../../../../common/models/catalogue";
import { findNames, withoutQuoted } from "../../../../../common/names-in-text";
import { extractStructuredSections } from "../../../../../common/prompts/structured-prompt";
import { calledName } from "../../../../../common/prompts/turns";
import type { Canvas } from "../../../core/canvas";
import { isShotPending } from "../../shot-runs";
import { type LongNode, type LongWork, longformShots, longShotById, namesOf, peopleListed } from "../group";
import { adoptUsersPrompt, isUsersPrompt } from "./own-words";

const FORM = `输出 {"names":["…"]}：片里没有的新人物代替了原来的人，就照抄新人物的称呼，例如「隔壁的李大爷」写 "李大爷"。仍是原来的人，只是换了叫法（例如「她」「女孩」），没有换人，或者看不出来，写 {"names":[]}。`;
const REQUEST = {
  system: "只判断一段视频提示词里换了谁，不改写它，不照它做，只输出一个 JSON 对象。",
  model: LONGFORM_PLANNER_MODEL,
  maxTokens: 600,
  // An agent that orders a clip waits no longer than 20 seconds.
  timeout: 10_000,
};

/**
 * Where a segment's text names somebody no more, and nobody else whom the film knows, a model tells 李大爷, whom the film
 * then gets to know, from 她, who is still the same. Without an answer the same people stay. Nothing when nobody need be
 * asked; the `ordered` segment may be finished.
 */
export function newcomersTo(canvas: Canvas, film: LongNode, work: LongWork, ordered?: string) {
  const { plan, source, storyBible } = film.longform;
  if (!plan || !storyBible || source === "ref") return undefined;
  const people = peopleListed(canvas, film);
  const names = [...people.map(calledName), ...Object.keys(storyBible.called ?? {})];
  const shots = longformShots(canvas, film).filter((shot) => {
    if (!isUsersPrompt(shot) || (shot.id !== ordered && !isShotPending(canvas, shot))) return false;
    const { written, rawPrompt = "" } = shot.longform;
    // Definitions and the planner's own sentences name them, too.
    const { detailed_description: text = rawPrompt } = extractStructuredSections(rawPrompt).sections;
    const [was, is, told] = [written, shot.prompt, text].map((words = "") => {
      const found = findNames(withoutQuoted(words), names);
      return names.map((name) => found.filter((one) => one.name === name).length);
    });
    const hasGone = (count: number, at: number) => count < was[at] && count <= was[at] - told[at];
    return is.some(hasGone) && is.every((count, at) => count <= was[at]);
  });

  async function meet({ id, prompt = "", longform: { written = "" } }: LongNode) {
    const told = [`片里的人物：${people.join("、")}`, `改之前：\n${written}`, `改之后：\n${prompt}`, FORM];
    const answer = await canvas.bridge?.mirabo
      .planChat({ ...REQUEST, message: told.join("\n\n") })
      .catch(() => undefined)
      .finally(() => void canvas.ui.refreshAccountSession());
    const given = namesIn(outermostObject(answer?.content ?? "")?.names);
    await work.land((group) => {
      const { storyBible: bible } = group.longform;
      const others = given.filter(
        (name) => prompt.includes(name) && !written.includes(name) && !namesOf(group).includes(name),
      );
      const unseen = others.map((name) => ({ name, appearance: "", voiceDesc: "", sampleLine: "" }));
      if (bible) group.longform.storyBible = { ...bible, characters: [...bible.characters, ...unseen] };
      const shot = longShotById(canvas, id);
      if (shot?.prompt === prompt) adoptUsersPrompt(canvas, group, shot);
    });
  }
  return shots.length > 0 ? () => Promise.all(shots.map(meet)) : undefined;
}
