/*
 * Times the start of the program's window and the reading of a large film through it, each against
 * a plainer counterpart in the same run. measureStart finishes the window part before it begins
 * the media part, so the two don't compete for the machine. Both parts start child processes and
 * learn from their printed lines when they are ready and where they listen. The window part
 * launches scripts from dist, so a build has to exist, and it changes DISPLAY for this whole
 * process until its finally block.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { createServer, get, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { findBrowser } from "../../host/browser/find";
import { startBrowser } from "../../host/browser/start";
import { startProgram } from "../support/rig";
import { openScreen } from "../support/screen";
import { median, type Row, timed } from "./rows";

/**
 * Rounds 0 to 7 are run and round 0 is dropped, which leaves seven values; the median is then
 * index 7 >> 1 = 3 of the sorted list, the true middle.
 */
const WINDOW_RUNS = 7;
/**
 * With two counted runs the median takes index 2 >> 1 = 1 of the sorted values, so the slower run
 * is the figure. Each side still reads the film three times, because several adds an uncounted
 * run.
 */
const MEDIA_RUNS = 2;
const GIGABYTE = 1024 ** 3;
const MEGABYTE = 1024 ** 2;

/** One measured value after a first run that nobody counts: profiles and caches are laid then. */
async function several(runs: number, measure: () => Promise<number>): Promise<number> {
  await measure();
  const values: number[] = [];
  for (let run = 0; run < runs; run += 1) values.push(await measure());
  return median(values);
}

/** From the start command to the loaded main window, beside an empty page in the same browser. */
async function measureWindow(): Promise<Row[]> {
  const screen = await openScreen();
  const program = findBrowser(process.env.KELVO_BROWSER);
  // An empty list instead of an error lets measureStart go on to the media figures.
  if (!screen || !program) {
    console.log("No screen or no browser: the start of the window is not measured");
    return [];
  }
  // Read before the next line overwrites it. If it was unset, the finally block has to delete the
  // variable, because assigning undefined to an entry of process.env stores the text "undefined".
  const { DISPLAY } = process.env;
  process.env.DISPLAY = screen.display;
  const folder = mkdtempSync(join(tmpdir(), "kelvo-"));
  let loaded = () => {};
  const server = createServer((request, response) => {
    if (request.url === "/loaded") loaded();
    response.setHeader("content-type", "text/html");
    // The page reports its own load event by asking for /loaded, which calls whatever loaded holds
    // at that moment. That request is answered with the same markup, but fetch does not run it, so
    // nothing repeats.
    response.end('<title>Empty</title><body onload="fetch(`/loaded`)">');
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const ended = (child: ChildProcess) => new Promise((resolve) => child.once("exit", resolve));
  /** Answers what the process prints that fits. */
  const told = (child: ChildProcess, wanted: RegExp) =>
    new Promise<string>((resolve) => {
      // Output arrives in chunks that may split a line, so the pattern is tried on everything
      // printed so far.
      let printed = "";
      child.stdout!.on("data", (chunk) => {
        printed += chunk;
        const [found] = printed.match(wanted) ?? [];
        if (found) resolve(found);
      });
    });
  // The environment is read at each call, so children get the DISPLAY set above. The caller's env
  // is spread last and wins over the defaults.
  const launch = (script: string, args: string[] = [], env: Record<string, string> = {}) =>
    spawn(process.execPath, [script, ...args], {
      env: { ...process.env, KELVO_HEADLESS: "", KELVO_USER_DATA: join(folder, "program"), ...env },
      stdio: ["ignore", "pipe", "inherit"],
    });
  const gateway = launch("dist/practice/index.js", [join(folder, "gateway")]);
  const startOf = async (...options: Parameters<typeof launch>) => {
    const start = performance.now();
    const child = launch(...options);
    await told(child, /renderer loaded/);
    const took = performance.now() - start;
    child.kill("SIGINT");
    // Both program and reaching use the same user data folder, so the next start has to wait until
    // this process has exited. The time is taken before the kill, which keeps the shutdown out of
    // the figure.
    await ended(child);
    return took;
  };
  try {
    const KELVO_GATEWAY_URL = `${await told(gateway, /http:\S+(?=\n)/)}/v1`;
    const measures = {
      async bare() {
        // The resolver is put in place before the browser starts, so the page's request cannot
        // come too early to be noticed.
        const done = new Promise<void>((resolve) => (loaded = resolve));
        const start = performance.now();
        const browser = await startBrowser({
          program,
          profile: join(folder, "bare"),
          args: [`--app=${address}`],
        });
        await done;
        const took = performance.now() - start;
        await browser.close();
        return took;
      },
      empty: () => startOf("dist/bench/empty-window.js", [join(folder, "empty")]),
      reaching: () => startOf("dist/main/index.js", [], { KELVO_GATEWAY_URL }),
      program: () => startOf("dist/main/index.js"),
    };
    // One after the other in each round, so that a machine that gets slower is slower for all. The first does not
    // count: profiles and caches are laid then.
    const took: Record<string, number[]> = {};
    for (let round = 0; round <= WINDOW_RUNS; round += 1) {
      for (const [name, measure] of Object.entries(measures)) {
        const value = await measure();
        if (round > 0) (took[name] ??= []).push(value);
      }
    }
    // Renamed to value because program already names the browser's path here, and because the rows
    // below take value in shorthand.
    const {
      bare,
      empty,
      program: value,
      reaching,
    } = Object.fromEntries(Object.entries(took).map(([name, values]) => [name, median(values)])) as Record<
      keyof typeof measures,
      number
    >;
    return [
      { name: "start to usable window, beside an empty one's", value, unit: "ms", beside: empty },
      { name: "the same with a gateway that runs already", value: reaching, unit: "ms", beside: empty },
      { name: "start to usable window, beside the bare browser's", value, unit: "ms", beside: bare },
    ];
  } finally {
    gateway.kill();
    server.close();
    screen.close();
    // On a screen that is gone, browsers could draw nothing in 3D.
    if (DISPLAY) process.env.DISPLAY = DISPLAY;
    else delete process.env.DISPLAY;
    rmSync(folder, { recursive: true, force: true });
  }
}

/**
 * Run with node -e, where no script path takes a place in argv, so argv[1] is the film's path. It
 * answers any request with the whole file and prints nothing but its port.
 */
const STATIC_SERVER = `
const { createReadStream } = require("node:fs");
const server = require("node:http").createServer((_, response) => createReadStream(process.argv[1]).pipe(response));
server.listen(0, "127.0.0.1", () => console.log(server.address().port));`;

/**
 * Connects to the loopback address whatever host the URL names; the Host header alone tells the
 * server which name was meant. It resolves once the headers are in, so the caller still has to
 * consume the body.
 */
const request = (url: URL, headers: Record<string, string>) =>
  new Promise<IncomingMessage>((resolve, reject) => {
    get({ host: "127.0.0.1", port: url.port, path: url.pathname + url.search, headers }, resolve).on(
      "error",
      reject,
    );
  });

/** Reads to the end and answers the number of bytes. */
async function drain(response: IncomingMessage): Promise<number> {
  let bytes = 0;
  for await (const chunk of response) bytes += chunk.length;
  return bytes;
}

/** The most memory that a process ever held, where the system tells. */
function peakMemory(pid: string): number | undefined {
  try {
    // Where /proc or the entry is missing, the read or the destructuring of null throws, and the
    // catch turns that into undefined. The system counts in kilobytes: 204800 becomes 200 MB.
    const [, kilobytes] = readFileSync(`/proc/${pid}/status`, "utf8").match(/VmHWM:\s+(\d+)/)!;
    return (Number(kilobytes) * 1024) / MEGABYTE;
  } catch {
    return undefined;
  }
}

/** A large film through the media scheme, beside a plain static server. */
async function measureMedia(): Promise<Row[]> {
  const program = await startProgram();
  const media = join(program.userData, "media");
  mkdirSync(media, { recursive: true });
  const file = join(media, "film.mp4");
  writeFileSync(file, "");
  // Extending the empty file gives it its full length, reading as zeros, without a gigabyte having
  // to be written from here.
  truncateSync(file, GIGABYTE);
  const bare = spawn(process.execPath, ["-e", STATIC_SERVER, file], { stdio: ["ignore", "pipe", "inherit"] });
  try {
    const port = await new Promise<string>((resolve) =>
      bare.stdout.once("data", (chunk) => resolve(String(chunk).trim())),
    );
    const [, keyed] = await program.waitForOutput(/\[kelvo\] open (\S+)/);
    const address = new URL(keyed);
    // The printed address is visited once for its cookie, which the film's requests then carry.
    // The body is discarded with resume so that the response can end.
    const entry = await request(address, { host: address.host });
    entry.resume();
    const cookie = entry.headers["set-cookie"]![0].split(";")[0];
    const [, pid] = await program.waitForOutput(/main boot (\d+)/);

    const film = new URL("/film.mp4", address);
    const host = `media.kelvo-media.kelvo.localhost:${address.port}`;
    const read = async (url: URL, headers: Record<string, string>) => {
      const response = await request(url, headers);
      const bytes = await drain(response);
      // A refusal or a broken transfer would otherwise pass for a very fast read.
      if (bytes !== GIGABYTE) throw new Error(`${response.statusCode}: ${bytes} bytes`);
    };
    const through = () => timed(() => read(film, { host, cookie }));
    const plain = () => timed(() => read(new URL(`http://127.0.0.1:${port}/`), {}));
    // The peak can only rise, so it has to be read before the film goes through; the difference to
    // the later reading is what the transfers added to it.
    const before = peakMemory(pid);
    const beside = await several(MEDIA_RUNS, plain);
    const value = await several(MEDIA_RUNS, through);
    const after = peakMemory(pid);
    return [
      { name: "1 GB through the media scheme, beside a static server", value, unit: "ms", beside },
      ...(after
        ? [
            {
              name: "memory of the main process then, beside before",
              value: after,
              unit: "MB",
              beside: before,
            },
          ]
        : []),
    ];
  } finally {
    bare.kill();
    await program.dispose();
  }
}

export async function measureStart(): Promise<Row[]> {
  return [...(await measureWindow()), ...(await measureMedia())];
}
