import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { createServer, type IncomingHttpHeaders, type RequestListener } from "node:http";
import { createServer as createTlsServer } from "node:https";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { text } from "node:stream/consumers";
import { onTestFinished } from "vitest";
import { folderForTest } from "../../../shared/testing/folders.ts";
import type { Command, Environment } from "../terminal.ts";

export { lacksPrograms } from "./programs.ts";

/** Gone when the test ends. Its name holds what has to be escaped or quoted. */
export function scratchFolder(): string {
  const folder = folderForTest("tovix R&D's ");
  return folder;
}

interface Invocation {
  readonly args?: readonly string[];
  /** Anything but a text is written as JSON. */
  readonly input?: unknown;
  readonly env?: Environment;
  readonly cwd?: string;
}

/** Runs a command in this process. Its pauses take no time, and move its clock. */
export async function runCommand(command: Command, invocation: Invocation = {}) {
  const { args = [], input = "", env = {}, cwd = scratchFolder() } = invocation;
  const ran = { status: 0, stdout: "", stderr: "", pauses: [] as number[], cwd };
  await command({
    script: path.join(cwd, "scripts", "script.cjs"),
    args,
    env,
    cwd,
    isInteractive: false,
    readInput: async () => (typeof input === "string" ? input : JSON.stringify(input)),
    print: (output) => {
      ran.stdout += output;
    },
    report: (line) => {
      ran.stderr += `${line}\n`;
    },
    markFailed: (status = 1) => {
      ran.status = status;
    },
    now: () => ran.pauses.reduce((time, pause) => time + pause, Date.UTC(2026, 0, 2, 3, 4, 5, 678)),
    pause: async (ms) => void ran.pauses.push(ms),
  });
  return ran;
}

/** An answer that is no JSON with the status 200. Without a status the connection is cut. */
export class RawAnswer {
  readonly status: number | null;
  readonly body: string | Buffer;
  readonly headers: Record<string, string>;

  constructor(status: number | null, body: string | Buffer = "", headers: Record<string, string> = {}) {
    this.status = status;
    this.body = body;
    this.headers = headers;
  }
}

/**
 * A service on this machine that answers by "METHOD /path". A list of answers is used up in order, and its last one
 * stays. "$BASE" in a JSON answer becomes the service's own address.
 */
export async function startService(routes: Record<string, unknown>, tls?: { key: string; cert: string }) {
  const requests: { route: string; url: string; headers: IncomingHttpHeaders; body: unknown }[] = [];
  const listener: RequestListener = async (request, response) => {
    const { method, url = "", headers } = request;
    const route = `${method} ${url.split("?")[0]}`;
    const answers = [routes[route] ?? new RawAnswer(404)].flat();
    const answer = answers[requests.filter((earlier) => earlier.route === route).length] ?? answers.at(-1);
    requests.push({ route, url, headers, body: JSON.parse((await text(request)) || "null") });
    if (!(answer instanceof RawAnswer))
      response
        .setHeader("Content-Type", "application/json")
        .end(JSON.stringify(answer).replaceAll("$BASE", base));
    else if (answer.status) response.writeHead(answer.status, answer.headers).end(answer.body);
    else response.destroy();
  };
  const server = (tls ? createTlsServer(tls, listener) : createServer(listener)).listen(0, "127.0.0.1");
  await once(server, "listening");
  onTestFinished(() => void server.close());
  const base = `${tls ? "https" : "http"}://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { base, requests };
}

/** Self-signed, for 127.0.0.1. Needs openssl. */
export function makeCertificate() {
  const folder = scratchFolder();
  const request =
    "req -x509 -newkey rsa:2048 -nodes -days 2 -subj /CN=test -addext subjectAltName=IP:127.0.0.1";
  execFileSync("openssl", `${request} -keyout key.pem -out cert.pem`.split(" "), {
    cwd: folder,
    stdio: "ignore",
  });
  const [key = "", cert = ""] = ["key.pem", "cert.pem"].map((name) =>
    readFileSync(path.join(folder, name), "utf8"),
  );
  return { key, cert, file: path.join(folder, "cert.pem") };
}

/** One pixel. */
export const PNG = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
  "base64",
);
