import type { ConfirmRequest } from "../../../common/records/agent";
import { asText } from "../../../common/values";
import type { Shell } from "../../shell/shell";
import { confirmMarkup, isPromptEditable, rejectLabel } from "./markup";

/** A press in the moment in which the dialog appears was meant for what lay there before. */
const SETTLING_MS = 400;

interface Surroundings {
  /** Names the project when it is not the shown one. */
  prefix(): string;
  waitMs: number;
  deadline(): number;
  extended(): boolean;
  decide(approve: boolean): void;
}

/** What the user sees of a confirmation. It may be shown more than once; a changed prompt outlives that. */
export function confirmDialog(shell: Shell, request: ConfirmRequest, around: Surroundings) {
  let dialog: HTMLElement | undefined;
  let shownAt = 0;
  let prompt = asText(request.args.prompt);
  const element = <Type extends HTMLElement>(name: string) =>
    dialog?.querySelector<Type>(`#toolConfirm${name}`) ?? null;

  /** The time that is left. When it is over, nothing can be approved any more. */
  function paint(): void {
    const [approve, reject, hint] = [
      element<HTMLButtonElement>("Approve"),
      element("Reject"),
      element("Hint"),
    ];
    if (!approve || !reject || !hint) return;
    const now = Date.now();
    const left = around.deadline() - now;
    reject.textContent = rejectLabel(left);
    approve.disabled = left <= 0 || now - shownAt < SETTLING_MS;
    if (!around.extended() || hint.classList.contains("is-extended")) return;
    hint.textContent = "（检测到鼠标操作，已延长至 3 分钟无操作再自动取消）";
    hint.classList.add("is-extended");
  }

  return {
    paint,
    prompt: () => prompt.trim(),
    remember: () => element<HTMLInputElement>("Remember")?.checked === true,
    focusPrompt: () => element("Prompt")?.focus(),
    show(): HTMLElement | undefined {
      const wide = isPromptEditable(request);
      const shown = wide ? { ...request, args: { ...request.args, prompt } } : request;
      dialog = shell.openModal(confirmMarkup(shell, shown, around.prefix(), around.waitMs), { wide });
      if (!dialog) return undefined;
      dialog.setAttribute("aria-describedby", "toolConfirmText toolConfirmWarning toolConfirmFacts");
      element("Approve")!.addEventListener("click", () => around.decide(true));
      element("Reject")!.addEventListener("click", () => around.decide(false));
      const field = element<HTMLTextAreaElement>("Prompt");
      field?.addEventListener("input", () => {
        prompt = field.value;
      });
      shownAt = Date.now();
      paint();
      setTimeout(paint, SETTLING_MS);
      return dialog;
    },
  };
}
