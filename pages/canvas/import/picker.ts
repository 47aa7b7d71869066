/*
 * Files are chosen in two ways here: through the page's one file input, whose caller brings along
 * what happens to the files, and through the system's dialog behind the bridge, whose paths go
 * straight into the import. The upload action and the upload control on a node both use the first
 * way. Both ways end in a toast when something fails.
 */
import { MEDIA_EXTENSIONS, type MediaFileKind } from "../../../common/records/media";
import { failureOf } from "../../../common/values";
import { dataOf } from "../../answer";
import { type Canvas, extend } from "../core/canvas";

export interface FileChoice {
  accept: string;
  multiple?: boolean;
  /** Hears only of a real choice. A failure is shown. */
  use(files: File[]): unknown;
}

declare module "../core/canvas" {
  interface Canvas {
    /** Opens the page's file chooser. Whoever asks brings along what becomes of the files. */
    chooseFiles(choice: FileChoice): void;
    /** Lets the user pick media in the system's dialog and puts them on the canvas; answers how many nodes came. */
    pickLocalMedia(options?: { title?: string; kinds?: MediaFileKind[] }): Promise<number>;
  }
}

const DOCUMENTS = ["pdf", "docx", "xlsx", "pptx", "txt", "md", "csv", "json", "yaml", "yml", "html"];
/**
 * `join()` without an argument puts commas between the entries, as `accept` expects.
 */
const ANY_FILE = [
  "image/*",
  "video/*",
  "audio/*",
  ...[...Object.values(MEDIA_EXTENSIONS).flat(), ...DOCUMENTS].map((one) => `.${one}`),
].join();

export function installFilePicker(canvas: Canvas) {
  const input = canvas.element<HTMLInputElement>("canvasFileInput");
  // The input and its change listener are shared, so this tells the listener whose choice has come
  // in. A later chooseFiles replaces it.
  let asked: FileChoice | undefined;

  function chooseFiles(choice: FileChoice) {
    asked = choice;
    input.accept = choice.accept;
    input.multiple = choice.multiple ?? false;
    // Choosing the same file again is a choice, too.
    input.value = "";
    input.click();
  }

  input.addEventListener("change", async () => {
    // The copy keeps the files in hand even if another chooseFiles resets the input while `use` is
    // still running.
    const files = [...(input.files ?? [])];
    const choice = asked;
    if (files.length === 0 || !choice) return;
    try {
      await choice.use(files);
    } catch (error) {
      canvas.toast(failureOf(error).message || "读取文件失败", "alert");
    }
  });

  async function pickLocalMedia({
    title = "选择要导入的素材",
    kinds = ["video", "image", "audio"],
  }: {
    title?: string;
    kinds?: MediaFileKind[];
  } = {}): Promise<number> {
    const media = canvas.bridge?.media;
    if (!media) {
      canvas.toast("导入本地素材需要在桌面版里使用", "alert");
      return 0;
    }
    try {
      const { files } = await dataOf(media.pickFiles({ title, kinds }), "打开文件选择框失败");
      if (files.length === 0) {
        canvas.toast("没有选择文件", "alert");
        return 0;
      }
      canvas.toast(`正在导入 ${files.length} 个文件…`);
      // The answer counts nodes that received something, not files picked. Files that fail inside
      // the import are reported there and do not throw here.
      return await canvas.importDroppedFiles(
        files.map(({ name, path }) => ({ name, path })),
        { isAside: true },
      );
    } catch (error) {
      canvas.toast(failureOf(error).message || "导入失败", "alert");
      return 0;
    }
  }

  canvas.addActions.set("upload", () => {
    canvas.closeAddMenu();
    chooseFiles({ accept: ANY_FILE, multiple: true, use: (files) => canvas.importDroppedFiles(files) });
  });
  canvas.controls.add({
    on: "click",
    attribute: "data-upload-node",
    stop: true,
    run({ node }) {
      if (!node) return;
      const accept = node.type === "video" ? "video/*" : "image/*";
      chooseFiles({
        accept,
        // A file the node does not take lands beside it. If the node has gone by the time of the
        // choice, the file is placed like one without a target.
        use: (files) => canvas.importDroppedFiles(files.slice(0, 1), { intoNodeId: node.id }),
      });
    },
  });

  extend(canvas, { chooseFiles, pickLocalMedia });
}
