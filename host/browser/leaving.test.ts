/*
 * Drives `createLeaving` with a page that only records what is done to it, and compares the order
 * of those records. A press is played as the browser would report it: a reload announces a
 * navigation and then asks, a press on the close button only asks. Tests that press more than once
 * empty the record with `splice(0)` or by its length, so that each expectation covers one step.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { WindowEvents } from "../windows";
import { createLeaving } from "./leaving";

afterEach(() => void vi.useRealTimers());

/** A page of a window; `done` tells what was done with it. */
function openPage(events: WindowEvents = {}) {
  const done: string[] = [];
  const does = (what: string) => async () => void done.push(what);
  const page = {
    isGone: false,
    settle: does("saves"),
    answer: async (accept: boolean) => void done.push(accept ? "goes" : "stays"),
    close: does("closes"),
    reload: does("comes anew"),
  };
  return { done, page, leaving: createLeaving(page, events) };
}
type Opened = ReturnType<typeof openPage>;
const pressReload = async ({ leaving }: Opened) => {
  leaving.navigates(true);
  await leaving.asked();
};
/** On the window's own button the browser only asks whether the page may go. */
const pressClose = ({ leaving }: Opened) => leaving.asked();

// The first answer keeps the page because of a failed save, the second lets it go.
test.each([
  ["closes", pressClose],
  ["comes anew", pressReload],
])("a page %s after its last saves, and stays while one of them has failed", async (end, press) => {
  const answers = [true, false];
  const opened = openPage({ unsaved: async () => answers.shift()! });
  await press(opened);
  expect(opened.done.splice(0)).toEqual(["stays", "saves"]);
  await press(opened);
  expect(opened.done.splice(0)).toEqual(["stays", "saves", end]);
  // `close()` and `reload()` make the browser ask once more, and this time it must be let go, or
  // the page would never leave.
  await opened.leaving.asked();
  expect(opened.done).toEqual(["goes"]);
});

test.each([
  ["close", pressClose],
  ["reload", pressReload],
])("a second press on %s does not answer whether unsaved work may be lost", async (_, press) => {
  // Replaced as soon as `unsaved` is called; hence the `waitFor` before the answer is given.
  let answer = (_keeps: boolean) => {};
  const unsaved = vi.fn(() => new Promise<boolean>((resolve) => (answer = resolve)));
  const opened = openPage({ unsaved });
  const first = press(opened);
  await vi.waitFor(() => expect(unsaved).toHaveBeenCalled());
  await press(opened);
  answer(true);
  await first;
  // The second press adds only its own "stays": no second wait for saves, and no "goes" that would
  // lose the work.
  expect(opened.done).toEqual(["stays", "saves", "stays"]);
  expect(unsaved).toHaveBeenCalledOnce();
});

test("a window that something keeps stays open, and one that has gone is not closed again", async () => {
  const answers = [true, false];
  const opened = openPage({ closing: () => answers.shift()! });
  await opened.leaving.close();
  // `closing` must be false again, or a later press would be let through without waiting for
  // saves.
  expect([opened.done, opened.leaving.closing]).toEqual([[], false]);
  opened.page.isGone = true;
  await opened.leaving.close();
  // The unused answer shows that a page that is gone is noticed before `closing` is asked.
  expect([opened.done, answers]).toEqual([[], [false]]);
});

// A question that fails counts as a yes: the page is kept.
test.each<[string, WindowEvents["reloading"]]>([
  ["is needed as it is", async () => true],
  ["cannot tell", () => Promise.reject(new Error("gone"))],
])("a page that %s does not come anew, and can still be closed", async (_, reloading) => {
  const opened = openPage({ reloading });
  await pressReload(opened);
  expect(opened.done.splice(0)).toEqual(["stays"]);
  await pressClose(opened);
  expect(opened.done).toEqual(["stays", "saves", "closes"]);
});

test("a page is asked once whether it may come anew, and does not when its window is closed meanwhile", async () => {
  let answer = (_keeps: boolean) => {};
  const reloading = vi.fn(() => new Promise<boolean>((resolve) => (answer = resolve)));
  const opened = openPage({ reloading });
  const first = pressReload(opened);
  await vi.waitFor(() => expect(reloading).toHaveBeenCalled());
  // Not awaited; its question is answered with "stays", and `reloading` is not called again while
  // the first call is open.
  void pressReload(opened);
  await pressClose(opened);
  answer(false);
  await first;
  expect(reloading).toHaveBeenCalledOnce();
  // One "stays" for each of the three presses. The reload was allowed at last, but the close had
  // begun by then, so nothing comes anew.
  expect(opened.done).toEqual(["stays", "stays", "stays", "saves", "closes"]);
});

test("a link that leads away neither closes the window nor brings its page anew", async () => {
  vi.useFakeTimers();
  const opened = openPage();
  opened.leaving.navigates(false);
  await opened.leaving.asked();
  expect(opened.done.splice(0)).toEqual(["stays"]);
  // One that began long ago has nothing to do with a press on the close button.
  opened.leaving.navigates(false);
  // Beyond the 1000 ms within which a question belongs to a navigation, so this one counts as the
  // close button.
  vi.advanceTimersByTime(2000);
  await opened.leaving.asked();
  expect(opened.done).toEqual(["stays", "saves", "closes"]);
});

test("a page that came anew waits for its saves the next time, too", async () => {
  const opened = openPage();
  await pressReload(opened);
  // Without this the page would still count as reloading, and the next question would be answered
  // with "goes" before any saves.
  opened.leaving.arrived();
  opened.done.length = 0;
  await pressReload(opened);
  expect(opened.done).toEqual(["stays", "saves", "comes anew"]);
});
