import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { createMail, createMailAccountStore, type MailAction } from "../src/main/mail/index.ts";
import { memorySecrets } from "../src/main/secrets/secrets-fixture.ts";
import { lacksMailServer, messageWithFile, startMailServer } from "../test/bench/mail-server.ts";
import { type Figure, rounded } from "./figures.ts";

const MESSAGES = 5000;
const ATTACHED_BYTES = 25_000_000;

/** A large mailbox and a large message, on a real server. */
export async function run(): Promise<Figure[]> {
  if (lacksMailServer()) return [];
  const folder = mkdtempSync(path.join(tmpdir(), "mail-bench-"));
  const server = await startMailServer();
  try {
    server.deliver(messageWithFile("Film", "Attached.", Buffer.alloc(ATTACHED_BYTES, "film")));
    for (let number = 1; number < MESSAGES; number += 1)
      server.deliver(`From: li@example.test\r\nSubject: Case ${number}\r\n\r\nHello\r\n`);
    const accounts = createMailAccountStore(memorySecrets().secrets, () =>
      path.join(folder, "accounts.json"),
    );
    const { id } = await accounts.saveAccount(server.account);
    const connection = { timeoutMs: 30_000, ca: server.ca };
    const mail = createMail({ accounts, connection, fetch, openExternal: async () => undefined });

    async function measure(action: MailAction, query: object) {
      const delay = monitorEventLoopDelay({ resolution: 1 });
      const start = performance.now();
      delay.enable();
      const result = await mail.runMailAction(action, { id, query }, async () => false);
      delay.disable();
      if (!result.ok) throw new Error(result.message);
      return { took: performance.now() - start, hold: delay.max / 1e6 };
    }
    // The server builds its index at the first search, and the libraries load at the first read.
    await measure("search", { subject: "Case" });
    await measure("read", { uid: 2 });
    const search = await measure("search", { subject: "Case 47", limit: 50 });
    const read = await measure("read", { uid: 1 });
    return rounded([
      { name: "a search in 5,000 messages, ms (goal: at most 1,000)", value: search.took },
      { name: "reading 25 MB: longest hold of the main loop, ms (goal: at most 50)", value: read.hold },
      { name: "  in all, ms", value: read.took },
    ]);
  } finally {
    await server.stop();
    rmSync(folder, { recursive: true, force: true });
  }
}
