/*
 * Connects the browser's channel group to the methods of one browser host, so that each request
 * ends in a host call. Plain values are wrapped as `ok` and `data`; methods whose result already
 * carries `ok` are passed on as they are. Progress of login checks goes the other way, to the page
 * that asked.
 */
import { channels as table } from "../../common/channels";
import type { MainChannels } from "../channels";
import type { BrowserHost } from ".";
import { refusing } from "./outcomes";

/**
 * `true as const` keeps `ok` a literal type, so a caller can tell an answer from a refusal by
 * testing it.
 */
const answer = <Data>(data: Data) => ({ ok: true as const, data });

export function registerBrowserChannels(channels: MainChannels, browser: BrowserHost) {
  const { handle } = channels;
  const group = table.browser;

  handle(group.state, () => answer(browser.snapshotState()));
  // `notifyRenderer` follows the spread, so a request cannot turn it on. `open` then sends no open
  // request to the pane and skips the 900 ms wait for its bounds.
  handle(group.open, async (request) => answer(await browser.open({ ...request, notifyRenderer: false })));
  handle(group.close, () => answer(browser.close()));
  handle(group.setBounds, (report, page) => {
    // The scale is set before the bounds that came with it. A missing or zero scale changes
    // nothing.
    if (report.scale) browser.setScale(report.scale);
    return browser.setBounds(report, page);
  });
  handle(group.navigate, (request) => refusing(browser.navigate)(request.url, request.tabId));
  handle(group.action, (request) => refusing(browser.performAction)(request.action, request));
  channels.listen(group.input, ({ surface, event }, page) => browser.surfaces[surface].input(event, page));
  channels.listen(group.drop, (request, page) => browser.drop(request, page));
  handle(group.selection, ({ surface }) => browser.surfaces[surface].selection());

  handle(group.extractMedia, (request) => browser.extractPageMedia(request?.tabId));
  handle(group.captureToCanvas, async (request) => {
    // The request may be absent: the tab is then undefined and the format "png", as it is for an
    // empty format.
    const wish = { tabId: request?.tabId, title: request?.title, format: request?.format || "png" };
    const shot = await refusing(browser.captureViewport)({ ...wish, saveToMedia: true });
    if (!shot.ok) return shot;
    const { mediaUrl, filePath, fileName, width, height, url, title } = shot;
    return answer({ kind: "image" as const, mediaUrl, filePath, fileName, width, height, url, title });
  });
  handle(group.importMedia, async (request) => {
    const saved = await refusing(browser.downloadMediaToLibrary)(request);
    // The whole result goes under `data`, its own `ok` included.
    return saved.ok ? answer(saved) : saved;
  });
  handle(group.listFileInputs, (request) => browser.listFileInputs(request ?? {}));
  handle(group.uploadFiles, (request) => refusing(browser.uploadFilesToInput)(request, { isPicked: true }));
  handle(group.publishPost, (request) => browser.publishSocialPost(request));

  handle(group.getConfig, () => answer(browser.visionConfig.masked()));
  handle(group.saveConfig, (patch) => answer(browser.visionConfig.save(patch)));

  handle(group.listProfiles, () => answer(browser.listProfiles()));
  handle(group.profilesCookieStatus, () =>
    refusing(async () => answer(await browser.inspectProfilesWithCookies()))(),
  );
  handle(group.createProfile, (request) => browser.createProfile(request));
  // An empty `profileId` counts as missing and gives way to `profile`; renaming and deleting fall
  // back to `id` instead.
  handle(group.switchProfile, (request) =>
    browser.switchProfile(request.profileId || request.profile, request),
  );
  handle(group.renameProfile, (request) => browser.renameProfile(request.profileId || request.id, request));
  handle(group.deleteProfile, (request) => browser.deleteProfile(request.profileId || request.id));
  handle(group.clearProfile, (request) => browser.clearProfileSession(request));
  handle(group.openPlatformLogin, (request) => browser.openPlatformLogin(request));
  handle(group.checkCreatorLogins, (request, page) => {
    const requestId = request?.requestId;
    return browser.checkCreatorLogins(request ?? {}, (progress) => {
      // Progress needs a safe integer to be matched to its request: 7 is sent on, "7" and 1.5 are
      // not. The check itself still runs and answers.
      if (requestId === undefined || !Number.isSafeInteger(requestId)) return;
      channels.sendTo(page, group.onCreatorLoginStatus, { requestId, ...progress });
    });
  });
}
