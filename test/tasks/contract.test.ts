/*
 * Follows a task's contract from the model's commit to the stored answer and on through a restart.
 * One scripted gateway and one application serve the whole test, so its steps build on each other.
 * For each message, exchange compares what the model was told with what was stored beside the
 * answer.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { endRun, type RunningApplication, startApplication } from "../bench/application.ts";
import { type ScriptedGateway, startGateway } from "../bench/gateway.ts";
import { channelMessages, untilQuiet } from "../bench/story.ts";

let gateway: ScriptedGateway;
let app: RunningApplication;

beforeAll(async () => {
  gateway = await startGateway();
  app = await startApplication({ gatewayUrl: gateway.url });
});
beforeEach(({ onTestFailed }) => onTestFailed(() => console.error(app.output().slice(-4000))));
afterAll(() => endRun(app, gateway));

/** What the model was last told in the turn, and what is stored with the answer. */
async function exchange(text: string, ...replies: Parameters<ScriptedGateway["reply"]>) {
  const sessionId = await app.activeSessionId();
  const before = (await channelMessages(app, sessionId)).length;
  gateway.reply(...replies);
  await app.say(text);
  // A finished exchange adds two messages, the user's and the answer: with 2 stored before, it
  // waits for 4. A second answer would break this count.
  await expect
    .poll(async () => (await channelMessages(app, sessionId)).length, { timeout: 60_000 })
    .toBe(before + 2);
  await untilQuiet(app, sessionId);
  const answer = (await channelMessages(app, sessionId)).at(-1);
  return { told: gateway.turns().at(-1)?.userText, content: answer?.content, meta: answer?.record?.meta };
}

test("a task's contract reaches the model, takes its commit, and is continued after a restart", async () => {
  const plain = await exchange("What is the capital of France?", "Paris.");
  expect(plain).toMatchObject({
    content: "Paris.",
    meta: { taskContract: null, taskCore: { schemaVersion: 1 } },
  });
  expect(plain.told).not.toContain("<tovix_task_contract>");

  expect((await exchange("你是谁")).content).toContain("青岚助手");
  // Still one turn, so the answer above came without the model.
  expect(gateway.turns()).toHaveLength(1);

  const offered = gateway.turns()[0]?.body.tools?.map((tool) => tool.function.name);
  // The offered name may carry a prefix, so only its end is compared.
  const commit = offered?.find((name) => name.endsWith("intent_contract_commit")) ?? "";
  const objective = "Make sum() add";
  const task = await exchange(
    "Fix this code. Do not rename it",
    [{ tool: commit, input: { objective } }],
    "Which file?",
  );
  expect(task.told).toContain("expected_output: a file or an answer, as the request says");
  expect(task.meta?.taskContract?.intentContract).toMatchObject({ objective, revision: 1 });

  await app.stop();
  // The same folders are used again, so the contract can come only from what was stored there.
  app = await startApplication({ gatewayUrl: gateway.url, folders: app.folders });
  const { told } = await exchange("continue", "Which file, please?");
  // The first line comes from the model's commit, the second from the user's own words.
  expect(told).toContain(`- Wanted: ${objective}\n- The user said: Do not rename it\n`);
});
