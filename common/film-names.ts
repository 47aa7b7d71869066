/** Films of one name on a canvas are told apart by a number: 《账本》 and 《账本 2》. */

export const numberedFilm = (name: string, number: number) =>
  number > 1 ? name.replace(/》?$/, (end) => ` ${number}${end}`) : name;

/** Whether the film goes by that name, with or without a number. */
export const isFilmCalled = (name: string, film = "") =>
  film === name || film.replace(/ \d+(?=》?$)/, "") === name;

export const withoutMarks = (name: string) => name.replace(/^《(.*)》$/, "$1");
