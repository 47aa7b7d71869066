// The burn, from arming to cold. It knows nothing of the page.
import { burst, settle, smooth } from "../../../kit/gl";
import { clamp } from "../../shared/numbers";
import type { Data } from "../build";

/** Seconds of burn time: the preburners light, and the main stage starts. */
const [VENT, MAIN] = [0.7, 1.25];
/** How long the main stage lasts. */
const [STEADY, TOUR_BURN] = [9, 4.2];
/**
 * A share of full pressure: of 300 bar it makes 39.
 */
const PREBURNER_PC = 0.13;
/**
 * Far enough back that an event which has not happened counts as long over.
 */
const NEVER = -99;

const whole = (value: number) => Math.round(value).toLocaleString("en-US");
const glide = () => ({ x: 0, v: 0 });

/**
 * `on`, `armed`, `t` and `stopping` together tell the phase: armed, venting up to 0.7 s,
 * preburners up to 1.25 s, main stage up to `stopAt`, then shutdown until the pressure is gone.
 */
export class Burn {
  on = false;
  /** Ignited, and waiting for the engine to close. */
  armed = false;
  /**
   * It keeps its value when the burn ends, since live.ts reads it just after the last step.
   */
  byTour = false;
  /**
   * Burn time in seconds: -1 when cold, and held at 0 while armed.
   */
  private t = -1;
  private stopAt = 0;
  /** The burn time at which shutdown began. */
  private stopping: number | null = null;
  /** The chamber's pressure as a share of full. */
  private pc = 0;
  private pcRate = 0;
  private glow = 0;
  private glowStop: { glow: number; onset: number; pc: number } | null = null;
  private popped = false;
  private mainAt = NEVER;
  private popAt = NEVER;
  private glides = {
    hue: glide(),
    pre: glide(),
    vent: glide(),
    smoke: glide(),
    reach: glide(),
    splash: glide(),
  };

  constructor(private data: Pick<Data, "chamberBar" | "vacuumTf" | "backTf" | "plumeLength">) {}

  ignite(byTour: boolean) {
    Object.assign(this, {
      on: true,
      armed: true,
      byTour,
      t: 0,
      stopping: null,
      glowStop: null,
      popped: false,
    });
    // The tour's burn ends at 5.45 s, any other at 10.25 s.
    this.stopAt = MAIN + (byTour ? TOUR_BURN : STEADY);
  }

  shutdown() {
    // `step` calls this on every frame past `stopAt`, so the first time has to stand; otherwise
    // the wait counted from it would never run out.
    if (this.on) this.stopping ??= this.t;
  }

  private get lit() {
    return this.on && !this.armed && this.stopping === null;
  }

  /** One frame. `home`: every piece is in its place. */
  step(dt: number, clock: number, calm: boolean, home: boolean) {
    if (this.armed && home) {
      this.armed = false;
      // A calm page skips the start-up and begins at 1.75 s, in the main stage.
      if (calm) this.t = MAIN + 0.5;
    }
    const before = this.t;
    if (this.on && !this.armed) this.t += dt;
    if (this.t >= this.stopAt) this.shutdown();
    // Comparing the time before and after the frame catches the crossing into the main stage once,
    // however long the frame was.
    if (this.lit && !calm && before < MAIN && this.t >= MAIN) this.mainAt = clock;
    // The order matters: the glides read the new pressure, and the glow reads both.
    this.stepPressure(dt, calm);
    this.stepGlides(dt, calm);
    this.stepGlow(calm);
    if (this.stopping === null) return;
    if (!this.popped && this.pc < 0.2 && !calm) [this.popped, this.popAt] = [true, clock];
    // The pressure must be gone and at rest, and 0.9 s must have passed. The glides are not reset,
    // so smoke can thin out after `on` has turned false.
    if (this.pc < 0.003 && Math.abs(this.pcRate) < 0.01 && this.t - this.stopping > 0.9) {
      Object.assign(this, { on: false, t: -1, stopping: null, pc: 0, pcRate: 0, glow: 0, glowStop: null });
    }
  }

  private stepPressure(dt: number, calm: boolean) {
    const target = !this.lit || this.t < VENT ? 0 : this.t < MAIN ? PREBURNER_PC : 1;
    if (calm) return void Object.assign(this, { pc: target, pcRate: 0 });
    const k = this.stopping !== null ? 16 : target > PREBURNER_PC ? 20 : 64;
    // Twice the root of the stiffness is critical damping, so pressure climbs without overshoot:
    // 16 for a stiffness of 64. Shutdown's 8.2 lies just above its critical 8.
    const c = this.stopping !== null ? 8.2 : 2 * Math.sqrt(k);
    // Four short steps keep the stiff spring steadier when a frame is long.
    for (let step = 0; step < 4; step++) {
      this.pcRate += (((target - this.pc) * k - this.pcRate * c) * dt) / 4;
      this.pc = clamp(this.pc + (this.pcRate * dt) / 4);
    }
  }

  private stepGlides(dt: number, calm: boolean) {
    const { lit, t, pc, glides } = this;
    const early = lit && t < MAIN;
    const aim = (name: keyof typeof glides, target: number | boolean, seconds: number) =>
      settle(glides[name], Number(target), dt, seconds, calm);
    aim("hue", lit && pc > 0.2, lit ? 0.32 : 0.5);
    aim("pre", lit && t > VENT && t < MAIN + 0.1, early ? 0.06 : 0.12);
    aim("vent", early, early ? 0.16 : 0.24);
    // The flame grows in two stages. At the preburners' 0.13 the first term is full and the second
    // has not begun, so it reaches 72; the rest comes with main-stage pressure.
    const longest = this.data.plumeLength + 60;
    aim(
      "reach",
      72 * smooth(0, 0.12, pc) + (longest - 72) * smooth(0.16, 0.75, pc),
      this.stopping !== null ? 0.12 : 0.07,
    );
    // It reads the `reach` settled just above, so the splash waits until the flame is long enough.
    aim("splash", smooth(0.35, 0.9, pc) * smooth(130, 180, glides.reach.x), 0.16);
    aim("smoke", lit && t > MAIN + 0.4, lit ? 0.9 : 1.8);
  }

  private stepGlow(calm: boolean) {
    const onset = smooth(0, 0.1, this.pc);
    if (this.stopping !== null && !calm) {
      // The warm flame is the brighter one; a dying engine must not flare up as it turns warm.
      const stop = (this.glowStop ??= {
        glow: this.glow,
        onset: Math.max(onset, 0.001),
        pc: Math.max(this.pc, 0.001),
      });
      // Both factors are capped at 1, so the glow cannot pass its value at shutdown. From full
      // pressure, a fall to a quarter halves it.
      this.glow = stop.glow * Math.min(1, onset / stop.onset) * Math.sqrt(Math.min(1, this.pc / stop.pc));
    } else this.glow = this.on ? onset * (1.15 - 0.15 * this.glides.hue.x) : 0;
  }

  /** What the readout and the live region say while it is on. */
  texts(): [readout: string, phase: string] {
    const { chamberBar, vacuumTf, backTf } = this.data;
    const bar = `${whole(this.pc * chamberBar)} bar`;
    if (this.armed) return ["closing up · arming", "arming"];
    if (this.stopping !== null) return [`shutdown · ${this.pc > 0.01 ? bar : "purging"}`, "shutdown"];
    if (this.t < VENT) return ["chill-down · venting", "chill-down, venting"];
    if (this.t < MAIN) return [`spin-up · preburners lit · ${bar}`, "preburners lit"];
    // Thrust is the vacuum figure scaled by pressure, less a fixed back-pressure term, and is held
    // at 0 when that term is larger.
    return [`Pc ${bar} · ${whole(Math.max(0, vacuumTf * this.pc - backTf))} tf`, "main stage"];
  }

  /** How it looks at this moment. */
  look(clock: number, calm: boolean) {
    const { pc } = this;
    const { hue, pre, vent, smoke, reach, splash } = this.glides;
    // Ages are taken from the page's clock, not from burn time, which returns to -1 when the burn
    // ends.
    const sinceMain = clock - this.mainAt;
    const sincePop = this.popAt < 0 ? -1 : clock - this.popAt;
    const flare = (age: number, rise: number, fall: number) => (calm ? 0 : burst(age, rise, fall));
    const [flash, shock] = [flare(sinceMain, 0.08, 0.13), flare(sinceMain, 0.05, 0.12)];
    // The ring starts 0.08 s after the shock, and `uRingR` subtracts the same delay; at 0.18 s its
    // radius is 60.
    const [ring, pop] = [flare(sinceMain - 0.08, 0.08, 0.16), flare(sincePop, 0.09, 0.2)];
    const shake = 3.2 * shock;
    const hum = calm ? 0 : 0.32 * pc * smooth(0.02, 0.12, pc);
    const jitter = [
      Math.sin(91 * clock) * hum + Math.sin(53 * clock) * shake,
      0.7 * Math.cos(77 * clock) * hum + Math.cos(61 * clock) * shake,
    ];
    const preGlow = pre.x * smooth(0, 0.05, pc);
    const veiled = Math.max(smoke.x, vent.x, shock) > 0.001;
    // A still picture has no waves, and their radii would make every frame a new one.
    const [mainAge, popAge] = calm ? [0, 0] : [sinceMain, sincePop];
    return {
      jitter,
      shake,
      flash,
      veiled,
      active: veiled || Math.max(pc, pre.x, flash, ring, pop) > 0.001 || (sinceMain > 0 && sinceMain < 0.6),
      rim: clamp(0.85 * pc + 0.45 * preGlow + 0.6 * flash + 0.7 * pop),
      deckGlow: clamp(0.9 * pc * splash.x + 0.5 * flash + 0.12 * preGlow + 0.25 * pop),
      uniforms: {
        uJit: jitter,
        uPc: pc,
        uHue: hue.x,
        uGlow: this.glow,
        uPre: pre.x,
        uVent: vent.x,
        uSmoke: smoke.x,
        uReach: reach.x,
        uSplash: splash.x,
        uFlash: flash,
        uShockA: shock,
        uRingA: ring,
        uPop: pop,
        uShockR: 26 + 900 * Math.max(0, mainAge),
        uRingR: 600 * Math.max(0, mainAge - 0.08),
        uPopR: 24 + 70 * (1 - Math.exp(-Math.max(0, popAge) / 0.25)),
      },
    };
  }
}

export type Look = ReturnType<Burn["look"]>;
