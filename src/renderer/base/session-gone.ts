import { store } from "./store.ts";

/** Tells of each conversation that is no longer listed, since it was deleted or belongs to another account. */
export function onSessionGone(listener: (sessionId: string) => void): void {
  let listed = new Set<string>();
  store.on("projects", (projects) => {
    const before = listed;
    listed = new Set(projects.flatMap(({ sessions }) => sessions.map(({ id }) => id)));
    for (const id of before) if (!listed.has(id)) listener(id);
  });
}
