import type { KelvoDesktop } from "../../common/channels";
import type { ViralTemplate } from "../../common/records/viral";
import type { Markup } from "../html";
import type { Replica } from "../shell/replica";

export type WorkshopTask = "library" | "deconstruct" | "studio";

/** What the three tabs share. */
export interface Workshop {
  shell: Replica;
  bridge: KelvoDesktop;
  /** Draws the shown tab as its state is now; does nothing while the page is hidden. */
  render(): void;
  /** Shows a tab, from wherever the user is. */
  enterWorkshop(task: WorkshopTask): void;
  /** Turns to a tab; whoever has gone to another page stays there. */
  openWorkshopTask(task: WorkshopTask): void;
  /** Moves the keyboard to an element, and brings another (or the same) into view. */
  focus(id: string, reveal?: string): void;
  toast(text: string): void;
  warn(text: string): void;
  /** Tells of a failure, and answers its message. */
  fail(error: unknown, otherwise: string): string;
}

export interface Tab {
  markup(): Markup;
  /** By `data-act`. */
  actions: Record<string, (value: string) => unknown>;
  /** By `data-field`; they hear every keystroke, a number only when it is whole. */
  fields: Record<string, (value: string, at: number) => unknown>;
  /** The user has left a field that was changed. */
  committed?(field: string): void;
  /** Files that were dropped on a `data-drop` region. */
  dropped?(paths: string[]): unknown;
  opened?(): void;
}

/** How the other tabs hand a template to the studio. */
export interface TemplateTaker {
  /** `done` is said once the studio has taken the template; else it says why not. */
  applyTemplate(template: ViralTemplate, done: string): Promise<void>;
  /** Its source is being cut. */
  isTaking(template: ViralTemplate): boolean;
}
