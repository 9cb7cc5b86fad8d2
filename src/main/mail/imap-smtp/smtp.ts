/*
 * Checks an SMTP login or sends a mail with nodemailer, through the helper that supplies the
 * connection options for the proxy. A transport is built for one use and closed however that ends.
 * Sending also watches whether the message has been read out in full, because a failure after that
 * point leaves open whether the mail has gone out.
 */
import nodemailer, { type SendMailOptions } from "nodemailer";
import { errorMessage } from "../../base/index.ts";
import { UnconfirmedSendError } from "../mail-error.ts";
import { type ConnectionOptions, type Login, needsUpgrade, throughProxy } from "./connection.ts";

/** Servers check a message before they accept it, and one that is given up too early may still go out. */
const ACCEPTANCE_PATIENCE = 4;

/** Logs in, and sends nothing. */
export const testSmtpConnection = (login: Login, options: ConnectionOptions): Promise<unknown> =>
  throughProxy(login.smtp, options, (way) => {
    const transport = transportTo(login, way);
    return transport.verify().finally(() => transport.close());
  });

export const sendSmtpMessage = (login: Login, mail: SendMailOptions, options: ConnectionOptions) =>
  throughProxy(login.smtp, options, (way) => sendOnce(login, mail, way));

/** A second attempt could deliver the message twice. */
async function sendOnce(login: Login, mail: SendMailOptions, options: ConnectionOptions) {
  const transport = transportTo(login, options);
  let isHandedOver = false;
  // The plugin only watches: `once` returns the stream itself, so the message passes on unchanged.
  transport.use("stream", ({ message }, next) => {
    message.processFunc((source) =>
      source.once("end", () => {
        isHandedOver = true;
      }),
    );
    next();
  });
  try {
    const { accepted, rejected, messageId } = await transport.sendMail(mail);
    return { accepted, messageId, rejected: rejected.map(String) };
  } catch (error) {
    // nodemailer sets `responseCode` when the server has answered with a status. A 550 after the
    // whole message is thus a plain refusal, while a timeout at the same point is unconfirmed.
    const isRefused = error instanceof Error && "responseCode" in error;
    throw isHandedOver && !isRefused ? new UnconfirmedSendError(errorMessage(error)) : error;
  } finally {
    transport.close();
  }
}

/**
 * With a `timeoutMs` of 30000, connecting and greeting get 30 seconds each, and a silent socket
 * gets 120.
 */
const transportTo = ({ account, secret, smtp }: Login, { timeoutMs, ca, proxy }: ConnectionOptions) =>
  nodemailer.createTransport({
    ...{ host: smtp.host, port: smtp.port, secure: smtp.secure, requireTLS: needsUpgrade(smtp) },
    proxy,
    ...(ca && { tls: { ca } }),
    auth: { user: account, pass: secret },
    ...{ dnsTimeout: timeoutMs, connectionTimeout: timeoutMs, greetingTimeout: timeoutMs },
    socketTimeout: timeoutMs * ACCEPTANCE_PATIENCE,
  });
