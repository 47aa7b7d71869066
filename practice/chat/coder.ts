import type { Answer, Asked } from "./asked";
import { fieldOf, hasFailed } from "./results";

const PICTURES = "png jpg jpeg webp gif svg";

/** Lists the pictures of a folder with their sizes. */
const listing = (folder: string) => `import { readdirSync, statSync, writeFileSync } from "node:fs";

const folder = ${JSON.stringify(folder)};
const pictures = readdirSync(folder).filter((name) => /\\.(${PICTURES.replaceAll(" ", "|")})$/i.test(name));
const quoted = (text) => '"' + String(text).replaceAll('"', '""') + '"';
const rows = pictures.map((name) => [name, statSync(folder + "/" + name).size].map(quoted).join(","));
writeFileSync("images.csv", "\\ufeff" + ["文件名,字节数", ...rows].join("\\r\\n") + "\\r\\n");
console.log("共 " + pictures.length + " 张图片");
`;

/** The arguments of each line that is a `node` command; quotes hold one together. */
const commandsIn = (brief: string) =>
  [...brief.matchAll(/^node (.+)$/gm)].map(([, line]) =>
    [...line.matchAll(/"([^"]*)"|\S+/g)].map(([word, quoted]) => quoted ?? word),
  );

/** A line "写入 <name>：" and the line after it. */
const filesIn = (brief: string) =>
  [...brief.matchAll(/^写入 (\S+)：\n(.+)$/gm)].map(([, rel, content]) => ({ rel, content }));

/** One step of a coding task. It does what a brief lists, or writes and runs one kind of script, and says so of others. */
export function codeStep({ turns }: Asked): Answer {
  const brief = turns[0]?.text ?? "";
  const results = turns.filter(({ text }) => text.startsWith("[tool:")).map(({ text }) => text);
  const step = (tool: string, args: object, thought: string): Answer => ({
    content: JSON.stringify({ tool, args, thought }),
  });
  const end = (status: string, summary: string) => step("done", { status, summary }, "可以结束了");

  const orders = [
    ...filesIn(brief).map((file) => step("ws_write", file, `写入 ${file.rel}`)),
    ...commandsIn(brief).map((argv) =>
      step("run_command", { command: "node", argv, timeoutMs: 300_000 }, "运行下一条命令"),
    ),
  ];
  if (orders.length > 0) {
    const last = results.at(-1) ?? "";
    const printed = `${fieldOf(last, "stdout")}\n${fieldOf(last, "stderr")}`.trim().slice(0, 600);
    if (hasFailed(last)) {
      return end("blocked", `第 ${results.length} 步没有成功：${printed || fieldOf(last, "error")}`);
    }
    return orders[results.length] ?? end("completed", `${orders.length} 步都已完成。最后的输出：${printed}`);
  }

  if (!/图片/.test(brief)) return end("blocked", "练习网关的代码助手只会把图片列成表格。");
  const failed = results.find(hasFailed);
  if (failed)
    return end("blocked", `没有成功：${failed.match(/"(?:error|stderr)":"([^"]{1,80})/)?.[1] ?? "原因不明"}`);
  const folder = brief.match(/([\w-]+)\s*(?:文件夹|目录)?里的图片/)?.[1] ?? ".";
  const steps = [
    () => step("ws_write", { rel: "list-images.mjs", content: listing(folder) }, "先写脚本"),
    () => step("run_command", { command: "node", argv: ["list-images.mjs"] }, "运行它"),
  ];
  const count = results.at(-1)?.match(/共 \d+ 张图片/)?.[0] ?? "";
  return steps[results.length]?.() ?? end("completed", `图片已经列进 images.csv，${count}。`);
}
