/**
 * A list of tabs with its keyboard: the arrow keys, Home and End walk through it, Tab leaves it. `choose` gets the tab
 * that the user picked; the answered function marks one as selected.
 */
export function wireTabs(list: HTMLElement, choose: (tab: HTMLElement) => void): (tab: HTMLElement) => void {
  const tabs = () => [...list.querySelectorAll<HTMLElement>("[role='tab']")].filter((tab) => !tab.hidden);

  function mark(selected: HTMLElement): void {
    for (const tab of list.querySelectorAll<HTMLElement>("[role='tab']")) {
      tab.setAttribute("aria-selected", String(tab === selected));
      tab.tabIndex = tab === selected ? 0 : -1;
    }
  }

  list.addEventListener("click", (event) => {
    const tab = (event.target as Element).closest<HTMLElement>("[role='tab']");
    if (tab) choose(tab);
  });
  list.addEventListener("keydown", (event) => {
    const all = tabs();
    const at = all.indexOf(event.target as HTMLElement);
    const step = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 }[event.key];
    const next =
      event.key === "Home"
        ? all[0]
        : event.key === "End"
          ? all.at(-1)
          : step && all[(at + step + all.length) % all.length];
    if (!next || at < 0) return;
    event.preventDefault();
    next.focus();
    choose(next);
  });
  return mark;
}
