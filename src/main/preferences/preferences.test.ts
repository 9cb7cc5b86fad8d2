/*
 * Checks the language, alert and permission preferences against real files in a folder for tests.
 * A test seeds a JSON file or calls a setter, loads the modules through `restart`, and compares
 * what the getters answer. The alert and permission modules cache what they have read, so a file
 * changed afterwards shows only after another `restart`.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { dataFolderForTest } from "../config/data-folder-fixture.ts";

let folder = "";
const file = (name: string) => path.join(folder, name);

/** The preferences live as long as a process: each call is a new start on the same folder. */
async function restart() {
  // Without this the import would answer with the modules already loaded, and each later case of a
  // loop would get the cached answer of the first.
  vi.resetModules();
  return await import("./index.ts");
}

beforeEach(() => {
  folder = dataFolderForTest();
});

test("the language is the user's choice, else the system's", async () => {
  const cases: [string, string, string][] = [
    ["", "zh_CN", "zh-CN"],
    ["", "ar-EG", "ar"],
    ["", "fr-FR", "en"],
    ["", "", "en"],
    ['{"locale":"EN"}', "zh-Hant-HK", "zh-CN"],
    ['{"locale":"ar"}', "zh-CN", "ar"],
    ["{broken", "ar", "ar"],
  ];
  for (const [stored, system, expected] of cases) {
    // An empty `stored` writes nothing and removes nothing, so the cases without a file have to
    // come first. Placed after `{"locale":"EN"}`, they would still read that file.
    if (stored) writeFileSync(file("app-preferences.json"), stored);
    const preferences = await restart();
    preferences.bindSystemLocale(() => system);
    expect(preferences.getLocale(), `${stored} on ${system}`).toBe(expected);
  }
  const preferences = await restart();
  expect(preferences.setLocale("zh")).toEqual({ ok: true, locale: "en" });
  preferences.setLocale(" ar ");
  expect(JSON.parse(readFileSync(file("app-preferences.json"), "utf8"))).toEqual({
    locale: "ar",
    localeUserSet: true,
  });
  expect((await restart()).getLocale()).toBe("ar");
});

test("alerts are patched by booleans only and rule without a file", async () => {
  writeFileSync(file("notification-settings.json"), '{"sound":false,"notify":"yes"}');
  const preferences = await restart();
  expect(preferences.getNotificationSettings()).toEqual({ sound: false, notify: true });
  // `0` is no boolean, so `notify` keeps the `true` that the default gave in place of the stored
  // "yes". `sound` is one, and replaces the stored `false`.
  expect(preferences.setNotificationSettings({ notify: 0, sound: true })).toEqual({
    sound: true,
    notify: true,
  });
  rmSync(file("notification-settings.json"));
  // A folder in the place of the file makes the update throw. The cache is assigned only after the
  // update has returned, so the getter still answers with the result of the call before.
  mkdirSync(file("notification-settings.json"));
  expect(() => preferences.setNotificationSettings({ notify: false })).toThrow();
  expect(preferences.getNotificationSettings()).toEqual({ sound: true, notify: true });
});

test("a former mode id never grants more than was chosen", async () => {
  const cases: [string, string][] = [
    ["bypassPermissions", "full"],
    ["acceptEdits", "ask"],
    ["auto", "ask"],
    ["nonsense", "ask"],
    ["plan", "plan"],
  ];
  // "nonsense" is neither a mode nor a former id, so nothing is found for it and the getter falls
  // back to the default, "ask".
  for (const [stored, expected] of cases) {
    writeFileSync(file("permission-settings.json"), JSON.stringify({ activeModeId: stored }));
    expect((await restart()).getActivePermissionMode(), stored).toBe(expected);
  }
});

test("a mode that could not be stored is not in force", async () => {
  const preferences = await restart();
  // Ids are compared exactly: "Plan" is the label of the mode whose id is "plan".
  expect(preferences.setActivePermissionMode("Plan")).toEqual({ ok: false, error: "NOT_FOUND" });
  preferences.setActivePermissionMode("plan");
  rmSync(file("permission-settings.json"));
  mkdirSync(file("permission-settings.json"));
  expect(() => preferences.setActivePermissionMode("full")).toThrow();
  expect(preferences.getActivePermissionMode()).toBe("plan");
});

test("a conversation follows the global mode unless it has a mode of its own", async () => {
  const preferences = await restart();
  // Differs from the default "ask", to which "acceptEdits" would also migrate as a global mode. So
  // "full" below can only come from the global choice.
  preferences.setActivePermissionMode("full");
  const view = (permissionModeId?: string) => preferences.listSessionPermissionsPublic({ permissionModeId });
  for (const inherited of [undefined, "", "inherit", "acceptEdits", "nonsense"]) {
    expect(view(inherited)).toMatchObject({ modeId: null, effectiveModeId: "full", inherited: true });
  }
  expect(view("plan")).toMatchObject({ modeId: "plan", effectiveModeId: "plan", inherited: false });
  // Equal to the global mode here, yet counted as the conversation's own choice, so it would stay
  // "full" if the global one changed.
  expect(view("bypassPermissions")).toMatchObject({ modeId: "full", inherited: false });
  expect(preferences.normalizeSessionPermissionMode("nonsense")).toEqual({ kind: "rejected" });
});
