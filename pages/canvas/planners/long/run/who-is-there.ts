import { LONGFORM_PLANNER_MODEL } from "../../../../../common/models/catalogue";
import { withoutQuoted } from "../../../../../common/names-in-text";
import {
  type Changed,
  presentIn,
  questionOf,
  WHO_IS_THERE,
} from "../../../../../common/planning/long/who-is-there";
import { soundOf } from "../../../../../common/prompts/structured-prompt";
import { calledName, turnsOf } from "../../../../../common/prompts/turns";
import type { Canvas } from "../../../core/canvas";
import { isShotRunning } from "../../shot-runs";
import {
  isUsersPrompt,
  type LongNode,
  type LongWork,
  longformShots,
  longShotById,
  peopleListed,
} from "../group";
import { firstShown } from "./first-frame";
import { changeOn, piecesOn } from "./own-words";

/** An agent that orders a clip waits no longer than 20 seconds. */
const LONGEST_MS = 10_000;
const REQUEST = { system: WHO_IS_THERE, model: LONGFORM_PLANNER_MODEL, maxTokens: 1500, timeout: LONGEST_MS };

/** What shows where it was ordered, until there is an answer. */
export const ASKING = "正在看换了谁…";

/** The questions that are under way: whoever orders two segments one after the other asks once about both. */
const asked = new Map<string, Promise<string>>();

function answerTo(canvas: Canvas, message: string): Promise<string> {
  const running = asked.get(message);
  if (running) return running;
  const request = canvas.bridge?.mirabo.planChat({ ...REQUEST, message });
  // The limit of a request begins only when it leaves, after the account was asked.
  const late = new Promise<undefined>((resolve) => setTimeout(resolve, LONGEST_MS));
  const answer = Promise.race([request, late])
    .then((reply) => reply?.content ?? "")
    .catch(() => "")
    .finally(() => {
      asked.delete(message);
      void canvas.ui.refreshAccountSession();
    });
  asked.set(message, answer);
  return answer;
}

/** What its user has changed in a segment, where that may show others. What is said, and how somebody looks, does not. */
function changedIn(canvas: Canvas, film: LongNode, shot: LongNode): Changed[] {
  const { longform: record, prompt = "" } = shot;
  const { present, changedFrom } = record;
  if (isShotRunning(canvas, shot) || present?.of === prompt) return [];
  if (!isUsersPrompt(shot) && !changedFrom) return [];
  const names = peopleListed(canvas, film).map(calledName);
  const card = piecesOn(canvas, film, shot);
  // Words typed at its end are no part of what it describes where it is sent as it stands.
  const { before: last, now } = changeOn(canvas, film, shot, card.anew ?? card);
  const before = { ...last, ...changedFrom };
  const [was, is] = [before, now].map(({ prompt: text, line, told }) =>
    [withoutQuoted(text), ...turnsOf(line, names).map(({ speaker }) => speaker), ...told]
      .map(soundOf)
      .join("\n"),
  );
  const frame = firstShown(canvas, film, shot);
  // Where the film has no people, only what a first frame shows may be another.
  return was === is || (names.length === 0 && !frame) ? [] : [{ before, now, ...frame }];
}

/**
 * Asks who is in the film's changed segments, all at once, and notes the answer there; nothing when nobody need be asked.
 * Without an answer the names tell. `due` are those that are ordered, or written anew.
 */
export function whoIsThere(canvas: Canvas, film: LongNode, work: LongWork, due: (shot: LongNode) => boolean) {
  const { plan, source, storyBible } = film.longform;
  const people = peopleListed(canvas, film);
  if (!plan || !storyBible || source === "ref") return undefined;
  const shots = longformShots(canvas, film).flatMap((shot) =>
    changedIn(canvas, film, shot).map((changed) => ({
      id: shot.id,
      prompt: shot.prompt,
      changed,
      isDue: due(shot),
    })),
  );
  if (!shots.some(({ isDue }) => isDue)) return undefined;
  const looks = people.map(
    (name) => storyBible.characters.find((one) => one.name === name) ?? { name, appearance: "" },
  );
  const changed = shots.map((one) => one.changed);
  return async () => {
    const present = presentIn(await answerTo(canvas, questionOf(looks, changed)), changed, people);
    await work.land(() => {
      for (const [at, { id, prompt = "" }] of shots.entries()) {
        const [shot, found] = [longShotById(canvas, id), present[at]];
        if (shot?.prompt !== prompt) continue;
        delete shot.longform.changedFrom;
        if (found) canvas.aboutWords([shot], () => (shot.longform.present = { ...found, of: prompt }));
      }
    });
  };
}
