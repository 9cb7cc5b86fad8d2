/*
 * Builds a complete mail object for tests, with its stores in a temporary folder, its secrets in
 * memory and a scripted network. A test queues `answers`, runs an action, and then looks at
 * `requests` or at the stores, which the mail object shares with the test.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { folderForTest } from "../../shared/testing/folders.ts";
import { memorySecrets } from "../secrets/secrets-fixture.ts";
import { createMailAccountStore } from "./accounts/account-store.ts";
import { UnfiledCopies } from "./imap-smtp/unfiled-copies.ts";
import { createMail, type MailAction, type MailOptions } from "./mail.ts";
import { ReadMails } from "./read-mails.ts";
import { SentMails } from "./sent-mails.ts";

/** Mail in a folder of its own. Providers on the web answer by `answers`, in order; a record is sent as JSON. */
export function mailFixture(options: Partial<MailOptions> = {}) {
  const folder = folderForTest();
  const file = path.join(folder, "mail-accounts.json");
  const keys = memorySecrets();
  const accounts = createMailAccountStore(keys.secrets, () => file);
  const sentMails = new SentMails(() => path.join(folder, "sent-mails.json"));
  const answers: object[] = [];
  const requests: { url: URL; method: string; headers: Headers; body: string }[] = [];
  // `options` is spread last, so a test can replace any default given here. The stores returned
  // below remain the ones made above.
  const mail = createMail({
    ...{ accounts, sentMails, readMails: new ReadMails(() => path.join(folder, "read-mails.json")) },
    unfiled: new UnfiledCopies(() => path.join(folder, "unfiled-mails")),
    async fetch(url, { method = "GET", headers, body = "" } = {}) {
      requests.push({ url: new URL(url), method, headers: new Headers(headers), body: String(body) });
      const answer = answers.shift();
      // An empty queue behaves like a lost connection, so one request more than the test has
      // planned for fails.
      if (!answer) throw new Error("no network");
      return answer instanceof Response ? answer : Response.json(answer);
    },
    openExternal: async () => undefined,
    ...options,
  });
  // In `run`, the request is spread over the defaults, so a test can pass another `accountId` or
  // `confirmed: false`.
  return {
    ...{ mail, accounts, sentMails, keys, file, answers, requests },
    /** For the account with the id "a", and with the user's approval. */
    run: (action: MailAction, request: object = {}) =>
      mail.runMailAction(action, { accountId: "a", confirmed: true, ...request }, async () => true),
    write(name: string, content: string | Buffer): string {
      writeFileSync(path.join(folder, name), content);
      return path.join(folder, name);
    },
  };
}
