/** Films of one name on a canvas are told apart by a number: 《账本》 and 《账本 2》. */

export const numberedFilm = (name: string, number: number) =>
  number > 1 ? name.replace(/》?$/, (end) => ` ${number}${end}`) : name;

/** The next of these that none of the nodes has. */
export function freeFilmName(name: string, nodes: { segment_group?: string }[]): string {
  let number = 1;
  while (nodes.some(({ segment_group }) => segment_group === numberedFilm(name, number))) number += 1;
  return numberedFilm(name, number);
}

/** Whether the film goes by that name, with or without a number. The copy of a copy has two. */
export function isFilmCalled(name: string, film = ""): boolean {
  const unnumbered = film.replace(/ \d+(?=》?$)/, "");
  return film === name || (unnumbered !== film && isFilmCalled(name, unnumbered));
}

/** The same for two names that may be written with marks or without, each with a number of its own. */
export function isSameFilm(one: string, other: string): boolean {
  const [first, second] = [withoutMarks(one), withoutMarks(other)];
  return first !== "" && (isFilmCalled(first, second) || isFilmCalled(second, first));
}

export const withoutMarks = (name: string) => name.replace(/^《(.*)》$/, "$1");
