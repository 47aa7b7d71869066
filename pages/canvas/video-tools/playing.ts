/*
 * Gives the canvas a method that plays a node's film in a full window and hands the position
 * reached back to the film on the canvas when that window closes.
 */
import { html } from "../../html";
import { type Canvas, extend } from "../core/canvas";
import type { CanvasNode } from "../core/types";
import { openFullWindow } from "../toolbar/full-window";

declare module "../core/canvas" {
  interface Canvas {
    /** Plays a node's film over the whole window, from where it stands. */
    openVideoFullscreen(node: CanvasNode): void;
  }
}

export function installFilmPlaying(canvas: Canvas) {
  extend(canvas, {
    openVideoFullscreen(node) {
      const film = canvas.nodeElement(node.id)?.querySelector("video");
      film?.pause();
      const src = canvas.mediaAddress(node.src);
      const { host } = openFullWindow({
        label: node.title || "视频",
        closeLabel: "关闭播放",
        body: html`<video src="${src}" controls autoplay playsinline></video>`,
        // `player` gets its value after `openFullWindow` returns, so this must not run during that
        // call.
        closed() {
          if (film) film.currentTime = player.currentTime;
        },
      });
      const player = host.querySelector("video") as HTMLVideoElement;
      // Without a film element on the canvas, playing starts at 0.
      player.currentTime = film?.currentTime ?? 0;
    },
  });
}
