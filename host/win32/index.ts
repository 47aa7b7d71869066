import * as calls from "./calls";
import { passClicks } from "./console";
import { choose } from "./dialog";
import { type IconEvent, showIcon } from "./icon";

const tasks = { ...calls, choose, passClicks, showIcon };
export type Tasks = typeof tasks;
export type Said = { answer: unknown } | { failure: string } | { event: IconEvent };

// The program may have gone meanwhile.
const say = (said: Said) => void process.send!(said, () => undefined);

// Does one thing, and ends when nothing of it is left.
process.once("message", async ({ task, wanted }: { task: keyof Tasks; wanted: never }) => {
  try {
    say({ answer: await tasks[task](wanted, (event) => say({ event })) });
  } catch (error) {
    say({ failure: (error as Error).message });
  }
});
