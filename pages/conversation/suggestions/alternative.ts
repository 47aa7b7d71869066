import { DEFAULT_FALLBACK_MODEL } from "../../../common/models/catalogue";
import type { Shell } from "../../shell/shell";
import type { AssistantEntry } from "../records";

export interface RetryAlternative {
  model: string;
  suggestionLabel: string;
  buttonLabel: string;
  title: string;
}

/** Another model that may do better with a run that stopped; null when there is none to offer. */
export function retryAlternativeOption(shell: Shell, reply: AssistantEntry): RetryAlternative | null {
  // A reply names its model as the user knows it.
  const find = (name = "") =>
    shell.v3Models.find(({ id, upstreamId, displayName }) =>
      [id, upstreamId, displayName].includes(name.trim()),
    );
  const fallback = find(DEFAULT_FALLBACK_MODEL);
  if (!fallback) return null;
  if (find(reply.model) !== fallback) {
    return {
      model: fallback.id,
      suggestionLabel: "换 Kimi K3.1 Pro 继续（更稳、不空正文）",
      buttonLabel: "换 Kimi 继续",
      title: "保留断点，换一个更稳的模型跑下一步（Gemini 现在偶发空正文）",
    };
  }
  const wanted = find(reply.requestedModel);
  if (!wanted || wanted === fallback) return null;
  return {
    model: wanted.id,
    suggestionLabel: `换回 ${wanted.displayName} 继续`,
    buttonLabel: `换回 ${wanted.displayName}`,
    title: "备用模型这一步没跑通，换回你自己选的模型接着跑",
  };
}
