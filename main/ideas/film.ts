import { asText, at, fieldsOf } from "../../common/values";
import { CHANGE_NOTE, filmOf, joinFilm, leftBefore } from "../agent/run/earlier-films";
import { passPicturesOn } from "../agent/run/redrawn";
import type { Checkpoint, Run, RunFlow } from "../agent/run/state";
import type { RequestedCall } from "../agent/types";
import { takeLandedPictures } from "./landed";

export interface IdeaFlow extends RunFlow {
  /** In place of `begin`, when the film is done and something of it shall be changed. */
  beginChange?(): Promise<undefined>;
}

/** Takes up the film that the message is about, and keeps what later ones may speak of. */
export function onFilm(
  run: Run,
  flow: IdeaFlow,
  { film, wantsAnother }: { film?: Checkpoint; wantsAnother: boolean },
  screensChanges: boolean,
): RunFlow {
  const kept = film ?? run.input.resume ?? undefined;
  const note = kept && filmOf(kept);
  const wasDone = note?.isDone === true && note.title !== "";
  let isChange = !wantsAnother && (film ? wasDone : kept?.isChange === true);
  if (film) joinFilm(run, film, isChange ? CHANGE_NOTE : "");
  const parts = new Set(note?.parts);
  /** By their titles; of each the newest version. */
  const pictures = new Map(
    Object.entries(fieldsOf(kept?.filmPictures)).map(([title, id]) => [title, asText(id)]),
  );
  const redrawn = new Map<string, string>();
  function keepPicture(name: unknown, id?: string | null) {
    const title = asText(name);
    const old = pictures.get(title);
    if (old && id) redrawn.set(old, id);
    if (id) pictures.set(title, id);
    parts.add(title);
  }
  /** A story that follows its user is no longer the card's. */
  function nameFilm(title: string) {
    const card = fieldsOf(ideaOf());
    const isBegun = [...pictures.keys()].some((known) => known.includes(asText(card.title)));
    const isTaken = leftBefore(run).some((film) => filmOf(film)?.title === title);
    if (!isChange && !isBegun && !isTaken) card.title = title;
  }
  /** Skills call all first frames alike, and on the canvas one would take the place of another film's. */
  function nameFrame({ args }: RequestedCall) {
    const given = asText(args.title);
    // Behind the frame's title its model writes that of the story; drawn anew, it may have another or none.
    const [, title = given, story] = (!pictures.has(given) && /^(@?图\s*\d.*)《(.+)》$/.exec(given)) || [];
    if (story) nameFilm(story);
    const idea = asText(at(ideaOf(), "title"));
    if (story && idea) args.title = title;
    // Models shorten the title of a frame that they draw anew. Another word behind the number tells of another picture.
    const [, number] = /^@?图\s*(\d+)(?:[_\s]*首帧)?$/.exec(title.replace(`_${idea}`, "")) ?? [];
    const isFrame = (known: string) => known.includes(idea) && /^@?图\s*(\d+)/.exec(known)?.[1] === number;
    const frame = isChange && number && !pictures.has(title) && [...pictures.keys()].find(isFrame);
    if (frame) args.title = frame;
    if (frame || !/^@?图\s*\d/.test(title) || title.includes(idea)) return;
    const named = `${title}_${idea}`;
    // Films of earlier versions have frames without it.
    const isOld = ideaOf() === firstIdea && pictures.has(title) && !pictures.has(named);
    if (!isOld) args.title = named;
  }
  const ideaOf = (saved = flow.save?.()) => at(saved, "blessingIdea") ?? at(saved, "growthPick", "card");
  const firstIdea = ideaOf();
  /** A film that was done stays so until another idea is chosen. */
  const isDone = () => isChange || (wasDone && ideaOf() === firstIdea);
  return {
    ...flow,
    isChange,
    leads: () => isChange || flow.leads(),
    async begin() {
      if (isChange) return flow.beginChange?.();
      for (const { args, result } of await takeLandedPictures(run)) keepPicture(args.title, result.node_id);
      return flow.begin?.();
    },
    screen(call) {
      if (call.tool === "generate_image") nameFrame(call);
      return isChange && !screensChanges ? "" : (flow.screen?.(call) ?? "");
    },
    async answered(question, answer) {
      const idea = ideaOf();
      const end = await flow.answered?.(question, answer);
      // With another idea the film is made anew.
      if (isChange && ideaOf() !== idea) {
        isChange = false;
        run.flow!.isChange = false;
      }
      return end;
    },
    async afterBatch() {
      if (isChange && redrawn.size > 0) await passPicturesOn(run, redrawn);
      redrawn.clear();
      return undefined;
    },
    stage: () => (isChange || run.isTooDear ? undefined : flow.stage?.()),
    isHalfDone: () => !isDone() && flow.isHalfDone?.() === true,
    called({ tool, args }, { node_id }) {
      if (tool === "generate_image") keepPicture(args.title, node_id);
      if (tool === "generate_video") parts.add(asText(args.title));
    },
    save() {
      const saved = flow.save?.();
      const title = asText(at(ideaOf(saved), "title"));
      // Without an idea there is nothing yet that could be changed.
      const film = { title, parts: [...parts], isDone: title !== "" && (isDone() || !flow.isHalfDone?.()) };
      return { ...saved, isChange, filmPictures: Object.fromEntries(pictures), film };
    },
  };
}
