/*
 * Tests the turning-figure runtime in a real page, with its SVG output, its canvas painter and its
 * shader layers. Most tests open a fixture page, run a script body inside it that mounts a figure
 * and changes values, and compare the returned data or a screenshot. What should be visible is
 * worked out independently by casting rays at solid copies of the turntable's parts. Elsewhere one
 * way of painting serves as the reference for another, with a tolerance for smoothing at edges.
 */
import { describe, expect, test } from "vitest";
import { around } from "./judge.fixture";
import * as rays from "./ray-caster.fixture";
import { type Pixels, turnPages, VIEW, ZOOM } from "./turn-page.fixture";
import { type TablePose, turntableSolids } from "./turntable.fixture";

const { open, folder } = turnPages();

/**
 * Script bodies that run inside the page. Both leave figure and paint as globals, so one test can
 * drive either output. In SVG the controller has already written the picture, hence the empty
 * paint; on canvas a call to paint is what brings the new pose to the screen.
 */
const MOUNTS = {
  svg: "globalThis.figure = TURN.mount(stage, data, { follow }); globalThis.paint = () => {};",
  canvas: `globalThis.figure = TURN.mount(stage, data, { follow, painter: "canvas" });
    globalThis.painter = CANVAS2D.mount(stage, figure); globalThis.paint = painter.paint; paint();`,
};

/** How many channels of two pictures differ by more than smoothing explains. */
const differing = (a: Pixels, b: Pixels, slack: number) =>
  a.data.filter((value, i) => Math.abs(value - b.data[i]) > slack).length;

describe("the nearest part is the one shown", () => {
  const NAMES = Object.keys(turntableSolids({ table: 0, reach: 0, hop: 0 }));
  // Reads the part's index as three base-3 digits and makes each a channel of 0, 100 or 200. Index
  // 5, the arm, becomes 200, 100, 0. This gives 27 distinct colours, enough for the 14 solids.
  const colourOf = (name: string) =>
    [1, 3, 9].map((digit) => 100 * (Math.floor(NAMES.indexOf(name) / digit) % 3));
  // The tolerance of 25 is below half the step of 100, so a pixel cannot match two parts.
  const isColourOf = (name: string, pixel: number[]) =>
    colourOf(name).every((value, i) => Math.abs(value - pixel[i]) < 25);
  // One style rule for each part, which paints its faces, strokes and tone variables in the same
  // flat colour. Shading is gone, so a pixel's colour tells which part is seen there. The selector
  // matches the beginning of a name, which lets one solid stand for several drawn pieces.
  const FLAT = NAMES.map((name) => {
    const paints = ["fill", "stroke", "--tn-0", "--tn-1", "--tn-2", "--tn-3", "--tn-4"];
    return `[data-name^="${name}"] *{${paints.map((paint) => `${paint}:rgb(${colourOf(name)})!important`).join(";")}}`;
  }).join("");
  // Reach repeats after three poses and hop after four, so the twelve poses cover each pairing of
  // the two once, while the table goes from 4° to 345° in steps of 31°. Pose 5, for example, has
  // table 159, reach 0.6 and hop 0.23.
  const POSES = Array.from(
    { length: 12 },
    (_, i): TablePose => ({ table: 31 * i + 4, reach: [1, 0, 0.6][i % 3], hop: (i % 4) * 0.23 }),
  );

  // Caches the cast points under the pose object itself, not its contents. The tests must
  // therefore share the objects in POSES to profit from it, and the view has to be the same for
  // all of them.
  const truths = new Map<TablePose, [x: number, y: number, name: string][]>();
  // Lists the grid points at which the picture shows another part than the rays hit first. A point
  // counts when the rays around it, 1.2 away, hit the same part too; next to an outline smoothing
  // mixes two colours and proves nothing.
  function wronglyShown(pose: TablePose, P: rays.View, picture: Pixels): string[] {
    const cast = rays.caster(P, turntableSolids(pose));
    if (!truths.has(pose)) {
      const hits: [number, number, string][] = [];
      for (let y = 40; y < VIEW.height; y += 2.5) {
        for (let x = 110; x < 370; x += 2.5) {
          const hit = cast(x, y);
          if (hit) hits.push([x, y, hit.name]);
        }
      }
      truths.set(pose, hits);
    }
    // Guards against an empty grid, with which the list of wrong points would be empty as well and
    // the test would pass.
    expect(truths.get(pose)!.length).toBeGreaterThan(3000);
    return truths
      .get(pose)!
      .filter(
        ([x, y, name]) =>
          !isColourOf(name, picture.at(x, y)) &&
          around(x, y, 1.2).every((near) => cast(...near)?.name === name),
      )
      .map(([x, y, name]) => `${name} at ${x}, ${y}`);
  }

  // Opens the table in flat colours, without lines and dots, and mounts it. The view comes from
  // the page's own data, so rays and drawing share one projection.
  async function flatly(mount: string) {
    const opened = await open("table.html");
    await opened.page.addStyleTag({ content: `${FLAT}.iso-line,.iso-dots{display:none}` });
    return { ...opened, P: await opened.run(`${mount} return data.P`) };
  }

  test.each(Object.entries(MOUNTS))("on %s, in a dozen poses", async (_, mount) => {
    const { run, shot, P, problems } = await flatly(mount);
    expect(await run("return figure.events()")).toEqual([]);
    for (const pose of POSES) {
      const stats = await run(`const stats = figure.set(${JSON.stringify(pose)}); paint(); return stats`);
      expect(stats).toMatchObject({ forced: 0, unseparated: 0 });
      // The pose is on both sides of the comparison so that a failure prints which one went wrong.
      expect({ pose, wrong: wronglyShown(pose, P, await shot()) }).toEqual({ pose, wrong: [] });
    }
    expect(problems).toEqual([]);
  });

  // The counter-check: in SVG later elements cover earlier ones, so reversing them must produce
  // many wrong points. Without this, a comparison that accepts anything would go unnoticed.
  test("and not in the reversed order", async () => {
    const { run, shot, P } = await flatly(MOUNTS.svg);
    await run(`figure.set(${JSON.stringify(POSES[0])});
      const parts = stage.querySelector(".iso-parts"); parts.append(...[...parts.children].reverse())`);
    expect(wronglyShown(POSES[0], P, await shot()).length).toBeGreaterThan(100);
  });
});

test("the turntable's own page turns under the hand, and by its keys", async () => {
  expect(await folder.node(["references/turntable.mjs"])).toMatchObject({ code: 0 });
  const { page, run, problems } = await open("turntable.html");
  // Turns a scene point into page pixels. The anchor is in units of the view, so it is scaled by
  // the element's real width and moved by its corner.
  const onRim = (point: rays.Vec) =>
    run(`const { left, top, width } = document.querySelector("[data-live]").getBoundingClientRect();
      const [x, y] = __isoTurn.controller.anchor(null, [${point}]).screen.map((at) => (at * width) / ${VIEW.width});
      return [left + x, top + y]`) as Promise<[number, number]>;
  await page.mouse.move(...(await onRim([30, 0, 3])));
  await page.mouse.down();
  // A quarter turn around the rim gives 90 of the 105° expected below; the other 15 come from the
  // keys.
  await page.mouse.move(...(await onRim([0, 30, 3])), { steps: 3 });
  await page.mouse.up();
  await page.keyboard.press("ArrowLeft");
  await page.keyboard.press("Enter");
  // The slider takes time to run out, so the value is polled until it arrives at 20.
  await expect.poll(() => run("return __isoTurn.get().slider")).toBe(20);
  expect(await page.$eval("[data-readout]", (corner) => corner.textContent)).toBe("105°");
  expect(await run("return Object.keys(__isoTurn.stats()).join()")).toBe(
    "ms,writes,moved,forced,refined,unseparated,emitted",
  );
  expect(problems).toEqual([]);
});

describe("the controller", () => {
  test("starts from the compiled markup, and writes and moves only what changed", async () => {
    const { run } = await open("table.html");
    // The outlines are read before mounting, since they are the compiled state that the first
    // render has to reproduce. The observer's records are taken synchronously after the second
    // identical call, so even a write of an unchanged attribute would be counted.
    const seen = await run(`
      const outlines = () => [...stage.querySelectorAll("[data-p] [data-r=f0], [data-p] [data-r=body]")].map((path) => path.getAttribute("d"));
      const compiled = outlines();
      ${MOUNTS.svg}
      const first = { moved: figure.stats().moved, same: String(compiled) === String(outlines()) };
      figure.set(100);
      const watch = new MutationObserver(() => {});
      watch.observe(stage, { subtree: true, attributes: true, childList: true });
      const again = { ...figure.set(100), mutations: watch.takeRecords().length };
      figure.set({ reach: 0.1 });
      const emitted = figure.emitted().map((part) => data.parts[part].name);
      const shown = [...stage.querySelectorAll("[data-p]")].map((part) => part.dataset.name);
      return { first, again, emitted, shown, order: figure.order(), events: [figure.events().length, figure.events().length] }`);
    // Reach affects the slider and the arm, so these two alone are drawn again. Reading the events
    // empties them, which is why the second count is 0.
    expect(seen).toMatchObject({
      first: { moved: 0, same: true },
      again: { emitted: 0, writes: 0, moved: 0, mutations: 0 },
      emitted: ["slider", "arm"],
      shown: seen.order,
      events: [1, 0],
    });
  });

  test("puts the parts back in order when a page mounts its figure again", async () => {
    const { run } = await open("table.html");
    // The first figure leaves the elements sorted for 100°. The second mount starts from the
    // page's data again and has to move them back.
    const seen = await run(`${MOUNTS.svg} figure.set(100);
      const turned = figure.order();
      figure.destroy();
      const again = TURN.mount(stage, data, { follow });
      return { turned, order: again.order(), shown: [...stage.querySelectorAll("[data-p]")].map((part) => part.dataset.name) }`);
    // If both orders were equal, the check after this one would hold without anything having been
    // moved.
    expect(seen.order).not.toEqual(seen.turned);
    expect(seen.shown).toEqual(seen.order);
  });

  test("moves a free group whose rotation the page changes in place, and can detach it", async () => {
    const { run } = await open("table.html");
    // The rotation array is changed after it was handed over, so the controller has to notice new
    // contents in the same array. The quaternion is deliberately not of unit length. Detaching
    // returns a pose that keeps the die where it is in the world; turning the table from 50 to 170
    // afterwards must not carry the corner along, to six decimals.
    const seen = await run(`
      const figure = TURN.mount(stage, data);
      const R = Float64Array.from(TURN.rotation([1, 0, 0], 10));
      figure.set({ die: { R, world: true } });
      R.set(TURN.rotation([1, 0, 0], 40));
      const { emitted } = figure.render();
      figure.set({ table: 50, die: { q: [1, 2, 3, 4], t: [0, 0, 9] } });
      const corner = () => figure.anchor("die", [8.5, 2.5, 3]).world.map((at) => at.toFixed(6));
      const before = corner();
      figure.set({ die: figure.detach("die"), table: 170 });
      return { emitted, before, after: corner() }`);
    expect(seen).toMatchObject({ emitted: 1, after: seen.before });
  });

  test("drops ribs and dots with the detail", async () => {
    const { run } = await open("table.html");
    // Counts the marks with an opacity above zero. A mark that has neither attribute gives
    // Number(null), which is 0, and is left out.
    const shown = `[...stage.querySelectorAll("[data-name=platter] :is([data-r^=r], circle)")].filter((mark) => Number(mark.getAttribute("opacity") ?? mark.getAttribute("fill-opacity"))).length`;
    // The value set returns is truthy, so the count after && is taken once the new detail has been
    // rendered. Detail 2 must show as many marks as detail 1.
    const counts = await run(
      `${MOUNTS.svg} return [1, 0, 2].map((detail) => figure.set(null, { detail }) && ${shown})`,
    );
    expect(counts).toEqual([counts[0], 0, counts[0]]);
    expect(counts[0]).toBeGreaterThan(8);
  });

  test("keeps what an item was given when the scene is prepared again", async () => {
    const { run } = await open("items.html");
    // Changing the unit prepares the scene anew, and the smoke's points, box and hull must survive
    // that. Moving its point from x 20 to -20 swaps the order at the end, which shows that the
    // order really depends on what was given.
    const orders = await run(`
      const figure = TURN.mount(stage, data);
      const orders = [];
      const give = (x) => figure.item("smoke", { cloud: [x, 0, 5], box: [0, 0, 480, 320], hull: [0, 0, 480, 0, 480, 320, 0, 320] });
      const note = () => figure.render() && orders.push(figure.order().join());
      give(20); note();
      figure.setUnit(3); note();
      const box = [...figure.frames()[1].box];
      give(-20); note();
      return { orders, box }`);
    expect(orders).toEqual({ orders: ["wall,smoke", "wall,smoke", "smoke,wall"], box: [0, 0, 480, 320] });
  });

  // The pointer moves in steps of 120°, short enough to tell the direction, so the last angle must
  // come out as 390 and not as 30. The call with NaN comes first to show that an unusable position
  // does not spoil the angles after it.
  test.each(Object.entries(MOUNTS))("follows the pointer around the pivot on %s", async (_, mount) => {
    const { run } = await open("table.html");
    const angles = await run(`${mount}
      figure.angleAt(NaN, NaN);
      return [30, 150, 270, 390].map((degrees) => {
        const [x, y] = iso([20 * Math.cos(degrees * Math.PI / 180), 20 * Math.sin(degrees * Math.PI / 180), 3], data.P);
        return Math.round(figure.angleAt(x * ${ZOOM}, y * ${ZOOM}, 3));
      })`);
    expect(angles).toEqual([30, 150, 270, 390]);
  });

  test("prepares again when the figure's size changes, and holds the tour for an outside driver", async () => {
    const { run } = await open("table.html");
    // Counts the holds in a global, because the change of size is noticed later and the following
    // scripts need the same figure.
    await run(
      `globalThis.held = 0; globalThis.figure = TURN.mount(stage, data, { onHold: () => held++ }); stage.style.width = "480px"`,
    );
    await expect.poll(() => run("return figure.scene().unit")).toBe(1);
    // Destroying the figure also removes the page global, but the value was read before that and
    // stays available.
    const seen = await run(
      `__isoTurn.set(30); const got = __isoTurn.get().table; figure.destroy(); return [held, got, typeof __isoTurn]`,
    );
    expect(seen).toEqual([2, 30, "undefined"]);
  });

  // Each call must throw before it touches the page. In the second row the table's value is good
  // and must still not be applied, since the call as a whole is refused.
  test.each([
    ["figure.set(NaN)", "set: the value of group table is not finite"],
    ["figure.set({ table: 40, reach: Infinity })", "set: the value of group arm is not finite"],
    [
      "TURN.mount(stage, { ...data, values: { die: { q: [0, NaN, 0, 1] } } })",
      "TURN.mount: the value of group die is not finite",
    ],
    [
      "TURN.mount(stage, { ...data, planes: { works: 'AAMA' } })",
      "the pair table data.planes of layer works is damaged",
    ],
    [
      "TURN.mount(stage, { ...data, planes: { works: '/////4AAgAA=' } })",
      "the pair table data.planes of layer works is damaged",
    ],
    [
      "TURN.mount(stage, { ...data, framed: { works: '*' } })",
      "the pair table data.framed of layer works is damaged",
    ],
    ["CANVAS2D.mount(stage, figure)", "CANVAS2D.mount: no live layer to paint"],
  ])("refuses %s before anything is written", async (call, message) => {
    const { run } = await open("table.html");
    // Rendering after the error shows that the refused value was not kept for the next frame
    // either. If nothing is thrown, the script returns nothing and the comparison fails.
    const seen = await run(`${MOUNTS.svg} const before = stage.outerHTML;
      try { ${call} } catch ({ message }) { figure.render(); return { message, untouched: before === stage.outerHTML } }`);
    expect(seen).toEqual({ message: expect.stringContaining(message), untouched: true });
  });
});

describe("the canvas painter", () => {
  // The same values go to both pages, and the SVG picture is the reference. Up to 149 channels may
  // differ by more than 60, as the two ways of painting smooth edges differently.
  test.each(["table.html", "items.html"])("paints %s as the browser paints its markup", async (name) => {
    const pictures = [];
    for (const mount of Object.values(MOUNTS)) {
      const { run, shot } = await open(name);
      await run(`${mount} figure.set({ table: 130, hop: 0.4, lift: 5 }); paint()`);
      pictures.push(await shot());
      if (mount === MOUNTS.canvas)
        expect(await run("return painter.unsupported")).toEqual(name === "items.html" ? ["image"] : []);
    }
    expect(differing(pictures[0], pictures[1], 60)).toBeLessThan(150);
  });

  test("paints incrementally what it paints in full", async () => {
    const { run, shot } = await open("table.html");
    // Three small changes are painted as patches. The counters must show no full repaint and no
    // parsing, or the comparison with a full paint would say nothing about patching.
    const stats = await run(`${MOUNTS.canvas} painter.incremental = true; paint();
      for (const reach of [0.3, 0.7, 1]) { figure.set({ reach }); paint(); }
      return painter.stats()`);
    expect(stats).toMatchObject({ full: 0, parsed: 0, rects: 2 });
    const patched = await shot();
    // Repaints the same state in full. Both pictures come from the canvas, so not one channel may
    // differ beyond the slack.
    expect(await run("painter.incremental = false; return paint().full")).toBe(1);
    expect(differing(patched, await shot(), 40)).toBe(0);
  });

  // Raises a part once with sliding allowed and once without. The counters prove which path was
  // taken, and the pictures must agree, so a slid part has to look like a redrawn one.
  test.each(["svg", "canvas"])("slides a part on %s instead of drawing it again", async (painter) => {
    const pictures = [];
    for (const shift of [false, true]) {
      const { run, shot } = await open("items.html");
      // Under SVG the figure offers no numeric output, so no canvas is mounted and the markup
      // alone is compared.
      const stats =
        await run(`const figure = TURN.mount(stage, data, { painter: "${painter}", shift: ${shift} });
        const canvas = figure.numeric && CANVAS2D.mount(stage, figure);
        const stats = figure.set({ lift: 12 });
        if (canvas) canvas.paint();
        return stats`);
      expect(stats).toMatchObject(shift ? { shifted: 1, emitted: 0 } : { shifted: 0, emitted: 1 });
      pictures.push(await shot());
    }
    expect(differing(pictures[0], pictures[1], 60)).toBeLessThan(30);
  });

  test.each([false, true])("can be mounted again for other colours, with keepSvg %s", async (keepSvg) => {
    const { run, shot } = await open("table.html");
    // Switches the theme before mounting, because the painter takes its colours when it is
    // mounted. The number of operations and of canvases is returned so that a leftover from an
    // earlier mount would show.
    const mountIn = (theme: string) =>
      run(`document.querySelector("[data-theme]").dataset.theme = "${theme}";
        globalThis.painter = CANVAS2D.mount(stage, figure, { keepSvg: ${keepSvg} });
        painter.paint();
        return [painter.ops, stage.querySelectorAll("canvas").length]`);
    await run(`globalThis.figure = TURN.mount(stage, data, { follow, painter: "canvas" }); figure.set(130)`);
    const first = await mountIn("light");
    const light = await shot();
    // Once the painter is gone, the SVG must be visible again and look like the canvas did.
    await run("painter.destroy()");
    expect(differing(light, await shot(), 60)).toBeLessThan(150);
    expect(await mountIn("dark")).toEqual(first);
    await run("painter.destroy()");
    expect(await mountIn("light")).toEqual(first);
    expect(differing(light, await shot(), 40)).toBe(0);
  });

  test("zooms about a point, and fits itself to a stage that changes its size", async () => {
    const { run, shot } = await open("table.html");
    // The anchor is the middle of the slider's top face, so small shifts from it stay on the same
    // colour.
    const [x, y] = await run(`${MOUNTS.canvas} return figure.anchor("slider", [-4, 17, 8]).screen`);
    const brass = (await shot()).at(x, y);
    // Zooming about a point brings it to the centre of the view. The sample lies 25 units beside
    // the centre, which at zoom 6 is about 4 units of the drawing.
    await run(`painter.zoom(6, ${x}, ${y})`);
    expect((await shot()).at(VIEW.width / 2 + 25, VIEW.height / 2)).toEqual(brass);
    // The stage shrinks by the factor ZOOM, so the same point is now found at coordinates divided
    // by it.
    await run(`painter.zoom(1); stage.style.width = "${VIEW.width}px"`);
    await expect.poll(async () => (await shot()).at(x / ZOOM, y / ZOOM)).toEqual(brass);
  });

  test("lets the page draw parts, and a mask between two sets of them", async () => {
    const { run } = await open("table.html");
    // The arm is the one part below the mask, so its effect runs first, then the mask, then the
    // platter's. An effect of false is accepted and adds no call.
    const calls = await run(`
      const calls = [];
      const figure = TURN.mount(stage, data, { painter: "canvas" });
      const effects = { platter: () => calls.push("platter"), arm: Object.assign(() => calls.push("arm"), { always: false }), tower: false };
      const painter = CANVAS2D.mount(stage, figure, { effects, below: (part) => data.parts[part].name === "arm", mask: () => calls.push("mask") });
      painter.paint();
      return calls`);
    expect(calls).toEqual(["arm", "mask", "platter"]);
  });
});

describe("a shader layer", () => {
  // A point near the top of roller.a, whose axis lies at height 6 with radius 3.
  const SPOT: rays.Vec = [-6, -20, 9];
  // The shader moves the spot into the world, then into the arm's frame and back, which must
  // cancel out. It averages four ways from the screen back to the scene, so an error in one shifts
  // the disc by a quarter of it. The disc has radius 2 and is blanked where the roller is covered.
  // Noise and window are factors, so they must come out at full strength for the exact magenta to
  // appear.
  const LAYER = `${MOUNTS.canvas}
    const canvas = Object.assign(document.createElement("canvas"), { className: "iso-layer" });
    stage.append(canvas);
    const layer = glLayer({ canvas, view: [480, 320], camera: glCamera(data.P), fixed: { uSpot: [${SPOT}] },
      uniforms: ["uGroupX", "uGroupY", "uGroupZ", "uGroupT", "uCoverEdge", "uCoverCount", "uSameX", "uSameY", "uSameZ", "uSameT"],
      fragment: GLSL_TURN + glslPose("Same") + \`uniform vec3 uSpot;
        void main() {
          vec2 vb = viewOf(gl_FragCoord.xy);
          vec3 spot = fromSame(toSame(toWorld(uSpot)));
          vec2 centre = (project(onFloor(project(spot), 5.0)) + project(onWallX(project(spot), 2.0)) + project(onWallY(project(spot), 7.0)) + project(rayOf(project(spot)))) / 4.0;
          float noisy = step(0.0, fbm2(vb) * fbm3(spot)) * window(0.5, 0.2, 0.8, 0.05);
          gl_FragColor = vec4(1.0, 0.0, 1.0, 1.0) * noisy * step(distance(vb, centre), 2.0) * (1.0 - coverOf(vb, 0.1));
        }\` });
    globalThis.show = (table) => {
      figure.set(table);
      paint();
      layer.draw({ ...TURN.poseUniforms(figure, "table"), ...TURN.poseUniforms(figure, "arm", "uSame"), ...TURN.cover(figure, ["roller.a"]) });
    };
    globalThis.layer = layer;`;

  // Returns the mean position of the pure magenta samples, or null without any. Sampling in half
  // units makes the mean finer than the grid.
  function spotIn({ at }: Pixels): number[] | null {
    const found: number[][] = [];
    for (let y = 0.25; y < VIEW.height; y += 0.5) {
      for (let x = 0.25; x < VIEW.width; x += 0.5) if (at(x, y).join() === "255,0,255") found.push([x, y]);
    }
    return found.length
      ? [0, 1].map((axis) => found.reduce((sum, point) => sum + point[axis], 0) / found.length)
      : null;
  }

  // The expected place comes from the ray fixture's own rotation, not from the runtime's pose. If
  // no spot is found, the distance is NaN and the comparison fails as it should.
  async function expectSpot(picture: Pixels, run: (body: string) => Promise<number[]>, table: number) {
    const [x, y] = await run(`return iso([${rays.turning(rays.FLOOR, table)(SPOT)}], data.P)`);
    const [atX, atY] = spotIn(picture) ?? [];
    expect(Math.hypot(atX - x, atY - y) * ZOOM).toBeLessThan(1);
  }

  test("registers with the drawing, follows its group, and hides behind what covers its part", async () => {
    const { run, shot, problems } = await open("table.html");
    await run(LAYER);
    for (const table of [0, 170]) {
      await run(`show(${table})`);
      await expectSpot(await shot(), run, table);
    }
    // From here the tower stands in front of the roller.
    expect(await run(`show(290); return TURN.cover(figure, "roller.a").parts`)).toContain("tower");
    expect(spotIn(await shot())).toBeNull();
    // At 0 the spot is visible again, as the loop above has shown, so its absence here is the work
    // of clear.
    await run("show(0); layer.clear()");
    expect(spotIn(await shot())).toBeNull();
    expect(problems).toEqual([]);
  });

  test("takes a cover of fewer polygons into shorter arrays", async () => {
    const { run } = await open("table.html");
    // The shader returns the three counts as colour bytes. The pixel is read in the same script as
    // the drawing, because a WebGL buffer may be emptied once the frame has been presented. The
    // first count must exceed 3, so zeros cannot pass.
    const seen = await run(`${MOUNTS.svg} figure.set(290);
      const cover = figure.cover("roller.a", { polygons: 3 });
      const canvas = stage.appendChild(document.createElement("canvas"));
      const { gl, draw } = glLayer({ canvas, view: [480, 320], camera: glCamera(data.P), uniforms: ["uCoverCount"],
        fragment: "uniform float uCoverCount[3]; void main() { gl_FragColor = vec4(uCoverCount[0], uCoverCount[1], uCoverCount[2], 255.0) / 255.0; }" });
      draw(cover);
      const pixel = new Uint8Array(4);
      gl.readPixels(0, 0, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, pixel);
      return { cover: [...cover.uCoverCount], pixel: [...pixel.subarray(0, 3)] }`);
    expect(seen.cover[0]).toBeGreaterThan(3);
    expect(seen.pixel).toEqual(seen.cover);
  });

  test("is in an export that is made some frames later, which is XML and shows the figure", async () => {
    const { run, shot } = await open("table.html");
    // Waits four frames, after which the layer's buffer may no longer hold its picture; the export
    // has to contain the spot nevertheless.
    await run(`${LAYER} show(170); for (let i = 0; i < 4; i++) await new Promise(requestAnimationFrame)`);
    const live = await shot();
    // HTML writes a non-breaking space as a named entity that XML does not know, so exporting
    // plain HTML markup would give a parser error. The exported image then replaces the stage at
    // the same size, which lets the shot be read at the same coordinates.
    const errors = await run(`
      stage.querySelector("svg").insertAdjacentHTML("beforeend", "<text>a&nbsp;b</text>");
      const text = painter.exportSvg();
      const picture = Object.assign(new Image(), { src: "data:image/svg+xml," + encodeURIComponent(text) });
      await picture.decode();
      picture.style = "position:fixed;left:0;top:0;width:${VIEW.width * ZOOM}px";
      stage.replaceWith(picture);
      return new DOMParser().parseFromString(text, "image/svg+xml").querySelectorAll("parsererror").length`);
    expect(errors).toBe(0);
    const exported = await shot();
    await expectSpot(exported, run, 170);
    const [x, y] = await run(`return figure.anchor("slider", [-4, 17, 8]).screen`);
    expect(exported.at(x, y)).toEqual(live.at(x, y));
    // Makes sure that the compared point is on a coloured part, since two white pixels would be
    // equal as well.
    expect(live.at(x, y)[2]).toBeLessThan(200);
  });

  test("leaves the picture when its context is lost", async () => {
    const { run, shot } = await open("table.html");
    await run(MOUNTS.svg);
    const before = await shot();
    // The loss is reported by an event some time after the call, so the script waits for it.
    // Drawing once more must then neither throw nor bring the layer back over the picture.
    await run(`${LAYER} show(0);
      const lost = new Promise((done) => canvas.addEventListener("webglcontextlost", done));
      layer.gl.getExtension("WEBGL_lose_context").loseContext();
      await lost;
      show(0)`);
    expect(differing(before, await shot(), 60)).toBeLessThan(150);
  });

  test("is not made without a context or from a broken shader, and the picture stays", async () => {
    const { run, shot } = await open("table.html");
    await run(MOUNTS.svg);
    const before = await shot();
    // The second canvas already has a 2D context, so it cannot give a WebGL one. Both calls return
    // null, but just the broken shader has a log to report.
    const seen = await run(`
      const logs = [];
      const [broken, taken] = [0, 1].map(() => stage.appendChild(Object.assign(document.createElement("canvas"), { className: "iso-layer" })));
      taken.getContext("2d");
      const options = { view: [480, 320], camera: glCamera(data.P), onError: (log) => logs.push(log) };
      return [glLayer({ ...options, canvas: broken, fragment: "void main() { nonsense; }" }), glLayer({ ...options, canvas: taken, fragment: "void main() {}" }), logs]`);
    expect(seen).toEqual([null, null, [expect.stringContaining("nonsense")]]);
    expect(differing(before, await shot(), 40)).toBe(0);
  });
});
