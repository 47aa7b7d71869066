/*
 * Builds every figure in a copied folder, in dark and in light, then checks what the build
 * printed, the two pages, the figure in a browser and its lines. The steps depend on their order:
 * the page opened and examined at the end is the dark one written at the start. The figures share
 * one folder and one browser.
 */
import { describe, expect, test } from "vitest";
import { examples, OUTSIDE_THE_VIEW } from "./examples.fixture";

const { folder, build, open } = examples();

/** `line` is what the build prints after the page's name. */
const FIGURES = [
  { name: "desk-computer", script: "desk-computer/build", line: /^$/, readout: "on · 0 chars" },
  {
    name: "arcade-cabinet",
    script: "arcade-cabinet/build",
    line: /^\d+ KB \d+ items$/,
    readout: "off · insert coin",
  },
  {
    name: "rocket-engine",
    script: "rocket-engine/build",
    line: /^\d+ KB \d+ items$/,
    readout: "1,630 kg · cold",
  },
  { name: "dial-indicator", script: "dial-indicator/build", line: /^$/, readout: "block 1 · reads 18.0 px" },
  {
    name: "turning-dial",
    script: "turning-dial/build",
    line: /^· \d+ KB · \d+ parts · lock: .* · dial: .* · hand: \d+ planes, \d+ dynamic · build [\d.]+ s$/,
    readout: "dial 0 · 0.0°",
  },
  {
    name: "turning-stress",
    script: "turning-dial/stress",
    line: /^· \d+ KB · 380 parts · 40 routes · 18 groups · hand: .* layer proofs · data \d+ KB · build [\d.]+ s$/,
    readout: "380 live parts",
  },
  {
    name: "ripple-tank",
    script: "ripple-tank/build",
    line: /^\d+ KB \d+ layers M 1\.529 caustic 45\.47 mm x16 0\.592 x28 0\.944$/,
    readout: "f 16.0 Hz · λ 1.45 cm · d 5.0 cm · 6 nodal lines",
  },
];

describe.each(FIGURES)("$name", ({ name, script, line, readout }) => {
  // The folder comes from the script and the file from the figure: "turning-dial/stress" with
  // "turning-stress" gives examples/turning-dial/turning-stress.html.
  const pageOf = (ending = "") => `examples/${script.split("/")[0]}/${name}${ending}.html`;

  test("builds and is clean", async () => {
    for (const [ending, flags] of [
      ["", []],
      ["-light", ["--light"]],
    ] as const) {
      const { code, stdout, stderr } = await build(script, ...flags);
      const wrote = `wrote ${name}${ending}.html`;
      expect({ code, stderr, start: stdout.slice(0, wrote.length) }).toEqual({
        code: 0,
        stderr: "",
        start: wrote,
      });
      expect(stdout.slice(wrote.length).trim()).toMatch(line);
    }
    const [dark, light] = [folder.read(pageOf()), folder.read(pageOf("-light"))];
    const body = (theme: string) => `<body class="iso" data-theme="${theme}">`;
    // A single boolean keeps whole pages out of a failure message. The inequality is needed
    // because `replace` returns its input when it finds nothing, so two equal pages without the
    // dark body tag would pass.
    expect(dark !== light && dark.replace(body("dark"), body("light")) === light).toBe(true);

    const figure = await open(pageOf(), { width: 360 });
    expect(await figure.readout()).toBe(readout);
    // Six frames at the default 30 a second. The readout is read before them, while the page's
    // clock still stands at zero.
    await figure.step(0.2);
    expect(await figure.ask("document.documentElement.scrollWidth")).toBeLessThanOrEqual(360);
    expect(await figure.ask(OUTSIDE_THE_VIEW)).toEqual([]);

    const lines = await folder.node(["scripts/lines.mjs", pageOf(), "--wait", "0", "--no-webgl"]);
    expect(lines.code, lines.stdout + lines.stderr).toBe(0);
  });
});
