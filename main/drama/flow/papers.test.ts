import { expect, test } from "vitest";
import { openStudio } from "../../../tests/support/studio";

const ORDER = "目标时长：30秒。产品：竹柄锅刷";

test("outlines are drawn by a random number also when the model has loaded the skill itself", async () => {
  const studio = openStudio();
  const loading = [{ tool: "load_skill", args: { id: "daihuo-shipin" } }];
  studio.prompter = () => loading.pop();
  await studio.run({ message: ORDER });
  const reading = studio.requests.find(({ turns }) =>
    turns.some(({ text }) => text.includes("用系统给的随机数")),
  );
  expect(reading!.system).toMatch(/<random-seed>\d+</);
});
