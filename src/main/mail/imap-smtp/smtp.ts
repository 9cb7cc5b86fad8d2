import nodemailer from "nodemailer";
import { compositionOf } from "../composition.ts";
import type { OutgoingMail } from "../types.ts";
import { type ConnectionOptions, type Login, needsUpgrade } from "./connection.ts";

/** Servers check a message before they accept it, and one that is given up too early may still go out. */
const ACCEPTANCE_PATIENCE = 4;

/** One attempt: a second could deliver the message twice. */
export async function sendSmtpMessage(
  { account, secret, smtp }: Login,
  mail: OutgoingMail,
  { timeoutMs, ca }: ConnectionOptions,
) {
  const transport = nodemailer.createTransport({
    ...{ host: smtp.host, port: smtp.port, secure: smtp.secure, requireTLS: needsUpgrade(smtp) },
    ...(ca && { tls: { ca } }),
    auth: { user: account, pass: secret },
    ...{ dnsTimeout: timeoutMs, connectionTimeout: timeoutMs, greetingTimeout: timeoutMs },
    socketTimeout: timeoutMs * ACCEPTANCE_PATIENCE,
  });
  try {
    const { accepted, rejected, messageId } = await transport.sendMail(compositionOf(account, mail));
    return { accepted: accepted.length ? accepted : mail.to, messageId, rejected: rejected.map(String) };
  } finally {
    transport.close();
  }
}
