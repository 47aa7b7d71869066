// What a skill ships of a package travels with that package's licence.
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { writeOutput } from "./bundle.mjs";

function licenceFile(folder) {
  const name = readdirSync(folder).find((one) => /^licen[cs]e/i.test(one));
  return name && readFileSync(join(folder, name), "utf8").trim();
}

/** Writes `<file>.LICENSE.txt` for the packages in these folders. */
export function writeLicences({ root, target }, file, folders) {
  const texts = folders.map((folder) => {
    const { name, version, license } = JSON.parse(readFileSync(join(folder, "package.json"), "utf8"));
    // Some packages only name this licence; its text is the same for all.
    const standard = license === "Apache-2.0" ? licenceFile(join(root, "node_modules/typescript")) : "";
    return `${name} ${version} (${license})\n\n${licenceFile(folder) ?? standard}`.trim();
  });
  writeOutput(target, `${file}.LICENSE.txt`, `${texts.join("\n\n----------\n\n")}\n`);
}
