import { html, icon, type Markup } from "../../html";

export interface FullWindow {
  host: HTMLElement;
  close(): void;
}

let current: FullWindow | undefined;

/**
 * Shows something over the whole window until Escape, its close button or a press beside it. There is one at a time;
 * the keyboard returns to where it was.
 */
export function openFullWindow({
  label,
  closeLabel,
  body,
  closed,
}: {
  label: string;
  closeLabel: string;
  body: Markup;
  closed?(): void;
}): FullWindow {
  current?.close();
  const before = document.activeElement as HTMLElement | null;
  const host = document.createElement("div");
  host.className = "full-window";
  host.tabIndex = -1;
  host.setAttribute("role", "dialog");
  host.setAttribute("aria-modal", "true");
  host.setAttribute("aria-label", label);
  host.innerHTML =
    html`${body}<button type="button" class="icon-button full-window-close" aria-label="${closeLabel}" title="${closeLabel}">${icon("x")}</button>`.text;
  const button = host.querySelector<HTMLElement>(".full-window-close");

  /** Keys mean what is shown here, not the canvas behind it. */
  function hear(event: KeyboardEvent) {
    if (event.key === "Escape") {
      event.preventDefault();
      shown.close();
    } else if (event.key === "Tab") {
      event.preventDefault();
      button?.focus();
    } else if (host.contains(event.target as Node)) return;
    event.stopPropagation();
  }
  const shown: FullWindow = {
    host,
    close() {
      if (current !== shown) return;
      current = undefined;
      document.removeEventListener("keydown", hear, true);
      host.remove();
      before?.focus({ preventScroll: true });
      closed?.();
    },
  };
  host.addEventListener("click", (event) => {
    if (event.target === host || button?.contains(event.target as Node)) shown.close();
  });
  // What happens here is none of the canvas's business.
  host.addEventListener("keydown", (event) => event.stopPropagation());
  document.addEventListener("keydown", hear, true);
  document.body.append(host);
  current = shown;
  host.focus({ preventScroll: true });
  return shown;
}
