/*
 * Runs the agent with its flows and skills inside the test's own process, over a canvas that tests
 * can inspect. During `run`, model calls go to `chat` and canvas calls to `canvas.call`, while
 * questions and refused tools are gathered into the summary. The returned studio is shared,
 * mutable state: `chat` looks at its prompter and reading fields on each call, so a test may
 * change them between runs. `resume` picks up a stored run from the same temporary folder.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import type { QuestionCard } from "../../common/records/agent";
import { createVideoSubmission } from "../../main/agent/generation/submit-video";
import { writeVideoNode } from "../../main/agent/generation/video-node";
import * as protocol from "../../main/agent/protocol";
import { createAgent } from "../../main/agent/run/agent";
import { filmFlows } from "../../main/agent/run/film-flows";
import { createAgentRunStore } from "../../main/agent/run/run-store";
import type { AgentRunInput, AgentServices } from "../../main/agent/run/state";
import { readSkillPrompt } from "../../main/agent/skill-prompt";
import { createToolRegistry } from "../../main/agent/tools";
import type { GenerationTools } from "../../main/agent/types";
import type { ToolArgs } from "../../main/base/tools/record";
import { createDramaFlows, dramaAudits, dramaSkills } from "../../main/drama";
import { createIdeaFlows } from "../../main/ideas";
import { createSkillStore } from "../../main/skills/store";
import { takeNumbers } from "../../pages/canvas/operations/numbering";
import { type Asked, readRequest } from "../../practice/chat/asked";
import { dramaAnswer } from "../../practice/chat/drama";
import { framesAnswer } from "../../practice/chat/frames";
import { ideaAnswer } from "../../practice/chat/ideas";
import { readingAnswer } from "../../practice/chat/reading";

// biome-ignore lint/suspicious/noExplicitAny: a node has whatever was written to it
type Node = Record<string, any>;
/** Speaks in place of the practice model; undefined leaves the word to it. */
export type Prompter = (asked: Asked) => unknown;

const refusal = (error: string) => ({ ok: false, error, node_id: undefined });

function memoryCanvas() {
  const nodes: Node[] = [];
  // Only counts up, so ids are not reused: with n1 and n2 made and n2 deleted, the next is n3.
  let made = 0;
  const canvas = {
    nodes,
    of: (type: string) => nodes.filter((node) => node.type === type),
    /** A node of this title cannot be written. */
    refuses: "",
    /** Pictures of this title arrive when this is empty again, and their calls do not wait. */
    delays: "",
    // The branches return, so their order decides: listing, rewriting a table, creating, deleting,
    // and last whatever concerns one existing node. `id` stays out of `fields`, so an update
    // cannot change it.
    async call(tool: string, { id, kind, ...fields }: Node = {}) {
      // A copy goes out, so changing an answer leaves the stored node alone; `nodes` and `of` hand
      // out the live ones.
      const answer = (data: Node) => ({ ok: true, error: "", node_id: data.id, data: structuredClone(data) });
      if (tool === "canvas_list_nodes") {
        // Lateness is fixed when a node is written but weighed at each listing, so clearing
        // `delays` reveals the late ones together.
        const isHere = ({ isLate }: Node) => !canvas.delays || !isLate;
        return answer({ nodes: (fields.type ? canvas.of(fields.type) : nodes).filter(isHere) });
      }
      // A table with an unknown id is no error: it falls through to the creating branch and gets a
      // fresh id.
      const old = tool === "canvas_write_table" && nodes.find((one) => one.id === id);
      if (old) {
        Object.assign(old, structuredClone(fields));
        return answer({ id });
      }
      if (tool.startsWith("canvas_write_")) {
        if (canvas.refuses && fields.title?.includes(canvas.refuses)) return refusal("磁盘已满");
        made += 1;
        nodes.push({
          id: `n${made}`,
          type: kind ?? "table",
          status: "empty",
          hasSrc: !!fields.src,
          mediaWidth: fields.src ? 800 : undefined,
          isLate: !!canvas.delays && fields.title?.includes(canvas.delays),
          ...structuredClone(fields),
        });
        return answer({ id: `n${made}` });
      }
      if (tool === "canvas_graph_op" && fields.action === "delete") {
        for (const gone of fields.node_ids)
          nodes.splice(
            nodes.findIndex((node) => node.id === gone),
            1,
          );
        return answer({});
      }
      const node = nodes.find((node) => node.id === id);
      if (!node) return refusal(`找不到节点 ${id}`);
      // A note adds to earlier ones: {a: 1} followed by {b: 2} through canvas_note_node leaves
      // both on the node.
      if (fields.filmed) node.filmed = { ...node.filmed, ...fields.filmed };
      if (fields.numbered) takeNumbers({ state: { nodes } } as never, fields.numbered);
      if (tool === "canvas_note_node") return answer({ id });
      // Whatever other tool gets here counts as an update: its fields are laid over the node,
      // which comes back whole.
      if (tool !== "canvas_get_node") return answer(Object.assign(node, fields));
      // Derived from the stored ids at reading time; each source is called an image, whatever its
      // node is.
      const upstream = node.reference_node_ids?.map((source: string) => ({ id: source, type: "image" }));
      return answer({ ...node, upstream });
    },
  };
  return canvas;
}

/**
 * Inferred from the in-memory canvas, so a member added there is also demanded of another canvas
 * passed to `openStudio`.
 */
export type StudioCanvas = ReturnType<typeof memoryCanvas>;

/** The real agent, flows and skills with the practice model, in one process; a picture takes no time. */
export function openStudio(canvas: StudioCanvas = memoryCanvas()) {
  const folder = mkdtempSync(join(tmpdir(), "kelvo-studio-"));
  // Vitest accepts this hook only while a test runs, so a studio has to be opened inside one.
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const log = () => undefined;
  const skills = createSkillStore({
    skillsDirs: [join(import.meta.dirname, "../../skills")],
    drama: dramaSkills,
  });
  const runStore = createAgentRunStore({ dir: folder, log });
  let drawn = 0;
  const generation = {
    async image(args: ToolArgs) {
      drawn += 1;
      const url = `kelvo-media://media/${drawn}.png`;
      const { ok, error, node_id } = await canvas.call("canvas_write_node", {
        ...args,
        kind: "image",
        src: url,
        status: "ready",
      });
      if (!ok) return { ok, error };
      // The node is already written, yet the caller hears a failure; in the in-memory canvas,
      // listings show it only after `delays` is cleared.
      if (canvas.delays && String(args.title).includes(canvas.delays))
        return { ok: false, error: "已停止等待，不要重新生成", noRetrySameRequest: true };
      return { ok, node_id, credits: 1, data: { title: args.title, url } };
    },
    video: writeVideoNode,
    creditsForImage: async () => 1,
    creditsForVideo: async () => 12,
    arrived: async () => undefined,
  } as unknown as GenerationTools;
  const requests: Asked[] = [];

  async function chat({ system, rawMessages }: { system: string; rawMessages: unknown[] }) {
    const asked = readRequest({ messages: [{ role: "system", content: system }, ...rawMessages] });
    const reading = readingAnswer(asked);
    // Noted before anything is awaited, so a test can see a request while its answer is still held
    // back.
    (reading ? studio.readings : requests).push(asked);
    if (reading) await studio.beforeReading();
    if (reading && studio.reading instanceof Error) throw studio.reading;
    // The first value that is neither null nor undefined wins, so a prompter's empty string still
    // counts as an answer. If nobody has one, the last object goes out as the text
    // {"reply":"好的。"}.
    const said = (reading && (studio.reading ?? reading)) ??
      (await studio.prompter(asked)) ??
      framesAnswer(asked) ??
      dramaAnswer(asked) ??
      ideaAnswer(asked) ?? { reply: "好的。" };
    return {
      content: typeof said === "string" ? said : JSON.stringify(said),
      model: "practice",
      credits: 0.1,
    };
  }

  // Each submission is accepted under the same task id, and the 12 reserved equals what
  // `creditsForVideo` quotes.
  const submitVideoNode = createVideoSubmission({
    gateway: { submitVideo: async () => ({ taskId: "task", reserved: 12 }) as never },
  });
  const saveMedia = async () => ({ mediaUrl: "kelvo-media://media/photo.png" });
  const dramaFlow = createDramaFlows({ saveMedia });
  const ideaFlow = createIdeaFlows({ userData: folder, log });
  const agent = createAgent({
    canvas,
    skills,
    runStore,
    generation,
    protocol,
    log,
    emit: log,
    imageFor: async (address) => address,
    saveMedia,
    mirabo: { chat, chatStream: chat } as unknown as AgentServices["mirabo"],
    registry: createToolRegistry(),
    toolContext: {
      audits: dramaAudits,
      videoOps: { submitVideoNode },
    } as unknown as AgentServices["toolContext"],
    flowFor: filmFlows(ideaFlow, dramaFlow),
  });

  let runs = 0;
  const studio = {
    folder,
    canvas,
    skills,
    runStore,
    requests,
    /** The short calls that ask what a message means; no prompter hears of them. */
    readings: [] as Asked[],
    /** Holds back the answers to these. */
    beforeReading: async () => undefined as void,
    /** In place of the practice model's answer to these. */
    reading: undefined as object | string | undefined,
    prompter: (() => undefined) as Prompter,
    /** Approves every price. A question gets the next of `answers`, else its first option. */
    async run(input: Partial<AgentRunInput>, answers: string[] = []) {
      // Both lists fill through the callbacks below. `input` is spread last, so its own
      // askQuestion or onEvent replaces the one here and leaves that list empty.
      const asked: QuestionCard[] = [];
      const refusals: string[] = [];
      runs += 1;
      const summary = await agent.run({
        runId: `run-${runs}`,
        message: "",
        workspace: "片场",
        stream: false,
        skillPrompt: readSkillPrompt(input.skillId ?? "", skills),
        confirm: async () => true,
        async askQuestion(card) {
          asked.push(card);
          // `shift` uses up the caller's array, and an empty entry gives way to the first option;
          // "30秒" serves a card without options.
          return answers.shift() || (card.options[0]?.label ?? "30秒");
        },
        onEvent(event) {
          if (event.type === "agent:tool_result" && !event.ok) refusals.push(`${event.tool}: ${event.error}`);
        },
        ...input,
      });
      return { ...summary, asked, headers: asked.map(({ header }) => header), refusals };
    },
    /** Goes on from where a run has stopped. */
    resume({ runId }: { runId: string }, answers: string[] = []) {
      // The record has to exist, since its fields are taken at once. The given run id then
      // replaces the new one that `run` makes up.
      const resume = runStore.load(runId)!;
      const { message, skillId, stepByStep } = resume;
      return studio.run({ runId, resume, message, skillId, stepByStep }, answers);
    },
  };
  return studio;
}

export type Studio = ReturnType<typeof openStudio>;
