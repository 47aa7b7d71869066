// Playing the timeline: by the film's own clock where one is shown, else by the wall's.
import type { Clip } from "../../../common/quickcut/clips";
import { clipEnd } from "../../../common/quickcut/timeline";
import { clamp } from "../../../common/values";
import { releaseMedia } from "../../media-elements";
import { absSrc, clipsOn, element, state } from "../state";
import { scroller, updatePlayhead, xOf } from "../timeline/geometry";
import { activeSlot, isAtHand, loudness, PAST, pictureClip, playerOf, syncStage } from "./stage";

/**
 * A frame that comes late, as after the page was hidden, moves the playhead by at most this many
 * seconds of wall time.
 */
const LONGEST_TICK = 0.25;

let audioEntries: { clip: Clip; audio: HTMLAudioElement; started: boolean }[] = [];
let lastTick = 0;
let frame = 0;

/**
 * The last hundredth of a second counts as over, so no sound is begun for so short a rest.
 */
const isOver = (clip: Clip) => clipEnd(clip) <= state.playhead + 0.01;

function syncAudioDuringPlayback() {
  for (const entry of audioEntries) {
    const { clip, audio } = entry;
    if (isOver(clip)) releaseMedia(audio);
    else if (!entry.started && state.playhead >= clip.start - 0.02) {
      entry.started = true;
      // A sound may begin 0.02 s early; the floor of 0 then keeps it from starting before
      // `clip.in`. Begun late, it joins midway: start 4, in 1.5 and playhead 6 give 3.5.
      audio.currentTime = clip.in + Math.max(0, state.playhead - clip.start);
      audio.play().catch(() => undefined);
    }
  }
  audioEntries = audioEntries.filter(({ clip }) => !isOver(clip));
}

/** The sounds begin anew at the playhead; while nothing plays they end. */
export function restartAudio(): void {
  for (const { audio } of audioEntries) releaseMedia(audio);
  const due = state.playing
    ? clipsOn("a1").filter((clip) => clip.kind === "audio" && !clip.muted && !isOver(clip))
    : [];
  audioEntries = due.map((clip, index) => ({
    clip,
    audio: new Audio(absSrc(clip.src, `sound-${index}`)),
    started: false,
  }));
  followVolume();
  syncAudioDuringPlayback();
}

export function followVolume(): void {
  for (const { clip, audio } of audioEntries) audio.volume = loudness(clip);
  syncStage();
}

function setPlaying(isOn: boolean) {
  state.playing = isOn;
  // A tick still waiting would otherwise run beside the one that `play` asks for.
  cancelAnimationFrame(frame);
  element("play").classList.toggle("is-playing", isOn);
  element("play").ariaLabel = isOn ? "暂停" : "播放";
  restartAudio();
}

export function pause(): void {
  if (!state.playing) return;
  setPlaying(false);
  // `present` starts a player but pauses none, so the pause is made here.
  activeSlot()?.video.pause();
}

/**
 * The shown film's position is turned back into timeline time: start 10, in 2 and a film at 3.5
 * give 11.5. Without a film at hand the wall's step is added.
 */
function advanced(wallStep: number): number {
  const clip = pictureClip();
  const slot = playerOf(clip);
  if (!clip || !slot || slot.video.paused || !isAtHand(slot)) return state.playhead + wallStep;
  const { currentTime } = slot.video;
  // Never before the clip's own start, where the clip before it would take the stage again.
  return currentTime >= clip.out - 0.025
    ? clipEnd(clip) + PAST
    : clip.start + Math.max(0, currentTime - clip.in);
}

function tick(now: number) {
  state.playhead = Math.min(state.duration, advanced(clamp((now - lastTick) / 1000, 0, LONGEST_TICK)));
  lastTick = now;
  updatePlayhead();
  // Returning here ends the loop, as no further frame is asked for.
  if (state.playhead >= state.duration) return pause();
  syncAudioDuringPlayback();
  syncStage();
  const { scrollLeft, clientWidth } = scroller;
  const x = xOf(state.playhead);
  if (x > scrollLeft + clientWidth - 40 || x < scrollLeft) scroller.scrollLeft = x - clientWidth / 4;
  frame = requestAnimationFrame(tick);
}

function play() {
  if (state.duration <= 0.05) return;
  // The rewind comes first, so that `restartAudio` picks the sounds due from 0.
  if (state.playhead >= state.duration - 0.03) seek(0);
  setPlaying(true);
  lastTick = performance.now();
  frame = requestAnimationFrame(tick);
}

export const togglePlay = () => (state.playing ? pause() : play());

export function seek(time: number): void {
  state.playhead = clamp(time, 0, state.duration);
  updatePlayhead();
  // The sync inside `restartAudio` is a normal one and tolerates drift, so the exact one is asked
  // for here.
  syncStage("exact");
  restartAudio();
}
