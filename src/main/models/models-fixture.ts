import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { onTestFinished, vi } from "vitest";
import { memorySecrets } from "../secrets/secrets-fixture.ts";
import { createModels } from "./models.ts";
import { ServiceFixture } from "./service-fixture.ts";

/** A data folder, a key store and a service for one test. */
export function modelsFixture() {
  const folder = mkdtempSync(path.join(tmpdir(), "models-"));
  vi.stubEnv("TOVIX_USER_DATA_DIR", folder);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true, force: true });
  });
  const keyStore = memorySecrets();
  const service = new ServiceFixture();
  const file = (name: string) => path.join(folder, name);
  function write(name: string, content: object | string): void {
    mkdirSync(path.dirname(file(name)), { recursive: true });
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
      await models.openKeys();
      return models;
    },
  };
}
