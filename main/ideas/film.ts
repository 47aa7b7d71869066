import { asText, at, fieldsOf } from "../../common/values";
import { CHANGE_NOTE, filmOf, joinFilm } from "../agent/run/earlier-films";
import { passPicturesOn } from "../agent/run/redrawn";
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
  const led: RunFlow = isChange
    ? {
        isChange,
        leads: () => true,
        ...(screensChanges && { screen: flow.screen }),
        async afterBatch() {
          if (redrawn.size > 0) await passPicturesOn(run, redrawn);
          redrawn.clear();
          return undefined;
        },
      }
    : {
        ...flow,
        async begin() {
          for (const { args, result } of await takeLandedPictures(run))
            keepPicture(args.title, result.node_id);
          return flow.begin?.();
        },
      };
  return {
    ...led,
    called({ tool, args }, { node_id }) {
      if (tool === "generate_image") keepPicture(args.title, node_id);
      if (tool === "generate_video") parts.add(asText(args.title));
    },
    save() {
      const saved = flow.save?.();
      const title = at(saved, "blessingIdea", "title") ?? at(saved, "growthPick", "card", "title");
      const isDone = isChange || !flow.isHalfDone?.();
      const filmPictures = Object.fromEntries(pictures);
      return { ...saved, isChange, filmPictures, film: { title: asText(title), parts: [...parts], isDone } };
    },
  };
}
