import type { ChatResult } from "../../../common/chat";
import { chatModelName } from "../../../common/models/catalogue-rules";
import { failureOf } from "../../../common/values";
import { isEmptyOrTimeoutError, isModelTimeout, withModelRetry } from "../../base/model-retry";
import type { ChatCall } from "../../chat/types";
import { whenFree } from "../generation/busy";
import { type FitOptions, fitConversation } from "./fitting";
import { conversationChars, tasksOf } from "./messages";
import { attemptStep, createStepScreen, isStopped, type StepScreen } from "./model-attempt";
import {
  isContextOverflowError,
  isModelUnavailableError,
  isNonFallbackError,
  isUpstreamSoftError,
} from "./model-errors";
import { DEFAULT_CHAT_MODEL, fallbackModelFor } from "./model-fallback";
import { restFor } from "./pause";
import type { CallModel, Message, OwnStep, Run } from "./state";

/** After so many failed steps in a row a model is no longer asked first. */
export const MOST_STRIKES = 2;
const MOST_SWITCHES = 2;

/** How a conversation is shortened that the gateway found too long, one after another. */
const SQUEEZES: { share: number; options: FitOptions }[] = [
  { share: 1, options: {} },
  { share: 1, options: { aggressive: true } },
  {
    share: 0.5,
    options: {
      aggressive: true,
      shrinkLatestTool: true,
      dropHeadImages: true,
      maxToolImages: 0,
      maxUserImages: 0,
      minConversationChars: 1000,
    },
  },
];

function fitted(run: Run, system: string, squeeze: number, own?: OwnStep): Message[] {
  if (own) return [{ role: "user", content: own.prompt }];
  const { share, options } = SQUEEZES[squeeze]!;
  const conversation = run.flow?.compact?.(run.conversation) ?? run.conversation;
  return fitConversation(conversation, run.limit.contextChars * share, {
    systemChars: system.length,
    tasks: tasksOf(run),
    ...options,
  });
}

/** The user's model, unless it keeps failing while its substitute works. */
function firstModel({ model, settings }: Run): string {
  const preferred = model.preferred || DEFAULT_CHAT_MODEL;
  const strikes = (id: string) => model.strikes[id] ?? 0;
  const substitute = fallbackModelFor(preferred, settings.fallbackModel);
  const tired = strikes(preferred) >= MOST_STRIKES && substitute && strikes(substitute) < MOST_STRIKES;
  return tired ? substitute : preferred;
}

/** Their routes are only stable at the level that they choose themselves. */
const effortFor = (model: string, asked: string) => (/^gemini/i.test(model) ? "auto" : asked);

/** The same request to one model, as often as it is worth it. */
async function askModel(run: Run, request: ChatCall, screen: StepScreen, stream: boolean, own?: OwnStep) {
  const { settings, state, input } = run;
  const { modelRetries } = settings;
  let slowWaits = 0;
  return withModelRetry<ChatResult>(
    ({ attempt, budget }) =>
      attemptStep(run, { ...request, ...own?.call(attempt), maxTokens: budget }, screen, stream),
    {
      attempts: 1 + modelRetries,
      baseBudget: settings.maxTokens,
      shouldRetry({ error }) {
        if (isStopped(run) || isModelUnavailableError(error) || isUpstreamSoftError(error)) return false;
        // A quota that could not be read says nothing about the quota, and nothing was sent.
        if (isNonFallbackError(error) && !error.retryableQuotaRead) return false;
        if (isContextOverflowError(error)) return false;
        // A flow's own step has waited very long by then.
        if (own && isEmptyOrTimeoutError(error) && fallbackModelFor(request.model, settings.fallbackModel))
          return false;
        // Without a stream each time-out has cost the whole wait.
        slowWaits = !stream && isModelTimeout(error) ? slowWaits + 1 : 0;
        return slowWaits < 2;
      },
      onRetry({ attempt, error, budget }) {
        run.emit({
          type: "agent:retry",
          step: state.steps,
          attempt,
          max: slowWaits > 0 ? Math.min(1, modelRetries) : modelRetries,
          message: failureOf(error).message || "模型没有返回正文",
          budget,
          model: request.model!,
        });
      },
      wait: (ms) => restFor(ms, input.signal),
    },
  );
}

/**
 * Nothing but text comes of this, so it may be asked again: tools run only when an answer has arrived. A conversation
 * that is too long is shortened for the same model; a model that fails leaves the step to another.
 */
const callOnce: CallModel = async (run, { system, id, stream, own }) => {
  const { model, state, settings, input, limit } = run;
  const screen = createStepScreen(run, id);
  const failed = new Set<string>();
  let squeeze = 0;
  let messages = fitted(run, system, squeeze, own);
  let notice = "";
  model.active = (own && model.standIn) || firstModel(run);

  for (;;) {
    try {
      const request: ChatCall = {
        model: model.active,
        system,
        rawMessages: messages,
        quotaScope: run.id,
        takesCalls: true,
        signal: input.signal,
        reasoningEffort: effortFor(model.active, run.flow?.effort?.(model.active) ?? model.effort),
      };
      const result = await askModel(run, request, screen, stream, own);
      const credits = result.credits ?? 0;
      // Half an answer may look like a whole call.
      if (result.cancelled || isStopped(run)) return { content: "", credits, cancelled: true };
      delete model.strikes[model.active];
      model.actual = result.model || model.active;
      model.notice = result.notice || notice || model.notice;
      return { content: result.content, credits, cutOff: result.cutOff };
    } catch (error) {
      if (isStopped(run)) return { content: "", credits: 0, cancelled: true };
      if (isNonFallbackError(error)) throw error;

      if (isContextOverflowError(error)) {
        const size = conversationChars(messages);
        // Later steps would fail the same way, and each failure may be charged.
        limit.contextChars = Math.min(limit.contextChars, Math.floor((system.length + size) * 0.8));
        do {
          squeeze += 1;
          if (squeeze >= SQUEEZES.length) throw error;
          messages = fitted(run, system, squeeze, own);
        } while (conversationChars(messages) >= size);
        continue;
      }

      failed.add(model.active);
      model.strikes[model.active] = (model.strikes[model.active] ?? 0) + 1;
      const next = fallbackModelFor(model.active, settings.fallbackModel);
      if (!next || failed.has(next) || failed.size > MOST_SWITCHES) throw error;
      notice = `${chatModelName(model.active)} 暂时没有响应，这一步由 ${chatModelName(next)} 代答`;
      run.emit({
        type: "agent:retry",
        step: state.steps,
        attempt: 1,
        max: 1,
        message: notice,
        model: next,
      });
      model.active = next;
      if (own) model.standIn = next;
    }
  }
};

/**
 * With nobody at the window a busy gateway is waited for. What the answer would buy hears for itself what its sender
 * has written since.
 */
export const callModel: CallModel = (run, options) => {
  const { input, state, model } = run;
  const ask = () => callOnce(run, options);
  if (!input.unattended) return ask();
  return whenFree(
    ask,
    { callId: options.id },
    {
      // A stopped run answers as one, so it is asked once more and sends nothing.
      wait(ms) {
        // Whoever was only busy goes on being asked first.
        model.strikes = {};
        return restFor(ms, input.signal);
      },
      busy: () => run.services.log(`[agent] 模型繁忙，第 ${state.steps} 步正在等待`),
    },
  );
};
