// Measures what people feel, and prints one table. `npm run bench -- stores` runs one module alone.
import { measureBrowser } from "./browser";
import { measureCanvas } from "./canvas";
import { measureDrama } from "./drama";
import { measureExplainerAudit } from "./explainer-audit";
import { measureExplainerCapture } from "./explainer-capture";
import { measureExplainerExamples } from "./explainer-examples";
import { measureExplainerTours } from "./explainer-tours";
import { measureExplainerTurn } from "./explainer-turn";
import { measureLibrary } from "./library";
import { measureLongFilm } from "./long-film";
import { measurePanels } from "./panels";
import { measureQuickCut } from "./quickcut";
import { measureRecreation } from "./recreation";
import type { Row } from "./rows";
import { measureStart } from "./start";
import { measureStores } from "./stores";
import { measureStudy } from "./study";
import { measureWatercolor } from "./watercolor";

/**
 * The keys are the words the command line takes, and some differ from the file names, such as
 * `engine` and `turn`. Their order here is the order of the run.
 */
const modules: Record<string, () => Promise<Row[]>> = {
  start: measureStart,
  stores: measureStores,
  canvas: measureCanvas,
  library: measureLibrary,
  turn: measureExplainerTurn,
  tours: measureExplainerTours,
  audit: measureExplainerAudit,
  capture: measureExplainerCapture,
  engine: measureExplainerExamples,
  browser: measureBrowser,
  quickcut: measureQuickCut,
  panels: measurePanels,
  study: measureStudy,
  watercolor: measureWatercolor,
  recreation: measureRecreation,
  longfilm: measureLongFilm,
  drama: measureDrama,
};

/**
 * Skips the paths of Node and of this script. With no words left everything runs; a word that
 * matches no key selects nothing, so alone it prints just the heading.
 */
const chosen = process.argv.slice(2);
/**
 * Keeps about three digits: 3.456 becomes 3.46, 42.31 becomes 42.3 and 1234.5 loses its decimals.
 */
const figure = (value: number | undefined) =>
  value === undefined ? "" : value.toFixed(value < 10 ? 2 : value < 100 ? 1 : 0);
const line = (cells: string[]) =>
  console.log([cells[0].padEnd(62), ...cells.slice(1).map((cell) => cell.padStart(11))].join(""));

line(["", "measured", "bare", "ratio", "unit"]);
// One module at a time, so that they don't slow each other down. A module that throws ends the
// run, with the rows before it already printed.
for (const [name, measure] of Object.entries(modules)) {
  if (chosen.length > 0 && !chosen.includes(name)) continue;
  for (const { name: what, value, unit, beside } of await measure()) {
    // A missing or zero `beside` leaves the ratio empty instead of dividing by it.
    line([what, figure(value), figure(beside), beside ? figure(value / beside) : "", unit]);
  }
}
