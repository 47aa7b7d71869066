// Keeps the current shot's card at the top of the list while the film plays.
const MARGIN = 16;

function followCurrentShot(video: HTMLElement, cards: HTMLElement, tools: HTMLElement) {
  const box = Object.assign(document.createElement("input"), {
    type: "checkbox",
    id: "follow-current-shot",
    checked: true,
  });
  const control = Object.assign(document.createElement("label"), { className: "report-follow-control" });
  control.append(box, document.documentElement.lang === "en" ? "Follow current shot" : "自动跟随当前镜头");
  tools.prepend(control);
  // The id of the shot last scrolled to. Repeated events within one shot then leave the reader's
  // own scrolling alone.
  let followed: string | undefined;
  let isQueued = false;

  function follow(isForced: boolean) {
    if (!box.checked) return;
    const row = cards.querySelector<HTMLElement>("[data-player-shot].is-current");
    const isNew = row?.dataset.playerShot !== followed;
    // Recorded even when no card is current, so a card that returns after filtering counts as new.
    followed = row?.dataset.playerShot;
    if (!row || !(isNew || isForced)) return;
    // With the list's top at 100, a border of 1 and the card at 400, the card lies 299 below the
    // inner edge. At a scroll position of 200 the list goes to 200 + 299 - 16 = 483.
    const below = row.getBoundingClientRect().top - cards.getBoundingClientRect().top - cards.clientTop;
    cards.scrollTo({ top: cards.scrollTop + below - MARGIN, behavior: "instant" });
  }

  function queue() {
    // Many events and class changes can fall into one frame; they share a single run of follow.
    if (isQueued) return;
    isQueued = true;
    requestAnimationFrame(() => {
      isQueued = false;
      follow(false);
    });
  }

  // Watches for is-current moving between cards and for cards being replaced.
  new MutationObserver((changes) => {
    // In the other layout the card stands elsewhere.
    if (changes.some(({ type, target }) => type === "attributes" && target === cards)) followed = undefined;
    queue();
  }).observe(cards, { subtree: true, childList: true, attributeFilter: ["class"] });
  for (const event of ["timeupdate", "seeked", "loadedmetadata", "play", "ended"])
    video.addEventListener(event, queue);
  // Ticking the box or resizing scrolls even if the shot is the same.
  box.addEventListener("change", () => follow(true));
  addEventListener("resize", () => follow(true));
  queue();
}

const [video, cards, tools] = ["report-video", "cards", "library-tools"].map((id) =>
  document.getElementById(id),
);
if (video && cards && tools) followCurrentShot(video, cards, tools);

export {};
