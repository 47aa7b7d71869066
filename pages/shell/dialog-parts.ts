import { escapeHtml, icon, modalTitle } from "./markup";
import type { Replica } from "./replica";

/** A name as it is stored: cut without leaving half a character or a space at its end. */
export const cutName = (name: string, length: number): string =>
  name
    .trim()
    .slice(0, length)
    .replace(/[\ud800-\udbff]$/, "")
    .trim();

export interface Choice {
  /** The data attribute by which the choice is known, and its value. */
  attribute: string;
  value: string;
  /** Markup of the icon or picture in front. */
  lead: string;
  name: string;
  note: string;
  current?: boolean;
}

/** One line of a list from which the user picks. */
export const choiceMarkup = ({ attribute, value, lead, name, note, current }: Choice): string =>
  `<button class="pick" type="button" ${attribute}="${escapeHtml(value)}" ${current ? 'aria-current="true" data-autofocus' : ""}>` +
  `<span class="pick-lead">${lead}</span><span class="pick-text"><strong title="${escapeHtml(name)}">${escapeHtml(name)}${current ? "（当前）" : ""}</strong>` +
  `<small title="${escapeHtml(note)}">${escapeHtml(note)}</small></span>${icon(current ? "check" : "arrow-right", "pick-mark")}</button>`;

export const cancelButton = `<button class="button" type="button" data-close-modal>取消</button>`;

/** Hears presses of the dialog's controls that carry a data attribute. */
export function onPress(
  dialog: HTMLElement,
  attribute: string,
  run: (value: string, button: HTMLButtonElement) => unknown,
): void {
  dialog.addEventListener("click", (event) => {
    const button = (event.target as Element).closest<HTMLButtonElement>(`[${attribute}]`);
    if (button) void run(button.getAttribute(attribute)!, button);
  });
}

/** A disabled button loses the keyboard; this gives it a place again, unless the user has moved on. */
export function catchKeyboard(place: HTMLElement): void {
  if ([null, document.body].includes(document.activeElement as HTMLElement)) place.focus();
}

/** Keeps a button from starting its request twice. */
export async function whileBusy<Result>(
  button: HTMLButtonElement,
  work: () => Promise<Result>,
): Promise<Result> {
  const focused = document.activeElement === button;
  button.disabled = true;
  try {
    return await work();
  } finally {
    button.disabled = false;
    if (focused) catchKeyboard(button);
  }
}

/** Closes the dialog, unless another has taken its place while a request ran. */
export const closeDialog = (shell: Replica, dialog: HTMLElement) => {
  if (dialog.isConnected) shell.closeModal();
};

/** What was changed in forms that were closed without an answer, and what each field had held before. */
const unsaved = new Map<string, Map<string, { old?: string; value: string }>>();

/**
 * Gives a dialog's form back what was written in it when Escape or a press beside it closed it. A field that begins with
 * something else by now keeps that. 取消 and × throw the text away; so does what this answers, once it is saved.
 */
export function keepWriting(dialog: HTMLElement, key: string): () => void {
  const form = dialog.querySelector("form")!;
  const fields = [...form.elements].filter(
    (one): one is HTMLInputElement => "name" in one && one.name !== "",
  );
  const keyOf = (one: HTMLInputElement) => {
    const { about } = one.closest<HTMLElement>("[data-about]")?.dataset ?? {};
    return `${one.name} ${one.type === "checkbox" && one.value} ${about}`;
  };
  const contentOf = (one: HTMLInputElement) => (one.type === "checkbox" ? String(one.checked) : one.value);
  const before = new Map(fields.map((one) => [keyOf(one), contentOf(one)]));
  const forget = () => void unsaved.delete(key);

  for (const one of fields) {
    const { old, value } = unsaved.get(key)?.get(keyOf(one)) ?? {};
    if (value === undefined || old !== contentOf(one)) continue;
    // What is given back is not saved unseen.
    one.closest("details")?.setAttribute("open", "");
    if (one.type === "checkbox") one.checked = value === "true";
    else one.value = value;
    // What any other list lacks is gone.
    if (!("listedLater" in one.dataset) || one.value === value) continue;
    one.append(new Option(value, value));
    one.value = value;
  }
  form.addEventListener("input", () => {
    const now = fields.map(
      (one) => [keyOf(one), { old: before.get(keyOf(one)), value: contentOf(one) }] as const,
    );
    unsaved.set(key, new Map(now.filter(([, { old, value }]) => old !== value)));
  });
  onPress(dialog, "data-close-modal", forget);
  return forget;
}

export interface NameQuestion {
  title: string;
  label: string;
  value: string;
  length: number;
  /** Answers whether the name was taken; the dialog stays open otherwise. */
  save(name: string): Promise<boolean>;
}

/** A dialog that asks for one name. */
export function askForName(shell: Replica, { title, label, value, length, save }: NameQuestion): void {
  const dialog = shell.openModal(
    `${modalTitle(title, "pencil")}<form class="modal-form">` +
      `<label class="field"><span>${escapeHtml(label)}</span>` +
      `<input class="input" name="name" type="text" required maxlength="${length}" autocomplete="off" spellcheck="false" data-autofocus value="${escapeHtml(value)}" /></label>` +
      `<div class="modal-actions">${cancelButton}<button class="button primary" type="submit">保存</button></div></form>`,
  );
  if (!dialog) return;
  const input = dialog.querySelector("input")!;
  const submit = dialog.querySelector<HTMLButtonElement>("[type='submit']")!;
  requestAnimationFrame(() => input.select());
  dialog.querySelector("form")!.addEventListener("submit", async (event) => {
    event.preventDefault();
    const name = cutName(input.value, length);
    if (!name || submit.disabled) return;
    if (await whileBusy(submit, () => save(name))) closeDialog(shell, dialog);
  });
}

interface Confirmation {
  title: string;
  /** Markup. */
  text: string;
  action: string;
  /** Answers whether it was done; the dialog stays open otherwise. */
  run(): boolean | Promise<boolean>;
}

/** A dialog that asks before something is taken away. The keyboard starts on the way back. */
export function confirmRemoval(shell: Replica, { title, text, action, run }: Confirmation) {
  const dialog = shell.openModal(
    `${modalTitle(title, "trash")}${text}<div class="modal-actions">` +
      `<button class="button" type="button" data-close-modal data-autofocus>取消</button>` +
      `<button class="button danger" type="button" data-confirm>${icon("trash")}${escapeHtml(action)}</button></div>`,
  );
  if (!dialog) return undefined;
  onPress(dialog, "data-confirm", async (_, button) => {
    if (await whileBusy(button, async () => run())) closeDialog(shell, dialog);
  });
  return dialog;
}
