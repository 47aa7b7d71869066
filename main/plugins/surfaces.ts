import { relay } from "../../common/channels/plugins";
import type { Page, PageWindow } from "../../host";

/** Where one panel is shown: a pane of the main window's page, or a window of its own. */
export interface Surface {
  readonly id: string;
  readonly instance: string;
  readonly window?: PageWindow;
  /** The page that holds the frame; a window has none until it has loaded. */
  page?: Page;
  /** It still shows the launcher card. */
  card: boolean;
  /** What the panel has registered. */
  methods?: string[];
  snapshot?: { state: string; at: number; truncated: boolean };
}

export type Surfaces = ReturnType<typeof createSurfaces>;

/** The open panels, one for each plugin and instance. */
export function createSurfaces() {
  const open = new Set<Surface>();
  const watchers = new Set<() => void>();
  const closed: ((surface: Surface) => void)[] = [];

  const all = (id?: string) =>
    [...open]
      .filter((surface) => id === undefined || surface.id === id)
      .sort((a, b) => (a.instance < b.instance ? -1 : 1));
  function changed() {
    for (const watcher of watchers) watcher();
  }

  return {
    all,
    changed,
    /** Without an instance, the first that is open. */
    find: (id: string, instance?: string) =>
      all(id).find((surface) => !instance || surface.instance === instance),
    add(surface: Surface) {
      open.add(surface);
      changed();
    },
    remove(surface: Surface) {
      if (!open.delete(surface)) return;
      for (const listener of closed) listener(surface);
      changed();
    },
    onClosed: (listener: (surface: Surface) => void) => void closed.push(listener),
    tell(surface: Surface, event: string, data: unknown = null) {
      const { id, instance, page } = surface;
      if (open.has(surface)) page?.send(relay.onRelayEvent.channel, { id, instance, event, data });
    },
    /** What `look` finds, as soon as it does; undefined after the limit. */
    until: <Found>(look: () => Found | undefined, limit: number) =>
      new Promise<Found | undefined>((resolve) => {
        const end = (found?: Found) => {
          clearTimeout(timer);
          watchers.delete(watch);
          resolve(found);
        };
        const watch = () => {
          const found = look();
          if (found !== undefined) end(found);
        };
        const timer = setTimeout(end, limit);
        watchers.add(watch);
        watch();
      }),
  };
}
