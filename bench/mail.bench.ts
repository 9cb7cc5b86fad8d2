/*
 * Fills a mail server with one 25 MB message and 4,999 small ones, then times a search and a read
 * through the application while the page keeps asking the main process for something. Both kinds
 * of request run once beforehand, and the waits of those first runs are reported separately as the
 * cost of loading. Without a mail server or a key store it returns no figures.
 */
import { removeFolders, startApplication } from "../test/bench/application.ts";
import { lacksKeyStore } from "../test/bench/key-store.ts";
import { lacksMailServer, messageWithFile, startMailServer } from "../test/bench/mail-server.ts";
import { type Figure, rounded } from "./figures.ts";
import { longestWaitDuring } from "./main-loop.ts";

const MESSAGES = 5000;
const ATTACHED_BYTES = 25_000_000;

/** A large mailbox and a large message, on a real server. */
export async function run(): Promise<Figure[]> {
  if (lacksMailServer() || lacksKeyStore()) return [];
  const server = await startMailServer();
  // Delivered first, because the reads below ask for the large message as uid 1 and a small one as
  // uid 2.
  server.deliver(messageWithFile("Film", "Attached.", Buffer.alloc(ATTACHED_BYTES, "film")));
  for (let number = 1; number < MESSAGES; number += 1)
    server.deliver(`From: li@example.test\r\nSubject: Case ${number}\r\n\r\nHello\r\n`);
  // Node reads this variable only when a process starts, so it has to be in the environment from
  // the beginning.
  const app = await startApplication({ keyStore: true, env: { NODE_EXTRA_CA_CERTS: server.caFile } });
  try {
    await app.client("saveMailAccount", { id: "work", ...server.account });
    async function measure(
      member: "searchMailAccount" | "readMailAccountMessage",
      query: Record<string, unknown>,
    ) {
      // The time also includes setting up and ending the page's watch.
      const start = performance.now();
      const { longest, result } = await longestWaitDuring(app.page, () =>
        app.client(member, { id: "work", query }),
      );
      if (!result.ok) throw new Error(JSON.stringify(result));
      return { took: performance.now() - start, longest };
    }
    const first = await measure("searchMailAccount", { subject: "Case" });
    // As a part of the subject this fits 111 messages (47, 470 to 479 and 4700 to 4799), more than
    // the limit of 50.
    const search = await measure("searchMailAccount", { subject: "Case 47", limit: 50 });
    const firstRead = await measure("readMailAccountMessage", { uid: 2 });
    const read = await measure("readMailAccountMessage", { uid: 1 });
    return rounded([
      { name: "a search in 5,000 messages, ms (goal: at most 1,000)", value: search.took },
      {
        name: "reading 25 MB: longest wait for the main process, ms (goal: at most 50)",
        value: read.longest,
      },
      { name: "  in all, ms", value: read.took },
      {
        name: "longest wait while the libraries load, once, ms",
        value: Math.max(first.longest, firstRead.longest),
      },
    ]);
  } finally {
    await app.stop();
    await server.stop();
    removeFolders(app.folders);
  }
}
