import { defineConfig } from "vitest/config";
import { BaseSequencer, type TestSpecification } from "vitest/node";
import { PATIENCE, TEST_LIMIT } from "./tests/support/limits.ts";

/** Newer Node.js has a storage of its own, which would stand before that of a test's page. Node.js 20 knows no such option. */
const NO_STORAGE = "--no-experimental-webstorage";

const TEMPORARY = "tests/support/temporary.ts";

const limits = {
  execArgv: process.allowedNodeEnvironmentFlags.has(NO_STORAGE) ? [NO_STORAGE] : [],
  testTimeout: TEST_LIMIT,
  hookTimeout: TEST_LIMIT,
  expect: { poll: { timeout: PATIENCE } },
  setupFiles: ["tests/support/patience.ts"],
};

/** The skills' tests render films. Begun last, one of them would keep all others waiting. */
class SkillsFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const rank = ({ moduleId }: TestSpecification) => (moduleId.includes("/skills/") ? 0 : 1);
    return (await super.sort(files)).sort((one, other) => rank(one) - rank(other));
  }
}

export default defineConfig({
  test: {
    sequence: { sequencer: SkillsFirst },
    projects: [
      {
        test: {
          ...limits,
          name: "modules",
          globalSetup: [TEMPORARY],
          include: ["{common,host,main,pages,practice,plugins,skills,build}/**/*.test.ts"],
        },
      },
      {
        test: {
          ...limits,
          name: "browser",
          include: ["tests/**/*.test.ts"],
          globalSetup: [TEMPORARY, "tests/support/built.ts"],
          // Every file starts a program and a browser of its own; more at once only makes all of them slow.
          maxWorkers: 4,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
