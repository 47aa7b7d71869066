// A small React page around a component figure, bundled from the built files as a user's bundler would.
import { fileURLToPath } from "node:url";
import { build } from "esbuild";
import { pageHtml, type Theme } from "../kit/iso-kit";
import type { kitFolder } from "./folder.fixture";

const PACKAGES = fileURLToPath(new URL("../../../node_modules", import.meta.url));

/** Writes `<name>-<theme>.html` into the folder and answers that name. `entry` is "figure.mjs", or its source. */
export async function writeHost(
  folder: Pick<ReturnType<typeof kitFolder>, "root" | "write">,
  name: string,
  component: string,
  { theme = "dark" as Theme, entry = "figure.mjs" } = {},
) {
  // The development build in strict mode complains of bad keys and properties, and mounts everything twice.
  const contents = `
    import { createElement, StrictMode } from "react";
    import { flushSync } from "react-dom";
    import { createRoot } from "react-dom/client";
    import { ${component} } from "./examples/${name}/${entry}";
    window.root = createRoot(document.querySelector("#root"));
    flushSync(() => root.render(createElement(StrictMode, null, createElement(${component}))));`;
  const { outputFiles } = await build({
    stdin: { contents, resolveDir: folder.root },
    bundle: true,
    write: false,
    outdir: folder.root,
    jsx: "automatic",
    // Or React advertises its tools on the console.
    banner: { js: "window.__REACT_DEVTOOLS_GLOBAL_HOOK__ = { isDisabled: true };" },
    nodePaths: [PACKAGES],
    define: { "process.env.NODE_ENV": '"development"' },
  });
  const [script, style] = outputFiles.map(({ text }) => text);
  const page = `${name}-${theme}.html`;
  folder.write(
    page,
    pageHtml({ title: name, theme, body: `<style>${style}</style><div id="root"></div>`, script }),
  );
  return page;
}
