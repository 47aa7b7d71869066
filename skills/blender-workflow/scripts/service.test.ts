import { execFileSync, spawn } from "node:child_process";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { pathDigest } from "../../_shared/desktop/system";
import { readJson } from "../../_shared/files";
import { builtFile, testFolder } from "../../_shared/folder.fixture";
import { runProcess } from "../../_shared/process";
import { findProgram } from "../../_shared/programs";
import { dispatch } from "./blender-console-windows";
import { ensureService } from "./service";
import { repairWindowsDependencies } from "./windows-dependencies";

const APP = "C:\\软件\\blender.exe";
const printed = (reply: object): any => ({ code: 0, stdout: JSON.stringify(reply) });

function registered(running = [APP]) {
  const folder = testFolder();
  folder.write("python/python.exe");
  mkdirSync(folder.at("temp"));
  const packageDir = dirname(folder.write("python-packages/blender-mcp/addon.py"));
  const inspect = async ({ args }: any): Promise<any> => {
    const code = args[0] === "--launch" && running.length === 0 ? "launch_requested" : "already_running";
    return { ok: true, code, candidates: [APP], processes: { known: true, matching: running } };
  };
  const options = {
    args: ["--start", "--package", packageDir],
    platform: "win32",
    env: {},
    inspect,
    tempRoot: folder.at("temp"),
  };
  return { ...folder, packageDir, options };
}

test.each<[string, any, string, number]>([
  ["a running Blender", {}, "scene_read", 1],
  ["no Blender yet", { running: [] }, "scene_read", 1],
  ["a service that answers already", { isUp: true }, "scene_read", 0],
  ["two Blenders", { running: [APP, APP] }, "ambiguous_running_instances", 0],
  ["a lock that was left behind", { isLocked: true }, "startup_busy", 0],
  ["another attempt's answer", { ack: { nonce: "old" } }, "startup_identity_mismatch", 1],
  ["a refusal", { ack: { ok: false, code: "addon_enable_failed" } }, "addon_enable_failed", 1],
  ["a service that stays silent", { staysDown: true }, "service_not_connected", 1],
  ["no answer in time", { budgetMs: 0 }, "startup_outcome_unknown", 1],
  ["a helper that was cut off", { console: { timedOut: true } }, "startup_outcome_unknown", 1],
])(
  "a start with %s",
  async (_, { running, isUp, isLocked, ack, staysDown, budgetMs = 20_000, console }, code, dispatches) => {
    const { options, at } = registered(running);
    const locks = isLocked ? [`blender-service-${pathDigest("c:/软件/Blender.exe", "win32")}.lock`] : [];
    for (const lock of locks) mkdirSync(at(`temp/${lock}`));
    const jobs: any[] = [];
    async function run(_: string, [helper, , , jobFile]: string[]) {
      if (helper.endsWith("probe.mjs")) {
        const ok = !!isUp || (jobs.length > 0 && !staysDown);
        return printed({
          ok,
          code: ok ? "scene_read" : "service_not_connected",
          hostControlVerified: ok,
          addonSha256: "a".repeat(64),
          port: 1,
        });
      }
      const job = readJson<any>(jobFile);
      jobs.push(job);
      writeFileSync(
        join(dirname(jobFile), "ack.json"),
        JSON.stringify({
          nonce: readFileSync(job.permit, "utf8"),
          ok: true,
          code: "service_started",
          ...ack,
        }),
      );
      return { ...printed({ ok: true, code: "console_dispatched" }), ...console };
    }
    const result = await ensureService({ ...options, run, budgetMs, wait: async () => {} });
    expect(result).toMatchObject({ code, hostControlVerified: code === "scene_read" });
    expect(jobs.map(({ launched }) => launched)).toEqual(Array(dispatches).fill(running?.length === 0));
    expect(
      readdirSync(at("temp"), { recursive: true }).filter((name) => /permit$|lock$/.test(String(name))),
    ).toEqual(locks);
  },
);

test("the console's line travels in the environment, and a PowerShell that fails leaves the outcome unknown", async () => {
  const { write } = testFolder();
  const run = vi.fn(async (..._: any[]): Promise<any> => ({ code: 1, stdout: "" }));
  const reply = await dispatch(
    ["C:/软件/blender.exe", write("d", { command: "exec(1)" }), write("j", { launched: true })],
    run,
  );
  expect(reply).toMatchObject({ ok: false, code: "startup_outcome_unknown" });
  expect(run.mock.calls[0][2].env).toMatchObject({
    WEXO_BLENDER_APP: APP,
    WEXO_BLENDER_LINE: "exec(1)",
    WEXO_BLENDER_LAUNCHED: "true",
  });
});

const ADDON = `import bpy, socket, threading
bl_info = {"name": "Stand-in", "blender": (3, 0, 0), "category": "Interface"}
class Start(bpy.types.Operator):
    bl_idname, bl_label = "blendermcp.start_server", "Start"
    def execute(self, context):
        server = socket.create_server(("127.0.0.1", 9876))
        def serve():
            with server.accept()[0] as peer:
                assert b"get_scene_info" in peer.recv(999)
                peer.sendall(b'{"status": "success", "result": {"name": "Scene"}}')
        threading.Thread(target=serve).start()
        return {"FINISHED"}
def register():
    bpy.utils.register_class(Start)
def unregister():
    pass
`;

test.skipIf(!findProgram("blender"))(
  "a real Blender runs the line, enables the add-on and is then probed",
  async () => {
    const { options, at, write } = registered();
    for (const file of ["python-packages/blender-mcp/addon.py", "user/addons/stand_in.py"])
      write(file, ADDON);
    async function run(node: string, args: string[], limits: object) {
      if (args[0].endsWith("probe.mjs")) return runProcess(node, args, limits);
      const env = {
        ...process.env,
        PATH: "/usr/bin",
        BLENDER_USER_SCRIPTS: at("user"),
        BLENDER_USER_CONFIG: at("config"),
      };
      const line = readJson<any>(args[2]).command;
      const blender = spawn(
        findProgram("blender")!,
        ["-b", "--python-expr", line, "--python-expr", "input()"],
        { env },
      );
      onTestFinished(() => void blender.kill("SIGKILL"));
      return printed({ ok: true, code: "console_dispatched" });
    }
    const built = await import(builtFile("blender-workflow/scripts/blender-service.mjs"));
    expect(await built.ensureService({ ...options, run, budgetMs: 50_000 })).toMatchObject({
      code: "scene_read",
      startup: "service_started",
    });
  },
);

test("a repair runs only the package's own Python", async () => {
  const { packageDir, root, at } = registered();
  const executeImpl = vi.fn(async (..._: any[]): Promise<any> => ({ timedOut: true }));
  const repair = async (options: object) =>
    (await repairWindowsDependencies({ packageDir, env: {}, executeImpl, ...options })).code;
  expect(await repair({ packageDir: root })).toBe("unsupported_package_layout");
  expect(await repair({ env: { HUB_PYTHON: "python" } })).toBe("managed_python_unavailable");
  expect(await repair({ env: { HUB_PYTHON: " " } })).toBe("dependency_repair_outcome_unknown");
  expect(executeImpl.mock.calls).toMatchObject([
    [at("python/python.exe"), ["-I", "-B", expect.any(String), "--repair", packageDir], {}],
  ]);
});

const python = findProgram("python3");
test.skipIf(!python)(
  "the repair script unpacks only a wheel with the pinned hash, over nothing",
  async () => {
    const { packageDir } = registered();
    const { code } = await repairWindowsDependencies({
      packageDir,
      env: { ...process.env, HUB_PYTHON: python },
    });
    expect(code).toBe("dependency_pin_missing");
    const trial = `import hashlib, io, runpy, sys, zipfile
script = runpy.run_path(sys.argv[1])
for names, is_pinned in [(["pywintypes.py"], False), (["pywintypes.py", "addon.py"], True), (["pywintypes.py"], True)]:
    wheel = io.BytesIO()
    with zipfile.ZipFile(wheel, "w") as archive:
        for name in names: archive.writestr(name, "")
    pin = hashlib.sha256(wheel.getvalue() if is_pinned else b"").hexdigest()
    print(script["repair"](sys.argv[2], {script["interpreter_tag"](): ("", pin)}, lambda _: wheel.getvalue())["code"])`;
    const codes = execFileSync(python!, [
      "-B",
      "-c",
      trial,
      join(import.meta.dirname, "windows-dependencies.py"),
      packageDir,
    ]);
    expect(String(codes).trim().split("\n")).toEqual([
      "dependency_hash_mismatch",
      "dependency_conflict",
      "dependencies_ready",
    ]);
    expect(readdirSync(packageDir)).toEqual(["addon.py", "pywintypes.py"]);
  },
);
