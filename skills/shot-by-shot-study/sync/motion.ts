// How the list scrolls and its bar moves, as timed commands: ffmpeg takes no expression of a whole film's length.
import { ascending, round2 } from "../study/numbers";
import type { PanelMeasure, Row } from "./layout";

export interface TimedShot {
  id: string;
  start: number;
  end: number;
}

export interface MotionCommand {
  time: number;
  target: string;
  command: "y";
  arg: string;
}

export interface MotionOrder extends Omit<PanelMeasure, "panel"> {
  shots: TimedShot[];
  easeSeconds?: number;
  anchorRow?: number;
  panelHeight?: number;
}
export type MotionPlan = ReturnType<typeof motionPlan>;

export const EASE_SECONDS = 0.45;

export const round4 = (value: number) => Math.round(value * 10_000) / 10_000;

/** No ease outlasts its shot, and none is 0: ffmpeg divides by it. */
export const easeOf = (shot: TimedShot, easeSeconds: number) =>
  Math.max(0.001, Math.min(easeSeconds, shot.end - shot.start));

/** The row on which the current shot is pinned, and how far below the first it lies. */
export function anchorOf(rows: Row[], anchorRow: number) {
  const slot = Math.max(0, Math.min(rows.length - 1, Math.round(anchorRow)));
  return { slot, anchor: rows.length > 0 ? rows[slot].top - rows[0].top : 0 };
}

export function ramp(from: number, to: number, start: number, ease: number): string {
  const [a, b] = [round4(from), round4(to)];
  if (a === b) return String(a);
  return `clip(${a}+${round4(b - a)}*(t-${round4(start)})/${round4(ease)},${Math.min(a, b)},${Math.max(a, b)})`;
}

/** A crop keeps the height that it was made with, so there is one bar for each row height; the idle ones are parked. */
export function motionPlan(order: MotionOrder) {
  const { shots, rows, view, content, easeSeconds = EASE_SECONDS, anchorRow = 1, panelHeight = 0 } = order;
  const { slot, anchor } = anchorOf(rows, anchorRow);
  const maxOffset = Math.max(0, content - view.height);
  const bands = [...new Set(rows.map((row) => row.height))].sort(ascending);
  const tallest = Math.max(0, ...bands);
  const parkY = Math.max(panelHeight, view.y + view.height + tallest) + 10;

  const places = shots.map((shot) => {
    const { top = 0, height = 0 } = rows.find((row) => row.id === shot.id) ?? {};
    const offset = Math.min(maxOffset, Math.max(0, top - anchor));
    return { top, height, offset, band: Math.max(0, bands.indexOf(height)) };
  });

  const commands = shots.flatMap((shot, index): MotionCommand[] => {
    const [place, before] = [places[index], places[Math.max(0, index - 1)]];
    const start = Number(shot.start);
    const ease = easeOf(shot, easeSeconds);
    const offset = ramp(before.offset, place.offset, start, ease);
    const top = ramp(before.top, place.top, start, ease);
    const lowest = round2(Math.max(view.y, view.y + view.height - place.height));
    const move = (target: string, arg: string, time = start): MotionCommand => ({
      time: round4(time),
      target,
      command: "y",
      arg,
    });
    const parked = [...bands.keys()]
      .filter((band) => band !== place.band)
      .map((band) =>
        move(`overlay@band${band}`, String(round2(parkY)), band === before.band ? start + ease : start),
      );
    return [
      move("crop@win", offset),
      move(`crop@band${place.band}`, top),
      move(`overlay@band${place.band}`, `clip(${view.y}+(${top})-(${offset}),${round2(view.y)},${lowest})`),
      ...parked,
    ];
  });

  const { offset = 0, top = 0, band = 0 } = places[0] ?? {};
  const initial = { offset, top, screenY: view.y + top - offset, band };
  return {
    commands,
    bands,
    parkY,
    initial,
    rowHeight: Math.max(1, tallest),
    maxOffset,
    anchor,
    anchorRow: slot,
    easeSeconds,
  };
}

export const commandFile = (commands: MotionCommand[]) =>
  commands
    .map(({ time, target, command, arg }) => `${round4(time)} ${target} ${command} '${arg}';`)
    .join("\n");
