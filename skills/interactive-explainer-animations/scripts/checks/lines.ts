/*
 * Turns the figure through a full circle and looks for line ends that float. A planted line must
 * be flagged first, or the sweep would prove nothing. The control and the sweep can each call fail
 * once.
 */
import { wholeInView } from "../browser/hands";
import { tellEnd } from "../command-line";
import { CAUGHT, type Mode, UNFLAGGED } from "./mode";

const ANGLES = 24;

export const lines: Mode = (tab, _, fail) =>
  wholeInView(tab, undefined, async () => {
    const floatingAt = async (angle: number) => {
      await tab.inPage("probe").turn(angle);
      return (await tab.inPage("line-ends").lineEnds()).problems;
    };
    await tab.inPage("figure").plantLine();
    const caught = (await floatingAt(0)).length > 0;
    // The planted line has to go before the sweep, or it would be counted there too.
    await tab.inPage("figure").removeLine();
    console.log(`lines control (a planted floating line): ${caught ? CAUGHT : UNFLAGGED}`);
    if (!caught) fail();

    let count = 0;
    // With 24 angles the step is 15°, from 0 to 345.
    for (let angle = 0; angle < 360; angle += 360 / ANGLES) {
      const ends = await floatingAt(angle);
      count += ends.length;
      if (ends.length)
        console.log(
          `  ${angle}°: ${ends.length} floating ends: ${ends.slice(0, 4).map(tellEnd).join(" · ")}`,
        );
    }
    console.log(`lines: ${ANGLES} angles · ${count} floating ends`);
    if (count) fail();
  });
