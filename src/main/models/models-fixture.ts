/*
 * Builds the model area for a test on a data folder, key store and service that are made once per
 * fixture. Each start creates new models over the same three, so a test can check what outlasts a
 * restart.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { dataFolderForTest } from "../config/data-folder-fixture.ts";
import { memorySecrets } from "../secrets/secrets-fixture.ts";
import { createModels } from "./models.ts";
import { ServiceFixture } from "./service-fixture.ts";

/** A data folder, a key store and a service for one test. */
export function modelsFixture() {
  const folder = dataFolderForTest();
  const keyStore = memorySecrets();
  const service = new ServiceFixture();
  const file = (name: string) => path.join(folder, name);
  function write(name: string, content: object | string): void {
    mkdirSync(path.dirname(file(name)), { recursive: true });
    // A string is written as it is, which lets a test store text that is not valid JSON.
    writeFileSync(file(name), typeof content === "string" ? content : JSON.stringify(content));
  }
  return {
    keyStore,
    service,
    file,
    write,
    read: (name: string) => readFileSync(file(name), "utf8"),
    writeSettings: (env: object) => write("tovix-config/settings.json", { env }),
    /** Each call is another start of the application. */
    async start() {
      const models = createModels({ secrets: keyStore.secrets, remote: service });
      // Awaited so that no test meets the state in which keys still count as untried.
      await models.openKeys();
      return models;
    },
  };
}
