import { asText, at } from "../../common/values";
import { CHANGE_NOTE, filmOf, joinFilm } from "../agent/run/earlier-films";
import type { Checkpoint, Run, RunFlow } from "../agent/run/state";
import { takeLandedPictures } from "./landed";

/** Takes up the film that the message is about, and keeps what later ones may speak of. */
export function onFilm(
  run: Run,
  flow: RunFlow,
  film: Checkpoint | undefined,
  screensChanges: boolean,
): RunFlow {
  const kept = film ?? run.input.resume ?? undefined;
  const note = kept && filmOf(kept);
  const isChange = film ? note!.isDone : kept?.isChange === true;
  if (film) joinFilm(run, film, isChange ? CHANGE_NOTE : "");
  const parts = new Set(note?.parts);
  const led: RunFlow = isChange
    ? { isChange, leads: () => true, ...(screensChanges && { screen: flow.screen }) }
    : {
        ...flow,
        async begin() {
          for (const { args } of await takeLandedPictures(run)) parts.add(asText(args.title));
          return flow.begin?.();
        },
      };
  return {
    ...led,
    called({ tool, args }) {
      if (tool === "generate_image" || tool === "generate_video") parts.add(asText(args.title));
    },
    save() {
      const saved = flow.save?.();
      const title = at(saved, "blessingIdea", "title") ?? at(saved, "growthPick", "card", "title");
      const isDone = isChange || !flow.isHalfDone?.();
      return { ...saved, isChange, film: { title: asText(title), parts: [...parts], isDone } };
    },
  };
}
