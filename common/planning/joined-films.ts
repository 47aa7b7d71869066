import type { PlannerMarks } from "./marks";

interface OfGroup {
  groupId?: string;
}

/** A node as the shots of films are found by: any list of a project's nodes will do. */
export interface FilmNode extends PlannerMarks {
  id: string;
  parentId?: string | null;
  type?: string;
  /** What the film shows, by its nodes and in its order, and the sound that was laid under it. */
  joinedFrom?: string[];
  /** On the film of a long video or a re-creation, whose group holds the shots. */
  longformMaster?: OfGroup;
  plevikMaster?: OfGroup;
  plevik?: { sourceId?: string };
}

const groupOf = ({ longformMaster, plevikMaster }: FilmNode) => (longformMaster ?? plevikMaster)?.groupId;
const placeOf = ({ longform, plevikShot }: FilmNode) => longform?.index ?? plevikShot?.shot ?? 0;

export const isJoinedFilm = (film: FilmNode) => Boolean(film.joinedFrom || groupOf(film));

/** The shots that a film was joined from, in its order: those that are still there, and none of any other node. */
export function shotsOfFilm<Node extends FilmNode>(nodes: Node[], filmId: string): Node[] {
  const seen = new Set<string>();
  function shotsIn(id: string): Node[] {
    const film = nodes.find((node) => node.id === id);
    if (!film || seen.has(id)) return [];
    seen.add(id);
    if (film.joinedFrom) return film.joinedFrom.flatMap(shotsIn);
    const group = groupOf(film);
    if (group) {
      const shots = nodes.filter((node) => node.parentId === group && (node.longform ?? node.plevikShot));
      return shots.sort((a, b) => placeOf(a) - placeOf(b));
    }
    return id === filmId || film.type === "audio" ? [] : [film];
  }
  return shotsIn(filmId);
}

/** The films after which a group's shots are made. */
export const sourcesOfGroup = (group: FilmNode | undefined) =>
  [group?.plevik, group?.replicate, group?.split, group?.longform]
    .flatMap((mark) => mark?.sourceId ?? [])
    .concat(group?.longform?.refSourceId ?? []);

/** What a film was joined from, or made after: beside that film it would be seen twice. */
export function partsOfFilm<Node extends FilmNode>(nodes: Node[], film: Node): string[] {
  const group = nodes.find(({ id }) => id === groupOf(film));
  const shots = shotsOfFilm(nodes, film.id).map(({ id }) => id);
  return [...(film.joinedFrom ?? []), ...shots, ...sourcesOfGroup(group)].flatMap((id) =>
    id && id !== film.id ? id : [],
  );
}
