"use client";
// Motion for figures that are written as components. It goes through references, so a running figure does not render.
import {
  type ReactNode,
  type RefObject,
  useCallback,
  useEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from "react";

const STILLNESS = "(prefers-reduced-motion: reduce)";
const MARGIN = "120px 0px";
/** A page that stalled goes on without a jump. */
const LONGEST_FRAME = 1 / 30;

export const asksForStillness = (): boolean =>
  typeof window !== "undefined" && window.matchMedia(STILLNESS).matches;

function watchStillness(changed: () => void) {
  const query = window.matchMedia(STILLNESS);
  query.addEventListener("change", changed);
  return () => query.removeEventListener("change", changed);
}

export const useStillness = (): boolean =>
  useSyncExternalStore(watchStillness, asksForStillness, () => false);

export function useInView(ref: RefObject<Element | null>): boolean {
  const [inView, setInView] = useState(false);
  const watch = useRef<{ element: Element; observer: IntersectionObserver } | null>(null);
  const stop = useCallback(() => {
    watch.current?.observer.disconnect();
    watch.current = null;
  }, []);
  // After every render: a reference can point to another element without anybody being told.
  useEffect(() => {
    const element = ref.current;
    if (element === (watch.current?.element ?? null)) return;
    stop();
    setInView(false);
    if (!element) return;
    const observer = new IntersectionObserver(
      (entries) => {
        if (watch.current?.observer === observer && ref.current === element)
          setInView(entries[entries.length - 1].isIntersecting);
      },
      { rootMargin: MARGIN },
    );
    watch.current = { element, observer };
    observer.observe(element);
  });
  useEffect(() => stop, [stop]);
  return inView;
}

export function Stage({ className, children }: { className?: string; children?: ReactNode }) {
  const ref = useRef<HTMLDivElement>(null);
  const inView = useInView(ref);
  return (
    <div ref={ref} className={className} data-inview={inView ? "" : undefined}>
      {children}
    </div>
  );
}

/** `anchor` goes on any element inside a plate; `say` writes that plate's readout. */
export function useReadout<Anchor extends Element = HTMLDivElement>() {
  const anchor = useRef<Anchor>(null);
  const say = useCallback((text: string) => {
    const readout = anchor.current?.closest(".iso-plate")?.querySelector("[data-readout]");
    if (readout && readout.textContent !== text) readout.textContent = text;
  }, []);
  return { anchor, say };
}

/** Calls `tick` on every frame until it answers false. The result starts a loop that has ended again. */
export function useLoop(tick: (dt: number, calm: boolean) => boolean, running: boolean): () => void {
  const latest = useRef(tick);
  const frame = useRef<number | null>(null);
  useEffect(() => {
    latest.current = tick;
  });
  const kick = useCallback(() => {
    if (frame.current !== null) return;
    let last: number | undefined;
    const step = (now: number) => {
      const dt = last === undefined ? 1 / 60 : Math.min((now - last) / 1000, LONGEST_FRAME);
      last = now;
      let goOn = false;
      try {
        goOn = latest.current(dt, asksForStillness());
      } finally {
        frame.current = goOn ? requestAnimationFrame(step) : null;
      }
    };
    frame.current = requestAnimationFrame(step);
  }, []);
  useEffect(() => {
    if (running) kick();
    return () => {
      if (frame.current !== null) cancelAnimationFrame(frame.current);
      frame.current = null;
    };
  }, [running, kick]);
  return kick;
}

/** One step toward a target, the same at every frame rate. */
export function follow(current: number, target: number, dt: number, seconds: number, calm = false): number {
  const next = current + (target - current) * (1 - Math.exp(-dt / seconds));
  return calm || Math.abs(target - next) < 1e-3 ? target : next;
}

export interface Spring {
  at: number;
  rate: number;
}

/** Moves the spring on, and answers whether it rests. A calm spring still moves, but does not overshoot. */
export function spring(
  state: Spring,
  target: number,
  dt: number,
  stiffness: number,
  damping: number,
  calm = false,
): boolean {
  const drag = calm ? 2 * Math.sqrt(stiffness) : damping;
  // A stiff spring flies off in long steps.
  const steps = Math.max(Math.ceil(dt * 240), 1);
  for (let i = 0; i < steps; i++) {
    state.rate += ((target - state.at) * stiffness - state.rate * drag) * (dt / steps);
    state.at += state.rate * (dt / steps);
  }
  const resting = Math.abs(target - state.at) < 5e-4 && Math.abs(state.rate) < 5e-4;
  if (resting) Object.assign(state, { at: target, rate: 0 });
  return resting;
}

export function useEased(target: number, seconds = 0.12): number {
  const [shown, setShown] = useState(target);
  const value = useRef(target);
  const kick = useLoop((dt, calm) => {
    value.current = follow(value.current, target, dt, seconds, calm);
    setShown(value.current);
    return value.current !== target;
  }, shown !== target);
  // A new target in the very render that reaches the old one leaves `running` as it was.
  useEffect(() => {
    if (value.current !== target) kick();
  }, [target, kick]);
  return shown;
}
