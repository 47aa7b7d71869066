import type { Fields } from "../../common/values";
import type { Hub } from "./hub";

export type Locale = "zh" | "en";
/** The page's answers to the events of its bundle. */
export type Answers = Record<string, (data: Fields) => unknown>;
export type ToolSdk = ReturnType<typeof buildShimSdk>;

export interface AdapterContext {
  hub: Hub;
  toolId: string;
  /** Of its console lines. */
  tag: string;
  answers: Answers;
}

export function pickLocale(hostLocale: string, search = location.search): Locale {
  const asked = new URLSearchParams(search).get("locale");
  if (asked === "zh" || asked === "en") return asked;
  return hostLocale === "zh" ? "zh" : "en";
}

/** All that a panel's bundle knows of the world. Events are its border with the page. */
export function buildShimSdk({ hub, toolId, tag, answers }: AdapterContext, locale: Locale) {
  const listeners = new Map<string, (payload: Fields) => void>();
  /** The latest of each event that came before the bundle listened. */
  const pendingEvents = new Map<string, Fields>();
  const warn = (what: string) => (error: unknown) => console.warn(`[${tag}] ${what}`, error);

  function _dispatch(event: string, payload: Fields) {
    const handler = listeners.get(event);
    if (!handler) return void pendingEvents.set(event, payload);
    try {
      handler(payload);
    } catch (error) {
      warn(event)(error);
    }
  }

  const { storage, config, canvas, files, models, prompt } = hub;
  return {
    locale,
    toolId,
    storage,
    config,
    canvas,
    files,
    models,
    prompt,
    warn,
    _dispatch,
    ui: {
      notify: (...notice: Parameters<Hub["ui"]["notify"]>) =>
        void hub.ui.notify(...notice).catch(warn("notify failed")),
    },
    track: (event: string, properties: Fields = {}) => console.debug(`[${tag} track]`, event, properties),
    checkLogin: async () => true,
    uploadFile: (source: File) => files.uploadToCdn({ source }),
    /** Settles when the page has dealt with the event. */
    async emit(event: string, data: Fields = {}) {
      if (Object.hasOwn(answers, event)) await answers[event](data);
      else console.debug(`[${tag} emit] unknown event`, event);
    },
    on(event: string, handler: (payload: Fields) => void) {
      listeners.set(event, handler);
      const parked = pendingEvents.get(event);
      pendingEvents.delete(event);
      if (parked) _dispatch(event, parked);
      return () => void listeners.delete(event);
    },
  };
}
