import path from "node:path";
import Database from "better-sqlite3";
import { expect } from "vitest";
import { unpackEnvelope } from "../../src/main/store/messages/index.ts";
import type { ConversationMessage } from "../../src/shared/records/index.ts";
import type { RunningApplication } from "./application.ts";
import type { ModelRequest } from "./gateway.ts";

/*
 * Reads one conversation from all that hold it. The user says "ask-1" or "add-1" and the model "answer-1", so that
 * their words are found whatever is put around them.
 */

export const wordsIn = (text: unknown): string[] =>
  [...JSON.stringify(text ?? "").matchAll(/(?:ask|add|answer)-\d+/g)].map(([word]) => word);

/** "ask-1" for the user; "completed answer-1" for an answer, with its last word, or "failed" when it has none. */
function lineOf({ role, content, record }: ConversationMessage): string {
  if (role === "user") return wordsIn(content).join(" ");
  const end = record?.terminal?.replace(/^turn\.(dispatch_)?/, "");
  return [end, ...wordsIn(content).slice(-1)].join(" ");
}

export function storedLines({ folders }: RunningApplication, sessionId: string): string[] {
  const db = new Database(path.join(folders.userData, "messages.db"), { readonly: true });
  try {
    return db
      .prepare<[string], Parameters<typeof unpackEnvelope>[0]>(
        "SELECT id, role, preview, envelope_blob AS envelope FROM messages WHERE session_id = ? ORDER BY seq",
      )
      .all(sessionId)
      .map((row) => unpackEnvelope(row))
      .filter(({ meta }) => !meta?.superseded)
      .map(lineOf);
  } finally {
    db.close();
  }
}

export async function channelMessages(app: RunningApplication, sessionId: string, limit = 200) {
  const page = await app.client("getSessionConversation", sessionId, { limit });
  if (!page.ok) throw new Error(page.error);
  return page.conversation;
}

export const channelLines = async (app: RunningApplication, sessionId: string): Promise<string[]> =>
  (await channelMessages(app, sessionId)).map(lineOf);

/** In the order of the page, each once. */
export const pageWords = async ({ page }: RunningApplication): Promise<string[]> => [
  ...new Set(wordsIn(await page.locator(".session-messages.is-active").allInnerTexts())),
];

/** The conversation may be called by its first message, which a rewind takes back. */
const TITLE = /Current Tovix session: .*?\\n/g;

/** What the model is told of the conversation, each word once. */
export const modelWords = (request: ModelRequest | undefined): string[] => [
  ...new Set(wordsIn(JSON.stringify(request?.body.messages ?? "").replace(TITLE, ""))),
];

/** No turn runs or waits, and the engine has finished stopping. */
export async function untilQuiet({ page }: RunningApplication, sessionId: string): Promise<void> {
  // The page looks by itself, and not too often, since what it is told is long.
  const becomesQuiet = () =>
    page.evaluate(async (id) => {
      const isQuiet = async () => {
        const turns = await globalThis.assistantClient.getRuntimeSnapshot(id);
        if (!turns.ok || turns.phase !== "idle" || turns.queueLength > 0) return false;
        const engine = await globalThis.assistantClient.getEngineDiagnostics(id);
        return !JSON.stringify(engine).includes('"abortSettling":true');
      };
      for (let look = 0; look < 25; look += 1) {
        if (await isQuiet()) return true;
        await new Promise((resolve) => setTimeout(resolve, 200));
      }
      return false;
    }, sessionId);
  await expect.poll(becomesQuiet, { timeout: 60_000 }).toBe(true);
}

/** For a scripted answer that goes on when the test says so. */
export function createGate(): { readonly until: Promise<void>; open(): void } {
  let open: () => void = () => undefined;
  const until = new Promise<void>((resolve) => {
    open = resolve;
  });
  return { until, open };
}
