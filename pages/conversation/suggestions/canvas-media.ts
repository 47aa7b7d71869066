import { icon } from "../../markup";
import { chatList } from "../messages/pinning";

const COUNTED = [
  ["image", "张图片"],
  ["video", "段视频"],
  ["audio", "段音频"],
] as const;

/** Tells at the top of an empty conversation what the canvas already holds; without media the line goes. */
export function showCanvasMedia(media: readonly { kind: string }[]): void {
  const list = chatList();
  const known = list?.querySelector(".chat-canvas-media");
  const parts = COUNTED.flatMap(([kind, unit]) => {
    const count = media.filter((one) => one.kind === kind).length;
    return count > 0 ? `${count} ${unit}` : [];
  });
  if (parts.length === 0) {
    known?.remove();
    return;
  }
  const label = ["画布素材", ...parts].join(" · ");
  if (known?.textContent === label) return;
  const line = known ?? document.createElement("p");
  line.className = "chat-canvas-media";
  line.innerHTML = `${icon("layers")}<span>${label}</span>`;
  if (!known) list?.prepend(line);
}
