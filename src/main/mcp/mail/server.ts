import { z } from "zod";
import {
  ATTACHMENT_NAME_HEADER,
  ATTACHMENT_ROUTE,
  bridgeRequestOf,
  MAIL_ROUTES,
  type MailRoute,
  unconfirmedSend,
} from "../../../shared/connector-bridge/index.ts";
import { IDENTITY_ARGUMENT, KEPT_PRIVATE_NAME } from "../../../shared/engine-plugins/index.ts";
import { mailAsRead } from "../../../shared/html-order/index.ts";
import { tellUnclear } from "../../../shared/text-direction/index.ts";
import { fieldsOf, recordsOf, textOf } from "../../../shared/values/index.ts";
import { errorMessage } from "../../base/index.ts";
import { MAIL_TOOL_FORMS } from "../../tools/index.ts";
import { createToolServer, type ServedTool } from "../serve-tools.ts";
import { saveInWorkspace } from "./save-in-workspace.ts";
import { withoutLook } from "./without-look.ts";

const ROUTES = { ...MAIL_ROUTES, attachment: ATTACHMENT_ROUTE };

/** A newsletter's links alone fill thousands of tokens, and a morning's mail has a dozen of them. */
const LONG_HTML_CHARS = 4000;
const HTML_LEFT_OUT =
  "It is long, and text says the same without the links. For those, read the message again with html: true.";

/** Answers a result record, also for a failure. That of an attachment holds its `filename` and `content`. */
type RunMailAction = (
  action: MailRoute | "attachment",
  payload: object,
  signal: AbortSignal,
) => Promise<unknown>;

/** Attachments are saved in `workspace`: the engine starts its tool servers there. */
export function createMailMcpServer(ask: RunMailAction, workspace = process.cwd()) {
  /** A failure fails the call, or the conversation would show a tick for a mail that did not go. */
  const run: RunMailAction = async (...request) => {
    const result = await ask(...request);
    const { ok, error } = fieldsOf(result);
    if (ok === false && error !== "SEND_UNCONFIRMED") throw new Error(JSON.stringify(result));
    return result;
  };
  const { accounts, search, read, saveAttachment, send } = MAIL_TOOL_FORMS;
  return createToolServer("tovix-mail", [
    { ...accounts, handler: (_none, { signal }) => run("accounts", {}, signal) },
    {
      ...byConversation(search),
      handler: ({ accountId, [IDENTITY_ARGUMENT]: reader, ...query }, { signal }) =>
        run("search", { accountId, reader, query }, signal),
    },
    {
      ...byConversation(read),
      async handler({ accountId, html: wantsHtml = false, withPrivate, ...message }, { signal }) {
        const { [IDENTITY_ARGUMENT]: reader, ...query } = message;
        // The user has allowed each such call.
        const found = fieldsOf(await run("read", { accountId, reader, withPrivate, query }, signal));
        const { html: source, ...stored } = fieldsOf(found.message);
        const { text, html: written, unclear } = mailAsRead(textOf(stored.text), textOf(source));
        const numbersUnclear = tellUnclear(unclear);
        const answer = { ...found, ...(numbersUnclear && { numbersUnclear }) };
        const shown = { ...stored, ...(text && { text }) };
        if (!source) return found.message ? { ...answer, message: shown } : answer;
        const html = withoutLook(written);
        const isLeftOut = !wantsHtml && html.length > LONG_HTML_CHARS && saysAsMuch(textOf(shown.text), html);
        return {
          ...answer,
          message: { ...shown, ...(isLeftOut ? { htmlLeftOut: HTML_LEFT_OUT } : { html }) },
        };
      },
    },
    {
      ...byConversation(saveAttachment),
      async handler({ accountId, filename: named, [IDENTITY_ARGUMENT]: reader, ...message }, { signal }) {
        const wanted = textOf(named);
        const isHidden = wanted === KEPT_PRIVATE_NAME || /^\d+$/.test(wanted);
        const read = isHidden && (await run("read", { accountId, reader, query: message }, signal));
        const query = { ...message, filename: read ? attachmentMeant(wanted, read) : wanted };
        const { filename, content } = fieldsOf(await run("attachment", { accountId, reader, query }, signal));
        if (!Buffer.isBuffer(content)) throw new Error("the file did not arrive");
        return { ok: true, ...(await saveInWorkspace(workspace, textOf(filename), content)) };
      },
    },
    {
      ...byConversation(send),
      // The bridge does not rely on this word: it knows itself what the user has approved.
      handler: ({ accountId, [IDENTITY_ARGUMENT]: _sender, ...message }, { signal }) =>
        run("send", { accountId, confirmed: true, message }, signal),
    },
  ]);
}

/** Each call has the token of the conversation that makes it, which may not read all that others have sent. */
const byConversation = <Fields extends z.ZodRawShape>(
  form: Pick<ServedTool<Fields>, "name" | "description" | "inputSchema" | "annotations">,
) => ({
  ...form,
  takesNoOthers: true,
  inputSchema: { ...form.inputSchema, [IDENTITY_ARGUMENT]: z.string().optional() },
});

/** The model isn't shown the names of private files, and gives a number in place of one. */
function attachmentMeant(wanted: string, read: unknown): string {
  const { message, aboutClosed } = fieldsOf(read);
  if (aboutClosed) throw new Error(textOf(aboutClosed));
  const { attachments } = fieldsOf(message);
  const names = recordsOf(attachments).map(({ filename }) => textOf(filename));
  const name =
    names.length === 1 ? names[0] : (names.find((one) => one === wanted) ?? names[Number(wanted) - 1]);
  if (name) return name;
  throw new Error(`Give the number of the attachment in the list of read_mail, from 1 to ${names.length}.`);
}

/** Some programs write no more into the text than where the message can be read. */
const saysAsMuch = (text: string, html: string): boolean =>
  text.length > html.replace(/<[^<>]*>/g, "").length / 2;

export function bridgeRun(env: NodeJS.ProcessEnv): RunMailAction {
  const requestTo = bridgeRequestOf(env);
  return async (action, payload, signal) => {
    if (!requestTo) return { ok: false, error: "BRIDGE_UNAVAILABLE" };
    try {
      const [url, options] = requestTo(ROUTES[action], payload);
      const answer = await fetch(url, { ...options, signal });
      const name = answer.headers.get(ATTACHMENT_NAME_HEADER);
      if (name === null) return await answer.json();
      const content = Buffer.from(await answer.arrayBuffer());
      return { ok: true, filename: decodeURIComponent(name), content };
    } catch (error) {
      if (action === "send") return unconfirmedSend(errorMessage(error));
      return { ok: false, error: "BRIDGE_REQUEST_FAILED", message: errorMessage(error) };
    }
  };
}
