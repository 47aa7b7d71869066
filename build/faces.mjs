// The script that counts faces, with its weights and their licences beside it.
import { copyFileSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { build } from "esbuild";

export async function buildFaceScript(shared, folder) {
  const source = join(shared.absWorkingDir, "main/video/split/face-script");
  await build({
    ...shared,
    entryPoints: [join(source, "index.ts")],
    outfile: join(folder, "check.cjs"),
    platform: "node",
    target: "node20",
    // Its libraries do not run on Node.js as one module of the newer kind.
    format: "cjs",
    mainFields: ["module", "main"],
    external: ["sharp"],
    alias: { "@tensorflow/tfjs": join(source, "tensors.ts") },
    sourcemap: false,
    legalComments: "external",
  });
  const packaged = (path) => join(shared.absWorkingDir, "node_modules", path);
  const take = (from, wanted) => {
    for (const name of readdirSync(packaged(from)).filter((name) => wanted.test(name))) {
      copyFileSync(packaged(`${from}/${name}`), join(folder, name));
    }
  };
  take("@vladmandic/face-api/model", /^ssd_mobilenetv1/);
  take("@vladmandic/face-api", /^LICENSE$/);
  take("@tensorflow/tfjs-backend-wasm/dist", /\.wasm$/);
}
