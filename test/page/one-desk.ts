import { afterAll, beforeAll, beforeEach } from "vitest";
import { endRun, makeFolders, type RunningApplication } from "../bench/application.ts";
import { type ScriptedGateway, startGateway } from "../bench/gateway.ts";
import { script, startDesk } from "./desk.ts";

/*
 * One application for tests that need nothing of their own, since its start takes as long as most of them. Such tests
 * stand in files named `*.part.ts`. A test file imports several of these, which then run in that order.
 */

export const folders = makeFolders();
export let gateway: ScriptedGateway;
export let app: RunningApplication;

beforeAll(async () => {
  gateway = await startGateway();
  app = await startDesk(gateway, folders);
});
beforeEach(({ onTestFailed }) => {
  script(folders);
  gateway.forget();
  onTestFailed(() => console.error(app.output().slice(-4000)));
});
afterAll(() => endRun(app, gateway));
