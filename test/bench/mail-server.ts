/*
 * Sets up a real IMAP server on a temporary maildir beside an in-process SMTP server, so that mail
 * code can talk to both over loopback. `startMailServer` writes the certificate, the password file
 * and the settings first, because Dovecot reads them when it starts, and then polls its port. The
 * two servers share the password and the certificate but not their mail: what SMTP takes goes to
 * `received`, while `deliver` writes straight into the maildir. Whoever starts it must call
 * `stop`, which removes the folder only once Dovecot and its helpers are gone.
 */
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import type { AddressInfo } from "node:net";
import { tmpdir, userInfo } from "node:os";
import path from "node:path";
import { text } from "node:stream/consumers";
import { setTimeout as pause } from "node:timers/promises";
import { SMTPServer } from "smtp-server";
import { accepts, freePort } from "./ports.ts";

const DOVECOT = "/usr/sbin/dovecot";
export const MAIL_ADDRESS = "ann@example.test";
export const MAIL_PASSWORD = "walnut-harbour-42";

/** For `skipIf`. Under CI the set-up installs the package, so there a missing one is a failure. */
export const lacksMailServer = () => process.env.CI !== "true" && !existsSync(DOVECOT);

export type MailServer = Awaited<ReturnType<typeof startMailServer>>;

/**
 * A real Dovecot and an SMTP server, both over TLS. The SMTP server refuses every address that begins with "nobody".
 * It refuses the text of a message to "spam@…", and takes one to "cut@…" but hangs up without saying so.
 */
export async function startMailServer() {
  const folder = mkdtempSync(path.join(tmpdir(), "mail-server-"));
  const at = (...names: string[]) => path.join(folder, ...names);
  // Dovecot reads mail as another user than root.
  for (const name of ["", "inbox", "inbox/cur", "inbox/new", "inbox/tmp"]) {
    // The empty name is the folder itself, which `mkdtempSync` made for its owner alone. The mode
    // is set by a separate call because the umask would cut down one that is given to `mkdirSync`.
    mkdirSync(at(name), { recursive: true });
    chmodSync(at(name), 0o777);
  }
  // This is split at spaces below, so no argument in it may contain one.
  const certify =
    "req -x509 -newkey rsa:2048 -nodes -days 2 -subj /CN=localhost -keyout key.pem -out cert.pem";
  const names = ["-addext", "subjectAltName=DNS:localhost,IP:127.0.0.1,IP:0.0.0.0"];
  execFileSync("openssl", [...certify.split(" "), ...names], { cwd: folder, stdio: "ignore" });
  // The certificate is self-signed, so the same PEM is what the servers present and what a client
  // has to trust as its authority.
  const [key, ca] = [readFileSync(at("key.pem"), "utf8"), readFileSync(at("cert.pem"), "utf8")];

  // Dovecot gets its ports from the settings file, so they must be chosen before it starts. The
  // SMTP server listens on port 0 and is asked for its port afterwards.
  const [imapPort, startTlsPort] = [await freePort(), await freePort()];
  writeFileSync(at("users"), `${MAIL_ADDRESS}:{PLAIN}${MAIL_PASSWORD}\n`);
  writeFileSync(at("dovecot.conf"), dovecotSettings(folder, imapPort, startTlsPort));
  // `detached` makes Dovecot the leader of a process group whose id is its pid, which
  // `isGroupAlive` relies on. With `-F` it stays in the foreground, so its exit is that of the
  // server.
  const dovecot = spawn(DOVECOT, ["-F", "-c", at("dovecot.conf")], { stdio: "ignore", detached: true });
  const end = () => void dovecot.kill();
  process.once("exit", end);
  while (!(await accepts(imapPort))) {
    // With a setting that Dovecot rejects the port would never open, and this loop would not end.
    if (dovecot.exitCode !== null) throw new Error("Dovecot ended while it started.");
    await pause(25);
  }

  const received: { recipients: string[]; source: string }[] = [];
  const smtp = new SMTPServer({
    ...{ secure: true, key, cert: ca, closeTimeout: 1 },
    // Only the password decides; the user name is not compared.
    onAuth: ({ username, password }, _session, done) =>
      password === MAIL_PASSWORD ? done(null, { user: username }) : done(new Error(`${password} is wrong`)),
    onRcptTo: ({ address }, _session, done) =>
      done(address.startsWith("nobody") ? new Error("No such user") : null),
    // The text is read to its end before any verdict. Refused spam is not recorded, but a message
    // to "cut@…" is, although its sender gets no reply. Only the first recipient selects these
    // cases, and a cut closes all open connections.
    async onData(stream, { envelope }, done) {
      const recipients = envelope.rcptTo.map(({ address }) => address);
      const source = await text(stream);
      if (recipients[0]?.startsWith("spam@")) return done(new Error("Looks like spam"));
      received.push({ recipients, source });
      if (recipients[0]?.startsWith("cut@")) for (const connection of smtp.connections) connection.close();
      else done();
    },
  });
  // A client that distrusts the certificate hangs up.
  smtp.on("error", () => undefined);
  await once(smtp.listen(0, "127.0.0.1"), "listening");

  let delivered = 0;
  const server = (port: number) => ({ host: "127.0.0.1", port, secure: true });
  return {
    ca,
    /** For `NODE_EXTRA_CA_CERTS`. */
    caFile: at("cert.pem"),
    /** As `saveMailAccount` takes it. */
    account: {
      ...{ provider: "imap-smtp" as const, account: MAIL_ADDRESS, secret: MAIL_PASSWORD },
      ...{ imap: server(imapPort), smtp: server((smtp.server.address() as AddressInfo).port) },
    },
    /** Offers STARTTLS. */
    startTlsPort,
    received,
    /** Puts a message into the inbox. UIDs follow the order of these calls. */
    deliver(source: string | Buffer, { isSeen = false, receivedAt = new Date() } = {}) {
      delivered += 1;
      // The rising number gives the files their order, and the letters after ":2," are maildir
      // flags, with S for seen. The first message, if read, is `1700000001.test:2,S`.
      const file = at("inbox", "cur", `${1_700_000_000 + delivered}.test:2,${isSeen ? "S" : ""}`);
      writeFileSync(file, source);
      // Dovecot reports the file's modification time as the date of receipt.
      utimesSync(file, receivedAt, receivedAt);
    },
    async stop() {
      smtp.close();
      process.off("exit", end);
      // `kill` returns false for a process that has already ended. Its exit event would not come
      // again, so waiting for it would hang.
      if (dovecot.kill()) await once(dovecot, "exit");
      // Its helpers write on for a while.
      while (dovecot.pid && isGroupAlive(dovecot.pid)) await pause(25);
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

function isGroupAlive(leader: number): boolean {
  try {
    // A negative pid means the whole group, and signal 0 only tests for it. The call throws when
    // no process is left.
    return process.kill(-leader, 0);
  } catch {
    return false;
  }
}

function dovecotSettings(folder: string, port: number, startTlsPort: number): string {
  const { uid, gid, username } = userInfo();
  // Root can switch to other users, so Dovecot keeps its default ones and reads mail as nobody.
  // Without root it cannot switch, and every role falls to the current user and group.
  const asRoot = uid === 0;
  const group = execFileSync("id", ["-gn"], { encoding: "utf8" }).trim();
  const ownUsers = `default_internal_user = ${username}\ndefault_login_user = ${username}\ndefault_internal_group = ${group}`;
  return `${asRoot ? "" : ownUsers}
base_dir = ${folder}/run
state_dir = ${folder}/state
log_path = ${folder}/log
protocols = imap
# As many providers have it: without WITHIN, by which a search could name a time of day.
imap_capability = IMAP4rev1 SASL-IR LITERAL+ ID ENABLE UIDPLUS SPECIAL-USE
listen = 127.0.0.1
ssl_cert = <${folder}/cert.pem
ssl_key = <${folder}/key.pem
auth_failure_delay = 0
mail_location = maildir:${folder}/inbox
namespace inbox {
  inbox = yes
  mailbox Gesendet {
    auto = create
    special_use = \\Sent
  }
}
passdb {
  driver = passwd-file
  args = ${folder}/users
}
userdb {
  driver = static
  args = ${asRoot ? "uid=nobody gid=nogroup" : `uid=${uid} gid=${gid}`}
}
service anvil {
  chroot =
  unix_listener anvil-auth-penalty {
    mode = 0
  }
}
service imap-login {
  chroot =
  inet_listener imap {
    port = ${startTlsPort}
  }
  inet_listener imaps {
    port = ${port}
  }
}
`;
}

/** A message from Li with one attached file. */
export function messageWithFile(subject: string, body: string, file: Buffer): string {
  const encoded = (words: string) => `=?UTF-8?B?${Buffer.from(words).toString("base64")}?=`;
  // The empty strings become the blank lines that end each block of headers. Base64 is broken
  // after 76 characters: a file of 100 bytes gives 136, so lines of 76 and 60.
  return [
    ...["From: Li Wei <li@example.test>", `To: ${MAIL_ADDRESS}`, `Subject: ${encoded(subject)}`],
    ...[
      "Date: Fri, 02 Jan 2026 03:04:05 +0000",
      "MIME-Version: 1.0",
      "Content-Type: multipart/mixed; boundary=b",
      "",
    ],
    ...["--b", "Content-Type: text/html; charset=utf-8", "", `<p>${body}</p>`],
    ...["--b", "Content-Type: application/pdf", "Content-Transfer-Encoding: base64"],
    ...[`Content-Disposition: attachment; filename="${encoded("报价.pdf")}"`, ""],
    ...[file.toString("base64").replace(/.{76}/g, "$&\r\n"), "--b--", ""],
  ].join("\r\n");
}
