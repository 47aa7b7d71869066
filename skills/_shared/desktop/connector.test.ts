/*
 * Checks the connector from outside, as built scripts, and from within. The first table runs a
 * skill's script against a local server that plays the desktop, and compares the requests it got,
 * the outcome and the exit code. The second calls `prepareConnector` in this process with a
 * scripted repair, so the Windows path is tested on any platform. The last changes one setting at
 * a time and expects `binding` to refuse the whole.
 */
import { text } from "node:stream/consumers";
import { expect, test } from "vitest";
import { runBuilt, testServer } from "../folder.fixture";
import { createConnector } from "./connector";
import { binding } from "./desktop-gateway";

/**
 * A complete set that `binding` accepts, so a refusal in the last table is due to the changed
 * field alone. `desktop` puts its own server's address in place of this one.
 */
const BOUND = {
  GATEWAY_URL: "http://127.0.0.1:9",
  WEXO_WORKSPACE_CLAIM: "a".repeat(64),
  WEXO_WORKSPACE_INSTANCE_ID: "12345678-1234-4234-8234-123456789abc",
  WEXO_WORKSPACE_GENERATION: "7",
};
const failed = (code: string) => ({ ok: false, state: "failed", code });
/**
 * Fields laid over the default reply in `desktop`. `absent` and `moved` differ in the package path
 * alone, which is what the check after a repair compares.
 */
const REPLIES: Record<string, object> = {
  absent: { packageDir: "/p" },
  moved: { packageDir: "/q" },
  connected: { state: "installed", mcpConnected: true },
  busy: { ok: false, state: "installing", code: "busy" },
  download: failed("package_download_failed"),
  addon: failed("addon_install_failed"),
  foreign: { connectorId: "another", state: "installed", mcpConnected: true },
  boasting: { hostControlVerified: true },
};

/** Answers in turn with the named replies, with a bare status, or by hanging up. */
async function desktop(connectorId: string, replies: string) {
  const [left, seen] = [replies.split(" "), [] as string[]];
  const GATEWAY_URL = await testServer(async (request, response) => {
    const body = JSON.parse(await text(request));
    const isOurs =
      request.url === "/api/connectors/prepare" && request.headers["x-wexo-workspace-generation"] === "7";
    // A wrong path, generation or connector is noted as `stray`, so it shows up as a difference in
    // the expected requests.
    seen.push(isOurs && body.connectorId === connectorId ? body.action : "stray");
    // When the names run out, a further request gets the default reply, but it is still in `seen`
    // and so fails the comparison.
    const name = left.shift()!;
    if (name === "drop") return void response.destroy();
    const reply = {
      ok: true,
      connectorId,
      state: "not_installed",
      startupSupported: false,
      mcpConnected: false,
      hostControlVerified: false,
    };
    // A name such as 307 becomes the status; a word gives NaN and so 200. The location leads back
    // here, so a client that followed the redirect would leave a second entry in `seen`.
    response
      .writeHead(Number(name) || 200, { location: "/api/connectors/prepare" })
      .end(JSON.stringify({ ...reply, token: "secret", ...REPLIES[name] }));
  });
  return { env: { ...BOUND, GATEWAY_URL }, seen };
}

// Columns: the skill, its argument, the desktop's replies in turn, the requests expected, and the
// code or state expected.
test.each([
  ["blender-workflow", "--status", "absent", "status", "not_installed"],
  ["design-photoshop", "--install", "absent connected", "status install", "installed"],
  ["design-after-effects", "--install", "connected", "status", "installed"],
  ["touchdesigner-workflow", "--install", "busy", "status", "busy"],
  ["touchdesigner-workflow", "--install", "foreign", "status", "preparation_result_unavailable"],
  ["design-photoshop", "--install", "boasting", "status", "preparation_result_unavailable"],
  ["design-photoshop", "--install", "307", "status", "preparation_result_unavailable"],
  ["design-photoshop", "--install", "404", "status", "desktop_update_required"],
  ["design-after-effects", "--install", "absent drop", "status install", "preparation_result_unavailable"],
  [
    "design-after-effects",
    "--install",
    "absent download absent download",
    "status install status install",
    "package_download_failed",
  ],
  ["blender-workflow", "--install", "absent download busy", "status install status", "busy"],
  ["blender-workflow", "--install", "absent addon", "status install", "addon_install_failed"],
  ["blender-workflow", "--url", "", "", "invalid_arguments"],
])("%s %s, answered [%s]", async (skill, wish, replies, requests, outcome) => {
  // Leaves the connector's id: `design-after-effects` becomes `after-effects`, and
  // `blender-workflow` becomes `blender`.
  const { env, seen } = await desktop(skill.replace(/^design-|-workflow$/, ""), replies);
  const { stdout, code } = await runBuilt(`${skill}/scripts/prepare-connector.mjs`, [wish], { env });
  const result = JSON.parse(stdout);
  // A reply without a `code` is judged by its state. `not_installed` also ends in "installed", so
  // a status check that went well exits with 0.
  expect([seen.join(" "), result.code ?? result.state, code]).toEqual([
    requests,
    outcome,
    outcome.endsWith("installed") ? 0 : 2,
  ]);
  // The server adds a token to its JSON replies and the claim is all a's; neither may reach the
  // output.
  expect(stdout).not.toMatch(/secret|aaaa/);
});

test.each([
  ["absent connected", true, "repair status install", { ok: true, preparationRetried: true }],
  ["moved", true, "repair status", { code: "package_changed" }],
  ["busy", true, "repair status", { code: "busy" }],
  ["", false, "repair", { code: "addon_install_failed" }],
])(
  "on Windows a failed add-on is repaired, then answered [%s]",
  async (replies, repaired, steps, outcome) => {
    // The first three replies lead up to the repair: not installed, add-on failed, still not
    // installed. The row's own replies answer what follows it.
    const { env, seen } = await desktop("blender", `absent addon absent ${replies}`);
    const recovery = { ok: true, code: "dependencies_ready", repaired };
    async function repair() {
      // Noted in the same list as the requests, which proves the order of repair and requests.
      seen.push("repair");
      return recovery;
    }
    const { prepareConnector } = createConnector({
      connectorId: "blender",
      name: "",
      control: "",
      closingHelp: "",
      repair,
    });
    expect(await prepareConnector({ args: ["--install"], env, platform: "win32" })).toMatchObject({
      ...outcome,
      recovery,
    });
    expect(seen.join(" ")).toBe(`status install status ${steps}`);
  },
);

test.each([
  ...[
    "",
    "https://127.0.0.1:9",
    "http://example.com:9",
    "http://localhost:80",
    "http://a:b@localhost:9",
    "http://localhost:9/x",
  ].map((GATEWAY_URL) => ({ GATEWAY_URL })),
  { WEXO_WORKSPACE_CLAIM: "A".repeat(64) },
  { WEXO_WORKSPACE_INSTANCE_ID: "" },
  { WEXO_WORKSPACE_GENERATION: "9007199254740992" },
])("%j is no binding", (change) => {
  expect(binding({ ...BOUND, ...change })).toBeUndefined();
});
