import { main, preset, usual } from "./scripted-main.ts";

export * from "../../base/index.ts";
export { main, preset, usual };

import { initAppearance, initI18n } from "../../base/index.ts";
import { initSettings, type Settings, type SettingsSurroundings } from "../index.ts";

/** What the settings told the page around them. */
export const told: string[] = [];
export let settings: Settings;

export async function startSettings(more: Partial<SettingsSurroundings> = {}): Promise<void> {
  initAppearance();
  await initI18n();
  settings = initSettings({
    anySessionRunning: () => main.isRunning,
    onModelsChanged: () => told.push("models"),
    onSkillsChanged: () => told.push("skills"),
    onPermissionChanged: () => told.push("permission"),
    ...more,
  });
}

/** Keeps back the next answer of a member, as it is at the time of the call, until `release` is called. */
export function hold(member: keyof typeof usual): void {
  main.answers[member] = (...values) => {
    delete main.answers[member];
    const answer = (usual[member] as (...given: never[]) => unknown)(...values);
    return new Promise((resolve) => held.push(() => resolve(answer)));
  };
}

const held: (() => void)[] = [];
export const release = (): void => held.shift()?.();
