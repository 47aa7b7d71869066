// The plate, which has controls under its stage and a list of parts for a legend.
import type { AuditItem } from "../../kit/audit";
import { figureSvg, groupSvg } from "../../kit/iso-kit";
import { LIP } from "./drawing/core";
import { deck } from "./drawing/deck";
import { H, ORDER, PIECES, W } from "./drawing/scene";
import { TEXTS } from "./page/texts";

export const NAME = "Staged-combustion engine";

/**
 * The keys named here are handled in live.ts, so the two must change together.
 */
const STAGE_LABEL = `${NAME} on a test stand. Hover or use the arrow keys to take the engine apart part by part; press I or the Ignite button to fire it, Escape to put it back together.`;
/**
 * It labels the back drawing but describes the whole engine, because the layers above that drawing
 * are hidden from assistive technology.
 */
const DESCRIPTION =
  "A staged-combustion engine hangs nozzle down from a vertical test stand. The deck stands on feet and carries a flame cone, a deluge ring and two columns; their crosshead holds a load cell and two gimbal actuators. Below the gimbal follow the oxygen turbopump, the oxygen-rich preburner, the injector and main chamber, and the bell nozzle with its cooling manifold. The methane turbopump and its fuel-rich preburner hang on the right, joined by the hot-gas manifold. Around them run a downcomer, ducts, sense lines and the harness of the engine controller.";
/**
 * The 300 bar and 230 tf also stand in the phrases of `PIECES`, as plain text that has to be kept
 * in step by hand.
 */
const CAPTION =
  "A full-flow staged-combustion engine: liquid oxygen and methane at a mixture ratio of 3.6, 300 bar in the main chamber, 230 tf at sea level, 1,630 kg dry. Every drop of oxygen passes through an oxygen-rich preburner that spins the oxygen pump, and every drop of methane through a fuel-rich preburner that spins the methane pump; the two hot gases meet in the main chamber, which has no igniter of its own. The load cell above the gimbal reads the thrust while it burns.";

/**
 * The attributes carry what the page needs to move an item: its piece, its depth key and its
 * offset, so that [98, 8, 44] becomes "98.0,8.0,44.0". `ride` is passed as false when the item
 * moves with its own piece.
 */
const itemSvg = ({ svg = "", piece, ride, key, move }: AuditItem, index: number) =>
  groupSvg(svg, {
    class: "it",
    "data-piece": piece,
    "data-ride": ride !== piece && ride,
    "data-k": key.toFixed(2),
    "data-m": move.map((by) => by.toFixed(1)).join(),
    "data-i": index,
  });

/**
 * Each layer has the same view box, so one set of drawing coordinates fits them all.
 */
const layer = (name: string, body: string) =>
  `<svg class="iso-svg ${name}" viewBox="0 0 ${W} ${H}" aria-hidden="true">${body}</svg>`;

export function figureHtml(items: readonly AuditItem[]) {
  // The list is copied because sorting works in place and the caller's is read-only. Low keys come
  // first and are painted over by later ones; `data-i` is the place in this sorted order.
  const engine = [...items].sort((a, b) => a.key - b.key).map(itemSvg);
  // Numbers run from 01 for the gimbal to 11 for the nozzle. The stand is missing from `ORDER` and
  // so gets no button.
  const parts = ORDER.map(
    (piece, i) =>
      `<button type="button" class="rp-part" data-part="${piece}"><span class="rp-num">${String(i + 1).padStart(2, "0")}</span>${PIECES[piece].name}</button>`,
  );
  // Order in the stage is paint order: deck, plume, engine, glowing rim, veil, flash. live.ts
  // finds its elements by these classes and data attributes, so renaming one breaks the page.
  return `<figure class="iso-figure rp"><div class="iso-plate">
<div class="iso-plate-corners" aria-hidden="true">
<span class="iso-plate-corner" data-corner="fig">Fig 1</span>
<span class="iso-plate-corner" data-corner="title">${NAME} · test stand</span>
<span class="iso-plate-corner" data-corner="readout" data-readout>${TEXTS.cold}</span>
</div>
<div class="rp-stage" tabindex="0" role="slider" aria-valuemin="0" aria-valuemax="${ORDER.length}" aria-valuenow="0" aria-valuetext="${TEXTS.assembled}" aria-label="${STAGE_LABEL}">
${figureSvg({ width: W, height: H, label: DESCRIPTION, className: "rp-back", body: deck() })}
<canvas class="rp-plume" aria-hidden="true"></canvas>
${layer("rp-front", groupSvg(engine, { class: "rp-engine" }))}
${layer("rp-glow", `<g class="rp-glow-g"><path class="rp-rim rp-rim-soft" d="${LIP}"/><path class="rp-rim" d="${LIP}"/></g>`)}
<canvas class="rp-veil" aria-hidden="true"></canvas>
<div class="rp-flash"></div>
</div>
<div class="rp-controls">
<button type="button" class="rp-fire" data-fire><span class="rp-lamp" aria-hidden="true"></span><span data-fire-label>${TEXTS.ignite}</span></button>
<span class="rp-hint">${TEXTS.hover}</span>
<span class="rp-live" data-live aria-live="polite"></span>
</div></div>
<figcaption class="iso-legend"><span class="rp-parts">${parts.join("")}</span><span class="iso-caption">${CAPTION}</span></figcaption>
</figure>`;
}
