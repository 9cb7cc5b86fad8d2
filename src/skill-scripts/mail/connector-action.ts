/*
 * Carries one mail command from the command line to the connector bridge and prints the JSON that
 * comes back. The first word picks the route, the remaining words become options, and these are
 * shaped into the request body before anything is sent. Wrong usage ends with status 2, other
 * failures with the default failure status.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import {
  bridgeRequestOf,
  MAIL_ROUTES,
  type MailRoute,
  unconfirmedSend,
} from "../../shared/connector-bridge/index.ts";
import { fieldsOf, firstText, type LooseRecord, parseJson } from "../../shared/values/index.ts";
import { type Command, errorText, type Terminal } from "../base/index.ts";

/** An option without a value reads as "true". */
type Options = Readonly<Record<string, string | undefined>>;

const FORMS = [
  "accounts",
  "test --account <account-id>",
  `search --account <account-id> --query '{"limit":5}'`,
  "read --account <account-id> --uid <imap-uid>",
  "read --account <account-id> --id <provider-message-id>",
  "send --account <account-id> --message reply.json --confirmed",
];
const NO_BRIDGE =
  "Mail connector bridge is not available. Open Tovix Workbench and run this skill inside a connected chat.";

/**
 * Only own members count, so a word such as `constructor`, which every plain object inherits, is
 * no command.
 */
const isCommand = (word: string): word is MailRoute => Object.hasOwn(MAIL_ROUTES, word);

/** Turns one command line into one request to the connector bridge, and prints its answer whatever its `ok` says. */
export const runMailConnectorAction: Command = async (terminal) => {
  const [command = "", ...rest] = terminal.args;
  if (!isCommand(command)) {
    terminal.report(
      ["usage:", ...FORMS.map((form) => `  node ${path.basename(terminal.script)} ${form}`)].join("\n"),
    );
    return terminal.markFailed(2);
  }
  try {
    terminal.print(`${JSON.stringify(await ask(command, readOptions(rest), terminal), null, 2)}\n`);
  } catch (error) {
    terminal.report(errorText(error));
    terminal.markFailed();
  }
};

/**
 * From `--confirmed --account a` come confirmed "true" and account "a", because a next word with
 * two dashes is not taken as a value. Of a repeated option the last one wins.
 */
function readOptions(words: readonly string[]): Options {
  const entries = words.flatMap((word, index) => {
    const next = words[index + 1];
    return word.startsWith("--")
      ? [[word.slice(2), next === undefined || next.startsWith("--") ? "true" : next]]
      : [];
  });
  return Object.fromEntries(entries);
}

async function ask(command: MailRoute, options: Options, { env, cwd }: Terminal): Promise<object> {
  const requestTo = bridgeRequestOf(env);
  if (!requestTo) throw new Error(NO_BRIDGE);
  // The body is built outside the `try`, so a bad option or unreadable file is a plain error even
  // for `send`, as nothing has left yet.
  const request = requestTo(MAIL_ROUTES[command], await bodyOf(command, options, cwd));
  let response: Response;
  let answer: LooseRecord;
  try {
    response = await fetch(...request);
    answer = fieldsOf(parseJson(await response.text()));
  } catch (error) {
    // Once the request has started, the mail may have gone out although the answer was lost. An
    // error would invite a second send, so an unconfirmed result is returned instead.
    if (command === "send") return unconfirmedSend(errorText(error));
    throw error;
  }
  // The HTTP status alone decides here; an answer with `ok: false` and status 200 is still
  // returned.
  if (response.ok) return answer;
  throw new Error(
    firstText(answer.message, answer.error, `mail connector request failed: ${response.status}`),
  );
}

async function bodyOf(command: MailRoute, options: Options, cwd: string): Promise<object> {
  if (command === "accounts") return {};
  const accountId = firstText(options.account, options.accountId, options.id);
  if (!accountId) throw new Error("--account is required");
  if (command === "test") return { accountId };
  if (command === "send") {
    const json = options.message ? await readFile(path.resolve(cwd, options.message), "utf8") : options.body;
    // A bare `--confirmed` reads as "true" and counts; `--confirmed yes` does not.
    return { accountId, message: JSON.parse(json || "{}"), confirmed: options.confirmed === "true" };
  }
  const query = fieldsOf(JSON.parse(options.query || "{}"));
  if (command === "search") return { accountId, query };
  const { uid, messageId, id, mailbox } = options;
  // Options override the same members of `--query`, and empty ones are dropped so they cannot
  // erase them. `--uid 7` becomes the number 7.
  const named = Object.entries({ uid: uid && Number(uid), messageId, id, mailbox }).filter(
    ([, value]) => value,
  );
  return { accountId, query: { ...query, ...Object.fromEntries(named) } };
}
