/*
 * Times the model layer alone, in this process and without starting the application. A fixture
 * publishes sixty presets; 200 sends are timed on an unchanged configuration, then twenty more,
 * each directly after a new one was published. The user data folder in the environment points to a
 * temporary one meanwhile and is put back at the end.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { createModels } from "../src/main/models/index.ts";
import { ServiceFixture, servicePreset } from "../src/main/models/service-fixture.ts";
import { memorySecrets } from "../src/main/secrets/secrets-fixture.ts";
import { type Figure, median, rounded } from "./figures.ts";

const PRESETS = 60;
const SENDS = 200;

/** What a send asks of the models: its route, whether that is connected, and the models for the engine. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(path.join(tmpdir(), "bench-routing-"));
  const former = process.env.TOVIX_USER_DATA_DIR;
  // Set before `createModels`, so that the models never see the former folder.
  process.env.TOVIX_USER_DATA_DIR = folder;
  try {
    const remote = new ServiceFixture();
    const models = createModels({ secrets: memorySecrets().secrets, remote });
    const publish = (version: number) => {
      // Only the end of this value differs between versions; names and ratings stay the same.
      const env = { TOVIX_API_KEY: `tovixgw.${"p".repeat(300)}.${version}` };
      // Quality rises evenly from 0 to 59/60, while cost jumps about between 0 and 12: index 1
      // costs 7, index 2 costs 1. The best and the cheapest are therefore not simply neighbours in
      // the list.
      const rated = (index: number) => ({
        env,
        routing: { quality: index / PRESETS, cost: (index * 7) % 13 },
      });
      remote.publish(
        ...Array.from({ length: PRESETS }, (_, index) => servicePreset(`model-${index}`, rated(index))),
      );
    };
    async function send(): Promise<number> {
      const start = performance.now();
      const { execution } = await models.resolveTurnModel({
        sessionId: "s",
        text: "Hi",
        requirements: { tools: true },
      });
      if (!execution) throw new Error("The turn was not routed.");
      // The results of these two calls are not used; they are here for their time.
      models.getActiveModelConnectionStatus(execution.env);
      models.listRuntimeModelIds();
      return performance.now() - start;
    }
    publish(0);
    models.router.setModelSelectionPreference({}, "s");
    const [usual, afterChange]: [number[], number[]] = [[], []];
    for (let count = 1; count <= SENDS; count += 1) usual.push(await send());
    for (let version = 1; version <= 20; version += 1) {
      // One send for each version, since a second would already be a usual one.
      publish(version);
      afterChange.push(await send());
    }
    return rounded(
      [
        { name: `routing among ${PRESETS} presets, ms a send (goal: under 2)`, value: median(usual) },
        { name: "the same for the first send after a new configuration, ms", value: median(afterChange) },
      ],
      2,
    );
  } finally {
    // Assigning undefined to an environment variable would store the text "undefined", so an unset
    // one has to be deleted.
    if (former === undefined) delete process.env.TOVIX_USER_DATA_DIR;
    else process.env.TOVIX_USER_DATA_DIR = former;
    rmSync(folder, { recursive: true, force: true });
  }
}
