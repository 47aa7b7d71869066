import { escapeHtml } from "./markup";

/** A yes-or-no question above whatever is open; the dialog beneath stays as it is. */
export function askFirst(
  question: string,
  yes: string,
  tone: "primary" | "danger" = "primary",
): Promise<boolean> {
  const box = document.createElement("dialog");
  box.className = "question";
  box.setAttribute("aria-label", question);
  box.innerHTML =
    `<p>${escapeHtml(question)}</p><div class="modal-actions">` +
    `<button class="button" type="button" value="no" autofocus>取消</button>` +
    `<button class="button ${tone}" type="button" value="yes">${escapeHtml(yes)}</button></div>`;
  // The keyboard is the question's own: Escape must not close the dialog beneath it as well.
  box.addEventListener("keydown", (event) => event.stopPropagation());
  box.addEventListener("click", (event) => {
    const button = (event.target as Element).closest("button");
    if (button) box.close(button.value);
  });
  document.body.append(box);
  box.showModal();
  return new Promise((resolve) => {
    box.addEventListener("close", () => {
      box.remove();
      resolve(box.returnValue === "yes");
    });
  });
}
