import "../../texts/index.ts";
import { initI18n, store } from "../../../base/index.ts";
import { onCharacterEvent } from "../../events.ts";

export { setLocale } from "../../../base/index.ts";
export { openCharacterLibrary } from "../index.ts";
export { main } from "./scripted-main.ts";

/** The conversations of which the page was told that their character has changed. */
export const activated: string[] = [];

/** The revisions of which it was told that the user has saved them. */
export const revised: string[] = [];

/** The conversations whose scheduled tasks it was to show. */
export const tasksShown: string[] = [];

export async function startPage(): Promise<void> {
  await initI18n();
  store.set("activeSessionId", "s");
  const sessions = ["s", "fees", "other"].map((id) => ({ id, title: id === "fees" ? "Fees" : id }));
  store.set("projects", [{ id: "p", name: "School", path: "/school", sessions }] as never);
  onCharacterEvent("character-worlds:tasks", ({ sessionId }) => tasksShown.push(sessionId));
  onCharacterEvent("tovix:character-library-activated", ({ sessionId }) => activated.push(sessionId));
  onCharacterEvent("character-worlds:revised", ({ revisionId }) => revised.push(revisionId));
}
