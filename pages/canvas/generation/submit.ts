import { friendlyMessage } from "../../friendly-message";
import { type Canvas, extend } from "../core/canvas";
import { setFields } from "../core/set-fields";
import type { CanvasNode, Step } from "../core/types";
import { hasModelAccess, keepsResults, mayPay } from "./access";
import { audioPayloadFor, speechOrderOf } from "./audio-request";
import { followAudioTask, runAudioGeneration, speechMayStillCome } from "./audio-run";
import { cardOf } from "./card/inner";
import { missingInput, missingWords, type Refusal, refusedRequest } from "./checks";
import { isCutOff } from "./failures";
import { recoveryIdOf } from "./image-recovery";
import { imageRequest, runImageGeneration } from "./image-run";
import { inner } from "./inner";
import type { PoolPlace } from "./pool";
import { previewGeneration } from "./preview";
import type { Run } from "./runs";
import { orderOf, videoPayloadFor, wasOrdered } from "./video-request";
import { followVideoTask, mayStillSucceed, runVideoGeneration } from "./video-run";

export interface SubmitOptions {
  /** The node's project; by default the one that is being worked on. Its result lands there. */
  originProject?: string;
  /** The user has decided about a take that is likely to go wrong. */
  skipDirectRiskGuard?: boolean;
  /** The user has been asked what there was to decide before the node is paid for. */
  isDecided?: boolean;
  /** The signature of a workbench shot as the user has reviewed it. */
  reviewedPlevik?: string;
  /** The undo step that orders the run; by default one of its own. */
  step?: Step;
  /** The user has been found able to pay a moment ago; whoever asked has recorded a step, too. */
  isPrepared?: boolean;
  /**
   * The film of a run that gave up waiting is waited for again, if it may still come, and not bought a second time. By
   * default while the same is ordered.
   */
  takesLateFilm?: boolean;
}

declare module "../core/canvas" {
  interface Canvas {
    /**
     * The one way in which an image, video or audio node is generated. Settles when it was refused or when its run is
     * over; how that went stands on the node.
     */
    submitGeneration(node: CanvasNode, options?: SubmitOptions): Promise<void>;
    /** Follows the task that the agent has submitted for a node, as if the user had. */
    followSubmitted(nodeId: string, project: string): Promise<void>;
  }
}

const RUNNERS = {
  image: { request: imageRequest, start: runImageGeneration },
  video: { request: videoPayloadFor, start: runVideoGeneration },
  audio: { request: audioPayloadFor, start: runAudioGeneration },
};
type MediaType = keyof typeof RUNNERS;

export function installSubmission(canvas: Canvas) {
  /** Runs whose node says already that they failed, until that is on the disk too. */
  const failing = new Map<string, Promise<void>>();

  function refuse(node: CanvasNode, { message, open, failsEmptyNode }: Refusal) {
    if (open === "params") node.picker = "params";
    if (failsEmptyNode && !node.src) {
      setFields(node, { status: "error", progress: 0, error: message });
      canvas.renderAll();
    }
    canvas.toast(message, "alert");
    if (!open || canvas.overlayNodeId !== node.id) return;
    canvas.redrawCard(node);
    if (open === "prompt") canvas.focusPromptEditor();
  }

  /** A shot of the workbench is generated as its user has reviewed it. */
  function workbenchReview(node: CanvasNode, { reviewedPlevik }: SubmitOptions) {
    const group = canvas.nodeById(node.parentId);
    if (!group?.plevik) return () => refuse(node, { message: "请从复刻工作台打开本段" });
    canvas.syncPlevikShotDraft(group, node);
    const isReviewed = reviewedPlevik === canvas.plevikReviewKey(node) && canvas.plevikReviewReady(node);
    return isReviewed ? undefined : () => canvas.openPlevikReview(group, [node]);
  }

  /** What happens in place of a generation; nothing when it may go on. */
  function insteadOf(node: CanvasNode, options: SubmitOptions): (() => unknown) | undefined {
    canvas.ensureGeneration(node);
    const review = node.plevikShot ? workbenchReview(node, options) : undefined;
    if (review) return review;
    node.picker = null;
    const missing = missingInput(canvas, node);
    if (missing) return () => refuse(node, missing);

    const target = canvas.longfilmDurationRequest(node);
    if (target) return () => canvas.openLongfilmSetup(node, { target });
    const risks =
      node.type === "video" && !options.skipDirectRiskGuard
        ? canvas.analyzeDirectVideoRisks(node)
        : undefined;
    if (risks?.hasRisks) return () => cardOf(canvas).confirmDirectVideoSubmit(node, risks, options);

    const refused = refusedRequest(canvas, node);
    if (refused) return () => refuse(node, refused);
    // Whoever orders many at once has asked for all of them.
    const ask = options.isPrepared || options.isDecided ? undefined : canvas.hooks.beforeOrder.ask(node);
    if (ask) return () => ask(() => submitGeneration(node, { ...options, isDecided: true }));
    // Only after the question: a film then says what its card leaves open.
    const isAtCard = canvas.overlayNodeId === node.id && !options.isPrepared;
    const wordless = isAtCard ? missingWords(canvas, node) : undefined;
    return wordless && (() => refuse(node, wordless));
  }

  /** From here on the node is busy. */
  function commit(node: CanvasNode, project: string, options: SubmitOptions): { run: Run; place: PoolPlace } {
    const step = options.step ?? (options.isPrepared ? undefined : canvas.pushHistory());
    const run = inner(canvas).startRun("generation", node.id, project);
    const place = inner(canvas).enterGenerationPool(node);
    const begun: Partial<CanvasNode> = {
      status: "queued",
      progress: 0,
      taskId: run.id,
      queuedFor: place.place,
      resultDemo: false,
      resumed: false,
      resumePending: false,
      autoResumeCount: 0,
      error: "",
      recoveryId: "",
      // The last run's task must never be taken for this one's.
      remoteTaskId: "",
      remotePollUrl: "",
      awaitingTask: false,
      lateTaskId: "",
    };
    canvas.inStep(step, () => canvas.beginRun(node, begun));
    canvas.hooks.changed.run(canvas.state);
    return { run, place };
  }

  const orderNow = (node: CanvasNode) =>
    node.type === "audio" ? speechOrderOf(audioPayloadFor(node, canvas)) : orderOf(node, canvas);

  /** The task whose result may still come and is the one that is ordered now; empty when there is none. */
  async function lateTask(project: string, nodeId: string, isWanted?: boolean): Promise<string> {
    const found = await canvas.workIn(project, () => {
      const node = canvas.nodeById(nodeId);
      if (node?.type !== "video" && node?.type !== "audio") return undefined;
      const isSpeech = node.type === "audio";
      const failed = isSpeech ? node.remotePollUrl : node.remoteTaskId;
      const hasFailed = node.status === "error";
      const key = hasFailed ? failed : node.lateTaskId;
      if (!key || isWanted === false) return undefined;
      // Planners know what their failed films were ordered for.
      const isKnown = isWanted && hasFailed && !isSpeech;
      const isSame = isSpeech ? node.orderedAs === orderNow(node) : wasOrdered(node, canvas);
      return isKnown || isSame ? { key, isSpeech } : undefined;
    });
    if (!found) return "";
    const mayCome = found.isSpeech ? speechMayStillCome : mayStillSucceed;
    return (await mayCome(canvas, found.key)) ? found.key : "";
  }

  async function submitGeneration(given: CanvasNode, options: SubmitOptions = {}) {
    const project = options.originProject || canvas.ownerProject();
    if (failing.has(given.id)) await failing.get(given.id);
    await canvas.learnFilmLengths(given.id, project);
    /** Goes on with the node as it is now, if nothing speaks against it. */
    const unlessRefused = <T>(goOn: (node: CanvasNode) => T) =>
      canvas.workIn(project, () => {
        const node = canvas.nodeById(given.id);
        if (!node) return undefined;
        // Whoever answers a question comes back with these options, perhaps from another project.
        const instead = insteadOf(node, { ...options, originProject: project });
        return instead ? { instead } : { value: goOn(node) };
      });

    const first = await unlessRefused(() => true);
    if (!first?.value) {
      await first?.instead?.();
      return;
    }
    if (!canvas.bridge?.mirabo) return previewGeneration(canvas, given);
    let late = "";
    const allowed = await cardOf(canvas).whileCardWaits(given.id, async () => {
      late = await lateTask(project, given.id, options.takesLateFilm);
      if (!late && !options.isPrepared) return mayPay(canvas, given.type as MediaType, project);
      // What is paid for needs no quota; it may have been the last of it.
      return (options.isPrepared || (await hasModelAccess(canvas))) && keepsResults(canvas, project);
    });
    if (!allowed) return;

    if (late && !canvas.generationTasks.has(given.id)) {
      canvas.toast("已接回上次没跑完的任务，后台继续等成片（不会重新生成；要另做一条，先改一下内容）");
      const run = inner(canvas).startRun("generation", given.id, project);
      return settled(run, followLate(run, late));
    }

    // The user may have gone on editing, or pressed again. Nothing may be awaited between this test and the entry.
    const committed = await unlessRefused((node) => commit(node, project, options));
    canvas.renderAll();
    if (!committed?.value) {
      await committed?.instead?.();
      return;
    }
    const { run, place } = committed.value;
    await settled(run, generate(run, place));
  }

  async function generate(run: Run, place = inner(canvas).enterGenerationPool(run.node())) {
    const runner = RUNNERS[run.node()?.type as MediaType];
    // For a node that is deleted while it waits. What is wrong with the request is said when it is sent.
    await run.read<unknown>(runner.request).catch(() => undefined);
    await inner(canvas).inPool(run, place, () => runner.start(canvas, run));
  }

  const followSubmitted = async (nodeId: string, project: string) => {
    const run = inner(canvas).startRun("generation", nodeId, project);
    await settled(run, followAgents(run));
  };

  async function followAgents(run: Run) {
    await canvas.workIn(run.project, () => {
      const node = canvas.nodeById(run.nodeId);
      if (node) node.orderedAs = orderNow(node);
    });
    const node = run.node();
    return node?.type === "audio"
      ? followAudioTask(canvas, run, node.remotePollUrl ?? "")
      : followVideoTask(canvas, run, node?.remoteTaskId ?? "", node?.videoSeconds);
  }

  async function followLate(run: Run, taskKey: string) {
    const isSpeech = run.node()?.type === "audio";
    const task = isSpeech ? { remotePollUrl: taskKey } : { remoteTaskId: taskKey };
    // On the disk first, or the next start would find a run that was never sent.
    await run.land("task-submitted", (node) =>
      setFields(node, { status: "queued", progress: 3, error: "", lateTaskId: "", ...task }),
    );
    if (isSpeech) await followAudioTask(canvas, run, taskKey);
    else await followVideoTask(canvas, run, taskKey, run.node()?.videoSeconds);
  }

  function settled(run: Run, work: Promise<unknown>) {
    const over: Promise<void> = work
      .then(() => undefined)
      .catch((error) => fail(run, error, () => failing.set(run.nodeId, over)))
      .finally(() => {
        if (failing.get(run.nodeId) === over) failing.delete(run.nodeId);
        run.end();
      });
    return over;
  }

  async function fail(run: Run, error: unknown, told: () => void) {
    if (!run.isCurrent()) return;
    if (isCutOff(error)) return inner(canvas).takeUpAgain(run);
    const message = friendlyMessage(error);
    try {
      const wasHandled =
        (await canvas.ui.handleModelAuthError(error)) || (await canvas.ui.handleQuotaShortfall(error));
      // Once there is a task it is paid for; an empty node would invite to buy it again.
      const node = run.node();
      const hasTask = Boolean(node?.remoteTaskId || node?.remotePollUrl);
      if (wasHandled && !hasTask) {
        // Nothing was generated and nothing failed: the node is as it was.
        await run.land("generation", (node) => {
          setFields(node, {
            status: node.src ? "ready" : "empty",
            progress: node.src ? 100 : 0,
            error: "",
            awaitingTask: false,
          });
          told();
        });
        return;
      }
      await run.land("generation-error", (node) => {
        const recoveryId = recoveryIdOf(error);
        setFields(node, {
          status: "error",
          progress: 0,
          error: message,
          awaitingTask: false,
          recoveryId,
        });
        told();
      });
    } catch (unwritten) {
      console.error("[generation]", unwritten);
    }
    canvas.toast(message, "alert");
  }

  extend(canvas, { submitGeneration, followSubmitted });
  extend(inner(canvas), { generate });
}
