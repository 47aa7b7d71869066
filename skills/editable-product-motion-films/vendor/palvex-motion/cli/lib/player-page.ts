/*
 * Builds the whole HTML page that plays one film: a stage with an iframe, a cover over it that
 * takes clicks, a message panel and a bar of controls. The film comes either as its full text or
 * as an address, and the page carries it in one of two places: text goes into the om-film element,
 * an address onto the iframe as data-address. The player script is read from the engine's folder
 * at each call and inlined last, so the elements it looks up already exist when it runs.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { escapeHtml, scriptJson } from "../../../../../_shared/in-page";
import { scriptElement } from "./composition";

/**
 * The stage's transform origin is its top left corner, because the player works out its translate
 * and scale from there.
 */
const STYLE = `
html, body { height: 100%; margin: 0; overflow: hidden; background: #101114; color: #eceef2; font: 13px system-ui, sans-serif }
#area { position: absolute; inset: 0 0 44px; overflow: hidden }
#stage { position: absolute; top: 0; left: 0; transform-origin: 0 0 }
#film { display: block; border: 0; background: #fff }
#cover, #message { position: absolute; inset: 0 }
#cover { cursor: pointer }
#message:not([hidden]) { display: grid; place-items: center; padding: 24px; background: #101114d9; font-size: 16px }
#bar { position: absolute; inset: auto 0 0; display: flex; align-items: center; gap: 10px; height: 44px; padding: 0 8px; background: #1b1d22 }
button { display: grid; place-items: center; width: 32px; height: 32px; padding: 0; border: 0; background: none; color: inherit; cursor: pointer }
svg { width: 20px; fill: currentColor; stroke: currentColor; stroke-width: 1.6; stroke-linecap: round; stroke-linejoin: round }
.on > :first-child, button:not(.on) > :last-child { display: none }
#track { flex: 1; height: 4px; padding: 14px 0; background: #3a3e48 content-box; cursor: pointer; touch-action: none }
#fill { width: 0; height: 100%; background: #eceef2 }
#time { font-variant-numeric: tabular-nums; white-space: nowrap }`;

const SPEAKER = "M3 10v4h3l5 4V6l-5 4z";
/**
 * Each path becomes its own svg, and the order matters: STYLE shows the first while the button
 * lacks the class "on" and the last while it has it. So play comes before pause, and the
 * crossed-out speaker before the sounding one.
 */
const icons = (...paths: string[]) =>
  paths.map((d) => `<svg viewBox="0 0 24 24"><path d="${d}"/></svg>`).join("");

interface Player {
  title: string;
  width: number;
  height: number;
  /**
   * Ends up as a bare data-autoplay attribute on the body; the player tests its presence, not its
   * value.
   */
  autoplay: boolean;
  /** The film's whole page, or where it is served. */
  film: { html: string } | { address: string };
}

export function playerPage(engine: string, { title, width, height, autoplay, film }: Player): string {
  const address = "address" in film ? ` data-address="${escapeHtml(film.address)}"` : "";
  // A film's page has script elements of its own, so it travels as JSON in an element the browser
  // does not run. The player parses it back into the iframe's srcdoc.
  const payload =
    "html" in film ? `<script id="om-film" type="application/json">${scriptJson(film.html)}</script>` : "";
  return `<!doctype html>
<html lang="zh-CN">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<link rel="icon" href="data:,">
<title>${escapeHtml(title)}</title>
<style>${STYLE}</style>
</head>
<body${autoplay ? " data-autoplay" : ""}>
<div id="area">
<div id="stage"><iframe id="film" title="${escapeHtml(title)}" allow="autoplay" width="${width}" height="${height}"${address}></iframe></div>
<div id="cover"></div>
<div id="message" role="alert" hidden></div>
</div>
<div id="bar">
<button id="play" aria-label="播放/暂停">${icons("M8 5v14l11-7z", "M7 5h3v14H7zM14 5h3v14h-3z")}</button>
<div id="track"><div id="fill"></div></div>
<span id="time">0:00.0 / 0:00.0</span>
<button id="sound" aria-label="声音">${icons(`${SPEAKER}M16 9l5 6M21 9l-5 6`, `${SPEAKER}M15.5 9.5v5M19.5 7v10`)}</button>
</div>
${payload}
${scriptElement(readFileSync(join(engine, "runtime/player.js"), "utf8"))}
</body>
</html>
`;
}
