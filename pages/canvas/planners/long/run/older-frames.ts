import { isComposed } from "../../../../../common/planning/long/composed-card";
import { isNarrator } from "../../../../../common/prompts/turns";
import type { CanvasNode } from "../../../core/types";
import { isLongGroup, longformFrameRows, peopleListed, peopleSeen } from "../group";

/** What was another in older projects than when the picture was drawn: who is on it, and how it was told to begin. */
type OlderMark = NonNullable<CanvasNode["longfilmFrame"]> & {
  shows?: string[];
  begins?: string;
  of?: string;
};

interface OlderCard {
  /** What was typed on an ordered card, and what its program had said there happens. */
  shown?: { among?: { planned: string; typed: string[] } };
  /** What was changed there of the film's own words. */
  style?: string;
  soundscape?: string;
  music?: string;
}

/** Reads the cards of older projects once, when they are opened. */
export function readOlderCards(nodes: CanvasNode[]) {
  for (const { prompt, references = [], longform } of nodes) {
    // What a film kept back was held by the text of its card.
    for (const one of references as { notWith?: unknown }[])
      if (typeof one.notWith === "string") one.notWith = one.notWith === prompt;
    if (!longform) continue;
    const { shown, style, soundscape, music } = longform as OlderCard;
    const { written: last = "", structured } = longform;
    const { planned: rawPrompt, typed = [] } = shown?.among ?? {};
    const written = typed.reduce((text, one) => text.replace(one, ""), last);
    if (structured && rawPrompt) Object.assign(longform, { rawPrompt, written, readAs: last });
    // A card that was changed was sent as if its user had laid it out, or composed with these.
    if (isComposed(longform.readAs ?? "", longform.written ?? "")) longform.structured = false;
    else if ([style, soundscape, music].some((own) => own !== undefined) && prompt === last)
      Object.assign(longform, { written: `${last}\n`, readAs: last });
    for (const own of ["shown", "style", "soundscape", "music"] as const) delete (longform as OlderCard)[own];
  }
}

/** Reads the first frames of older projects once, when they are opened. */
export function readOlderFrames(nodes: CanvasNode[]) {
  const family = { groupChildren: (id: string) => nodes.filter(({ parentId }) => parentId === id) };
  for (const film of nodes.filter(isLongGroup)) {
    const isDrawn = film.longform.plan && film.longform.source !== "ref";
    for (const { frame, video } of isDrawn ? longformFrameRows(family, film) : []) {
      const mark: OlderMark | undefined = frame?.longfilmFrame;
      if (!frame || !mark || (mark.told && !("looks" in mark.told))) continue;
      const { groupId, index, isTailBridge, shows, begins, of: unread } = mark;
      // The last paragraph only says how it is drawn.
      const text = frame.prompt?.split("\n\n").at(-2) ?? video.longform.rawPrompt ?? "";
      const people = mark.told?.people ?? peopleSeen(film, video, peopleListed(family, film));
      const shown = shows?.filter((name) => !isNarrator(name)) ?? people;
      // Who has come to a shot that goes on from another is not missed at its end.
      const seen = isTailBridge ? people.filter((name) => shown.includes(name)) : people;
      const drawn = frame.src ? { text: begins ?? text, people: shown, unread } : undefined;
      frame.longfilmFrame = { groupId, index, isTailBridge, told: { text, people: seen }, drawn };
      frame.longfilmWritten = frame.prompt;
    }
  }
}
