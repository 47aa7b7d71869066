import type { DraftPlan, PlanDraft } from "../../../../common/planning/plan-draft";
import type { ShotSchedule } from "../../../../common/planning/shot-schedule";
import type { IconName } from "../../../markup";

/** What a planner adds to the plan panel. The rows are markup and are asked for at every drawing. */
export interface PlanFlow<Plan extends DraftPlan = DraftPlan> {
  /** Changed in place by the panel, and by the flow's own controls. */
  draft: PlanDraft<Plan>;
  /** Its address. What the user has changed of its plan is there at the next start, until the plan is laid. */
  film: string;
  /** What else is decided in the panel, and kept alike. */
  choices?: object;
  title: string;
  icon: IconName;
  unit: "镜" | "段";
  /** In front of the length; "原片" without it. */
  lengthName?: string;
  /** One line about what was heard and seen. */
  note: string;
  /** What confirming costs. */
  cost: string;
  /** Above and below the note. Mark what never changes `data-own`, and it stays as the user left it. */
  controls?(): string;
  remarks?(): string;
  /** Below the shots. While `isBlocked` nothing can be confirmed. */
  check?(): { markup: string; isBlocked: boolean };
  /** Nothing for the usual one. */
  confirmLabel?(): string | undefined;
  /** Connects the flow's own controls, once. */
  listen?(body: HTMLElement, redraw: () => void): void;
  /** Why the plan cannot be confirmed; the panel stays. */
  refusal?(dialogues: string[]): string | undefined;
  /** The panel has closed by then. Answers whether the plan has become a group. */
  build(confirmed: ConfirmedPlan<Plan>): Promise<boolean | undefined>;
}

export interface ConfirmedPlan<Plan extends DraftPlan = ShotSchedule> {
  plan: Plan;
  /** One trimmed line a shot. */
  dialogues: string[];
}

/** `lines` take the place of what was heard, empty ones too. */
export function draftOf(schedule: ShotSchedule, lines: (string | undefined)[] = []): PlanDraft<ShotSchedule> {
  const { shots, total, strategy, ...limits } = schedule;
  const plan = { ...schedule, shots: shots.map((shot, at) => ({ ...shot, text: lines[at] ?? shot.text })) };
  return { ...limits, plan };
}
