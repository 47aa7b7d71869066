/*
 * Entries that a model placed in shots are moved to the shots that show them best, by counted
 * faces if there are some and otherwise by how many entries share a shot. Both ways end in
 * `shownBy`, which keeps a drawn box only while its shot stays the same and maps it from the sheet
 * to the frame; scenes placed by faces carry no box at all. Roles are handled in order and claim
 * shots and persons as they go, so their order affects the result.
 */
import type { Box, CastEntry, CastProduct, CastRole, ShotFaces } from "../../../common/records/shots";
import { clamp } from "../../../common/values";

/** What was counted in the frames, and the grid of the sheet on which the model saw them. */
export interface Evidence {
  shots: ShotFaces[];
  cols?: number;
  rows?: number;
}

/** With the green frame that the model says is theirs. */
export type RoleDraft = CastRole & { personId: string };

interface Drafts {
  roles: RoleDraft[];
  products: CastProduct[];
  scenes: CastEntry[];
}

const ascending = (shots: number[]) => [...new Set(shots)].sort((a, b) => a - b);
/** The first of those that score highest. */
const highest = (shots: number[], score: (shot: number) => number): number | undefined =>
  shots.length === 0 ? undefined : shots.reduce((best, shot) => (score(shot) > score(best) ? shot : best));

/** A box that was drawn on the sheet, on the frame of its shot; null when it does not lie in that cell. */
export function mapSheetBboxToFrame(box: Box, shot: number, evidence: Evidence | null): Box | null {
  const { cols = 0, rows = 0 } = evidence ?? {};
  // Without a grid, or with a single cell, the sheet and the frame are the same and the box
  // already fits.
  if (cols < 1 || rows < 1 || cols * rows === 1) return box;
  const row = Math.floor((shot - 1) / cols);
  if (row >= rows) return null;
  // Sheet and frame both measure 0 to 1000. For shot 5 on three columns the cell runs from 333 to
  // 667, so a box from 400 to 600 becomes 200 to 800.
  function along(low: number, high: number, cell: number, cells: number, least: number) {
    const [start, end] = [(cell / cells) * 1000, ((cell + 1) / cells) * 1000];
    const middle = (low + high) / 2;
    // The model took the whole sheet for one picture.
    const straddles = [start, end].some((border) => low < border - 50 && high > border + 50);
    // The middle may lie 20 outside the cell, but a box reaching more than 50 past both sides of a
    // border covers several cells and is refused.
    if (middle < start - 20 || middle > end + 20 || straddles) return null;
    const ends = [low, high].map((side) =>
      clamp(Math.round(((side - start) / (end - start)) * 1000), 0, 1000),
    );
    return ends[1] - ends[0] < least ? null : ends;
  }
  const down = along(box[0], box[2], row, rows, 200);
  const across = along(box[1], box[3], (shot - 1) % cols, cols, 220);
  return down && across && [down[0], across[0], down[1], across[1]];
}

/** The model's box belongs to the shot that the model chose, and to the sheet if it saw one. */
function shownBy<Entry extends CastEntry>(entry: Entry, shot: number | undefined, evidence: Evidence | null) {
  const { bbox: drawn, bestFrame: chosen, ...rest } = entry;
  // A box drawn for another shot would mark the wrong place, so it is dropped when the shot has
  // changed.
  const bbox = drawn && shot && shot === chosen ? mapSheetBboxToFrame(drawn, shot, evidence) : null;
  return { ...rest, ...(shot && { bestFrame: shot }), ...(bbox && { bbox }) } as Entry;
}

/** Without faces to go by, an entry is shown where it has the picture most to itself. */
export function correctByCrowds({ roles, products, scenes }: Drafts, evidence: Evidence | null): Drafts {
  const uncrowded = <Entry extends CastEntry>(entries: Entry[]) =>
    entries.map((entry) => {
      const { frames, bestFrame } = entry;
      const crowd = (shot: number) => entries.filter((one) => one.frames.includes(shot)).length;
      // Each entry in a shot costs 100, the first shot 10 more, and later shots win ties. If shot
      // 1 holds two entries and shot 3 one, they cost 209.99 and 99.97, and shot 3 is taken.
      const least = highest(frames, (shot) => -(crowd(shot) * 100 + (shot === 1 ? 10 : 0) - 0.01 * shot));
      const stands = bestFrame !== undefined && (frames.length === 0 || frames.includes(bestFrame));
      // The model's choice of shot 1 is given up only when others share it and the entry has
      // another shot to itself.
      const yields = bestFrame === 1 && crowd(1) > 1 && least !== undefined && crowd(least) === 1;
      return shownBy(entry, stands && !yields ? bestFrame : least, evidence);
    });
  return {
    roles: uncrowded(roles),
    products: uncrowded(products),
    scenes: scenes.map((scene) => {
      const { frames, bestFrame } = scene;
      const stands = bestFrame !== undefined && (frames.length === 0 || frames.includes(bestFrame));
      return shownBy(scene, stands ? bestFrame : (frames[0] ?? 1), evidence);
    }),
  };
}

/** Counted faces overrule the model. */
export function correctByFaces(drafts: Drafts, evidence: Evidence): Drafts {
  // Frames beyond the last shot are dropped. Roles need no such step, as `placeRoles` drops shots
  // without faces, and unknown shots count none.
  const within = <Entry extends CastEntry>(entry: Entry): Entry => ({
    ...entry,
    frames: entry.frames.filter((shot) => shot <= evidence.shots.length),
  });
  return {
    roles: placeRoles(drafts.roles, evidence),
    products: placeProducts(drafts.products.map(within), evidence),
    scenes: drafts.scenes.map(within).map((scene) => placeScene(scene, evidence)),
  };
}

function placeRoles(given: RoleDraft[], evidence: Evidence): RoleDraft[] {
  const seenIn = (shot: number) => evidence.shots.find((one) => one.shot === shot);
  const faces = (shot: number) => seenIn(shot)?.faceCount ?? 0;
  // Each role is copied with a new list of frames, since the steps below change `frames` and must
  // leave the drafts alone.
  const roles = given.map((role) => ({ ...role, frames: role.frames.filter(faces) }));
  const leads = roles.filter(({ tier }) => tier !== "supporting");
  // A supporting role gives up shots where the leads already account for all faces. A shot with
  // one face and one lead goes; one with three faces and one lead stays. If none would remain, all
  // are kept.
  for (const role of roles.filter(({ tier, frames }) => tier === "supporting" && frames.length > 1)) {
    const claims = (shot: number) => leads.filter(({ frames }) => frames.includes(shot)).length;
    const roomy = role.frames.filter((shot) => claims(shot) < faces(shot));
    if (roomy.length > 0) role.frames = roomy;
  }

  // Shots with a single person, largest face first, so the clearest portrait is offered first.
  const solos = evidence.shots
    .filter(({ faceCount, persons }) => faceCount === 1 && persons.length > 0)
    .sort((a, b) => b.maxFaceArea - a.maxFaceArea)
    .map(({ shot }) => shot);
  const takenShots = new Set<number>();
  const takenPersons = new Set<object>();
  return roles.map((role) => {
    // Reads the frames as they are now, so shots given to earlier roles in this pass count as
    // taken.
    const isOthers = (shot: number) => roles.some((other) => other !== role && other.frames.includes(shot));
    const free = solos.find((shot) => !takenShots.has(shot) && !isOthers(shot));
    if (role.frames.length === 0) {
      const named = role.bestFrame && faces(role.bestFrame) ? role.bestFrame : undefined;
      // A role must appear somewhere: in the model's shot if it has faces, else in a free solo,
      // else in the first shot with a face.
      role.frames = [named ?? free ?? evidence.shots.filter(({ faceCount }) => faceCount > 0)[0].shot];
    }
    const own = solos.find((shot) => !takenShots.has(shot) && role.frames.includes(shot));
    // Only roles above supporting may take a solo shot that the model did not list for them; it is
    // then added to their frames.
    const solo = own ?? (role.tier === "supporting" ? undefined : free);
    if (solo) takenShots.add(solo);
    role.frames = ascending(solo ? [...role.frames, solo] : role.frames);
    // Fewer faces win, and the model's choice only settles ties: chosen with three faces scores
    // -5, another with two scores -4.
    const best = solo ?? highest(role.frames, (shot) => Number(shot === role.bestFrame) - 2 * faces(shot));

    const { persons = [] } = seenIn(best ?? 0) ?? {};
    const unseen = persons.filter((person) => !takenPersons.has(person));
    // The person named by the model comes first, then one that no earlier role has taken, then the
    // first in the shot.
    const person = unseen.find(({ id }) => id === role.personId) ?? unseen[0] ?? persons[0];
    const shown = shownBy(role, best, evidence);
    if (!person?.portraitBbox) return shown;
    takenPersons.add(person);
    // The portrait replaces any box from the model and is copied, so the cast does not share an
    // array with the evidence.
    return { ...shown, bbox: [...person.portraitBbox] };
  });
}

/** What is sold is shown by itself, near the end. */
function placeProducts(products: CastProduct[], evidence: Evidence): CastProduct[] {
  const count = evidence.shots.length;
  const empty = evidence.shots.filter(({ faceCount }) => faceCount === 0).map(({ shot }) => shot);
  const isProps = (shot: number) =>
    products.some(({ tier, frames }) => tier === "prop" && frames.includes(shot));
  // The last shot qualifies even if a prop is in it; others must lie in the second half, from shot
  // 5 of 9, and hold no prop.
  const late = empty
    .filter((shot) => shot === count || (shot >= Math.ceil(count / 2) && !isProps(shot)))
    .at(-1);
  return products.map((product) => {
    const own = product.frames.filter((shot) => empty.includes(shot)).at(-1);
    // A hero product prefers a faceless shot of its own and otherwise borrows the late one, which
    // is then added to its frames. Props stay with the model's choice.
    const alone = product.tier === "hero" ? (own ?? late) : undefined;
    const frames = alone && !own ? ascending([...product.frames, alone]) : product.frames;
    const best = alone ?? product.bestFrame ?? frames.at(-1) ?? empty.at(-1) ?? 1;
    return shownBy({ ...product, frames }, best, evidence);
  });
}

/** A place is seen best where people are many and small. */
function placeScene({ bbox: _, ...scene }: CastEntry, { shots }: Evidence): CastEntry {
  function width(shot: number) {
    const { faceCount = 0, maxFaceArea: area = 0 } = shots.find((one) => one.shot === shot) ?? {};
    // Groups score above 1000 less their face area, one small face about 120, an empty shot -50,
    // and one large face below -200. An empty place is thus preferred to a close portrait.
    if (faceCount === 0) return -50;
    if (faceCount > 1) return 1000 + 20 * faceCount - 100 * area;
    return (area < 0.03 ? 120 : -200) - 100 * area;
  }
  // A scene without frames may be shown by any shot; on equal scores the earlier one wins.
  const candidates = scene.frames.length > 0 ? scene.frames : shots.map(({ shot }) => shot);
  return { ...scene, bestFrame: highest(candidates, (shot) => width(shot) - 0.01 * shot) };
}
