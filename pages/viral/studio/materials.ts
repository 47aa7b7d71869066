/*
 * Changes what a segment shows and sounds like: product photos, background, presenter and voice
 * sample. Importing a file, choosing a person and cloning a voice each end in setMaterials, which
 * alone writes to the segment's data here. It looks up the current segment when it is called, so a
 * result goes to whichever segment is current once the import or the clone is done. The actions
 * that import or clone are wrapped in told, which reports a rejection to the user.
 */
import { CLONE_AUDIO_MODEL } from "../../../common/models/catalogue";
import { html } from "../../html";
import { cancelButton, closeDialog, whileBusy } from "../../shell/dialog-parts";
import { importPaths, pickPaths } from "../files";
import type { Workshop } from "../workshop";
import type { Desk } from "./desk";
import {
  differing,
  MAX_PHOTOS,
  type MediaRecord,
  type SegmentData,
  untickKeyframes,
  VISUAL_FIELDS,
} from "./segment";
import type { Shelves } from "./shelves";

const FIXED = {
  image: { field: "sceneImage", title: "选择固定背景图" },
  audio: { field: "voiceReference", title: "选择单人说话的音色样本" },
} as const;

/** What every segment shows and says alike: the product's photos, the presenter, the background and the voice. */
export function createMaterials(workshop: Workshop, desk: Desk, shelves: Shelves) {
  const { shell, bridge, toast, warn, fail } = workshop;
  const { state } = desk;

  function setMaterials(change: Partial<SegmentData>) {
    const { data } = state.current;
    // The comparison needs the values from before the change. After Object.assign nothing would
    // differ, and keyframes made for the former look would stay ticked.
    if (differing(VISUAL_FIELDS, data, { ...data, ...change }).length > 0) untickKeyframes(data);
    Object.assign(data, change);
    state.quote = null;
    if (data.sourceSegment) desk.saveCurrentSegment();
    desk.changed();
  }

  async function addPhotos(paths: string[]) {
    if (paths.length === 0) return;
    const photos = () => state.current.data.productImages;
    // Only as many files are imported as still fit: with a limit of 4, three photos and five
    // paths, room is 1 and just the first path is taken.
    const room = MAX_PHOTOS - photos().length;
    if (room <= 0) return warn("最多支持 4 张商品参考图");
    const taken = await importPaths(workshop, "image", paths.slice(0, room), "导入图片失败");
    if (taken.length === 0) return warn("只能添加图片");
    // photos() is read again because the list may have changed during the import; the slice keeps
    // the limit even then.
    setMaterials({ productImages: [...photos(), ...taken].slice(0, MAX_PHOTOS) });
  }

  /** Nothing when the user thinks better of it. */
  async function pickOne(kind: "image" | "audio", title: string): Promise<MediaRecord | undefined> {
    const [path] = await pickPaths(workshop, kind, title);
    if (!path) return undefined;
    const [file] = await importPaths(workshop, kind, [path], "导入素材失败");
    // Cancelling the picker gives undefined, but a chosen file that yields nothing is an error, so
    // callers can tell the two apart.
    if (!file) throw new Error("素材导入失败，请重新选择。");
    return file;
  }

  async function pickFixedMedia(kind: "image" | "audio") {
    const file = await pickOne(kind, FIXED[kind].title);
    if (file) setMaterials({ [FIXED[kind].field]: file });
  }

  async function openCloneVoiceModal() {
    // Login comes first, so that nobody picks a recording only to be stopped afterwards.
    if (!(await shell.requireModelLogin())) return;
    const recording = await pickOne("audio", "选择 10–60 秒清晰单人干声音频");
    if (!recording) return;
    const form = html`<label class="field"><span>音色名称</span><input class="input" type="text" required maxlength="40" value="我的带货主播音色" data-autofocus /></label><p class="field-hint">已选音频：${recording.name}</p>`;
    const dialog = shell.openModal(
      `${shell.modalTitle("克隆专属带货音色", "mic")}<form class="modal-form">${form.text}<div class="modal-actions">${cancelButton}<button class="button primary" type="submit">开始克隆</button></div></form>`,
    );
    const submit = dialog?.querySelector<HTMLButtonElement>("[type=submit]");
    if (!dialog || !submit) return;
    dialog.addEventListener("submit", async (event) => {
      event.preventDefault();
      const typed = dialog.querySelector("input")?.value.trim();
      // The required attribute lets a name of spaces through, so the trimmed text is checked here
      // as well.
      if (!typed || submit.disabled) return;
      submit.textContent = "克隆中...";
      try {
        const voice = await whileBusy(submit, () =>
          bridge.mirabo.createAudioVoice({ name: typed, audioBase64: recording.src }),
        );
        const name = voice.name || typed;
        shelves.addVoice(voice);
        // The voice id, its model and the recording are set in one call, so the segment never
        // holds the new voice with the former model or sample.
        setMaterials({
          audioVoiceId: voice.id,
          audioModelId: CLONE_AUDIO_MODEL,
          voiceReference: { src: recording.src, name },
        });
        closeDialog(shell, dialog);
        toast(`音色克隆成功：${name}`);
      } catch (error) {
        // The dialog stays open after a failure, and the same recording can be submitted again.
        submit.textContent = "开始克隆";
        fail(error, "声音克隆失败");
      }
    });
  }

  const choosePresenter = () =>
    window.kelvoCharactersPage!.choosePerson({
      title: "从人物库选择固定角色",
      byHair: true,
      use({ id, name, src }) {
        setMaterials({ presenterMode: "character", presenter: { id, title: name || "人物库角色", src } });
        toast(`已绑定固定出镜人物：${name}`);
      },
    });

  const told = (otherwise: string, work: Promise<unknown>) => work.catch((error) => fail(error, otherwise));
  return {
    setMaterials,
    choosePresenter,
    dropPhotos: (paths: string[]) => told("导入图片失败", addPhotos(paths)),
    pickPhotos: () =>
      told("导入图片失败", pickPaths(workshop, "image", "选择商品实拍图（最多 4 张）").then(addPhotos)),
    pickFixedMedia: (kind: "image" | "audio") => told("导入素材失败", pickFixedMedia(kind)),
    cloneVoice: () => told("选择音频失败", openCloneVoiceModal()),
  };
}
