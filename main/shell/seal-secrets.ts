import { reasonOf } from "../../common/values";
import type { MigrationResult } from "../base/secret-store";

/** Seals what older versions stored plain, one row a settings file; a failure never stops the start. */
export function sealStoredSecrets(rows: Record<string, () => MigrationResult>, log: (line: string) => void) {
  try {
    const report = Object.entries(rows).map(([name, migrate]) => ({ name, ...migrate() }));
    const sealed = report
      .filter(({ migrated }) => migrated)
      .map(({ name, changed }) => `${name}(${changed})`);
    log(
      sealed.length
        ? `[kelvo] 明文机密已加密落盘：${sealed.join(", ")}`
        : "[kelvo] 机密落盘检查完成，无需迁移",
    );
    for (const { name, ok, reason } of report) {
      if (!ok) log(`[kelvo] ${name} 机密迁移未执行：${reason ?? "unknown"}`);
    }
  } catch (error) {
    log(`[kelvo] 机密迁移异常 ${reasonOf(error)}`);
  }
}
