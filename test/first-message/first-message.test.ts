import { afterAll, beforeAll, expect, test } from "vitest";
import { type RunningApplication, removeFolders, startApplication } from "../bench/application.ts";
import { type ScriptedGateway, startGateway } from "../bench/gateway.ts";

let gateway: ScriptedGateway;
let app: RunningApplication;

beforeAll(async () => {
  gateway = await startGateway();
  app = await startApplication({ gatewayUrl: gateway.url });
});

afterAll(async () => {
  await app?.stop();
  await gateway?.stop();
  if (app) removeFolders(app.folders);
});

test("a typed message reaches the model once, and its answer streams into the page", async () => {
  gateway.reply("The capital of France is Paris.");
  await app.say("What is the capital of France?");
  await app.page.getByText("The capital of France is Paris.").waitFor({ timeout: 20_000 });
  expect(gateway.turns().map((turn) => turn.userText)).toEqual(["What is the capital of France?"]);
});
