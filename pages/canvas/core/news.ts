/** A toast above something reaches down to here; what stands higher sends it to the window's edge. */
const NEWS_END = 116;

/** News must not cover what is being written or set. `top` is where that stands in the canvas; nothing when it closes. */
export function keepNewsClear(of: "card" | "panel", top?: number) {
  const region = document.getElementById("toastRegion");
  region?.classList.toggle(`is-above-${of}`, top !== undefined);
  if (top !== undefined) region?.classList.toggle("is-at-top", top < NEWS_END);
}
