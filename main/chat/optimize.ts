/*
 * Turns a description into a finished prompt by asking a chain of models under a single charge.
 * optimizePrompt does the checks and loads the pictures first, then charges, and hands over to
 * tryModels, which walks the chain. For each model optimizeWithModel writes once and, if the
 * answer has a fault, once more with a correction. A failure travels up as an exception: tryModels
 * decides whether the next model gets a turn, and optimizePrompt refunds what nobody delivered. A
 * note of the unearned fee spans the time between charge and outcome.
 */
import { randomUUID } from "node:crypto";
import type {
  ChatMessage,
  ChatPart,
  OptimizeEvent,
  OptimizeReference,
  OptimizeRequest,
  OptimizeResult,
} from "../../common/chat";
import { inPromptFormat, promptFormatIssue } from "../../common/prompts/prompt-format";
import { looksLikeMetaReply } from "../../common/refusals";
import { asText, cutTo, failureOf } from "../../common/values";
import type { AuthService } from "../account/auth-service";
import { MiraboError } from "../gateway/errors";
import type { RequireQuota } from "../gateway/quota";
import type { GatewayConfig, GatewayRequests } from "../gateway/types";
import type { BillingEndpoint, OptimizeCallHandlers, StreamOptimize } from "./optimize-call";
import { optimizeModelChain } from "./optimize-chain";
import {
  OPTIMIZE_REFORMAT,
  OPTIMIZE_REINFORCE,
  type OptimizeTask,
  optimizeInstruction,
  readOptimizeRequest,
} from "./optimize-instruction";
import { type createOptimizeReferences, referenceManifest } from "./optimize-references";
import { IMAGE_OPTIMIZE_SYSTEM, VIDEO_OPTIMIZE_SYSTEM } from "./prompts";
import { cleanOptimized, detectAdultContent } from "./text-rules";
import { addCredits } from "./two-tries";
import { createUnearnedFees } from "./unearned-fees";

/** Models that cannot be shown pictures. */
const TEXT_ONLY_MODELS = new Set(["deepseek-v4.1-flash-1017", "deepseek-v4.1-flash-uncensored"]);

/** Reasoning is paid out of these too. */
const MAX_TOKENS = { image: 6000, video: 12_000 };
/**
 * Counted in characters, and applied to texts that have no maxChars.
 */
const PROMPT_MAX = 6900;
const REFERENCES_MAX = 4;
const SEGMENT_REFERENCES_MAX = 12;

/**
 * The conditional type works on each member of the union separately. A plain Omit on the union
 * would keep just the fields that all events share.
 */
export type WithoutId<Event> = Event extends { id: string } ? Omit<Event, "id"> : never;
export type Emit = (event: WithoutId<OptimizeEvent>) => void;

export interface OptimizerOptions {
  config: Pick<GatewayConfig, "readConfig">;
  requests: Pick<GatewayRequests, "requireModelLogin">;
  requireQuota: RequireQuota;
  account: Pick<AuthService, "chargePromptQuota" | "refundPromptQuota">;
  references: ReturnType<typeof createOptimizeReferences>;
  streamOptimize: StreamOptimize;
  /** The effort that each model is asked for; a model without one decides itself. */
  efforts: Record<string, string>;
  /**
   * Kept on disk, so that refundLeft can return a fee after the process was killed.
   */
  feesFile: string;
}

/**
 * These end the chain whatever the status says, and the three statuses do so whatever the code
 * says.
 */
const FINAL_CODES = new Set(["NO_KEY", "LOGIN_REQUIRED", "ACCOUNT_QUOTA_REQUIRED"]);

/** Whether another model may do better: not when the key, the account or its quota is the trouble. */
const canDegradeOptimize = (error: unknown): boolean =>
  ![401, 402, 403].includes(failureOf(error).status ?? 0) && !FINAL_CODES.has(failureOf(error).code ?? "");

interface ModelTask {
  model: string;
  kind: "image" | "video";
  system: string;
  instruction: string;
  visionParts: ChatPart[];
  /** Of a text that is of use only as a whole and in its layout; any other is cut to the usual length. */
  maxChars?: number;
  references?: OptimizeReference[];
  emit: Emit;
  billing: OptimizeCallHandlers["billing"];
}

/** Turns a short description into a finished generation prompt, for one fee whatever it takes. */
export function createOptimizer(options: OptimizerOptions) {
  const { config, requests, requireQuota, account, references, streamOptimize, efforts } = options;
  const unearned = createUnearnedFees({
    file: options.feesFile,
    account,
    // Passed as a function, so the keys are those configured when it is called.
    keys: () => config.readConfig().apiKeys,
  });

  // Rejects when this model gives nothing usable. A maxChars of 0 turns off both the layout check
  // and the length limit.
  async function optimizeWithModel({ model, kind, maxChars = 0, emit, billing, ...task }: ModelTask) {
    const { system, instruction, visionParts, references = [] } = task;
    const messages: ChatMessage[] = [
      { role: "system", content: system },
      {
        role: "user",
        content: visionParts.length > 0 ? [{ type: "text", text: instruction }, ...visionParts] : instruction,
      },
    ];
    // Shared by both calls of write, so a corrected answer reports the cost of the rejected one as
    // well.
    let credits: number | null = null;

    // Starts from the same base messages each time, with any correction placed after them.
    async function write(...stricter: ChatMessage[]) {
      const effort = efforts[model];
      const answer = await streamOptimize(
        {
          model,
          messages: [...messages, ...stricter],
          max_tokens: MAX_TOKENS[kind],
          ...(effort && { reasoning_effort: effort }),
        },
        {
          onDelta: (text) => emit({ type: "delta", model, text }),
          onReasoning: (text) => emit({ type: "reasoning", model, text }),
          onWait: (at) => emit({ type: "waiting", model, at }),
          billing,
        },
      );
      credits = addCredits(credits, answer.credits);
      const prompt = cleanOptimized(answer.content);
      // Every video is brought into the field layout, but faultOf insists on that layout only when
      // there is a maxChars.
      return kind === "video" ? inPromptFormat(prompt, references) : prompt;
    }

    /** Why an answer is of no use, and what the model is told about it. */
    function faultOf(prompt: string): { error: MiraboError; correction: ChatMessage[] } | undefined {
      // Tested before the layout, which a question would fail too, so that the model is told not
      // to ask instead of hearing about missing fields.
      if (looksLikeMetaReply(prompt, kind)) {
        const hint = "原文已保留，改写一下描述再点一次优化";
        return {
          error: new MiraboError("优化模型这次没按提示词格式改写", { code: "META_REPLY", hint }),
          correction: [{ role: "user", content: OPTIMIZE_REINFORCE }],
        };
      }
      const issue = maxChars ? promptFormatIssue(prompt, references) : "";
      if (!issue) return undefined;
      return {
        error: new MiraboError(issue, {
          code: "PROMPT_FORMAT",
          hint: "优化费已退回，原稿已保留，可重新优化",
        }),
        correction: [
          { role: "assistant", content: prompt },
          { role: "user", content: `${issue}${OPTIMIZE_REFORMAT}` },
        ],
      };
    }

    let prompt = await write();
    // An empty answer gets no second try here; the error lets tryModels move on.
    if (!prompt) {
      throw new MiraboError("模型没有返回正文", { code: "EMPTY_RESULT", hint: "已自动换下一个模型" });
    }
    const fault = faultOf(prompt);
    if (fault) {
      // Has to come before the second write, whose deltas would otherwise be taken as a
      // continuation of the rejected text.
      emit({ type: "reset", model });
      prompt = await write(...fault.correction);
      // Both checks run again, so a correction that cures one fault and brings in another is
      // refused as well.
      const remaining = faultOf(prompt);
      if (remaining) throw remaining.error;
    }
    // Too long a text is not corrected but left to the next model, as cutting it would lose its
    // last fields. A length equal to the limit passes.
    if (maxChars && prompt.length > maxChars) {
      throw new MiraboError(`优化后的提示词有 ${prompt.length} 字，超过视频模型的上限 ${maxChars} 字`, {
        code: "PROMPT_TOO_LONG",
        hint: "优化费已退回，减少素材或缩短台词后再试",
      });
    }
    return { prompt: maxChars ? prompt : cutTo(prompt, PROMPT_MAX), credits };
  }

  interface Attempts {
    task: OptimizeTask;
    chain: string[];
    visionParts: ChatPart[];
    maxReferences: number;
    endpoint: BillingEndpoint;
    chargeId: string | null;
    emit: Emit;
  }

  /** One model after the other, until one delivers. */
  async function tryModels(attempts: Attempts) {
    const { task, chain, visionParts, maxReferences, endpoint, chargeId, emit } = attempts;
    const { kind } = task;
    const manifest = referenceManifest(task.references, visionParts);
    const billing = { endpoint, chargeId };
    // Audio has nothing to look at, so it alone does not call for notes.
    const hasPictures = task.references.some((reference) => reference.kind !== "audio");
    const degraded: OptimizeResult["degraded"] = [];
    // Kept over the whole chain, so one successful look serves every later model. If nothing was
    // noted, the next text-only model makes another attempt.
    let notes = "";

    // There is no end condition because the last model either returns or throws. The chain must
    // therefore hold at least one model.
    for (let index = 0; ; index += 1) {
      const model = chain[index];
      const textOnly = TEXT_ONLY_MODELS.has(model);
      if (textOnly && hasPictures && !notes) {
        notes = await references.understandReferences(task.references, maxReferences, billing);
      }
      const shown = textOnly ? [] : visionParts;
      emit({ type: "start", model, index, total: chain.length, vision: shown.length > 0 });
      try {
        const { prompt, credits } = await optimizeWithModel({
          model,
          kind,
          system: kind === "video" ? VIDEO_OPTIMIZE_SYSTEM : IMAGE_OPTIMIZE_SYSTEM,
          instruction: optimizeInstruction(task, manifest, notes),
          visionParts: shown,
          maxChars: task.maxChars,
          references: task.references,
          emit,
          billing,
        });
        // The index tells whether a fallback happened, so a correction by the first model does not
        // count as one.
        return { prompt, model, modelFallback: index > 0, degraded, upstreamCredits: credits };
      } catch (error) {
        const { hint, message, status } = failureOf(error);
        const next = chain[index + 1];
        // Stops at the end of the chain, or at once when the trouble lies with the key, the
        // account or the quota.
        if (!next || !canDegradeOptimize(error)) {
          if (degraded.length > 0 && !hint) {
            const tried = [...degraded.map((failed) => failed.model), model].join("、");
            // The hint is added to the error itself, which keeps its code and status for the
            // caller. An error that has its own hint is left as it is.
            Object.assign(error as Error, { hint: `已依次尝试 ${tried}` });
          }
          throw error;
        }
        // A failure without a status, such as a layout fault, is listed with 0.
        degraded.push({ model, message: asText(message), status: Number(status) || 0 });
        emit({ type: "fallback", from: model, to: next, reason: asText(message) });
      }
    }
  }

  async function optimizePrompt(
    request: OptimizeRequest,
    hooks: { emit?: Emit } = {},
  ): Promise<OptimizeResult> {
    await requests.requireModelLogin();
    // Whoever signs in meanwhile does not pay for this.
    const endpoint = config.readConfig();
    const prompt = asText(request?.prompt).trim();
    if (!prompt) {
      throw new MiraboError("提示词不能为空", { code: "BAD_REQUEST", hint: "先写下画面描述，再点优化" });
    }
    // Throws for a refused description, so this has to stay ahead of the charge. A chain that is
    // not an array counts as no request.
    const chain = optimizeModelChain(prompt, Array.isArray(request.chain) ? request.chain.map(asText) : []);
    const task = readOptimizeRequest(request, prompt);
    const maxReferences = task.segmented ? SEGMENT_REFERENCES_MAX : REFERENCES_MAX;
    // Loaded once, before anything is paid, and shared by all models in the chain that can see.
    const visionParts = await references.referenceVisionParts(task.references, maxReferences);
    const emit: Emit = (event) => {
      try {
        hooks.emit?.(event);
      } catch {
        // A page that cannot hear the news still gets the result.
      }
    };

    const { baseUrl, apiKey } = endpoint;
    // Comes before the charge, so a missing quota ends the run with nothing to refund.
    await requireQuota({ baseUrl, key: apiKey, bucket: "tokens" });
    const reason = task.kind === "video" ? "提示词优化（视频）" : "提示词优化（图片）";
    const receipt = await account.chargePromptQuota(randomUUID(), reason, apiKey);
    const { units, chargeId = null } = receipt;
    // Noted before the first model is asked, so that a quit or a kill from here on can still
    // return the fee. Units above 0 must come with a charge id, which the non-null assertions rely
    // on.
    if (units > 0) unearned.note(chargeId!, apiKey);
    try {
      const written = await tryModels({ task, chain, visionParts, maxReferences, endpoint, chargeId, emit });
      // requestedModel is the first model of the chain, which is one of the usual ones when the
      // request named none.
      return {
        ...written,
        kind: task.kind,
        requestedModel: chain[0],
        adultContentDetected: detectAdultContent(prompt),
        quotaCharge: { bucket: "tokens", units, chargeId },
      };
    } catch (error) {
      // Any failure after the charge returns the whole fee, no matter how many models were called.
      if (units > 0) {
        // When the refund fails too, the user gets the original message together with the charge
        // number to ask about, and the refund's own error is kept as the cause.
        await account.refundPromptQuota(chargeId!, apiKey).catch((cause) => {
          const pending = `${failureOf(error).message || "提示词优化失败"}。额度退款待核对，单号 ${chargeId}`;
          throw Object.assign(new MiraboError(pending, { code: "QUOTA_REFUND_PENDING" }), { cause });
        });
      }
      throw error;
    } finally {
      // Runs after a delivery, after a refund and after an unconfirmed refund alike. A note left
      // behind would have the fee refunded at the next start.
      if (units > 0) unearned.settle(chargeId!);
    }
  }

  return {
    optimizePrompt,
    optimizeWithModel,
    refundUnfinished: unearned.refundUnfinished,
    refundLeft: unearned.refundLeft,
  };
}
