/*
 * Checks how engine settings are gathered, renamed and passed on, using real files in a temporary
 * data folder. Every test gets its own folder, and `dataFolderForTest` points the data and home
 * variables into it and undoes all stubbed variables when the test ends. The host facts are state
 * shared inside the module, so they are cleared separately after each test.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { dataFolderForTest } from "./data-folder-fixture.ts";
import {
  learnedWebSystemDirs,
  loadSettingsEnv,
  normalizeToTovixEnv,
  resolveSettingsEnvValue,
  setHostFacts,
  toEngineEnv,
} from "./index.ts";

let folder = "";
const at = (...segments: string[]) => path.join(folder, ...segments);

const writeSettings = (file: string, content: unknown) => {
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, typeof content === "string" ? content : JSON.stringify(content));
};

beforeEach(() => {
  folder = dataFolderForTest();
});
afterEach(() => {
  setHostFacts(undefined);
});

// The token comes before the API key, so "first" wins over "second". The number 300000 becomes
// text, and the empty and null entries vanish.
test("settings of any age come under the product's names, which win in either order", () => {
  const normalized = {
    TOVIX_MODEL: "new",
    TOVIX_API_KEY: "first",
    IQS_API_KEY: "k",
    API_TIMEOUT_MS: "300000",
  };
  const others = {
    ANTHROPIC_AUTH_TOKEN: "first",
    ANTHROPIC_API_KEY: "second",
    IQS_API_KEY: "k",
    API_TIMEOUT_MS: 300000,
    TOVIX_EFFORT_LEVEL: "",
    VISION_MODEL: null,
  };
  expect(normalizeToTovixEnv({ TOVIX_MODEL: "new", ANTHROPIC_MODEL: "old", ...others })).toEqual(normalized);
  expect(normalizeToTovixEnv({ ANTHROPIC_MODEL: "old", TOVIX_MODEL: "new", ...others })).toEqual(normalized);
  expect([normalizeToTovixEnv(null), normalizeToTovixEnv("text")]).toEqual([{}, {}]);
});

test("the engine's children get the model connection and provider settings, nothing else", () => {
  const env = {
    TOVIX_MODEL: "m",
    TOVIX_API_KEY: "",
    TOVIX_MODEL_CAPABILITY_GRADE: "lite",
    DASHSCOPE_API_KEY: "d",
    API_TIMEOUT_MS: "300000",
    IQS_API_KEY: "k",
  };
  expect(toEngineEnv(env)).toEqual({
    ANTHROPIC_MODEL: "m",
    DASHSCOPE_API_KEY: "d",
    API_TIMEOUT_MS: "300000",
  });
});

// Each step adds a stronger layer or spoils one, so the order of the writes matters.
test("a setting is looked up layer by layer, and a damaged layer counts as empty", () => {
  const userFile = at("tovix-config", "settings.json");
  const keys = ["VISION_API_KEY", "DASHSCOPE_API_KEY"];
  const resolve = (remote = {}) => resolveSettingsEnvValue(keys, () => remote);
  const fail = () => {
    throw new Error("no remote configuration");
  };
  setHostFacts({ folder: () => folder, appVersion: "", isPackaged: true, resourcesDir: at("shipped") });
  // Blank counts as unset, which keeps the machine's own keys out of the result.
  for (const key of keys) vi.stubEnv(key, "");

  // Nothing is shipped in the test folder yet, so the lookup falls back to the project's own
  // resources, which must hold no value for either key.
  expect(resolve()).toBe("");
  vi.stubEnv("DASHSCOPE_API_KEY", " process ");
  expect(resolve()).toBe("process");
  writeSettings(at("shipped", "resources", "agent-defaults", "settings.json"), {
    env: { VISION_API_KEY: "shipped" },
  });
  expect(resolve()).toBe("shipped");
  writeSettings(userFile, { env: { VISION_API_KEY: "  " } });
  expect(resolve()).toBe("shipped");
  writeSettings(userFile, { env: { VISION_API_KEY: "user" } });
  // A remote getter that throws only drops its layer; the user's value then comes first.
  expect(resolveSettingsEnvValue(keys, fail)).toBe("user");
  // The remote layer's second key beats the user's first, because all keys are tried within one
  // layer before the next.
  expect(resolve({ DASHSCOPE_API_KEY: "remote" })).toBe("remote");
  for (const damaged of ["{broken", { env: "text" }, "[]"]) {
    writeSettings(userFile, damaged);
    expect(loadSettingsEnv()).toEqual({});
  }
});

test("learned web systems are those with a playbook, limited by a list of skills, also an empty one", () => {
  expect(learnedWebSystemDirs()).toEqual([]);
  for (const name of ["learned-b", "learned-a", "other"])
    writeSettings(at("tovix-config", "skills", name, "web-system-playbook.json"), {});
  // Has no playbook, so it must not be listed. The loop above has already created the parent
  // folder.
  mkdirSync(at("tovix-config", "skills", "learned-unfinished"));
  const names = (ids?: string[]) => learnedWebSystemDirs(ids).map((dir) => path.basename(dir));
  expect(names()).toEqual(["learned-a", "learned-b"]);
  expect(names(["learned-b", "other"])).toEqual(["learned-b"]);
  expect(names([])).toEqual([]);
});
