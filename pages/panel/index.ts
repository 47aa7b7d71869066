// The page of a panel window: a title, the Run button, and the panel or its launcher card.
import type { ReplyOf } from "../../common/channels/define";
import { panelWindow, relay } from "../../common/channels/plugins";
import { CARD_EXPANDED } from "../../common/plugins/records";
import { fieldsOf, reasonOf } from "../../common/values";
import { createPluginFrame } from "../plugin-frame";

const element = (id: string) => document.getElementById(id) as HTMLElement;

/**
 * The settings must arrive before anything is drawn: title, theme and the choice between card and
 * panel all come from them. A rejected call ends the start and reaches the catch below.
 */
async function start(wire: NonNullable<Window["hostWire"]>) {
  const host: Parameters<typeof createPluginFrame>[0] = {
    relayCall: (request) => wire.call(relay.relayCall.channel, request),
    onRelayEvent: (listener) => wire.listen(relay.onRelayEvent.channel, (told) => listener(told as never)),
    onReconnected: (listener) => wire.listen(relay.onReconnected.channel, () => listener()),
  };
  const config = (await wire.call(panelWindow.attachWindow.channel)) as ReplyOf<
    typeof panelWindow.attachWindow
  >;
  const setTheme = (theme: unknown) => void (document.documentElement.dataset.theme = String(theme));
  // The first theme is read from the panel's own address; later ones come with events.
  setTheme(new URLSearchParams(config.src.split("?")[1]).get("__theme"));
  document.title = element("panelTitle").textContent = config.name;
  element("panelAbout").textContent = config.description;

  function showPanel() {
    // The theme may have changed while the card was showing, so the address gets the present one:
    // `__theme=light` becomes `__theme=dark` on a page that has turned dark.
    const src = config.src.replace(/__theme=\w+/, `__theme=${document.documentElement.dataset.theme}`);
    const frame = createPluginFrame(host, { ...config, src }, config.instance);
    element("panelBody").replaceChildren(frame.element);
    // A first click has a detail of 1 and the keyboard gives 0, so both run; the second click of a
    // pair has 2.
    element("panelRun").hidden = false;
    // It costs: a double click is one order.
    element("panelRun").onclick = ({ detail }) => detail < 2 && frame.tell({ event: "host:run", data: null });
  }
  host.onRelayEvent(({ event, data }) => {
    if (event === "app:change") setTheme(fieldsOf(data).theme);
    if (event === CARD_EXPANDED) showPanel();
  });
  // This only asks. The panel is built when the expanded event comes back through the relay.
  element("panelExpand").onclick = () => wire.notify(panelWindow.expandCard.channel);
  if (config.card) element("panelCard").hidden = false;
  else showPanel();
}

if (window.hostWire) {
  start(window.hostWire).catch((error) => void (element("panelBody").textContent = reasonOf(error)));
}
