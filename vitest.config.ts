import { defineConfig } from "vitest/config";

// A poll ends as soon as its state is there; the limit only has to outlast a busy machine.
const expect = { poll: { timeout: 60_000 } };
const setupFiles = ["tests/support/patience.ts"];

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "modules",
          include: ["{common,host,main,pages,practice,plugins,skills,build}/**/*.test.ts"],
          testTimeout: 180_000,
          hookTimeout: 180_000,
          expect,
          setupFiles,
        },
      },
      {
        test: {
          name: "browser",
          include: ["tests/**/*.test.ts"],
          testTimeout: 180_000,
          hookTimeout: 180_000,
          expect,
          setupFiles,
          // Every file starts a program and a browser of its own; more at once only makes all of them slow.
          maxWorkers: 4,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
