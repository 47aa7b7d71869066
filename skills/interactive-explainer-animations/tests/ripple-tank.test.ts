/*
 * Checks the ripple tank example at three levels: the numbers of its wave model, the drawn paths
 * and packed history made from them, and the built pages in a browser. The pages are built once,
 * dark and light, before the tests run, and the browser tests open those results. Time moves there
 * through explicit steps, so each expectation belongs to a known moment after a key or pointer
 * event. The model's wavelength is also the yardstick for the paths and for the pixels that WebGL
 * paints.
 */
import { beforeAll, expect, test } from "vitest";
import { DATA } from "../examples/ripple-tank/data";
import { HIST, PACK, waveHistory } from "../examples/ripple-tank/history";
import { nodalVertices, patternOf, stateOf } from "../examples/ripple-tank/model";
import { iso } from "../kit/iso-kit";
import { examples } from "./examples.fixture";

const { folder, build, open } = examples();
const PAGE = "examples/ripple-tank/ripple-tank.html";
const at = (frequency: number, spacing = 50) => stateOf(frequency, spacing, DATA.optics);

beforeAll(async () => {
  for (const flags of [[], ["--light"]]) expect((await build("ripple-tank/build", ...flags)).code).toBe(0);
});

test.each([
  [8, 28.662, 0.2293, 0.2187, 1.167, 0.1369, 0.299, [2, 4, 6]],
  [16, 14.479, 0.2317, 0.2576, 1.593, 0.0691, 0.592, [2, 6, 12]],
  [28, 9.079, 0.2542, 0.3261, 2.947, 0.0433, 0.944, [4, 12, 18]],
])("the wave of %s Hz", (frequency, ...rest) => {
  const { lambdaMm, speed, group, decay, amplitude, focus } = at(frequency);
  // Nodal lines lie where the path difference is an odd number of half wavelengths and smaller
  // than the spacing. At 16 Hz, 50 / 14.479 = 3.45 wavelengths, which leaves ±0.5, ±1.5 and ±2.5:
  // six lines.
  const nodal = [20, 50, 80].map((spacing) => at(frequency, spacing).nodal);
  expect([lambdaMm, speed, group, 1000 * decay, amplitude, focus, nodal]).toEqual(
    rest.map((value) => (typeof value === "number" ? expect.closeTo(value, 3) : value)),
  );
  // The middle count belongs to 50 mm, so the vertices must be asked for with that same spacing.
  expect(nodalVertices(50, lambdaMm)).toHaveLength(nodal[1]);
});

test("the drawn nodal lines lie where the two waves cancel, and the crests on their circles", () => {
  const state = at(16);
  // In thousandths, back on the water.
  const scale = 1000 / DATA.optics.magnification;
  const pattern = (phase: number) =>
    patternOf(state, DATA.pattern, ([x, y]) => [x * scale, y * scale], phase);
  // Turns each coordinate pair of a path into its distances from the dippers at (-70, -25) and
  // (-70, 25), counted in wavelengths.
  const wavelengths = (d: string) =>
    [...d.matchAll(/(-?[\d.]+) (-?[\d.]+)/g)].map(([, x, y]) =>
      [-25, 25].map((dipper) => Math.hypot(+x / 1000 + 70, +y / 1000 - dipper) / state.lambdaMm),
    );
  const { nodal, crests } = pattern(0.9);
  const differences = new Set(wavelengths(nodal).map(([a, b]) => (a - b).toFixed(2)));
  expect([...differences]).toEqual(["-2.50", "-1.50", "-0.50", "0.50", "1.50", "2.50"]);
  // A crest circle belongs to one dipper, so one of the two distances is enough. The phase sets
  // the fraction: 0.9 / 2π = 0.143 of a wavelength.
  expect(wavelengths(crests).every((radii) => radii.some((r) => Math.abs((r % 1) - 0.143) < 0.001))).toBe(
    true,
  );
  expect(pattern(0.9 - 2 * Math.PI).crests === crests).toBe(true);
});

test("the history keeps the old wave in its older slots, unless motion is reduced", () => {
  const history = waveHistory(at(8), 0.05);
  // A slot takes four bytes: two big-endian 16-bit numbers, each spread over its own range in
  // PACK, so 0 reads as low and 65535 as high.
  const read = (slot: number, value: 0 | 1) => {
    const [low, high] = PACK[value];
    return low + ((high - low) * new DataView(history.pack().buffer).getUint16(4 * slot + 2 * value)) / 65535;
  };
  // The 16 frames last 0.533 s. Slots 0 and 9 must already hold the new wave, 2π / 9.079 = 0.692,
  // while slot 12 still holds the old one, 2π / 28.662 = 0.219.
  for (let frame = 0; frame < 16; frame++) history.remember(at(28), 1 / 30, false);
  expect([read(0, 0), read(9, 0), read(12, 0)]).toEqual(
    [0.692, 0.692, 0.219].map((k) => expect.closeTo(k, 3)),
  );
  // 20 Hz more for 16 frames.
  expect([read(9, 1), read(12, 1)]).toEqual(
    [0, (2 * Math.PI * 20 * 16) / 30].map((lag) => expect.closeTo(lag, 1)),
  );
  // With reduced motion a single call must reach even the last slot: 2π / 14.479 = 0.434, with no
  // lag left over.
  history.remember(at(16), 1 / 30, true);
  expect([read(HIST - 1, 0), read(HIST - 1, 1)]).toEqual([expect.closeTo(0.4339, 3), expect.closeTo(0, 1)]);
});

test("keys and pointer tune the tank, which speaks its state and shows its pattern without WebGL", async () => {
  expect(folder.read(PAGE)).toContain("the paper 21.2 cm below it, so the shadow is 1.53 times life size");
  const figure = await open(PAGE);
  const drawn = () =>
    Promise.all([
      ...["crests", "nodal", "needle", "pointer"].map((part) =>
        figure.attribute(`[data-part="${part}"]`, "d"),
      ),
      figure.attribute('[data-part="dipper-near"]', "transform"),
    ]);
  const atFirst = await drawn();
  expect(
    await figure.ask('document.querySelector(".rt-pattern").getBoundingClientRect().width'),
  ).toBeGreaterThan(300);

  await figure.press("End", "ArrowRight", "ArrowUp");
  await figure.step(0.8);
  expect(await figure.ask('document.querySelector(".rt-said").textContent')).toBe(
    "28.0 hertz, wavelength 0.91 centimetres, dippers 5.2 centimetres apart, 12 nodal lines",
  );
  // The second press comes after 3 s and keeps the frequency at 28 Hz for another 3 s. Left alone
  // for 6 s more, the tank drifts below 25 Hz by itself.
  for (const _ of [1, 2]) {
    await figure.press("End");
    await figure.step(3);
  }
  expect(await figure.readout()).toBe("f 28.0 Hz · λ 0.91 cm · d 5.2 cm · 12 nodal lines");
  expect((await drawn()).filter((now, i) => now === atFirst[i])).toEqual([]);
  await figure.step(6);
  expect(Number((await figure.readout()).split(" ")[1])).toBeLessThan(25);

  // In calm mode one short step must land on the final state, and the figure must then ask for no
  // more frames.
  await figure.setCalm(true);
  await figure.hover(0.05, 0.1);
  await figure.step(0.1);
  expect([await figure.readout(), await figure.awake()]).toEqual([
    "f 8.0 Hz · λ 2.87 cm · d 8.0 cm · 6 nodal lines",
    false,
  ]);
});

test.each(["", "-light"])("the lamp throws crests on the paper a wavelength apart%s", async (ending) => {
  const figure = await open(PAGE.replace(".html", `${ending}.html`), { webgl: true, calm: true });
  expect(await figure.attribute(".rt-stage", "data-gl")).toBe("");
  await figure.step(1 / 30);
  const shot = await figure.shot();
  const { magnification } = DATA.optics;
  const { lambdaMm } = at(16);
  /** On the line midway between the dippers, this many wavelengths from both. */
  function brightness(wavelengths: number) {
    // Both dippers are 25 mm off the midline, so a point at distance r from them lies √(r² − 25²)
    // along it. The phase is added to r so that whole numbers fall on crests and halves on
    // troughs.
    const x = DATA.xs + Math.sqrt((lambdaMm * (wavelengths + DATA.phase / (2 * Math.PI))) ** 2 - 25 ** 2);
    const [across, down] = iso([x * magnification, 0, 0.3], DATA.P);
    return shot.at(across / DATA.W, down / DATA.H)[0];
  }
  for (const crest of [9, 10, 11, 12])
    expect(brightness(crest) - brightness(crest + 0.5)).toBeGreaterThan(20);

  // As when the graphics driver restarts: the drawn pattern takes over.
  const crests = await figure.attribute('[data-part="crests"]', "d");
  await figure.ask(
    'document.querySelector(".rt-water-gl").getContext("webgl").getExtension("WEBGL_lose_context").loseContext()',
  );
  // The browser reports a lost context later, as an event, so the attribute has to be polled
  // before the drawn pattern is tested.
  await expect.poll(() => figure.attribute(".rt-stage", "data-gl")).toBeNull();
  await figure.press("End");
  await figure.step(0.1);
  expect(await figure.attribute('[data-part="crests"]', "d")).not.toBe(crests);
  expect(await figure.ask('document.querySelector(".rt-water-gl").checkVisibility()')).toBe(false);
});
