import { failureOf } from "../../common/values";
import { noteModelFallback, resolveModelAlias } from "../gateway/chat-model-names";
import { isKeyLevelError, isUnknownModelError, MiraboError } from "../gateway/errors";

export interface Attempts<Key, Reply> {
  keys: Key[];
  /** As the caller asked for it. */
  requestedModel: string;
  send(key: Key, model: string): Promise<Reply>;
}

/**
 * Key after key until one is served. A model that the gateway does not know is replaced once; a failure that another
 * key would meet as well ends the attempts.
 */
export async function tryKeys<Key, Reply>({ keys, requestedModel, send }: Attempts<Key, Reply>) {
  let model = resolveModelAlias(requestedModel);
  let notice = "";
  let failure: unknown;

  async function sendWith(key: Key): Promise<Reply> {
    try {
      return await send(key, model);
    } catch (error) {
      const replaceable = !notice && !isKeyLevelError(error) && isUnknownModelError(error);
      const target = replaceable && noteModelFallback(requestedModel);
      if (!target) throw error;
      notice = `上游暂不识别 ${requestedModel}，已自动改用 ${target}`;
      model = target;
      return send(key, model);
    }
  }

  for (const key of keys) {
    try {
      const reply = await sendWith(key);
      return { reply, key, model, notice, requestedModel, modelFallback: notice !== "" };
    } catch (error) {
      if (!isKeyLevelError(error)) throw error;
      // A busy key tells the user more than a dead one behind it.
      if (!failure || failureOf(error).status === 429) failure = error;
    }
  }
  throw failure;
}

/** Why a model that ended without an error still gave no answer. */
export const emptyAnswer = (hasReasoning: boolean) =>
  hasReasoning
    ? new MiraboError("模型只返回了思考，没有正文", {
        code: "EMPTY_CONTENT",
        hint: "推理占满了 token 预算，已自动重试",
      })
    : new MiraboError("模型没有返回正文", { code: "EMPTY_RESULT", hint: "稍后重试或换一个 V3 模型" });

/** A page's request may carry anything in place of a signal. */
export const listening = (signal: AbortSignal | undefined) =>
  typeof signal?.addEventListener === "function" ? signal : undefined;
