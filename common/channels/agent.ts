import type {
  AgentEvent,
  AgentRefusal,
  AgentRunRequest,
  AgentRunSummary,
  QuestionAnswer,
} from "../records/agent";
import type { Fields } from "../values";
import { call, event } from "./define";

/** How the conversation pane runs the agent; part of the bridge's gateway group. */
export const agent = {
  /** Answers when the run has ended. */
  runAgent: call<AgentRunRequest, AgentRunSummary | AgentRefusal>("kelvo:agent:run"),
  /** How runs of a project ended while no page was there to hear it; each is told once. */
  missedRuns: call<{ workspace: string }, AgentRunSummary[]>("kelvo:agent:missed-runs"),
  /** Without a run id the oldest run is stopped. */
  /** With `forget` nothing is kept from which the run could go on. */
  cancelAgent: call<{ runId?: string; forget?: boolean }, { ok: boolean; runId?: string; error?: string }>(
    "kelvo:agent:cancel",
  ),
  answerConfirm: call<
    { id: string; runId: string; approve: boolean; args?: Fields },
    { ok: true; approved: boolean; early?: true }
  >("kelvo:agent:answer-confirm"),
  answerQuestion: call<{ id: string; runId: string; answer: QuestionAnswer }, { ok: true; early?: true }>(
    "kelvo:agent:answer-question",
  ),
  /** The user is at work on an answer. */
  extendWait: call<
    { kind?: "question" | "confirm" | ""; id?: string; runId?: string },
    { ok: true; extended: number; timeoutMs: number; deadline: number }
  >("kelvo:agent:extend-wait"),
  onAgentEvent: event<AgentEvent>("kelvo:agent:event"),
};

export interface SkillSummary {
  id: string;
  name: string;
  description: string;
  triggers: string[];
}

/** A skill as the user meets it. */
export interface SkillCard extends SkillSummary {
  categories: string[];
  /** Addresses of pictures and films that show what it makes. */
  cover: string;
  showcase: string[];
  author: string;
  /** A sentence with which a message for it can begin. */
  guide: string;
  isFeatured: boolean;
  /** Stands on the skills page although it has no cover. */
  showInGallery: boolean;
}

export interface SkillFile {
  path: string;
  bytes: number;
  text: boolean;
}

/** A piece of a text file; `nextOffset` is where the next one begins. */
export type SkillFileText = { path: string; bytes: number; content: string } & (
  | { binary: true; note: string }
  | {
      binary: false;
      section?: string;
      offset: number;
      limit: number;
      chars: number;
      total: number;
      nextOffset: number | null;
      truncated: boolean;
    }
);

/** The skills library, as the skills page reads it; failures carry a plain text. */
type SkillReply<Data> = { ok: true; data: Data } | { ok: false; error: string };

export const skills = {
  list: call<void, SkillReply<SkillCard[]>>("kelvo:skills:list"),
  /** The file in which the user's own skill of this id is looked for. */
  place: call<{ id: string }, string>("kelvo:skills:place"),
  files: call<
    { id: string },
    SkillReply<{ id: string; count: number; truncated: boolean; files: SkillFile[] }>
  >("kelvo:skills:files"),
  read: call<{ id: string; path: string; limit?: number }, SkillReply<SkillFileText>>("kelvo:skills:read"),
};
