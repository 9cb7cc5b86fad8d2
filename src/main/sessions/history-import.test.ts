/*
 * Runs importHistory on stub stores and counts how often it turns to the old transcripts; one
 * session object serves throughout, because the settled mark hangs on the object itself.
 */
import { expect, it, vi } from "vitest";
import { importHistory } from "./history-import.ts";
import { createSession } from "./session-record.ts";
import type { SessionStores } from "./session-stores.ts";

it("looks for old history once, and again when the messages are lost", () => {
  const importSession = vi.fn();
  let stored = 2;
  const stores = {
    messages: { count: () => stored },
    legacyTranscripts: { importSession, legacyFilePath: () => "/missing" },
  } as unknown as SessionStores;
  const session = createSession("p", "Talk");
  for (let touch = 0; touch < 3; touch += 1) importHistory(stores, session);
  expect(importSession).toHaveBeenCalledTimes(1);
  // A settled record returns early only while its count is above 0.
  stored = 0;
  importHistory(stores, session);
  expect(importSession).toHaveBeenCalledTimes(2);
});
