/*
 * Calls the registered channel handlers as a page would, without a window, and checks the shapes
 * that come back. A fake host keeps the handlers in a map by channel, the gateway is an object
 * holding only the methods that a test needs, and the hooks come from createHooks itself. The last
 * test skips the channels and runs raw model entries through the catalogue into picker lists.
 */
import { expect, test } from "vitest";
import { registerGatewayChannels, toModelLists } from "./channels";
import { MiraboError } from "./errors";
import { createHooks } from "./hooks";
import { toCatalogue } from "./models";

/** Answers requests as the host would, for one page that notes what it is sent. */
function connect(register: (channels: any) => void) {
  const handlers = new Map<string, (request: unknown, page: unknown) => unknown>();
  register({ handle: (member: any, handler: any) => handlers.set(member.channel, handler) });
  const sent: unknown[] = [];
  const page = { send: (channel: string, payload: unknown) => sent.push([channel, payload]) };
  // Being async, this turns a handler's immediate throw into a rejection, so callers can await
  // either outcome.
  return { sent, ask: async (channel: string, request?: unknown) => handlers.get(channel)!(request, page) };
}

const failing = (error: unknown) => async () => {
  throw error;
};
/**
 * Sets a status and both optional fields that the image channel should pass on; the number 7
 * reaches the page as text.
 */
const paid = new MiraboError("图片已生成，但未能保存到本地", {
  code: "IMAGE_RESULT_SAVE_FAILED",
  noRetrySameRequest: true,
  recoveryId: 7,
  status: 403,
});

test("a page learns all that it needs to fetch a paid image again", async () => {
  const { ask } = connect((channels) =>
    registerGatewayChannels(
      channels,
      { generateImage: failing(paid), transcribeAudio: failing(new Error("")) } as any,
      createHooks(() => undefined),
    ),
  );
  expect(await ask("kelvo:mirabo:image", {})).toEqual({
    ok: false,
    error: {
      message: paid.message,
      noRetrySameRequest: true,
      recoveryId: "7",
      status: 403,
      code: "IMAGE_RESULT_SAVE_FAILED",
      hint: "",
      upstream: "",
    },
  });
  expect(await ask("kelvo:mirabo:transcribe", {})).toEqual({
    ok: false,
    error: { message: "转写失败", code: "ERROR", hint: "" },
  });
});

// Each call must give the same three lines, whether submitVideo returns or throws. The listener
// that throws at the end costs only a log line: the task id and the very same error still reach
// the caller.
test("a submission is announced before and after, whatever becomes of it or of the listener", async () => {
  const heard: string[] = [];
  const hooks = createHooks((line) => heard.push(line));
  hooks.setGenerationHooks({
    onSubmitting: (client) => void heard.push(`start ${client?.nodeId}`),
    onSubmitEnd() {
      throw new Error("full disk");
    },
  });
  const submitVideo = async ({ model }: any) => {
    heard.push("submit");
    if (!model) throw paid;
    return { taskId: "t" };
  };
  const { ask } = connect((channels) => registerGatewayChannels(channels, { submitVideo } as any, hooks));
  const client = { nodeId: "n" };
  expect(await ask("kelvo:mirabo:video", { model: "m", client })).toEqual({ taskId: "t" });
  await expect(ask("kelvo:mirabo:video", { client })).rejects.toBe(paid);
  const once = ["start n", "submit", expect.stringContaining("full disk")];
  expect(heard).toEqual([...once, ...once]);
});

test("the pickers get names, prices and limits even where the gateway leaves them out", () => {
  // Video limits are read from `pricing`, the image limit from the entry itself. A null price
  // becomes an empty object.
  const video = { id: "v", type: "video", pricing: { max_ref_images: 3, resolutions: [{ value: "768P" }] } };
  const lists = toModelLists(
    toCatalogue(
      [{ id: "i", type: "image", max_ref_images: 2 }, video, { id: "c", type: "chat", pricing: null }],
      9,
    ),
  );
  expect(lists).toEqual({
    image: [{ id: "i", type: "image", displayName: "i", pricing: {}, maxRefImages: 2 }],
    video: [
      {
        id: "v",
        type: "video",
        displayName: "v",
        pricing: video.pricing,
        resolutions: video.pricing.resolutions,
        maxRefImages: 3,
        maxRefAudios: 0,
        endpoint: "/v1/videos/generations",
      },
    ],
    audio: [],
    chat: [{ id: "c", pricing: {} }],
    fetchedAt: 9,
  });
});
