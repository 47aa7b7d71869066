import { at, type Fields } from "../../common/values";
import { anyOf, type Random } from "./chance";

/** Every pick gets its own camera, light, voice and music, so that the films of one role or track do not look alike. */

type Choice = string | { id: string };
const WINDOW = 12;

const idOf = (choice: Choice) => (typeof choice === "string" ? choice : choice.id);

/** Of each table the entry that the latest picks have left unused for longest. */
export function pickRecipe<Tables extends Record<string, readonly Choice[]>>(
  tables: Tables,
  history: readonly Fields[],
  random: Random,
) {
  const parts = Object.entries(tables).map(([part, choices]) => {
    const recent = history.slice(-WINDOW).map((record) => at(record, "recipe", part));
    const lastUse = (choice: Choice) => recent.lastIndexOf(idOf(choice));
    const oldest = Math.min(...choices.map(lastUse));
    return [
      part,
      anyOf(
        choices.filter((choice) => lastUse(choice) === oldest),
        random,
      ),
    ];
  });
  return Object.fromEntries(parts) as { [Part in keyof Tables]: Tables[Part][number] };
}

/** As the history keeps it. */
export const storedRecipe = (recipe?: Record<string, Choice>) =>
  recipe && {
    recipe: Object.fromEntries(Object.entries(recipe).map(([part, choice]) => [part, idOf(choice)])),
  };
