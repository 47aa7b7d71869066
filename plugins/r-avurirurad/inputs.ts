/*
 * Brings story text and reference pictures from outside into the panel, where each arrives as
 * fields of one "params:inject" message. Documents, whether dropped on the page or picked in a
 * dialog, all pass through fillStoryFromDocument, which appends their text. Pictures picked by
 * hand are appended too, while connected nodes are read by inject. Between calls inject remembers
 * what it last saw, so that it sends only when something has changed.
 */
import type { HubDocument, HubResource, HubTextItem } from "../../common/plugins/records";
import { cutTo, type Fields, reasonOf } from "../../common/values";
import type { Hub } from "../sdk/hub";
import type { ToolSdk } from "../sdk/tool-sdk";
import { MAX_REF_IMAGES } from "./scripts/grid";

const SCRIPT_DOC_RE = /\.(?:docx?|pdf|pptx?|xlsx?|txt|md|markdown|csv|tsv|json|rtf|odt)$/i;
/**
 * Either test is enough, so a file whose type the browser leaves empty still gets in by its
 * extension.
 */
const SCRIPT_TYPE = /^(?:text\/|application\/(?:pdf|msword|vnd\.openxmlformats-officedocument|vnd\.ms-|rtf))/;
const SCRIPT_TEXT_LIMIT = 20_000;

/**
 * The listeners stay on the document, so each call adds another set.
 */
function installDocumentDrop(dropped: (files: File[]) => void) {
  const overlay = Object.assign(document.createElement("div"), {
    className: "drop-hint",
    textContent: "松手，把脚本填进「你的故事」",
  });
  // Every element that the drag passes is entered and left.
  let depth = 0;
  const on = (
    type: "dragenter" | "dragover" | "dragleave" | "drop",
    work: (transfer: DataTransfer) => void,
  ) =>
    document.addEventListener(type, (event) => {
      // Dragged text or page elements carry no "Files" and keep their normal behaviour.
      if (!event.dataTransfer?.types.includes("Files")) return;
      // Without this on dragover the browser refuses the drop, and on drop it would open the file
      // itself.
      event.preventDefault();
      work(event.dataTransfer);
      // Checked after the count has changed. Passing from a parent to its child takes the depth
      // from 1 to 2 and back to 1, so the hint does not flicker.
      if (depth === 0) overlay.remove();
      else if (!overlay.isConnected) document.body.append(overlay);
    });
  on("dragenter", () => void (depth += 1));
  on("dragover", (transfer) => void (transfer.dropEffect = "copy"));
  on("dragleave", () => void (depth = Math.max(0, depth - 1)));
  on("drop", ({ files }) => {
    // A drop ends the drag without a last dragleave, so the count is reset by hand.
    depth = 0;
    dropped([...files]);
  });
}

/** How story and references reach the panel from outside: connected nodes, the canvas, documents. */
export function createInputs(hub: Hub, sdk: ToolSdk) {
  const { notify } = sdk.ui;
  const send = (payload: Fields) => sdk._dispatch("params:inject", payload);
  const complain = (words: string) => (error: unknown) => notify(`${words}：${reasonOf(error)}`, "error");
  const addresses = (resources: HubResource[]) => resources.map(({ url }) => url).slice(0, MAX_REF_IMAGES);
  let lastIncomingKey: string | undefined;
  let lastConnectedPrompt: string | undefined;

  function fillStoryFromDocument({ canceled, name = "脚本", text: whole = "" }: HubDocument) {
    if (canceled) return;
    const text = whole.trim();
    if (!text) return notify(`《${name}》里没有可用的文字`, "warning");
    // Exactly 20,000 characters still pass whole; the closing note is added to a longer text only.
    const isLong = text.length > SCRIPT_TEXT_LIMIT;
    const clipped = `${cutTo(text, SCRIPT_TEXT_LIMIT)}\n\n……（脚本较长，只取前 ${SCRIPT_TEXT_LIMIT} 字）`;
    send({ promptAppend: isLong ? clipped : text });
    notify(`已把《${name}》填进故事框${isLong ? `（超过 ${SCRIPT_TEXT_LIMIT} 字已截断）` : ""}，可以直接改`);
  }

  installDocumentDrop((files) => {
    // Only the first fitting file is read, even when several are dropped together.
    const file = files.find(({ name, type }) => SCRIPT_DOC_RE.test(name) || SCRIPT_TYPE.test(type));
    if (!file) notify("分镜面板只收脚本 / 文档；参考图请点「+」上传", "warning");
    else hub.files.extractDocument(file).then(fillStoryFromDocument, complain(`读取《${file.name}》失败`));
  });

  return {
    /**
     * Pictures that were added by hand stay for as long as the connected ones are the same, and so does an emptied
     * story: this is also heard of whenever a picture lands.
     */
    async inject() {
      const [pictures, texts] = await Promise.all([
        hub.canvas.getIncomingResources({ type: "image" }),
        hub.canvas.getIncomingResources<HubTextItem>({ type: ["text", "table"] }),
      ]);
      const referenceImages = addresses(pictures);
      // Covers the addresses that would be sent, in their order; a change beyond the first 14
      // pictures does not count.
      const key = referenceImages.join("|");
      const connectedPrompt = texts.map(({ text }) => text).join("\n\n");
      const hasOtherPictures = key !== lastIncomingKey;
      // On the first call both remembered values are undefined, so even an empty canvas is sent.
      // When only the text differs, referenceImages is left out of the message altogether.
      if (hasOtherPictures || connectedPrompt !== lastConnectedPrompt)
        send({ connectedPrompt, ...(hasOtherPictures && { referenceImages }) });
      lastIncomingKey = key;
      lastConnectedPrompt = connectedPrompt;
    },
    pickAndAppend: () =>
      hub.canvas
        .pickAsset({ type: "image", multiple: true, maxCount: MAX_REF_IMAGES })
        .then((picked) => send({ referenceImagesAppend: addresses(picked) }), complain("资源选取失败")),
    pickScriptAndFill: () => hub.files.pickDocument().then(fillStoryFromDocument, complain("读取脚本失败")),
  };
}
