/*
 * Assembles the tools for pictures, films, sound and documents, and the chat that uses them.
 * Materials come first because the gallery, video tools, sight and chat all read through them;
 * ffmpeg must precede previews, media tools and video tools. The chat in turn supplies
 * describeFrames to the video splitter. Channels are registered along the way, and unfinished work
 * is tied to the program's life through a job count, a stop hook and a clean-up hook. Later stages
 * take what they need from the returned object.
 */
import { join } from "node:path";
import { createPaidAnswers } from "../base/paid-once";
import { removeOldWork } from "../base/work-files";
import { createChat } from "../chat";
import { registerChatChannels } from "../chat/channels";
import { createDocumentReader } from "../documents/reader";
import { dramaSkills } from "../drama";
import { createCharacterGallery } from "../gallery";
import { createMediaTools } from "../media";
import { registerMediaChannels } from "../media/channels";
import { createFfmpeg } from "../media/ffmpeg";
import { createMaterials } from "../media/material";
import { createPreviews } from "../media/previews";
import { createSight } from "../media/sight";
import { createSkillStore } from "../skills";
import { skillLibraries } from "../skills/folder";
import { createVideoTools } from "../video";
import { registerVideoChannels } from "../video/channels";
import { createJobs } from "../video/jobs";
import { createVideoSplit } from "../video/split";
import { createFaceCheck } from "../video/split/faces";
import type { CloudStage } from "./cloud";

export type MediaStage = CloudStage & ReturnType<typeof startMedia>;

/** By then the start is over. */
const OLD_WORK_MS = 60_000;

/** Work on pictures, films, sound and documents, and the chat that can look at them. */
export function startMedia(earlier: CloudStage) {
  const { host, life, settings, userData, appRoot, log, channels, runtimes } = earlier;
  const { galleryFiles, gateway, linkService, account } = earlier;
  const galleryFile = galleryFiles.ensureCachedFile;
  const { media, requests } = gateway.core;
  const materials = createMaterials({
    ...media,
    galleryFile,
    fetch: requests.resilientFetch,
    appDir: appRoot,
  });
  const gallery = createCharacterGallery({
    userData,
    materials,
    media,
    files: galleryFiles,
    pictures: host.pictures,
  });
  gallery.registerIpc(channels);
  const documents = createDocumentReader({ script: join(appRoot, "main/documents-worker.js") });
  const ffmpeg = createFfmpeg(runtimes);
  // Previews need ffmpeg and the picture host, so the protocol is registered here and not where
  // the gateway is created.
  gateway.registerProtocol(
    createPreviews({
      ffmpeg,
      pictures: host.pictures,
      mediaDir: media.mediaDir,
      serveMedia: gateway.core.serveMedia,
      cacheDir: join(userData, "previews"),
      cacheBytes: settings.previewCacheBytes,
    }),
  );
  const mediaTools = createMediaTools({
    core: gateway.core,
    host,
    runtimes,
    ffmpeg,
    linkService,
    settings,
    userData,
    galleryFile,
    appDir: appRoot,
    extractDocumentText: documents.extractDocumentText,
  });
  // The timer is unreferenced and does not keep the process alive; if the program ends within the
  // minute, this sweep does not run.
  setTimeout(removeOldWork, OLD_WORK_MS).unref();
  // The gateway is spread last, so a member of it named folder, materials or ffmpeg would replace
  // the one given before it.
  const videoTools = createVideoTools({ folder: media, materials, ffmpeg, ...gateway });
  registerMediaChannels(channels, mediaTools);
  const tikhub = linkService.status().keySource === "none" ? "off" : "on";
  log(
    `[media] ipc ready · mediaDir=${media.mediaDir()} · binDir=${join(userData, "bin")} · tikhub=${tikhub}`,
  );
  const sight = createSight({ materials, ...runtimes });
  const skillsDirs = skillLibraries(appRoot, userData);
  const chat = createChat({
    core: gateway.core,
    account,
    materials,
    sight,
    settings,
    skillsDirs,
    userData,
    log,
  });
  // Chat and video channels must receive this same instance, so that both work with one record of
  // paid answers.
  const paid = createPaidAnswers();
  registerChatChannels(channels, chat, paid);
  // Not awaited, so the start does not wait for refunds. The clean-up hook below handles what is
  // unfinished when the program ends.
  void chat.refundLeft();
  life.onCleanUp(chat.refundUnfinished);
  const checkFaces = createFaceCheck({
    script: join(appRoot, "faces/check.cjs"),
    timeout: settings.faceCheckTimeout,
  });
  const videoSplit = createVideoSplit({
    videoTools,
    materials,
    checkFaces,
    describeFrames: chat.describeFrames,
  });
  const filmJobs = createJobs();
  registerVideoChannels(channels, { videoTools, videoSplit, jobs: filmJobs, paid, log });
  // The counting function itself is stored, so whoever asks gets the number of that moment.
  life.work.films = filmJobs.count;
  life.onStop(filmJobs.cancelAll);
  return {
    materials,
    gallery,
    documents,
    ffmpeg,
    mediaTools,
    videoTools,
    videoSplit,
    filmJobs,
    sight,
    skills: createSkillStore({ skillsDirs, drama: dramaSkills }),
    chat,
  };
}
