/*
 * Builds the ground on which the job tests stand: a practice gateway, a signed-in account, a media
 * folder with real pictures and a canvas held in memory. The setUp function returns a rig whose
 * preferences, projects and hooks are read at the time of use, so a test can change them while
 * jobs run. Its start method begins a run over a folder and a canvas; several runs may follow one
 * another and share the gateway and the account. A run's settled method then polls a job until its
 * status is final.
 */
import { cpSync, mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { expect, onTestFinished } from "vitest";
import type { McpPreferences } from "../../../common/channels/external-mcp";
import type { Control } from "../../../practice/control";
import { startGateway } from "../../../practice/server";
import { type AuthService, createAuthService } from "../../account/auth-service";
import { createImageJob } from "../../agent/generation/image-job";
import { createVideoSubmission } from "../../agent/generation/submit-video";
import { writeVideoNode } from "../../agent/generation/video-node";
import { createSecretStore } from "../../base/secret-store";
import type { CanvasAnswer, CanvasCallOptions } from "../../base/tools/record";
import { createGateway } from "../../gateway";
import { testBox } from "../../gateway/gateway.fixture";
import { settings } from "../../settings";
import { createGenerationLedger, type GenerationLedger } from "../../stores/generation-ledger";
import { type GrantContext, type MediaJobs, type PublicJob, ToolError, type VideoApproval } from "../types";
import { createMediaJobs } from "./index";

const PHONE = "13800000000";
/**
 * What snapshot copies; files that the gateway keeps for itself stay in the home folder.
 */
const LEDGERS = ["external-agent-jobs.json", "generation-watch.json"];

/** One project's canvas, as its page would answer. */
export function createCanvas(nodes: Record<string, any>[] = []) {
  const refuse = (error: string): CanvasAnswer => ({ ok: false, error });
  const found = (id: unknown) => nodes.find((node) => node.id === id);
  function answer(tool: string, args: Record<string, any>, options: CanvasCallOptions): CanvasAnswer {
    if (tool === "canvas_write_node") {
      const key = options.mutationKey;
      // A write under a known key returns the node that is there, so a repeated run adds no second
      // one. Without a key a new node is added at any rate.
      const old = key && nodes.find((node) => node.key === key);
      if (old) return { ok: true, error: "", node_id: old.id, data: { reused: true } };
      const { kind: type, reference_node_ids = [], ...fields } = args;
      const id = `n${nodes.length + 1}`;
      // Unknown ids drop out here. The nodes themselves are kept, not copies, so a later change to
      // a reference shows in the draft that uses it.
      const upstream = reference_node_ids.flatMap((one: string) => found(one) ?? []);
      nodes.push({ status: "empty", ...fields, id, key, type, upstream });
      return { ok: true, error: "", node_id: id, data: {} };
    }
    const node = found(args.id);
    if (!node) return refuse("找不到节点");
    // Copied, so that the caller's arguments and the canvas share no objects.
    if (tool === "canvas_patch_node") Object.assign(node, structuredClone(args));
    const upstream = node.upstream?.map(({ id, type }: any) => ({ id, type }));
    const refImages = node.upstream?.map(({ src }: any) => src);
    const videoInput = args.with_video_input && {
      prompt: node.prompt?.replace(/@<ref:[^>]+>/g, "@图1"),
      refImages,
      seconds: node.plannedSeconds,
    };
    // A copy, so that an answer stays as it was when the node changes later. The full upstream
    // nodes give way to their id and type.
    return {
      ok: true,
      error: "",
      node_id: node.id,
      data: structuredClone({ ...node, upstream, videoInput }),
    };
  }
  return { nodes, answer };
}

type Canvas = ReturnType<typeof createCanvas>;
type Started = MediaJobs & {
  generations: GenerationLedger;
  settled(job: PublicJob): Promise<PublicJob>;
  stop(): void;
};

export interface Rig {
  home: string;
  media: string;
  practice: Control;
  account: AuthService;
  preferences: McpPreferences;
  grant: GrantContext;
  canvas: Canvas;
  /** The ids of those that there are; all show the one canvas. */
  projects: Set<string>;
  log: string[];
  /** What the user was asked, and what is answered. */
  asked: VideoApproval[];
  approve(request: VideoApproval): Promise<boolean>;
  /** Runs before every call of the canvas, and when the gateway has taken a film. */
  before(what: string): void;
  paid(): Record<string, number>;
  /** A medium in the library with the node that shows it. */
  addNode(type: string, fields?: Record<string, any>, extension?: string): string;
  /** What a kill at this moment leaves: the files of the jobs, and the canvas. */
  snapshot(): { folder: string; nodes: Record<string, any>[] };
  start(left?: { folder?: string; canvas?: Canvas }): Started;
}

/**
 * The jobs of outside agents over the practice gateway, the real client and real stores. `start` begins a run of the
 * program over a folder; a copy of a folder is what a kill at that moment would have left.
 */
export async function setUp({ signedIn = false } = {}) {
  const home = mkdtempSync(join(tmpdir(), "kelvo-jobs-"));
  const practice = await startGateway({ dir: join(home, "practice") });
  onTestFinished(() => practice.close());
  const gatewayUrl = `${practice.origin}/v1`;
  const secrets = createSecretStore(testBox);
  const account = createAuthService({
    dataDir: home,
    secrets,
    baseUrl: () => gatewayUrl,
    defaultBaseUrl: gatewayUrl,
  });
  // The account is signed in at any rate; signedIn decides only whether the grant carries its
  // owner key.
  await account.sendSms(PHONE);
  await account.verifySms(PHONE, practice.control.code(PHONE)!);
  // The user's own key, which pays for jobs without an owner.
  const apiKeys = [practice.control.addKey({ phone: PHONE, left: 100 })];

  const gateway = createGateway({
    userData: home,
    settings,
    secrets,
    gatewayUrl,
    env: {},
    host: undefined as any,
    appDir: home,
    ffmpegPath: () => "ffmpeg",
    galleryFile: async () => expect.fail("no gallery here"),
    // This and the delay below resolve at once, so the client's waits take no time in tests.
    pace: async () => {},
    delay: async () => {},
    warn: () => undefined,
  });
  gateway.payWith({
    // The user's own keys need no sign-in here; an account pays through its scope.
    account: { requireSignedIn: async () => ({ user: null }), _readState: () => ({ user: null }) },
    points: { ensureKey: async () => ({ ownsKey: false }) },
  });
  gateway.writeConfig({ apiKeys });
  const media = gateway.publicConfig().mediaDir;
  mkdirSync(media, { recursive: true });
  // One small PNG serves as the file of each added node, even of one with an .mp4 name.
  const picture = await sharp({ create: { width: 8, height: 8, channels: 3, background: "red" } })
    .png()
    .toBuffer();

  const preferences: McpPreferences = {
    enabled: true,
    port: 17680,
    allowAllProjects: true,
    grants: {},
    maxImageCredits: null,
    requireVideoApproval: true,
    exportDirectory: "",
  };
  const asked: VideoApproval[] = [];
  // A null owner key makes this a local agent; with a key, the jobs belong to the account.
  const grant: GrantContext = {
    allowAllProjects: true,
    grants: {},
    ownerKey: signedIn ? account.getMcpOwnerKey() : null,
    assertCurrent: () => undefined,
  };
  const rig: Rig = {
    home,
    practice: practice.control,
    account,
    preferences,
    asked,
    media,
    grant,
    approve: async () => true,
    canvas: createCanvas(),
    projects: new Set(["p1", "p2"]),
    log: [] as string[],
    before: () => undefined,
    paid: () => practice.control.paid(),

    // The id counts the nodes, so a picture added to an empty canvas is image-0. The file is
    // written under that id even if fields give the node another src, which lets a test point a
    // node at a bad address.
    addNode(type, fields = {}, extension = ".png") {
      const id = `${type}-${rig.canvas.nodes.length}`;
      const src = `kelvo-media://media/${id}${extension}`;
      writeFileSync(join(media, `${id}${extension}`), picture);
      rig.canvas.nodes.push({ id, type, status: "ready", src, ...fields });
      return id;
    },

    snapshot() {
      const folder = mkdtempSync(join(tmpdir(), "kelvo-killed-"));
      for (const name of LEDGERS) {
        try {
          cpSync(join(home, name), join(folder, name));
        } catch {
          // It was not written yet.
        }
      }
      // Copied, as the canvas goes on changing after the snapshot.
      return { folder, nodes: structuredClone(rig.canvas.nodes) };
    },

    start({ folder = home, canvas = rig.canvas } = {}) {
      const generations = createGenerationLedger({ userData: folder, gateway });
      gateway.setGenerationHooks({
        onSubmitted({ client, ...task }) {
          // Attached before the hook runs, so a snapshot taken there has the task in the
          // generation ledger while the job can still be at submitting.
          generations.attach({ ...task, ...client, client });
          // Runs over another canvas do not call the hook, so replaying a snapshot takes no new
          // ones.
          if (canvas === rig.canvas) rig.before("submitted");
        },
      });
      // Films are followed every 100 ms and jobs every 50 ms, against the usual 5000 for jobs, so
      // retries come within a test.
      const patrol = setInterval(() => void generations.tick(), 100);
      const jobs = createMediaJobs({
        userData: folder,
        host: {
          // Read at each call, so a change that a test makes counts from the next check on.
          getPreferences: () => structuredClone(preferences),
          async resolveProject(project_id) {
            if (rig.projects.has(project_id))
              return { project_id, name: "湖", updated_at: "", node_count: 0 };
            throw new ToolError("PROJECT_NOT_FOUND", "找不到指定项目");
          },
          mayChange: async () => true,
          approveVideo(request) {
            asked.push(request);
            // Looked up on the rig at this moment, so a test may replace approve after the start.
            return rig.approve(request);
          },
        },
        canvas: {
          async call(tool, args = {}, options = {}) {
            if (canvas === rig.canvas) rig.before(tool);
            return canvas.answer(tool, args, options);
          },
        },
        tools: {
          image: createImageJob({ gateway }),
          video: writeVideoNode,
          submitVideoNode: createVideoSubmission({ gateway }),
        },
        gateway,
        generations,
        account,
        log: (line) => rig.log.push(line),
        tickMs: 50,
      });
      const stop = () => {
        // Not awaited, so a submission under way may still end after stop has returned.
        jobs.close();
        clearInterval(patrol);
      };
      onTestFinished(stop);
      /** The job once nothing more happens to it by itself. */
      async function settled({ job_id, project_id }: PublicJob): Promise<PublicJob> {
        // A finished draft has the status draft, which is not among these, so settled is no use
        // for draft jobs and would poll on.
        const final = ["succeeded", "failed", "interrupted", "declined"];
        let job = await jobs.getJob({ job_id, project_id }, grant);
        while (!final.includes(job.status)) {
          await new Promise((resolve) => setTimeout(resolve, 20));
          job = await jobs.getJob({ job_id, project_id }, grant);
        }
        return job;
      }
      return { ...jobs, generations, settled, stop };
    },
  };
  return rig;
}
