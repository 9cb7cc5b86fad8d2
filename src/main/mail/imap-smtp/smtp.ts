import nodemailer from "nodemailer";
import { errorMessage } from "../../base/index.ts";
import { compositionOf } from "../composition.ts";
import { UnconfirmedSendError } from "../mail-error.ts";
import type { OutgoingMail } from "../types.ts";
import { type ConnectionOptions, type Login, needsUpgrade } from "./connection.ts";

/** Servers check a message before they accept it, and one that is given up too early may still go out. */
const ACCEPTANCE_PATIENCE = 4;

/** Logs in, and sends nothing. */
export async function testSmtpConnection(login: Login, options: ConnectionOptions): Promise<void> {
  const transport = transportTo(login, options);
  await transport.verify().finally(() => transport.close());
}

/** One attempt: a second could deliver the message twice. */
export async function sendSmtpMessage(login: Login, mail: OutgoingMail, options: ConnectionOptions) {
  const transport = transportTo(login, options);
  let isHandedOver = false;
  transport.use("stream", ({ message }, next) => {
    message.processFunc((source) =>
      source.once("end", () => {
        isHandedOver = true;
      }),
    );
    next();
  });
  try {
    const { accepted, rejected, messageId } = await transport.sendMail(compositionOf(login.account, mail));
    return { accepted: accepted.length ? accepted : mail.to, messageId, rejected: rejected.map(String) };
  } catch (error) {
    const isRefused = error instanceof Error && "responseCode" in error;
    throw isHandedOver && !isRefused ? new UnconfirmedSendError(errorMessage(error)) : error;
  } finally {
    transport.close();
  }
}

const transportTo = ({ account, secret, smtp }: Login, { timeoutMs, ca }: ConnectionOptions) =>
  nodemailer.createTransport({
    ...{ host: smtp.host, port: smtp.port, secure: smtp.secure, requireTLS: needsUpgrade(smtp) },
    ...(ca && { tls: { ca } }),
    auth: { user: account, pass: secret },
    ...{ dnsTimeout: timeoutMs, connectionTimeout: timeoutMs, greetingTimeout: timeoutMs },
    socketTimeout: timeoutMs * ACCEPTANCE_PATIENCE,
  });
