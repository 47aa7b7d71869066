/*
 * Has the interpreter that managedPackage names run the bundled repair script on one package
 * folder. The folder is checked first, the run is limited to three minutes and one MIB of output,
 * and replyOf turns the process result into a Reply.
 */
import { isAbsolute } from "node:path";
import { MIB } from "../../_shared/desktop/system";
import { type Runner, runProcess } from "../../_shared/process";
import { besideUs, managedPackage, Refusal, type Reply, replyOf } from "./package";

interface Options {
  packageDir?: string;
  env?: NodeJS.ProcessEnv;
  executeImpl?: Runner;
}

export async function repairWindowsDependencies({
  packageDir = "",
  env = process.env,
  executeImpl = runProcess,
}: Options): Promise<Reply> {
  try {
    if (!isAbsolute(packageDir)) throw new Refusal("package_path_unavailable");
    const { root, python } = managedPackage(packageDir, env);
    const args = ["-I", "-B", besideUs("windows-dependencies.py"), "--repair", root];
    return replyOf(
      await executeImpl(python, args, { env, timeoutMs: 180_000, maxBytes: MIB }),
      "dependency_repair_outcome_unknown",
    );
  } catch (error) {
    // A Refusal's message is itself the reply code, while any other error is reduced to a general
    // code.
    return { ok: false, code: error instanceof Refusal ? error.message : "dependency_repair_unavailable" };
  }
}
