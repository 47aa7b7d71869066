const STEP = 40;

/** Lists that may be very long: each is drawn as far as it was scrolled, and grows when its end comes near. */
export function createLongLists(redraw: () => void) {
  const lengths = new Map<string, number>();
  const ends = new IntersectionObserver(
    (changes) => {
      const reached = changes.filter(({ isIntersecting }) => isIntersecting);
      for (const { target } of reached) {
        const list = decodeURIComponent((target as HTMLElement).dataset.listEnd!);
        lengths.set(list, (lengths.get(list) ?? STEP) + STEP);
      }
      if (reached.length > 0) redraw();
    },
    { scrollMargin: "600px" } as IntersectionObserverInit,
  );

  return {
    markup<Item>(list: string, items: Item[], markupOf: (item: Item) => string): string {
      const drawn = items.slice(0, lengths.get(list) ?? STEP);
      const end = `<i class="list-end" data-list-end="${encodeURIComponent(list)}"></i>`;
      return drawn.map(markupOf).join("") + (drawn.length < items.length ? end : "");
    },
    /** After the lists were drawn into the region. */
    watch(region: Element | null) {
      ends.disconnect();
      for (const end of region?.querySelectorAll("[data-list-end]") ?? []) ends.observe(end);
    },
    shorten: () => lengths.clear(),
  };
}
