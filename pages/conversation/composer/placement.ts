import type { PickerKind } from "../../shell/state";

/** To the window's edges, and to its title bar. */
const EDGE = 12;
const TITLE_BAR = 40;
const LEAST_HEIGHT = 240;
/** While something is typed, its text must stay in sight. */
const LEAST_WHILE_TYPING = 160;
const THINKING_WIDTH = 232;

interface Box {
  left: number;
  right: number;
  width?: number;
  top: number;
  bottom: number;
  maxHeight: number;
}

type Edges = Pick<DOMRect, "left" | "right" | "top">;

/** Where a picker stands: in pixels from the window's edges, above the composer that opened it if there is room. */
export function pickerBox(
  kind: PickerKind,
  { trigger, host }: { trigger: Edges & Pick<DOMRect, "bottom">; host: Edges },
  [width, height]: [width: number, height: number],
  typing = false,
): Partial<Box> {
  if (kind === "thinking") {
    const left = Math.max(EDGE, Math.min(trigger.right - THINKING_WIDTH, width - THINKING_WIDTH - EDGE));
    return { width: THINKING_WIDTH, left, bottom: Math.max(EDGE, height - trigger.top + 8) };
  }
  const isMention = kind === "mention";
  const least = typing ? LEAST_WHILE_TYPING : LEAST_HEIGHT;
  const room = host.top - TITLE_BAR - 10;
  const below = height - trigger.bottom - EDGE;
  const isBelow = typing && room < LEAST_HEIGHT && below > room;
  const maxHeight = Math.min(isMention ? 520 : 560, Math.max(least, room), height - TITLE_BAR - EDGE);
  // Where there is too little room above, it covers part of the composer and not the title bar.
  const bottom = Math.max(EDGE, Math.min(height - host.top + 10, height - TITLE_BAR - maxHeight));
  const upright = isBelow ? { top: trigger.bottom, maxHeight: below } : { bottom, maxHeight };
  if (isMention) {
    return { left: Math.max(EDGE, host.left), right: Math.max(EDGE, width - host.right), ...upright };
  }
  const wanted = Math.min(kind === "skill" ? 502 : 506, width - 2 * EDGE);
  const left = Math.max(EDGE, Math.min(host.left, width - wanted - EDGE));
  return { width: wanted, left, ...upright };
}

export function placePicker(
  popover: HTMLElement,
  kind: PickerKind,
  trigger: HTMLElement | null,
  host: HTMLElement | null,
): void {
  if (!trigger || !host) return;
  const places = { trigger: trigger.getBoundingClientRect(), host: host.getBoundingClientRect() };
  const typing = trigger instanceof HTMLTextAreaElement;
  const box = pickerBox(kind, places, [window.innerWidth, window.innerHeight], typing);
  popover.removeAttribute("style");
  for (const [side, value] of Object.entries(box)) {
    popover.style.setProperty(side.replace("maxHeight", "max-height"), `${Math.round(value)}px`);
  }
}
