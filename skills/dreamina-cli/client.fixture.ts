export const FILM = Buffer.from("\0\0\0\x18ftypisom and the rest");

/**
 * A stand-in for the client. It notes each call in `calls.log` beside itself, hangs while `hang` lies there, and
 * reports the task as done, with its results at `address`, when it is queried.
 */
export const standInClient = (address: string | string[] = "") => `#!${process.execPath}
const { appendFileSync, existsSync } = require("node:fs");
const [command] = process.argv.slice(2);
appendFileSync(__dirname + "/calls.log", JSON.stringify(process.argv.slice(2)) + "\\n");
const answers = {
  "-h": "commands: query_result",
  version: '{"version":"1"}',
  user_credit: '{"credit":20,"user_id":7}',
  text2video: '[1/2] sending {"submit_id":"task-1","gen_status":"querying"}',
  query_result: JSON.stringify({ submit_id: "task-1", gen_status: "success", result: { video_url: ${JSON.stringify(address)} } }),
};
(function answer() {
  if (existsSync(__dirname + "/hang")) setTimeout(answer, 20);
  else console.log(answers[command]);
})();
`;

export const videoRequest = (cli: string, workspace: string) => ({
  operation: "text2video",
  cli,
  workspace,
  args: ['--prompt=猫 "$(x)" `y`; a&b|c\n'],
  videoQueueChoice: { channel: "standard", userDecision: "排队就好" },
});
