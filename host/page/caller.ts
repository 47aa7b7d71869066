const MARK = "● ";

/** Tells whether the user is at this page, and marks its title when they are called to it. */
export function createCaller(report: (watched: boolean) => void) {
  const watched = () => document.hasFocus() && document.visibilityState === "visible";

  function mark(on: boolean) {
    const title = document.title.replace(MARK, "");
    document.title = on && !watched() ? MARK + title : title;
  }

  function changed() {
    if (watched()) mark(false);
    report(watched());
  }
  for (const type of ["focus", "blur"]) window.addEventListener(type, changed);
  document.addEventListener("visibilitychange", changed);
  return { mark, report: () => report(watched()) };
}
