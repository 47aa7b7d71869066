// Small tools for the methods that a panel offers to the agent.
import { cleanText, reasonOf } from "../../common/values";
import type { Methods } from "./methods";

declare global {
  interface Window {
    KELVO_AGENT?: typeof toolkit;
    __kelvoPanelModel?: string;
  }
}

const toolkit = Object.freeze({
  norm: cleanText,
  visible: (element: Element) =>
    element.checkVisibility({ opacityProperty: true, visibilityProperty: true }) &&
    element.getBoundingClientRect().width * element.getBoundingClientRect().height > 0,
  sleep: (ms: number) => new Promise((resolve) => setTimeout(resolve, ms)),
  /** Through the setter of the field's type: a framework that holds the value then takes it as typing. */
  setInput(field: Element | null, value: string) {
    if (!field) return false;
    Reflect.set(Object.getPrototypeOf(field), "value", value, field);
    for (const type of ["input", "change"]) field.dispatchEvent(new Event(type, { bubbles: true }));
    return true;
  },
  register(methods: Methods): boolean {
    const named = Object.entries(methods).map(([name, run]): [string, Methods[string]] => [
      name,
      async (args) => {
        try {
          return await run(args);
        } catch (error) {
          throw new Error(`${name}: ${reasonOf(error)}`);
        }
      },
    ]);
    return window.kelvoPlugin?.handle(Object.fromEntries(named)) ?? false;
  },
});

window.KELVO_AGENT ??= toolkit;
window.addEventListener("kelvo:panel-model", (event) => {
  window.__kelvoPanelModel = (event as CustomEvent<string>).detail || window.__kelvoPanelModel;
});
