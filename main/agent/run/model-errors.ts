import { asText, failureOf, reasonOf } from "../../../common/values";
import { reasonWithHint } from "./texts";

const NO_MODEL_HELPS = new Set([
  "CANCELLED",
  "ABORT_ERR",
  "NO_KEY",
  "AUTH",
  "ACCOUNT_QUOTA_REQUIRED",
  "INSUFFICIENT_CREDITS",
]);
const UNKNOWN_MODEL =
  /未知模型|模型不存在|模型未开通|尚未开通|无此模型|not found|does not exist|no such model|unknown model|unsupported model/i;
const TOO_LONG =
  /context[ _-]?(?:length|window)|maximum context|max_prompt_tokens|oversized prompt|prompt is too long|input is too long|too many tokens|token limit|tokens exceed|request entity too large|payload too large|上下文(?:长度|体积)?(?:过长|超限|超出)|超出(?:最大)?上下文|输入过长|提示词过长/i;

const codeOf = (error: unknown) => asText(failureOf(error).code).toUpperCase();
const wordsOf = (error: unknown) =>
  [failureOf(error).code, failureOf(error).message, failureOf(error).hint, failureOf(error).upstream]
    .map(asText)
    .join("\n");
/** Without a status nothing says that the server itself broke. */
const isRefusal = (error: unknown) => !failureOf(error).status || Number(failureOf(error).status) === 400;

export const isUpstreamSoftError = (error: unknown) => codeOf(error) === "UPSTREAM_SOFT_ERROR";

/** The account has nothing left: nothing helps until somebody pays. */
export const isUnpaid = (error: unknown) => failureOf(error).status === 402;

/** The account, the key or the user: no other model can help. */
export const isNonFallbackError = (error: unknown) =>
  NO_MODEL_HELPS.has(codeOf(error)) || [401, 402, 403].includes(Number(failureOf(error).status));

/** The model cannot answer now; asking it again would only cost time, or money. */
export function isModelUnavailableError(error: unknown): boolean {
  const { oversizedPrompt, status } = failureOf(error);
  if (!error || oversizedPrompt) return false;
  if (isUpstreamSoftError(error) || Number(status) === 404) return true;
  return isRefusal(error) && UNKNOWN_MODEL.test(wordsOf(error));
}

/** Not the model's fault: the same one can answer a shorter conversation. */
export function isContextOverflowError(error: unknown): boolean {
  const { oversizedPrompt, status } = failureOf(error);
  if (!error) return false;
  if (oversizedPrompt || Number(status) === 413) return true;
  if (["CONTEXT_LENGTH_EXCEEDED", "CONTEXT_OVERFLOW"].includes(codeOf(error))) return true;
  return (isRefusal(error) || isUpstreamSoftError(error)) && TOO_LONG.test(wordsOf(error));
}

/** A step's failure for the user; what the system calls a broken connection tells them nothing. */
export const stepFailure = (error: unknown): string =>
  /^读取响应(?:失败|超时)/.test(reasonOf(error))
    ? "网络中断，没有收到模型完整的回答。可以从断点继续，做完的步骤不会重来"
    : reasonWithHint(error);
