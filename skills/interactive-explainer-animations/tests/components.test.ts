// @vitest-environment happy-dom
import { act, type FunctionComponent, createElement as h, type ReactElement } from "react";
import { createRoot } from "react-dom/client";
import { renderToStaticMarkup } from "react-dom/server";
import { afterEach, describe, expect, test, vi } from "vitest";
import { Dots, FaceText, IsoFigure, Line, Plate, Solid, Wire } from "../kit/components/draw";
import { follow, spring, useEased, useLoop, useReadout } from "../kit/components/live";
import * as K from "../kit/iso-kit";

/**
 * Reduces a DOM node to nested arrays of name, attributes and children, so two trees can be
 * compared by value. Attribute order counts, since the list is not sorted; a focusable attribute
 * on one side only does not.
 */
function treeOf(node: Node): unknown {
  if (!(node instanceof Element)) return node.textContent;
  const attributes = [...node.attributes]
    .filter(({ name }) => name !== "focusable")
    .map(({ name, value }) => `${name}=${value}`);
  return [node.localName, attributes, [...node.childNodes].map(treeOf)];
}

/**
 * Both sides pass through the same parser, which evens out differences in escaping and in how
 * empty elements are closed. Fragments are wrapped in an svg because the parser makes SVG elements
 * only inside one; a figure is HTML and goes in as it is.
 */
const parsed = (markup: string) =>
  treeOf(
    Object.assign(document.createElement("div"), {
      innerHTML: markup.startsWith("<figure") ? markup : `<svg>${markup}</svg>`,
    }),
  );

const paths = K.slabOf({ x: 0, y: 0, w: 9, d: 7, r: 2 }, 0, 3, { origin: [0, 0], scale: 3 }, 4, 0.5);
const solid = { halo: true, lit: true, className: "knob", tone: "mid" } as const;
const line = { dashed: true, free: "end", tone: "red" } as const;
const wire = { via: [[3, 4]], ends: "to", flow: true } satisfies K.WireStyle;
const dots: K.Dot[] = [
  [1.26, 2],
  [3, 4, 0.25],
];
/**
 * The apostrophe, the angle brackets and the ampersand make the comparison cover escaping in the
 * title and the caption.
 */
const plate = {
  fig: "图 1",
  title: "it's <1>",
  readout: "0",
  caption: "a & b",
  keys: [
    { mark: "lit", label: "on" },
    { mark: "dim", label: "off" },
  ],
} as const;

// Each row holds a component and the string that the matching emitter writes from the same values.
// The group in the Line row has a second Line with an empty path, which must render nothing, since
// the expected group holds one line.
test.each<[string, ReactElement, string]>([
  [
    "Solid",
    h(Solid, { paths, ...solid, inner: h(Line, { d: "M0 0" }) }),
    K.solidSvg(paths, { ...solid, inner: K.lineSvg("M0 0") }),
  ],
  [
    "Line",
    h("g", null, h(Line, { d: "M0 0", ...line }), h(Line, { d: "" })),
    K.groupSvg(K.lineSvg("M0 0", line)),
  ],
  ["Wire", h(Wire, { from: [0, 0], to: [5.55, 6], ...wire }), K.wireSvg([0, 0], [5.55, 6], wire)],
  ["Dots", h(Dots, { points: dots, pulse: true }), K.dotsSvg(dots, { pulse: true })],
  [
    "FaceText",
    h(FaceText, { transform: "scale(2)", anchor: "end" }, "it's <"),
    K.faceTextSvg("scale(2)", "it's <", { anchor: "end" }),
  ],
  ["Plate", h(Plate, plate, h("p")), K.plateHtml({ ...plate, body: "<p></p>" })],
  ["a bare Plate", h(Plate, { fig: "1" }), K.plateHtml({ fig: "1", body: "" })],
])("%s renders what its emitter writes", (_, element, markup) => {
  expect(parsed(renderToStaticMarkup(element))).toEqual(parsed(markup));
});

test("following does not depend on the frame rate, and a calm spring does not overshoot", () => {
  // Two steps of 0.01 must land where one step of 0.02 does, to within 5e-13.
  expect(follow(follow(0, 1, 0.01, 0.1), 1, 0.01, 0.1)).toBeCloseTo(follow(0, 1, 0.02, 0.1), 12);
  const farthest = (calm: boolean) => {
    const state = { at: 0, rate: 0 };
    let most = 0;
    // Here true means at rest, which ends the loop. The state is changed in place, and its
    // farthest position is noted after each step that is still moving.
    while (!spring(state, 1, 1 / 30, 4000, 20, calm)) most = Math.max(most, state.at);
    return most;
  };
  expect([farthest(false) > 1.1, farthest(true) <= 1]).toEqual([true, true]);
});

/**
 * Set whenever Counter renders, so that a test can wake the loop from outside the component.
 */
let kick = () => {};

function Counter() {
  const { anchor, say } = useReadout();
  // Shows each step as a fraction, so 0.01 reads 1/100. The loop goes on only while steps are
  // shorter than 0.03, so a step at the cap of 1/30, about 0.033, puts it to rest.
  kick = useLoop((dt) => {
    say(`1/${Math.round(1 / dt)}`);
    return dt < 0.03;
  }, true);
  return h(Plate, { fig: "1" }, h("div", { ref: anchor }));
}

describe("in a page", () => {
  // Mounts a component with a hand-driven frame queue in place of the browser's, so a test decides
  // when a frame comes and what time it carries.
  function mounted<Props extends object>(Component: FunctionComponent<Props>, props: Props) {
    const frames = new Map<number, FrameRequestCallback>();
    let id = 0;
    // React looks for this global before it accepts act without warnings.
    vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
    // Map.set returns the map, which is truthy, so the expression yields the new id.
    vi.stubGlobal(
      "requestAnimationFrame",
      (callback: FrameRequestCallback) => frames.set(++id, callback) && id,
    );
    vi.stubGlobal("cancelAnimationFrame", (which: number) => frames.delete(which));
    const host = document.createElement("div");
    const root = createRoot(host);
    const render = (next: Props) => act(() => root.render(h(Component, next)));
    render(props);
    const frame = (now: number) =>
      act(() => {
        // The copy keeps a callback that asks for another frame from running again in this one.
        // The delete both uses up the entry and skips a callback that an earlier one has
        // cancelled.
        for (const [which, callback] of [...frames]) if (frames.delete(which)) callback(now);
      });
    return { host, frames, frame, render, leave: () => act(() => root.unmount()) };
  }
  afterEach(() => vi.unstubAllGlobals());

  test("a loop has one frame waiting, caps its steps, and rests until it is kicked", () => {
    const { host, frames, frame, leave } = mounted(Counter, {});
    kick();
    const shownAt = (now: number) => {
      frame(now);
      return [host.querySelector("[data-readout]")!.textContent, frames.size];
    };
    // A first frame has no predecessor and counts as 1/60. The next comes 10 ms later, and the gap
    // of 390 ms is cut to 1/30, after which nothing is waiting.
    expect([shownAt(500), shownAt(510), shownAt(900)]).toEqual([
      ["1/60", 1],
      ["1/100", 1],
      ["1/30", 0],
    ]);
    // After a rest the clock starts afresh: the 4.1 seconds in between do not count as a step.
    kick();
    expect(shownAt(5000)).toEqual(["1/60", 1]);
    leave();
    expect(frames.size).toBe(0);
  });

  test.each([
    [false, true],
    [true, false],
  ])("an eased value arrives; with stillness %s it takes its time: %s", (still, slowly) => {
    vi.stubGlobal("matchMedia", () => ({ matches: still }));
    const { host, frames, frame, render } = mounted(({ to }: { to: number }) => h("p", null, useEased(to)), {
      to: 0,
    });
    render({ to: 5 });
    let count = 0;
    // Ends only once no frame is requested any more, so arriving and going to sleep are tested
    // together.
    while (frames.size) frame(16 * count++);
    expect([host.textContent, count > 1]).toEqual(["5", slowly]);
  });

  test("a stage is marked while it is in view", () => {
    let report = (_entries: object[]) => {};
    const disconnect = vi.fn();
    vi.stubGlobal(
      "IntersectionObserver",
      class {
        observe() {}
        disconnect = disconnect;
        constructor(callback: typeof report) {
          report = callback;
        }
      },
    );
    const { host, leave } = mounted(IsoFigure, { width: 9, height: 9, label: "x" });
    const marked = (...seen: boolean[]) => {
      act(() => report(seen.map((isIntersecting) => ({ isIntersecting }))));
      return host.querySelector(".iso-stage[data-inview]") !== null;
    };
    // Several entries may come in one report, and the last one decides.
    expect([marked(false, true), marked(true, false)]).toEqual([true, false]);
    leave();
    expect(disconnect).toHaveBeenCalledOnce();
  });
});
