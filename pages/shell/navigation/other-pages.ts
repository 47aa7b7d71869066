/**
 * Runs the scripts of the pages that the first screen does not show, once that one stands. The markup names them in a
 * template, which the browser leaves alone. Answers when all have run; absent when the page names none.
 */
export function loadOtherPages(): Promise<unknown> | undefined {
  const named = document
    .querySelector<HTMLTemplateElement>("#otherPages")
    ?.content.querySelectorAll("script");
  if (!named?.length) return undefined;
  const run = (source: string) =>
    new Promise((ended) => {
      const script = document.createElement("script");
      script.src = source;
      script.async = false;
      script.onload = ended;
      script.onerror = ended;
      document.head.append(script);
    });
  return new Promise((ended) => {
    const start = () => Promise.all([...named].map((script) => run(script.getAttribute("src")!))).then(ended);
    // A task of its own: the page counts as loaded only when its listeners have ended.
    window.addEventListener("load", () => setTimeout(start));
  });
}
