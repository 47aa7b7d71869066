/*
 * Connects the page channels of chat and prompts to their services. Most handlers are wrapped so
 * that a failure is reported with a message of their own, while the two chat channels go to their
 * services without that wrapper. Optimising also sends events to the asking page while it runs.
 */
import { channels as table } from "../../common/channels";
import { enveloped } from "../base/enveloped";
import type { PaidAnswers } from "../base/paid-once";
import type { MainChannels } from "../channels";
import { FULL, failureIn, SHORT } from "../gateway/channels";
import type { ChatServices } from "./index";

const { mirabo } = table;

/** What pages may ask of the chat and prompt services. */
export function registerChatChannels({ handle }: MainChannels, services: ChatServices, paid: PaidAnswers) {
  const short = (message: string) => failureIn({ message, always: SHORT });
  handle(mirabo.chat, (request) => services.chat(request));
  // The service is passed as a function, so the call starts only when `paid` runs it.
  handle(mirabo.planChat, (request) => paid.once(request?.once, () => services.planChat(request)));
  handle(
    mirabo.optimize,
    enveloped(
      (request, page) => {
        // The id is spread last below, so an event cannot replace the id by which the page tells
        // its requests apart.
        const id = String(request?.id ?? "");
        // A page that has gone drops what is sent to it.
        const emit = (event: object) => page.send(mirabo.onOptimizeEvent.channel, { ...event, id });
        return services.optimizePrompt(request, { emit });
      },
      failureIn({ message: "提示词优化失败", always: FULL }),
    ),
  );
  // This method and the next three are handed over detached from `services`, so they must not rely
  // on `this`.
  handle(mirabo.optimizeLive, enveloped(services.optimizeLivePrompt, short("改写失败")));
  handle(mirabo.reversePrompt, enveloped(services.reverseImagePrompt, short("逆推失败")));
  handle(mirabo.storyboardShots, enveloped(services.optimizeStoryboardShots, short("拆镜失败")));
  handle(mirabo.scanLayers, enveloped(services.scanImageLayers, short("看图分析失败")));
}
