/*
 * Turns clicks, input and dropped files within the host into calls on the tab shown at that
 * moment. The listeners sit on the host and search upwards from the target for a marked element,
 * so controls can be redrawn without binding again. After an action or a field's handler the page
 * is drawn at once.
 */
import type { Tab, Workshop } from "./workshop";

/** Hears the controls of the page once, whichever of them are drawn. */
export function bindEvents(host: HTMLElement, { bridge, render }: Workshop, shown: () => Tab) {
  const closest = ({ target }: Event, selector: string) =>
    (target as Element).closest<HTMLInputElement>(selector);

  host.addEventListener("click", (event) => {
    const { act = "", value = "" } = closest(event, "[data-act]")?.dataset ?? {};
    if (!act) return;
    // Not awaited: an action that finishes later has to draw its own result.
    void shown().actions[act]?.(value);
    render();
  });

  function hear(field: HTMLInputElement) {
    const value = field.type === "checkbox" && !field.checked ? "" : field.value;
    void shown().fields[field.dataset.field ?? ""]?.(value, Number(field.dataset.at));
    render();
  }
  host.addEventListener("input", (event) => {
    const field = closest(event, "[data-field]");
    // Number fields wait for `change`; typing 12 would otherwise pass on 1 first.
    if (field && field.type !== "number") hear(field);
  });
  host.addEventListener("change", (event) => {
    const field = closest(event, "[data-field]");
    if (!field) return;
    if (field.type === "number") {
      hear(field);
      // What was not taken as it was typed shows what it became.
      field.value = field.defaultValue;
    }
    shown().committed?.(field.dataset.field ?? "");
  });

  host.addEventListener("dragover", (event) => {
    const region = closest(event, "[data-drop]");
    if (!region || !event.dataTransfer?.types.includes("Files")) return;
    // Without this the browser would not allow a drop here.
    event.preventDefault();
    region.classList.add("is-dropping");
  });
  host.addEventListener("dragleave", (event) =>
    closest(event, "[data-drop]")?.classList.remove("is-dropping"),
  );
  host.addEventListener("drop", (event) => {
    const region = closest(event, "[data-drop]");
    const files = [...(event.dataTransfer?.files ?? [])];
    region?.classList.remove("is-dropping");
    if (!region || files.length === 0) return;
    event.preventDefault();
    void shown().dropped?.(files.map((file) => bridge.pathForFile(file)).filter(Boolean));
  });
}
