/*
 * Measures the turning kit in two ways. In the browser, one crowded scene is stepped on SVG and on
 * canvas, beside a run that writes path data prepared in advance. In Node, the quick orbit audit
 * of the turntable runs beside the plain drawing of as many poses. The browser part inlines the
 * runtime and the scene into a single expression, so nothing is served or imported there.
 */
import { readFileSync } from "node:fs";
import { ISO_CSS } from "../../skills/interactive-explainer-animations/kit/iso/theme";
import { fitProjection } from "../../skills/interactive-explainer-animations/kit/iso-kit";
import { TURN } from "../../skills/interactive-explainer-animations/kit/turn";
import { orbit } from "../../skills/interactive-explainer-animations/kit/turn-audit";
import { type TurnScene, turning } from "../../skills/interactive-explainer-animations/kit/turn-build";
import { cameraFor } from "../../skills/interactive-explainer-animations/kit/turning/poses";
import { launchBrowser } from "../support/rig";
import { type Row, timed, usual } from "./rows";

const SIZE = { width: 640, height: 480 };
const SKILL = new URL("../skills/interactive-explainer-animations/", import.meta.url);

/** Fifty stations of a block, a roller, a knob and a cable on one table: 200 parts. */
function crowdedTable(): TurnScene {
  const T = turning(
    fitProjection(
      [
        [-75, 75, 0],
        [75, -75, 0],
        [75, 75, 0],
        [-75, -75, 20],
      ],
      SIZE.width,
      SIZE.height,
    ),
  );
  T.layer("table");
  const group = T.group("table", { turn: {} });
  for (let i = 0; i < 50; i++) {
    // Ten columns by five rows around the middle: i = 23 stands at x = 3 × 12 - 60 = -24 and y = 2
    // × 20 - 50 = -10. Each station adds four parts, so 50 make 200.
    const [x, y] = [(i % 10) * 12 - 60, Math.floor(i / 10) * 20 - 50];
    T.prism({ group, plan: { x, y, w: 8, d: 8, r: 1 }, steps: 2, h: 6, bevel: 0.4 });
    T.round({ group, F: { o: [x, y + 2, 8], a: [1, 0, 0] }, s0: 0, s1: 8, r: 2 });
    T.round({ group, F: { o: [x + 4, y + 6, 6], a: [0, 0, 1] }, s0: 0, s1: 3, r: 1.5 });
    T.tube({
      group,
      route: [
        [x + 4, y + 8, 3],
        [x + 4, y + 14, 3],
      ],
      r: 0.8,
    });
  }
  return T;
}

/** The usual time from the start of a step until its frame is done. */
const STEPS = `async function usualStep(step) {
  const times = [];
  for (let i = 1; i <= 60; i++) {
    await new Promise(requestAnimationFrame);
    const start = performance.now();
    step(i);
    await new Promise((done) => setTimeout(done));
    times.push(performance.now() - start);
  }
  return times.sort((a, b) => a - b)[15];
}`;

/**
 * Each entry is the end of a function body that finds `stage`, `data` and `usualStep` already
 * defined. The bare way works out all 61 poses before the clock starts and then sets just the
 * paths that differ from the pose before, which leaves the browser's own share of a step.
 * `usualStep` sorts 60 times and takes the sixteenth, so a quarter of the steps were faster.
 */
const WAYS = {
  bare: `const figure = TURN.mount(stage, data);
    const paths = [...stage.querySelectorAll("path")];
    const ready = Array.from({ length: 61 }, (_, i) => figure.set(i) && paths.map((path) => path.getAttribute("d")));
    return usualStep((i) => paths.forEach((path, at) => ready[i][at] === ready[i - 1][at] || path.setAttribute("d", ready[i][at])));`,
  SVG: "return usualStep(TURN.mount(stage, data).set);",
  canvas: `const figure = TURN.mount(stage, data, { painter: "canvas" });
    const painter = CANVAS2D.mount(stage, figure);
    return usualStep((i) => figure.set(i) && painter.paint());`,
};

async function measureSteps(): Promise<Row[]> {
  const { data, css, layerSvg } = crowdedTable().build();
  // Without `export` the modules can stand inside a function, where their constants become locals
  // that the snippets use. An `import` in either file would be a syntax error there.
  const runtime = ["turn-fixed", "canvas-painter"].map((name) =>
    readFileSync(new URL(`kit/${name}.mjs`, SKILL), "utf8").replace(/^export /gm, ""),
  );
  const browser = await launchBrowser();
  try {
    // A new page for each way keeps the figure mounted by one from weighing on the next. The
    // snippet returns a promise, which `evaluate` waits for before it hands back the number.
    const measure = async (way: string) => {
      const page = await browser.newPage();
      await page.setContent(
        `<style>${ISO_CSS}${css}</style><div class="iso iso-turn" style="width:640px;height:480px">${layerSvg("table", SIZE)}</div>`,
      );
      const start = `const stage = document.querySelector(".iso-turn"), data = ${JSON.stringify(data)};`;
      const ms = (await page.evaluate(`(() => { ${runtime.join("")}${STEPS}${start}${way} })()`)) as number;
      await page.close();
      return ms;
    };
    const beside = await measure(WAYS.bare);
    return [
      {
        name: "explainer: a turn step of 200 parts on SVG",
        value: await measure(WAYS.SVG),
        beside,
        unit: "ms",
      },
      {
        name: "explainer: a turn step of 200 parts on canvas",
        value: await measure(WAYS.canvas),
        beside,
        unit: "ms",
      },
    ];
  } finally {
    await browser.close();
  }
}

async function measureQuickAudit(): Promise<Row> {
  const { T, follow, clips } = await import(new URL("references/turntable.mjs", SKILL).href);
  const audit = () => orbit(T, T.R, T.P, { clips, quick: true });
  // The audit draws the whole table at each of its order states, and in its sweep every half degree.
  const states = audit().stats.orderStates + 720;
  const scene = TURN.prepare(T.data);
  const draw = () => {
    for (let i = 0; i < states; i++) {
      // Spreads the poses evenly over one turn: 800 of them would lie 0.45 degrees apart.
      const cams = TURN.cams(scene, follow({ table: (360 * i) / states }));
      const frames = scene.runs.map((run) => TURN.emit(run, cameraFor(cams, run.group)));
      TURN.order(scene.layers[0], frames, cams, null, null, scene);
    }
  };
  const often = async (work: () => unknown) => usual([await timed(work), await timed(work)]);
  return {
    name: "explainer: quick orbit audit of the turntable",
    value: await often(audit),
    beside: await often(draw),
    unit: "ms",
  };
}

export const measureExplainerTurn = async (): Promise<Row[]> => [
  ...(await measureSteps()),
  await measureQuickAudit(),
];
