// The program, with its canvas bridge in the hands of the test that started it.
import { services } from "../../dist/main/index.js";

process.on("message", async ({ id, call }) => {
  process.send({ id, answer: await services.canvas.call(...call) });
});
