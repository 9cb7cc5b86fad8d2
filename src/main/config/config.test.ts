/*
 * Checks where folders, the edition, the runtime pack storage and the engine executable are found.
 * Bound paths and host facts live in module state, so each test imports the configuration afresh
 * and then sets only what it needs. Variables are blanked before each test and put back
 * afterwards, and files are written to a temporary folder.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { folderForTest } from "../../shared/testing/folders.ts";

let folder = "";
const at = (...segments: string[]) => path.join(folder, ...segments);

/** A process of its own: bound paths live as long as one. */
async function freshConfig() {
  // Without the reset the import would return the cached module, with the paths bound by an
  // earlier test.
  vi.resetModules();
  return await import("./index.ts");
}

beforeEach(() => {
  folder = folderForTest();
  // Blank reads as unset, so a developer's own environment cannot decide a result.
  for (const name of ["TOVIX_USER_DATA_DIR", "TOVIX_HOME", "TOVIX_APP_EDITION", "TOVIX_APP_EDITION_FILE"]) {
    vi.stubEnv(name, "");
  }
  vi.stubEnv("TOVIX_RUNTIME_PACK_ROOT", "");
  vi.stubEnv("TOVIX_IS_PACKAGED", "");
});
afterEach(() => {
  vi.unstubAllEnvs();
});

test("a base folder comes from the environment, then the bound path, then the shell, and is never guessed", async () => {
  const config = await freshConfig();
  expect(() => config.messageDbPath()).toThrow(
    'config: base path "userData" is unavailable — call bindRuntimePaths() at startup or set TOVIX_USER_DATA_DIR.',
  );
  config.setHostFacts({ folder: (name) => at("shell", name), appVersion: "1.2.3", isPackaged: true });
  expect(config.userHome()).toBe(at("shell", "home"));
  config.bindRuntimePaths({ userData: at("bound") });
  // The second call adds `home` and leaves the bound `userData` in place, as the next line shows.
  config.bindRuntimePaths({ home: at("home") });
  expect(config.messageDbPath()).toBe(at("bound", "messages.db"));
  expect(config.userHome()).toBe(at("home"));
  vi.stubEnv("TOVIX_USER_DATA_DIR", at("env"));
  expect(config.messageDbPath()).toBe(at("env", "messages.db"));

  expect([config.appVersion(), config.isPackaged()]).toEqual(["1.2.3", true]);
  // Only "1" means packaged. Any other text that is not blank overrules the host's `true`.
  vi.stubEnv("TOVIX_IS_PACKAGED", "true");
  expect(config.isPackaged()).toBe(false);
});

test("only a plain name becomes a conversation's folder", async () => {
  const config = await freshConfig();
  config.bindRuntimePaths({ userData: folder });
  expect(config.sessionGuideDir("s-1")).toBe(at("session-guides", "s-1"));
  // Covers the empty name, both dot names, both kinds of separator and a NUL character. The id is
  // passed to `expect` as well, so that a failure tells which one got through.
  for (const id of ["", ".", "..", "../x", "a/b", "a\\b", "a\0b"]) {
    expect(() => config.sessionGuideDir(id), id).toThrow("conversation id");
    expect(() => config.opencodeSessionDir(id), id).toThrow("conversation id");
  }
});

test("the edition file and the environment choose the edition", async () => {
  const config = await freshConfig();
  const edition = (file: string, id = "") => {
    writeFileSync(at("edition.json"), file);
    vi.stubEnv("TOVIX_APP_EDITION_FILE", at("edition.json"));
    vi.stubEnv("TOVIX_APP_EDITION", id);
    return config.appEdition();
  };
  expect(edition('{"id":"overseas","features":{"account":true},"label":"L"}')).toMatchObject({
    id: "overseas",
    label: "L",
    features: { account: true },
    serviceApiBaseUrl: config.EDITION_CONFIGS.overseas?.serviceApiBaseUrl,
  });
  // The variable is trimmed and lowercased, and then beats the file.
  expect(edition('{"edition":"domestic"}', " Overseas ").id).toBe("overseas");
  // An unknown id in the variable leads to the default edition; the file's valid id is not
  // consulted.
  expect(edition('{"id":"overseas"}', "global").id).toBe("domestic");
  expect(edition("{broken")).toEqual(config.EDITION_CONFIGS.domestic);
});

test("the storage folder of runtime packs is read anew, and former ones count while they exist", async () => {
  const config = await freshConfig();
  config.bindRuntimePaths({ userData: folder });
  const choose = (value: unknown) => writeFileSync(at("runtime-pack-root.json"), JSON.stringify(value));
  mkdirSync(at("old"));
  // The blank root gives way to the user data folder. Of the four former folders one is left:
  // "gone" does not exist, 7 is no text, and the last equals the third once trimmed.
  choose({ root: "  ", fallbackRoots: [at("gone"), 7, at("old"), ` ${at("old")} `] });
  expect(config.runtimePackBaseDir()).toBe(folder);
  expect(config.runtimePackFallbackBaseDirs()).toEqual([at("old")]);
  choose({ root: ` ${at("chosen")} ` });
  expect(config.runtimePackStatePath()).toBe(at("chosen", "runtime-packs.json"));
  choose([1]);
  expect(config.runtimePackRootConfig()).toEqual({});
});

test("the engine of a neighbouring bundle serves when the machine's own is missing", async () => {
  // An arm64 Mac tries `darwin-arm64` first and `darwin-x64` second; only the second is created
  // here.
  vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
  vi.spyOn(process, "arch", "get").mockReturnValue("arm64");
  const config = await freshConfig();
  config.setHostFacts({ folder: () => folder, appVersion: "", isPackaged: true, resourcesDir: folder });
  const engine = at("bundles", "darwin-x64", "opencode", "opencode");
  mkdirSync(path.dirname(engine), { recursive: true });
  writeFileSync(engine, "");
  // An override that does not exist is passed over, and the bundles are searched.
  vi.stubEnv("OPENCODE_BIN", at("missing"));
  expect(config.resolveOpencodeCommand()).toBe(engine);
  vi.stubEnv("OPENCODE_BIN", folder);
  expect(config.resolveOpencodeCommand()).toBe(folder);
  // The hook after each test restores variables only, so the spied getters are put back here.
  vi.restoreAllMocks();
});
