import { randomUUID } from "node:crypto";
import { EventEmitter, once } from "node:events";
import { setTimeout as sleep } from "node:timers/promises";
import type { InflightNode } from "../../../common/records/generation-jobs";
import { nodesIn } from "../../../common/records/node-view";
import { steadyNow } from "../../../common/steady-time";
import { type Fields, failureOf, isRecord, reasonOf } from "../../../common/values";
import { readJson, writeFileAtomic } from "../../base/json-files";
import type { CanvasOperation } from "../../base/tools/canvas-operations";
import { orderedBy } from "../../base/tools/ordered-by";
import type { RunCanvas } from "../../base/tools/record";
import type { Gateway } from "../../gateway";
import { createProjectMoves, type ProjectMoves } from "../../stores/project-moves";
import type { ProjectStore } from "../../stores/project-store";
import { type GeneratedImages, nodesFor, type PictureOrder } from "./picture-nodes";

/** One purchase on its way to the canvas. */
interface Parcel {
  /** Also its ticket at the gateway client. */
  id: string;
  order: PictureOrder;
  /** The project's name; its id finds it under one that it got while the program did not run. */
  project: string;
  projectId?: string;
  /** The node that was put there for the first picture. */
  nodeId?: string;
  /** The run that has ordered it, and which of its calls. */
  runId?: string;
  callId?: string;
  generated?: GeneratedImages;
  /** The pictures exist, but could not be fetched when they were made. */
  recoveryId?: string;
  /** The nodes that are written, in the order of the pictures. */
  written: string[];
  createdAt: number;
}

export interface PaidPicturesOptions {
  file: string;
  canvas: RunCanvas;
  projects: Pick<ProjectStore, "list">;
  projectMoves?: ProjectMoves;
  gateway: Pick<Gateway, "recoverImageDownload" | "holdsImages" | "imagesLanded">;
  log(line: string): void;
  /** The pause before the next try. */
  wait?(ms: number): Promise<unknown>;
}

export type Delivery =
  { ok: true; node_ids: string[]; generated: GeneratedImages } | { ok: false; error: string };
export type PaidPictures = ReturnType<typeof createPaidPictures>;

const RETRY_MS = 3000;
const SLOWEST_RETRY_MS = 60_000;
const CANVAS_TIMEOUT = 20_000;
const KEEP_MS = 7 * 86_400_000;
/** Whoever goes on waits no longer than a slow picture takes. */
const ARRIVAL_MS = 180_000;

/** Trying again would change nothing. */
class Undeliverable extends Error {}

/**
 * Brings pictures that are paid for to their canvas, however long that takes: a page that reloads, a canvas that is
 * busy, a project that was renamed or a program that ended in between only delays them.
 */
export function createPaidPictures(options: PaidPicturesOptions) {
  const { file, projects, projectMoves = createProjectMoves(), gateway, log } = options;
  const wait = options.wait ?? ((ms: number) => sleep(ms, undefined, { ref: false }));
  const stored = readJson(file);
  /** The program may have been closed for long, and its date may have been wrong: the time counts anew. */
  const createdAt = steadyNow();
  const parcels = new Set<Parcel>(
    (Array.isArray(stored) ? stored : [])
      .filter((one) => isRecord(one) && isRecord(one.order))
      .map((one) => ({ ...one, createdAt })),
  );

  // What an earlier start had ordered without ever getting an answer.
  for (const parcel of parcels) {
    if (!parcel.generated && !parcel.recoveryId && !gateway.holdsImages(parcel.id)) parcels.delete(parcel);
  }
  const left = [...parcels];
  projectMoves.onMoved((from, to) => {
    // Whoever goes on there waits for them under its new name.
    for (const parcel of parcels) if (to && parcel.project === from) parcel.project = to;
  });
  const ends = new EventEmitter().setMaxListeners(0);

  function save() {
    try {
      writeFileAtomic(file, JSON.stringify([...parcels]));
      return true;
    } catch (error) {
      log(`[generation] 待放上画布的图片没能记到磁盘：${reasonOf(error)}`);
      return false;
    }
  }

  const rowsOf = async () => (await projects.list()).projects;

  async function currentName({ project, projectId }: Parcel): Promise<string> {
    if (!projectId) return project;
    const row = (await rowsOf()).find((one) => one.projectId === projectId);
    if (!row) throw new Undeliverable(`项目「${project}」已被删除，图片留在媒体库`);
    return row.name;
  }

  async function fetchAgain(recoveryId: string): Promise<GeneratedImages> {
    try {
      return await gateway.recoverImageDownload(recoveryId);
    } catch (error) {
      if (failureOf(error).code === "RECOVERY_EXPIRED") throw new Undeliverable(reasonOf(error));
      throw error;
    }
  }

  /** Whether a node still waits for its picture; it may have gone, or show something else by now. */
  async function isWaiting(canvas: RunCanvas, nodeId: string, src: string, workspace: string) {
    const read = async (tool: CanvasOperation, args: Fields) => {
      const { ok, data, error } = await canvas.call(tool, args, { workspace, timeoutMs: CANVAS_TIMEOUT });
      if (!ok || !data) throw new Error(error || "画布没有响应");
      return data;
    };
    const nodes = nodesIn({ data: await read("canvas_list_nodes", { type: "image" }) });
    if (!nodes.some((node) => node.id === nodeId)) return false;
    const node = await read("canvas_get_node", { id: nodeId });
    return !node.src || node.src === src;
  }

  async function deliver(parcel: Parcel, canvas: RunCanvas): Promise<Delivery> {
    parcel.generated ??= await fetchAgain(parcel.recoveryId ?? parcel.id);
    const { id, order, generated, written, nodeId, runId } = parcel;
    for (const node of nodesFor(order, generated).slice(written.length)) {
      const workspace = await currentName(parcel);
      const { status, src, path, credits } = node;
      const waits = nodeId && written.length === 0 && (await isWaiting(canvas, nodeId, src, workspace));
      const [tool, args]: [CanvasOperation, Fields] = waits
        ? ["canvas_patch_node", { id: nodeId, status, src, path, credits }]
        : ["canvas_write_node", { ...node, ordered: orderedBy(parcel) }];
      const answer = await canvas.call(tool, args, {
        workspace,
        runId,
        durable: true,
        // The answer to an earlier try may have been lost.
        mutationKey: `${id}:${written.length}`,
        timeoutMs: CANVAS_TIMEOUT,
      });
      if (!answer.ok || !answer.node_id) throw new Error(answer.error || "图片已生成但写入画布失败");
      written.push(answer.node_id);
      save();
    }
    return { ok: true, node_ids: written, generated };
  }

  async function bring(parcel: Parcel, canvas: RunCanvas): Promise<Delivery> {
    for (let delay = RETRY_MS; ; delay = Math.min(SLOWEST_RETRY_MS, delay * 1.5)) {
      try {
        return await deliver(parcel, canvas);
      } catch (error) {
        const reason = reasonOf(error);
        const isFinal = error instanceof Undeliverable || steadyNow() - parcel.createdAt > KEEP_MS;
        log(`[generation] 图片${isFinal ? "无法" : "暂时没能"}放上画布：${reason}`);
        if (isFinal) return { ok: false, error: reason };
        await wait(delay);
      }
    }
  }

  function drop(parcel: Parcel) {
    parcels.delete(parcel);
    save();
    ends.emit("end");
  }

  const follow = (parcel: Parcel, canvas = options.canvas) =>
    bring(parcel, canvas).finally(() => {
      drop(parcel);
      gateway.imagesLanded(parcel.id);
    });

  return {
    /**
     * Notes where pictures are to go, before they are bought under the answer's ticket: should the program end once
     * they are paid for, its next start brings them there. Ends with `land` or `cancel`; fails when it cannot be noted.
     */
    expect(
      order: PictureOrder,
      projectName: string,
      { nodeId, runId, callId }: Pick<Parcel, "nodeId" | "runId" | "callId"> = {},
    ) {
      const project = projectMoves.follow(projectName);
      const parcel: Parcel = {
        id: randomUUID(),
        order,
        project: projectName,
        nodeId,
        runId,
        callId,
        written: [],
        createdAt: steadyNow(),
      };
      parcels.add(parcel);
      if (!save()) {
        parcels.delete(parcel);
        throw new Error("没有提交：磁盘写不进去，图片会丢。检查磁盘空间和权限后再生成");
      }
      async function locate() {
        parcel.project = project() || parcel.project;
        const rows = parcel.project ? await rowsOf().catch(() => []) : [];
        parcel.projectId ??= rows.find(({ name }) => name === parcel.project)?.projectId;
        save();
      }
      void locate();
      return {
        ticket: parcel.id,
        /** Its project's name now; empty when that has been deleted. */
        project,
        /** Nothing is to land. */
        cancel: () => drop(parcel),
        /** Takes over what was paid for; answers when all of it stands on the canvas. */
        async land(
          what: { generated: GeneratedImages } | { recoveryId: string },
          canvas?: RunCanvas,
        ): Promise<Delivery> {
          Object.assign(parcel, what);
          save();
          await locate();
          return follow(parcel, canvas);
        },
      };
    },

    /** When what a project was to get in the last minutes stands there, or is known not to come. */
    async arrived(projectName: string, signal?: AbortSignal) {
      const since = steadyNow() - ARRIVAL_MS;
      const coming = [...parcels].filter(
        ({ project, createdAt }) => project === projectName && createdAt > since,
      );
      const limit = AbortSignal.timeout(ARRIVAL_MS);
      const over = signal ? AbortSignal.any([signal, limit]) : limit;
      while (!over.aborted && coming.some((parcel) => parcels.has(parcel))) {
        await once(ends, "end", { signal: over }).catch(() => undefined);
      }
    },

    /** The nodes that will still get their pictures, whatever the page knows of it. */
    awaited: (): InflightNode[] =>
      [...parcels].flatMap(({ nodeId, project, createdAt }) =>
        nodeId ? [{ nodeId, projectName: project, at: createdAt }] : [],
      ),

    /** Goes on with what an earlier start of the program left. */
    resume() {
      for (const parcel of left.splice(0)) void follow(parcel);
    },
  };
}
