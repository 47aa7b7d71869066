/** Films of one name on a canvas are told apart by a number: 《账本》 and 《账本 2》. */

export const numberedFilm = (name: string, number: number) =>
  number > 1 ? name.replace(/》?$/, (end) => ` ${number}${end}`) : name;

/** Whether the film goes by that name, with or without a number. */
export const isFilmCalled = (name: string, film = "") =>
  film === name || film.replace(/ \d+(?=》?$)/, "") === name;

/** The same for two names that may be written with marks or without, each with a number of its own. */
export function isSameFilm(one: string, other: string): boolean {
  const [first, second] = [withoutMarks(one), withoutMarks(other)];
  return first !== "" && (isFilmCalled(first, second) || isFilmCalled(second, first));
}

export const withoutMarks = (name: string) => name.replace(/^《(.*)》$/, "$1");
